#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

enum kDirEntType : int { kDirEntFile = 0, kDirEntDirectory = 1 };

/// A listing of a folder, one current entry at a time, "." and ".." first.
///
/// A closed listing answers false and empty texts.
class ZEMSDK_API KDir {
public:
    KDir();
    ~KDir();
    KDir(const KDir&) = delete;
    KDir& operator=(const KDir&) = delete;

    /// Lists a folder, or the entries that match the last component when the path holds a '*'. The first
    /// entry is current then. The empty path is the current folder.
    bool Open(const char* path);
    bool IsOpen() const;
    void Close();

    /// False when there is no further entry; the last one stays current.
    bool Next();

    /// These texts are valid until the next call that opens, moves or closes.
    const char* Name() const;
    /// Without its point.
    const char* GetExt() const;
    kDirEntType GetType() const;

    /// Makes one level, then opens the folder, also when it was there before.
    bool Create(const char* path);

    /// Deletes the files of a folder and then the folder, which fails while it holds other folders. Links are
    /// removed, not followed. Refuses the empty path and the root.
    bool Delete(const char* path);

    /// True also when the folder can't be read. The listing stays as it is.
    bool IsEmpty(const char* path) const;

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

ZEMSDK_API bool FileExist(const char* path);
ZEMSDK_API bool FileIsReadOnly(const char* path);
ZEMSDK_API bool IsPathHidden(const char* path);

/// 0 for a folder, and for a file that can't be examined.
ZEMSDK_API int64_t GetFileSize(const char* path);

/// "512 bytes", "2 KB", "3.0 MB", or the plain number of bytes.
ZEMSDK_API KString GetFileSizeString(const char* path, bool bytesOnly = false);

/// When the file was changed last, in seconds since 1970; 0 when it can't be examined.
ZEMSDK_API int64_t GetFileLastDate(const char* path);

/// The same in local time, as "1/31/2005 12:05 AM"; empty when the file can't be examined.
ZEMSDK_API KString GetFileLastDateString(const char* path);
ZEMSDK_API bool SetFileLastDate(const char* path, int64_t time);

/// True when all of the source has arrived. An empty source empties the destination and answers false. A file
/// that is copied onto itself is left alone.
ZEMSDK_API bool KCopyFile(const char* destination, const char* source);

/// True for the empty path, which is the current folder.
ZEMSDK_API bool KDirectoryExist(const char* path);

/// True for a folder that doesn't exist.
ZEMSDK_API bool KDirectoryIsReadOnly(const char* path);

/// Deletes the files of a folder, with `recursive` everything in it, and then the folder itself. Links are
/// removed, not followed. Refuses the empty path and the root.
ZEMSDK_API bool KDirectoryRemove(const char* path, bool recursive);

/// False when the new name is taken.
ZEMSDK_API bool KDirectoryRename(const char* oldName, const char* newName);

/// Makes every missing folder above the last component, which counts as a file: end the path with a separator
/// to make all of it. Makes nothing and answers false for a path with a drive.
ZEMSDK_API bool KEnsureDirectoryExistance(const char* path);

/// A name in the folder that nothing has yet; no file is made. Without a folder it is one for temporary
/// files.
ZEMSDK_API KString GetTempName(const char* directory, const char* prefix);

/// The same, but the file is made, empty. Empty when that fails.
ZEMSDK_API KString GetTempNameInDir(const char* directory, const char* prefix);

/// Ends in '/'.
ZEMSDK_API KString kGetTempPath();

ZEMSDK_API KString KGetCurrentDirectory();
ZEMSDK_API KString KGetCurrentDirectoryWithHostName();
ZEMSDK_API bool KSetCurrentDirectory(const char* path);

}  // namespace zemsdk_vq_infra
