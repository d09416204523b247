#pragma once

#include "zemfilesdk/base/change_counter_p.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/sdk_manager_p.h"

namespace zemsdk_vq_infra {

/// Returns the counter for changes that affect the evaluated matrices of nodes, such as changes of
/// transforms, parents and takes. Nodes cache these matrices until the counter changes. All objects of an SDK
/// manager share one counter.
inline KChangeCounter& KZemGetNodeChanges(const KZemObject& object)
{
    return *KZemSdkManagerPrivate::Of(*KZemObjectPrivate::Of(object).mManager).mNodeChanges;
}

/// If `a` and `b` belong to different SDK managers, makes both managers use a common counter. Call this when
/// one of the objects starts to depend on the other, so that nodes notice the changes in either manager.
inline void KZemJoinNodeChanges(const KZemObject& a, const KZemObject& b)
{
    KZemSdkManager* const managers[] = {KZemObjectPrivate::Of(a).mManager, KZemObjectPrivate::Of(b).mManager};
    if (managers[0] == managers[1]) return;
    for (KZemSdkManager* manager : managers)
        KZemSdkManagerPrivate::Of(*manager).mNodeChanges = &KChangeCounter::GetCommon();
}

}  // namespace zemsdk_vq_infra
