/*
 * Translates between the conventions of the SDK and those of Windows. UTF-8 names with forward
 * slashes become UTF-16 paths with backslashes and back, and system error codes become `errno`
 * values. `ToSystemPath` builds on `ToWide`, and `FromSystemPath` on `ToUtf8`. Handles have one
 * owner, and closing one keeps the last error, so that `FailWithLastError` can still report the
 * call that failed.
 */
#include "zemfilesdk/platform/windows/system_p.h"

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <utility>

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

constexpr wchar_t kLongPrefix[] = L"\\\\?\\";
constexpr wchar_t kLongShare[] = L"\\\\?\\UNC\\";
constexpr char32_t kReplacement = 0xFFFD;
constexpr DWORD kLinkInPath = 4395;     // ERROR_REPARSE_POINT_ENCOUNTERED
constexpr DWORD kQuotaExceeded = 1295;  // ERROR_DISK_QUOTA_EXCEEDED

// `substr` stops at the end of `text`, so a shorter text simply compares unequal.
bool StartsWith(std::wstring_view text, std::wstring_view start)
{
    return text.substr(0, start.size()) == start;
}

/// Decodes the character at the start of `text`, and sets `size` to its length in bytes. Unpaired surrogates
/// count as characters. Returns U+FFFD and sets `size` to 1 if there is no valid character.
char32_t Decode(std::string_view text, size_t& size)
{
    // The smallest character for each length, to reject needlessly long forms: C0 80 would decode
    // to 0, which is below 0x80.
    constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
    constexpr char32_t kLargest = 0x10FFFF;
    const auto first = static_cast<unsigned char>(text[0]);
    const size_t length = first < 0x80 ? 1 : first < 0xC0 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
    // Failures below leave this at 1, so the caller skips one byte and tries again at the next.
    size = 1;
    if (length == 1) return first;
    if (length == 0 || length > text.size()) return kReplacement;
    // Keeps the payload bits of the first byte. For C3 A9, the mask 0x1F leaves 3, and the loop
    // makes 3 << 6 | 0x29 = 0xE9.
    char32_t letter = first & (0x7F >> length);
    for (size_t i = 1; i < length; ++i) {
        if ((text[i] & 0xC0) != 0x80) return kReplacement;
        letter = letter << 6 | (text[i] & 0x3F);
    }
    if (letter < kSmallest[length] || letter > kLargest) return kReplacement;
    size = length;
    return letter;
}

void Encode(char32_t letter, std::string& text)
{
    const auto add = [&text](char32_t byte) { text += static_cast<char>(byte); };
    if (letter < 0x80) {
        add(letter);
    } else if (letter < 0x800) {
        add(0xC0 | letter >> 6);
        add(0x80 | (letter & 0x3F));
    } else if (letter < 0x10000) {
        add(0xE0 | letter >> 12);
        add(0x80 | (letter >> 6 & 0x3F));
        add(0x80 | (letter & 0x3F));
    } else {
        add(0xF0 | letter >> 18);
        add(0x80 | (letter >> 12 & 0x3F));
        add(0x80 | (letter >> 6 & 0x3F));
        add(0x80 | (letter & 0x3F));
    }
}

}  // namespace

std::wstring ToWide(std::string_view text)
{
    std::wstring wide;
    // Always enough, since a character never takes more UTF-16 units than UTF-8 bytes.
    wide.reserve(text.size());
    for (size_t size = 0; !text.empty(); text.remove_prefix(size)) {
        const char32_t letter = Decode(text, size);
        if (letter < 0x10000) {
            wide += static_cast<wchar_t>(letter);
        } else {
            // For U+1F600, the difference is 0xF600. Its upper bits 0x3D and lower bits 0x200 give
            // the pair D83D DE00.
            wide += static_cast<wchar_t>(0xD800 + ((letter - 0x10000) >> 10));
            wide += static_cast<wchar_t>(0xDC00 + ((letter - 0x10000) & 0x3FF));
        }
    }
    return wide;
}

std::string ToUtf8(std::wstring_view text)
{
    std::string bytes;
    bytes.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t letter = text[i];
        // An unpaired surrogate is encoded alone in three bytes. `Decode` accepts these, so even a
        // malformed file name survives the way to UTF-8 and back.
        const bool isPair = letter >= 0xD800 && letter < 0xDC00 && i + 1 < text.size() &&
                            text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000;
        if (isPair) letter = 0x10000 + ((letter - 0xD800) << 10) + (text[++i] - 0xDC00);
        Encode(letter, bytes);
    }
    return bytes;
}

std::wstring ToSystemPath(const std::string& name)
{
    // Windows needs room for a short file name in a folder, so the limit for folders is 248.
    constexpr size_t kMaxPlainLength = MAX_PATH - 13;
    std::wstring path = ToWide(name);
    // Windows would end the path at an embedded null, and so could open another file.
    if (path.empty() || path.find(L'\0') != std::wstring::npos) return {};
    std::replace(path.begin(), path.end(), L'/', L'\\');
    // The folder of `C:\x` is `C:` after the last separator has been removed. Windows would understand this
    // as the current folder of the drive.
    if (path.size() == 2 && path[1] == L':') path += L'\\';
    if (StartsWith(path, kLongPrefix)) return path;
    // Without a buffer, this returns the length including the final null, or 0 on failure. In both
    // the short and the failed case, the path stays as it is, even if relative.
    const DWORD size = GetFullPathNameW(path.c_str(), 0, nullptr, nullptr);
    if (size <= kMaxPlainLength) return path;
    std::wstring full(size, L'\0');
    // On success, the second call doesn't count the null, so `resize` cuts it off.
    full.resize(GetFullPathNameW(path.c_str(), size, full.data(), nullptr));
    // Paths such as `\\.\pipe\x` lead to devices, and can't have the prefix.
    if (full.empty() || StartsWith(full, L"\\\\.\\")) return path;
    // Windows doesn't resolve `..` behind the prefix, so it needs the full path.
    // `\\server\share\x` becomes `\\?\UNC\server\share\x`.
    return StartsWith(full, L"\\\\") ? kLongShare + full.substr(2) : kLongPrefix + full;
}

std::string FromSystemPath(std::wstring_view path)
{
    std::string name;
    constexpr size_t kPrefixLength = std::size(kLongPrefix) - 1;
    // Without the prefix, only paths with a drive are complete, but not paths such as `\\?\Volume{1-2}\x`.
    const bool hasDrive = path.size() > kPrefixLength + 1 && path[kPrefixLength + 1] == L':';
    if (StartsWith(path, kLongShare)) {
        name = "\\\\" + ToUtf8(path.substr(std::size(kLongShare) - 1));
    } else {
        // `\\?\C:\x` becomes `C:/x`.
        name = ToUtf8(StartsWith(path, kLongPrefix) && hasDrive ? path.substr(kPrefixLength) : path);
    }
    std::replace(name.begin(), name.end(), '\\', '/');
    return name;
}

// `read` must return the length without the null if the path fits, and otherwise the required size
// including the null. The buffer then grows to that size for the next round. A result of 0 gives
// an empty path.
std::wstring ReadPath(const std::function<unsigned long(wchar_t* buffer, unsigned long size)>& read)
{
    std::wstring path(MAX_PATH, L'\0');
    for (;;) {
        const unsigned long size = read(path.data(), static_cast<unsigned long>(path.size()));
        const bool isComplete = size < path.size();
        path.resize(size);
        if (isComplete) return path;
    }
}

int ToErrno(unsigned long error)
{
    switch (error) {
        case ERROR_SUCCESS:
            return 0;
        case ERROR_FILE_NOT_FOUND:
        case ERROR_PATH_NOT_FOUND:
        case ERROR_INVALID_DRIVE:
        case ERROR_BAD_NETPATH:
        case ERROR_BAD_NET_NAME:
        case ERROR_BAD_PATHNAME:
        case ERROR_INVALID_NAME:
            return ENOENT;
        case ERROR_ACCESS_DENIED:
        case ERROR_SHARING_VIOLATION:
        case ERROR_LOCK_VIOLATION:
        case ERROR_USER_MAPPED_FILE:
        case ERROR_DELETE_PENDING:
        case ERROR_PRIVILEGE_NOT_HELD:
            return EACCES;
        case ERROR_WRITE_PROTECT:
            return EROFS;
        case ERROR_FILE_EXISTS:
        case ERROR_ALREADY_EXISTS:
            return EEXIST;
        case ERROR_DISK_FULL:
        case ERROR_HANDLE_DISK_FULL:
        // An exhausted quota counts as a full disk, so `MakeTemporary` sets `mIsDiskFull` for it
        // too.
        case kQuotaExceeded:
            return ENOSPC;
        case ERROR_NOT_SAME_DEVICE:
            return EXDEV;
        case ERROR_DIR_NOT_EMPTY:
            return ENOTEMPTY;
        case ERROR_DIRECTORY:
            return ENOTDIR;
        case ERROR_CANT_RESOLVE_FILENAME:
        case kLinkInPath:
            return ELOOP;
        case ERROR_FILENAME_EXCED_RANGE:
            return ENAMETOOLONG;
        case ERROR_NOT_ENOUGH_MEMORY:
        case ERROR_OUTOFMEMORY:
            return ENOMEM;
        case ERROR_TOO_MANY_OPEN_FILES:
            return EMFILE;
        case ERROR_INVALID_HANDLE:
            return EBADF;
        case ERROR_INVALID_PARAMETER:
            return EINVAL;
        case ERROR_BROKEN_PIPE:
        case ERROR_NO_DATA:
            return EPIPE;
        default:
            return EIO;
    }
}

// Call this before anything else can change the last error. The constant result lets callers fail
// in a single return statement.
bool FailWithLastError()
{
    errno = ToErrno(GetLastError());
    return false;
}

// `CreateFileW` reports failure with `INVALID_HANDLE_VALUE`, but `CreateEventW` with null.
bool Handle::IsOpen() const
{
    return mValue != nullptr && mValue != INVALID_HANDLE_VALUE;
}

// Closing the old handle could change the last error, which callers such as `HoldTemporary` read
// after storing the result of a failed `CreateFileW`.
void Handle::Reset(void* value)
{
    const DWORD error = GetLastError();
    if (IsOpen()) CloseHandle(mValue);
    mValue = value;
    SetLastError(error);
}

// The caller must close the returned handle, since this object forgets it.
void* Handle::Release()
{
    return std::exchange(mValue, nullptr);
}

// The copy has to be closed separately from `value`. If duplication fails, `copy` stays null and
// the result isn't open.
Handle Duplicate(void* value)
{
    const HANDLE process = GetCurrentProcess();
    HANDLE copy = nullptr;
    DuplicateHandle(process, value, process, &copy, 0, FALSE, DUPLICATE_SAME_ACCESS);
    return Handle(copy);
}

}  // namespace zemsdk_vq_infra::platform
