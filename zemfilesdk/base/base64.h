#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Bytes to Base64 text: the standard alphabet, padded with '=', without line breaks.
class ZEMSDK_API KZemBase64Encoder {
public:
    /// The number of characters written, without a terminator. -1, and nothing written, when the buffer has
    /// fewer than (4 x size + 8) / 3 characters or there are no data for the size.
    static int Encode(const void* data, int size, char* buffer, int bufferSize);
    /// The same into a text, which a result of -1 leaves as it was.
    static int Encode(const void* data, int size, KString& text);
};

/// Base64 text to bytes.
class ZEMSDK_API KZemBase64Decoder {
public:
    /// The number of bytes; what follows the first '=' is ignored. -1 when the length isn't a multiple of 4,
    /// the buffer has fewer than 3/4 of it, or a character doesn't belong to the alphabet.
    static int Decode(const char* text, int length, void* buffer, int bufferSize);
    /// Up to the end of the text.
    static int Decode(const char* text, void* buffer, int bufferSize);
};

}  // namespace zemsdk_vq_infra
