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

/// The forked thread has another id than the one that locked the mutexes, so it can't unlock them.
void Renew()
{
    new (&gSymbolMutex) std::shared_mutex;
    new (&gSharedStateMutex) std::recursive_mutex;
}

/// A new process has only the thread that forked. A mutex that another thread held would stay locked forever.
[[maybe_unused]] const bool gIsForkHandled = platform::CallAroundFork(Lock, Unlock, Renew);

}  // namespace

}  // namespace zemsdk_vq_infra
