#pragma once

namespace zemsdk_vq_infra::platform {

/// What `RenameAt` does if the new name exists: fail, or exchange the two files. The values are the flags
/// that `renameat2` expects.
enum class IfNameExists : unsigned { kFail = 1, kExchange = 2 };

/// Renames a file like `renameat2`, but works even if the C library lacks this function. `fromFolder` and
/// `toFolder` are the descriptors of open folders, or AT_FDCWD. Returns false and sets `errno` after a
/// failure. The error is EINVAL if the file system doesn't support `ifExists`.
bool RenameAt(int fromFolder, const char* from, int toFolder, const char* to, IfNameExists ifExists);

}  // namespace zemsdk_vq_infra::platform
