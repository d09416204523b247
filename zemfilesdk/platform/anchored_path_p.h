#pragma once

#include <memory>
#include <string>
#include <utility>

#include <cerrno>
#include <sys/stat.h>
#include <unistd.h>

namespace zemsdk_vq_infra::platform {

/// An open descriptor.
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

/// A name in a folder that stays open from the first use on. Whoever may write there can exchange the folder,
/// or a part of the way to it, for a link to somewhere else: the name goes on meaning what it meant. It is
/// never followed itself when it is a link.
///
/// What answers false, or a descriptor below 0, leaves the reason in `errno`.
class AnchoredPath {
public:
    /// Nowhere.
    AnchoredPath() = default;
    explicit AnchoredPath(const std::string& nativeName);
    /// No link is followed below the root, which is a part of the name.
    enum EMissing { eMakeMissing, eLeaveMissing };
    AnchoredPath(const std::string& nativeName, const std::string& nativeRoot, EMissing folders);

    bool IsEmpty() const { return mName.empty(); }
    const std::string& GetName() const { return mName; }
    const char* GetEntry() const { return mName.c_str() + mFolderLength; }
    /// Another name in the same folder.
    AnchoredPath Beside(const std::string& entry) const;

    int Open(int flags, unsigned mode = 0) const;
    bool GetStatus(struct stat& status) const;
    bool IsWritable() const;
    bool Remove() const;
    bool MoveTo(const AnchoredPath& target) const;
    /// False when the target's name is taken.
    bool MoveToNew(const AnchoredPath& target) const;

    /// A link that somebody else has laid into a folder that all share, where anybody may do so. It is
    /// neither the user's nor the owner's of the folder.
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
