#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

struct chunkwxs;

// Functions that read and write values in the current file. If the file ends too early, the `Read` functions
// record ERR_READING_FILE and return 0. If writing fails, the `Write` functions record ERR_WRITING_FILE.
// Functions that read several values, such as `ReadPointwxs`, stop at the first failure.

ZEMSDK_API ubytewxs ReadBytewxs();
ZEMSDK_API ushortwxs ReadWordwxs();
ZEMSDK_API ulongwxs ReadDwordwxs();
ZEMSDK_API float ReadFloatwxs();
ZEMSDK_API double ReadDoublewxs();
ZEMSDK_API void ReadPointwxs(pointwxs* point);
ZEMSDK_API void ReadTextVertwxs(textvertwxs* vertex);
ZEMSDK_API void ReadFacewxs(facewxs* face);
/// Stores the tag in `chunk->tag`, and leaves the rest of `chunk` unchanged.
ZEMSDK_API void ReadChunkHeaderwxs(chunkwxs* chunk, ulongwxs* length);
ZEMSDK_API void ReadKeyHeaderwxs(keyheaderwxs* key);
ZEMSDK_API void ReadTrackHeaderwxs(trackheaderwxs* track);
ZEMSDK_API void ReadBlockwxs(void* block, ulongwxs size);
ZEMSDK_API void SkipByteswxs(ulongwxs count);

/// Reads a string of up to `limit` characters, and its terminator. Returns a copy that the caller frees with
/// `Freewxs`, or null if reading fails.
ZEMSDK_API char* ReadStringwxs(ulongwxs limit);
/// Reads a string from a field of `limit` + 1 bytes, and skips the rest of the field. Returns a copy that the
/// caller frees with `Freewxs`, or null if reading fails.
ZEMSDK_API char* ReadFixedStringwxs(ulongwxs limit);
/// Reads a string, including its terminator, into a buffer of `size` bytes. If there is no terminator within
/// `size` bytes, records ERR_READING_FILE and stores an empty string.
ZEMSDK_API void ReadStringIntowxs(char* buffer, ulongwxs size);
/// Reads a string from a field of `size` bytes into a buffer of the same size. If the string has no
/// terminator, records ERR_READING_FILE and stores an empty string.
ZEMSDK_API void ReadFixedStringIntowxs(char* buffer, ulongwxs size);

ZEMSDK_API void WriteBytewxs(ubytewxs value);
ZEMSDK_API void WriteWordwxs(ushortwxs value);
ZEMSDK_API void WriteDwordwxs(ulongwxs value);
ZEMSDK_API void WriteFloatwxs(float value);
ZEMSDK_API void WriteDoublewxs(double value);
ZEMSDK_API void WritePointwxs(const pointwxs* point);
ZEMSDK_API void WriteTextVertwxs(const textvertwxs* vertex);
ZEMSDK_API void WriteFacewxs(const facewxs* face);
ZEMSDK_API void WriteChunkHeaderwxs(ulongwxs tag, ulongwxs length);
ZEMSDK_API void WriteKeyHeaderwxs(const keyheaderwxs* key);
ZEMSDK_API void WriteTrackHeaderwxs(const trackheaderwxs* track);
/// Writes a string and its terminator. Null counts as an empty string.
ZEMSDK_API void WriteStringwxs(const char* text);
/// Writes a string into a field of `width` bytes, and fills the rest of the field with zeros. If the string
/// has `width` or more characters, writes only the first `width` characters, without a terminator.
ZEMSDK_API void WriteFixedStringwxs(const char* text, ulongwxs width);
ZEMSDK_API void WriteBlockwxs(const void* block, ulongwxs size);
/// Corrects the length in the header of a chunk that extends from the offset `start` to the offset `end`.
/// Then moves the file position to `end`.
ZEMSDK_API void PatchChunkLengthwxs(ulongwxs start, ulongwxs end);

/// Returns the length of the string. If it exceeds `limit`, returns 0 and records ERR_STRING_TOO_LONG.
ZEMSDK_API ulongwxs CheckStringLengthwxs(const char* text, ulongwxs limit);

}  // namespace zemsdk_vq_infra
