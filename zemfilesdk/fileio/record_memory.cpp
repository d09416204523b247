#include "zemfilesdk/fileio/record_memory_p.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {

namespace {

constexpr size_t kMinChunkSize = 4 * 1024;
constexpr size_t kMaxChunkSize = 1024 * 1024;

constexpr uint64_t kMinReadAhead = 4 * 1024;
/// Larger reads don't fit into the processor's cache, so they aren't faster.
constexpr uint64_t kMaxReadAhead = 512 * 1024;

}  // namespace

void KZemBuffer::Reserve(size_t size)
{
    if (size <= mCapacity) return;
    const size_t capacity = std::max(size, 2 * mCapacity);
    void* data = ZemSdkRealloc(mData, capacity);
    if (!data) throw std::bad_alloc();
    mData = static_cast<char*>(data);
    mCapacity = capacity;
}

void KZemBuffer::Release()
{
    ZemSdkFree(mData);
    mData = nullptr;
    mCapacity = 0;
}

KZemArena::~KZemArena()
{
    while (mLast) {
        Chunk* previous = mLast->mPrevious;
        ZemSdkFree(mLast);
        mLast = previous;
    }
}

void* KZemArena::AllocateChunk(size_t size)
{
    const size_t grown = mLast ? std::min(2 * mLast->mSize, kMaxChunkSize) : kMinChunkSize;
    const size_t chunkSize = std::max(size, grown);
    void* memory = ZemSdkMalloc(sizeof(Chunk) + chunkSize);
    if (!memory) throw std::bad_alloc();
    mLast = new (memory) Chunk{mLast, chunkSize};
    char* piece = reinterpret_cast<char*>(mLast + 1);
    mNext = piece + size;
    mEnd = piece + chunkSize;
    return piece;
}

void KZemArena::Clear()
{
    Chunk* kept = nullptr;
    while (mLast) {
        Chunk* previous = mLast->mPrevious;
        if (!kept && mLast->mSize <= kMaxChunkSize) {
            kept = mLast;
        } else {
            ZemSdkFree(mLast);
        }
        mLast = previous;
    }
    mLast = kept;
    mNext = mEnd = nullptr;
    if (!kept) return;
    kept->mPrevious = nullptr;
    mNext = reinterpret_cast<char*>(kept + 1);
    mEnd = mNext + kept->mSize;
}

void KZemFileWindow::Open(KChainedFile* file, int64_t end)
{
    mFile = file;
    mLimit = end;
    mStart = 0;
    mSize = 0;
    mAhead = kMinReadAhead;
}

const char* KZemFileWindow::Load(int64_t position, uint64_t size)
{
    if (position < 0 || position > mLimit || size > uint64_t(mLimit - position)) return nullptr;
    const uint64_t offset = uint64_t(position - mStart);
    const bool forward = offset <= mSize + mAhead;
    mAhead = forward ? std::min(2 * mAhead, kMaxReadAhead) : kMinReadAhead;

    const uint64_t wanted = std::min(std::max(size, mAhead), uint64_t(mLimit - position));
    const uint64_t kept = offset < mSize ? mSize - offset : 0;
    if (kept) std::memmove(mBuffer.Data(), mBuffer.Data() + offset, kept);
    mStart = position;
    mSize = kept;
    if (!kept && wanted > mBuffer.Capacity()) mBuffer.Release();
    mBuffer.Reserve(wanted);

    const int64_t next = position + int64_t(kept);
    if (mFile->GetPosition() != next) mFile->SetPosition(next);
    if (mFile->GetPosition() == next) mSize += mFile->Read(mBuffer.Data() + kept, wanted - kept);
    return mSize >= size ? mBuffer.Data() : nullptr;
}

bool ReadFromFile(KChainedFile* file, int64_t position, void* data, uint64_t size)
{
    file->SetPosition(position);
    return file->GetPosition() == position && file->Read(data, size) == size;
}

}  // namespace zemsdk_vq_infra
