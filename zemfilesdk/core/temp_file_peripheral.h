#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

namespace platform {
class TemporaryFile;
}

/// A stream in a file of its own in the user's temporary folder, which only the user may read and which goes
/// with the stream. It has no name, so that none stays, however the process ends.
///
/// A forked process may read it on, but writing there fails.
class ZEMSDK_API KZemTempFileStream : public KZemStream {
public:
    KZemTempFileStream();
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

    /// False when the stream is closed, or was opened by the process from which this one was forked.
    bool IsWritable() const;
    /// False also when the disk didn't take what was written before. That is forgotten then, and the stream
    /// stays usable.
    bool SetPosition(int64_t position);
    /// Returns a stream that reads the file from `position` on, or null on failure. Another thread can write
    /// to this stream at the same time.
    std::unique_ptr<KZemTempFileStream> OpenForReading(int64_t position) const;
    /// Goes to the end and returns where that is; -1 when it fails.
    int64_t GoToEnd();
    /// False when the disk didn't take something that was written.
    bool Flush();
    /// Drops what was written from there on.
    void TakeBack(int64_t position);

private:
    bool Seek(int64_t offset, int origin);

    std::unique_ptr<platform::TemporaryFile> mFile;
    bool mIsDiscarded = false;
};

/// Keeps the content of many objects in a temporary file. The file only grows until `ResetStorage`: what an
/// object has put there stays when a later state of its content follows. A forked process reads what was
/// there, and writes to a file of its own.
///
/// Documents in separate threads can share a `TempFilePeripheral`. Threads that unload objects at the same
/// time write to separate files.
class ZEMSDK_API TempFilePeripheral : public KZemPeripheral {
public:
    bool ResetStorage() override;
    /// False when not everything could be stored: the object then keeps its content.
    bool OffloadContent(KZemObject* object) override;
    bool ReloadContent(KZemObject* object) override;
    bool CanOffloadContent(KZemObject* object) override;
    bool CanReloadContent(KZemObject* object) override;

private:
    struct KEntry {
        std::shared_ptr<KZemTempFileStream> mStream;
        int64_t mStart;
    };

    /// Takes a stream out of `mIdleStreams`, or opens a new one. Returns null if that fails.
    std::shared_ptr<KZemTempFileStream> TakeStream();

    /// The streams to which no thread is writing.
    std::vector<std::shared_ptr<KZemTempFileStream>> mIdleStreams;
    /// Where the content of an object lies. An object's unique id is never given again, its address is.
    std::unordered_map<uint64_t, KEntry> mEntries;
};

}  // namespace zemsdk_vq_infra
