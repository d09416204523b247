#pragma once

#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra::platform {

// Functions for the sources in this folder. They don't call `NativePath` for names that they receive.

/// Sets `errno`, and returns false.
bool Fail(int reason);

/// Returns 10 random letters and digits, which make the name of a file unique.
std::string GetUniqueSuffix();

/// Whether the name of an entry is "." or "..".
bool IsSelfOrParent(std::string_view entry);

/// Removes all `/` from the end of a path. The result is empty for the root folder.
std::string WithoutLastSeparators(std::string nativeName);

/// Whether the last component of a path starts with a dot. Returns false for "." and "..".
bool HasHiddenName(const std::string& nativeName);

/// Sorts the entries of a folder by name, but puts "." and ".." first.
void SortEntries(std::vector<FolderEntry>& entries);

/// `MakePrivateFile` and `MakePrivateFolder` create an empty file or folder that only this user can access.
/// They fail with EEXIST if the name already exists.
bool MakePrivateFile(const std::string& nativeName);
bool MakePrivateFolder(const std::string& nativeName);

/// Writes all of `content` to the descriptor `file`.
bool WriteAll(int file, std::string_view content);

/// Waits until the content of an open file is on the disk. Also returns true if the file system doesn't
/// support this.
bool Sync(int file);

/// Copies the rest of the file `from` to the descriptor `to`, and waits until the content is on the disk.
/// Copies at most as many bytes as `CountBytesToRead` reports for `from`.
bool CopyBytes(FILE* from, int to);

}  // namespace zemsdk_vq_infra::platform
