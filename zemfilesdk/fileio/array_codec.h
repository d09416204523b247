#pragma once

#include <memory>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Receives the output of `KZemFieldZlib`, which compresses and decompresses arrays.
class ZEMSDK_API KZemFieldZlibConsumer {
public:
    virtual ~KZemFieldZlibConsumer();
    /// Receives the next `size` bytes of the output. Returns how many of these bytes the consumer has
    /// accepted. If it hasn't accepted all of them, the compression or decompression fails.
    virtual int Write(const void* data, int size) = 0;
};

/// Writes the output of `KZemFieldZlib` to a file, which the caller owns.
class ZEMSDK_API KZemFieldZlibFileConsumer : public KZemFieldZlibConsumer {
public:
    explicit KZemFieldZlibFileConsumer(KChainedFile* file) : mFile(file) {}
    int Write(const void* data, int size) override;

private:
    KChainedFile* mFile;
};

/// Writes the output of `KZemFieldZlib` to a buffer of a fixed size, and accepts only as many bytes as fit.
class ZEMSDK_API KZemFieldZlibBufferConsumer : public KZemFieldZlibConsumer {
public:
    KZemFieldZlibBufferConsumer(void* buffer, int capacity)
        : mBuffer(static_cast<char*>(buffer)), mCapacity(capacity)
    {
    }
    int Write(const void* data, int size) override;
    int GetUsed() const { return mUsed; }

private:
    char* mBuffer;
    int mCapacity;
    int mUsed = 0;
};

/// Compresses and decompresses arrays with zlib.
///
/// An array has `count` elements. Each element has `components` numbers, and each number has `size` bytes.
/// `stride` is the distance in bytes from the start of an element to the start of the next one. If `stride`
/// is 0, there are no gaps between the elements.
///
/// The functions for compression return how many bytes they have passed to the consumer. `DecompressBuffer`
/// returns how many bytes of the input it has read. A negative result means that the function has failed.
class ZEMSDK_API KZemFieldZlib {
public:
    /// The state of a compression or decompression that is in progress.
    struct KZemCookie;

    KZemFieldZlib();
    ~KZemFieldZlib();
    KZemFieldZlib(const KZemFieldZlib&) = delete;
    KZemFieldZlib& operator=(const KZemFieldZlib&) = delete;

    /// Sets the compression level, from 0 (no compression) to 9 (smallest output). Ignores other values. The
    /// default is 3.
    void CompressionLevel(int level);
    /// Whether the array has at least 1024 bytes. Compressing a smaller array isn't worthwhile.
    bool IsCompressionRecommended(const void* data, int count, int components, int stride, int size) const;

    /// Compresses an array in a single step. Returns the compressed size in bytes, or 0 if the array is
    /// empty, if another compression is in progress, or if there isn't enough memory.
    int CompressBuffer(KZemFieldZlibConsumer& consumer, const void* data, int count, int components,
                       int stride, int size);

    /// Starts to compress data in several steps. Pass each part of the data to `CompressBufferChunk`, and
    /// then call `EndCompressBuffer`. Returns null if another compression is in progress, or if there isn't
    /// enough memory.
    KZemCookie* StartCompressBuffer();
    /// Compresses the next part of the data, and returns how many bytes were passed to the consumer. This can
    /// be 0 without an error, because zlib collects data before it produces output.
    int CompressBufferChunk(KZemCookie* cookie, KZemFieldZlibConsumer& consumer, const void* data, int count,
                            int components, int stride, int size);
    /// Passes the rest of the compressed data to the consumer, and ends the compression.
    int EndCompressBuffer(KZemCookie* cookie, KZemFieldZlibConsumer& consumer);
    /// Cancels the compression, and returns 0.
    int EndCompressBuffer(KZemCookie* cookie);

    /// Decompresses `data`. Returns `size` if `data` is exactly one complete zlib stream, and if the consumer
    /// has accepted the whole output.
    int DecompressBuffer(KZemFieldZlibConsumer& consumer, const void* data, int size);

    /// Decompresses `data` into a block of memory. Returns true if `data` is exactly one complete zlib
    /// stream, and if the decompressed data have exactly `blockSize` bytes.
    static bool DecompressBlock(void* block, int blockSize, const void* data, int size);

private:
    struct KZemImpl;

    KZemImpl& GetImpl();
    int Deflate(KZemFieldZlibConsumer& consumer, const void* data, size_t size, int flush);
    KZemCookie* StartDecompressBuffer();
    int DecompressBufferChunk(KZemCookie* cookie, KZemFieldZlibConsumer& consumer, const void* data, int size,
                              bool mustEnd);
    void EndDecompressBuffer(KZemCookie* cookie);

    /// Created by the first call of `GetImpl`, and null until then.
    std::unique_ptr<KZemImpl> mImpl;
};

}  // namespace zemsdk_vq_infra
