#include "zemfilesdk/zemioplugins/native/binary_data_p.h"

#include <algorithm>
#include <climits>

#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kFileBufferSize = 0x80000;

int MeasureFile(KZemFile& file)
{
    file.Seek(KZemFile::eSeekEnd, 0);
    const int64_t size = std::max<int64_t>(file.GetPosition(), 0);
    return size <= INT_MAX ? int(size) : -1;
}

}  // namespace

KZemBinaryDataReader::~KZemBinaryDataReader() = default;

KZemBinaryFileReader::KZemBinaryFileReader(KZemFile& file) : mFile(file), mSize(MeasureFile(file)) {}

bool KZemBinaryFileReader::ReadChunk(const void*& data, int& length, int maxChunk)
{
    if (maxChunk < 1) return false;
    if (!data) {
        mFile.SetPosition(0);
        mUsed = mBuffer.size();
    }
    if (mUsed == mBuffer.size()) {
        // Make the size of the buffer a multiple of the chunk size, so that only the last chunk of the file
        // can be shorter than the others.
        mBuffer.resize(size_t(kFileBufferSize - kFileBufferSize % std::min(maxChunk, kFileBufferSize)));
        mBuffer.resize(mFile.Read(mBuffer.data(), mBuffer.size()));
        mUsed = 0;
    }
    data = mBuffer.data() + mUsed;
    length = std::min(maxChunk, int(mBuffer.size() - mUsed));
    mUsed += size_t(length);
    return length > 0;
}

bool KZemBinaryBlobReader::ReadChunk(const void*& data, int& length, int maxChunk)
{
    if (maxChunk < 1) return false;
    if (!data) mUsed = 0;
    data = static_cast<const char*>(mBlob.Access()) + mUsed;
    length = std::min(maxChunk, mBlob.Size() - mUsed);
    mUsed += length;
    return length > 0;
}

KZemBinaryTarget::~KZemBinaryTarget() = default;

bool KZemBinaryBlobTarget::Begin(int total)
{
    mBytes.clear();
    mRemaining = std::max(total, 0);
    return total >= 0;
}

bool KZemBinaryBlobTarget::Write(const void* data, int length)
{
    if (length < 0 || length > mRemaining) return false;
    const char* bytes = static_cast<const char*>(data);
    mBytes.insert(mBytes.end(), bytes, bytes + length);
    mRemaining -= length;
    return true;
}

bool KZemBinaryFileTarget::Begin(int)
{
    if (mFile.IsOpened()) mFile.Close();
    KZemEnsureDirectoryExistance(mPath.Buffer());
    return mFile.Open(mPath.Buffer(), "wb");
}

bool KZemBinaryFileTarget::Write(const void* data, int length)
{
    // `Flush` and `Seek` make the stream write a large chunk at once. Otherwise it would first fill its small
    // buffer, and then write the chunk in two parts, which takes longer.
    if (length == kFileBufferSize && mFile.IsOpened()) {
        if (!mFile.Flush()) return false;
        mFile.Seek(KZemFile::eSeekEnd, 0);
    }
    return length >= 0 && mFile.IsOpened() && mFile.Write(data, uint64_t(length)) == uint64_t(length);
}

bool KZemBinaryFileTarget::End()
{
    const bool flushed = mFile.Flush();
    return mFile.Close() && flushed;
}

namespace native {

bool WriteBinaryData(KZem& file, KZemBinaryDataReader& source)
{
    const int total = source.GetSize();
    file.FieldWriteI(std::max(total, 0));
    const KWriteBlock block(file);
    if (total < 1) return total == 0;

    const KWriteRecord record(file, "BinaryData");
    const void* data = nullptr;
    int length = 0;
    int left = total;
    while (left > 0 && source.ReadChunk(data, length, file.GetFieldRMaxChunkSize())) {
        // The source can be a file that has grown since its size was written. Ignore the additional bytes.
        const int taken = std::min(length, left);
        file.FieldWriteR(data, taken);
        left -= taken;
    }
    return left == 0;
}

bool ReadBinaryData(KZem& file, KZemBinaryTarget& target, KError& readerError)
{
    const auto fail = [&](KZem::EError fileID, KZemReader::EError readerID) {
        // Keep an earlier error that reports damage: the reader checks for it at the end, to report that the
        // import has failed.
        const KZem::EError previous = file.GetLastErrorID();
        if (previous != KZem::eFileCorrupted && previous != KZem::eReadError)
            file.GetError().SetLastError(fileID, "Error decoding binary data chunk.");
        readerError.SetLastErrorID(readerID);
        return false;
    };
    const auto refused = [&] { return fail(KZem::eOutOfDiskSpace, KZemReader::eFileNotCreated); };

    int left = file.FieldReadI();
    if (!target.Begin(left)) return refused();
    if (const KReadBlock block{file}) {
        for (int records = file.FieldGetInstanceCount("BinaryData"); records > 0 && left > 0; --records) {
            const KReadRecord record(file, "BinaryData");
            for (int values = file.FieldReadGetCount(); values > 0 && left > 0; --values) {
                int length = 0;
                const void* data = file.FieldReadR(&length);
                if (!data) return fail(KZem::eFileCorrupted, KZemReader::eFileCorrupted);
                length = std::min(length, left);
                if (!target.Write(data, length)) return refused();
                left -= length;
            }
        }
    }
    return target.End() || refused();
}

}  // namespace native
}  // namespace zemsdk_vq_infra
