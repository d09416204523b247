#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// What the host tells the library about itself, for the whole process. Don't change these values while other
// threads use the library.

/// Where settings files are kept; empty until the host says so, and they then go to the user's own
/// configuration folder. Texts stay valid until the next set.
ZEMSDK_API const char* KLib_GetConfigDirectory();
ZEMSDK_API void KLib_SetConfigDirectory(const char* directory);

ZEMSDK_API const char* KLib_GetHomeDirectory();
ZEMSDK_API void KLib_SetHomeDirectory(const char* directory);

ZEMSDK_API const char* KLib_GetMasterDirectory();
ZEMSDK_API void KLib_SetMasterDirectory(const char* directory);

/// Normalised when it is set.
ZEMSDK_API const char* KLib_GetProjectFilePath();
ZEMSDK_API void KLib_SetProjectFilePath(const char* path);

ZEMSDK_API bool KLib_GetApplicationQuit();
ZEMSDK_API void KLib_SetApplicationQuit(bool quit);

ZEMSDK_API bool KLib_GetApplicationNew();
ZEMSDK_API void KLib_SetApplicationNew(bool isNew);

ZEMSDK_API bool KLib_GetApplicationMerge();
ZEMSDK_API void KLib_SetApplicationMerge(bool merge);

/// Whether the model goes away: the host quits or makes a new one.
ZEMSDK_API bool KLib_GetApplicationClearModel();

ZEMSDK_API bool KLib_GetApplicationLock();

/// Releases the lock, whatever is passed. Nothing takes it.
ZEMSDK_API void KLib_SetApplicationLock(bool lock);

}  // namespace zemsdk_vq_infra
