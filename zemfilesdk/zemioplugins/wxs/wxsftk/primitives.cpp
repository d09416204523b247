/*
 * Moves numbers, records, headers and strings between memory and the stream that
 * `GetCurrentStreamwxs` returns. Binary reads pass through `ReadBytes`, strings through `ReadText`
 * and writes through `WriteBlockwxs`, so these three places detect a missing stream or a short
 * transfer. A failure is recorded as a pending error, which readers of several values test after
 * each value. Headers are packed by `EncodedHeader` first, so that they reach the file without
 * structure padding or unused key values.
 */
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

/// The optional values of a key, in the order in which files contain them.
constexpr struct {
    ushortwxs flag;
    float keyheaderwxs::*value;
} kKeyValues[] = {
    {WXS_KEY_TENSION, &keyheaderwxs::tension},    {WXS_KEY_CONTINUITY, &keyheaderwxs::continuity},
    {WXS_KEY_BIAS, &keyheaderwxs::bias},          {WXS_KEY_EASE_TO, &keyheaderwxs::easeto},
    {WXS_KEY_EASE_FROM, &keyheaderwxs::easefrom},
};

/// Strings up to this size, including the terminator, are read into a buffer on the stack.
constexpr size_t kShortText = 1024;

/// Reads `size` bytes into `block`. If fewer bytes can be read, fills the rest with zeros and returns false.
bool ReadBytes(void* block, size_t size)
{
    // An empty read succeeds even if there is no current stream.
    if (size == 0) return true;
    FILE* stream = GetCurrentStreamwxs();
    const size_t count = stream != nullptr ? std::fread(block, 1, size, stream) : 0;
    // Callers never see uninitialized bytes: if 3 of 4 bytes can be read, the last one becomes 0.
    std::memset(static_cast<char*>(block) + count, 0, size - count);
    return Require(count == size, ERR_READING_FILE);
}

// Drops a value that was read only in part and returns 0 instead.
template <class T>
T ReadValue()
{
    T value;
    return ReadBytes(&value, sizeof value) ? value : T{};
}

/// Reads the values in the given order. Stops and returns false as soon as an error is pending.
template <class... T>
bool ReadValues(T&... values)
{
    // Each value is assigned before the error is tested, so the value that fails becomes 0 and
    // those after it keep what the caller stored in them.
    return ((values = ReadValue<T>(), !ftkerrwxs) && ...);
}

/// Reads a string, including its terminator, and returns its size. If there is no terminator within `size`
/// bytes, stores an empty string, records an error and returns 0.
size_t ReadText(char* buffer, size_t size)
{
    FILE* stream = GetCurrentStreamwxs();
    // Reads single bytes because the length is unknown, and bytes after the terminator belong to
    // the next value.
    for (size_t count = 0; stream != nullptr && count < size;) {
        const int byte = std::getc(stream);
        if (byte == EOF) break;
        buffer[count++] = static_cast<char>(byte);
        if (byte == 0) return count;
    }
    buffer[0] = '\0';
    PushErrListwxs(ERR_READING_FILE);
    return 0;
}

// Reads the bytes instead of seeking, because a seek beyond the end of the file could succeed and
// hide that the file is too short. A count of 2500 is read as 1024, 1024 and 452 bytes.
bool Skip(uint64_t count)
{
    char dropped[kShortText];
    while (count > 0) {
        const size_t size = std::min<uint64_t>(count, sizeof dropped);
        if (!ReadBytes(dropped, size)) return false;
        count -= size;
    }
    return true;
}

void Write(const EncodedHeader& header)
{
    WriteBlockwxs(header.Bytes(), header.Size());
}

}  // namespace

// The tag is narrowed to two bytes, which puts the length at `kChunkLengthOffset` and makes the
// header 6 bytes long.
EncodedHeader::EncodedHeader(ulongwxs tag, ulongwxs length)
{
    Append(static_cast<ushortwxs>(tag));
    Append(length);
}

EncodedHeader::EncodedHeader(const keyheaderwxs& key)
{
    Append(key.time);
    Append(key.rflags);
    // Values whose flag isn't set take no space. With tension and bias, the header has 6 + 2 * 4 =
    // 14 bytes. `ReadKeyHeaderwxs` uses the same table, so both agree on the order.
    for (const auto& row : kKeyValues) {
        if (key.rflags & row.flag) Append(key.*row.value);
    }
}

EncodedHeader::EncodedHeader(const trackheaderwxs& track)
{
    Append(track.flags);
    Append(track.reserved1);
    Append(track.reserved2);
    Append(track.keys);
}

ubytewxs ReadBytewxs()
{
    return ReadValue<ubytewxs>();
}

ushortwxs ReadWordwxs()
{
    return ReadValue<ushortwxs>();
}

ulongwxs ReadDwordwxs()
{
    return ReadValue<ulongwxs>();
}

float ReadFloatwxs()
{
    return ReadValue<float>();
}

double ReadDoublewxs()
{
    return ReadValue<double>();
}

void ReadPointwxs(pointwxs* point)
{
    if (!Require(point != nullptr)) return;
    *point = {};
    ReadValues(point->x, point->y, point->z);
}

void ReadTextVertwxs(textvertwxs* vertex)
{
    if (!Require(vertex != nullptr)) return;
    *vertex = {};
    ReadValues(vertex->u, vertex->v);
}

void ReadFacewxs(facewxs* face)
{
    // Vertices that aren't reached keep these defaults. If the file ends after `va`, `vb` becomes
    // 0 and `vc` stays 2.
    if (!Require(face != nullptr)) return;
    *face = {0, 1, 2, 0};
    ReadValues(face->va, face->vb, face->vc, face->flag);
}

void ReadChunkHeaderwxs(chunkwxs* chunk, ulongwxs* length)
{
    if (!Require(chunk != nullptr && length != nullptr)) return;
    // The file stores two bytes for the tag, so it is read into a variable of that size before it
    // is assigned to the chunk.
    ushortwxs tag = 0;
    *length = 0;
    ReadValues(tag, *length);
    chunk->tag = tag;
}

void ReadKeyHeaderwxs(keyheaderwxs* key)
{
    if (!Require(key != nullptr)) return;
    *key = {};
    // The flags have to be read first, because they decide which values follow.
    if (!ReadValues(key->time, key->rflags)) return;
    for (const auto& row : kKeyValues) {
        if ((key->rflags & row.flag) && !ReadValues(key->*row.value)) return;
    }
}

void ReadTrackHeaderwxs(trackheaderwxs* track)
{
    // The number of keys stays 1 if reading stops before it is reached.
    if (!Require(track != nullptr)) return;
    *track = {0, 0, 0, 1};
    ReadValues(track->flags, track->reserved1, track->reserved2, track->keys);
}

void ReadBlockwxs(void* block, ulongwxs size)
{
    if (Require(block != nullptr || size == 0)) ReadBytes(block, size);
}

void SkipByteswxs(ulongwxs count)
{
    Skip(count);
}

char* ReadStringwxs(ulongwxs limit)
{
    char shortText[kShortText];
    // The sum needs 64 bits: with the largest limit it would wrap to 0 in 32 bits.
    uint64_t size = uint64_t{limit} + 1;
    // A huge limit must not cause a huge allocation, and a string can't be longer than the rest of
    // the file.
    if (size > kShortText) size = std::min(size, BytesLeftInFile());
    char* const buffer = size > kShortText ? Allocate<char>(size) : shortText;
    if (buffer == nullptr) return nullptr;
    // The copy is only as large as the string, not as the buffer. After a failure, `ReadText`
    // returns 0.
    char* const text = Duplicate(buffer, ReadText(buffer, size));
    if (buffer != shortText) Freewxs(buffer);
    return text;
}

char* ReadFixedStringwxs(ulongwxs limit)
{
    char* text = ReadStringwxs(limit);
    // The string and its terminator are already consumed. For "Box" and a limit of 10, that is 4
    // of 11 bytes, so 7 are skipped.
    if (text != nullptr && !Skip(limit - std::strlen(text))) Release(text);
    return text;
}

void ReadStringIntowxs(char* buffer, ulongwxs size)
{
    if (Require(buffer != nullptr && size > 0)) ReadText(buffer, size);
}

void ReadFixedStringIntowxs(char* buffer, ulongwxs size)
{
    if (!Require(buffer != nullptr && size > 0)) return;
    // The count includes the terminator. If it is 0, the read failed and nothing more is skipped.
    if (const size_t count = ReadText(buffer, size)) Skip(size - count);
}

void WriteBytewxs(ubytewxs value)
{
    WriteBlockwxs(&value, sizeof value);
}

void WriteWordwxs(ushortwxs value)
{
    WriteBlockwxs(&value, sizeof value);
}

void WriteDwordwxs(ulongwxs value)
{
    WriteBlockwxs(&value, sizeof value);
}

void WriteFloatwxs(float value)
{
    WriteBlockwxs(&value, sizeof value);
}

void WriteDoublewxs(double value)
{
    WriteBlockwxs(&value, sizeof value);
}

void WritePointwxs(const pointwxs* point)
{
    // Writes the structure as it lies in memory. The size doesn't depend on the pointer's value,
    // so `WriteBlockwxs` can still reject null.
    WriteBlockwxs(point, sizeof *point);
}

void WriteTextVertwxs(const textvertwxs* vertex)
{
    WriteBlockwxs(vertex, sizeof *vertex);
}

void WriteFacewxs(const facewxs* face)
{
    WriteBlockwxs(face, sizeof *face);
}

void WriteChunkHeaderwxs(ulongwxs tag, ulongwxs length)
{
    Write(EncodedHeader(tag, length));
}

void WriteKeyHeaderwxs(const keyheaderwxs* key)
{
    if (Require(key != nullptr)) Write(EncodedHeader(*key));
}

void WriteTrackHeaderwxs(const trackheaderwxs* track)
{
    if (Require(track != nullptr)) Write(EncodedHeader(*track));
}

void WriteStringwxs(const char* text)
{
    if (text == nullptr) text = "";
    WriteBlockwxs(text, static_cast<ulongwxs>(std::strlen(text) + 1));
}

void WriteFixedStringwxs(const char* text, ulongwxs width)
{
    // `strnlen` doesn't look beyond the field, so the text may lack a terminator if it has at
    // least `width` characters.
    ulongwxs count = text != nullptr ? static_cast<ulongwxs>(strnlen(text, width)) : 0;
    WriteBlockwxs(text, count);
    // Stops at the first error, so that a failed write isn't repeated for each byte of padding.
    for (; count < width && !ftkerrwxs; ++count) WriteBytewxs(0);
}

void WriteBlockwxs(const void* block, ulongwxs size)
{
    // The size is tested first, so null is valid for an empty block, as `WriteFixedStringwxs`
    // needs for null text.
    if (size == 0 || !Require(block != nullptr)) return;
    FILE* stream = GetCurrentStreamwxs();
    Require(stream != nullptr && std::fwrite(block, 1, size, stream) == size, ERR_WRITING_FILE);
}

void PatchChunkLengthwxs(ulongwxs start, ulongwxs end)
{
    FileSeekwxs(start + kChunkLengthOffset);
    // The length includes the header. For a chunk from offset 100 to 130, this writes 30 at offset
    // 102.
    if (!ftkerrwxs) WriteDwordwxs(end - start);
    if (!ftkerrwxs) FileSeekwxs(end);
}

ulongwxs CheckStringLengthwxs(const char* text, ulongwxs limit)
{
    if (!Require(text != nullptr)) return 0;
    // Looks at one character more than the limit, which is enough to detect a string that is too
    // long. An empty string also gives 0, so callers have to test for an error to tell the two
    // apart.
    const size_t length = strnlen(text, size_t{limit} + 1);
    return Require(length <= limit, ERR_STRING_TOO_LONG) ? static_cast<ulongwxs>(length) : 0;
}

}  // namespace zemsdk_vq_infra
