#pragma once

#include <string>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// What `KZemMakeSafePath` keeps of a name, in whichever folder; it may be empty.
ZEMSDK_API KString KZemMakeSafeName(const char* name);

/// Whether the folder itself, or anything that the relative name passes or means below it, is a link. What
/// came with a scene may lead anywhere by one.
ZEMSDK_API bool KZemLeadsThroughLink(const char* folder, const char* name = "");

/// Where links end to be followed on the way to a media folder. A host may choose a link; one in the place of
/// a folder that is named after its scene may be a neighbour's.
ZEMSDK_API std::string KZemGetMediaRoot(const KString& folder);

/// Turns the name that a scene gives to a file into a path below `folder`. Scenes come from strangers, so
/// every file that is written under such a name goes through here.
///
/// The name is split at separators of both kinds and loses its drive, "." and "..". `relativeName`, when
/// given, receives what remains, with '/': the scene uses it from then on. False when nothing remains, or
/// when a link below the folder stands in the way. Nothing is made.
ZEMSDK_API bool KZemMakeSafePath(const char* folder, const char* name, KString& path,
                                 KString* relativeName = nullptr);

}  // namespace zemsdk_vq_infra
