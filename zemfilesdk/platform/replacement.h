#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Specifies the folder and the scene file for a media file that is written. The media file can be an image
/// that is extracted from the scene file, for example.
struct SceneOfMedium {
    /// The media file is written to this folder or to one of its subfolders. Missing subfolders are created.
    /// If a subfolder is a symbolic link, writing fails, since another user might have created the link. An
    /// empty name means the current folder or, for a media file with an absolute path, the root folder.
    std::string folder;
    /// The scene file, or empty if the scene has no file. Only users who can read the scene file can read the
    /// new media file.
    std::string file;
};

/// Replaces the content of a file, or creates a file. The old content remains if anything fails. Write all of
/// the user's files with this class, or with its shortcuts `ReplaceFile` and `ReplaceFileBy`.
///
/// The new content is written to a temporary file. When all of the new content is on the disk, the temporary
/// file replaces the old one. So other programs never see an incomplete file, even if this process crashes.
///
/// Some files can't be replaced, because this process can't create files in the folder, or because only the
/// owner of the old file may replace it. On Windows, another program can also prevent this while it has the
/// old file open. The new content is then written in place, that is, directly to the old file. If `Commit`
/// doesn't succeed, the old content is restored.
///
/// An existing file keeps its permissions, and attributes such as "hidden". If the file is a symbolic link,
/// the link itself is replaced. To replace the file to which the link leads, call `FollowLink` first. On
/// Windows, links to folders can't be replaced.
///
/// Functions that return false on failure also set `errno`.
///
/// Other users might be able to write to the folder. On Linux, the class keeps the folder open, so that
/// nobody can redirect the new content by replacing the folder or the file by a symbolic link. This works
/// only if the file is opened with `OpenFile`, with a class that uses `OpenFile`, such as `KFile`, or with
/// `CopyContent`. On Windows, users need a special privilege to create links to files, but not for links to
/// folders. So the class keeps the folders of media files open there, and nobody can replace them by links.
class ZEMSDK_API FileReplacement {
public:
    /// The path of the temporary file is `besideName` with a random suffix and the extension ".tmp". If
    /// `besideName` is empty, `name` is used instead. A new file gets the permissions `newMode`, except those
    /// in the process's umask. On Windows, `newMode` has no effect, and a new file inherits the permissions
    /// of its folder.
    explicit FileReplacement(const std::string& name, const std::string& besideName = std::string(),
                             unsigned newMode = 0666);
    /// Use this constructor for a media file of a scene. It ensures that the file is written inside
    /// `scene.folder`, and that only users who can read `scene.file` can read a new media file. `name` is the
    /// path of the media file, and has to start with `scene.folder`.
    FileReplacement(const std::string& name, const SceneOfMedium& scene);
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;
    ~FileReplacement();

    /// Prepares the replacement. Call this function before you write the new content. Succeeds even if the
    /// folder of a new file is missing, since the writer can still create the folder.
    ///
    /// Returns false if the file can't be replaced safely, for example because the old file is
    /// write-protected or isn't a regular file, or because the disk is full. Also returns false if the file
    /// is a symbolic link that another user has created in a folder where everybody can create files, such as
    /// `/tmp`.
    bool Begin();
    /// Prepares the replacement, like `Begin`, for a writer that can't write to a temporary file. The new
    /// content is written in place.
    bool BeginInPlace();

    bool IsInPlace() const;
    /// Returns the path to which the new content must be written. This is a temporary file whose name ends
    /// with ".tmp", or the file itself if `IsInPlace` returns true. Call `Begin` or `BeginInPlace` first.
    const std::string& GetNameToWrite() const;
    /// Writes the complete new content, and closes the file.
    bool Write(std::string_view content);

    enum EWait { eWaitForDisk, eDontWait };
    /// Completes the replacement. The new content must have been written, and the file closed. With
    /// `eWaitForDisk`, first waits until the new content is on the disk. Use `eDontWait` only for files that
    /// can be created again, since they can be lost if the machine crashes.
    bool Commit(EWait wait = eWaitForDisk);
    /// Completes the replacement like `Commit`, but never replaces an existing file. Returns false if the
    /// file already exists, even if another process has created it since `Begin`.
    bool CommitNew(EWait wait = eWaitForDisk);
    /// Restores the file as it was before `Begin`, unless `Commit` has succeeded. The destructor also calls
    /// this function. Returns false if the old content can't be restored. `GetNameOfKept` then returns the
    /// path of a file that still contains the old content.
    bool Undo();
    const std::string& GetNameOfKept() const;

private:
    struct State;
    struct SystemState;
    std::unique_ptr<State> mState;
};

/// If this process has committed the file `name` with `eDontWait`, waits until its content is on the disk.
///
/// For example, call this function for an extracted image before you replace or delete the scene file that
/// contains the image. Otherwise, a power failure could destroy both copies of the image.
ZEMSDK_API void WaitForDisk(const std::string& name);

/// Deletes the temporary files that processes of this machine left in the folder of `besideName` when they
/// crashed or were killed. Doesn't delete other files: the library marks its temporary files, and can tell
/// whether a process is still writing them.
ZEMSDK_API void RemoveAbandoned(const std::string& besideName);

/// Renames the file `newFile` to `name`, and replaces the old file `name`. If there is an old file, `newFile`
/// gets its permissions and, if possible, its owner and group.
ZEMSDK_API bool MoveOver(const std::string& newFile, const std::string& name);

/// Exchanges the names of two files or folders, in a single step if the file system supports it. Otherwise,
/// temporarily adds a random suffix to the name of `first`. If the exchange then fails and can't be undone,
/// `first` keeps this suffix.
ZEMSDK_API bool ExchangeNames(const std::string& first, const std::string& second);

}  // namespace zemsdk_vq_infra::platform
