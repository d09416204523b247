#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Allocates a memory block whose address is a multiple of `alignment`. `alignment` must be a power of two.
/// Returns null if there isn't enough memory. Free the block only with `kFreeAligned`.
ZEMSDK_API void* kMallocAligned(size_t size, uint32_t alignment);
/// Resizes a block that `kMallocAligned` has allocated, and returns its new address. If there isn't enough
/// memory, returns null and leaves the block unchanged. If `size` is 0, frees the block and returns null.
ZEMSDK_API void* kReallocAligned(void* block, size_t size, uint32_t alignment);
ZEMSDK_API void kFreeAligned(void* block);

/// The functions whose names end in `Dbg` do the same as those without `Dbg`. They ignore `blockType`, `file`
/// and `line`.
ZEMSDK_API void* kMallocAlignedDbg(size_t size, uint32_t alignment, int blockType, const char* file,
                                   int line);
ZEMSDK_API void* kReallocAlignedDbg(void* block, size_t size, uint32_t alignment, int blockType,
                                    const char* file, int line);
ZEMSDK_API void kFreeAlignedDbg(void* block, int blockType, const char* file, int line);

/// A link that a memory pool stores in each free block. It leads to the next free block.
class KMpSLink {
public:
    KMpSLink* next() const { return mNext; }
    KMpSLink* set(KMpSLink* link) { return mNext = link; }

private:
    KMpSLink* mNext = nullptr;
};

/// Allocates memory blocks of a fixed size, and reuses freed blocks, starting with the one that was freed
/// last. Several threads can call `Allocate` and `Free` at the same time.
class ZEMSDK_API KMemoryPool {
public:
    /// Allocates `count` blocks immediately. If `resizable` is true, the pool allocates more when all blocks
    /// are in use. If `alignment` isn't 0, the address of each block is a multiple of `alignment`. If
    /// `blockSize` is 0, call `Init` before you use the pool.
    KMemoryPool(size_t blockSize = 0, uint32_t count = 0, uint32_t alignment = 0, bool resizable = true);
    KMemoryPool(const KMemoryPool&) = delete;
    KMemoryPool& operator=(const KMemoryPool&) = delete;
    ~KMemoryPool();

    /// Frees the existing blocks, and allocates new ones as the constructor does. Before you call this,
    /// return all blocks to the pool with `Free`.
    void Init(size_t blockSize, uint32_t count, uint32_t alignment, bool resizable);

    /// Returns an unused block. If there is none, a resizable pool allocates a new block, and other pools
    /// return null. Also returns null if there isn't enough memory for a new block.
    void* Allocate();
    void Free(void* block);

    /// Frees the memory of all unused blocks. Afterwards, the pool doesn't allocate any new blocks until you
    /// call `Init`.
    void Clear();

private:
    void* MakeBlock() const;
    void* Pop();

    std::mutex mLock;
    KMpSLink* mFree = nullptr;
    size_t mBlockSize = 0;
    uint32_t mAlignment = 0;
    bool mResizable = false;
};

/// An allocator that keeps freed blocks, and reuses them for later requests of the same size. Several threads
/// can use it at the same time.
class ZEMSDK_API KMemoryReusePool : public KMemoryAllocator {
public:
    /// The pool adds a header of 16 bytes and `(1 << alignmentExponent) - 1` bytes for the alignment to each
    /// block. It rounds the total size up to a multiple of `1 << granuleExponent`. It keeps a freed block if
    /// its total size is less than `maximumSize`, rounded down to a multiple of the same number. The address
    /// of each block is a multiple of `1 << alignmentExponent`. `alignmentExponent` can be at most 8.
    ///
    /// If the used and unused blocks of the pool take up more than `limit` bytes in total, the pool releases
    /// the memory of freed blocks instead of keeping them. If `limit` is 0, there is no limit.
    KMemoryReusePool(size_t maximumSize = 131072, int granuleExponent = 2, int alignmentExponent = 0,
                     size_t limit = 0);
    KMemoryReusePool(const KMemoryReusePool&) = delete;
    KMemoryReusePool& operator=(const KMemoryReusePool&) = delete;
    ~KMemoryReusePool();

    /// Releases the memory of all unused blocks. Blocks that are still in use no longer count toward the
    /// `limit` of the constructor.
    void Purge() override;
    void* Malloc(size_t size) override;
    void* Calloc(size_t count, size_t size) override;
    void* Realloc(void* block, size_t size) override;
    void Free(void* block) override;

protected:
    bool PoolIsFull() const { return mLimit != 0 && mBytesHeld > mLimit; }
    bool SizeFitsInPool(size_t size) const { return size >= GetHeaderSize() && size < mMaximumSize; }
    static constexpr size_t GetHeaderSize() { return 16; }
    static constexpr int ComputeRightShiftRemainder(int exponent)
    {
        return exponent >= 1 ? (1 << exponent) - 1 : 0;
    }

    /// Returns how many bytes to skip before the header, so that the block after the header is aligned. `raw`
    /// is the start of the allocated memory.
    size_t ComputeAlignmentOffset(const void* raw) const;
    void* AssignHeaderAndReturnBlock(void* raw, size_t size) const;
    /// Returns the number of bytes that were allocated for a block and its header. `raw` receives the start
    /// of this memory.
    static size_t GetBufferAndSize(void* block, void*& raw);

private:
    std::mutex mLock;
    KMpSLink** mBuckets;
    size_t mMaximumSize;
    size_t mBucketCount;
    int mGranuleExponent;
    int mGranuleMask;
    int mAlignmentExponent;
    size_t mLimit;
    size_t mBytesHeld = 0;
};

}  // namespace zemsdk_vq_infra
