#pragma once

#include <cstdint>
#include <cstring>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives_p.h"

namespace zemsdk_vq_infra::wxsftk {

/// What the tree needs of records to read and write itself.

/// Where the bytes of a chunk go: to the current file, into a block, or nowhere, to be counted.
class ByteSink {
public:
    enum Target { kCount, kFile };

    explicit ByteSink(Target target) : mToFile(target == kFile) {}
    /// The block has room for what was counted before.
    explicit ByteSink(ubytewxs* block) : mBlock(block) {}

    void Put(const void* bytes, size_t size);
    void Put(const EncodedHeader& header) { Put(header.Bytes(), header.Size()); }
    uint64_t Count() const { return mCount; }

private:
    bool mToFile = false;
    ubytewxs* mBlock = nullptr;
    uint64_t mCount = 0;
};

/// The record that the chunk has in memory, if any.
void PutRecord(const chunkwxs& chunk, ByteSink& sink);
uint64_t RecordSizeInFile(const chunkwxs& chunk);

/// Where the chunk's record ends in the current file, which is read only for the lengths of texts and arrays.
uint64_t FindEndOfRecord(const chunkwxs& chunk);

/// The file that the chunk came from, as long as it is open.
filewxs* GetSourceFile(const chunkwxs& chunk);
/// Makes that file current; ERR_READING_FILE when it is gone.
bool UseSourceFile(const chunkwxs& chunk);

}  // namespace zemsdk_vq_infra::wxsftk
