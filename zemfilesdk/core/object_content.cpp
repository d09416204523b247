// Loads and unloads the content of objects.

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/peripheral.h"

namespace zemsdk_vq_infra {

namespace {

enum EContentResult {
    eContentFailed = 0,
    eContentChanged = 1,
    eContentUnchanged = 2,
};

/// Loads the content of an object. If this fails, clears what has been read so far.
class KLoading {
public:
    KLoading(KZemObject& object, bool& flag) : mObject(object), mFlag(flag) { mFlag = true; }
    KLoading(const KLoading&) = delete;
    KLoading& operator=(const KLoading&) = delete;
    ~KLoading()
    {
        if (!mIsDone) mObject.ContentClear();
        mFlag = false;
    }

    bool Run(KZemPeripheral& peripheral)
    {
        const KZemHostCall call;
        return mIsDone = peripheral.ReloadContent(&mObject);
    }

private:
    KZemObject& mObject;
    bool& mFlag;
    bool mIsDone = false;
};

}  // namespace

int KZemObject::ContentLoad()
{
    // While the peripheral loads the content, it can call functions of the object that need the content.
    // These calls must not load it again.
    if (mPrivate->mIsContentLoading) return eContentUnchanged;
    KZemPeripheral* peripheral = mPrivate->mDestroying ? nullptr : GetPeripheral();
    if (!peripheral) return eContentFailed;
    const bool wasLoaded = ContentIsLoaded();
    if (!wasLoaded && !KLoading(*this, mPrivate->mIsContentLoading).Run(*peripheral)) return eContentFailed;
    SetObjectFlags(eObjectContentLoaded, true);
    ContentIncrementLockCount();
    return wasLoaded ? eContentUnchanged : eContentChanged;
}

int KZemObject::ContentUnload()
{
    KZemPeripheral* peripheral = GetPeripheral();
    if (!peripheral) return eContentFailed;
    if (!ContentIsLoaded()) return eContentUnchanged;
    ContentDecrementLockCount();
    // If the content is still locked, other callers of `ContentLoad` need it.
    if (ContentIsLocked() || !peripheral->OffloadContent(this)) return eContentFailed;
    ContentClear();
    SetObjectFlags(eObjectContentLoaded, false);
    return eContentChanged;
}

bool KZemObject::ContentIsLoaded() const
{
    return (mPrivate->mObjectFlags & eObjectContentLoaded) != 0;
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
