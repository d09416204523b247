#pragma once

// Reads and writes binary data, such as the content of an embedded file. Scene files store the data in
// chunks, in a record called "BinaryData".

#include <vector>

#include "zemfilesdk/base/zem_file.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;

/// Provides the binary data that `WriteBinaryData` writes to a file.
class ZEMSDK_API KZemBinaryDataReader {
public:
    virtual ~KZemBinaryDataReader();

    /// Returns the number of bytes, or a negative number if there are too many for an `int`.
    virtual int GetSize() const = 0;

    /// Sets `data` and `length` to the next chunk of at most `maxChunk` bytes. Starts with the first chunk if
    /// `data` is null. Returns false if no bytes are left.
    virtual bool ReadChunk(const void*& data, int& length, int maxChunk) = 0;
};

/// Provides the content of an open file. Doesn't close the file.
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

/// Receives the binary data that `ReadBinaryData` reads from a file.
class ZEMSDK_API KZemBinaryTarget {
public:
    virtual ~KZemBinaryTarget();

    /// Called before the first chunk. `total` is the number of bytes according to the file, but fewer can
    /// follow if the file is damaged. Returns false if the data can't be stored.
    virtual bool Begin(int total) = 0;
    virtual bool Write(const void* data, int length) = 0;
    /// Called after the last chunk. Returns false if the data couldn't be stored completely.
    virtual bool End() { return true; }
};

/// Stores the data in memory. Allocates memory only for bytes that arrive, because a damaged file can claim
/// any size.
class ZEMSDK_API KZemBinaryBlobTarget final : public KZemBinaryTarget {
public:
    bool Begin(int total) override;
    bool Write(const void* data, int length) override;

    zemBlob GetBlob() const { return zemBlob(mBytes.data(), int(mBytes.size())); }

private:
    std::vector<char> mBytes;
    int mRemaining = 0;
};

/// Writes the data to a file, and creates the folders in its path. The caller must check the path, so that a
/// scene can't overwrite other files. If a function returns false, the caller must delete the incomplete
/// file.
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

/// Writes the size of the data as the next value of the open record, and the data into the record's block.
/// Returns false if the source provides fewer bytes than `GetSize` returns, or has too many for a record. The
/// record is valid even then.
ZEMSDK_API bool WriteBinaryData(KZem& file, KZemBinaryDataReader& source);

/// Reads data that `WriteBinaryData` has written, and passes it to `target`. If the data is damaged or
/// `target` can't store it, returns false and records errors in `file` and `readerError`.
ZEMSDK_API bool ReadBinaryData(KZem& file, KZemBinaryTarget& target, KError& readerError);

}  // namespace native
}  // namespace zemsdk_vq_infra
