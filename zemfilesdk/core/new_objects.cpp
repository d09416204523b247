#include "zemfilesdk/core/new_objects.h"

#include <algorithm>
#include <exception>

#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/property/property_page.h"

namespace zemsdk_vq_infra {

KZemNewObjects::KZemNewObjects(KZemSdkManager& manager)
    : mManager(manager), mFirstId(KZemGetNextUniqueId()), mExceptionCount(std::uncaught_exceptions())
{
}

KZemNewObjects::~KZemNewObjects()
{
    if (std::uncaught_exceptions() == mExceptionCount) return;
    const KZemPropertyPage::KTeardown teardown;
    using Private = KZemSdkManagerPrivate;
    const KZemObjectList& objects = Private::Of(mManager).mLists[Private::eAllObjects];
    // The newest are the last, and any may take others along.
    for (int i = objects.GetCount() - 1; i >= 0; i = std::min(i, objects.GetCount()) - 1) {
        if (objects.Get(i)->GetUniqueID() < mFirstId) return;
        objects.Get(i)->Destroy();
    }
}

}  // namespace zemsdk_vq_infra
