#pragma once

#include <memory>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Where the codec of arrays puts what it produces.
class ZEMSDK_API KZemFieldZlibConsumer {
public:
    virtual ~KZemFieldZlibConsumer();
    /// The number of bytes taken. Fewer than `size` end the run as a failure.
    virtual int Write(const void* data, int size) = 0;
};

/// Writes into a file, which stays the caller's.
class ZEMSDK_API KZemFieldZlibFileConsumer : public KZemFieldZlibConsumer {
public:
    explicit KZemFieldZlibFileConsumer(KChainedFile* file) : mFile(file) {}
    int Write(const void* data, int size) override;

private:
    KChainedFile* mFile;
};

/// Fills a block of memory of a known size, and takes no more than fits.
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

/// The codec of compressed arrays: plain zlib streams.
///
/// An array is `count` elements of `components` numbers of `size` bytes each, whose starts lie `stride` bytes
/// apart (0: packed). Results are counts of bytes, those handed to the consumer when compressing and those
/// taken from the input when decompressing. A negative result is a failure.
class ZEMSDK_API KZemFieldZlib {
public:
    /// A run of compression or decompression.
    struct KZemCookie;

    KZemFieldZlib();
    ~KZemFieldZlib();
    KZemFieldZlib(const KZemFieldZlib&) = delete;
    KZemFieldZlib& operator=(const KZemFieldZlib&) = delete;

    /// From 0 to 9; anything else changes nothing. 3 at first.
    void CompressionLevel(int level);
    /// Small arrays gain nothing.
    bool IsCompressionRecommended(const void* data, int count, int components, int stride, int size) const;

    int CompressBuffer(KZemFieldZlibConsumer& consumer, const void* data, int count, int components,
                       int stride, int size);

    /// The same in steps. Null while another run is open, and when there is no memory.
    KZemCookie* StartCompressBuffer();
    /// 0 is no failure: the codec keeps input back.
    int CompressBufferChunk(KZemCookie* cookie, KZemFieldZlibConsumer& consumer, const void* data, int count,
                            int components, int stride, int size);
    int EndCompressBuffer(KZemCookie* cookie, KZemFieldZlibConsumer& consumer);
    /// Abandons the run.
    int EndCompressBuffer(KZemCookie* cookie);

    /// The result is `size` when the data were one whole stream and the consumer took everything.
    int DecompressBuffer(KZemFieldZlibConsumer& consumer, const void* data, int size);

    /// In one step into a block of the right size: true when the data are one whole stream that fills it
    /// exactly.
    static bool DecompressBlock(void* block, int blockSize, const void* data, int size);

private:
    struct KZemImpl;

    KZemImpl& GetImpl();
    int Deflate(KZemFieldZlibConsumer& consumer, const void* data, size_t size, int flush);
    KZemCookie* StartDecompressBuffer();
    int DecompressBufferChunk(KZemCookie* cookie, KZemFieldZlibConsumer& consumer, const void* data, int size,
                              bool mustEnd);
    void EndDecompressBuffer(KZemCookie* cookie);

    /// Null until it is needed.
    std::unique_ptr<KZemImpl> mImpl;
};

}  // namespace zemsdk_vq_infra
