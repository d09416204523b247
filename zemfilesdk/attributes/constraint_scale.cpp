#include "zemfilesdk/attributes/constraint_scale.h"

#include "zemfilesdk/core/change_hold.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintScale);

KZemConstraintScale::KZemConstraintScale(KZemSdkManager& manager, const char* name)
    : KZemConstraint(manager, name)
{
}

KZemConstraintScale::~KZemConstraintScale() = default;

bool KZemConstraintScale::ConstructProperties(bool forceSet)
{
    static const KZemPropertyTable table = {
        {KZemMember<&KZemConstraintScale::Active>, "Active", DTBool, true},
        {KZemMember<&KZemConstraintScale::Lock>, "Lock", DTBool, false},
        {KZemMember<&KZemConstraintScale::ConstrainedObject>, "Constrained Object", DTReferenceObject},
        {KZemMember<&KZemConstraintScale::Source>, "Source", DTReferenceObject},
        {KZemMember<&KZemConstraintScale::AffectX>, "AffectX", DTBool, true},
        {KZemMember<&KZemConstraintScale::AffectY>, "AffectY", DTBool, true},
        {KZemMember<&KZemConstraintScale::AffectZ>, "AffectZ", DTBool, true},
        {KZemMember<&KZemConstraintScale::Scaling>,
         "Scaling",
         DTDouble3,
         {0, 0, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintScale::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
    };
    KZemConstraint::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemConstraintScale::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemConstraintScale>::Clone(*this, container, type)
                              : nullptr;
}

KZemConstraintScale& KZemConstraintScale::operator=(const KZemConstraintScale& other)
{
    const KZemChangeHold changes;
    if (this == &other) return *this;
    using T = KZemConstraintScale;
    KZemConstraint::operator=(other);
    CopyValues(*this, other, &T::Lock, &T::Active, &T::AffectX, &T::AffectY, &T::AffectZ, &T::Scaling,
               &T::Weight);
    return *this;
}

KString KZemConstraintScale::GetTypeName() const
{
    return "Scale From Scales";
}

KZemConstraint::EConstraintType KZemConstraintScale::GetConstraintType() const
{
    return eScale;
}

void KZemConstraintScale::SetConstrainedObject(KZemObject* object)
{
    if (object) ReplaceDestination(ConstrainedObject, object);
}

KZemObject* KZemConstraintScale::GetConstrainedObject() const
{
    return ConstrainedObject.GetDstObject();
}

void KZemConstraintScale::AddConstraintSource(KZemObject* source, double weight)
{
    AddWeightedSource(Source, source, weight);
}

int KZemConstraintScale::GetConstraintSourceCount() const
{
    return Source.GetSrcObjectCount();
}

KZemObject* KZemConstraintScale::GetConstraintSource(int index) const
{
    return Source.GetSrcObject(index);
}

void KZemConstraintScale::SetOffset(KZemVector4 offset)
{
    SetVector(Scaling, offset);
}

}  // namespace zemsdk_vq_infra
