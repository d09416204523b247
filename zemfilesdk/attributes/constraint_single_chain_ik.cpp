#include "zemfilesdk/attributes/constraint_single_chain_ik.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemConstraintSingleChainIK);

static constexpr const char* kPoleVectorObject = "Pole Vector Object";

KZemConstraintSingleChainIK::KZemConstraintSingleChainIK(KZemSdkManager& manager, const char* name)
    : KZemConstraint(manager, name)
{
}

KZemConstraintSingleChainIK::~KZemConstraintSingleChainIK() = default;

bool KZemConstraintSingleChainIK::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemConstraintSingleChainIK::Active>, "Active", DTBool, true},
        {KZemMember<&KZemConstraintSingleChainIK::Lock>, "Lock", DTBool, false},
        {KZemMember<&KZemConstraintSingleChainIK::FirstJoint>, "First Joint", DTReferenceObject},
        {KZemMember<&KZemConstraintSingleChainIK::EndJoint>, "End Joint", DTReferenceObject},
        {KZemMember<&KZemConstraintSingleChainIK::Effector>, "Effector", DTReferenceObject},
        {KZemMember<&KZemConstraintSingleChainIK::PoleVectorObject>, kPoleVectorObject, DTReferenceObject},
        {KZemMember<&KZemConstraintSingleChainIK::SolverType>, "SolverType", DTEnum},
        {KZemMember<&KZemConstraintSingleChainIK::PoleVectorType>, "PoleVectorType", DTEnum},
        {KZemMember<&KZemConstraintSingleChainIK::EvaluateTSAnim>, "EvaluateTSAnim", DTEnum},
        {KZemMember<&KZemConstraintSingleChainIK::PoleVector>,
         "PoleVector",
         DTDouble3,
         {0, 1, 0},
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintSingleChainIK::Twist>, "Twist", DTDouble, 0.0,
         KZemPropertyTable::kAnimated},
        {KZemMember<&KZemConstraintSingleChainIK::Weight>, "Weight", DTWeight, kFullWeight,
         KZemPropertyTable::kAnimated},
    };
    KZemConstraint::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemConstraintSingleChainIK::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemConstraintSingleChainIK>::Clone(*this, container, type)
                              : nullptr;
}

KZemConstraintSingleChainIK& KZemConstraintSingleChainIK::operator=(const KZemConstraintSingleChainIK& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    using T = KZemConstraintSingleChainIK;
    KZemConstraint::operator=(other);
    CopyValues(*this, other, &T::Lock, &T::Active, &T::PoleVectorType, &T::SolverType, &T::EvaluateTSAnim,
               &T::Weight, &T::PoleVector, &T::Twist);
    return *this;
}

KString KZemConstraintSingleChainIK::GetTypeName() const
{
    return "Single Chain IK";
}

KZemConstraint::EConstraintType KZemConstraintSingleChainIK::GetConstraintType() const
{
    return eSingleChainIK;
}

void KZemConstraintSingleChainIK::SetFirstJointObject(KZemObject* object)
{
    ReplaceDestination(FirstJoint, object);
}

KZemObject* KZemConstraintSingleChainIK::GetFirstJointObject() const
{
    return FirstJoint.GetDstObject();
}

void KZemConstraintSingleChainIK::SetEndJointObject(KZemObject* object)
{
    ReplaceDestination(EndJoint, object);
}

KZemObject* KZemConstraintSingleChainIK::GetEndJointObject() const
{
    return EndJoint.GetDstObject();
}

void KZemConstraintSingleChainIK::SetEffectorObject(KZemObject* object)
{
    ReplaceSource(Effector, object);
}

KZemObject* KZemConstraintSingleChainIK::GetEffectorObject() const
{
    return Effector.GetSrcObject();
}

void KZemConstraintSingleChainIK::AddPoleVectorObject(KZemObject* object, double weight)
{
    KZemProperty objects = FindProperty(kPoleVectorObject);
    AddWeightedSource(objects, object, weight);
}

int KZemConstraintSingleChainIK::GetConstraintPoleVectorCount() const
{
    return FindProperty(kPoleVectorObject).GetSrcObjectCount();
}

KZemObject* KZemConstraintSingleChainIK::GetPoleVectorObject(int index) const
{
    return FindProperty(kPoleVectorObject).GetSrcObject(index);
}

}  // namespace zemsdk_vq_infra
