#pragma once

#include <string>

namespace zemsdk_vq_infra::platform {

/// Returns a short name for a pipe whose own name isn't possible on this system. Both processes get the same
/// result.
std::string GetShortPipeName(const std::string& name);

}  // namespace zemsdk_vq_infra::platform
