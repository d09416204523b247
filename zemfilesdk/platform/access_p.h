#pragma once

namespace zemsdk_vq_infra::platform {

/// Copies the permissions, the access control list and the extended user attributes of the open file `model`
/// to the open file `file`. Also copies the owner and the group if this process may change them. If the group
/// can't be copied, the group of `file` gets only the permissions that all other users have.
bool CopyFileAccess(int file, int model);

/// Whether everybody may read the open file `model`. Returns false for a file with an access control list.
bool IsOpenToAll(int model);

/// Sets the permissions of `file`, whose content was extracted from `model`, so that only users who can read
/// `model` can read `file`. The owner can always read and write `file`. Both files must be open.
bool CopyFileReaders(int file, int model);

}  // namespace zemsdk_vq_infra::platform
