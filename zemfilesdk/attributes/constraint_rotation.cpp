#include "zemfilesdk/attributes/constraint_rotation.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintRotation);

KZemConstraintRotation::KZemConstraintRotation(KZemSdkManager& manager, const char* name)
    : KZemConstraintChannel(manager, name, eRotation, "Rotation From Rotations", Rotation)
{
}

KZemConstraintRotation::~KZemConstraintRotation() = default;

bool KZemConstraintRotation::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemConstraintRotation::Rotation>,
         "Rotation",
         DTDouble3,
         {0, 0, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintRotation::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
    };
    KZemConstraintChannel::ConstructProperties(forceSet);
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
    KZemConstraintChannel::operator=(other);
    return *this;
}

}  // namespace zemsdk_vq_infra
