// What an object does when it is told of its properties: it counts, tells its listeners, and has nothing to
// animate.

#include "zemfilesdk/core/change_hold.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/object_watch.h"

namespace zemsdk_vq_infra {

bool KZemObject::PropertyNotify(eZemPropertyNotify type, KZemProperty* property)
{
    // A listener may destroy the object: it is told last, and the container only by one that is still there.
    KZemObject* container = KZemAsObject(GetTakeNodeContainer());
    const bool hasOther = container && container != this;
    if (type != eNotifySet) return !hasOther || container->PropertyNotify(type, property);
    IncUpdateId();
    if (!hasOther) {
        KZemChangeHold::Tell(*this, *property);
        return true;
    }
    const KZemObjectWatch watch(*this);
    const KZemObjectWatch containerWatch(*container);
    KZemChangeHold::Tell(*this, *property);
    return !watch.IsThere() || !containerWatch.IsThere() || container->PropertyNotify(type, property);
}

void KZemObject::PropertyAdded(KZemProperty*) {}

void KZemObject::PropertyRemoved(KZemProperty*) {}

int KZemObject::GetUpdateId(eZemUpdateIdType) const
{
    return mPrivate->mUpdateId;
}

int KZemObject::IncUpdateId(eZemUpdateIdType type)
{
    if (type == eUpdateIdObject) {
        mPrivate->mUpdateId = static_cast<int32_t>(static_cast<uint32_t>(mPrivate->mUpdateId) + 1);
    }
    return GetUpdateId(type);
}

// Only what is kept in takes has curves: its classes override these.

bool KZemObject::Evaluate(KZemProperty& property, const KZemEvaluationInfo* info)
{
    KZemObject* owner = property.GetZemObject();
    return owner && owner != this && owner->GetTakeNodeContainer() && owner->Evaluate(property, info);
}

void KZemObject::AddChannels(KZemTakeNode*) {}

void KZemObject::UpdateChannelFromProperties(KZemTakeNode*) {}

}  // namespace zemsdk_vq_infra
