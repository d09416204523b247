#include <sys/syscall.h>
#include <unistd.h>

#include "tests/system/disk_limit.h"

static int sCount = 0;

/// Replaces the function of the system.
extern "C" __attribute__((visibility("default"))) int fsync(int file)
{
    ++sCount;
    return int(syscall(SYS_fsync, file));
}

int CountDiskWaits()
{
    return sCount;
}
