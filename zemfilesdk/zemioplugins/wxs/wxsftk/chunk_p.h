#pragma once

#include <memory>
#include <type_traits>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory_p.h"

namespace zemsdk_vq_infra::wxsftk {

// Functions that find, create, copy and change chunks.
//
// If the chunk or parent that you pass is null, these functions do nothing and return null, false or an empty
// value. So you can pass on the result of a search or another step without checking it. It is enough to check
// `ftkerrwxs` after the last step.
//
// The template parameter `T` is the type of the chunk's record. `chunk_data.h` lists this type for each tag.

struct ChunkReleaser {
    void operator()(chunkwxs* chunk) const { ReleaseChunkwxs(&chunk); }
};

/// Owns a chunk that isn't part of a tree.
using ChunkPtr = std::unique_ptr<chunkwxs, ChunkReleaser>;

/// Iterates over the children of a chunk: `for (chunkwxs* child : Children(parent))`.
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

/// Returns the first direct child with the tag, or null.
chunkwxs* FindChild(const chunkwxs* parent, ulongwxs tag);
/// Searches `chunk` and its descendants, depth first. Returns the first chunk with the tag, or null. To find
/// MDATA or KFDATA, use `FindSection`, which is faster.
chunkwxs* FindInside(chunkwxs* chunk, ulongwxs tag);

/// Returns the MDATA or KFDATA chunk of a file, or null. It is usually a direct child of the top chunk, but
/// can be inside another chunk in projects.
chunkwxs* FindSection(chunkwxs* top, ulongwxs tag);
/// Returns the MDATA or KFDATA chunk of a file. If it is missing, adds it to the top chunk.
chunkwxs* FindOrAddSection(chunkwxs* top, ulongwxs tag);

/// Whether a chunk that was read from a file, or one of its descendants, ends after the end of the file. This
/// shows that the file is damaged: if bytes were lost or added, random data is read as the size of a chunk.
/// Such a size is nearly always so large that the rest of the file is skipped.
///
/// Doesn't compare the sizes of chunks with those of their parents, since some programs write wrong ones.
bool EndsAfterFile(const chunkwxs& chunk);

/// Returns a copy of the chunk and its descendants, or null after a failure. See `CopyChunkwxs`.
ChunkPtr CopyOf(chunkwxs* chunk);
/// Deletes the record and the children of the chunk, but keeps its tag.
void EmptyChunk(chunkwxs* chunk);

/// The position of a new child: according to its rank, as in `AddChildOrderedwxs`, or after all others.
enum class ChildPosition { kByRank, kLast };

/// Adds the child to the parent, which then owns it, and returns the child.
chunkwxs* Attach(chunkwxs* parent, ChunkPtr child, ChildPosition position = ChildPosition::kByRank);
/// Adds a child without a record, and returns it. Returns null while an error is pending.
chunkwxs* AddChunk(chunkwxs* parent, ulongwxs tag, ChildPosition position = ChildPosition::kByRank);
chunkwxs* FindOrAddChild(chunkwxs* parent, ulongwxs tag);
/// Empties the first child with the tag, or adds an empty one, and returns it. See `ReplaceOrAddChildwxs`.
chunkwxs* ReplaceChild(chunkwxs* parent, ulongwxs tag);
/// Deletes the first child that has the tag of `source`, and adds a copy of `source`.
void ReplaceChildByCopy(chunkwxs* parent, chunkwxs* source);

/// Returns the record of the chunk, after reading it from the file if necessary. Returns null if the chunk
/// has no record, or after a failure. To change the record, use `EditRecord`.
template <class T>
T* Record(chunkwxs* chunk)
{
    return chunk != nullptr ? static_cast<T*>(ReadChunkDatawxs(chunk)) : nullptr;
}

/// Copies the record of the chunk to `value`. If there is no record, returns false and leaves `value`
/// unchanged. Use this only for records without pointers, since the copy would point to memory that the chunk
/// owns.
template <class T>
bool GetValue(chunkwxs* chunk, T& value)
{
    const T* record = Record<T>(chunk);
    if (record != nullptr) value = *record;
    return record != nullptr;
}

/// Returns the text of a chunk whose record is a `textdatawxs`, or an empty string if there is none. The
/// record owns the text.
const char* GetText(chunkwxs* chunk);

/// `EditRecordOf` and `EditRecord` return the record so that you can change it. They create the record if it
/// is missing. They also make sure that the record isn't read from the file again, which would undo your
/// changes.
void* EditRecordOf(chunkwxs* chunk);
template <class T>
T* EditRecord(chunkwxs* chunk)
{
    return static_cast<T*>(EditRecordOf(chunk));
}

/// Replaces the record of a chunk by a copy of `record`, which has `size` bytes, and returns the chunk. Also
/// copies the texts and arrays to which `record` points.
///
/// Returns null and records ERR_INVALID_ARG if `size` is wrong for the tag of the chunk. If the tag has raw
/// records, any size is allowed: see `ReadChunkDatawxs`.
chunkwxs* SetRecordOf(chunkwxs* chunk, const void* record, size_t size);
template <class T>
chunkwxs* SetRecord(chunkwxs* chunk, const T& record)
{
    static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
    return SetRecordOf(chunk, &record, sizeof record);
}
/// Sets the text of a chunk whose record is a `textdatawxs`. Null counts as an empty text. Returns the chunk.
chunkwxs* SetText(chunkwxs* chunk, const char* text);

/// Adds a child with a copy of the record, and returns it. For example:
/// `AddRecord(object, POINT_ARRAY, arraydatawxs<pointwxs>{mesh.nvertices, mesh.vertexarray})`
template <class T>
chunkwxs* AddRecord(chunkwxs* parent, ulongwxs tag, const T& record,
                    ChildPosition position = ChildPosition::kByRank)
{
    return SetRecord(AddChunk(parent, tag, position), record);
}
inline chunkwxs* AddText(chunkwxs* parent, ulongwxs tag, const char* text,
                         ChildPosition position = ChildPosition::kByRank)
{
    return SetText(AddChunk(parent, tag, position), text);
}

/// Adds an animation track with copies of the keys and values. Does nothing if there are no keys, or if
/// `values` is null although the keys of this track need values.
void AddTrack(chunkwxs* parent, ulongwxs tag, ulongwxs count, ushortwxs flags, const keyheaderwxs* keys,
              const void* values);
/// Returns the size in bytes of each value in the `trackdatawxs::values` of a track with this tag. Returns 0
/// for HIDE_TRACK_TAG, whose keys have no values.
size_t TrackValueSize(ulongwxs tag);

/// Returns the bytes that follow the header of the chunk when it is written to a file. The caller has to free
/// `blockdatawxs::data` with `Freewxs`. Returns an empty block after a failure.
blockdatawxs GetChunkContent(chunkwxs* chunk);

}  // namespace zemsdk_vq_infra::wxsftk
