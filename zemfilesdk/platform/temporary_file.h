#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// A file for this user alone that has no name, so that none stays, however the process ends.
///
/// A forked process has a place of its own in it, but only reads: what was written before stays as it was for
/// both.
class ZEMSDK_API TemporaryFile {
public:
    /// Null when that fails. The folder is chosen as in `GetTemporaryName`; the prefix shows in the system's
    /// list of open files.
    static std::unique_ptr<TemporaryFile> Make(const std::string& folder, const std::string& prefix);
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;
    ~TemporaryFile();

    /// Opens the file once more, only for reading and with its own position. Returns null on failure. Another
    /// thread can write to this `TemporaryFile` at the same time.
    std::unique_ptr<TemporaryFile> OpenForReading() const;

    /// For reading and writing. It has no descriptor of its own.
    FILE* GetStream() const;
    /// False in a forked process.
    bool IsWritable() const;
    /// Drops what was written from there on.
    bool Cut(uint64_t size);
    /// False when the disk didn't take everything.
    bool Close();

private:
    struct State;
    explicit TemporaryFile(std::unique_ptr<State> state);

    std::unique_ptr<State> mState;
};

}  // namespace zemsdk_vq_infra::platform
