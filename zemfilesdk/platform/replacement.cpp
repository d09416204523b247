#include "zemfilesdk/platform/replacement.h"

#include <cerrno>
#include <cstdio>
#include <mutex>
#include <set>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/files_p.h"
#include "zemfilesdk/platform/paths.h"
#include "zemfilesdk/platform/replacement_p.h"
#include "zemfilesdk/platform/retry_on_alloc_failure.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// The identities of the files that were committed with `eDontWait`, and might not be on the disk yet.
std::set<std::string>& sUnsynced = *new std::set<std::string>;
std::mutex sUnsyncedMutex;

}  // namespace

FileReplacement::~FileReplacement()
{
    KRetryOnAllocFailure([this] { Undo(); });
}

bool FileReplacement::IsInPlace() const
{
    return mState->GetTemporary().empty();
}

const std::string& FileReplacement::GetNameToWrite() const
{
    return IsInPlace() ? mState->GetFile() : mState->GetTemporary();
}

const std::string& FileReplacement::GetNameOfKept() const
{
    return mState->GetKept();
}

bool FileReplacement::Begin()
{
    if (!mState->Examine()) return false;
    if (mState->MakeTemporary()) return true;
    return mState->mExisted && !mState->mIsDiskFull && mState->BackUpOldFile();
}

bool FileReplacement::BeginInPlace()
{
    return mState->Examine() && mState->BackUpOldFile();
}

bool FileReplacement::Commit(EWait wait)
{
    return mState->Commit(wait);
}

bool FileReplacement::CommitNew(EWait wait)
{
    mState->mMustBeNew = true;
    return (!mState->mExisted && !IsInPlace()) ? Commit(wait) : Fail(EEXIST);
}

bool FileReplacement::Undo()
{
    mState->RemoveTemporary();
    if (!mState->mIsWritingInPlace) return true;
    const int reason = errno;
    const bool isBack = mState->Restore();
    mState->mIsWritingInPlace = false;
    errno = reason;
    return isBack;
}

bool FileReplacement::Write(std::string_view content)
{
    FILE* const file = OpenFile(GetNameToWrite(), IsInPlace() ? "wb" : "r+b");
    if (!file) return false;
    const bool isWritten =
        std::fwrite(content.data(), 1, content.size(), file) == content.size() && std::fflush(file) == 0;
    const int reason = errno;
    if (!isWritten) DropUnwritten(file);
    return std::fclose(file) == 0 && (isWritten || Fail(reason));
}

bool ReplaceFile(const std::string& name, std::string_view content, const std::string& besideName,
                 unsigned newMode)
{
    const std::string file = FollowLink(name);
    // If `name` is a symbolic link, the file to which it leads can be on another disk. Create the temporary
    // file there, and not beside `besideName`, since files can't be renamed from one disk to another.
    FileReplacement replacement(file, file == NativePath(name) ? besideName : "", newMode);
    return replacement.Begin() && replacement.Write(content) && replacement.Commit();
}

bool ReplaceFileBy(const std::string& name, const std::function<bool(const std::string& nativeName)>& write)
{
    FileReplacement replacement(FollowLink(name));
    return replacement.Begin() && write(replacement.GetNameToWrite()) && replacement.Commit();
}

bool CopyToNewFile(const std::string& from, const std::string& to)
{
    const auto isTaken = [&to] { return GetEntryType(to) != EntryType::Missing; };
    if (isTaken()) return Fail(EEXIST);
    int reason = 0;
    {
        FileReplacement copy(to);
        if (copy.Begin() && CopyContent(from, copy.GetNameToWrite()) && copy.CommitNew()) return true;
        reason = errno;
    }
    // Another process might have created the file in the meantime. Report this as EEXIST, whichever step has
    // failed.
    return Fail(isTaken() ? EEXIST : reason);
}

void NoteUnsynced(const std::string& identity)
{
    const std::lock_guard<std::mutex> lock(sUnsyncedMutex);
    sUnsynced.insert(identity);
}

void WaitForDisk(const std::string& name)
{
    const std::string identity = GetIdentity(name);
    const auto isUnsynced = [&identity] {
        const std::lock_guard<std::mutex> lock(sUnsyncedMutex);
        return sUnsynced.erase(identity) > 0;
    };
    if (!identity.empty() && isUnsynced()) SyncFile(name);
}

bool ExchangeNames(const std::string& first, const std::string& second)
{
    if (ExchangeAtOnce(first, second)) return true;
    if (errno != EINVAL && errno != ENOSYS) return false;
    const std::string aside = first + '.' + GetUniqueSuffix();
    if (!RenameFile(first, aside)) return false;
    const bool isMoved = RenameFile(second, first);
    if (isMoved && RenameFile(aside, second)) return true;
    const int reason = errno;
    if (isMoved) RenameFile(first, second);
    RenameFile(aside, first);
    return Fail(reason);
}

}  // namespace zemsdk_vq_infra::platform
