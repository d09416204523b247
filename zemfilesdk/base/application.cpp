#include "zemfilesdk/base/application.h"

#include <cstdint>

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

namespace {

struct Application {
    KString configDirectory;
    KString homeDirectory;
    KString masterDirectory;
    KString projectFilePath;
    int64_t lockCount = 0;
    bool isQuitting = false;
    bool isNew = false;
    bool isMerging = false;
};

/// Static initializers of the host can already call this, so the values are created on first use. Static
/// destructors of the host can still call it, for example to save settings, so the values are never
/// destroyed.
Application& GetApplication()
{
    static Application& application = *new Application;
    return application;
}

}  // namespace

const char* KLib_GetConfigDirectory()
{
    return GetApplication().configDirectory;
}

void KLib_SetConfigDirectory(const char* directory)
{
    GetApplication().configDirectory = directory;
}

const char* KLib_GetHomeDirectory()
{
    return GetApplication().homeDirectory;
}

void KLib_SetHomeDirectory(const char* directory)
{
    GetApplication().homeDirectory = directory;
}

const char* KLib_GetMasterDirectory()
{
    return GetApplication().masterDirectory;
}

void KLib_SetMasterDirectory(const char* directory)
{
    GetApplication().masterDirectory = directory;
}

const char* KLib_GetProjectFilePath()
{
    return GetApplication().projectFilePath;
}

void KLib_SetProjectFilePath(const char* path)
{
    GetApplication().projectFilePath = KCleanPath(path);
}

bool KLib_GetApplicationQuit()
{
    return GetApplication().isQuitting;
}

void KLib_SetApplicationQuit(bool quit)
{
    GetApplication().isQuitting = quit;
}

bool KLib_GetApplicationNew()
{
    return GetApplication().isNew;
}

void KLib_SetApplicationNew(bool isNew)
{
    GetApplication().isNew = isNew;
}

bool KLib_GetApplicationMerge()
{
    return GetApplication().isMerging;
}

void KLib_SetApplicationMerge(bool merge)
{
    GetApplication().isMerging = merge;
}

bool KLib_GetApplicationClearModel()
{
    return KLib_GetApplicationNew() || KLib_GetApplicationQuit();
}

bool KLib_GetApplicationLock()
{
    return GetApplication().lockCount > 0;
}

void KLib_SetApplicationLock(bool)
{
    GetApplication().lockCount = 0;
}

}  // namespace zemsdk_vq_infra
