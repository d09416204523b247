#pragma once

#include <cstddef>
#include <cstdint>

#include "zemfilesdk/base/chained_file.h"

namespace zemsdk_vq_infra {

/// A block of memory from the library's hooks. Throws `std::bad_alloc` when it can't grow.
class KZemBuffer {
public:
    KZemBuffer() = default;
    ~KZemBuffer() { Release(); }
    KZemBuffer(const KZemBuffer&) = delete;
    KZemBuffer& operator=(const KZemBuffer&) = delete;

    char* Data() { return mData; }
    size_t Capacity() const { return mCapacity; }
    /// At least that size. The bytes stay; a block that grows at least doubles.
    void Reserve(size_t size);
    void Release();

private:
    char* mData = nullptr;
    size_t mCapacity = 0;
};

/// Many small pieces of memory that are given back together. Throws `std::bad_alloc` when memory runs out.
class KZemArena {
public:
    KZemArena() = default;
    ~KZemArena();
    KZemArena(const KZemArena&) = delete;
    KZemArena& operator=(const KZemArena&) = delete;

    /// Aligned for every type.
    void* Allocate(size_t size)
    {
        size = (size + kAlignment - 1) & ~(kAlignment - 1);
        if (size > size_t(mEnd - mNext)) return AllocateChunk(size);
        void* piece = mNext;
        mNext += size;
        return piece;
    }
    /// Gives everything back, but keeps some memory for the next use.
    void Clear();

private:
    static constexpr size_t kAlignment = 16;
    struct alignas(kAlignment) Chunk {
        Chunk* mPrevious;
        size_t mSize;
    };

    void* AllocateChunk(size_t size);

    Chunk* mLast = nullptr;
    char* mNext = nullptr;
    char* mEnd = nullptr;
};

/// A stretch of a file in memory, which moves to where bytes are asked for. It reads the further ahead the
/// longer its user goes forward, so that many small pieces cost few reads, and single ones little more than
/// themselves.
class KZemFileWindow {
public:
    /// Nothing behind `end` is read.
    void Open(KChainedFile* file, int64_t end);
    /// Good until the next call. Null when the file ends before `size` bytes.
    const char* Get(int64_t position, uint64_t size)
    {
        const uint64_t offset = uint64_t(position - mStart);
        if (offset <= mSize && size <= mSize - offset) return mBuffer.Data() + offset;
        return Load(position, size);
    }
    /// Gives its memory back; it goes on working.
    void Release()
    {
        mBuffer.Release();
        mSize = 0;
    }
    /// How many of the bytes from that position on it holds.
    uint64_t GetHeldSize(int64_t position) const { return mSize - uint64_t(position - mStart); }

private:
    const char* Load(int64_t position, uint64_t size);

    KChainedFile* mFile = nullptr;
    int64_t mLimit = 0;
    int64_t mStart = 0;
    uint64_t mSize = 0;
    uint64_t mAhead = 0;
    KZemBuffer mBuffer;
};

/// Reads exactly that much from a place in the file.
bool ReadFromFile(KChainedFile* file, int64_t position, void* data, uint64_t size);

}  // namespace zemsdk_vq_infra
