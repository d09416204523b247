#include "zemfilesdk/base/memory_pool.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace zemsdk_vq_infra {

// Returns the address of the allocated memory that contains an aligned block. This address is stored directly
// before the block.
static void*& RawAddress(void* block)
{
    return static_cast<void**>(block)[-1];
}

static char* AlignUp(char* address, size_t alignment)
{
    const size_t value = reinterpret_cast<size_t>(address);
    return address + ((value + alignment - 1) / alignment * alignment - value);
}

// Returns the sum, or 0 if it overflows.
static size_t AddSizes(size_t size, size_t more)
{
    return size > SIZE_MAX - more ? 0 : size + more;
}

void* kMallocAligned(size_t size, uint32_t alignment)
{
    return kReallocAligned(nullptr, std::max<size_t>(size, 1), alignment);
}

void* kReallocAligned(void* block, size_t size, uint32_t alignment)
{
    if (size == 0) {
        kFreeAligned(block);
        return nullptr;
    }
    // `ZemSdkRealloc` leaves the content at its old distance from the start of the memory. This distance can
    // be larger than the new alignment requires, so the new size has to include it.
    void* oldRaw = block ? RawAddress(block) : nullptr;
    const size_t oldDistance = block ? static_cast<char*>(block) - static_cast<char*>(oldRaw) : 0;
    const size_t rawSize = AddSizes(size, std::max(sizeof(void*) + alignment, oldDistance));
    char* raw = rawSize ? static_cast<char*>(block ? ZemSdkRealloc(oldRaw, rawSize) : ZemSdkMalloc(rawSize))
                        : nullptr;
    if (!raw) {
        return nullptr;
    }
    char* aligned = AlignUp(raw + sizeof(void*), alignment);
    if (block && aligned != raw + oldDistance) {
        std::memmove(aligned, raw + oldDistance, size);
    }
    RawAddress(aligned) = raw;
    return aligned;
}

void kFreeAligned(void* block)
{
    if (block) {
        ZemSdkFree(RawAddress(block));
    }
}

void* kMallocAlignedDbg(size_t size, uint32_t alignment, int, const char*, int)
{
    return kMallocAligned(size, alignment);
}

void* kReallocAlignedDbg(void* block, size_t size, uint32_t alignment, int, const char*, int)
{
    return kReallocAligned(block, size, alignment);
}

void kFreeAlignedDbg(void* block, int, const char*, int)
{
    kFreeAligned(block);
}

KMemoryPool::KMemoryPool(size_t blockSize, uint32_t count, uint32_t alignment, bool resizable)
{
    if (blockSize != 0) {
        Init(blockSize, count, alignment, resizable);
    }
}

KMemoryPool::~KMemoryPool()
{
    Clear();
}

void KMemoryPool::Init(size_t blockSize, uint32_t count, uint32_t alignment, bool resizable)
{
    Clear();
    // Each unused block contains a link to the next one, so a block must be large enough for the link.
    mBlockSize = std::max(blockSize, sizeof(KMpSLink));
    mAlignment = alignment;
    mResizable = resizable;
    for (uint32_t i = 0; i < count; ++i) {
        void* block = MakeBlock();
        if (!block) {
            break;
        }
        Free(block);
    }
}

void* KMemoryPool::MakeBlock() const
{
    return mAlignment ? kMallocAligned(mBlockSize, mAlignment) : ZemSdkMalloc(mBlockSize);
}

void* KMemoryPool::Pop()
{
    const std::lock_guard<std::mutex> guard(mLock);
    KMpSLink* top = mFree;
    if (top) {
        mFree = top->next();
    }
    return top;
}

void* KMemoryPool::Allocate()
{
    void* block = Pop();
    return block || !mResizable ? block : MakeBlock();
}

void KMemoryPool::Free(void* block)
{
    KMpSLink* link = new (block) KMpSLink;
    const std::lock_guard<std::mutex> guard(mLock);
    link->set(std::exchange(mFree, link));
}

void KMemoryPool::Clear()
{
    while (void* block = Pop()) {
        mAlignment ? kFreeAligned(block) : ZemSdkFree(block);
    }
    mBlockSize = 0;
    mResizable = false;
}

// The header before each block of a `KMemoryReusePool`. `mSize` is the number of bytes that were allocated
// for the block and its header. `mOffset` is the position of the header in these bytes.
struct KReuseHeader {
    uint64_t mSize;
    uint8_t mOffset;
};

KMemoryReusePool::KMemoryReusePool(size_t maximumSize, int granuleExponent, int alignmentExponent,
                                   size_t limit)
    : mMaximumSize(maximumSize >> granuleExponent << granuleExponent),
      mBucketCount(maximumSize >> granuleExponent), mGranuleExponent(granuleExponent),
      mGranuleMask(ComputeRightShiftRemainder(granuleExponent)), mAlignmentExponent(alignmentExponent),
      mLimit(limit)
{
    // If the buckets can't be allocated, the pool still works, but it doesn't keep freed blocks.
    const bool wraps = mBucketCount > SIZE_MAX / sizeof(KMpSLink*);
    mBuckets = wraps ? nullptr : static_cast<KMpSLink**>(ZemSdkMalloc(mBucketCount * sizeof(KMpSLink*)));
    if (mBuckets) {
        std::fill_n(mBuckets, mBucketCount, nullptr);
    }
}

KMemoryReusePool::~KMemoryReusePool()
{
    KMemoryReusePool::Purge();
    ZemSdkFree(mBuckets);
}

void KMemoryReusePool::Purge()
{
    const std::lock_guard<std::mutex> guard(mLock);
    for (size_t i = 0; mBuckets && i < mBucketCount; ++i) {
        while (KMpSLink* link = mBuckets[i]) {
            mBuckets[i] = link->next();
            ZemSdkFree(link);
        }
    }
    mBytesHeld = 0;
}

void* KMemoryReusePool::Malloc(size_t size)
{
    const size_t alignmentMask = static_cast<size_t>(ComputeRightShiftRemainder(mAlignmentExponent));
    const size_t granuleMask = static_cast<size_t>(mGranuleMask);
    const size_t total = AddSizes(size, GetHeaderSize() + alignmentMask + granuleMask) & ~granuleMask;
    if (total == 0) {
        return nullptr;
    }
    if (mBuckets && SizeFitsInPool(total)) {
        const std::lock_guard<std::mutex> guard(mLock);
        KMpSLink*& bucket = mBuckets[total >> mGranuleExponent];
        if (KMpSLink* link = bucket) {
            bucket = link->next();
            return AssignHeaderAndReturnBlock(link, total);
        }
    }
    void* raw = ZemSdkMalloc(total);
    if (!raw) {
        return nullptr;
    }
    {
        const std::lock_guard<std::mutex> guard(mLock);
        mBytesHeld += total;
    }
    return AssignHeaderAndReturnBlock(raw, total);
}

void KMemoryReusePool::Free(void* block)
{
    if (!block) {
        return;
    }
    void* raw = nullptr;
    const size_t size = GetBufferAndSize(block, raw);
    {
        const std::lock_guard<std::mutex> guard(mLock);
        if (mBuckets && SizeFitsInPool(size) && !PoolIsFull()) {
            KMpSLink* link = new (raw) KMpSLink;
            link->set(std::exchange(mBuckets[size >> mGranuleExponent], link));
            return;
        }
        // `Purge` sets `mBytesHeld` to 0 even if blocks are in use. When these blocks are freed later, the
        // subtraction must not underflow.
        mBytesHeld -= std::min(mBytesHeld, size);
    }
    ZemSdkFree(raw);
}

void* KMemoryReusePool::Calloc(size_t count, size_t size)
{
    if (size != 0 && count > SIZE_MAX / size) {
        return nullptr;
    }
    void* block = Malloc(count * size);
    if (block) {
        std::memset(block, 0, count * size);
    }
    return block;
}

void* KMemoryReusePool::Realloc(void* block, size_t size)
{
    void* newBlock = KMemoryReusePool::Malloc(size);
    if (block && newBlock) {
        void* raw = nullptr;
        const size_t oldSize = GetBufferAndSize(block, raw);
        const size_t usable =
            oldSize - static_cast<size_t>(static_cast<char*>(block) - static_cast<char*>(raw));
        std::memcpy(newBlock, block, std::min(size, usable));
        KMemoryReusePool::Free(block);
    }
    return newBlock;
}

size_t KMemoryReusePool::ComputeAlignmentOffset(const void* raw) const
{
    const size_t mask = static_cast<size_t>(ComputeRightShiftRemainder(mAlignmentExponent));
    return -(reinterpret_cast<size_t>(raw) + GetHeaderSize()) & mask;
}

void* KMemoryReusePool::AssignHeaderAndReturnBlock(void* raw, size_t size) const
{
    const size_t offset = ComputeAlignmentOffset(raw);
    char* header = static_cast<char*>(raw) + offset;
    new (header) KReuseHeader{size, static_cast<uint8_t>(offset)};
    return header + GetHeaderSize();
}

size_t KMemoryReusePool::GetBufferAndSize(void* block, void*& raw)
{
    char* address = static_cast<char*>(block) - GetHeaderSize();
    const KReuseHeader* header = reinterpret_cast<const KReuseHeader*>(address);
    raw = address - header->mOffset;
    return header->mSize;
}

}  // namespace zemsdk_vq_infra
