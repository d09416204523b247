#pragma once

#include <string>

#include "zemfilesdk/platform/replacement.h"

namespace zemsdk_vq_infra::platform {

/// The state of a `FileReplacement`, and the steps that depend on the operating system. `SystemState`
/// implements these steps.
struct FileReplacement::State {
    virtual ~State() = default;

    /// Returns the path of the file that is replaced.
    virtual const std::string& GetFile() const = 0;
    /// Returns the path of the temporary file, or an empty string if there is none.
    virtual const std::string& GetTemporary() const = 0;
    /// Returns the path of the file that contains the old content while the new content is written in place.
    /// Returns an empty string if there is no such file.
    virtual const std::string& GetKept() const = 0;

    /// Checks whether the file may be replaced, and sets `mExisted`.
    virtual bool Examine() = 0;
    /// Creates the temporary file. On failure, sets `mIsDiskFull`.
    virtual bool MakeTemporary() = 0;
    /// Deletes the temporary file if there is one. Keeps `errno`.
    virtual void RemoveTemporary() = 0;
    /// Copies or renames the old file, so that new content can be written in place. Sets `mIsWritingInPlace`.
    virtual bool BackUpOldFile() = 0;
    /// Does what `FileReplacement::Commit` describes.
    virtual bool Commit(EWait wait) = 0;
    /// Restores the old content after the file has been written in place, or deletes the file if it is new.
    virtual bool Restore() = 0;

    bool mExisted = false;
    /// Whether `Commit` has to fail if another process has created the file since `Examine`.
    bool mMustBeNew = false;
    bool mIsDiskFull = false;
    /// Whether new content is being written directly to the file, so that `Undo` has to call `Restore`.
    bool mIsWritingInPlace = false;
    /// Whether the file `GetKept` is a copy of the old file. Otherwise, it is the renamed old file.
    bool mKeptIsCopy = false;
};

/// Remembers that the content of a committed file might not be on the disk yet. `WaitForDisk` then waits for
/// it. `identity` is a result of `GetIdentity`.
void NoteUnsynced(const std::string& identity);

/// Exchanges the names of two files or folders in a single step. Fails with EINVAL or ENOSYS if the system
/// doesn't support this.
bool ExchangeAtOnce(const std::string& first, const std::string& second);

}  // namespace zemsdk_vq_infra::platform
