#include "zemfilesdk/fileio/write_window_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr size_t kWindowSize = 256 * 1024;

}  // namespace

void KZemWriteWindow::Attach(KChainedFile* file)
{
    if (!mBytes) mBytes.reset(new char[kWindowSize]);
    mFile = file;
    mStart = file->GetPosition();
    mNext = mBytes.get();
    mEnd = mNext + kWindowSize;
    mFailed = false;
}

bool KZemWriteWindow::Detach()
{
    Flush();
    // Leave no free space in the buffer. `Write` then always calls `WriteLong`, which does nothing without a
    // file.
    mEnd = mNext;
    mFile = nullptr;
    return !mFailed;
}

bool KZemWriteWindow::Flush()
{
    if (mFile && mNext != mBytes.get()) {
        const auto size = uint64_t(mNext - mBytes.get());
        mNext = mBytes.get();
        Put(mNext, size);
    }
    return !mFailed;
}

void KZemWriteWindow::WriteLong(const void* data, uint64_t size)
{
    if (!mFile || size == 0) return;
    Flush();
    if (size < kWindowSize) {
        std::memcpy(mNext, data, size);
        mNext += size;
    } else {
        Put(data, size);
    }
}

void KZemWriteWindow::PatchFile(int64_t position, const void* data, uint32_t size)
{
    if (!mFile || position + size > GetPosition() || !Flush()) return;
    const int64_t end = mStart;
    mFile->SetPosition(position);
    mStart = position;
    Put(data, size);
    mFile->SetPosition(end);
    mStart = end;
    if (mFile->GetError() != 0) mFailed = true;
}

/// Writes bytes to the file and advances `mStart`. After an error, nothing more is written, because the
/// position in the file is unknown.
void KZemWriteWindow::Put(const void* data, uint64_t size)
{
    if (!mFailed) mFailed = mFile->Write(data, size) != size || mFile->GetError() != 0;
    mStart += int64_t(size);
}

}  // namespace zemsdk_vq_infra
