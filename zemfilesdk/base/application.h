#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Values that the host sets for the whole process. Don't change them while other threads use the library. A
// returned string is valid until the host sets the value again.

/// Returns the folder in which `KConfigFile` stores settings files by default. An empty string means the
/// user's own configuration folder.
ZEMSDK_API const char* KLib_GetConfigDirectory();
ZEMSDK_API void KLib_SetConfigDirectory(const char* directory);

ZEMSDK_API const char* KLib_GetHomeDirectory();
ZEMSDK_API void KLib_SetHomeDirectory(const char* directory);

ZEMSDK_API const char* KLib_GetMasterDirectory();
ZEMSDK_API void KLib_SetMasterDirectory(const char* directory);

/// Returns the path of the host's project file, normalized by `KCleanPath`.
ZEMSDK_API const char* KLib_GetProjectFilePath();
ZEMSDK_API void KLib_SetProjectFilePath(const char* path);

ZEMSDK_API bool KLib_GetApplicationQuit();
ZEMSDK_API void KLib_SetApplicationQuit(bool quit);

ZEMSDK_API bool KLib_GetApplicationNew();
ZEMSDK_API void KLib_SetApplicationNew(bool isNew);

ZEMSDK_API bool KLib_GetApplicationMerge();
ZEMSDK_API void KLib_SetApplicationMerge(bool merge);

/// Whether the host is about to discard its current scene. This is the case if `KLib_GetApplicationNew`
/// or `KLib_GetApplicationQuit` returns true.
ZEMSDK_API bool KLib_GetApplicationClearModel();

ZEMSDK_API bool KLib_GetApplicationLock();

/// Has no effect: the application can't be locked, so `KLib_GetApplicationLock` always returns false.
ZEMSDK_API void KLib_SetApplicationLock(bool lock);

}  // namespace zemsdk_vq_infra
