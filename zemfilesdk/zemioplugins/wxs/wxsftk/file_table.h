#pragma once

#include <cstdio>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

// The table of open files. Chunks name the file that they came from by its slot and read their data from it
// when it is first asked for. One file is current, and the primitive readers and writers work on that one.

enum : ubytewxs {
    WXS_MAX_FILES = 252,
    WXS_NO_FILE = 255,  ///< The index of what is in no slot, or has no file.
};

/// `filewxs::state`
enum : ulongwxs { WXS_NOT_OPEN, WXS_READING, WXS_WRITING };

/// An open file.
struct filewxs {
    FILE* stream;
    char* name;
    ulongwxs state;
    ubytewxs index;
    char* buffer;
    ulongwxs buffersize;
    bool temporary;  ///< Closing deletes the file.

    // The table's own.
    ulongwxs opens;   ///< How many callers share the record.
    ulongwxs serial;  ///< Tells the file from earlier ones in its slot.
    int64_t length;   ///< Negative until it is measured.
};

/// The size of the buffer that each stream gets; none below 1.
extern ZEMSDK_API longwxs filebuffersizewxs;

/// The first 'r' or 'w' of the mode decides. A name that is open in the same way gives the same record; one
/// that is being written is closed before it is read. A file that is being read, by whichever name, is moved
/// aside before it is written, so a database can be saved over its own file. The file doesn't become current.
/// Null after a failure, which leaves nothing in the table.
ZEMSDK_API filewxs* OpenFilewxs(const char* name, const char* mode);
/// The last close of a shared record closes it. When it was current, none is afterwards.
ZEMSDK_API void CloseFilewxs(filewxs* file);
/// Closes slot after slot, however often each was opened, and stops when an error is pending.
ZEMSDK_API void ReleaseAllFileswxs();
/// Gives the file a temporary name in its folder. It stays readable, and is deleted when it is closed. Of a
/// link, what it leads to is moved.
ZEMSDK_API void MoveFileToTempwxs(filewxs* file);

ZEMSDK_API void InitFileListwxs();
/// Closes nothing.
ZEMSDK_API void ReleaseFileListwxs();
ZEMSDK_API void InitFilewxs(filewxs** file);
ZEMSDK_API void AddFileToListwxs(filewxs* file);
ZEMSDK_API void RemoveFileFromListwxs(filewxs* file);
ZEMSDK_API filewxs* FindFileByNamewxs(const char* name);
ZEMSDK_API filewxs* GetFileByIndexwxs(ulongwxs index);
ZEMSDK_API bool IsFileIndexOpenwxs(ulongwxs index);

ZEMSDK_API void SetCurrentFilewxs(filewxs* file);
/// An empty slot changes nothing.
ZEMSDK_API void SetCurrentFileByIndexwxs(ulongwxs index);
ZEMSDK_API filewxs* GetCurrentFilewxs();
ZEMSDK_API FILE* GetCurrentStreamwxs();
ZEMSDK_API const char* GetCurrentFileNamewxs();
ZEMSDK_API ubytewxs GetCurrentFileIndexwxs();
/// The stream that it replaces is the caller's to close, before the record and its buffer go.
ZEMSDK_API void SetCurrentStreamwxs(FILE* stream);
/// At most 512 characters.
ZEMSDK_API void SetCurrentFileNamewxs(const char* name);

/// Seeking writes the buffer out, so a full disk may show here.
ZEMSDK_API void FileSeekwxs(ulongwxs offset);
ZEMSDK_API ulongwxs FileTellwxs();

}  // namespace zemsdk_vq_infra
