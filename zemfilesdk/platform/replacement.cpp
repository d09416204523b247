#include "zemfilesdk/platform/replacement.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <memory>
#include <set>
#include <utility>

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/files_p.h"
#include "zemfilesdk/platform/machine.h"

namespace zemsdk_vq_infra::platform {

namespace {

constexpr char kExtension[] = ".tmp";
constexpr size_t kMaxPrefixLength = 64;
/// Noted at a file, with the name of this machine, as long as it is being written under a name of its own.
constexpr char kUnfinished[] = "user.zemfilesdk.unfinished";

/// The files that were committed without waiting for the disk, whatever they are called by now.
std::set<std::pair<dev_t, ino_t>> sNotWaitedFor;

std::pair<dev_t, ino_t> GetIdentity(const std::string& nativeName)
{
    struct stat status {};
    if (stat(nativeName.c_str(), &status) != 0) return {};
    return {status.st_dev, status.st_ino};
}

bool Fail(int reason)
{
    errno = reason;
    return false;
}

std::string GetFolder(const std::string& nativeName)
{
    const size_t cut = nativeName.rfind('/');
    return cut == std::string::npos ? "./" : nativeName.substr(0, cut + 1);
}

/// A new, empty file in the folder, named after the given one. Empty when the folder takes none.
std::string MakeFileIn(const std::string& folder, const std::string& nativeName)
{
    const std::string name = nativeName.substr(nativeName.rfind('/') + 1);
    return MakeTemporaryFile(folder, name.substr(0, kMaxPrefixLength) + '.');
}

/// Empty when the folder doesn't take all of it.
std::string MakeCopyIn(const std::string& folder, const std::string& nativeName)
{
    const std::string copy = MakeFileIn(folder, nativeName);
    if (copy.empty() || CopyContent(nativeName, copy)) return copy;
    const int reason = errno;
    unlink(copy.c_str());
    errno = reason;
    return {};
}

/// Other machines don't always see who holds a file.
bool IsUnfinishedHere(int file)
{
    const std::string machine = GetHostName();
    char maker[HOST_NAME_MAX + 1];
    const ssize_t size = fgetxattr(file, kUnfinished, maker, sizeof maker);
    return size >= 0 && machine == std::string_view(maker, size_t(size));
}

void CopyTime(const std::string& from, const std::string& to)
{
    struct stat model {};
    if (stat(from.c_str(), &model) != 0) return;
    const timespec times[2] = {model.st_atim, model.st_mtim};
    utimensat(AT_FDCWD, to.c_str(), times, 0);
}

}  // namespace

FileReplacement::FileReplacement(const std::string& name, const std::string& besideName, unsigned newMode)
    : mFile(NativePath(name)), mBeside(besideName.empty() ? mFile : NativePath(besideName)), mNewMode(newMode)
{
}

bool FileReplacement::Examine()
{
    struct stat status {};
    mExisted = lstat(mFile.c_str(), &status) == 0 && !S_ISLNK(status.st_mode);
    if (!mExisted) return !mFile.empty() || Fail(ENOENT);
    if (!S_ISREG(status.st_mode)) return Fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    // Renaming would pass over the protection of the file.
    return access(mFile.c_str(), W_OK) == 0;
}

bool FileReplacement::Begin()
{
    if (!Examine()) return false;
    if (MakeTemporary()) return true;
    return mExisted && errno != ENOSPC && errno != EDQUOT && KeepOld();
}

bool FileReplacement::BeginInPlace()
{
    return Examine() && KeepOld();
}

bool FileReplacement::MakeTemporary()
{
    constexpr int kAttempts = 100;
    const std::string machine = GetHostName();
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        const std::string ending = '.' + GetUniqueSuffix() + kExtension;
        // The longest name that the system takes has to hold the ending too.
        const size_t room = mBeside.rfind('/') + 1 + NAME_MAX - ending.size();
        std::string name = mBeside.substr(0, room) + ending;
        const int file =
            open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mExisted ? 0600 : mNewMode);
        if (file < 0 && errno == EEXIST) continue;
        const bool lacksFolder = file < 0 && errno == ENOENT && !mExisted;
        if (file < 0 && !lacksFolder) return false;
        // Locked first: whoever finds the mark without the lock knows that the process has ended.
        if (file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0)
            fsetxattr(file, kUnfinished, machine.data(), machine.size(), 0);
        mLock = file;
        mTemporary = std::move(name);
        return true;
    }
    return false;
}

void FileReplacement::ReleaseTemporary()
{
    if (mLock < 0) return;
    const int reason = errno;
    fremovexattr(mLock, kUnfinished);
    close(mLock);
    mLock = -1;
    errno = reason;
}

bool FileReplacement::KeepOld()
{
    if (mExisted) {
        const std::string folder = GetFolder(mFile);
        mKept = MakeCopyIn(folder, mFile);
        mKeptIsCopy = !mKept.empty();
        if (!mKeptIsCopy) {
            mKept = MakeFileIn(folder, mFile);
            if (!mKept.empty() && std::rename(mFile.c_str(), mKept.c_str()) == 0) {
                mIsInPlace = true;
                return MakeFileLike(mFile, mKept);
            }
            if (!mKept.empty()) unlink(mKept.c_str());
            mKept = MakeCopyIn(GetTemporaryFolder(), mFile);
            mKeptIsCopy = true;
            if (mKept.empty()) return false;
        }
        CopyTime(mFile, mKept);
    } else if (struct stat status{}; lstat(mFile.c_str(), &status) == 0) {
        // A link, or what somebody has made meanwhile.
        return Fail(EEXIST);
    }
    mIsInPlace = true;
    return true;
}

bool FileReplacement::Write(std::string_view content)
{
    FILE* const file = OpenFile(GetNameToWrite(), mTemporary.empty() ? "wb" : "r+b");
    if (!file) return false;
    const bool isWritten =
        std::fwrite(content.data(), 1, content.size(), file) == content.size() && std::fflush(file) == 0;
    const int reason = errno;
    if (!isWritten) DropUnwritten(file);
    return std::fclose(file) == 0 && (isWritten || Fail(reason));
}

bool FileReplacement::Commit(EWait wait)
{
    if (!mTemporary.empty()) {
        if (wait == eDontWait)
            sNotWaitedFor.insert(GetIdentity(mTemporary));
        else if (!SyncFile(mTemporary))
            return false;
        // Some file systems know no rights.
        if (mExisted) CopyAccess(mFile, mTemporary);
        ReleaseTemporary();
        if (!MoveTemporary()) {
            // A mount point, or a file of somebody else in a shared folder.
            if (!mExisted || !KeepOld() || !CopyContent(mTemporary, mFile)) return false;
            unlink(mTemporary.c_str());
        }
        mTemporary.clear();
    } else if (mIsInPlace && !SyncFile(mFile) && (mExisted || errno != ENOENT)) {
        // A new file may be missing: whoever wrote in place may have completed the name.
        return false;
    }
    if (!mKept.empty()) unlink(mKept.c_str());
    mKept.clear();
    mIsInPlace = false;
    return true;
}

bool FileReplacement::CommitNew(EWait wait)
{
    mMustBeNew = true;
    return !mExisted && !IsInPlace() && Commit(wait);
}

bool FileReplacement::MoveTemporary()
{
    if (mMustBeNew) return RenameFile(mTemporary, mFile);
    if (std::rename(mTemporary.c_str(), mFile.c_str()) == 0) return true;
    if (errno != EXDEV) return false;
    const std::string copy = MakeCopyIn(GetFolder(mFile), mTemporary);
    if (copy.empty()) return false;
    const bool isMoved = CopyAccess(mTemporary, copy) && std::rename(copy.c_str(), mFile.c_str()) == 0;
    unlink(isMoved ? mTemporary.c_str() : copy.c_str());
    return isMoved;
}

bool FileReplacement::Undo()
{
    const int reason = errno;
    if (!mTemporary.empty()) unlink(mTemporary.c_str());
    mTemporary.clear();
    ReleaseTemporary();
    bool isBack = true;
    if (mIsInPlace) {
        mIsInPlace = false;
        if (mExisted) {
            isBack = PutBack();
        } else {
            unlink(mFile.c_str());
        }
    }
    errno = reason;
    return isBack;
}

bool FileReplacement::PutBack()
{
    if (mKeptIsCopy) {
        // Into the same file, which may have further names.
        if (CopyContent(mKept, mFile)) {
            CopyTime(mKept, mFile);
            unlink(mKept.c_str());
            return true;
        }
        CopyAccess(mFile, mKept);
    }
    return std::rename(mKept.c_str(), mFile.c_str()) == 0;
}

void RemoveAbandoned(const std::string& besideName)
{
    const std::string folder = GetFolder(NativePath(besideName));
    const std::unique_ptr<DIR, int (*)(DIR*)> list(opendir(folder.c_str()), closedir);
    if (!list) return;
    const std::string_view extension = kExtension;
    while (const dirent* entry = readdir(list.get())) {
        const std::string_view name = entry->d_name;
        if (name.size() <= extension.size() || name.substr(name.size() - extension.size()) != extension)
            continue;
        const std::string path = folder + entry->d_name;
        if (lgetxattr(path.c_str(), kUnfinished, nullptr, 0) < 0) continue;
        const int file = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
        // Its writer may have finished it between the two questions.
        if (file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0 && IsUnfinishedHere(file)) unlink(path.c_str());
        if (file >= 0) close(file);
    }
}

bool ExchangeNames(const std::string& first, const std::string& second)
{
    const std::string one = NativePath(first);
    const std::string other = NativePath(second);
    if (renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE) == 0) return true;
    if (errno != EINVAL && errno != ENOSYS) return false;
    const std::string aside = one + '.' + GetUniqueSuffix();
    if (!RenameFile(one, aside)) return false;
    if (!RenameFile(other, one)) return RenameFile(aside, one) && false;
    return RenameFile(aside, other);
}

// The short ways.

bool ReplaceFile(const std::string& name, std::string_view content, const std::string& besideName,
                 unsigned newMode)
{
    const std::string file = FollowLink(name);
    // What a link leads to may lie on another disk.
    FileReplacement replacement(file, file == NativePath(name) ? besideName : "", newMode);
    return replacement.Begin() && replacement.Write(content) && replacement.Commit();
}

bool ReplaceFileBy(const std::string& name, const std::function<bool(const std::string& nativeName)>& write)
{
    FileReplacement replacement(FollowLink(name));
    return replacement.Begin() && write(replacement.GetNameToWrite()) && replacement.Commit();
}

void WaitForDisk(const std::string& name)
{
    if (sNotWaitedFor.erase(GetIdentity(NativePath(name))) > 0) SyncFile(name);
}

}  // namespace zemsdk_vq_infra::platform
