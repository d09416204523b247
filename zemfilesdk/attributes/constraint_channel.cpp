#include "zemfilesdk/attributes/constraint_channel.h"

#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZemConstraintChannel::KZemConstraintChannel(KZemSdkManager& manager, const char* name, EConstraintType type,
                                             const char* typeName, KVectorProperty& offset)
    : KZemConstraint(manager, name), mType(type), mTypeName(typeName), mOffset(offset)
{
}

KZemConstraintChannel::~KZemConstraintChannel() = default;

bool KZemConstraintChannel::ConstructProperties(bool forceSet)
{
    using T = KZemConstraintChannel;
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&T::Active>, "Active", DTBool, true},
        {KZemMember<&T::Lock>, "Lock", DTBool, false},
        {KZemMember<&T::ConstrainedObject>, "Constrained Object", DTReferenceObject},
        {KZemMember<&T::Source>, "Source", DTReferenceObject},
        {KZemMember<&T::AffectX>, "AffectX", DTBool, true},
        {KZemMember<&T::AffectY>, "AffectY", DTBool, true},
        {KZemMember<&T::AffectZ>, "AffectZ", DTBool, true},
    };
    KZemConstraint::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemConstraintChannel& KZemConstraintChannel::operator=(const KZemConstraintChannel& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    using T = KZemConstraintChannel;
    KZemConstraint::operator=(other);
    CopyValues(*this, other, &T::Lock, &T::Active, &T::AffectX, &T::AffectY, &T::AffectZ, &T::Weight);
    mOffset.Set(other.mOffset.Get());
    return *this;
}

void KZemConstraintChannel::SetConstrainedObject(KZemObject* object)
{
    if (object) ReplaceDestination(ConstrainedObject, object);
}

KZemObject* KZemConstraintChannel::GetConstrainedObject() const
{
    return ConstrainedObject.GetDstObject();
}

void KZemConstraintChannel::AddConstraintSource(KZemObject* source, double weight)
{
    AddWeightedSource(Source, source, weight);
}

int KZemConstraintChannel::GetConstraintSourceCount() const
{
    return Source.GetSrcObjectCount();
}

KZemObject* KZemConstraintChannel::GetConstraintSource(int index) const
{
    return Source.GetSrcObject(index);
}

}  // namespace zemsdk_vq_infra
