#pragma once

#include <string>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Removes everything from the name of a file that could lead out of a folder: drives, `.`, `..` and
/// separators at the start. Returns the remaining relative path, with `/` as the separator. The result can be
/// empty.
ZEMSDK_API KString KZemMakeSafeName(const char* name);

/// Whether `folder` or a part of the relative path `name` inside it is a symbolic link. A link that came with
/// a scene could lead to any other folder.
ZEMSDK_API bool KZemLeadsThroughLink(const char* folder, const char* name = "");

/// Returns the folder inside which symbolic links must not be followed when media are written to `folder`.
///
/// If `folder` is the media folder of a scene (`.zmf`) or inside one, the result is the parent of the media
/// folder. Another user could have replaced the media folder with a link, and this link must not be followed.
/// Otherwise, the result is `folder` itself. The host has chosen this folder, so the folder itself can be a
/// link.
ZEMSDK_API std::string KZemGetMediaRoot(const KString& folder);

/// Converts the name of a file in a scene to a path inside `folder`. Call this function before you write a
/// file whose name comes from a scene. Otherwise, a malicious scene could overwrite any file.
///
/// Drives, `.` and `..` are removed from the name. `relativeName` receives the rest of the name, with `/` as
/// the separator. Store this name in the scene instead of the old one.
///
/// Returns false if nothing remains of the name, or if the path leads through a symbolic link inside
/// `folder`. The function doesn't create any files or folders.
ZEMSDK_API bool KZemMakeSafePath(const char* folder, const char* name, KString& path,
                                 KString* relativeName = nullptr);

}  // namespace zemsdk_vq_infra
