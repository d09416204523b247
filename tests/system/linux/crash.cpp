/*
 * Lets a signal end the process, at once or at a file size limit, and recognizes this signal in
 * the wait status.
 */
#include "tests/system/crash.h"

#include <csignal>
#include <cstdlib>

#include <sys/resource.h>
#include <sys/wait.h>

void KillThisProcess()
{
    std::raise(SIGKILL);
    std::abort();
}

void KillAtFileSize(size_t size)
{
    // The system sends the signal SIGXFSZ.
    const rlimit limit = {size, size};
    setrlimit(RLIMIT_FSIZE, &limit);
}

bool WasKilled(int exitStatus)
{
    return WIFSIGNALED(exitStatus) && (WTERMSIG(exitStatus) == SIGKILL || WTERMSIG(exitStatus) == SIGXFSZ);
}
