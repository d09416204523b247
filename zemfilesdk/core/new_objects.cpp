#include "zemfilesdk/core/new_objects.h"

#include <exception>

#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/sdk_manager_p.h"

namespace zemsdk_vq_infra {

KZemNewObjects::KZemNewObjects(KZemSdkManager& manager)
    : mManager(manager), mFirstId(KZemGetNextUniqueId()), mExceptionCount(std::uncaught_exceptions())
{
}

KZemNewObjects::~KZemNewObjects()
{
    if (std::uncaught_exceptions() == mExceptionCount) return;
    KZemSdkManagerPrivate::Of(mManager).DestroyNewObjects(mFirstId);
}

}  // namespace zemsdk_vq_infra
