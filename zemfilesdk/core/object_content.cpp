// The content of an object that can leave memory.

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/peripheral.h"

namespace zemsdk_vq_infra {

namespace {

enum EContentResult {
    eContentFailed = 0,
    eContentMoved = 1,
    eContentWasThere = 2,
};

}  // namespace

int KZemObject::ContentLoad()
{
    KZemPeripheral* peripheral = GetPeripheral();
    if (!peripheral) return eContentFailed;
    const bool wasLoaded = ContentIsLoaded();
    if (!wasLoaded && !peripheral->ReloadContent(this)) return eContentFailed;
    SetObjectFlags(eObjectContentLoaded, true);
    ContentIncrementLockCount();
    return wasLoaded ? eContentWasThere : eContentMoved;
}

int KZemObject::ContentUnload()
{
    KZemPeripheral* peripheral = GetPeripheral();
    if (!peripheral) return eContentFailed;
    if (!ContentIsLoaded()) return eContentWasThere;
    ContentDecrementLockCount();
    // Whoever else loaded the content still holds it.
    if (ContentIsLocked() || !peripheral->OffloadContent(this)) return eContentFailed;
    ContentClear();
    SetObjectFlags(eObjectContentLoaded, false);
    return eContentMoved;
}

bool KZemObject::ContentIsLoaded() const
{
    return GetObjectFlags(eObjectContentLoaded);
}

bool KZemObject::ContentIsLocked() const
{
    return mPrivate->mContentLockCount > 0;
}

void KZemObject::ContentIncrementLockCount()
{
    ++mPrivate->mContentLockCount;
}

void KZemObject::ContentDecrementLockCount()
{
    if (ContentIsLocked()) --mPrivate->mContentLockCount;
}

}  // namespace zemsdk_vq_infra
