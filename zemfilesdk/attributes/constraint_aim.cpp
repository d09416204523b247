#include "zemfilesdk/attributes/constraint_aim.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintAim);

KZemConstraintAim::KZemConstraintAim(KZemSdkManager& manager, const char* name)
    : KZemConstraint(manager, name)
{
}

KZemConstraintAim::~KZemConstraintAim() = default;

bool KZemConstraintAim::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemConstraintAim::ConstrainedObject>, "Constrained Object", DTReferenceObject},
        {KZemMember<&KZemConstraintAim::AimAtObject>, "Aim At Object", DTReferenceObject},
        {KZemMember<&KZemConstraintAim::WorldUpObject>, "World Up Object", DTReferenceObject},
        {KZemMember<&KZemConstraintAim::WorldUpType>, "WorldUpType", DTEnum},
        {KZemMember<&KZemConstraintAim::Active>, "Active", DTBool, true},
        {KZemMember<&KZemConstraintAim::Lock>, "Lock", DTBool, false},
        {KZemMember<&KZemConstraintAim::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintAim::RotationOffset>,
         "RotationOffset",
         DTDouble3,
         {0, 0, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintAim::WorldUpVector>,
         "WorldUpVector",
         DTDouble3,
         {0, 1, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintAim::UpVector>,
         "UpVector",
         DTDouble3,
         {0, 1, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintAim::AimVector>,
         "AimVector",
         DTDouble3,
         {1, 0, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintAim::AffectX>, "AffectX", DTBool, true},
        {KZemMember<&KZemConstraintAim::AffectY>, "AffectY", DTBool, true},
        {KZemMember<&KZemConstraintAim::AffectZ>, "AffectZ", DTBool, true},
    };
    KZemConstraint::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemConstraintAim::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemConstraintAim>::Clone(*this, container, type) : nullptr;
}

KZemConstraintAim& KZemConstraintAim::operator=(const KZemConstraintAim& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    using T = KZemConstraintAim;
    KZemConstraint::operator=(other);
    CopyValues(*this, other, &T::Lock, &T::Active, &T::Weight, &T::RotationOffset, &T::WorldUpType,
               &T::WorldUpVector, &T::UpVector, &T::AimVector, &T::AffectX, &T::AffectY, &T::AffectZ);
    return *this;
}

KString KZemConstraintAim::GetTypeName() const
{
    return "Aim";
}

KZemConstraint::EConstraintType KZemConstraintAim::GetConstraintType() const
{
    return eAim;
}

void KZemConstraintAim::SetConstrainedObject(KZemObject* object)
{
    if (object) ReplaceDestination(ConstrainedObject, object);
}

KZemObject* KZemConstraintAim::GetConstrainedObject() const
{
    return ConstrainedObject.GetDstObject();
}

void KZemConstraintAim::AddConstraintSource(KZemObject* source, double weight)
{
    AddWeightedSource(AimAtObject, source, weight);
}

int KZemConstraintAim::GetConstraintSourceCount() const
{
    return AimAtObject.GetSrcObjectCount();
}

KZemObject* KZemConstraintAim::GetConstraintSource(int index) const
{
    return AimAtObject.GetSrcObject(index);
}

void KZemConstraintAim::SetWorldUpObject(KZemObject* object)
{
    if (object) ReplaceSource(WorldUpObject, object);
}

KZemObject* KZemConstraintAim::GetWorldUpObject() const
{
    return WorldUpObject.GetSrcObject();
}

void KZemConstraintAim::SetOffset(KZemVector4 offset)
{
    SetVector(RotationOffset, offset);
}

}  // namespace zemsdk_vq_infra
