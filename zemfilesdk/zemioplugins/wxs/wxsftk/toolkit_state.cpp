#include "zemfilesdk/zemioplugins/wxs/wxsftk/toolkit_state_p.h"

#include <algorithm>
#include <utility>

#include "zemfilesdk/base/shared_state_p.h"

#undef ftkerrwxs

namespace zemsdk_vq_infra {

bool ftkerrwxs = false;

namespace wxsftk {

// The first call of `OfProcess` allocates memory, so make this call when the library is loaded. Otherwise,
// the first call could be in `~KToolkitUse`, which can't handle a failed allocation.
std::atomic<KToolkitState*> KToolkitState::gSingleState{&OfProcess()};
thread_local KToolkitState* KToolkitUse::tState = nullptr;
int KToolkitUse::gCount = 0;

static std::vector<KToolkitState*>& GetStates()
{
    static auto& states = *new std::vector<KToolkitState*>;
    return states;
}

KToolkitState::KToolkitState()
{
    const KSharedStateLock lock(gSharedStateMutex);
    GetStates().push_back(this);
}

KToolkitState::~KToolkitState()
{
    const KToolkitUse use(*this);
    ReleaseHierarchywxs();
    ReleaseFileListwxs();
    const KSharedStateLock lock(gSharedStateMutex);
    std::vector<KToolkitState*>& states = GetStates();
    states.erase(std::find(states.begin(), states.end(), this));
}

KToolkitState& KToolkitState::GetOfThread()
{
    return KToolkitUse::tState ? *KToolkitUse::tState : OfProcess();
}

KToolkitState& KToolkitState::OfProcess()
{
    static KToolkitState& state = []() -> KToolkitState& {
        auto& created = *new KToolkitState;
        created.errorFlag = &ftkerrwxs;
        return created;
    }();
    return state;
}

const std::vector<KToolkitState*>& KToolkitState::GetAll()
{
    return GetStates();
}

KToolkitUse::KToolkitUse(KToolkitState& state) : mPrevious(std::exchange(tState, &state))
{
    const KSharedStateLock lock(gSharedStateMutex);
    ++gCount;
    KToolkitState::gSingleState = gCount == 1 ? &state : nullptr;
}

KToolkitUse::~KToolkitUse()
{
    tState = mPrevious;
    const KSharedStateLock lock(gSharedStateMutex);
    --gCount;
    // While other `KToolkitUse` objects exist, `gSingleState` is null, so that `Get` looks up the state of
    // each thread.
    KToolkitState::gSingleState = gCount == 0 ? &KToolkitState::OfProcess() : nullptr;
}

}  // namespace wxsftk

}  // namespace zemsdk_vq_infra
