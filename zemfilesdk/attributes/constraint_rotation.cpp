#include "zemfilesdk/attributes/constraint_rotation.h"

#include "zemfilesdk/core/change_hold.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintRotation);

KZemConstraintRotation::KZemConstraintRotation(KZemSdkManager& manager, const char* name)
    : KZemConstraint(manager, name)
{
}

KZemConstraintRotation::~KZemConstraintRotation() = default;

bool KZemConstraintRotation::ConstructProperties(bool forceSet)
{
    static const KZemPropertyTable table = {
        {KZemMember<&KZemConstraintRotation::Active>, "Active", DTBool, true},
        {KZemMember<&KZemConstraintRotation::Lock>, "Lock", DTBool, false},
        {KZemMember<&KZemConstraintRotation::ConstrainedObject>, "Constrained Object", DTReferenceObject},
        {KZemMember<&KZemConstraintRotation::Source>, "Source", DTReferenceObject},
        {KZemMember<&KZemConstraintRotation::AffectX>, "AffectX", DTBool, true},
        {KZemMember<&KZemConstraintRotation::AffectY>, "AffectY", DTBool, true},
        {KZemMember<&KZemConstraintRotation::AffectZ>, "AffectZ", DTBool, true},
        {KZemMember<&KZemConstraintRotation::Rotation>,
         "Rotation",
         DTDouble3,
         {0, 0, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintRotation::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
    };
    KZemConstraint::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemConstraintRotation::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemConstraintRotation>::Clone(*this, container, type)
                              : nullptr;
}

KZemConstraintRotation& KZemConstraintRotation::operator=(const KZemConstraintRotation& other)
{
    const KZemChangeHold changes;
    if (this == &other) return *this;
    using T = KZemConstraintRotation;
    KZemConstraint::operator=(other);
    CopyValues(*this, other, &T::Lock, &T::Active, &T::AffectX, &T::AffectY, &T::AffectZ, &T::Weight,
               &T::Rotation);
    return *this;
}

KString KZemConstraintRotation::GetTypeName() const
{
    return "Rotation From Rotations";
}

KZemConstraint::EConstraintType KZemConstraintRotation::GetConstraintType() const
{
    return eRotation;
}

void KZemConstraintRotation::SetConstrainedObject(KZemObject* object)
{
    if (object) ReplaceDestination(ConstrainedObject, object);
}

KZemObject* KZemConstraintRotation::GetConstrainedObject() const
{
    return ConstrainedObject.GetDstObject();
}

void KZemConstraintRotation::AddConstraintSource(KZemObject* source, double weight)
{
    AddWeightedSource(Source, source, weight);
}

int KZemConstraintRotation::GetConstraintSourceCount() const
{
    return Source.GetSrcObjectCount();
}

KZemObject* KZemConstraintRotation::GetConstraintSource(int index) const
{
    return Source.GetSrcObject(index);
}

void KZemConstraintRotation::SetOffset(KZemVector4 offset)
{
    SetVector(Rotation, offset);
}

}  // namespace zemsdk_vq_infra
