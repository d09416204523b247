#pragma once

#include <string>

namespace zemsdk_vq_infra::platform {

class Descriptor;

/// Opens the file that a `FileReplacement` of this process is writing under the path `nativeName`. `flags`
/// are those of `open`. Returns false if there is no such `FileReplacement`.
///
/// If the file can't be opened, returns true, but `file` isn't open. This also happens if another process has
/// replaced the file, for example by a symbolic link.
bool OpenHeld(const std::string& nativeName, int flags, Descriptor& file);

}  // namespace zemsdk_vq_infra::platform
