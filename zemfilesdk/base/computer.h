#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Information about the computer. `size` is the size of the buffer in bytes, including the terminating zero.

/// Writes the name of the computer to `buffer`. If the name is unknown or doesn't fit, writes "?" and returns
/// false.
ZEMSDK_API bool KLib_GetComputerName(char* buffer, int size);

/// Writes the version of the operating system: two numbers with a dot between them. The second number has a
/// space in front if it has only one digit, as in "6. 1". Always returns true.
ZEMSDK_API bool KLib_GetOSVersion(char* buffer, int size);

ZEMSDK_API int KLib_GetProcessorCount();

}  // namespace zemsdk_vq_infra
