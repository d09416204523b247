#pragma once

namespace zemsdk_vq_infra::platform {

/// Gives an open file the permissions of another one, its access list and what users have noted at it, and,
/// as far as this user may, its owner and group. Where the group can't be kept, the new one may do what
/// others may.
bool CopyFileAccess(int file, int model);

/// Whether a new file with the usual permissions is open to nobody who can't read the model.
bool IsOpenToAll(int model);

/// For what was taken out of the model: who can't read that one can't read the file either, and its owner may
/// always write it.
bool CopyFileReaders(int file, int model);

}  // namespace zemsdk_vq_infra::platform
