#pragma once

#include <string>

namespace zemsdk_vq_infra::platform {

/// Remembers that the content of a committed file might not be on the disk yet. `WaitForDisk` then waits for
/// it.
void NoteUnsynced(const std::string& name);

/// Exchanges the names of two files or folders in a single step. Fails with EINVAL or ENOSYS if the system
/// doesn't support this.
bool ExchangeAtOnce(const std::string& first, const std::string& second);

}  // namespace zemsdk_vq_infra::platform
