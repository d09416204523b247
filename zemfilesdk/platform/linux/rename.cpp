#include "zemfilesdk/platform/linux/rename_p.h"

#include <sys/syscall.h>
#include <unistd.h>

// musl, the C library of Alpine Linux, lacks this function before version 1.2.6. The address of the function
// is then null, because the declaration is weak.
extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags)
    __attribute__((weak));

namespace zemsdk_vq_infra::platform {

bool RenameAt(int fromFolder, const char* from, int toFolder, const char* to, IfNameExists ifExists)
{
    const auto flags = static_cast<unsigned>(ifExists);
    if (renameat2 != nullptr) return renameat2(fromFolder, from, toFolder, to, flags) == 0;
    return syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags) == 0;
}

}  // namespace zemsdk_vq_infra::platform
