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

/// A stream that stores its data in a temporary file, which only the current user can read. The system
/// deletes the file when the stream is closed, even if the process crashes.
///
/// A forked process can continue to read the file, but can't write to it.
class ZEMSDK_API KZemTempFileStream : public KZemStream {
public:
    KZemTempFileStream();
    KZemTempFileStream(const KZemTempFileStream&) = delete;
    KZemTempFileStream& operator=(const KZemTempFileStream&) = delete;
    ~KZemTempFileStream() override;

    EStreamState GetState() override;
    /// Creates a new file, unless the stream is already open. Ignores `data`.
    bool Open(void* data) override;
    bool Close() override;
    bool Discard() override;
    int Write(const void* data, int size) override;
    int Read(void* data, int size) const override;

    // Functions for storing the content of several objects in one stream. Call `SetPosition` between writing
    // and reading.

    /// Whether data can be written. Returns false if the stream is closed, or if this is a forked process and
    /// its parent opened the stream.
    bool IsWritable() const;
    /// Moves to `position`, in bytes from the start of the file. Returns false on failure, for example if the
    /// disk is full and previous data couldn't be written. This data is lost, but the stream can still be
    /// used.
    bool SetPosition(int64_t position);
    /// Returns a second stream that reads the same file, starting at `position`. Returns null on failure.
    /// Other threads can write to the original stream at the same time.
    std::unique_ptr<KZemTempFileStream> OpenForReading(int64_t position) const;
    /// Moves to the end of the file and returns this position, or -1 on failure.
    int64_t GoToEnd();
    /// Writes all buffered data to the file. Returns false if any data couldn't be written.
    bool Flush();
    /// Removes all data from `position` to the end of the file.
    void TakeBack(int64_t position);

private:
    bool Seek(int64_t offset, int origin);

    std::unique_ptr<platform::TemporaryFile> mFile;
    bool mIsDiscarded = false;
};

/// Stores the content of objects in temporary files. Each time an object is unloaded, its content is
/// appended, and the earlier version stays in the file. So the files grow until `ResetStorage` is called.
///
/// A forked process can read the content that was stored before the fork, and writes to its own files.
///
/// Documents in different threads can share a `TempFilePeripheral`. Threads that unload objects at the same
/// time write to separate files.
class ZEMSDK_API TempFilePeripheral : public KZemPeripheral {
public:
    bool ResetStorage() override;
    /// Returns false if the content couldn't be stored completely. The object then keeps its content in
    /// memory.
    bool OffloadContent(KZemObject* object) override;
    bool ReloadContent(KZemObject* object) override;
    bool CanOffloadContent(KZemObject* object) override;
    bool CanReloadContent(KZemObject* object) override;

private:
    struct KEntry {
        std::shared_ptr<KZemTempFileStream> mStream;
        int64_t mStart;
    };

    /// Removes a stream from `mIdleStreams` and returns it, or opens a new stream. Returns null if this
    /// fails.
    std::shared_ptr<KZemTempFileStream> TakeStream();

    /// The streams to which no thread is writing.
    std::vector<std::shared_ptr<KZemTempFileStream>> mIdleStreams;
    /// Maps the unique id of an object to the stream and the position of its content. The address of the
    /// object can't be the key, because a new object can get the address of a destroyed one.
    std::unordered_map<uint64_t, KEntry> mEntries;
};

}  // namespace zemsdk_vq_infra
