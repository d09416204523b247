#include "zemfilesdk/base/process.h"

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/system_path_p.h"
#include "zemfilesdk/platform/machine.h"

namespace zemsdk_vq_infra {

KString KZemGetApplicationDirectory()
{
    const KString program = KFromSystemPath(platform::GetProgramPath());
    return program.Left(program.GetLen() - ExtractFileName(program).GetLen());
}

uint64_t KGetProcessVirtualMemoryAvailSize()
{
    return platform::GetFreeMemory();
}

}  // namespace zemsdk_vq_infra
