#pragma once

namespace zemsdk_vq_infra::platform {

/// Copies the permissions and the access control list from the open file `model` to the open file `file`.
/// Also copies the extended attributes whose names start with "user.".
///
/// If this process may change the owner and the group, copies them too. If the group can't be copied, the
/// group of `file` gets the same permissions as all other users. Returns false if the permissions can't be
/// set.
bool CopyFileAccess(int file, int model);

/// Whether everybody may read the open file `model`. Returns false for a file with an access control list,
/// since the list could exclude users.
bool IsOpenToAll(int model);

/// Sets the permissions of the open file `file`, whose content was extracted from the open file `model`.
/// Afterwards, users who can't read `model` can't read `file` either. The owner of `file` can always read and
/// write it. Returns false if the permissions can't be set.
bool CopyFileReaders(int file, int model);

}  // namespace zemsdk_vq_infra::platform
