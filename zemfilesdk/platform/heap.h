#pragma once

#include <cstddef>

namespace zemsdk_vq_infra::platform {

/// The bytes that may be used in a block of the runtime's `malloc` family; 0 for null.
std::size_t UsableBlockSize(void* block);

}  // namespace zemsdk_vq_infra::platform
