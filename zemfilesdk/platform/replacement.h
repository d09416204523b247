#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Where a media file comes from, such as an image that is extracted from a scene file.
struct SceneOfMedium {
    /// The folder below which the media file is written. Missing folders below it are created. Symbolic links
    /// below it aren't followed, since other users might have created them. If the name is empty, the folder
    /// is the current one or, for a media file with an absolute path, the root folder.
    std::string folder;
    /// The scene file, or empty if the scene has no file. Only users who can read the scene file can read the
    /// new media file.
    std::string file;
};

/// Replaces the content of a file, or creates a file. The old content remains if anything fails. Use this
/// class, or its shortcuts `ReplaceFile` and `ReplaceFileBy`, to write all files whose names users know.
///
/// The new content is written to a temporary file, which replaces the old file when it is complete and on the
/// disk. So nobody ever sees an incomplete file, even if this process crashes.
///
/// This isn't possible if no files can be created in the folder, or if only the owner of the old file may
/// replace it. The new content is then written in place, that is, directly to the old file. If `Commit`
/// doesn't succeed, the old content is restored.
///
/// The file keeps its permissions. If its name is a symbolic link, the link itself is replaced. To replace
/// the file to which the link leads, call `FollowLink` first. Functions that return false on failure also set
/// `errno`.
///
/// Other users might be able to write to the folder. The class keeps the folder open, so that nobody can
/// redirect the new content by replacing the folder, or the temporary file, by a symbolic link. This works
/// only if the file is opened with `OpenFile`, with a class that uses `OpenFile`, such as `KFile`, or with
/// `CopyContent`.
class ZEMSDK_API FileReplacement {
public:
    /// The temporary file is in the folder of `besideName`, and its name starts like that name. By default,
    /// `besideName` is `name`. A new file gets the permissions `newMode`, except those in the process's
    /// umask.
    explicit FileReplacement(const std::string& name, const std::string& besideName = std::string(),
                             unsigned newMode = 0666);
    /// Creates or replaces a media file, whose path `name` has to start with `scene.folder`.
    FileReplacement(const std::string& name, const SceneOfMedium& scene);
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;
    ~FileReplacement();

    /// Prepares the replacement. Call this before you write the new content. Succeeds even if the folder of a
    /// new file is missing, since the writer can still create it.
    ///
    /// Returns false if the old file is write-protected or isn't a regular file, or if the old content would
    /// be at risk, for example because the disk is full. Also returns false if the name is a symbolic link
    /// that another user has created in a folder where everybody can create files, such as `/tmp`.
    bool Begin();
    /// Prepares the replacement, like `Begin`, for a writer that can't write to a temporary file. The new
    /// content is written in place.
    bool BeginInPlace();

    bool IsInPlace() const;
    /// Returns the path to which the new content must be written. This is a temporary file whose name ends
    /// with ".tmp", or the file itself if `IsInPlace` returns true. Call `Begin` or `BeginInPlace` first.
    const std::string& GetNameToWrite() const;
    /// Writes the complete new content.
    bool Write(std::string_view content);

    enum EWait { eWaitForDisk, eDontWait };
    /// Completes the replacement. The new content must have been written, and the file closed. Use
    /// `eDontWait` only for files that can be created again at any time, since their content might not be on
    /// the disk yet.
    bool Commit(EWait wait = eWaitForDisk);
    /// Completes the replacement like `Commit`, but never replaces an existing file. Returns false if the
    /// file already exists, even if another process has created it since `Begin`.
    bool CommitNew(EWait wait = eWaitForDisk);
    /// Restores the file as it was before `Begin`, unless `Commit` has succeeded. The destructor also calls
    /// this function. Returns false if the old content can't be restored. `GetNameOfKept` then returns the
    /// path of a file that still contains it.
    bool Undo();
    const std::string& GetNameOfKept() const;

private:
    struct State;
    std::unique_ptr<State> mState;
};

/// Waits until a file is on the disk if this process has committed it with `eDontWait`. Call this function
/// before the source of the file is lost. For example, an image could have been extracted from a scene file
/// that is about to be replaced.
ZEMSDK_API void WaitForDisk(const std::string& name);

/// Deletes the temporary files that ended processes have left in the folder of `besideName`. Doesn't delete
/// other files: the library marks its temporary files, and locks them while it writes.
ZEMSDK_API void RemoveAbandoned(const std::string& besideName);

/// Exchanges the names of two files or folders, in a single step if the file system supports it.
ZEMSDK_API bool ExchangeNames(const std::string& first, const std::string& second);

}  // namespace zemsdk_vq_infra::platform
