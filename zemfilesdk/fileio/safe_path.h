#pragma once

#include <string>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Converts the name of a file to a relative path that can't lead out of a folder. Removes drives, separators
/// at the start, and every `.` and `..`. The result contains `/` as the separator, and can be empty.
///
/// On Windows, also changes names that aren't allowed, and names of devices: `a?.png` becomes `a_.png`, and
/// `con.png` becomes `_con.png`.
ZEMSDK_API KString KZemMakeSafeName(const char* name);

/// Whether `folder` itself, or any part of the relative path `name` inside `folder`, is a symbolic link.
/// Don't trust a link that could have come with a scene: it could lead to any file of the user.
ZEMSDK_API bool KZemLeadsThroughLink(const char* folder, const char* name = "");

/// Returns the folder inside which symbolic links must not be followed when media are written to `folder`.
///
/// If `folder` is the media folder of a scene (`.zmf`) or inside one, the result is the parent of the media
/// folder. Another user could have replaced the media folder with a link, and this link must not be followed.
/// For any other `folder`, the result is `folder` itself. The host has chosen this folder, so it can be a
/// link.
ZEMSDK_API std::string KZemGetMediaRoot(const KString& folder);

/// Converts a file name that comes from a scene to a path inside `folder`. Call this function before you
/// write a file with such a name. Otherwise, a malicious scene could overwrite any file.
///
/// Drives, `.` and `..` are removed from the name. `relativeName` receives the rest of the name, with `/` as
/// the separator. Store this name in the scene instead of the old one.
///
/// Returns false if nothing remains of the name, or if a part of the path inside `folder` is a symbolic link.
/// The function doesn't create any files or folders.
ZEMSDK_API bool KZemMakeSafePath(const char* folder, const char* name, KString& path,
                                 KString* relativeName = nullptr);

}  // namespace zemsdk_vq_infra
