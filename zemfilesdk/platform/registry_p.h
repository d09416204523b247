#pragma once

#include <string>

#include "zemfilesdk/platform/registry.h"

namespace zemsdk_vq_infra::platform {

/// Returns the name that `SetRegistryFile` has set for `root`, or an empty string if it hasn't set any.
std::string GetRegistryFile(RegistryRoot root);

/// Removes superfluous separators from the path of a key, so that the path contains no empty names.
std::string CleanRegistryPath(const std::string& path);

}  // namespace zemsdk_vq_infra::platform
