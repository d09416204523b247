#pragma once

#include <memory>
#include <type_traits>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory_p.h"

namespace zemsdk_vq_infra::wxsftk {

/// What the object modules do with chunks all the time.
///
/// Whatever takes a chunk or a parent here takes null too, as the result of a search that found nothing or of
/// a step that failed, and then does nothing. So a run of steps needs one test of `ftkerrwxs`, at its end.
/// `T` is the record of the tag, as chunk_data.h lists it.

struct ChunkReleaser {
    void operator()(chunkwxs* chunk) const { ReleaseChunkwxs(&chunk); }
};

/// A chunk that is in no tree.
using ChunkPtr = std::unique_ptr<chunkwxs, ChunkReleaser>;

/// `for (chunkwxs* child : Children(parent))`
class Children {
public:
    explicit Children(const chunkwxs* parent) : mChunk(parent != nullptr ? parent->children : nullptr) {}
    Children begin() const { return *this; }
    Children end() const { return Children(nullptr); }
    chunkwxs* operator*() const { return mChunk; }
    void operator++() { mChunk = mChunk->next; }
    bool operator!=(const Children& other) const { return mChunk != other.mChunk; }

private:
    chunkwxs* mChunk;
};

/// The first direct child of that tag.
chunkwxs* FindChild(const chunkwxs* parent, ulongwxs tag);
/// The chunk itself or the first below it. From the top chunk this walks all of MDATA to reach KFDATA.
chunkwxs* FindInside(chunkwxs* chunk, ulongwxs tag);

/// MDATA or KFDATA of a file. In projects they may lie in a chunk of their own below the top one.
chunkwxs* FindSection(chunkwxs* top, ulongwxs tag);
/// A new one lies directly below the top.
chunkwxs* FindOrAddSection(chunkwxs* top, ulongwxs tag);

/// As `CopyChunkwxs`.
ChunkPtr CopyOf(chunkwxs* chunk);
/// As `DeleteChunkwxs`, but the tag stays.
void EmptyChunk(chunkwxs* chunk);

enum class Place { kByRank, kLast };

/// Hands the child to the parent and answers it.
chunkwxs* Attach(chunkwxs* parent, ChunkPtr child, Place place = Place::kByRank);
/// A new child without a record. Null while an error is pending.
chunkwxs* AddChunk(chunkwxs* parent, ulongwxs tag, Place place = Place::kByRank);
chunkwxs* FindOrAddChild(chunkwxs* parent, ulongwxs tag);
/// As `ReplaceOrAddChildwxs`.
chunkwxs* ReplaceChild(chunkwxs* parent, ulongwxs tag);
/// Deletes the parent's first child of the source's tag and attaches a copy of the source.
void ReplaceChildByCopy(chunkwxs* parent, chunkwxs* source);

/// The record, for reading. Null after a failure, and for a chunk that was made in memory without one.
template <class T>
T* Record(chunkwxs* chunk)
{
    return chunk != nullptr ? static_cast<T*>(ReadChunkDatawxs(chunk)) : nullptr;
}

/// Copies a record that owns nothing. False, with the value untouched, where `Record` is null.
template <class T>
bool GetValue(chunkwxs* chunk, T& value)
{
    const T* record = Record<T>(chunk);
    if (record != nullptr) value = *record;
    return record != nullptr;
}

/// The text of a `textdatawxs`, which lives as long as the record; empty, never null, when there is none.
const char* GetText(chunkwxs* chunk);

/// The record, read or else made, for changing: the chunk no longer falls back on its file.
void* EditRecordOf(chunkwxs* chunk);
template <class T>
T* EditRecord(chunkwxs* chunk)
{
    return static_cast<T*>(EditRecordOf(chunk));
}

/// Gives the chunk a deep copy of a record of `size` bytes in place of its own, and answers the chunk. The
/// record's texts and arrays are only read, so they may be borrowed. A record that isn't of the tag's size is
/// ERR_INVALID_ARG; a raw one takes any size.
chunkwxs* SetRecordOf(chunkwxs* chunk, const void* record, size_t size);
template <class T>
chunkwxs* SetRecord(chunkwxs* chunk, const T& record)
{
    static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
    return SetRecordOf(chunk, &record, sizeof record);
}
/// Null is the empty text.
chunkwxs* SetText(chunkwxs* chunk, const char* text);

/// `AddRecord(object, POINT_ARRAY, arraydatawxs<pointwxs>{mesh.nvertices, mesh.vertexarray})`
template <class T>
chunkwxs* AddRecord(chunkwxs* parent, ulongwxs tag, const T& record, Place place = Place::kByRank)
{
    return SetRecord(AddChunk(parent, tag, place), record);
}
inline chunkwxs* AddText(chunkwxs* parent, ulongwxs tag, const char* text, Place place = Place::kByRank)
{
    return SetText(AddChunk(parent, tag, place), text);
}

/// Adds a track of any tag with copies of the arrays, unless it has no keys or lacks an array that the tag
/// needs.
void AddTrack(chunkwxs* parent, ulongwxs tag, ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
              const void* values);
/// The bytes of one of `trackdatawxs::values`; 0 for HIDE_TRACK_TAG.
size_t TrackValueSize(ulongwxs tag);

/// What a file would hold behind the chunk's header, in a new block that the caller frees. Empty after a
/// failure.
blockdatawxs GetChunkContent(chunkwxs* chunk);

}  // namespace zemsdk_vq_infra::wxsftk
