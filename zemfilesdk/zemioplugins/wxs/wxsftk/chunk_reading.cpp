// Reads the headers of chunks from a file, and calculates the checksums of chunks.

#include <algorithm>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

constexpr int kMaxNesting = 100;

uint64_t EndOf(const chunkwxs& chunk)
{
    return uint64_t{chunk.position} + chunk.size;
}

bool HasValidLength(const chunkwxs& chunk)
{
    return chunk.size >= kChunkHeaderSize && EndOf(chunk) <= kMaxOffset;
}

/// Makes the file that contains the chunk the current file. If the chunk wasn't read from a file, its
/// `readindex` is WXS_NO_FILE, and the current file doesn't change. Returns false if an error occurs or is
/// pending.
bool UseFileOf(const chunkwxs& chunk)
{
    if (ftkerrwxs) return false;
    if (chunk.readindex != WXS_NO_FILE) return UseSourceFile(chunk);
    return Require(GetCurrentFilewxs() != nullptr, ERR_READING_FILE);
}

void SeekTo(uint64_t position)
{
    if (!ftkerrwxs && Require(position <= kMaxOffset, ERR_INVALID_CHUNK))
        FileSeekwxs(static_cast<ulongwxs>(position));
}

uint64_t FindSubChunks(const chunkwxs& chunk)
{
    const uint64_t content = uint64_t{chunk.position} + kChunkHeaderSize;
    switch (GetTagInfo(chunk.tag).subChunks) {
        case kAfterHeader:
            return content;
        case kAfterDword:
            return content + sizeof(ulongwxs);
        case kAfterRecord:
            return FindEndOfRecord(chunk);
        case kLeaf:
            break;
    }
    return EndOf(chunk);
}

/// Reads the chunk header at `position` in the current file. Returns null after a failure.
ChunkPtr ReadHeaderAt(uint64_t position)
{
    chunkwxs* made = nullptr;
    SeekTo(position);
    if (!ftkerrwxs) InitChunkwxs(&made);
    ChunkPtr chunk(made);
    if (chunk == nullptr) return nullptr;
    chunk->position = static_cast<ulongwxs>(position);
    chunk->readindex = GetCurrentFileIndexwxs();
    chunk->readserial = GetCurrentFilewxs()->serial;
    ReadChunkHeaderwxs(made, &made->size);
    return ftkerrwxs ? nullptr : std::move(chunk);
}

/// Reads the headers of all descendants of `parent`, and adds the descendants to the tree. Returns the
/// position in the file at which reading continues with the next sibling of `parent`.
///
/// This position can be after the end of `parent`, since a child in a damaged file can be larger than its
/// parent. But it is always after the header of `parent`, so that no header is read twice.
uint64_t ReadChildren(chunkwxs& parent, bool extendedData, int depth)
{
    chunkwxs** link = &parent.children;
    while (*link != nullptr) link = &(*link)->next;

    const uint64_t end = EndOf(parent);
    uint64_t position = FindSubChunks(parent);
    if (ftkerrwxs) return position;
    while (position < end && !ftkerrwxs) {
        if (extendedData && end - position < kChunkHeaderSize) return end;
        ChunkPtr child = ReadHeaderAt(position);
        if (child == nullptr) break;
        if (extendedData && (child->tag < XDATA_APPNAME || child->tag > XDATA_RFU1)) return end;
        if (extendedData && EndOf(*child) > end) {
            position += kChunkHeaderSize;
        } else if (!Require(HasValidLength(*child) && depth < kMaxNesting, ERR_INVALID_CHUNK)) {
            break;
        } else if (child->tag == PARENT_NAME) {
            position = EndOf(*child);
        } else {
            chunkwxs& added = *(*link = child.release());
            link = &added.next;
            position = ReadChildren(added, extendedData || added.tag == XDATA_ENTRY, depth + 1);
        }
    }
    Require(!ftkerrwxs, ERR_READING_DATABASE);
    return position;
}

/// Whether the chunk or one of its descendants ends after the end of the file. The recursion is safe, because
/// `ReadChildren` limits the nesting.
bool EndsAfter(const chunkwxs& chunk, uint64_t fileSize)
{
    if (EndOf(chunk) > fileSize) return true;
    for (const chunkwxs* child : Children(&chunk)) {
        if (EndsAfter(*child, fileSize)) return true;
    }
    return false;
}

void ReadTree(chunkwxs* chunk, bool extendedData)
{
    if (!Require(chunk != nullptr) || !UseFileOf(*chunk)) return;
    if (!Require(HasValidLength(*chunk), ERR_INVALID_CHUNK)) return PushErrListwxs(ERR_READING_DATABASE);
    chunk->readserial = GetCurrentFilewxs()->serial;
    SeekTo(ReadChildren(*chunk, extendedData, 0));
}

}  // namespace

bool wxsftk::EndsAfterFile(const chunkwxs& chunk)
{
    if (!UseFileOf(chunk)) return false;
    FileSeekwxs(0);
    return EndsAfter(chunk, BytesLeftInFile());
}

void SkipChunkDatawxs(chunkwxs* chunk)
{
    if (Require(chunk != nullptr) && UseFileOf(*chunk)) SeekTo(FindSubChunks(*chunk));
}

void ReadChunkTreewxs(chunkwxs* chunk)
{
    ReadTree(chunk, false);
}

void ReadXDataEntryTreewxs(chunkwxs* chunk)
{
    ReadTree(chunk, true);
}

longwxs ChunkChecksumwxs(chunkwxs* chunk)
{
    if (!Require(chunk != nullptr) || chunk->readindex == WXS_NO_FILE || !UseFileOf(*chunk)) return 0;
    FileSeekwxs(chunk->position);
    ulongwxs sum = 0;
    ubytewxs block[4096];
    for (ulongwxs left = chunk->size; left > 0 && !ftkerrwxs;) {
        const ulongwxs size = std::min<ulongwxs>(left, sizeof block);
        ReadBlockwxs(block, size);
        for (ulongwxs i = 0; i < size; ++i) sum += i % 2 == 0 ? block[i] : block[i] << 8;
        left -= size;
    }
    return ftkerrwxs ? 0 : static_cast<longwxs>(sum);
}

}  // namespace zemsdk_vq_infra
