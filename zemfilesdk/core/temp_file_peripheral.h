#pragma once

#include <cstdint>
#include <cstdio>
#include <unordered_map>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A stream in a file of its own in the user's temporary folder, which only the user may read and which goes
/// with the stream.
class ZEMSDK_API KZemTempFileStream : public KZemStream {
public:
    KZemTempFileStream() = default;
    KZemTempFileStream(const KZemTempFileStream&) = delete;
    KZemTempFileStream& operator=(const KZemTempFileStream&) = delete;
    ~KZemTempFileStream() override;

    EStreamState GetState() override;
    /// Makes a new file unless the stream is open. `data` has no meaning here.
    bool Open(void* data) override;
    bool Close() override;
    bool Discard() override;
    int Write(const void* data, int size) override;
    int Read(void* data, int size) const override;

    // For whoever keeps several contents in one stream. Between writing and reading comes a `SetPosition`.

    /// False also when the disk didn't take what was written before. That is forgotten then, and the stream
    /// stays usable.
    bool SetPosition(int64_t position);
    /// Goes to the end and returns where that is; -1 when it fails.
    int64_t GoToEnd();
    /// False when the disk didn't take something that was written.
    bool Flush();
    /// Drops what was written from there on.
    void TakeBack(int64_t position);

private:
    bool Seek(int64_t offset, int origin);

    FILE* mFile = nullptr;
    bool mIsDiscarded = false;
    KString mName;
};

/// Keeps the content of many objects in one temporary file. The file only grows until `ResetStorage`: what an
/// object has put there stays when a later state of its content follows.
class ZEMSDK_API TempFilePeripheral : public KZemPeripheral {
public:
    bool ResetStorage() override;
    /// False when not everything could be stored: the object then keeps its content.
    bool OffloadContent(KZemObject* object) override;
    bool ReloadContent(KZemObject* object) override;
    bool CanOffloadContent(KZemObject* object) override;
    bool CanReloadContent(KZemObject* object) override;

private:
    KZemTempFileStream mStream;
    /// Where the content of an object begins. An object's unique id is never given again, its address is.
    std::unordered_map<uint64_t, int64_t> mEntries;
};

}  // namespace zemsdk_vq_infra
