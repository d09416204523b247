#pragma once

#include <cstdint>
#include <cstring>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives_p.h"

namespace zemsdk_vq_infra::wxsftk {

// Functions that read, write and measure the records of chunks.

/// Writes bytes to the current file or to a block of memory, or only counts them.
class ByteSink {
public:
    enum Target { kCount, kFile };

    explicit ByteSink(Target target) : mToFile(target == kFile) {}
    /// Writes to `block`, which must be large enough. Use a `ByteSink(kCount)` first to find the size.
    explicit ByteSink(ubytewxs* block) : mBlock(block) {}

    void Put(const void* bytes, size_t size);
    void Put(const EncodedHeader& header) { Put(header.Bytes(), header.Size()); }
    uint64_t Count() const { return mCount; }

private:
    bool mToFile = false;
    ubytewxs* mBlock = nullptr;
    uint64_t mCount = 0;
};

/// Puts the record of the chunk into `sink`, in the format of the file. Does nothing if the record isn't in
/// memory.
void PutRecord(const chunkwxs& chunk, ByteSink& sink);
/// Returns the size that the record has in files, or 0 if the record isn't in memory.
uint64_t RecordSizeInFile(const chunkwxs& chunk);

/// Returns the position in the current file at which the record of the chunk ends. Reads only the texts and
/// the counts of arrays, on which this position depends.
uint64_t FindEndOfRecord(const chunkwxs& chunk);

/// Returns the file from which the chunk was read. Returns null if there is none, or if it is no longer open.
filewxs* GetSourceFile(const chunkwxs& chunk);
/// Makes the file that contains the chunk the current file. If `GetSourceFile` returns null, records
/// ERR_READING_FILE and returns false.
bool UseSourceFile(const chunkwxs& chunk);

}  // namespace zemsdk_vq_infra::wxsftk
