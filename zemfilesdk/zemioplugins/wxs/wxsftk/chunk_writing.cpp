// Writes chunks to a file or to a block of memory.

#include <cstdio>
#include <cstring>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

bool IsWritten(const chunkwxs& chunk)
{
    return chunk.tag != NULL_CHUNK && chunk.tag != PARENT_NAME;
}

/// Returns the children that have to be written after the record. If the record consists of all bytes after
/// the header of the chunk, it already contains the children, so there are none to write.
Children ChildrenToWrite(const chunkwxs& chunk, uint64_t recordSize)
{
    return Children(recordSize > 0 && LayoutOf(chunk.tag).IsWholeContent() ? nullptr : &chunk);
}

void SetSize(chunkwxs& chunk, uint64_t size)
{
    if (size == chunk.size || size > kMaxOffset) return;
    // The length of some records is calculated from the size of the chunk. Don't read such a record from its
    // source file again, since the new size would result in a wrong length.
    const TagInfo& info = GetTagInfo(chunk.tag);
    if (info.layout->form != Layout::kNone && info.subChunks != kAfterRecord) chunk.readindex = WXS_NO_FILE;
    if (info.layout->form == Layout::kRawBytes) ReleaseChunkDatawxs(&chunk);
    chunk.size = static_cast<ulongwxs>(size);
}

/// Returns the size that a chunk will have in the file. Also sets `size` of the chunk and its descendants, so
/// that `Write` can write the headers with the final sizes.
///
/// If the record of a chunk still has to be read from its source file, the size in that file is used. This
/// size is wrong if the children have changed. `Write` then corrects the header afterwards.
///
/// Increases `certain` by the number of bytes that will be written in any case. If this number is already too
/// large for a file, `WriteChunkwxs` fails before it writes anything.
uint64_t Measure(chunkwxs& chunk, uint64_t& certain)
{
    if (!IsWritten(chunk)) return 0;
    const Layout& layout = LayoutOf(chunk.tag);
    const bool inFile = layout.form != Layout::kNone && chunk.readindex != WXS_NO_FILE &&
                        (chunk.data == nullptr || chunk.incomplete);
    if (inFile && layout.IsWholeContent()) return chunk.size;

    const uint64_t recordSize = RecordSizeInFile(chunk);
    uint64_t size = kChunkHeaderSize + recordSize;
    certain += size;
    for (chunkwxs* child : ChildrenToWrite(chunk, recordSize)) size += Measure(*child, certain);
    if (inFile) return chunk.size;
    SetSize(chunk, size);
    return size;
}

/// Writes a chunk and its descendants. `position` is the current position in the file, and is updated.
void Write(chunkwxs& chunk, filewxs& file, uint64_t& position)
{
    if (!IsWritten(chunk)) return;
    chunk.writeindex = file.index;
    ReadChunkDatawxs(&chunk);
    SetCurrentFilewxs(&file);
    if (ftkerrwxs) return;

    const uint64_t start = position;
    const uint64_t recordSize = RecordSizeInFile(chunk);
    position += kChunkHeaderSize + recordSize;
    if (!Require(position <= kMaxOffset, ERR_WRITING_FILE)) return;
    WriteChunkHeaderwxs(chunk.tag, chunk.size);
    WriteChunkDatawxs(&chunk);
    for (chunkwxs* child : ChildrenToWrite(chunk, recordSize)) {
        if (!ftkerrwxs) Write(*child, file, position);
    }
    if (ftkerrwxs) return;

    if (position - start != chunk.size) {
        PatchChunkLengthwxs(static_cast<ulongwxs>(start), static_cast<ulongwxs>(position));
        SetSize(chunk, position - start);
    }
    FreeFileChunkDatawxs(&chunk);
}

/// Puts the record and the children of a chunk into `sink`. `block` is the block to which the sink writes, or
/// null if the sink only counts bytes.
void PutContent(chunkwxs& chunk, ByteSink& sink, ubytewxs* block)
{
    ReadChunkDatawxs(&chunk);
    const uint64_t start = sink.Count();
    PutRecord(chunk, sink);
    for (chunkwxs* child : ChildrenToWrite(chunk, sink.Count() - start)) {
        if (!IsWritten(*child)) continue;
        const uint64_t header = sink.Count();
        sink.Put(EncodedHeader(child->tag, 0));
        PutContent(*child, sink, block);
        const auto length = static_cast<ulongwxs>(sink.Count() - header);
        if (block != nullptr) std::memcpy(block + header + kChunkLengthOffset, &length, sizeof length);
    }
}

}  // namespace

void WriteChunkwxs(chunkwxs* chunk, ulongwxs fileIndex)
{
    if (!Require(chunk != nullptr) || ftkerrwxs || !IsWritten(*chunk)) return;
    filewxs* file = GetFileByIndexwxs(fileIndex);
    if (!Require(file != nullptr && file->stream != nullptr, ERR_WRITING_FILE)) return;
    SetCurrentFilewxs(file);
    uint64_t position = FileTellwxs();
    uint64_t certainEnd = position;
    Measure(*chunk, certainEnd);
    if (ftkerrwxs || !Require(certainEnd <= kMaxOffset, ERR_WRITING_FILE)) return;
    Write(*chunk, *file, position);
    if (!ftkerrwxs) Require(std::fflush(file->stream) == 0, ERR_WRITING_FILE);
}

blockdatawxs wxsftk::GetChunkContent(chunkwxs* chunk)
{
    if (chunk == nullptr) return {};
    ByteSink counter(ByteSink::kCount);
    PutContent(*chunk, counter, nullptr);
    if (ftkerrwxs || !Require(counter.Count() <= kMaxOffset, ERR_INVALID_DATA)) return {};
    ubytewxs* block = Allocate<ubytewxs>(counter.Count());
    if (block == nullptr) return {};
    ByteSink sink(block);
    PutContent(*chunk, sink, block);
    return {static_cast<ulongwxs>(sink.Count()), block};
}

}  // namespace zemsdk_vq_infra
