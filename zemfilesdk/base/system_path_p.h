#pragma once

#include <filesystem>
#include <string>

#include "zemfilesdk/base/path.h"

namespace zemsdk_vq_infra {

/// Converts a path from `platform/` to the form that hosts expect. On Windows, if the path starts with a
/// drive or a network share, the result has `\` as its separator. On Linux, returns the path unchanged.
inline KString KFromSystemPath(const std::string& path)
{
    KString text(path.c_str());
    if (!ExtractDrive(text).IsEmpty()) text.ReplaceAll('/', char(std::filesystem::path::preferred_separator));
    return text;
}

/// Returns the normalized absolute path for a file name from a scene. Unlike `KFullPath`, doesn't add a drive
/// to `/x` on Windows, because the scene could have been saved on another operating system. Paths that look
/// as if they had a drive, such as `7:30.png`, also stay as they are on Linux.
inline KString KFullPathInScene(const char* name)
{
    return GetIsRelativePath(name) ? KFullPath(name) : KCleanPath(name);
}

}  // namespace zemsdk_vq_infra
