#pragma once

#include <cstddef>
#include <cstdint>

#include "zemfilesdk/base/chained_file.h"

namespace zemsdk_vq_infra {

/// A block of memory that can grow. It is allocated with `ZemSdkRealloc`, whose implementation a host can
/// replace. Throws `std::bad_alloc` if there isn't enough memory.
class KZemBuffer {
public:
    KZemBuffer() = default;
    ~KZemBuffer() { Release(); }
    KZemBuffer(const KZemBuffer&) = delete;
    KZemBuffer& operator=(const KZemBuffer&) = delete;

    char* Data() { return mData; }
    size_t Capacity() const { return mCapacity; }
    /// Increases the capacity to at least `size`, and keeps the content. If the block has to grow, its
    /// capacity at least doubles.
    void Reserve(size_t size);
    void Release();

private:
    char* mData = nullptr;
    size_t mCapacity = 0;
};

/// Allocates many small pieces of memory, which are freed together. Throws `std::bad_alloc` if there isn't
/// enough memory.
class KZemArena {
public:
    KZemArena() = default;
    ~KZemArena();
    KZemArena(const KZemArena&) = delete;
    KZemArena& operator=(const KZemArena&) = delete;

    /// Returns `size` bytes of memory, which are aligned for any built-in type.
    void* Allocate(size_t size)
    {
        size = (size + kAlignment - 1) & ~(kAlignment - 1);
        if (size > size_t(mEnd - mNext)) return AllocateChunk(size);
        void* piece = mNext;
        mNext += size;
        return piece;
    }
    /// Frees all pieces. Keeps some of the memory for later allocations.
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

/// A buffer with the part of a file that is being read.
///
/// While the file is read from start to end, the window reads larger and larger parts in advance, so that
/// many small reads are fast. After a jump backwards or far ahead, it starts with a small part again.
class KZemFileWindow {
public:
    /// Selects the file to read. Bytes after the position `end` are never read.
    void Open(KChainedFile* file, int64_t end);
    /// Returns `size` bytes at a position in the file, or null if they can't be read. The result is valid
    /// until the next call.
    const char* Get(int64_t position, uint64_t size)
    {
        const uint64_t offset = uint64_t(position - mStart);
        if (offset <= mSize && size <= mSize - offset) return mBuffer.Data() + offset;
        return Load(position, size);
    }
    /// Frees the memory of the window. The next call of `Get` allocates new memory.
    void Release()
    {
        mBuffer.Release();
        mSize = 0;
    }
    /// Returns how many bytes of the buffer follow a file position. The position must be inside the buffer.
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

/// Reads `size` bytes at a position in the file. Returns false if fewer bytes can be read.
bool ReadFromFile(KChainedFile* file, int64_t position, void* data, uint64_t size);

}  // namespace zemsdk_vq_infra
