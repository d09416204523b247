#include "tests/system/crash.h"

#include <cstdlib>

#include <windows.h>

constexpr int kKilled = 99;  // An exit code that no test uses.

void KillThisProcess()
{
    TerminateProcess(GetCurrentProcess(), kKilled);
    std::abort();
}

bool WasKilled(int exitStatus)
{
    return exitStatus == kKilled;
}
