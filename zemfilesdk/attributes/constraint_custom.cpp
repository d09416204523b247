#include "zemfilesdk/attributes/constraint_custom.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT_AS(KZemConstraintCustom, "KzemConstraintCustom");

KZemConstraintCustom::KZemConstraintCustom(KZemSdkManager& manager, const char* name)
    : KZemConstraint(manager, name)
{
}

KZemConstraintCustom::~KZemConstraintCustom() = default;

KZemObject* KZemConstraintCustom::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemConstraintCustom>::Clone(*this, container, type)
                              : nullptr;
}

KString KZemConstraintCustom::GetTypeName() const
{
    return "Custom";
}

KZemConstraint::EConstraintType KZemConstraintCustom::GetConstraintType() const
{
    return eCustom;
}

}  // namespace zemsdk_vq_infra
