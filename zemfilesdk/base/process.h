#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Returns the folder of the host program, with a separator at its end. Returns an empty string if the folder
/// is unknown.
ZEMSDK_API KString KZemGetApplicationDirectory();

/// Returns the number of bytes that the process can still allocate.
ZEMSDK_API uint64_t KGetProcessVirtualMemoryAvailSize();

}  // namespace zemsdk_vq_infra
