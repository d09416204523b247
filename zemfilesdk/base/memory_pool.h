#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Blocks from the memory hooks whose address is a multiple of `alignment`, a power of two. They go back
/// through `kFreeAligned` only. Null means that there is no memory.
ZEMSDK_API void* kMallocAligned(size_t size, uint32_t alignment);
/// The old block stays valid when the answer is null, unless `size` is 0, which frees it.
ZEMSDK_API void* kReallocAligned(void* block, size_t size, uint32_t alignment);
ZEMSDK_API void kFreeAligned(void* block);

/// The same; what they are told about the caller goes nowhere.
ZEMSDK_API void* kMallocAlignedDbg(size_t size, uint32_t alignment, int blockType, const char* file,
                                   int line);
ZEMSDK_API void* kReallocAlignedDbg(void* block, size_t size, uint32_t alignment, int blockType,
                                    const char* file, int line);
ZEMSDK_API void kFreeAlignedDbg(void* block, int blockType, const char* file, int line);

/// A link of a list that runs through free blocks.
class KMpSLink {
public:
    KMpSLink* next() const { return mNext; }
    KMpSLink* set(KMpSLink* link) { return mNext = link; }

private:
    KMpSLink* mNext = nullptr;
};

/// Blocks of one size for any number of threads. A block that comes back is the next to be handed out.
class ZEMSDK_API KMemoryPool {
public:
    /// `count` blocks are made at once. A resizable pool makes more when they are used up. Alignment 0 takes
    /// blocks as the hooks give them.
    KMemoryPool(size_t blockSize = 0, uint32_t count = 0, uint32_t alignment = 0, bool resizable = true);
    KMemoryPool(const KMemoryPool&) = delete;
    KMemoryPool& operator=(const KMemoryPool&) = delete;
    ~KMemoryPool();

    /// Starts again with other blocks; all blocks of the pool must have come back.
    void Init(size_t blockSize, uint32_t count, uint32_t alignment, bool resizable);

    /// Null when the pool is used up and may not grow, or when there is no memory.
    void* Allocate();
    void Free(void* block);

    /// Releases the free blocks. The pool hands out none until the next `Init`.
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

/// An allocator that keeps freed blocks, sorted by size, for the next request. Any thread may use it.
class ZEMSDK_API KMemoryReusePool : public KMemoryAllocator {
public:
    /// Sizes are rounded up to multiples of 2 to the power `granuleExponent`; blocks that are then smaller
    /// than `maximumSize` are kept. Addresses are multiples of 2 to the power `alignmentExponent`, 8 at most.
    /// While the pool holds more than `limit` bytes (0: no limit), freed blocks go back to the hooks.
    KMemoryReusePool(size_t maximumSize = 131072, int granuleExponent = 2, int alignmentExponent = 0,
                     size_t limit = 0);
    KMemoryReusePool(const KMemoryReusePool&) = delete;
    KMemoryReusePool& operator=(const KMemoryReusePool&) = delete;
    ~KMemoryReusePool();

    /// Releases the blocks that are not in use, and counts from 0 again.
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

    /// The distance from the start of a raw block to its header.
    size_t ComputeAlignmentOffset(const void* raw) const;
    void* AssignHeaderAndReturnBlock(void* raw, size_t size) const;
    /// The whole size of a block and, in `raw`, its start.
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
