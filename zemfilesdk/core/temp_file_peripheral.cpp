#include "zemfilesdk/core/temp_file_peripheral.h"

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/file.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra {

namespace {

/// The byte before the content of an object.
enum EEntryMarker : unsigned char {
    eStaleEntry = 0xFE,
    eCurrentEntry = 0xFF,
};

}  // namespace

KZemTempFileStream::~KZemTempFileStream()
{
    KZemTempFileStream::Discard();
}

KZemStream::EStreamState KZemTempFileStream::GetState()
{
    return mFile ? eOpen : mIsDiscarded ? eDiscarded : eClosed;
}

bool KZemTempFileStream::Open(void*)
{
    if (mFile) return true;
    // Nobody finds the file of a closed stream again.
    if (!mName.IsEmpty()) KFile::Remove(mName);
    const KString folder = kGetTempPath();
    mName = folder.IsEmpty() ? folder : GetTempNameInDir(folder, "tolp");
    if (!mName.IsEmpty()) mFile = platform::OpenFile(mName.Buffer(), "r+b");
    return mFile != nullptr;
}

bool KZemTempFileStream::Close()
{
    const bool isStored = !mFile || std::fclose(mFile) == 0;
    mFile = nullptr;
    return isStored;
}

bool KZemTempFileStream::Discard()
{
    Close();
    if (!mName.IsEmpty()) KFile::Remove(mName);
    mName.Empty();
    mIsDiscarded = true;
    return true;
}

int KZemTempFileStream::Write(const void* data, int size)
{
    return mFile && size > 0 ? int(std::fwrite(data, 1, size_t(size), mFile)) : 0;
}

int KZemTempFileStream::Read(void* data, int size) const
{
    return mFile && size > 0 ? int(std::fread(data, 1, size_t(size), mFile)) : 0;
}

bool KZemTempFileStream::Seek(int64_t offset, int origin)
{
    if (mFile && platform::SeekFile(mFile, offset, origin)) return true;
    if (mFile) platform::DropUnwritten(mFile);
    return false;
}

bool KZemTempFileStream::SetPosition(int64_t position)
{
    return Seek(position, SEEK_SET);
}

int64_t KZemTempFileStream::GoToEnd()
{
    return Seek(0, SEEK_END) ? platform::TellFile(mFile) : -1;
}

bool KZemTempFileStream::Flush()
{
    return mFile && std::fflush(mFile) == 0 && !std::ferror(mFile);
}

void KZemTempFileStream::TakeBack(int64_t position)
{
    if (!mFile) return;
    platform::DropUnwritten(mFile);
    platform::ResizeFile(mFile, uint64_t(position));
}

bool TempFilePeripheral::ResetStorage()
{
    mStream.Discard();
    mEntries.clear();
    return mStream.Open(nullptr);
}

bool TempFilePeripheral::OffloadContent(KZemObject* object)
{
    if (!object || !object->ContentIsLoaded() || !mStream.Open(nullptr)) return false;

    const auto write = [this](EEntryMarker marker) { return mStream.Write(&marker, 1) == 1; };
    const auto old = mEntries.find(object->GetUniqueID());
    if (old != mEntries.end()) {
        if (mStream.SetPosition(old->second)) write(eStaleEntry);
        mEntries.erase(old);
    }

    const int64_t start = mStream.GoToEnd();
    if (start < 0) return false;
    if (!write(eCurrentEntry) || !object->ContentWriteTo(mStream) || !mStream.Flush()) {
        mStream.TakeBack(start);
        return false;
    }
    mEntries.emplace(object->GetUniqueID(), start);
    return true;
}

bool TempFilePeripheral::ReloadContent(KZemObject* object)
{
    const auto entry = object ? mEntries.find(object->GetUniqueID()) : mEntries.end();
    unsigned char marker = 0;
    return entry != mEntries.end() && mStream.SetPosition(entry->second) && mStream.Read(&marker, 1) == 1 &&
           marker == eCurrentEntry && object->ContentReadFrom(mStream);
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
