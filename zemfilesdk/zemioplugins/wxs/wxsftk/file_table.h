#pragma once

#include <cstdio>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

// The table of open files. The data of a chunk is read only when a function needs the data, so each chunk
// contains the index of its file in this table. Functions such as `ReadFloatwxs` and `WriteFloatwxs` use the
// current file, which `SetCurrentFilewxs` selects.

enum : ubytewxs {
    WXS_MAX_FILES = 252,
    WXS_NO_FILE = 255,  ///< The index if there is no file, or if the file isn't in the table.
};

/// The values of `filewxs::state`.
enum : ulongwxs { WXS_NOT_OPEN, WXS_READING, WXS_WRITING };

/// An open file.
struct filewxs {
    FILE* stream;
    char* name;
    ulongwxs state;
    ubytewxs index;
    char* buffer;
    ulongwxs buffersize;
    bool temporary;  ///< Whether closing the file also deletes it.

    // Members that only the toolkit uses.
    ulongwxs opens;   ///< How many callers of `OpenFilewxs` share this structure.
    ulongwxs serial;  ///< Distinguishes this file from earlier ones that had the same index.
    int64_t length;   ///< The size of the file in bytes, or negative if it hasn't been determined yet.
};

/// The size in bytes of the buffer for each file that is opened. If it is less than 1, files use the default
/// buffer of the C library.
extern ZEMSDK_API longwxs filebuffersizewxs;

/// Opens a file for reading or writing, depending on whether `r` or `w` comes first in `mode`. Returns null
/// if this fails. The file doesn't become the current one.
///
/// If the file is already open under this name and for the same purpose, returns the existing structure. Each
/// caller then has to call `CloseFilewxs`. If the file is open under this name for writing and you open it
/// for reading, the function calls `CloseFilewxs` for the old structure first.
///
/// If the file is open for reading, under any name, and you open it for writing, the old file is renamed and
/// stays readable. So a database can be saved to the file that it was loaded from.
ZEMSDK_API filewxs* OpenFilewxs(const char* name, const char* mode);
/// Closes a file. If several callers share it, only the last call closes it. If it was the current file,
/// there is no current file afterwards.
ZEMSDK_API void CloseFilewxs(filewxs* file);
/// Closes all files, including those that several callers share. If an error is pending after a file has been
/// closed, the remaining files stay open.
ZEMSDK_API void ReleaseAllFileswxs();
/// Renames an open file to a temporary name in the same folder. The file stays readable, and is deleted when
/// it is closed. If its name is a symbolic link, the file to which the link leads is renamed.
ZEMSDK_API void MoveFileToTempwxs(filewxs* file);

ZEMSDK_API void InitFileListwxs();
/// Frees the table, but doesn't close its files.
ZEMSDK_API void ReleaseFileListwxs();
ZEMSDK_API void InitFilewxs(filewxs** file);
ZEMSDK_API void AddFileToListwxs(filewxs* file);
ZEMSDK_API void RemoveFileFromListwxs(filewxs* file);
ZEMSDK_API filewxs* FindFileByNamewxs(const char* name);
ZEMSDK_API filewxs* GetFileByIndexwxs(ulongwxs index);
ZEMSDK_API bool IsFileIndexOpenwxs(ulongwxs index);

ZEMSDK_API void SetCurrentFilewxs(filewxs* file);
/// Makes the file with this index the current one. Does nothing if there is no such file.
ZEMSDK_API void SetCurrentFileByIndexwxs(ulongwxs index);
ZEMSDK_API filewxs* GetCurrentFilewxs();
ZEMSDK_API FILE* GetCurrentStreamwxs();
ZEMSDK_API const char* GetCurrentFileNamewxs();
ZEMSDK_API ubytewxs GetCurrentFileIndexwxs();
/// Replaces the stream of the current file. The caller has to close the old stream before calling
/// `CloseFilewxs`, which frees the buffer of the old stream.
ZEMSDK_API void SetCurrentStreamwxs(FILE* stream);
/// Changes the name in the structure of the current file, but doesn't rename the file. The name can have up
/// to 512 characters.
ZEMSDK_API void SetCurrentFileNamewxs(const char* name);

/// Sets the position in the current file. If the file is open for writing, this also writes the buffered
/// data, which can fail if the disk is full.
ZEMSDK_API void FileSeekwxs(ulongwxs offset);
ZEMSDK_API ulongwxs FileTellwxs();

}  // namespace zemsdk_vq_infra
