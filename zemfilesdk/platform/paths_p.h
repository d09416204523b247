#pragma once

#include <filesystem>
#include <string>

#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra::platform {

/// Returns the name of a file in the form that `std::filesystem` needs on this operating system.
std::filesystem::path ToPath(const std::string& name);

/// Does the same as `GetEntryType(const std::string&)`, but doesn't treat `\` as a separator if the operating
/// system allows it in names.
EntryType GetEntryType(const std::filesystem::path& path);

}  // namespace zemsdk_vq_infra::platform
