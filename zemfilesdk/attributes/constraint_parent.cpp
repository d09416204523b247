#include "zemfilesdk/attributes/constraint_parent.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintParent);

KZemConstraintParent::KZemConstraintParent(KZemSdkManager& manager, const char* name)
    : KZemConstraint(manager, name)
{
}

KZemConstraintParent::~KZemConstraintParent() = default;

bool KZemConstraintParent::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemConstraintParent::Active>, "Active", DTBool, true},
        {KZemMember<&KZemConstraintParent::Lock>, "Lock", DTBool, false},
        {KZemMember<&KZemConstraintParent::ConstrainedObject>, "Constrained object (Child)",
         DTReferenceObject},
        {KZemMember<&KZemConstraintParent::Source>, "Source (Parent)", DTReferenceObject},
        {KZemMember<&KZemConstraintParent::AffectTranslationX>, "AffectTranslationX", DTBool, true},
        {KZemMember<&KZemConstraintParent::AffectTranslationY>, "AffectTranslationY", DTBool, true},
        {KZemMember<&KZemConstraintParent::AffectTranslationZ>, "AffectTranslationZ", DTBool, true},
        {KZemMember<&KZemConstraintParent::AffectRotationX>, "AffectRotationX", DTBool, true},
        {KZemMember<&KZemConstraintParent::AffectRotationY>, "AffectRotationY", DTBool, true},
        {KZemMember<&KZemConstraintParent::AffectRotationZ>, "AffectRotationZ", DTBool, true},
        {KZemMember<&KZemConstraintParent::AffectScalingX>, "AffectScalingX", DTBool, false},
        {KZemMember<&KZemConstraintParent::AffectScalingY>, "AffectScalingY", DTBool, false},
        {KZemMember<&KZemConstraintParent::AffectScalingZ>, "AffectScalingZ", DTBool, false},
        {KZemMember<&KZemConstraintParent::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
    };
    KZemConstraint::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemConstraintParent::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemConstraintParent>::Clone(*this, container, type)
                              : nullptr;
}

KZemConstraintParent& KZemConstraintParent::operator=(const KZemConstraintParent& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    using T = KZemConstraintParent;
    KZemConstraint::operator=(other);
    CopyValues(*this, other, &T::Lock, &T::Active, &T::AffectTranslationX, &T::AffectTranslationY,
               &T::AffectTranslationZ, &T::AffectRotationX, &T::AffectRotationY, &T::AffectRotationZ,
               &T::AffectScalingX, &T::AffectScalingY, &T::AffectScalingZ, &T::Weight);
    return *this;
}

KString KZemConstraintParent::GetTypeName() const
{
    return "Parent-Child";
}

KZemConstraint::EConstraintType KZemConstraintParent::GetConstraintType() const
{
    return eParent;
}

void KZemConstraintParent::SetConstrainedObject(KZemObject* object)
{
    if (object) ReplaceDestination(ConstrainedObject, object);
}

KZemObject* KZemConstraintParent::GetConstrainedObject() const
{
    return ConstrainedObject.GetDstObject();
}

void KZemConstraintParent::AddConstraintSource(KZemObject* source, double weight)
{
    const KZemNotificationBatch changes;
    if (!source) return;
    AddWeightedSource(Source, source, weight);
    MakeSourceProperty(*source, kTranslationSuffix, DTTranslation);
    MakeSourceProperty(*source, kRotationSuffix, DTTranslation);  // Rotation offsets in files have this type.
    SetTranslationOffset(source, {0, 0, 0});
    SetRotationOffset(source, {0, 0, 0});
}

int KZemConstraintParent::GetConstraintSourceCount() const
{
    return Source.GetSrcObjectCount();
}

KZemObject* KZemConstraintParent::GetConstraintSource(int index) const
{
    return Source.GetSrcObject(index);
}

KZemVector4 KZemConstraintParent::GetTranslationOffset(const KZemObject* source) const
{
    return GetVector(FindSourceProperty(source, kTranslationSuffix), 1);
}

void KZemConstraintParent::SetTranslationOffset(KZemObject* source, KZemVector4 offset)
{
    KVectorProperty property = FindSourceProperty(source, kTranslationSuffix);
    if (property.IsValid()) SetVector(property, offset);
}

KZemVector4 KZemConstraintParent::GetRotationOffset(const KZemObject* source) const
{
    return GetVector(FindSourceProperty(source, kRotationSuffix), 1);
}

void KZemConstraintParent::SetRotationOffset(KZemObject* source, KZemVector4 offset)
{
    KVectorProperty property = FindSourceProperty(source, kRotationSuffix);
    if (property.IsValid()) SetVector(property, offset);
}

}  // namespace zemsdk_vq_infra
