#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Loads a dynamic library, such as a plug-in. Null when that fails, and for a null or empty name.
ZEMSDK_API void* KLibraryOpen(const char* fileName);

/// The address of a symbol that the library exports, null when it has none of that name.
ZEMSDK_API void* KLibraryGetProc(void* library, const char* symbol);

/// Gives the library back. Its code stays in memory, so objects of its classes stay usable.
ZEMSDK_API bool KLibraryClose(void* library);

}  // namespace zemsdk_vq_infra
