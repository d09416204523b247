#pragma once

#include <cstddef>

namespace zemsdk_vq_infra::platform {

/// Returns the usable size in bytes of a block that was allocated by `malloc` or a related function. Returns
/// 0 for null.
std::size_t UsableBlockSize(void* block);

}  // namespace zemsdk_vq_infra::platform
