#include <string>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/attributes/constraint_aim.h"
#include "zemfilesdk/attributes/constraint_custom.h"
#include "zemfilesdk/attributes/constraint_parent.h"
#include "zemfilesdk/attributes/constraint_position.h"
#include "zemfilesdk/attributes/constraint_rotation.h"
#include "zemfilesdk/attributes/constraint_scale.h"
#include "zemfilesdk/attributes/constraint_single_chain_ik.h"
#include "zemfilesdk/attributes/constraint_utils.h"
#include "zemfilesdk/core/clone_manager.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/take_node.h"

using namespace zemsdk_vq_infra;

namespace {

class Constraint : public ManagerFixture {
protected:
    KZemScene* scene = KZemScene::Create(manager, "scene");
    KZemNode* arm = KZemNode::Create(scene, "Arm");
    KZemNode* leg = KZemNode::Create(scene, "Leg");
    KZemNode* prop = KZemNode::Create(scene, "Prop");
};

template <class T>
class WeightedConstraint : public Constraint {
protected:
    T* constraint = T::Create(scene, "constraint");
};

using WeightedClasses = testing::Types<KZemConstraintPosition, KZemConstraintRotation, KZemConstraintScale,
                                       KZemConstraintAim, KZemConstraintParent>;
TYPED_TEST_SUITE(WeightedConstraint, WeightedClasses);

}  // namespace

TYPED_TEST(WeightedConstraint, ReturnsSourcesInOrderWithTheirLatestWeights)
{
    auto& constraint = *this->constraint;
    constraint.AddConstraintSource(this->arm, 30);
    constraint.AddConstraintSource(nullptr, 1);  // Ignored.
    constraint.AddConstraintSource(this->leg, -5);

    EXPECT_EQ(constraint.GetConstraintSourceCount(), 2);
    EXPECT_EQ(constraint.GetConstraintSource(0), this->arm);
    EXPECT_EQ(constraint.GetConstraintSource(1), this->leg);
    EXPECT_EQ(constraint.GetConstraintSource(2), nullptr);
    EXPECT_EQ(constraint.GetConstraintSource(-1), nullptr);
    constraint.AddConstraintSource(this->arm, 170);  // Replaces the weight of the arm.
    EXPECT_EQ(constraint.GetSourceWeight(this->arm), 170);
    EXPECT_EQ(constraint.GetSourceWeight(this->leg), -5);
    // Objects that have never been sources have the default weight.
    EXPECT_EQ(constraint.GetSourceWeight(this->prop), 100);
    EXPECT_EQ(constraint.GetSourceWeight(nullptr), 100);
    // Each constraint has its own properties for the weights.
    EXPECT_TRUE(constraint.FindProperty("Arm.Weight").GetFlag(ZemPropertyFlags::eFlagAnimatable));
    EXPECT_FALSE(TypeParam::Create(this->scene, "other")->FindProperty("Arm.Weight").IsValid());

    this->arm->Destroy();
    EXPECT_EQ(constraint.GetConstraintSourceCount(), 1);
    EXPECT_EQ(constraint.GetConstraintSource(0), this->leg);
}

TYPED_TEST(WeightedConstraint, HasOneConstrainedObjectAndSurvivesItsDestruction)
{
    auto& constraint = *this->constraint;
    constraint.SetConstrainedObject(this->arm);
    constraint.SetConstrainedObject(this->prop);
    constraint.SetConstrainedObject(nullptr);  // Ignored.
    EXPECT_EQ(constraint.GetConstrainedObject(), this->prop);
    this->prop->Destroy();
    ASSERT_EQ(this->template CountLiving<KZemConstraint>(), 1);
    EXPECT_EQ(constraint.GetConstrainedObject(), nullptr);
}

TYPED_TEST(WeightedConstraint, DeepCloneHasValuesButNoConnectedObjects)
{
    auto& constraint = *this->constraint;
    constraint.SetActive(false);
    constraint.SetLock(true);
    constraint.SetWeight(40);
    constraint.SetConstrainedObject(this->prop);
    constraint.AddConstraintSource(this->arm, 30);

    TypeParam* clone = constraint.TypedClone(this->scene, KZemObject::eDeepClone);
    constraint.Destroy();
    EXPECT_EQ(clone->GetScene(), this->scene);
    EXPECT_FALSE(clone->GetActive());
    EXPECT_TRUE(clone->GetLock());
    EXPECT_EQ(clone->Weight.Get(), 40);
    EXPECT_EQ(clone->GetConstrainedObject(), nullptr);
    EXPECT_EQ(clone->GetConstraintSourceCount(), 0);
    EXPECT_EQ(clone->GetSourceWeight(this->arm), 100);
}

TEST_F(Constraint, EachTypeIsFoundByItsNameAndKeptByDeepClones)
{
    // The names of the constraint types in files, in the order of `EConstraintType`, starting with 1.
    const char* const names[] = {"Position From Positions",
                                 "Rotation From Rotations",
                                 "Scale From Scales",
                                 "Parent-Child",
                                 "Single Chain IK",
                                 "Aim",
                                 nullptr,  // `eCharacter` has its own tests.
                                 "Custom"};
    int type = 0;
    for (const char* name : names) {
        ++type;
        if (!name) continue;
        auto* constraint = KZemCheckedCast<KZemConstraint>(
            manager->CreateClass(manager->FindZemFileClass("Constraint", name), "c"));
        ASSERT_TRUE(constraint) << name;
        EXPECT_STREQ(constraint->GetTypeName().Buffer(), name);
        EXPECT_EQ(constraint->GetConstraintType(), type);
        EXPECT_EQ(constraint->GetTypeFlags().GetCount(), 1);
        EXPECT_EQ(constraint->Clone(nullptr, KZemObject::eReferenceClone), nullptr);

        // There is no take 7, so this call records an error. The deep clone has the same error.
        EXPECT_FALSE(constraint->RemoveTakeNode(7));
        const KZemConstraint* clone = constraint->TypedClone(nullptr, KZemObject::eDeepClone);
        EXPECT_EQ(clone->GetConstraintType(), type);
        EXPECT_EQ(clone->GetLastErrorID(), KZemConstraint::eError);
    }
}

TEST_F(Constraint, OffsetIsStoredInPropertyAndCopiedToClones)
{
    // `SetOffset` sets a property with a different name in each class.
    const struct {
        KZemConstraint* constraint;
        const char* property;
    } cases[] = {
        {KZemConstraintPosition::Create(scene, ""), "Translation"},
        {KZemConstraintRotation::Create(scene, ""), "Rotation"},
        {KZemConstraintScale::Create(scene, ""), "Scaling"},
        {KZemConstraintAim::Create(scene, ""), "RotationOffset"},
    };
    using Vector = zemVectorTemplate3<double>;
    for (const auto& c : cases) {
        EXPECT_EQ(KZemGet<Vector>(c.constraint->FindProperty(c.property)), Vector(0, 0, 0));
        c.constraint->SetOffset({1, 2, 3, 9});
        const KZemObject* clone = c.constraint->Clone(nullptr, KZemObject::eDeepClone);
        EXPECT_EQ(KZemGet<Vector>(clone->FindProperty(c.property)), Vector(1, 2, 3)) << c.property;
    }
    // The fourth component isn't stored.
    EXPECT_EQ(static_cast<KZemConstraintScale*>(cases[2].constraint)->GetOffset(), KZemVector4(1, 2, 3, 0));
}

TEST_F(Constraint, CloneHasNoWeightsOfSourcesThatWereNotCloned)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    for (KZemNode* source : {arm, leg, prop}) position->AddConstraintSource(source, 40);
    position->RemoveConstraintSource(prop);
    // Clone the constraint together with the arm, but without the leg. `prop` is no longer a source.
    KZemCloneManager::CloneSet group;
    for (KZemObject* object : std::initializer_list<KZemObject*>{position, arm})
        group.Insert(object, {KZemCloneManager::eConnectToClones, 0, KZemObject::eDeepClone});
    ASSERT_TRUE(KZemCloneManager().Clone(group, scene));
    const KZemObject& copy = *group.Find(position)->GetValue().mClone;
    EXPECT_EQ(KZemGet<double>(copy.FindProperty("Arm.Weight")), 40);
    EXPECT_FALSE(copy.FindProperty("Leg.Weight").IsValid());
    EXPECT_FALSE(copy.FindProperty("Prop.Weight").IsValid());
}

TEST_F(Constraint, ReconnectedSourceHasItsPreviousWeightAndCurve)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    position->AddConstraintSource(arm, 40);
    const auto getWeight = [&] { return position->FindProperty("Arm.Weight"); };
    const auto countKeys = [&] { return getWeight().GetKFCurveNode(true)->FCurveGet()->KeyGetCount(); };
    getWeight().GetKFCurveNode(true)->FCurveGet()->KeyAdd(KTime(0));
    EXPECT_FALSE(position->RemoveConstraintSource(nullptr));
    EXPECT_TRUE(position->RemoveConstraintSource(leg));  // Not a source, but also no error.
    EXPECT_EQ(position->GetConstraintSourceCount(), 1);
    EXPECT_TRUE(position->RemoveConstraintSource(arm));
    EXPECT_EQ(position->GetConstraintSourceCount(), 0);
    EXPECT_EQ(position->GetSourceWeight(arm), 40);
    EXPECT_TRUE(position->GetSourceNames().empty());
    EXPECT_EQ(position->GetFormerSourceNames().size(), 1u);
    // The arm still has its weight when it is connected again with a different name.
    arm->SetName("Hand");
    position->Source.ConnectSrcObject(arm);
    EXPECT_EQ(position->GetSourceWeight(arm), 40);
    EXPECT_EQ(countKeys(), 1);
    EXPECT_TRUE(position->GetFormerSourceNames().empty());

    // The weight of the arm is still called "Arm.Weight". If a new source needs this name while the arm is
    // disconnected, the arm loses its weight.
    position->RemoveConstraintSource(arm);
    leg->SetName("Arm");
    position->Source.ConnectSrcObject(leg);
    EXPECT_FALSE(getWeight().IsValid());
    EXPECT_EQ(position->GetSourceWeight(arm), 100);
    position->AddConstraintSource(leg, 20);
    EXPECT_EQ(KZemGet<double>(getWeight()), 20);
    EXPECT_EQ(countKeys(), 0);
    // Destroying a connected source also destroys its weight.
    leg->Destroy();
    EXPECT_FALSE(getWeight().IsValid());
}

TEST_F(Constraint, ObjectAtAddressOfDestroyedSourceHasDefaultWeight)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    // The constraint keeps the weight of a disconnected source. A new object must not get this weight only
    // because it has the same address as the destroyed source.
    KZemNode* former = KZemNode::Create(scene, "former");
    position->AddConstraintSource(former, 40);
    position->RemoveConstraintSource(former);
    former->Destroy();
    KZemNode* node = KZemNode::Create(scene, "new");
    if (node != former) GTEST_SKIP() << "The new node has a different address.";
    EXPECT_EQ(position->GetSourceWeight(node), 100);
    position->Source.ConnectSrcObject(node);
    EXPECT_EQ(position->GetSourceWeight(node), 100);
    EXPECT_FALSE(position->FindProperty("former.Weight").IsValid());
}

TEST_F(Constraint, NamesOfDisconnectedSourcesAreRemovedAfterTheirDestruction)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    // The constraint keeps the name and the weight of a disconnected source, in case it is connected again.
    std::vector<KZemNode*> nodes;
    for (int i = 0; i < 200; ++i) {
        nodes.push_back(KZemNode::Create(scene, ("former " + std::to_string(i)).c_str()));
        position->AddConstraintSource(nodes.back(), 40);
        position->RemoveConstraintSource(nodes.back());
    }
    for (KZemNode* node : nodes) {
        EXPECT_EQ(position->GetSourceWeight(node), 40);
        node->Destroy();
    }
    // The constraint doesn't notice the destruction. It removes the names of destroyed sources later, while
    // other sources are being disconnected.
    for (int i = 0; i < 200; ++i) {
        position->AddConstraintSource(arm, 40);
        position->RemoveConstraintSource(arm);
        position->AddConstraintSource(leg, 40);
        position->RemoveConstraintSource(leg);
    }
    EXPECT_LE(position->GetFormerSourceNames().size(), 2u);  // Only the arm and the leg can remain.
    EXPECT_EQ(position->GetSourceWeight(arm), 40);
}

TEST_F(Constraint, SourcesWithSameNameHaveSeparateWeightsAndOffsets)
{
    auto* parent = KZemConstraintParent::Create(scene, "");
    for (KZemNode* node : {arm, leg, prop}) {
        node->SetName("Same");
        const double weight = node == arm ? 10 : node == leg ? 20 : 30;
        parent->AddConstraintSource(node, weight);
        parent->SetTranslationOffset(node, {weight, 0, 0});
    }
    // The arm and the leg keep their values when they are renamed, and when `prop` is destroyed.
    arm->SetName("Leg");
    leg->SetName("Arm");
    prop->Destroy();
    EXPECT_EQ(parent->GetSourceWeight(arm), 10);
    EXPECT_EQ(parent->GetSourceWeight(leg), 20);
    EXPECT_EQ(parent->GetTranslationOffset(arm), KZemVector4(10, 0, 0, 1));
    EXPECT_EQ(parent->GetTranslationOffset(leg), KZemVector4(20, 0, 0, 1));

    // `CopySource` copies the weight, the offsets and their curves to a source of another constraint.
    KZemProperty weight = parent->FindProperty(parent->GetSourcePropertyName(leg, ".Weight"));
    KFCurve* curve = weight.GetKFCurveNode(true)->FCurveGet();
    curve->KeySetValue(curve->KeyAdd(KTime(0)), 70);
    KZemConstraintParent* clone = parent->TypedClone(scene, KZemObject::eDeepClone);
    clone->Source.ConnectSrcObject(arm);
    clone->CopySource(*parent, leg, arm);
    EXPECT_EQ(clone->GetSourceWeight(arm), 20);
    EXPECT_EQ(clone->GetTranslationOffset(arm), KZemVector4(20, 0, 0, 1));
    const KFCurve* copy = clone->GetDefaultTakeNode()->GetConstraintObjectWeight(arm);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->KeyGetCount(), 1);
}

TEST_F(Constraint, AddConstraintSourceDiscardsOldWeightWithSameName)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    // A file can contain the weight of a former source, in this case with the same name as the new source.
    KZemProperty left = KZemProperty::Create(position, "Arm.Weight", DTDouble);
    left.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, true);
    KFCurve* curve = left.GetKFCurveNode(true)->FCurveGet();
    curve->KeySetValue(curve->KeyAdd(KTime(0)), 70);
    position->AddConstraintSource(arm, 20);
    EXPECT_EQ(position->GetSourceWeight(arm), 20);
    // The curve of the old weight is gone, too.
    const KFCurve* weight = position->GetDefaultTakeNode()->GetConstraintObjectWeight(arm);
    EXPECT_TRUE(!weight || weight->KeyGetCount() == 0);
}

TEST_F(Constraint, SourcesWhoseNamesDifferOnlyInCaseHaveSeparateWeightCurves)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    leg->SetName("arm");  // The other source is called "Arm".
    for (KZemNode* node : {arm, leg}) {
        position->AddConstraintSource(node, 20);
        KZemProperty weight = position->FindProperty(position->GetSourcePropertyName(node, ".Weight"));
        KFCurve* curve = weight.GetKFCurveNode(true)->FCurveGet();
        curve->KeySetValue(curve->KeyAdd(KTime(0)), node == arm ? 30 : 40);
    }
    for (const KZemNode* node : {arm, leg}) {
        const KFCurve* curve = position->GetDefaultTakeNode()->GetConstraintObjectWeight(node);
        ASSERT_TRUE(curve && curve->KeyGetCount() == 1);
        EXPECT_EQ(curve->KeyGetValue(0), node == arm ? 30 : 40);
    }
    // Other programs find the weights by the names of the sources.
    for (const char* name : {"Arm.Weight", "arm.Weight"})
        EXPECT_TRUE(position->FindProperty(name).IsValid()) << name;
}

TEST_F(Constraint, NameSourcesAnewFindsWeightsWithNumberedNames)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    leg->SetName("arm");
    // Some files add numbers to names that differ only in case. So "arm 2.Weight" is the weight of the source
    // "arm". Readers call `NameSourcesAnew` after they have restored the names of the sources.
    for (const auto& [name, value] : {std::pair("Arm.Weight", 10.0), std::pair("arm 2.Weight", 20.0)})
        KZemTypedProperty<double>(KZemProperty::Create(position, name, DTDouble)).Set(value);
    for (KZemNode* node : {arm, leg}) position->Source.ConnectSrcObject(node);
    position->NameSourcesAnew();
    EXPECT_EQ(position->GetSourceWeight(arm), 10);
    EXPECT_EQ(position->GetSourceWeight(leg), 20);
}

TEST_F(Constraint, SourcesWithSameNameGetFirstFreeNumber)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    const auto add = [&](const char* name) {
        KZemNode* node = KZemNode::Create(scene, name);
        position->AddConstraintSource(node, 20);
        return node;
    };
    const auto getName = [&](const KZemNode* node) {
        return std::string(position->GetSourcePropertyName(node, "").Buffer());
    };
    // The properties of a source start with its name. If another source already uses the name, they get a
    // number.
    KZemNode* nodes[] = {add("Hand"), add("Hand"), add("hand"), add("Hand 4"), add("Hand"), add("Hand")};
    const char* names[] = {"Hand", "Hand 2", "hand", "Hand 4", "Hand 3", "Hand 5"};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(getName(nodes[i]), names[i]);
    // Removing "Hand 4", "Hand 2" and "Hand" makes these names available again.
    for (const int i : {3, 1, 0}) position->RemoveConstraintSource(nodes[i]);
    for (const char* name : {"Hand", "Hand 2", "Hand 4", "Hand 6"}) EXPECT_EQ(getName(add("Hand")), name);
}

TEST_F(Constraint, SourcesWithSameNameAllGetTheWeightFromOldFiles)
{
    auto* position = KZemConstraintPosition::Create(scene, "");
    // Old files contain only one weight for all sources with the same name.
    KZemTypedProperty<double> weight = KZemProperty::Create(position, "Arm.Weight", DTDouble);
    weight.Set(40);
    // Readers connect the sources before they restore the original names.
    for (KZemNode* node : {arm, leg}) {
        node->SetName("Arm in the file");
        position->Source.ConnectSrcObject(node);
        node->SetName("Arm");
    }
    position->NameSourcesAnew();
    for (const KZemNode* node : {arm, leg}) EXPECT_EQ(position->GetSourceWeight(node), 40);
}

TEST_F(Constraint, RenamedSourceKeepsWeightAndOffsets)
{
    // The name of the node when it is created, when it becomes a source, and afterwards.
    const struct {
        const char* initial;
        const char* whenAdded;
        const char* later;
    } cases[] = {
        {"", "Hand", "Hand"},
        {"Hand", "Hand", "Paw"},
        {"Model::Hand", "Hand", "Paw"},
    };
    for (const auto& c : cases) {
        auto* parent = KZemConstraintParent::Create(scene, "");
        KZemNode* node = KZemNode::Create(scene, c.initial);
        node->SetName(c.whenAdded);
        parent->AddConstraintSource(node, 25);
        parent->SetTranslationOffset(node, {1, 2, 3, 0});
        node->SetName(c.later);
        parent->SetRotationOffset(node, {10, 20, 30, 0});
        EXPECT_EQ(parent->GetSourceWeight(node), 25) << c.initial;
        EXPECT_EQ(parent->GetTranslationOffset(node), KZemVector4(1, 2, 3, 1)) << c.initial;
        EXPECT_EQ(parent->GetRotationOffset(node), KZemVector4(10, 20, 30, 1)) << c.initial;

        // The properties still have the name that the source had when it was added. Their curves are found,
        // too.
        KZemProperty weight = parent->FindProperty("Hand.Weight");
        KZemProperty offset = parent->FindProperty("Hand.Offset T");
        KZemTakeNode* take = parent->GetDefaultTakeNode();
        ASSERT_TRUE(weight.GetKFCurveNode(true) && offset.GetKFCurveNode(true));
        EXPECT_EQ(take->GetConstraintObjectWeight(node), weight.GetKFCurveNode()->FCurveGet()) << c.initial;
        EXPECT_NE(take->GetParentConstraintTranslationOffsetY(node), nullptr) << c.initial;
    }
}

TEST_F(Constraint, AddingSourceAgainResetsItsOffsets)
{
    auto* parent = KZemConstraintParent::Create(scene, "");
    parent->AddConstraintSource(arm, 50);
    // Adding the arm again sets its offsets to 0. The leg and null aren't sources, so they never get offsets.
    for (KZemNode* node : {arm, leg, static_cast<KZemNode*>(nullptr)}) {
        parent->SetTranslationOffset(node, {1, 2, 3});
        parent->SetRotationOffset(node, {4, 5, 6});
        parent->AddConstraintSource(arm, 60);
        EXPECT_EQ(parent->GetTranslationOffset(node), KZemVector4(0, 0, 0, 1));
        EXPECT_EQ(parent->GetRotationOffset(node), KZemVector4(0, 0, 0, 1));
    }
}

TEST_F(Constraint, DeepCloneOfAimConstraintKeepsUpTypeAndVectors)
{
    auto* aim = KZemConstraintAim::Create(scene, "");
    aim->SetWorldUpObject(arm);
    aim->SetWorldUpObject(leg);
    aim->SetWorldUpObject(nullptr);                                        // Ignored.
    aim->SetWorldUpType(KZemConstraintAim::EAimConstraintWoldUpType(17));  // Unknown, but stored unchanged.
    aim->SetAimVector({0, 0, -1, 5});  // The getter always returns 1 as the fourth component.
    EXPECT_EQ(aim->GetWorldUpObject(), leg);

    const KZemConstraintAim* clone = aim->TypedClone(nullptr, KZemObject::eDeepClone);
    EXPECT_EQ(clone->GetWorldUpType(), 17);
    EXPECT_EQ(clone->GetAimVector(), KZemVector4(0, 0, -1, 1));
    EXPECT_EQ(clone->GetUpVector(), KZemVector4(0, 1, 0, 1));
    EXPECT_EQ(KZemConstraintAim::Create(scene, "")->GetWorldUpType(), 0);
}

TEST_F(Constraint, SingleChainIKStoresJointsPoleVectorObjectsAndEffectorSeparately)
{
    auto* chain = KZemConstraintSingleChainIK::Create(scene, "");
    chain->SetFirstJointObject(leg);
    chain->SetFirstJointObject(arm);
    chain->SetEndJointObject(leg);
    chain->AddPoleVectorObject(leg, 30);
    chain->SetEffectorObject(prop);
    // `SetFirstJointObject` has replaced the first joint.
    EXPECT_EQ(chain->GetFirstJointObject(), arm);
    EXPECT_EQ(chain->GetEndJointObject(), leg);
    EXPECT_EQ(chain->GetConstraintPoleVectorCount(), 1);
    EXPECT_EQ(chain->GetPoleVectorObject(0), leg);
    EXPECT_EQ(chain->GetPoleVectorObjectWeight(leg), 30);
    EXPECT_EQ(chain->GetConstraintSourceCount(), 0);  // None of these objects counts as a source.
    for (KZemNode* node : {arm, leg, prop, static_cast<KZemNode*>(nullptr)}) {
        EXPECT_EQ(KZemConstraintUtils::IsNodeSingleChainIKEffector(node), node == prop);
    }

    // Null removes the effector and the end joint.
    chain->SetEffectorObject(nullptr);
    chain->SetEndJointObject(nullptr);
    EXPECT_FALSE(KZemConstraintUtils::IsNodeSingleChainIKEffector(prop));
    EXPECT_EQ(chain->GetEndJointObject(), nullptr);
}
