#pragma once

#include <memory>
#include <string>
#include <utility>

#include <cerrno>
#include <sys/stat.h>
#include <unistd.h>

namespace zemsdk_vq_infra::platform {

/// Owns a file descriptor. The destructor closes it, and doesn't change `errno`.
class Descriptor {
public:
    explicit Descriptor(int value = -1) : mValue(value) {}
    ~Descriptor() { Reset(-1); }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    int Get() const { return mValue; }
    bool IsOpen() const { return mValue >= 0; }
    void Reset(int value)
    {
        const int reason = errno;
        if (mValue >= 0) close(mValue);
        mValue = value;
        errno = reason;
    }
    int Release() { return std::exchange(mValue, -1); }
    bool Close() { return close(Release()) == 0; }

private:
    int mValue;
};

/// Returns the result of `GetIdentity(const std::string&)` for the file or folder with this status.
std::string GetIdentity(const struct stat& status);

/// The path of a file. When the path is first used, it opens the file's folder, and keeps the folder open. So
/// the path still leads to the original folder if another process replaces this folder, or one of its
/// parents, by a symbolic link. If the file itself is a symbolic link, only `IsWritable` follows the link.
///
/// Functions that fail return false, or a descriptor below 0. They set `errno`, except for an empty path.
class AnchoredPath {
public:
    /// Creates an empty path, which leads to no file.
    AnchoredPath() = default;
    explicit AnchoredPath(const std::string& nativeName);
    /// Whether missing folders are created when the path is first used.
    enum EMissing { eMakeMissing, eLeaveMissing };
    /// Creates the path of a file in the folder `nativeRoot` or in one of its subfolders. `nativeName` has to
    /// start with `nativeRoot`. The path can't be used if a subfolder is ".." or a symbolic link, since the
    /// path could then lead out of `nativeRoot`. `folders` defines whether missing subfolders are created.
    AnchoredPath(const std::string& nativeName, const std::string& nativeRoot, EMissing folders);

    bool IsEmpty() const { return mName.empty(); }
    const std::string& GetName() const { return mName; }
    const char* GetEntry() const { return mName.c_str() + mFolderLength; }
    /// Returns the path of the file `entry` in the folder of this file.
    AnchoredPath Beside(const std::string& entry) const;

    int Open(int flags, unsigned mode = 0) const;
    bool GetStatus(struct stat& status) const;
    bool IsWritable() const;
    bool Remove() const;
    /// Renames the file to `target`. Replaces `target` if it already exists.
    bool MoveTo(const AnchoredPath& target) const;
    /// Renames the file to `target`. Fails if `target` already exists.
    bool MoveToNew(const AnchoredPath& target) const;

    /// Whether the file is a symbolic link that another user has created in a folder where everybody can
    /// create files, such as `/tmp`. Returns false if the link belongs to the owner of the folder.
    bool IsStrangersLink() const;

private:
    struct Folder {
        std::string name;
        size_t rootLength;
        EMissing missing;
        Descriptor opened;
    };
    int OpenFolder() const;

    std::shared_ptr<Folder> mFolder;
    std::string mName;
    size_t mFolderLength = 0;
};

}  // namespace zemsdk_vq_infra::platform
