#pragma once

#include <cstdint>
#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Functions that find out where a path leads. They accept both `/` and `\` as separators, and return `/`.

enum class EntryType {
    Missing,  ///< There is nothing at the path, or its type can't be determined.
    File,
    Folder,
    Link,  ///< A symbolic link. On Windows, this can also be a junction.
    Pipe,  ///< A named pipe in a folder. On Windows, pipes are devices.
    Device,
};

/// Returns what is at a path. If this is a symbolic link, returns `EntryType::Link`, without following the
/// link.
ZEMSDK_API EntryType GetEntryType(const std::string& name);

/// Returns the time at which a file was last modified, as precisely as the file system stores it. The time is
/// only for comparisons with other results of this function. Returns 0 if the file doesn't exist.
ZEMSDK_API int64_t GetExactFileTime(const std::string& name);

/// Whether a path leads to the same file from every current folder. On Windows, this requires a drive and a
/// separator, such as `C:/`, or a network share.
ZEMSDK_API bool IsAbsolutePath(const std::string& name);

/// Returns the absolute path of a file, which needn't exist. Doesn't follow symbolic links. Returns an empty
/// string for an empty name.
ZEMSDK_API std::string GetAbsolutePath(const std::string& name);

/// On Windows, adds the drive to a path that depends on the current drive. `/x` becomes `C:/x`, and `C:x`
/// becomes `C:/folder/x`, where `/folder` is the current folder of the drive. Also removes the prefix `\\?\`,
/// which functions of `platform/` add to long paths themselves. Returns other paths unchanged.
///
/// Linux has no drives. There, a name such as `7:30.png` is a file in the current folder, and becomes
/// `/folder/7:30.png`. Returns all paths with a separator unchanged.
ZEMSDK_API std::string AddDrive(const std::string& name);

/// Returns the absolute path of a file, after following all symbolic links in it. The file and its folders
/// needn't exist. Returns an empty string if the path can't be determined.
ZEMSDK_API std::string GetRealPath(const std::string& name);

/// Returns a relative path that a file can have on this operating system. On Windows, replaces forbidden
/// characters by `_`, and changes names that would lead to a device or to a stream of another file: `a?.png`
/// becomes `a_.png`, and `con.png` becomes `_con.png`. On Linux, returns the path unchanged.
ZEMSDK_API std::string GetValidPath(const std::string& relativePath);

/// Returns a string that is the same for all names which the operating system treats as equal. Windows
/// ignores the case of letters. The name can also be a path. The result leads to the same file.
ZEMSDK_API std::string GetNameKey(const std::string& name);

}  // namespace zemsdk_vq_infra::platform
