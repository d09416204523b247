#pragma once

// Bytes of any length, as the value of a record and a block of "BinaryData" chunks: blobs and embedded files.

#include <vector>

#include "zemfilesdk/base/zem_file.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;

/// Where the bytes come from.
class ZEMSDK_API KZemBinaryDataReader {
public:
    virtual ~KZemBinaryDataReader();

    /// Negative for more bytes than a record can count.
    virtual int GetSize() const = 0;

    /// Moves from the chunk that `data` and `length` hold to the next one, from null to the first. False when
    /// no byte is left.
    virtual bool ReadChunk(const void*& data, int& length, int maxChunk) = 0;
};

/// Streams an open file, which stays the caller's.
class ZEMSDK_API KZemBinaryFileReader final : public KZemBinaryDataReader {
public:
    explicit KZemBinaryFileReader(KZemFile& file);

    int GetSize() const override { return mSize; }
    bool ReadChunk(const void*& data, int& length, int maxChunk) override;

private:
    KZemFile& mFile;
    int mSize;
    std::vector<char> mBuffer;
    size_t mUsed = 0;
};

class ZEMSDK_API KZemBinaryBlobReader final : public KZemBinaryDataReader {
public:
    explicit KZemBinaryBlobReader(const zemBlob& blob) : mBlob(blob) {}

    int GetSize() const override { return mBlob.Size(); }
    bool ReadChunk(const void*& data, int& length, int maxChunk) override;

private:
    zemBlob mBlob;
    int mUsed = 0;
};

/// Where the bytes go.
class ZEMSDK_API KZemBinaryTarget {
public:
    virtual ~KZemBinaryTarget();

    /// The total is what the file claims: fewer bytes may follow.
    virtual bool Begin(int total) = 0;
    virtual bool Write(const void* data, int length) = 0;
    /// After the last chunk; false when the bytes could not be stored after all.
    virtual bool End() { return true; }
};

/// Grows with the bytes that arrive, up to the total.
class ZEMSDK_API KZemBinaryBlobTarget final : public KZemBinaryTarget {
public:
    bool Begin(int total) override;
    bool Write(const void* data, int length) override;

    zemBlob GetBlob() const { return zemBlob(mBytes.data(), int(mBytes.size())); }

private:
    std::vector<char> mBytes;
    int mRoom = 0;
};

/// Makes the file and its folders. The caller has made the path safe, and removes the file after a failure.
class ZEMSDK_API KZemBinaryFileTarget final : public KZemBinaryTarget {
public:
    explicit KZemBinaryFileTarget(const char* path) : mPath(path) {}

    bool Begin(int total) override;
    bool Write(const void* data, int length) override;
    bool End() override;

private:
    KString mPath;
    KZemFile mFile;
};

namespace native {

/// The size as the next value of the open record, and the record's block. False when the source gave fewer
/// bytes than its size, or has too many; the record is well formed all the same.
ZEMSDK_API bool WriteBinaryData(KZem& file, KZemBinaryDataReader& source);

/// Reads that value and block. A failure is recorded in the file and in the reader's error record.
ZEMSDK_API bool ReadBinaryData(KZem& file, KZemBinaryTarget& target, KError& readerError);

}  // namespace native
}  // namespace zemsdk_vq_infra
