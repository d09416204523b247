#pragma once

#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Loads a dynamic library with all it needs, its symbols hidden from others. Null when that fails.
///
/// A name without a folder is looked for where the system's loader looks, then in the current folder. The
/// library's code stays in memory after `CloseLibrary`, since objects of its classes may live on.
ZEMSDK_API void* OpenLibrary(const std::string& name);

/// The address of what the library itself exports under that name, not of what it only uses. Null when it
/// has none.
ZEMSDK_API void* FindSymbol(void* library, const std::string& name);

ZEMSDK_API bool CloseLibrary(void* library);

}  // namespace zemsdk_vq_infra::platform
