#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Loads a dynamic library, such as a plug-in, and returns its handle. Returns null if the library can't be
/// loaded, or if `fileName` is null or empty.
ZEMSDK_API void* KLibraryOpen(const char* fileName);

/// Returns the address of the function or variable `symbol`, or null if the library doesn't export it.
/// Doesn't search the other libraries that this library needs.
ZEMSDK_API void* KLibraryGetProc(void* library, const char* symbol);

/// Closes the handle of a library. The code of the library stays in memory, so existing objects of its
/// classes remain usable.
ZEMSDK_API bool KLibraryClose(void* library);

}  // namespace zemsdk_vq_infra
