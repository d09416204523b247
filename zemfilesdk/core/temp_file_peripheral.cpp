#include "zemfilesdk/core/temp_file_peripheral.h"

#include "zemfilesdk/base/shared_state_p.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/temporary_file.h"

namespace zemsdk_vq_infra {

/// Marks the start of an object's content in the file.
static constexpr unsigned char kEntryMarker = 0xFF;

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

std::unique_ptr<KZemTempFileStream> KZemTempFileStream::OpenForReading(int64_t position) const
{
    auto reader = std::make_unique<KZemTempFileStream>();
    if (mFile) reader->mFile = mFile->OpenForReading();
    return reader->SetPosition(position) ? std::move(reader) : nullptr;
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

std::shared_ptr<KZemTempFileStream> TempFilePeripheral::TakeStream()
{
    const KSharedStateLock lock(gSharedStateMutex);
    while (!mIdleStreams.empty()) {
        const std::shared_ptr<KZemTempFileStream> stream = std::move(mIdleStreams.back());
        mIdleStreams.pop_back();
        // Drop the streams that were opened before a fork, since this process can only read them.
        if (stream->IsWritable()) return stream;
    }
    const auto stream = std::make_shared<KZemTempFileStream>();
    return stream->Open(nullptr) ? stream : nullptr;
}

bool TempFilePeripheral::ResetStorage()
{
    const KSharedStateLock lock(gSharedStateMutex);
    mIdleStreams.clear();
    mEntries.clear();
    const std::shared_ptr<KZemTempFileStream> stream = TakeStream();
    if (stream) mIdleStreams.push_back(stream);
    return stream != nullptr;
}

bool TempFilePeripheral::OffloadContent(KZemObject* object)
{
    if (!object || !object->ContentIsLoaded()) return false;
    const std::shared_ptr<KZemTempFileStream> stream = TakeStream();
    if (!stream) return false;
    const int64_t start = stream->GoToEnd();
    const bool isStored = start >= 0 && stream->Write(&kEntryMarker, 1) == 1 &&
                          object->ContentWriteTo(*stream) && stream->Flush();
    if (!isStored && start >= 0) stream->TakeBack(start);

    const KSharedStateLock lock(gSharedStateMutex);
    mIdleStreams.push_back(stream);
    mEntries.erase(object->GetUniqueID());
    if (isStored) mEntries.emplace(object->GetUniqueID(), KEntry{stream, start});
    return isStored;
}

bool TempFilePeripheral::ReloadContent(KZemObject* object)
{
    if (!object) return false;
    std::unique_ptr<KZemTempFileStream> stream;
    {
        const KSharedStateLock lock(gSharedStateMutex);
        const auto found = mEntries.find(object->GetUniqueID());
        if (found == mEntries.end()) return false;
        stream = found->second.mStream->OpenForReading(found->second.mStart);
    }
    unsigned char marker = 0;
    return stream && stream->Read(&marker, 1) == 1 && marker == kEntryMarker &&
           object->ContentReadFrom(*stream);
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
