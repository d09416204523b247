#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

struct chunkwxs;

// Single values, from and to the current file.
//
// A short read records ERR_READING_FILE and gives 0, a short write records ERR_WRITING_FILE. What consists
// of several values stops at the first failure.

ZEMSDK_API ubytewxs ReadBytewxs();
ZEMSDK_API ushortwxs ReadWordwxs();
ZEMSDK_API ulongwxs ReadDwordwxs();
ZEMSDK_API float ReadFloatwxs();
ZEMSDK_API double ReadDoublewxs();
ZEMSDK_API void ReadPointwxs(pointwxs* point);
ZEMSDK_API void ReadTextVertwxs(textvertwxs* vertex);
ZEMSDK_API void ReadFacewxs(facewxs* face);
/// Sets the tag of the chunk, and nothing else of it.
ZEMSDK_API void ReadChunkHeaderwxs(chunkwxs* chunk, ulongwxs* length);
ZEMSDK_API void ReadKeyHeaderwxs(keyheaderwxs* key);
ZEMSDK_API void ReadTrackHeaderwxs(trackheaderwxs* track);
ZEMSDK_API void ReadBlockwxs(void* block, ulongwxs size);
ZEMSDK_API void SkipByteswxs(ulongwxs count);

/// At most `limit` characters and their terminator, as a new text for `Freewxs`. Null after a failure.
ZEMSDK_API char* ReadStringwxs(ulongwxs limit);
/// The same from a field of exactly `limit` + 1 bytes.
ZEMSDK_API char* ReadFixedStringwxs(ulongwxs limit);
/// The buffer holds a terminated text afterwards, whatever happens.
ZEMSDK_API void ReadStringIntowxs(char* buffer, ulongwxs size);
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
/// Null is the empty text.
ZEMSDK_API void WriteStringwxs(const char* text);
/// Always `width` bytes: a text that fills them has no terminator.
ZEMSDK_API void WriteFixedStringwxs(const char* text, ulongwxs width);
ZEMSDK_API void WriteBlockwxs(const void* block, ulongwxs size);
/// Writes the length into the header at `start` and goes back to `end`.
ZEMSDK_API void PatchChunkLengthwxs(ulongwxs start, ulongwxs end);

/// The length of the text; 0 and ERR_STRING_TOO_LONG when it is above the limit.
ZEMSDK_API ulongwxs CheckStringLengthwxs(const char* text, ulongwxs limit);

}  // namespace zemsdk_vq_infra
