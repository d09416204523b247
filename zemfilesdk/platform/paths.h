#pragma once

#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Functions that find out where a path leads. They accept both `/` and `\` as separators.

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

/// Returns the absolute path of a file, which needn't exist. Doesn't follow symbolic links. Returns an empty
/// string for an empty name.
ZEMSDK_API std::string GetAbsolutePath(const std::string& name);

/// Returns the absolute path of a file, after following all symbolic links in it. The file and the folders
/// before it needn't exist. Returns an empty string if the path can't be determined.
ZEMSDK_API std::string GetRealPath(const std::string& name);

}  // namespace zemsdk_vq_infra::platform
