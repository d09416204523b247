#include "zemfilesdk/platform/replacement.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <cwchar>
#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/files_p.h"
#include "zemfilesdk/platform/machine.h"
#include "zemfilesdk/platform/paths.h"
#include "zemfilesdk/platform/replacement_p.h"
#include "zemfilesdk/platform/windows/access_p.h"
#include "zemfilesdk/platform/windows/handles_p.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

constexpr int kAttempts = 100;
constexpr size_t kSuffixLength = 10;  ///< The length of the result of `GetUniqueSuffix`.

/// The new file gets these attributes if the old one has them.
constexpr DWORD kKeptAttributes =
    FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM | FILE_ATTRIBUTE_NOT_CONTENT_INDEXED;

/// Other programs can read and write a file that is opened with these flags and with the access right DELETE,
/// but can't delete, rename or replace it.
constexpr DWORD kShareContent = FILE_SHARE_READ | FILE_SHARE_WRITE;

/// Creates and opens a file with the permissions `access`. If `access` is null, the file inherits the
/// permissions of its folder. Fails if the file already exists.
Handle CreateNew(const std::string& name, const SecurityDescriptor& access, DWORD attributes)
{
    const std::wstring path = ToSystemPath(name);
    SECURITY_ATTRIBUTES security{sizeof security, access.get(), FALSE};
    Handle file(CreateFileW(path.c_str(), GENERIC_READ | GENERIC_WRITE | DELETE, kShareContent, &security,
                            CREATE_NEW, attributes, nullptr));
    // Windows has added permissions that the file inherits from its folder. Set exactly those of `access`.
    // Ignore a failure, since some file systems have no permissions, and some network folders don't allow
    // changing them.
    if (file.IsOpen() && access) SetFileSecurityW(path.c_str(), DACL_SECURITY_INFORMATION, access.get());
    return file;
}

/// Returns the path `name` with a random suffix and an extension. Shortens the name of the file if it would
/// otherwise exceed the system's limit, or if other libraries couldn't open the file because of its long
/// path.
std::string MakeNameBeside(const std::string& name, const std::string& extension)
{
    constexpr size_t kMaxLength = 255;
    constexpr size_t kMaxPathLength = MAX_PATH - 1;
    const size_t folderLength = name.rfind('/') + 1;
    const std::string ending = '.' + GetUniqueSuffix() + extension;
    const size_t fixedLength = ToWide(name.substr(0, folderLength)).size() + ending.size();
    size_t length = kMaxLength - ending.size();
    if (fixedLength < kMaxPathLength) length = std::min(length, kMaxPathLength - fixedLength);
    const std::wstring entry = ToWide(name.substr(folderLength)).substr(0, length);
    return name.substr(0, folderLength) + ToUtf8(entry) + ending;
}

/// Returns the extension of the temporary files of this machine. `RemoveAbandoned` has to keep the files that
/// other machines are writing to a network folder.
std::string GetTemporaryExtension()
{
    return ".zem-" + GetHostName() + ".tmp";
}

/// Returns the name of an event that exists while a process of this machine writes the temporary file `name`.
/// Windows removes the event when the process ends. An open file would be a simpler mark, but `fopen_s` and
/// many other functions can't write to a file that is open elsewhere.
std::wstring GetEventName(const std::string& name)
{
    return L"Global\\" + ToWide(name.substr(name.size() - kSuffixLength - GetTemporaryExtension().size()));
}

/// Replaces the file `name` by the open file `file`, like `RenameOpened`. Also works if other programs have
/// the old file open and the file system doesn't support POSIX semantics. For a moment, there is no file
/// `name`.
bool ReplaceInSteps(const Handle& file, const std::string& name)
{
    const Handle old = OpenExisting(name, DELETE, FILE_FLAG_OPEN_REPARSE_POINT);
    if (!old.IsOpen() || !RenameOpened(old, MakeNameBeside(name, ""), false)) return false;
    const bool isMoved = RenameOpened(file, name, false);
    const DWORD error = GetLastError();
    if (!isMoved) {
        RenameOpened(old, name, false);
    } else if (!DeleteOpened(old)) {
        // A program has mapped the old file into its memory. Let `RemoveAbandoned` delete the file later.
        RenameOpened(old, MakeNameBeside(name, GetTemporaryExtension()), false);
    }
    SetLastError(error);
    return isMoved;
}

/// Copies the streams that a file can have besides its content. For example, Windows notes in such a stream
/// that the file comes from the internet.
void CopyOtherStreams(const std::string& from, const std::string& to)
{
    const std::wstring path = ToSystemPath(from);
    WIN32_FIND_STREAM_DATA stream;
    void* const search = FindFirstStreamW(path.c_str(), FindStreamInfoStandard, &stream, 0);
    if (search == INVALID_HANDLE_VALUE) return;
    do {
        const std::string name = ToUtf8(stream.cStreamName);
        if (name == "::$DATA") continue;
        const Handle source = OpenExisting(from + name, GENERIC_READ);
        const Handle target(CreateFileW(ToSystemPath(to + name).c_str(), GENERIC_WRITE,
                                        kShareContent | FILE_SHARE_DELETE, nullptr, CREATE_NEW, 0, nullptr));
        char block[4096];
        DWORD size = 0;
        while (source.IsOpen() && ::ReadFile(source.Get(), block, sizeof block, &size, nullptr) && size > 0 &&
               ::WriteFile(target.Get(), block, size, &size, nullptr)) {
        }
    } while (FindNextStreamW(search, &stream));
    FindClose(search);
}

}  // namespace

struct FileReplacement::SystemState final : State {
    SystemState(const std::string& file, const std::string& beside)
        : mFile(GetAbsolutePath(file)), mBeside(beside.empty() ? mFile : GetAbsolutePath(beside))
    {
    }

    const std::string& GetFile() const override { return mFile; }
    const std::string& GetTemporary() const override { return mTemporary; }
    const std::string& GetKept() const override { return mKept; }
    bool Examine() override;
    bool MakeTemporary() override;
    void RemoveTemporary() override;
    bool BackUpOldFile() override;
    bool Commit(EWait wait) override;
    bool Restore() override;

    bool HoldFolders();
    bool HoldTemporary();
    bool FinishTemporary(EWait wait);
    bool MoveTemporary();
    bool CopyOldFile(const std::string& besideName);

    const std::string mFile;
    std::string mBeside;
    /// If `mFile` is a media file, the folder in which it must be written, and its scene file. Otherwise
    /// empty.
    std::string mRoot;
    std::string mScene;
    /// The folders from `mRoot` to the media file. While they are open, nobody can replace them by links.
    std::vector<Handle> mFolders;

    /// The times and attributes of the old file.
    FILE_BASIC_INFO mOldInfo{};

    std::string mTemporary;
    /// Exists until the temporary file is complete, so that `RemoveAbandoned` doesn't delete the file.
    Handle mEvent;
    /// The temporary file. It is opened only for its attributes until it is complete, so that every function
    /// can write to it. `Commit` opens it again, and nobody else can then delete, rename or replace it.
    Handle mHeld;
    std::string mKept;
};

// Windows has no permissions like those in `newMode`.
FileReplacement::FileReplacement(const std::string& name, const std::string& besideName, unsigned)
    : mState(std::make_unique<SystemState>(name, besideName))
{
}

FileReplacement::FileReplacement(const std::string& name, const SceneOfMedium& scene)
{
    auto state = std::make_unique<SystemState>(name, "");
    const std::string& file = state->mFile;
    // The name of the media file comes from the scene and can't be trusted, so use a fixed name for the
    // temporary file.
    state->mBeside = file.substr(0, file.rfind('/') + 1) + "medium";
    const auto path = std::filesystem::u8path(NativePath(name));
    const std::string start = path.has_root_directory() ? path.root_path().u8string() : ".";
    state->mRoot = GetAbsolutePath(scene.folder.empty() ? start : scene.folder);
    state->mScene = scene.file;
    mState = std::move(state);
}

/// Opens the folders from `mRoot` to the media file, and creates missing ones. Fails if one of them is a
/// link.
bool FileReplacement::SystemState::HoldFolders()
{
    mFolders.clear();
    const size_t rootLength = mRoot.find_last_not_of('/') + 1;
    if (mFile.compare(0, rootLength, mRoot, 0, rootLength) != 0 || mFile[rootLength] != '/')
        return Fail(EINVAL);
    for (size_t end = rootLength; (end = mFile.find('/', end + 1)) != std::string::npos;) {
        const std::string folder = mFile.substr(0, end);
        MakeFolder(folder);
        mFolders.emplace_back(
            CreateFileW(ToSystemPath(folder).c_str(), FILE_LIST_DIRECTORY, kShareContent, nullptr,
                        OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, nullptr));
        if (!mFolders.back().IsOpen()) return FailWithLastError();
        if (GetEntryType(folder) != EntryType::Folder) return Fail(ENOTDIR);
    }
    return true;
}

bool FileReplacement::SystemState::Examine()
{
    // After the drive, a colon separates the name of a file from that of a stream in the file.
    constexpr size_t kDriveLength = 2;
    if (mFile.empty()) return Fail(ENOENT);
    if (mFile.find(':', kDriveLength) != std::string::npos) return Fail(EINVAL);
    if (!mRoot.empty() && !HoldFolders()) return false;

    const EntryType type = GetEntryType(mFile);
    mExisted = type != EntryType::Missing && type != EntryType::Link;
    const DWORD attributes = GetFileAttributesW(ToSystemPath(mFile).c_str());
    const bool isFolder =
        attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
    if (isFolder || mFile.back() == '/') return Fail(EISDIR);
    if (!mExisted) return true;
    if (type != EntryType::File) return Fail(EINVAL);
    const Handle file = OpenExisting(mFile, FILE_READ_ATTRIBUTES);
    if (!file.IsOpen() ||
        !GetFileInformationByHandleEx(file.Get(), FileBasicInfo, &mOldInfo, sizeof mOldInfo))
        return FailWithLastError();
    // Don't replace a write-protected file, although renaming the temporary file could work.
    if ((mOldInfo.FileAttributes & FILE_ATTRIBUTE_READONLY) != 0) return Fail(EACCES);
    return OpenExisting(mFile, FILE_WRITE_DATA).IsOpen() || GetLastError() == ERROR_SHARING_VIOLATION ||
           FailWithLastError();
}

bool FileReplacement::SystemState::MakeTemporary()
{
    // A user who may write the old file, but not delete it, needs the right to delete the temporary one.
    // `FinishTemporary` removes this right. A user who may only read a scene can still write its media files.
    const SecurityDescriptor access =
        mExisted ? GetAccess(mFile, true) : GetAccess(mScene, !IsWritable(mScene));
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        mTemporary = MakeNameBeside(mBeside, GetTemporaryExtension());
        mEvent.Reset(CreateEventW(nullptr, TRUE, FALSE, GetEventName(mTemporary).c_str()));
        const Handle file = CreateNew(mTemporary, access, mOldInfo.FileAttributes & FILE_ATTRIBUTE_ENCRYPTED);
        if (file.IsOpen()) {
            mHeld = OpenExisting(mTemporary, FILE_READ_ATTRIBUTES);
            return true;
        }
        const DWORD error = GetLastError();
        // The writer can still create the folder.
        if (error == ERROR_PATH_NOT_FOUND && !mExisted) return true;
        mTemporary.clear();
        errno = ToErrno(error);
        mIsDiskFull = errno == ENOSPC;
        if (error != ERROR_FILE_EXISTS) return false;
    }
    return false;
}

bool FileReplacement::SystemState::Commit(EWait wait)
{
    if (!mTemporary.empty()) {
        if (!FinishTemporary(wait)) return false;
        if (!MoveTemporary()) {
            // The old file can't be replaced, for example because another program has opened it without
            // allowing this. Write in place instead.
            if (!mExisted || mMustBeNew || !BackUpOldFile() || !CopyContent(mTemporary, mFile)) return false;
            RemoveTemporary();
        }
        mHeld.Reset(nullptr);
        mEvent.Reset(nullptr);
        mTemporary.clear();
        if (wait == eDontWait) NoteUnsynced(GetIdentity(mFile));
    } else if (mIsWritingInPlace) {
        // The file can be missing, since a writer might have added an extension to the name, and so created
        // another file.
        const bool isMissing = !mExisted && GetEntryType(mFile) == EntryType::Missing;
        if (!isMissing && !SyncFile(mFile)) return false;
    }
    if (!mKept.empty()) DeleteFile(mKept);
    mKept.clear();
    mIsWritingInPlace = false;
    return true;
}

/// Opens the complete temporary file, so that it can be renamed and nobody else can replace it. Fails if
/// another file has already taken its name.
bool FileReplacement::SystemState::HoldTemporary()
{
    constexpr DWORD kAccess = DELETE | FILE_READ_ATTRIBUTES | FILE_GENERIC_WRITE;
    // Be patient. If a virus scanner is reading the new content, the user's work shouldn't be lost.
    constexpr int kSeconds = 3;
    const std::wstring path = ToSystemPath(mTemporary);
    Handle file;
    const auto open = [&] {
        file.Reset(CreateFileW(path.c_str(), kAccess, kShareContent, nullptr, OPEN_EXISTING,
                               FILE_FLAG_OPEN_REPARSE_POINT, nullptr));
        return file.IsOpen();
    };
    if (!RetryWhileInUse(open, kSeconds * 1000)) return FailWithLastError();
    // The temporary file isn't open yet if the writer had to create its folder.
    const bool isSame = !mHeld.IsOpen() || GetIdentity(mHeld.Get()) == GetIdentity(file.Get());
    if (!isSame || IsLink(file)) return Fail(EACCES);
    mHeld = std::move(file);
    return true;
}

/// Waits for the disk if required, and gives the temporary file the attributes and permissions of the old
/// file.
bool FileReplacement::SystemState::FinishTemporary(EWait wait)
{
    if (!HoldTemporary()) return false;
    if (mExisted) {
        CopyOtherStreams(mFile, mTemporary);
        FILE_BASIC_INFO info{};
        info.CreationTime = mOldInfo.CreationTime;
        info.FileAttributes = FILE_ATTRIBUTE_ARCHIVE | (mOldInfo.FileAttributes & kKeptAttributes);
        SetFileInformationByHandle(mHeld.Get(), FileBasicInfo, &info, sizeof info);
    }
    if (wait == eWaitForDisk && !SyncFile(mTemporary)) return false;
    if (mExisted) CopyAccess(mFile, mTemporary);
    return true;
}

bool FileReplacement::SystemState::MoveTemporary()
{
    const bool isMoved = RetryWhileInUse([this] {
        if (RenameOpened(mHeld, mFile, !mMustBeNew)) return true;
        return mExisted && GetLastError() != ERROR_NOT_SAME_DEVICE && ReplaceInSteps(mHeld, mFile);
    });
    if (isMoved) return true;
    if (GetLastError() != ERROR_NOT_SAME_DEVICE) return FailWithLastError();
    FileReplacement copy(mFile);
    const bool isCopied = copy.Begin() && CopyContent(mTemporary, copy.GetNameToWrite()) &&
                          (mMustBeNew ? copy.CommitNew() : copy.Commit());
    if (isCopied) RemoveTemporary();
    return isCopied;
}

void FileReplacement::SystemState::RemoveTemporary()
{
    const int reason = errno;
    // If the name is missing, the file has already replaced the old one, and `mHeld` must not be deleted.
    const bool exists = GetEntryType(mTemporary) != EntryType::Missing;
    // After `HoldTemporary`, this works whatever the permissions of the file are.
    if (exists) DeleteOpened(mHeld);
    mHeld.Reset(nullptr);
    if (exists) DeleteFile(mTemporary);
    mTemporary.clear();
    mEvent.Reset(nullptr);
    errno = reason;
}

bool FileReplacement::SystemState::BackUpOldFile()
{
    if (!mExisted) {
        // The name is a symbolic link, or another process has created the file since `Examine`.
        if (GetEntryType(mFile) != EntryType::Missing) return Fail(EEXIST);
    } else if (!CopyOldFile(mFile)) {
        // The disk can have enough space for the new file, but not for a copy of the old one.
        std::string name = MakeNameBeside(mFile, "");
        if (RenameFile(mFile, name)) {
            mKept = std::move(name);  // Copying the name could fail, and `Restore` needs it.
            mIsWritingInPlace = true;
            const DWORD attributes = mOldInfo.FileAttributes & (kKeptAttributes | FILE_ATTRIBUTE_ENCRYPTED);
            return CreateNew(mFile, GetAccess(mKept, false), attributes).IsOpen() || FailWithLastError();
        }
        if (!CopyOldFile(GetTemporaryFolder() + mFile.substr(mFile.rfind('/') + 1))) return false;
    }
    mIsWritingInPlace = true;
    return true;
}

bool FileReplacement::SystemState::CopyOldFile(const std::string& besideName)
{
    mKept = MakeNameBeside(besideName, "");
    const Handle file =
        CreateNew(mKept, GetAccess(mFile, true), mOldInfo.FileAttributes & FILE_ATTRIBUTE_ENCRYPTED);
    mKeptIsCopy = file.IsOpen() ? CopyContent(mFile, mKept) : FailWithLastError();
    if (mKeptIsCopy) return true;
    if (file.IsOpen()) DeleteOpened(file);
    mKept.clear();
    return false;
}

bool FileReplacement::SystemState::Restore()
{
    if (!mExisted) {
        DeleteFile(mFile);
        return true;
    }
    if (mKeptIsCopy && (HaveSameContent(mKept, mFile) || CopyContent(mKept, mFile))) {
        FILE_BASIC_INFO info = mOldInfo;
        info.FileAttributes = 0;  // Doesn't change the attributes.
        const Handle file = OpenExisting(mFile, FILE_WRITE_ATTRIBUTES);
        SetFileInformationByHandle(file.Get(), FileBasicInfo, &info, sizeof info);
        DeleteFile(mKept);
        return true;
    }
    const Handle kept = OpenPatiently(mKept, DELETE);
    if (mKeptIsCopy) CopyAccess(mFile, mKept);
    return kept.IsOpen() && RenameOpened(kept, mFile, true);
}

void RemoveAbandoned(const std::string& besideName)
{
    const std::string path = NativePath(besideName);
    const std::string folder = path.substr(0, path.rfind('/') + 1);
    std::vector<FolderEntry> entries;
    ListFolder(folder, "*." + std::string(kSuffixLength, '?') + GetTemporaryExtension(), entries);
    for (const FolderEntry& entry : entries) {
        // Other users can't open the event, but get another error if it doesn't exist.
        const Handle event(OpenEventW(SYNCHRONIZE, FALSE, GetEventName(entry.name).c_str()));
        if (!event.IsOpen() && GetLastError() == ERROR_FILE_NOT_FOUND) DeleteFile(folder + entry.name);
    }
}

bool MoveOver(const std::string& newFile, const std::string& name)
{
    const Handle file = OpenPatiently(newFile, DELETE, FILE_FLAG_OPEN_REPARSE_POINT);
    if (!file.IsOpen()) return FailWithLastError();
    CopyAccess(name, newFile);
    CopyOtherStreams(name, newFile);
    const auto move = [&] { return RenameOpened(file, name, true) || ReplaceInSteps(file, name); };
    return RetryWhileInUse(move) || FailWithLastError();
}

bool ExchangeAtOnce(const std::string&, const std::string&)
{
    return Fail(ENOSYS);
}

}  // namespace zemsdk_vq_infra::platform
