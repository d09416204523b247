#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Functions for paths. They process only strings, and don't check whether files exist. To make a relative
// path absolute, they use the current folder.
//
// Both `/` and `\` separate components. An absolute path starts with exactly one `/`, with a drive such as
// `C:`, or with two equal separators. All other paths are relative. A colon marks a drive only as the second
// character or at the end of the first component.
//
// Normalized paths contain only one kind of separator: `/` if the path starts with exactly one `/`, and `\`
// in all other paths. A null path is treated as an empty one.

/// Normalizes a path. Removes `.` and empty components, and resolves `..` if possible. If `..` leads above
/// the root of a path that starts with a drive or two separators, returns an empty string.
ZEMSDK_API KString KCleanPath(const char* path);

/// `KCleanPathW` normalizes a wide string as `KCleanPath` does, but treats a path that starts with `//` as
/// relative. `out` can be the same buffer as `in`, but needs space for an additional character: `C:` becomes
/// `C:\`.
ZEMSDK_API void KCleanPathW(char16_t* out, const char16_t* in);
ZEMSDK_API void KCleanPathW(wchar_t* out, const wchar_t* in);

/// `ExtractDirectory` and `ExtractDirectoryFromFilePath` return the folder of a file: the part of the path
/// before the last separator. For a file in the root folder, such as "/x", they return "/". If the path has
/// no separator, they return the whole path.
///
/// In absolute paths, both `/` and `\` are separators. In relative paths, these functions ignore `\` if the
/// path contains a `/`.
ZEMSDK_API KString ExtractDirectory(const char* path);
ZEMSDK_API KString ExtractDirectoryFromFilePath(const char* path);

ZEMSDK_API KString ExtractFileName(const char* path, bool withExtension = true);

/// Returns the extension without its dot, or an empty string if there is none.
ZEMSDK_API KString ExtractFileExtension(const char* path);

/// Replaces the extension of a path, or adds one if there is none. `extension` includes the dot.
ZEMSDK_API KString ChangeFileExtension(const char* path, const char* extension);

/// Returns the drive, such as `C:`, or the server and the share, such as `\\SERVER\SHARE`, in capital
/// letters. Returns an empty string for other paths.
ZEMSDK_API KString ExtractDrive(const char* path);

/// Returns the component after the first `level` + 1 separators. For "C:/a/b", level 0 returns "a", and level
/// 1 returns "b". In a path that starts with `\\`, the server and its share count as a single component: for
/// `\\server\share\a`, level 0 returns "a".
///
/// Level -1 returns the same as `ExtractDirectory`. Other negative levels return the part before the first
/// separator.
ZEMSDK_API KString ExtractParentDirectory(const char* path, int level = -1);

/// Whether a path is relative. This includes paths that start with a single `\`. Returns false if `path` is
/// null.
ZEMSDK_API bool GetIsRelativePath(const char* path);

/// Does the same as `GetIsRelativePath`, for callers in C.
extern "C" ZEMSDK_API bool GetIsRelativePathFunc(const char* path);

/// Returns the normalized absolute path. A relative path starts in the current folder. On Windows, a path
/// that starts with a single separator starts in the root folder of the current drive: `/x` becomes `C:\x`.
/// On Linux, `7:30.png` is a file in the current folder, and not on a drive.
ZEMSDK_API KString KFullPath(const char* path);

/// `MakeFullPathNoClean` and `MakeFullPath` append a relative name to a folder. They return `name` alone if
/// it is absolute or if `directory` is empty. If `name` starts with a single `\`, they ignore `directory`:
/// the name `\x` becomes `/x`, or `C:/x` on Windows. `MakeFullPath` also normalizes the result.
ZEMSDK_API KString MakeFullPathNoClean(const char* directory, const char* name);
ZEMSDK_API KString MakeFullPath(const char* directory, const char* name);

/// Appends `/` to `path`, unless it is empty or already ends with a separator. Returns `path`.
ZEMSDK_API KString& KAppendPathSeparator(KString& path);

/// Returns the relative path that leads from the folder of the file `from` to the file `to`, with `/` as the
/// separator. If `from` ends with a separator, `from` is the folder itself. If `from` is empty, the path
/// starts in the current folder.
///
/// Returns the absolute path of `to` if the two files have different roots, such as different drives.
ZEMSDK_API KString GetRelativePath(const char* from, const char* to);

/// Returns the normalized result of `GetRelativePath`. So a relative path has `\` as its separator instead of
/// `/`.
ZEMSDK_API KString GetRelativeFilePath(const char* reference, const char* file);

/// Calculates the new path of a file that has moved together with a reference file. The reference file has
/// moved from `oldReference` to `newReference`. `out` receives `path`, but with the folder of `newReference`
/// instead of the folders that `path` shares with `oldReference`. For example, if "a/d.txt" has moved to
/// "x/y.txt", "a/b/c.txt" becomes "x/b/c.txt". Only `/` counts as a separator.
///
/// If `newReference` has no folder or no file name, copies `path` to `out` and returns false. If one of the
/// three paths is empty, returns false and leaves `out` unchanged.
ZEMSDK_API bool KTranslateSubPath(KString* out, const char* path, const char* oldReference,
                                  const char* newReference);

/// Splits a string such as "Node (12)" into the name "Node " and the index 12. If `text` doesn't end with
/// parentheses, `name` receives the whole text, and `index` is 0.
ZEMSDK_API void GetNameAndIndex(const char* text, KString& name, int& index);

/// Whether a path has the given extension, ignoring the case of letters. `extension` doesn't include the dot.
ZEMSDK_API bool TestFileExtension(const char* path, const char* extension);

/// Whether a path has the extension of native files, "zem".
ZEMSDK_API bool TestQDFileExtension(const char* path);

/// Converts paths between the notations of different operating systems. This isn't supported: all functions
/// return false and leave `out` unchanged.
class ZEMSDK_API KPathUtilities {
public:
    static bool ConvertFromHFSToPOSIX(const char* source, KString& out);
    static bool ConvertFromHFSToWindows(const char* source, KString& out);
    static bool ConvertFromPOSIXToHFS(const char* source, KString& out);
    static bool ConvertFromPOSIXToWindows(const char* source, KString& out);
    static bool ConvertFromWindowsToHFS(const char* source, KString& out);
    static bool ConvertFromWindowsToPOSIX(const char* source, KString& out);
};

}  // namespace zemsdk_vq_infra
