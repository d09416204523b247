#include "zemfilesdk/attributes/constraint_position.h"

#include "zemfilesdk/core/change_hold.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintPosition);

KZemConstraintPosition::KZemConstraintPosition(KZemSdkManager& manager, const char* name)
    : KZemConstraint(manager, name)
{
}

KZemConstraintPosition::~KZemConstraintPosition() = default;

bool KZemConstraintPosition::ConstructProperties(bool forceSet)
{
    static const KZemPropertyTable table = {
        {KZemMember<&KZemConstraintPosition::Active>, "Active", DTBool, true},
        {KZemMember<&KZemConstraintPosition::Lock>, "Lock", DTBool, false},
        {KZemMember<&KZemConstraintPosition::ConstrainedObject>, "Constrained Object", DTReferenceObject},
        {KZemMember<&KZemConstraintPosition::Source>, "Source", DTReferenceObject},
        {KZemMember<&KZemConstraintPosition::AffectX>, "AffectX", DTBool, true},
        {KZemMember<&KZemConstraintPosition::AffectY>, "AffectY", DTBool, true},
        {KZemMember<&KZemConstraintPosition::AffectZ>, "AffectZ", DTBool, true},
        {KZemMember<&KZemConstraintPosition::Translation>,
         "Translation",
         DTDouble3,
         {0, 0, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintPosition::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
    };
    KZemConstraint::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemConstraintPosition::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemConstraintPosition>::Clone(*this, container, type)
                              : nullptr;
}

KZemConstraintPosition& KZemConstraintPosition::operator=(const KZemConstraintPosition& other)
{
    const KZemChangeHold changes;
    if (this == &other) return *this;
    using T = KZemConstraintPosition;
    KZemConstraint::operator=(other);
    CopyValues(*this, other, &T::Lock, &T::Active, &T::AffectX, &T::AffectY, &T::AffectZ, &T::Translation,
               &T::Weight);
    return *this;
}

KString KZemConstraintPosition::GetTypeName() const
{
    return "Position From Positions";
}

KZemConstraint::EConstraintType KZemConstraintPosition::GetConstraintType() const
{
    return ePosition;
}

void KZemConstraintPosition::SetConstrainedObject(KZemObject* object)
{
    if (object) ReplaceDestination(ConstrainedObject, object);
}

KZemObject* KZemConstraintPosition::GetConstrainedObject() const
{
    return ConstrainedObject.GetDstObject();
}

void KZemConstraintPosition::AddConstraintSource(KZemObject* source, double weight)
{
    AddWeightedSource(Source, source, weight);
}

int KZemConstraintPosition::GetConstraintSourceCount() const
{
    return Source.GetSrcObjectCount();
}

KZemObject* KZemConstraintPosition::GetConstraintSource(int index) const
{
    return Source.GetSrcObject(index);
}

bool KZemConstraintPosition::RemoveConstraintSource(KZemObject* source)
{
    if (!source) return false;
    FindProperty("Source").DisconnectSrcObject(source);
    return true;
}

void KZemConstraintPosition::SetOffset(KZemVector4 offset)
{
    SetVector(Translation, offset);
}

}  // namespace zemsdk_vq_infra
