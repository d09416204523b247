#pragma once

#include "zemfilesdk/base/change_counter_p.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/sdk_manager_p.h"

namespace zemsdk_vq_infra {

/// Returns the counter for changes of everything that nodes are evaluated from, such as transforms, parents
/// and takes. Nodes keep their evaluated matrices while the counter's version stays the same. All objects of
/// an SDK manager have the same counter.
inline KChangeCounter& KZemGetNodeChanges(const KZemObject& object)
{
    return *KZemSdkManagerPrivate::Of(*KZemObjectPrivate::Of(object).mManager).mNodeChanges;
}

/// Call this when one object begins to depend on the other. If they belong to different managers, both
/// managers use the common counter afterwards.
inline void KZemJoinNodeChanges(const KZemObject& a, const KZemObject& b)
{
    KZemSdkManager* const managers[] = {KZemObjectPrivate::Of(a).mManager, KZemObjectPrivate::Of(b).mManager};
    if (managers[0] == managers[1]) return;
    for (KZemSdkManager* manager : managers)
        KZemSdkManagerPrivate::Of(*manager).mNodeChanges = &KChangeCounter::GetCommon();
}

}  // namespace zemsdk_vq_infra
