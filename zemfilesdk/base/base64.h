#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Encodes bytes as Base64, with the standard alphabet and padding, and without line breaks.
class ZEMSDK_API KZemBase64Encoder {
public:
    /// Writes the encoded characters to `buffer`, without a terminating zero, and returns their number.
    /// Returns -1 and writes nothing if `bufferSize` is less than `(4 * size + 8) / 3`, or if `data` is null
    /// although `size` isn't 0.
    static int Encode(const void* data, int size, char* buffer, int bufferSize);
    /// Replaces `text` with the encoded characters, and returns their number. Returns -1 and leaves `text`
    /// unchanged if `data` is null although `size` isn't 0, or if the result would be longer than 2 GB.
    static int Encode(const void* data, int size, KString& text);
};

/// Decodes Base64 to bytes.
class ZEMSDK_API KZemBase64Decoder {
public:
    /// Decodes the first `length` characters of `text`, and returns the number of bytes. Ignores everything
    /// after the first `=`. Returns -1 if `length` isn't a multiple of 4, if `bufferSize` is less than 3/4 of
    /// `length`, or if there is an invalid character before the first `=`.
    static int Decode(const char* text, int length, void* buffer, int bufferSize);
    /// Decodes the zero-terminated string `text`, and returns the number of bytes. Returns -1 for the same
    /// reasons as the overload with `length`.
    static int Decode(const char* text, void* buffer, int bufferSize);
};

}  // namespace zemsdk_vq_infra
