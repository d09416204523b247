#include "zemfilesdk/zemioplugins/wxs/wxsftk/toolkit_state_p.h"

namespace zemsdk_vq_infra::wxsftk {

thread_local KToolkitState* KToolkitUse::tState = nullptr;

KToolkitState::~KToolkitState()
{
    const KToolkitUse use(*this);
    ReleaseHierarchywxs();
    ReleaseFileListwxs();
}

KToolkitState& KToolkitState::Get()
{
    static auto& ofProcess = *new KToolkitState;
    return KToolkitUse::tState ? *KToolkitUse::tState : ofProcess;
}

}  // namespace zemsdk_vq_infra::wxsftk
