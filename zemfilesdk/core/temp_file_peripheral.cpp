#include "zemfilesdk/core/temp_file_peripheral.h"

#include "zemfilesdk/base/shared_state_p.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/temporary_file.h"

namespace zemsdk_vq_infra {

/// The byte before the content of an object.
static constexpr unsigned char kEntryMarker = 0xFF;

using KContentLock = std::lock_guard<std::recursive_mutex>;

KZemTempFileStream::KZemTempFileStream() = default;

KZemTempFileStream::~KZemTempFileStream() = default;

KZemStream::EStreamState KZemTempFileStream::GetState()
{
    return mFile ? eOpen : mIsDiscarded ? eDiscarded : eClosed;
}

bool KZemTempFileStream::Open(void*)
{
    if (!mFile) mFile = platform::TemporaryFile::Make("", "tolp");
    return mFile != nullptr;
}

bool KZemTempFileStream::Close()
{
    const bool isStored = !mFile || mFile->Close();
    mFile.reset();
    return isStored;
}

bool KZemTempFileStream::Discard()
{
    Close();
    mIsDiscarded = true;
    return true;
}

int KZemTempFileStream::Write(const void* data, int size)
{
    return mFile && size > 0 ? int(std::fwrite(data, 1, size_t(size), mFile->GetStream())) : 0;
}

int KZemTempFileStream::Read(void* data, int size) const
{
    return mFile && size > 0 ? int(std::fread(data, 1, size_t(size), mFile->GetStream())) : 0;
}

bool KZemTempFileStream::IsWritable() const
{
    return mFile && mFile->IsWritable();
}

bool KZemTempFileStream::Seek(int64_t offset, int origin)
{
    if (mFile && platform::SeekFile(mFile->GetStream(), offset, origin)) return true;
    if (mFile) platform::DropUnwritten(mFile->GetStream());
    return false;
}

bool KZemTempFileStream::SetPosition(int64_t position)
{
    return Seek(position, SEEK_SET);
}

int64_t KZemTempFileStream::GoToEnd()
{
    return Seek(0, SEEK_END) ? platform::TellFile(mFile->GetStream()) : -1;
}

bool KZemTempFileStream::Flush()
{
    return mFile && std::fflush(mFile->GetStream()) == 0 && !std::ferror(mFile->GetStream());
}

void KZemTempFileStream::TakeBack(int64_t position)
{
    if (mFile) mFile->Cut(uint64_t(position));
}

bool TempFilePeripheral::EnsureStream()
{
    if (mStream && mStream->IsWritable()) return true;
    mStream = std::make_shared<KZemTempFileStream>();
    return mStream->Open(nullptr);
}

bool TempFilePeripheral::ResetStorage()
{
    const KContentLock lock(gOffloadedContentMutex);
    mStream.reset();
    mEntries.clear();
    return EnsureStream();
}

bool TempFilePeripheral::OffloadContent(KZemObject* object)
{
    const KContentLock lock(gOffloadedContentMutex);
    if (!object || !object->ContentIsLoaded() || !EnsureStream()) return false;
    mEntries.erase(object->GetUniqueID());
    const int64_t start = mStream->GoToEnd();
    if (start < 0) return false;
    if (mStream->Write(&kEntryMarker, 1) != 1 || !object->ContentWriteTo(*mStream) || !mStream->Flush()) {
        mStream->TakeBack(start);
        return false;
    }
    mEntries.emplace(object->GetUniqueID(), KEntry{mStream, start});
    return true;
}

bool TempFilePeripheral::ReloadContent(KZemObject* object)
{
    const KContentLock lock(gOffloadedContentMutex);
    const auto found = object ? mEntries.find(object->GetUniqueID()) : mEntries.end();
    if (found == mEntries.end()) return false;
    const KEntry& entry = found->second;
    unsigned char marker = 0;
    return entry.mStream->SetPosition(entry.mStart) && entry.mStream->Read(&marker, 1) == 1 &&
           marker == kEntryMarker && object->ContentReadFrom(*entry.mStream);
}

bool TempFilePeripheral::CanOffloadContent(KZemObject* object)
{
    return object != nullptr;
}

bool TempFilePeripheral::CanReloadContent(KZemObject* object)
{
    return object != nullptr;
}

}  // namespace zemsdk_vq_infra
