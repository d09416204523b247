// Chunks to a file, or into a block.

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

/// A record that holds the whole content holds the bytes of the children too.
Children ChildrenToWrite(const chunkwxs& chunk, uint64_t recordSize)
{
    return Children(recordSize > 0 && LayoutOf(chunk.tag).IsWholeContent() ? nullptr : &chunk);
}

void SetSize(chunkwxs& chunk, uint64_t size)
{
    if (size == chunk.size || size > kMaxOffset) return;
    // The length decides how much of such a record is read, so it can't be read again from the old place.
    const TagInfo& info = GetTagInfo(chunk.tag);
    if (info.layout->form != Layout::kNone && info.subChunks != kAfterRecord) chunk.readindex = WXS_NO_FILE;
    if (info.layout->form == Layout::kRawBytes) ReleaseChunkDatawxs(&chunk);
    chunk.size = static_cast<ulongwxs>(size);
}

/// Sets the sizes before anything is written, so that the file needs no seek. A chunk whose record is still
/// in its file is taken at its word; should that be wrong, its header is put right afterwards. `certain`
/// counts the bytes that are known for sure.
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

/// `position` is that of the file, before and after.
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

/// `block` is that of the sink, or null while it only counts.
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
