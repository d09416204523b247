#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <utility>

#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra::platform {

/// Returns the name of a file in the form that `std::filesystem` needs on this operating system.
std::filesystem::path ToPath(const std::string& name);

/// Does the same as `GetEntryType(const std::string&)`, but doesn't treat `\` as a separator if the operating
/// system allows it in names.
EntryType GetEntryType(const std::filesystem::path& path);

/// Deletes a file, a link or an empty folder, even if it is write-protected.
bool DeleteEntry(const std::filesystem::path& path);

/// The times at which a folder was last modified. They change when an entry of the folder is created, renamed
/// or deleted. There are two of them, because programs that unpack or synchronize files can reset the first
/// one.
using FolderTimes = std::pair<int64_t, int64_t>;

/// Gets the times of a folder. Returns false if the folder could change again without getting different
/// times, because its last change was only a moment ago.
bool GetFolderTimes(const std::string& name, FolderTimes& times);

}  // namespace zemsdk_vq_infra::platform
