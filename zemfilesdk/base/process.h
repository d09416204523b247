#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The folder of the host program, ending in a separator; empty when it isn't known.
ZEMSDK_API KString KZemGetApplicationDirectory();

/// How many bytes the process could still allocate.
ZEMSDK_API uint64_t KGetProcessVirtualMemoryAvailSize();

}  // namespace zemsdk_vq_infra
