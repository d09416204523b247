#pragma once

#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Copies a file to a name that nobody has. The whole copy appears there at once, and what another process
/// puts there in that moment stays. False with the reason in `errno`, which is EEXIST for a name that is
/// taken.
ZEMSDK_API bool CopyToNewFile(const std::string& from, const std::string& to);

}  // namespace zemsdk_vq_infra::platform
