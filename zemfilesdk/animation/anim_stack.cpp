#include "zemfilesdk/animation/anim_stack.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemAnimStack);

KZemAnimStack::KZemAnimStack(KZemSdkManager& manager, const char* name) : KZemCollection(manager, name) {}

KZemAnimStack::~KZemAnimStack() = default;

bool KZemAnimStack::ConstructProperties(bool forceSet)
{
    KZemCollection::ConstructProperties(forceSet);
    const KString text;
    const KTime time;
    mDescription.FindOrCreate(mDescription, this, "Description", &text, forceSet);
    mLocalStart.FindOrCreate(mLocalStart, this, "LocalStart", &time, forceSet);
    mLocalStop.FindOrCreate(mLocalStop, this, "LocalStop", &time, forceSet);
    mReferenceStart.FindOrCreate(mReferenceStart, this, "ReferenceStart", &time, forceSet);
    mReferenceStop.FindOrCreate(mReferenceStop, this, "ReferenceStop", &time, forceSet);
    return true;
}

KZemAnimStack& KZemAnimStack::operator=(const KZemAnimStack& other)
{
    const KZemNotificationBatch changes;
    if (this != &other) {
        KZemCollection::operator=(other);
        CopyPropertiesFrom(other);
        mTakeThumbnail = other.mTakeThumbnail;
    }
    return *this;
}

KZemAnimStack* KZemAnimStack::GetAnimStack()
{
    return this;
}

KTimeSpan KZemAnimStack::GetLocalTimeSpan() const
{
    return KTimeSpan(mLocalStart.Get(), mLocalStop.Get());
}

void KZemAnimStack::SetLocalTimeSpan(const KTimeSpan& span)
{
    const KZemNotificationBatch changes;
    mLocalStart.Set(span.GetStart());
    mLocalStop.Set(span.GetStop());
}

KTimeSpan KZemAnimStack::GetReferenceTimeSpan() const
{
    return KTimeSpan(mReferenceStart.Get(), mReferenceStop.Get());
}

void KZemAnimStack::SetReferenceTimeSpan(const KTimeSpan& span)
{
    const KZemNotificationBatch changes;
    mReferenceStart.Set(span.GetStart());
    mReferenceStop.Set(span.GetStop());
}

}  // namespace zemsdk_vq_infra
