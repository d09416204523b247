#include "zemfilesdk/base/process.h"

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/platform/machine.h"

namespace zemsdk_vq_infra {

KString KZemGetApplicationDirectory()
{
    KString folder = ExtractDirectory(platform::GetProgramPath().c_str());
    return KAppendPathSeparator(folder);
}

uint64_t KGetProcessVirtualMemoryAvailSize()
{
    return platform::GetFreeMemory();
}

}  // namespace zemsdk_vq_infra
