#pragma once

#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Loads a dynamic library and the libraries that it needs. Returns null on failure. Libraries that are
/// loaded later can't use the symbols of this library.
///
/// A name without a folder is searched for in the system's library folders, and then in the current folder.
/// The code stays in memory after `CloseLibrary`, since objects of the library's classes can still exist.
///
/// On Windows, the system's library folders are the program's folder, the system folder, the folders that the
/// program has added with `AddDllDirectory`, and those in PATH. If the library needs other libraries, they
/// are searched for in the same folders. If `name` contains a folder, they can also be in that folder.
ZEMSDK_API void* OpenLibrary(const std::string& name);

/// Returns the address of a function or variable that the library exports. Returns null if the library
/// doesn't export the symbol itself, even if a library that it needs does.
ZEMSDK_API void* FindSymbol(void* library, const std::string& name);

ZEMSDK_API bool CloseLibrary(void* library);

}  // namespace zemsdk_vq_infra::platform
