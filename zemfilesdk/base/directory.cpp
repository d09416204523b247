/*
 * Lists folders and queries, copies, renames and deletes files through the platform layer, and
 * reports failure as false, zero or an empty string. Most folder functions first normalize their
 * path as text, so that they agree on its meaning, while file functions use the path as given or
 * normalize it only if nothing exists there. A folder listing is read completely when it is
 * opened, and moving through it only advances an index, so later changes on disk don't show up in
 * it.
 */
#include "zemfilesdk/base/directory.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "zemfilesdk/base/file.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/system_path_p.h"
#include "zemfilesdk/platform/clock.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra {

namespace {

constexpr uint64_t kCopyChunk = 1 << 20;

std::string ToText(const char* text)
{
    return text ? text : "";
}

/// Normalizes the path of a folder, so that all functions here interpret it in the same way. Resolves `..`
/// without accessing the disk. `cleaned` is empty for the current folder. Returns false if nothing is left of
/// an absolute path, such as "C:/..".
bool CleanFolder(const char* path, std::string& cleaned)
{
    const std::string native = platform::NativePath(path);
    cleaned = KCleanPath(native.c_str()).Buffer();
    // An empty result is right only for a relative path: "a/.." is the current folder. Callers
    // must handle that empty string themselves.
    return !cleaned.empty() || GetIsRelativePath(native.c_str());
}

/// Returns the path unchanged if it exists. Otherwise resolves `..` without accessing the disk:
/// "missing/../f" becomes "f".
std::string FindEntry(const char* path)
{
    std::string name = ToText(path);
    // The given path is tried first because `..` after a symbolic link can lead somewhere else on
    // disk than in the text.
    if (platform::FileStatus status; !platform::GetStatus(name, status)) CleanFolder(path, name);
    return name;
}

bool ListPath(const char* path, std::vector<platform::FolderEntry>& entries)
{
    std::string folder;
    if (!CleanFolder(path, folder)) return false;
    std::string pattern = "*.*";
    // The name of a folder can contain a `*`. So the path is a pattern only if there is no such folder.
    if (folder.find('*') != std::string::npos && !platform::IsFolder(folder)) {
        const size_t separator = folder.find_last_of("/\\");
        pattern = folder.substr(separator == std::string::npos ? 0 : separator + 1);
        folder.erase(separator == std::string::npos ? 0 : separator + 1);
    }
    // An empty list counts as a failure, which lets `KDir::IsOpen` use the list itself as its
    // state.
    return platform::ListFolder(folder, pattern, entries) && !entries.empty();
}

bool IsDots(const std::string& name)
{
    return name == "." || name == "..";
}

}  // namespace

struct KDir::Private {
    std::vector<platform::FolderEntry> entries;
    // Less than the number of entries whenever there are any; `Name` and `GetType` index with it
    // unchecked after `IsOpen`.
    size_t current = 0;
};

KDir::KDir() : mPrivate(new Private) {}

// Defined here because `unique_ptr` needs the complete type `Private` to delete it, and the header
// only declares it.
KDir::~KDir() = default;

bool KDir::Open(const char* path)
{
    Close();
    // A failed listing may leave entries behind, and `IsOpen` would take them for an open folder.
    if (!ListPath(path, mPrivate->entries)) mPrivate->entries.clear();
    return IsOpen();
}

bool KDir::IsOpen() const
{
    return !mPrivate->entries.empty();
}

void KDir::Close()
{
    mPrivate->entries.clear();
    mPrivate->current = 0;
}

bool KDir::Next()
{
    // Written as `current + 1` because `size() - 1` would wrap round for an empty list.
    if (mPrivate->current + 1 >= mPrivate->entries.size()) return false;
    ++mPrivate->current;
    return true;
}

const char* KDir::Name() const
{
    return IsOpen() ? mPrivate->entries[mPrivate->current].name.c_str() : "";
}

const char* KDir::GetExt() const
{
    // Takes the text after the last dot: "a.tar.gz" gives "gz", ".profile" gives "profile", and
    // "." and ".." give an empty string.
    const char* const point = std::strrchr(Name(), '.');
    return point ? point + 1 : "";
}

kDirEntType KDir::GetType() const
{
    return IsOpen() && mPrivate->entries[mPrivate->current].isFolder ? kDirEntDirectory : kDirEntFile;
}

bool KDir::Create(const char* path)
{
    std::string cleaned;
    // The result of `MakeFolder` is ignored, since `Open` decides about success. That way a folder
    // that already exists succeeds too.
    if (CleanFolder(path, cleaned) && !cleaned.empty()) platform::MakeFolder(cleaned);
    return Open(path);
}

bool KDir::Delete(const char* path)
{
    return KDirectoryRemove(path, false);
}

bool KDir::IsEmpty(const char* path) const
{
    std::vector<platform::FolderEntry> entries;
    if (!ListPath(path, entries)) return true;
    for (const platform::FolderEntry& entry : entries)
        if (!IsDots(entry.name)) return false;
    return true;
}

bool FileExist(const char* path)
{
    platform::FileStatus status;
    if (!path || !*path || !platform::GetStatus(path, status) || status.isFolder) return false;
    // Only regular files are opened: opening a pipe would wait until another process writes to it.
    return !platform::IsRegularFile(path) || KFile().Open(path, "rb");
}

bool FileIsReadOnly(const char* path)
{
    platform::FileStatus status;
    return platform::GetStatus(ToText(path), status) && status.isReadOnly;
}

bool IsPathHidden(const char* path)
{
    return platform::IsHidden(ToText(path));
}

int64_t GetFileSize(const char* path)
{
    platform::FileStatus status;
    return platform::GetStatus(FindEntry(path), status) && !status.isFolder ? int64_t(status.size) : 0;
}

KString GetFileSizeString(const char* path, bool bytesOnly)
{
    // Kilobytes are rounded up, so 1,025 bytes give "2 KB" and 1,048,575 give "1024 KB". Larger
    // sizes get one decimal: 1,572,864 bytes are "1.5 MB".
    constexpr int64_t kKilo = 1024, kMega = 1024 * kKilo, kGiga = 1024 * kMega;
    const int64_t size = GetFileSize(path);
    std::string text;
    if (bytesOnly)
        text = std::to_string(size);
    else if (size < kKilo)
        text = std::to_string(size) + " bytes";
    else if (size < kMega)
        text = std::to_string((size + kKilo - 1) / kKilo) + " KB";
    else if (size < kGiga)
        text = FormatFixed(double(size) / double(kMega), 1) + " MB";
    else
        text = FormatFixed(double(size) / double(kGiga), 1) + " GB";
    return KString(text.c_str());
}

int64_t GetFileLastDate(const char* path)
{
    platform::FileStatus status;
    return platform::GetStatus(ToText(path), status) ? status.modified : 0;
}

KString GetFileLastDateString(const char* path)
{
    platform::FileStatus status;
    if (!platform::GetStatus(ToText(path), status)) return KString();
    const platform::LocalTime time = platform::ToLocalTime(status.modified);
    char text[96];
    // Converts to a 12-hour clock: hour 0 is 12 AM, 12 is 12 PM, and 13 is 1 PM.
    std::snprintf(text, sizeof text, "%d/%d/%d %d:%02d %s", time.month, time.day, time.year,
                  time.hour % 12 == 0 ? 12 : time.hour % 12, time.minute, time.hour < 12 ? "AM" : "PM");
    return KString(text);
}

bool SetFileLastDate(const char* path, int64_t time)
{
    return platform::SetFileTime(FindEntry(path), time);
}

bool KCopyFile(const char* destination, const char* source)
{
    KFile in;
    // The source is opened first, so a missing source leaves the destination untouched.
    if (!in.Open(source, "rb")) return false;
    // Must come before the destination is opened, because "wb" would empty the shared file. The
    // result follows the same rule as a real copy: true only if there is content.
    if (platform::IsSameFile(ToText(source), ToText(destination))) return GetFileSize(source) > 0;
    KFile out;
    if (!out.Open(destination, "wb")) return false;
    void* const buffer = ZemSdkMalloc(kCopyChunk);
    if (!buffer) return false;

    // Copy no more than the current size. Otherwise the loop might never end if the file grows at the same
    // time.
    platform::FileStatus status;
    const bool hasEnd =
        platform::IsRegularFile(ToText(source)) && platform::GetStatus(ToText(source), status);
    // Without a known size, as for a pipe, the limit is practically infinite, and the loop ends
    // when `Read` returns 0.
    const uint64_t size = hasEnd ? status.size : UINT64_MAX;
    uint64_t copied = 0;
    bool isGood = true;
    // `count` is at most `size - copied`, so the subtraction can't wrap. A file of 2,621,440 bytes
    // takes two reads of 1,048,576 and one of 524,288; the next one asks for 0 bytes and ends the
    // loop.
    while (const uint64_t count = in.Read(buffer, std::min<uint64_t>(kCopyChunk, size - copied))) {
        isGood = out.Write(buffer, count) == count;
        if (!isGood) break;
        copied += count;
    }
    ZemSdkFree(buffer);
    // `Read` returning 0 can mean the end or a failure; only the error code tells them apart.
    isGood = isGood && in.GetError() == 0;
    // `Close` stands first so that the short-circuit can't skip it. Its result counts because
    // buffered data may be written only then.
    return out.Close() && isGood && copied > 0;
}

bool KDirectoryExist(const char* path)
{
    std::string folder;
    return CleanFolder(path, folder) && (folder.empty() || platform::IsFolder(folder));
}

bool KDirectoryIsReadOnly(const char* path)
{
    std::string folder;
    // The first check already rejects paths that can't be normalized; the second call is there to
    // fill `folder`. The current folder, an empty string, is passed on as ".".
    return !KDirectoryExist(path) || !CleanFolder(path, folder) ||
           !platform::IsWritable(folder.empty() ? "." : folder);
}

bool KDirectoryRemove(const char* path, bool recursive)
{
    std::string folder;
    if (!CleanFolder(path, folder)) return false;
    // If the path contains `..` after a symbolic link, the path and its normalized form can lead to different
    // folders. It isn't clear which of them the caller means, so delete neither.
    if (platform::FileStatus status;
        platform::GetStatus(ToText(path), status) && !platform::IsSameFile(ToText(path), folder)) {
        return false;
    }
    return platform::DeleteFolder(folder, recursive);
}

bool KDirectoryRename(const char* oldName, const char* newName)
{
    return platform::RenameFile(ToText(oldName), ToText(newName));
}

bool KEnsureDirectoryExistance(const char* path)
{
    const std::string text = ToText(path);
    // Decides how much is created: "a/b/" creates both folders, while "a/b" creates only "a",
    // because "b" is taken for a file.
    const bool isWhole = !text.empty() && (text.back() == '/' || text.back() == '\\');
    const KString full = KFullPath(platform::NativePath(path).c_str());
    if (full[0] == '\\') {
        // Folders can only be created inside an existing network share.
        const KString share = full.Left(ExtractDrive(full).GetLen());
        if (share.IsEmpty() || !platform::IsFolder(share.Buffer())) return false;
    } else if (!platform::IsAbsolutePath(full.Buffer())) {
        return false;
    }
    const KString folder = isWhole ? full : ExtractDirectory(full);
    return platform::MakeFolders(folder.Buffer());
}

KString GetTempName(const char* directory, const char* prefix)
{
    return KFromSystemPath(platform::GetTemporaryName(ToText(directory), ToText(prefix)));
}

KString GetTempNameInDir(const char* directory, const char* prefix)
{
    // A folder that is named but missing fails here, unlike in `GetTempName`, which falls back to
    // another folder. Null is treated like an empty string.
    if (directory && *directory && !platform::IsFolder(directory)) return KString();
    return KFromSystemPath(platform::MakeTemporaryFile(ToText(directory), ToText(prefix)));
}

KString kGetTempPath()
{
    // Paths that come from the system pass through `KFromSystemPath` before they are returned,
    // here as in the neighbouring functions.
    return KFromSystemPath(platform::GetTemporaryFolder());
}

KString KGetCurrentDirectory()
{
    return KFromSystemPath(platform::GetCurrentFolder());
}

KString KGetCurrentDirectoryWithHostName()
{
    return KGetCurrentDirectory();
}

bool KSetCurrentDirectory(const char* path)
{
    // The path isn't normalized here, so resolving `..` is left to the platform layer.
    return platform::SetCurrentFolder(ToText(path));
}

}  // namespace zemsdk_vq_infra
