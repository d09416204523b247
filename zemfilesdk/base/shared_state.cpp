#include "zemfilesdk/base/shared_state_p.h"

#include <new>

#include "zemfilesdk/platform/threads.h"

namespace zemsdk_vq_infra {

std::recursive_mutex gSharedStateMutex;
std::shared_mutex gSymbolMutex;
std::recursive_mutex gOffloadedContentMutex;

namespace {

void Lock()
{
    gOffloadedContentMutex.lock();
    gSharedStateMutex.lock();
    gSymbolMutex.lock();
}

void Unlock()
{
    gSymbolMutex.unlock();
    gSharedStateMutex.unlock();
    gOffloadedContentMutex.unlock();
}

/// The forked thread has another id than the one that locked the mutexes, so it can't unlock them.
void Renew()
{
    new (&gSymbolMutex) std::shared_mutex;
    new (&gSharedStateMutex) std::recursive_mutex;
    new (&gOffloadedContentMutex) std::recursive_mutex;
}

/// A new process has only the thread that forked. A mutex that another thread held would stay locked forever.
[[maybe_unused]] const bool gIsForkHandled = platform::CallAroundFork(Lock, Unlock, Renew);

}  // namespace

}  // namespace zemsdk_vq_infra
