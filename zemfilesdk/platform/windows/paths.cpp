#include "zemfilesdk/platform/paths_p.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// Returns the absolute path of a file, or of a device such as `\\.\NUL`. Returns an empty string on failure.
std::wstring GetFullPath(const std::wstring& path)
{
    std::wstring full(GetFullPathNameW(path.c_str(), 0, nullptr, nullptr), L'\0');
    // The path gets longer if another thread changes the current folder in the meantime.
    const DWORD size = GetFullPathNameW(path.c_str(), DWORD(full.size()), full.data(), nullptr);
    if (size >= full.size()) return {};
    full.resize(size);
    return full;
}

bool IsDevice(const std::wstring& full)
{
    return full.compare(0, 4, L"\\\\.\\") == 0;
}

/// Whether the entry is a symbolic link or a junction. Other reparse points are ordinary files and folders,
/// such as those of a cloud storage that haven't been downloaded yet.
bool IsLink(const std::wstring& path)
{
    const Handle entry(CreateFileW(
        path.c_str(), FILE_READ_ATTRIBUTES, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
        OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, nullptr));
    FILE_ATTRIBUTE_TAG_INFO info{};
    // If the entry can't be examined, assume the worst: callers don't trust links.
    return !entry.IsOpen() ||
           !GetFileInformationByHandleEx(entry.Get(), FileAttributeTagInfo, &info, sizeof info) ||
           info.ReparseTag == IO_REPARSE_TAG_SYMLINK || info.ReparseTag == IO_REPARSE_TAG_MOUNT_POINT;
}

/// Returns the path of an existing file or folder, after following all links. Returns an empty string on
/// failure.
std::wstring GetFinalPath(const std::wstring& path)
{
    const Handle entry(CreateFileW(path.c_str(), FILE_READ_ATTRIBUTES,
                                   FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
                                   OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr));
    if (!entry.IsOpen()) return {};
    std::wstring real(GetFinalPathNameByHandleW(entry.Get(), nullptr, 0, FILE_NAME_NORMALIZED), L'\0');
    const DWORD size =
        GetFinalPathNameByHandleW(entry.Get(), real.data(), DWORD(real.size()), FILE_NAME_NORMALIZED);
    if (size >= real.size()) return {};
    real.resize(size);
    return real;
}

}  // namespace

std::filesystem::path ToPath(const std::string& name)
{
    return ToSystemPath(name);
}

EntryType GetEntryType(const std::filesystem::path& name)
{
    const std::wstring& path = name.native();
    if (IsDevice(GetFullPath(path))) return EntryType::Device;
    const DWORD attributes = GetFileAttributesW(path.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES) {
        // Some files of the system can't be opened, such as the page file.
        return GetLastError() == ERROR_SHARING_VIOLATION ? EntryType::File : EntryType::Missing;
    }
    if ((attributes & FILE_ATTRIBUTE_REPARSE_POINT) != 0 && IsLink(path)) return EntryType::Link;
    return (attributes & FILE_ATTRIBUTE_DIRECTORY) != 0 ? EntryType::Folder : EntryType::File;
}

std::string GetAbsolutePath(const std::string& name)
{
    return FromSystemPath(GetFullPath(ToSystemPath(name)));
}

std::string GetRealPath(const std::string& name)
{
    const std::string path = GetAbsolutePath(name);
    // Only existing files have a final path. So look for the longest existing part of the path.
    for (size_t end = path.size(); end != std::string::npos && end > 0; end = path.rfind('/', end - 1)) {
        std::string real = FromSystemPath(GetFinalPath(ToSystemPath(path.substr(0, end))));
        if (real.empty()) continue;
        // Only the path of a root folder ends with a separator.
        if (end < path.size() && real.back() == '/') real.pop_back();
        return real + path.substr(end);
    }
    return path;
}

}  // namespace zemsdk_vq_infra::platform
