#include "zemfilesdk/base/shared_state_p.h"

#include <new>

#include "zemfilesdk/platform/threads.h"

namespace zemsdk_vq_infra {

std::recursive_mutex gSharedStateMutex;
std::shared_mutex gSymbolMutex;

namespace {

void Lock()
{
    gSharedStateMutex.lock();
    gSymbolMutex.lock();
}

void Unlock()
{
    gSymbolMutex.unlock();
    gSharedStateMutex.unlock();
}

/// Replaces the mutexes in the new process after a fork. The thread of the new process can't unlock them,
/// because its id differs from that of the thread that locked them before the fork.
void Renew()
{
    new (&gSymbolMutex) std::shared_mutex;
    new (&gSharedStateMutex) std::recursive_mutex;
}

/// Locks the mutexes while the process forks. Otherwise, another thread could hold a mutex at that moment.
/// The new process doesn't contain that thread, so the mutex would stay locked there forever.
[[maybe_unused]] const bool gIsForkHandled = platform::CallAroundFork(Lock, Unlock, Renew);

}  // namespace

}  // namespace zemsdk_vq_infra
