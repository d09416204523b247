#include "zemfilesdk/attributes/constraint_scale.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintScale);

KZemConstraintScale::KZemConstraintScale(KZemSdkManager& manager, const char* name)
    : KZemConstraintChannel(manager, name, eScale, "Scale From Scales", Scaling)
{
}

KZemConstraintScale::~KZemConstraintScale() = default;

bool KZemConstraintScale::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemConstraintScale::Scaling>,
         "Scaling",
         DTDouble3,
         {0, 0, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintScale::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
    };
    KZemConstraintChannel::ConstructProperties(forceSet);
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
    KZemConstraintChannel::operator=(other);
    return *this;
}

}  // namespace zemsdk_vq_infra
