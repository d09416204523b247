#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// A temporary file that only this user can access. The system deletes the file when it is closed, even if
/// the process crashes.
///
/// After a fork, the new process has its own position in the file, and can only read.
class ZEMSDK_API TemporaryFile {
public:
    /// Creates a temporary file in a folder that is chosen as in `GetTemporaryName`. Returns null on failure.
    /// The name of the file starts with `prefix`. On Linux, the file loses its name immediately, but tools
    /// that list open files still show it.
    static std::unique_ptr<TemporaryFile> Make(const std::string& folder, const std::string& prefix);
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;
    ~TemporaryFile();

    /// Opens the file once more, only for reading. The new object has its own position in the file. Returns
    /// null on failure. Another thread can write to this `TemporaryFile` at the same time.
    std::unique_ptr<TemporaryFile> OpenForReading() const;

    /// Returns a stream for the file. On Linux, the stream has no file descriptor, so `fileno` fails.
    FILE* GetStream() const;
    /// Whether this process created the file. Returns false in a forked process, which can only read the
    /// file.
    bool IsWritable() const;
    /// Truncates the file to `size` bytes. Also discards data that is still in the buffer of the stream.
    bool Cut(uint64_t size);
    /// Closes the file. Returns false if some data couldn't be written.
    bool Close();

private:
    struct State;
    explicit TemporaryFile(std::unique_ptr<State> state);

    std::unique_ptr<State> mState;
};

}  // namespace zemsdk_vq_infra::platform
