#pragma once

#include <functional>
#include <string>
#include <vector>

#include "zemfilesdk/platform/windows/system_p.h"

namespace zemsdk_vq_infra::platform {

// Functions that open and delete files by their handles. They use the constants of <windows.h>, and report
// failures through `GetLastError`.

/// The sharing mode with which the library opens files: FILE_SHARE_READ, FILE_SHARE_WRITE and
/// FILE_SHARE_DELETE. Other programs can still read, change, rename and delete the file.
constexpr unsigned long kShareAll = 7;

/// Whether a name leads to a device, such as "NUL", or to a named pipe. Doesn't open the pipe, because its
/// server would treat this as a connection.
bool IsDevice(const std::string& name);

/// Opens an existing file or folder. Follows links, unless `flags` contains FILE_FLAG_OPEN_REPARSE_POINT.
/// Shares the file with other programs (`kShareAll`). `path` is a result of `ToSystemPath`.
Handle OpenExisting(const std::string& name, unsigned long access, unsigned long flags = 0);
Handle OpenExisting(const std::wstring& path, unsigned long access, unsigned long flags = 0);

/// Opens an existing file like `OpenExisting`, but waits for a moment if another program doesn't share it.
Handle OpenPatiently(const std::string& name, unsigned long access, unsigned long flags = 0);

/// Opens or creates a file or folder inside the open folder `folder`. `path` has the separator `\`, and can't
/// contain ".." or a link. `disposition` and `options` are those of `NtCreateFile`. With
/// FILE_OPEN_REPARSE_POINT, the last component of `path` can be a link, which is then opened itself.
Handle OpenInside(const Handle& folder, const std::wstring& path, unsigned long access,
                  unsigned long disposition, unsigned long options);

/// Whether an open file or folder is a symbolic link or a junction. Such a handle exists only if the link was
/// opened with FILE_FLAG_OPEN_REPARSE_POINT or FILE_OPEN_REPARSE_POINT.
bool IsLink(const Handle& file);

/// Deletes a file, a link or an empty folder, even if it is write-protected. `file` needs the access right
/// DELETE. While other programs have the file open, some file systems keep it in the folder. If `freesName`
/// is true, the file then gets another name, so that a new file can have the old one immediately.
bool DeleteOpened(const Handle& file, bool freesName = false);

/// Renames an open file in a single step. `file` needs the access right DELETE. Fails if `name` already
/// exists, unless `replace` is true.
bool RenameOpened(const Handle& file, const std::string& name, bool replace);

/// An entry of a folder. `isFolder` is also true for a link to a folder.
struct Entry {
    std::wstring name;
    bool isFolder = false;
    bool isLink = false;
};

/// Lists the entries of an open folder, except "." and "..". `folder` needs the access right
/// FILE_LIST_DIRECTORY.
bool ListOpened(const Handle& folder, std::vector<Entry>& entries);

/// Returns a string that identifies an open file, like `GetIdentity(const std::string&)`. `file` is a
/// `HANDLE`.
std::string GetIdentity(void* file);

/// Returns the absolute path of an open file, without any links. Returns an empty string on failure.
std::string GetFinalPath(const Handle& file);

/// Calls `attempt` until it returns true or the time is over. Tries again only if another program has opened
/// the file without sharing it. Virus scanners do this with new files.
bool RetryWhileInUse(const std::function<bool()>& attempt, int milliseconds = 200);

/// Prevents Windows from showing a message box while the object exists, for example because there is no disk
/// in a drive.
class NoMessageBoxes {
public:
    NoMessageBoxes();
    ~NoMessageBoxes();
    NoMessageBoxes(const NoMessageBoxes&) = delete;
    NoMessageBoxes& operator=(const NoMessageBoxes&) = delete;

private:
    unsigned long mOldMode = 0;
};

}  // namespace zemsdk_vq_infra::platform
