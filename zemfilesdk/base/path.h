#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Paths as texts: nothing here looks at the disk, except that relative paths may need the current folder.
//
// '/' and '\' separate alike. There are three kinds of absolute path: one that begins with exactly one '/',
// which keeps its '/' when it is normalised; one with a drive; and one that begins with two separators of a
// kind. The last two and relative paths are normalised with '\'. A ':' marks a drive only as the second
// character or at the end of the first component. A null path is the empty one.

/// The path without ".", empty components and the ".." that can be resolved. An absolute path with a drive
/// that climbs above its root gives the empty text.
ZEMSDK_API KString KCleanPath(const char* path);

/// The same for wide texts, except that two slashes make no absolute path. `out` may be `in`; it needs room
/// for one character more than the text.
ZEMSDK_API void KCleanPathW(char16_t* out, const char16_t* in);
ZEMSDK_API void KCleanPathW(wchar_t* out, const wchar_t* in);

/// What stands before the last '/' or, without any, before the last '\'; the whole path without either. A
/// '/'-path is cut at the later separator of either kind, and "/x" gives "/".
ZEMSDK_API KString ExtractDirectory(const char* path);
ZEMSDK_API KString ExtractDirectoryFromFilePath(const char* path);

ZEMSDK_API KString ExtractFileName(const char* path, bool withExtension = true);

/// Without its point.
ZEMSDK_API KString ExtractFileExtension(const char* path);

/// `extension` comes with its point.
ZEMSDK_API KString ChangeFileExtension(const char* path, const char* extension);

/// "C:", or the two separators, the server and the share, in capitals; empty for other paths.
ZEMSDK_API KString ExtractDrive(const char* path);

/// The component below `level` + 1 separators: of "C:/a/b", level 0 is "a". Level -1 is what
/// ExtractDirectory gives, any other negative level the text before the first separator.
ZEMSDK_API KString ExtractParentDirectory(const char* path, int level = -1);

/// False for null. A path that begins with a single '\' is relative.
ZEMSDK_API bool GetIsRelativePath(const char* path);

/// GetIsRelativePath for callers in C.
extern "C" ZEMSDK_API bool GetIsRelativePathFunc(const char* path);

/// The path made absolute against the current folder, and normalised.
ZEMSDK_API KString KFullPath(const char* path);

/// The name inside the directory, or the name alone when it is absolute or the directory is empty. A name
/// that begins with a single '\' starts at the root. MakeFullPath normalises the result.
ZEMSDK_API KString MakeFullPathNoClean(const char* directory, const char* name);
ZEMSDK_API KString MakeFullPath(const char* directory, const char* name);

/// Adds a '/' unless the path is empty or ends in a separator.
ZEMSDK_API KString& KAppendPathSeparator(KString& path);

/// The way from the folder of the file `from` to the file `to`, with '/'. The last component of `from` counts
/// as a file unless a separator follows it; an empty one is the current folder. Without a way, because the
/// two start at different roots, it is the absolute `to`.
ZEMSDK_API KString GetRelativePath(const char* from, const char* to);

/// The same, normalised: with '\'.
ZEMSDK_API KString GetRelativeFilePath(const char* reference, const char* file);

/// Takes `path` from the folder that it shares with the old reference into the folder of the new one. When
/// the new reference has no folder, `out` is `path` and the answer false. Only '/' separates here.
ZEMSDK_API bool KTranslateSubPath(KString* out, const char* path, const char* oldReference,
                                  const char* newReference);

/// Splits "Node (12)" into "Node " and 12; any other text is the name, with index 0.
ZEMSDK_API void GetNameAndIndex(const char* text, KString& name, int& index);

/// `extension` comes without its point; letters match without regard to case.
ZEMSDK_API bool TestFileExtension(const char* path, const char* extension);

/// Whether the path names a scene file of the library's own format.
ZEMSDK_API bool TestQDFileExtension(const char* path);

/// Conversions between the path forms of different systems. None is offered on this platform: they answer
/// false and leave the output as it was.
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
