#pragma once

#include <cstdio>
#include <string>

namespace zemsdk_vq_infra::platform {

class Descriptor;

/// Returns 10 random letters and digits, which make the name of a file unique.
std::string GetUniqueSuffix();

/// Waits until the content of an open file is on the disk. Also returns true if the file system doesn't
/// support this.
bool Sync(int file);

/// Copies the rest of the file `from` to the descriptor `to`, and waits until the content is on the disk.
/// Copies at most as many bytes as `CountBytesToRead` reports for `from`.
bool CopyBytes(FILE* from, int to);

/// Opens the file that a `FileReplacement` of this process is writing under the path `nativeName`. `flags`
/// are those of `open`. Returns false if there is no such `FileReplacement`.
///
/// If the file can't be opened, returns true, but `file` isn't open. This also happens if another process has
/// replaced the file, for example by a symbolic link.
bool OpenHeld(const std::string& nativeName, int flags, Descriptor& file);

}  // namespace zemsdk_vq_infra::platform
