#include "zemfilesdk/platform/windows/handles_p.h"

#include <cstring>

#include "zemfilesdk/platform/files_p.h"
#include "zemfilesdk/platform/paths.h"

#include "zemfilesdk/platform/windows/api_p.h"

#include <winternl.h>

namespace zemsdk_vq_infra::platform {

namespace {

static_assert(kShareAll == (FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE));

// Some versions of <windows.h> lack these names.
constexpr auto kFileDispositionInfoEx = static_cast<FILE_INFO_BY_HANDLE_CLASS>(21);
constexpr auto kFileRenameInfoEx = static_cast<FILE_INFO_BY_HANDLE_CLASS>(22);
constexpr DWORD kDeleteFlag = 0x1;
constexpr DWORD kPosixSemanticsFlag = 0x2;
constexpr DWORD kIgnoreReadOnlyFlag = 0x10;
constexpr ULONG kIgnoreCase = 0x40;         // OBJ_CASE_INSENSITIVE
constexpr ULONG kDontFollowLinks = 0x1000;  // OBJ_DONT_REPARSE

/// Whether the reparse tag of a file means that the file is a link. Other files with such a tag are ordinary
/// ones, for example those of a cloud storage. Wine has links to folders with the tag 0.
bool IsLinkTag(DWORD tag)
{
    return tag == IO_REPARSE_TAG_SYMLINK || tag == IO_REPARSE_TAG_MOUNT_POINT || tag == 0;
}

std::wstring GetFinalSystemPath(const Handle& file)
{
    return ReadPath([&file](wchar_t* text, DWORD size) {
        return GetFinalPathNameByHandleW(file.Get(), text, size, FILE_NAME_NORMALIZED);
    });
}

/// Removes the write protection of an open file. Returns false if the file has none.
bool ClearReadOnly(const Handle& file)
{
    const std::wstring path = GetFinalSystemPath(file);
    const DWORD attributes = GetFileAttributesW(path.c_str());
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_READONLY) != 0 &&
           SetFileAttributesW(path.c_str(), attributes & ~DWORD(FILE_ATTRIBUTE_READONLY));
}

}  // namespace

bool IsDevice(const std::string& name)
{
    return GetAbsolutePath(name).compare(0, 4, "//./") == 0;
}

Handle OpenExisting(const std::string& name, unsigned long access, unsigned long flags)
{
    return OpenExisting(ToSystemPath(name), access, flags);
}

Handle OpenExisting(const std::wstring& path, unsigned long access, unsigned long flags)
{
    const NoMessageBoxes quiet;
    return Handle(CreateFileW(path.c_str(), access, kShareAll, nullptr, OPEN_EXISTING,
                              FILE_FLAG_BACKUP_SEMANTICS | flags, nullptr));
}

Handle OpenPatiently(const std::string& name, unsigned long access, unsigned long flags)
{
    Handle file;
    RetryWhileInUse([&] {
        file = OpenExisting(name, access, flags);
        return file.IsOpen();
    });
    return file;
}

Handle OpenInside(const Handle& folder, const std::wstring& path, unsigned long access,
                  unsigned long disposition, unsigned long options)
{
    std::wstring text = path;
    const size_t size = text.size() * sizeof(wchar_t);
    UNICODE_STRING name{};
    name.Length = name.MaximumLength = static_cast<USHORT>(size);
    name.Buffer = text.data();
    if (name.Length != size) {
        SetLastError(ERROR_FILENAME_EXCED_RANGE);
        return Handle();
    }
    OBJECT_ATTRIBUTES attributes{};
    attributes.Length = sizeof attributes;
    attributes.RootDirectory = folder.Get();
    attributes.ObjectName = &name;
    attributes.Attributes = kIgnoreCase | kDontFollowLinks;
    HANDLE file = nullptr;
    IO_STATUS_BLOCK result{};
    const NTSTATUS status =
        NtCreateFile(&file, access | SYNCHRONIZE, &attributes, &result, nullptr, FILE_ATTRIBUTE_NORMAL,
                     kShareAll, disposition, options | FILE_SYNCHRONOUS_IO_NONALERT, nullptr, 0);
    if (NT_SUCCESS(status)) return Handle(file);
    SetLastError(RtlNtStatusToDosError(status));
    return Handle();
}

bool IsLink(const Handle& file)
{
    FILE_ATTRIBUTE_TAG_INFO info{};
    return GetFileInformationByHandleEx(file.Get(), FileAttributeTagInfo, &info, sizeof info) &&
           (info.FileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) != 0 && IsLinkTag(info.ReparseTag);
}

bool RenameOpened(const Handle& file, const std::string& name, bool replace)
{
    const std::wstring path = ToSystemPath(GetAbsolutePath(name));
    const size_t size = path.size() * sizeof(wchar_t);
    std::vector<char> buffer(sizeof(FILE_RENAME_INFO) + size);
    auto& info = *reinterpret_cast<FILE_RENAME_INFO*>(buffer.data());
    info.FileNameLength = static_cast<DWORD>(size);
    std::memcpy(info.FileName, path.data(), size);
    const auto rename = [&](FILE_INFO_BY_HANDLE_CLASS kind) {
        return SetFileInformationByHandle(file.Get(), kind, &info, static_cast<DWORD>(buffer.size())) != 0;
    };
    // With POSIX semantics, a file can be replaced while other programs have it open. Not all file systems
    // support this.
    info.Flags = FILE_RENAME_FLAG_POSIX_SEMANTICS | (replace ? FILE_RENAME_FLAG_REPLACE_IF_EXISTS : 0);
    if (rename(kFileRenameInfoEx)) return true;
    info.Flags = 0;
    info.ReplaceIfExists = replace;
    return rename(FileRenameInfo);
}

bool DeleteOpened(const Handle& file, bool freesName)
{
    DWORD flags = kDeleteFlag | kPosixSemanticsFlag | kIgnoreReadOnlyFlag;
    if (SetFileInformationByHandle(file.Get(), kFileDispositionInfoEx, &flags, sizeof flags)) return true;
    const DWORD error = GetLastError();
    const bool isSupported =
        error != ERROR_INVALID_PARAMETER && error != ERROR_INVALID_FUNCTION && error != ERROR_NOT_SUPPORTED;
    if (isSupported) return false;
    FILE_DISPOSITION_INFO info{TRUE};
    const auto remove = [&] {
        return SetFileInformationByHandle(file.Get(), FileDispositionInfo, &info, sizeof info) != 0;
    };
    const std::string name = freesName ? GetFinalPath(file) : std::string();
    const std::string other = name.substr(0, name.rfind('/') + 1) + GetUniqueSuffix() + ".tmp";
    const bool isRenamed = !name.empty() && RenameOpened(file, other, false);
    if (remove()) return true;
    const DWORD reason = GetLastError();
    if (reason == ERROR_ACCESS_DENIED && ClearReadOnly(file) && remove()) return true;
    if (isRenamed) RenameOpened(file, name, false);
    SetLastError(reason);
    return false;
}

bool ListOpened(const Handle& folder, std::vector<Entry>& entries)
{
    alignas(FILE_ID_BOTH_DIR_INFO) char block[65536];
    entries.clear();
    auto part = FileIdBothDirectoryRestartInfo;
    while (GetFileInformationByHandleEx(folder.Get(), part, block, sizeof block)) {
        part = FileIdBothDirectoryInfo;
        const FILE_ID_BOTH_DIR_INFO* found = nullptr;
        size_t offset = 0;
        do {
            found = reinterpret_cast<const FILE_ID_BOTH_DIR_INFO*>(block + offset);
            offset += found->NextEntryOffset;
            Entry entry;
            entry.name.assign(found->FileName, found->FileNameLength / sizeof(wchar_t));
            if (entry.name == L"." || entry.name == L"..") continue;
            entry.isFolder = (found->FileAttributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
            // For links, the field for the size of the extended attributes contains the type of the link.
            entry.isLink =
                (found->FileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) != 0 && IsLinkTag(found->EaSize);
            entries.push_back(std::move(entry));
        } while (found->NextEntryOffset != 0);
    }
    // An empty root folder has no entries at all, not even "." and "..".
    return GetLastError() == ERROR_NO_MORE_FILES || GetLastError() == ERROR_FILE_NOT_FOUND;
}

std::string GetIdentity(void* file)
{
    FILE_ID_INFO info{};
    if (GetFileInformationByHandleEx(file, FileIdInfo, &info, sizeof info)) {
        uint64_t parts[2];
        static_assert(sizeof parts == sizeof info.FileId);
        std::memcpy(parts, &info.FileId, sizeof parts);
        return std::to_string(info.VolumeSerialNumber) + ':' + std::to_string(parts[0]) + ':' +
               std::to_string(parts[1]);
    }
    // Some file systems have only short identifiers.
    BY_HANDLE_FILE_INFORMATION status{};
    if (!GetFileInformationByHandle(file, &status)) return {};
    return std::to_string(status.dwVolumeSerialNumber) + ':' + std::to_string(status.nFileIndexHigh) + ':' +
           std::to_string(status.nFileIndexLow);
}

std::string GetFinalPath(const Handle& file)
{
    return FromSystemPath(GetFinalSystemPath(file));
}

bool RetryWhileInUse(const std::function<bool()>& attempt, int milliseconds)
{
    constexpr int kPause = 20;
    for (int left = milliseconds; !attempt(); left -= kPause) {
        if (GetLastError() != ERROR_SHARING_VIOLATION || left <= 0) return false;
        Sleep(kPause);
    }
    return true;
}

NoMessageBoxes::NoMessageBoxes()
{
    SetThreadErrorMode(GetThreadErrorMode() | SEM_FAILCRITICALERRORS, &mOldMode);
}

NoMessageBoxes::~NoMessageBoxes()
{
    const DWORD error = GetLastError();
    SetThreadErrorMode(mOldMode, nullptr);
    SetLastError(error);
}

}  // namespace zemsdk_vq_infra::platform
