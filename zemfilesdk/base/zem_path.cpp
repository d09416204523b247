#include "zemfilesdk/base/zem_path.h"

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/thread_value_p.h"

namespace zemsdk_vq_infra {

KString KZemChangeFileExtension(const char* path, const char* extension)
{
    return ChangeFileExtension(path, extension);
}

KString KZemCleanPath(const char* path)
{
    return KCleanPath(path);
}

bool KZemEnsureDirectoryExistance(const char* path)
{
    return KEnsureDirectoryExistance(path);
}

KString KZemExtractDirectory(const char* path)
{
    return ExtractDirectory(path);
}

KString KZemExtractFileExtension(const char* path)
{
    return ExtractFileExtension(path);
}

KString KZemExtractFileName(const char* path, bool withExtension)
{
    return ExtractFileName(path, withExtension);
}

bool KZemFileExist(const char* path)
{
    return FileExist(path);
}

KString KZemFullPath(const char* path)
{
    return KFullPath(path);
}

KString KZemGetCurrentDirectory()
{
    return KGetCurrentDirectory();
}

KString KZemGetRelativeFilePath(const char* reference, const char* file)
{
    return GetRelativeFilePath(reference, file);
}

bool KZemIsRelativePath(const char* path)
{
    return GetIsRelativePath(path);
}

KString KZemMakeFullPath(const char* directory, const char* name)
{
    return MakeFullPath(directory, name);
}

const char* KZemGetRelativeFilePathFunc(const char* reference, const char* file)
{
    auto& result = KThreadValue<KString, struct KRelativePath>();
    result = GetRelativeFilePath(reference, file);
    return result.Buffer();
}

}  // namespace zemsdk_vq_infra
