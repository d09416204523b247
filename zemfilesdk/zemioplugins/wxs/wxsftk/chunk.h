#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

struct rankendswxs;

/// A chunk of a WXS file. Chunks form a tree.
///
/// The data of a chunk, without its header and children, is called its record. `chunk_data.h` defines the
/// records. Loading a file reads only the headers of the chunks, and `ReadChunkDatawxs` reads a record when
/// it is needed. Saving or copying the chunk can remove the record from memory, since it can be read from the
/// file again.
///
/// If you change the record of a chunk from a file, set `readindex` to WXS_NO_FILE. Otherwise your changes
/// can be lost.
struct chunkwxs {
    ulongwxs tag;
    ulongwxs size;        ///< The number of bytes in the file, including the header and all children.
    ulongwxs position;    ///< The offset of the header in the file from which the chunk was read.
    void* data;           ///< The record, or null if it isn't in memory.
    chunkwxs* next;       ///< The next sibling, which this chunk owns.
    chunkwxs* children;   ///< The first child.
    ubytewxs readindex;   ///< The index of the file from which the chunk was read, or WXS_NO_FILE.
    ubytewxs writeindex;  ///< The index of the file to which the chunk was last written, or WXS_NO_FILE.

    // For internal use.
    bool incomplete;        ///< Whether reading the record failed.
    bool isrankend;         ///< Whether the `rankends` of the parent can point to this chunk.
    ulongwxs readserial;    ///< Identifies the file, since others can reuse `readindex`. 0 means any file.
    rankendswxs* rankends;  ///< Speeds up inserting a chunk among many children. Can be null.
};

/// An entry of a `chunklistwxs`: a chunk and its name.
struct chunklistentrywxs {
    char* name;
    chunkwxs* chunk;
};

/// A list of chunks with their names. It owns the names, but not the chunks.
struct chunklistwxs {
    ulongwxs count;
    chunklistentrywxs* list;
};

/// A list of names, which it owns.
struct namelistwxs {
    ulongwxs count;
    ulongwxs spaces;  ///< The number of names for which `list` has space.
    char** list;
};

/// `InitChunkwxs` creates a chunk with the tag NULL_CHUNK, and `InitChunkAswxs` one with the given tag. They
/// overwrite `*chunk` without freeing an existing chunk.
ZEMSDK_API void InitChunkwxs(chunkwxs** chunk);
ZEMSDK_API void InitChunkAswxs(chunkwxs** chunk, ulongwxs tag);
/// Creates a chunk with a record that is filled with zeros, and returns the record. Returns null if
/// `chunk_data.h` doesn't list the tag, since a new chunk then has no record.
ZEMSDK_API void* InitChunkAndDatawxs(chunkwxs** chunk, ulongwxs tag);

/// Adds a child after all others. The parent then owns it. This works even while an error is pending.
ZEMSDK_API void AddChildwxs(chunkwxs* parent, chunkwxs* child);
/// Inserts a child before the first one with a lower rank, or after all others if there is none. See
/// `ChunkOrderRankwxs`. The parent then owns the child. This works even while an error is pending.
ZEMSDK_API void AddChildOrderedwxs(chunkwxs* parent, chunkwxs* child);

/// Searches a chunk and its descendants, depth first. Sets `*found` to the first chunk with the tag, or to
/// null if there is none.
ZEMSDK_API void FindChunkwxs(chunkwxs* start, ulongwxs tag, chunkwxs** found);
/// Searches a chunk and the siblings after it. Returns the first chunk with the tag, or null if there is
/// none. Also stores the result in `*found`, unless `found` is null.
ZEMSDK_API chunkwxs* FindNextChunkwxs(chunkwxs* start, ulongwxs tag, chunkwxs** found);

/// Deletes the record and the children of the first child with the tag, or adds a new child if there is none.
/// Sets `*child` to this empty child.
ZEMSDK_API void ReplaceOrAddChildwxs(chunkwxs* parent, ulongwxs tag, chunkwxs** child);
/// Deletes the record and the children of a chunk, and changes its tag to NULL_CHUNK. The chunk stays in the
/// tree, but isn't written to files.
ZEMSDK_API void DeleteChunkwxs(chunkwxs* chunk);
/// Frees a chunk, its descendants and the siblings after it, and sets `*chunk` to null.
ZEMSDK_API void ReleaseChunkwxs(chunkwxs** chunk);
/// Does the same as `ReleaseChunkwxs`.
ZEMSDK_API void ReleaseSiblingsAndSelfwxs(chunkwxs** chunk);

/// Copies a chunk and its descendants. Sets `*copy` to null after a failure.
///
/// If a record can be read from its file again, it isn't duplicated: it moves to the copy, and `data` of the
/// source becomes null.
ZEMSDK_API void CopyChunkwxs(chunkwxs* source, chunkwxs** copy);
/// Does the same as `CopyChunkwxs`.
ZEMSDK_API void CopyChunkValidatedwxs(chunkwxs* source, chunkwxs** copy);

/// Reads the records of a chunk and its descendants into memory. You can then close their file.
ZEMSDK_API void LoadChunkTreeDatawxs(chunkwxs* chunk);

/// Makes the file of the chunk the current one, and seeks to the first child of the chunk. If chunks with
/// this tag have no children, seeks to the end of the chunk.
ZEMSDK_API void SkipChunkDatawxs(chunkwxs* chunk);
/// Reads the headers of all descendants of a chunk from its file, and adds them to the tree. Records
/// ERR_INVALID_CHUNK if the chunks are nested more than 100 levels deep. After a failure, the chunks that
/// were already read stay in the tree.
ZEMSDK_API void ReadChunkTreewxs(chunkwxs* chunk);
/// Does the same as `ReadChunkTreewxs`, but for an XDATA_ENTRY chunk. Other programs can store any data
/// there, so content that doesn't consist of chunks with extended data is ignored instead of reported as an
/// error.
ZEMSDK_API void ReadXDataEntryTreewxs(chunkwxs* chunk);

/// Writes a chunk and its descendants to the current position of a file, and flushes the file.
///
/// The record of some chunks, such as XDATA_ENTRY, contains the bytes of their children too. The children of
/// such a chunk aren't written separately.
ZEMSDK_API void WriteChunkwxs(chunkwxs* chunk, ulongwxs fileIndex);

/// Returns the sum of all 16-bit words that the chunk has in its file. Returns 0 if the chunk isn't from a
/// file.
ZEMSDK_API longwxs ChunkChecksumwxs(chunkwxs* chunk);

/// `InitChunkListwxs` and `InitNameListwxs` set up a list with `count` empty entries. They create the list if
/// `*list` is null. Otherwise they reuse it, without freeing its old entries.
ZEMSDK_API void InitChunkListwxs(chunklistwxs** list, ulongwxs count);
ZEMSDK_API void InitNameListwxs(namelistwxs** list, ulongwxs count);
ZEMSDK_API void ReleaseChunkListwxs(chunklistwxs** list);
/// Appends a copy of the name. Creates the list if `*list` is null.
ZEMSDK_API void AddToNameListwxs(namelistwxs** list, const char* name);
ZEMSDK_API void ReleaseNameListwxs(namelistwxs** list);

}  // namespace zemsdk_vq_infra
