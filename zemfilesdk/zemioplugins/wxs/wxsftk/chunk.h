#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

struct rankendswxs;

/// A node of the tree that a WXS file is. Loading reads headers only; the record of a chunk (chunk_data.h) is
/// read when it is first asked for, and may be dropped and read again at any time. So whoever changes the
/// record of a chunk from a file sets `readindex` to WXS_NO_FILE.
struct chunkwxs {
    ulongwxs tag;
    ulongwxs size;      ///< With the header and the sub-chunks, as read or as last written.
    ulongwxs position;  ///< Of the header, in the file that it came from.
    void* data;
    chunkwxs* next;  ///< A node owns the siblings that follow it.
    chunkwxs* children;
    ubytewxs readindex;   ///< The slot of the file that it came from.
    ubytewxs writeindex;  ///< The slot of the file that it was last written to.

    // The tree's own.
    bool incomplete;        ///< Reading the record failed.
    bool isrankend;         ///< The parent's `rankends` may point here.
    ulongwxs readserial;    ///< Of the file that it came from; 0 stands for whichever is in the slot.
    rankendswxs* rankends;  ///< Where to insert among many children.
};

/// An entry of a `chunklistwxs`: a chunk and its name.
struct chunklistentrywxs {
    char* name;
    chunkwxs* chunk;  ///< Not owned.
};

/// A list of chunks with their names.
struct chunklistwxs {
    ulongwxs count;
    chunklistentrywxs* list;
};

/// A list of names.
struct namelistwxs {
    ulongwxs count;
    ulongwxs spaces;  ///< The capacity.
    char** list;
};

/// Always a new node, whatever the holder held.
ZEMSDK_API void InitChunkwxs(chunkwxs** chunk);
ZEMSDK_API void InitChunkAswxs(chunkwxs** chunk, ulongwxs tag);
/// Answers the empty record.
ZEMSDK_API void* InitChunkAndDatawxs(chunkwxs** chunk, ulongwxs tag);

/// Both take the child over, also while an error is pending.
ZEMSDK_API void AddChildwxs(chunkwxs* parent, chunkwxs* child);
/// Before the first child of a lower rank, else at the end.
ZEMSDK_API void AddChildOrderedwxs(chunkwxs* parent, chunkwxs* child);

/// The node itself, or the first below it, depth first.
ZEMSDK_API void FindChunkwxs(chunkwxs* start, ulongwxs tag, chunkwxs** found);
/// The node itself, or the first of the siblings behind it. `found` may be null.
ZEMSDK_API chunkwxs* FindNextChunkwxs(chunkwxs* start, ulongwxs tag, chunkwxs** found);

/// The first child of that tag, emptied, or a new one. It has no record.
ZEMSDK_API void ReplaceOrAddChildwxs(chunkwxs* parent, ulongwxs tag, chunkwxs** child);
/// Empties the node. It stays in its list as a NULL_CHUNK, which is never written.
ZEMSDK_API void DeleteChunkwxs(chunkwxs* chunk);
/// Frees the node, all below it and the siblings behind it.
ZEMSDK_API void ReleaseChunkwxs(chunkwxs** chunk);
ZEMSDK_API void ReleaseSiblingsAndSelfwxs(chunkwxs** chunk);

/// The node and all below it. A record that can be read again moves to the copy, any other is duplicated.
/// Null after a failure.
ZEMSDK_API void CopyChunkwxs(chunkwxs* source, chunkwxs** copy);
ZEMSDK_API void CopyChunkValidatedwxs(chunkwxs* source, chunkwxs** copy);

/// Reads every record from here down, so that the files may be closed.
ZEMSDK_API void LoadChunkTreeDatawxs(chunkwxs* chunk);

/// Moves the chunk's file to where its sub-chunks start.
ZEMSDK_API void SkipChunkDatawxs(chunkwxs* chunk);
/// Builds the children from the file, at most 100 deep. What was read before a failure stays in the tree.
ZEMSDK_API void ReadChunkTreewxs(chunkwxs* chunk);
/// The same inside an XDATA_ENTRY, whose content is another program's: what is no extended data is passed
/// over.
ZEMSDK_API void ReadXDataEntryTreewxs(chunkwxs* chunk);

/// Writes the chunk and all below it at the position of that file, and flushes it. Where a raw record holds
/// the bytes of the sub-chunks, the record alone is written.
ZEMSDK_API void WriteChunkwxs(chunkwxs* chunk, ulongwxs fileIndex);

/// The sum of the chunk's 16-bit words in the file that it came from; 0 for one made in memory.
ZEMSDK_API longwxs ChunkChecksumwxs(chunkwxs* chunk);

/// Both make the list when the holder is null. What an old one held is the caller's, and isn't freed.
ZEMSDK_API void InitChunkListwxs(chunklistwxs** list, ulongwxs count);
ZEMSDK_API void InitNameListwxs(namelistwxs** list, ulongwxs count);
ZEMSDK_API void ReleaseChunkListwxs(chunklistwxs** list);
/// Appends a copy.
ZEMSDK_API void AddToNameListwxs(namelistwxs** list, const char* name);
ZEMSDK_API void ReleaseNameListwxs(namelistwxs** list);

}  // namespace zemsdk_vq_infra
