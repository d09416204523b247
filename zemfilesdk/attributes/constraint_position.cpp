#include "zemfilesdk/attributes/constraint_position.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintPosition);

KZemConstraintPosition::KZemConstraintPosition(KZemSdkManager& manager, const char* name)
    : KZemConstraintChannel(manager, name, ePosition, "Position From Positions", Translation)
{
}

KZemConstraintPosition::~KZemConstraintPosition() = default;

bool KZemConstraintPosition::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemConstraintPosition::Translation>,
         "Translation",
         DTDouble3,
         {0, 0, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintPosition::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
    };
    KZemConstraintChannel::ConstructProperties(forceSet);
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
    KZemConstraintChannel::operator=(other);
    return *this;
}

bool KZemConstraintPosition::RemoveConstraintSource(KZemObject* source)
{
    if (!source) return false;
    FindProperty("Source").DisconnectSrcObject(source);
    return true;
}

}  // namespace zemsdk_vq_infra
