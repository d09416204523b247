// Default implementations of the functions for changes of properties and for animation.

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/object_p.h"

namespace zemsdk_vq_infra {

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

// Animation. `KZemTakeNodeContainer`, the base class of animated objects, overrides these functions.

bool KZemObject::Evaluate(KZemProperty& property, const KZemEvaluationInfo* info)
{
    KZemObject* owner = property.GetZemObject();
    return owner && owner != this && owner->GetTakeNodeContainer() && owner->Evaluate(property, info);
}

void KZemObject::AddChannels(KZemTakeNode*) {}

void KZemObject::UpdateChannelFromProperties(KZemTakeNode*) {}

}  // namespace zemsdk_vq_infra
