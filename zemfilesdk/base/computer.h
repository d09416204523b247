#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Facts about the machine. `size` counts the bytes of the buffer, the final NUL included.

/// "?" and false when the name isn't known or doesn't fit.
ZEMSDK_API bool KLib_GetComputerName(char* buffer, int size);

/// The system's version: two numbers with a point between them, the second filled to two places ("6. 1").
/// Always true.
ZEMSDK_API bool KLib_GetOSVersion(char* buffer, int size);

ZEMSDK_API int KLib_GetProcessorCount();

}  // namespace zemsdk_vq_infra
