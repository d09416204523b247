#include "zemfilesdk/platform/paths_p.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/windows/handles_p.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

bool IsSeparator(char c)
{
    return c == '/' || c == '\\';
}

bool HasDrive(const std::string& name)
{
    return name.size() > 1 && name[1] == ':';
}

/// Whether a name leads to a device in every folder, such as `NUL`, `con.png` or `Com1 .txt`.
bool IsDeviceName(std::string_view name)
{
    constexpr std::string_view kDevices[] = {"CON", "PRN", "AUX", "NUL", "CONIN$", "CONOUT$"};
    constexpr std::string_view kNumberedDevices[] = {"COM", "LPT"};
    constexpr std::string_view kNumbers[] = {"0", "1", "2", "3",        "4",        "5",       "6",
                                             "7", "8", "9", "\xC2\xB9", "\xC2\xB2", "\xC2\xB3"};
    std::string base(name.substr(0, name.find('.')));
    base.erase(base.find_last_not_of(' ') + 1);
    std::transform(base.begin(), base.end(), base.begin(),
                   [](char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; });
    const std::string_view text = base;
    const auto has = [](const auto& list, std::string_view item) {
        return std::find(std::begin(list), std::end(list), item) != std::end(list);
    };
    constexpr size_t kLength = 3;
    return has(kDevices, text) || (text.size() > kLength && has(kNumberedDevices, text.substr(0, kLength)) &&
                                   has(kNumbers, text.substr(kLength)));
}

/// Returns the name for a component of a path.
std::string GetValidName(std::string name)
{
    if (name == "." || name == "..") return name;
    constexpr char kForbidden[] = "\"*:<>?|";
    const auto isForbidden = [&](char c) {
        return static_cast<unsigned char>(c) < ' ' || std::strchr(kForbidden, c) != nullptr;
    };
    std::replace_if(name.begin(), name.end(), isForbidden, '_');
    // Windows ignores dots and spaces at the end of a name, so `..  ` could lead to another folder.
    if (!name.empty() && (name.back() == '.' || name.back() == ' ')) name.back() = '_';
    return IsDeviceName(name) ? '_' + name : name;
}

/// Returns the length of the drive, such as `C:`, or of the network share, such as `//server/share`.
size_t GetRootSize(const std::string& absolutePath)
{
    if (HasDrive(absolutePath)) return 2;
    const size_t share = absolutePath.find('/', 2);
    return share == std::string::npos ? absolutePath.size()
                                      : std::min(absolutePath.find('/', share + 1), absolutePath.size());
}

}  // namespace

std::filesystem::path ToPath(const std::string& name)
{
    return ToSystemPath(name);
}

EntryType GetEntryType(const std::filesystem::path& path)
{
    const std::wstring& name = path.native();
    if (IsDevice(ToUtf8(name))) return EntryType::Device;
    const DWORD attributes = GetFileAttributesW(name.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES) {
        // Some files of the system can't be opened, such as the page file.
        return GetLastError() == ERROR_SHARING_VIOLATION ? EntryType::File : EntryType::Missing;
    }
    if ((attributes & FILE_ATTRIBUTE_REPARSE_POINT) != 0) {
        const Handle entry = OpenExisting(name, FILE_READ_ATTRIBUTES, FILE_FLAG_OPEN_REPARSE_POINT);
        // If the entry can't be examined, assume that it is a link, because callers don't trust links.
        if (!entry.IsOpen() || IsLink(entry)) return EntryType::Link;
    }
    return (attributes & FILE_ATTRIBUTE_DIRECTORY) != 0 ? EntryType::Folder : EntryType::File;
}

bool DeleteEntry(const std::filesystem::path& path)
{
    const Handle entry =
        OpenExisting(path.native(), DELETE | FILE_READ_ATTRIBUTES, FILE_FLAG_OPEN_REPARSE_POINT);
    return entry.IsOpen() && DeleteOpened(entry);
}

int64_t GetExactFileTime(const std::string& name)
{
    if (IsDevice(name)) return 0;
    const Handle entry = OpenExisting(name, FILE_READ_ATTRIBUTES);
    FILE_BASIC_INFO info{};
    if (!GetFileInformationByHandleEx(entry.Get(), FileBasicInfo, &info, sizeof info)) return 0;
    return info.LastWriteTime.QuadPart;
}

bool GetFolderTimes(const std::string& name, FolderTimes& times)
{
    // Some file systems store times in steps of 2 seconds.
    constexpr int64_t kCoarsest = 2 * 10000000;
    const Handle folder = OpenExisting(name, FILE_READ_ATTRIBUTES);
    FILE_BASIC_INFO info{};
    FILETIME now{};
    GetSystemTimeAsFileTime(&now);
    const int64_t settled = (int64_t(now.dwHighDateTime) << 32 | now.dwLowDateTime) - kCoarsest;
    if (!GetFileInformationByHandleEx(folder.Get(), FileBasicInfo, &info, sizeof info)) return false;
    times = {info.LastWriteTime.QuadPart, info.ChangeTime.QuadPart};
    // The FAT file system has no `ChangeTime`, and doesn't store changes of a folder at all.
    return times.second != 0 && times.first < settled && times.second < settled;
}

bool IsAbsolutePath(const std::string& name)
{
    return HasDrive(name) ? name.size() > 2 && IsSeparator(name[2])
                          : name.size() > 1 && IsSeparator(name[0]) && IsSeparator(name[1]);
}

std::string GetAbsolutePath(const std::string& name)
{
    const std::wstring path = ToSystemPath(name);
    return FromSystemPath(ReadPath(
        [&path](wchar_t* text, DWORD size) { return GetFullPathNameW(path.c_str(), size, text, nullptr); }));
}

std::string AddDrive(const std::string& name)
{
    if (NativePath(name).compare(0, 4, "//?/") == 0) return FromSystemPath(ToSystemPath(name));
    const bool isInDriveFolder = HasDrive(name) && name.size() > 2;
    if (IsAbsolutePath(name) || (!isInDriveFolder && (name.empty() || !IsSeparator(name[0])))) return name;
    // `C:.` is the current folder of the drive, and `/` the root folder of the current drive.
    std::string folder = GetAbsolutePath(isInDriveFolder ? name.substr(0, 2) + '.' : "/");
    if (!folder.empty() && folder.back() != '/') folder += '/';
    return folder + name.substr(isInDriveFolder ? 2 : 1);
}

std::string GetRealPath(const std::string& name)
{
    const std::string path = GetAbsolutePath(name);
    if (IsDevice(path)) return path;
    // Windows returns the real path only for existing files. So follow the links in the existing part of the
    // path, and append the rest.
    const size_t rootSize = GetRootSize(path);
    for (size_t end = path.size(); end != std::string::npos && end >= rootSize && end > 0;
         end = path.rfind('/', end - 1)) {
        std::string real = GetFinalPath(OpenExisting(path.substr(0, end), FILE_READ_ATTRIBUTES));
        if (real.empty()) continue;
        // Only the path of a root folder ends with a separator.
        if (end < path.size() && real.back() == '/') real.pop_back();
        return real + path.substr(end);
    }
    return path;
}

std::string GetValidPath(const std::string& relativePath)
{
    std::string path;
    for (size_t begin = 0; begin < relativePath.size();) {
        const size_t end = std::min(relativePath.find_first_of("/\\", begin), relativePath.size());
        path += GetValidName(relativePath.substr(begin, end - begin));
        path += relativePath.substr(end, 1);
        begin = end + 1;
    }
    return path;
}

std::string GetNameKey(const std::string& name)
{
    const std::wstring wide = ToWide(name);
    std::wstring key(wide.size(), L'\0');
    // Without the flag LCMAP_LINGUISTIC_CASING, the result is in the upper case that file systems use.
    const int size = LCMapStringEx(LOCALE_NAME_INVARIANT, LCMAP_UPPERCASE, wide.data(), int(wide.size()),
                                   key.data(), int(key.size()), nullptr, nullptr, 0);
    return size > 0 ? ToUtf8(key) : name;
}

}  // namespace zemsdk_vq_infra::platform
