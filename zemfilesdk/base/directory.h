#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

enum kDirEntType : int { kDirEntFile = 0, kDirEntDirectory = 1 };

/// Iterates over the entries of a folder, starting with "." and "..".
///
/// If no folder is open, `Next` returns false, and `Name` and `GetExt` return empty strings.
class ZEMSDK_API KDir {
public:
    KDir();
    ~KDir();
    KDir(const KDir&) = delete;
    KDir& operator=(const KDir&) = delete;

    /// Opens a folder and moves to its first entry. If the path is empty, opens the current folder. The last
    /// component of the path can contain a `*`, as in `*.png`. Then only matching entries are listed. Returns
    /// false if the folder can't be read or nothing matches.
    bool Open(const char* path);
    bool IsOpen() const;
    void Close();

    /// Moves to the next entry. At the last entry, returns false and stays there.
    bool Next();

    /// Returns the name of the current entry. The strings from `Name` and `GetExt` are valid until you move
    /// to another entry, or open or close a folder.
    const char* Name() const;
    /// Returns the extension of the current entry, without its dot.
    const char* GetExt() const;
    kDirEntType GetType() const;

    /// Creates a folder unless it exists, and opens it. Doesn't create missing parent folders.
    bool Create(const char* path);

    /// Deletes the files in a folder, and then the folder itself. If it contains other folders, only the
    /// files are deleted, and the function returns false. Deletes symbolic links, but not their targets.
    /// Returns false for the root folder and for an empty path.
    bool Delete(const char* path);

    /// Whether a folder is empty. Also returns true if it can't be read. Doesn't close the folder that this
    /// object has opened.
    bool IsEmpty(const char* path) const;

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

/// Whether the file exists and can be read. Returns false for a folder.
ZEMSDK_API bool FileExist(const char* path);
ZEMSDK_API bool FileIsReadOnly(const char* path);
ZEMSDK_API bool IsPathHidden(const char* path);

/// Returns the size of a file in bytes. Returns 0 for a folder, or if the file can't be accessed.
ZEMSDK_API int64_t GetFileSize(const char* path);

/// Returns the size of a file as text, such as "512 bytes", "2 KB" or "3.0 MB". If `bytesOnly` is true,
/// returns only the number of bytes.
ZEMSDK_API KString GetFileSizeString(const char* path, bool bytesOnly = false);

/// Returns the modification time of a file, in seconds since 1970. Returns 0 if the file can't be accessed.
ZEMSDK_API int64_t GetFileLastDate(const char* path);

/// Returns the modification time of a file as text, in local time, such as "1/31/2005 12:05 AM". Returns an
/// empty string if the file can't be accessed.
ZEMSDK_API KString GetFileLastDateString(const char* path);
/// Sets the modification time of a file, in seconds since 1970.
ZEMSDK_API bool SetFileLastDate(const char* path, int64_t time);

/// Copies the file `source` to `destination`, and overwrites an existing file there. Returns false if not all
/// of its data could be copied. If the source file has no content, empties the destination and returns false.
/// If both paths lead to the same file, leaves it unchanged.
ZEMSDK_API bool KCopyFile(const char* destination, const char* source);

/// Whether the folder exists. An empty path is the current folder.
ZEMSDK_API bool KDirectoryExist(const char* path);

/// Returns true if this process can't create files in the folder, or if the folder doesn't exist.
ZEMSDK_API bool KDirectoryIsReadOnly(const char* path);

/// Deletes a folder and its files. If `recursive` is true, also deletes the folders in it. If `recursive` is
/// false and there are such folders, only the files are deleted, and the function returns false. Deletes
/// symbolic links, but not their targets. Returns false for the root folder and for an empty path.
ZEMSDK_API bool KDirectoryRemove(const char* path, bool recursive);

/// Renames a folder. Returns false if the new name already exists.
ZEMSDK_API bool KDirectoryRename(const char* oldName, const char* newName);

/// Creates the missing folders in the path of a file. To create the last component as a folder too, end the
/// path with a separator. On Linux, returns false and creates nothing if the path has a drive, such as
/// `C:/x`.
ZEMSDK_API bool KEnsureDirectoryExistance(const char* path);

/// Returns an unused path for a new file in `directory`, but doesn't create the file. Its name starts with
/// `prefix`. If `directory` doesn't exist, the path is in the folder for temporary files.
ZEMSDK_API KString GetTempName(const char* directory, const char* prefix);

/// Creates an empty file in `directory`, and returns its path. The name of the file starts with `prefix`. If
/// `directory` is an empty string, uses the folder for temporary files. Returns an empty string if the file
/// can't be created.
ZEMSDK_API KString GetTempNameInDir(const char* directory, const char* prefix);

/// Returns the folder for temporary files, with a separator at the end.
ZEMSDK_API KString kGetTempPath();

ZEMSDK_API KString KGetCurrentDirectory();
/// Returns the same path as `KGetCurrentDirectory`, without the name of the computer.
ZEMSDK_API KString KGetCurrentDirectoryWithHostName();
ZEMSDK_API bool KSetCurrentDirectory(const char* path);

}  // namespace zemsdk_vq_infra
