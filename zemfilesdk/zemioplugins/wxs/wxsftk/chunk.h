#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

struct rankendswxs;

/// A chunk of a WXS file. Chunks form a tree.
///
/// The data of a chunk, without its header and children, is called its record. `chunk_data.h` defines the
/// types of records. Loading a file reads the headers of the chunks. Most records are read later, when they
/// are needed: see `ReadChunkDatawxs`. Saving or copying a chunk can remove its record from memory again, if
/// the file still contains the record.
///
/// If you change a record that was read from a file, also set `readindex` to WXS_NO_FILE. Otherwise the
/// record can be read from the file again, and your changes are lost.
struct chunkwxs {
    ulongwxs tag;
    ulongwxs size;        ///< The size in bytes when last read or written, including header and children.
    ulongwxs position;    ///< The offset of the header in the file from which the chunk was read.
    void* data;           ///< The record, or null if it isn't in memory.
    chunkwxs* next;       ///< The next sibling, which this chunk owns.
    chunkwxs* children;   ///< The first child, which this chunk owns.
    ubytewxs readindex;   ///< The index of the file from which the chunk was read, or WXS_NO_FILE.
    ubytewxs writeindex;  ///< The index of the file to which the chunk was last written, or WXS_NO_FILE.

    // For internal use.
    bool incomplete;        ///< Whether reading the record failed.
    bool isrankend;         ///< Whether the `rankends` of the parent can point to this chunk.
    ulongwxs readserial;    ///< Distinguishes files that used the same index. 0 matches any file.
    rankendswxs* rankends;  ///< Speeds up adding children if there are many. Can be null.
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
    ulongwxs spaces;  ///< The capacity of `list`.
    char** list;
};

/// `InitChunkwxs` creates a chunk with the tag NULL_CHUNK, and `InitChunkAswxs` one with the given tag. They
/// overwrite `*chunk` without freeing an existing chunk.
ZEMSDK_API void InitChunkwxs(chunkwxs** chunk);
ZEMSDK_API void InitChunkAswxs(chunkwxs** chunk, ulongwxs tag);
/// Creates a chunk and its record, which is filled with zeros. Returns the record, or null if `chunk_data.h`
/// defines no type of record for the tag.
ZEMSDK_API void* InitChunkAndDatawxs(chunkwxs** chunk, ulongwxs tag);

/// Adds a child after all existing children. The parent then owns it. This works even while an error is
/// pending.
ZEMSDK_API void AddChildwxs(chunkwxs* parent, chunkwxs* child);
/// Inserts a child according to its rank: before the first sibling with a lower rank, or after all siblings.
/// See `ChunkOrderRankwxs`. The parent then owns the child. This works even while an error is pending.
ZEMSDK_API void AddChildOrderedwxs(chunkwxs* parent, chunkwxs* child);

/// Searches a chunk and its descendants, depth first. Sets `*found` to the first chunk with the tag, or to
/// null if there is none.
ZEMSDK_API void FindChunkwxs(chunkwxs* start, ulongwxs tag, chunkwxs** found);
/// Searches a chunk and the siblings after it. Returns the first chunk with the tag, or null if there is
/// none. Also stores the result in `*found`, unless `found` is null.
ZEMSDK_API chunkwxs* FindNextChunkwxs(chunkwxs* start, ulongwxs tag, chunkwxs** found);

/// Empties the first child with the tag: deletes its record and its children. If no child has the tag, adds a
/// new one. Sets `*child` to the empty child.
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
/// A record that can be read from its file again isn't duplicated, but moved to the copy. `data` of the
/// source is then null.
ZEMSDK_API void CopyChunkwxs(chunkwxs* source, chunkwxs** copy);
/// Does the same as `CopyChunkwxs`.
ZEMSDK_API void CopyChunkValidatedwxs(chunkwxs* source, chunkwxs** copy);

/// Reads the records of a chunk and its descendants into memory. You can then close the files that contain
/// them.
ZEMSDK_API void LoadChunkTreeDatawxs(chunkwxs* chunk);

/// Makes the file of the chunk the current file, and seeks to the first child of the chunk. If chunks with
/// this tag have no children, seeks to the end of the chunk.
ZEMSDK_API void SkipChunkDatawxs(chunkwxs* chunk);
/// Reads the headers of all descendants of a chunk from its file, and adds the descendants to the tree.
/// Records ERR_INVALID_CHUNK if they are nested more than 100 levels deep. After a failure, the chunks that
/// were already read stay in the tree.
ZEMSDK_API void ReadChunkTreewxs(chunkwxs* chunk);
/// Does the same as `ReadChunkTreewxs`, but for an XDATA_ENTRY chunk. Other programs can store any data in
/// such a chunk. So if a header has a tag outside the range from XDATA_APPNAME to XDATA_RFU1, reading stops
/// without an error.
ZEMSDK_API void ReadXDataEntryTreewxs(chunkwxs* chunk);

/// Writes a chunk and its descendants to the current position of a file, and flushes the file.
///
/// The record of some chunks, such as XDATA_ENTRY, contains the bytes of their children too. The children of
/// such a chunk aren't written separately.
ZEMSDK_API void WriteChunkwxs(chunkwxs* chunk, ulongwxs fileIndex);

/// Returns the sum of the 16-bit words of a chunk in its file, including the header and all children. Returns
/// 0 if the chunk wasn't read from a file.
ZEMSDK_API longwxs ChunkChecksumwxs(chunkwxs* chunk);

/// `InitChunkListwxs` and `InitNameListwxs` set up a list with `count` empty entries. They create the list if
/// `*list` is null. Otherwise they overwrite the existing list without freeing its entries.
ZEMSDK_API void InitChunkListwxs(chunklistwxs** list, ulongwxs count);
ZEMSDK_API void InitNameListwxs(namelistwxs** list, ulongwxs count);
ZEMSDK_API void ReleaseChunkListwxs(chunklistwxs** list);
/// Appends a copy of the name. Creates the list if `*list` is null.
ZEMSDK_API void AddToNameListwxs(namelistwxs** list, const char* name);
ZEMSDK_API void ReleaseNameListwxs(namelistwxs** list);

}  // namespace zemsdk_vq_infra
