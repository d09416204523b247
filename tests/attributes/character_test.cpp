#include "zemfilesdk/attributes/character.h"

#include <algorithm>
#include <random>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/character_pose.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

KZemCharacterLink LinkTo(KZemNode* node, const char* templateName = "")
{
    KZemCharacterLink link;
    link.LinkNode = node;
    link.TemplateName = templateName;
    return link;
}

KZemNode* NodeOf(const KZemCharacter* character, ECharacterNodeId id)
{
    KZemCharacterLink link;
    character->GetCharacterLink(id, &link);
    return link.LinkNode;
}

std::string Text(const char* text)
{
    return text ? text : "(null)";
}

class CharacterTest : public ManagerFixture {
protected:
    KZemScene* scene = KZemScene::Create(manager, "scene");
    KZemCharacter* character = KZemCharacter::Create(scene, "hero");
    KZemControlSet& set = character->GetControlSet();
    KZemNode* a = KZemNode::Create(scene->GetRootNode(), "a");
    KZemNode* b = KZemNode::Create(scene->GetRootNode(), "b");
};

TEST(CharacterSlots, LookupByNameReturnsIdGroupAndIndexOfSlot)
{
    // The number of slots in each group.
    const int sizes[] = {15, 7, 9, 8, 1, 30, 30, 5, 12, 9, 30, 30, 4};
    for (int g = 0; g < eCharacterGroupCount; ++g) {
        const auto group = ECharacterGroupId(g);
        ASSERT_EQ(KZemCharacter::GetCharacterGroupCount(group), sizes[g]);
        for (int i = 0; i < sizes[g]; ++i) {
            const ECharacterNodeId id = KZemCharacter::GetCharacterGroupElementByIndex(group, i);
            const char* name = KZemCharacter::GetCharacterGroupNameByIndex(group, i);
            ECharacterNodeId named = eCharacterNodeIdInvalid;
            ECharacterGroupId foundGroup = eCharacterGroup_Base;
            int index = -1;
            EXPECT_TRUE(KZemCharacter::GetCharacterNodeIdFromNodeName(name, named));
            // With `true`, the function searches only the groups up to `foundGroup`, here the first group.
            EXPECT_EQ(KZemCharacter::FindCharacterGroupIndexByName(name, true, foundGroup, index), g == 0);
            EXPECT_TRUE(KZemCharacter::FindCharacterGroupIndexByName(name, false, foundGroup, index));
            EXPECT_EQ(std::tuple(named, foundGroup, index), std::tuple(id, group, i));
            // `foundGroup` is now the group of the slot, so this search finds the slot, too.
            EXPECT_TRUE(KZemCharacter::FindCharacterGroupIndexByName(name, true, foundGroup, index));
            // The first file version that contains the slot.
            EXPECT_EQ(KZemCharacter::GetCharacterGroupVersionByIndex(group, i), id < 90 ? 4000 : 4500);
        }
        EXPECT_EQ(KZemCharacter::GetCharacterGroupNameByIndex(group, sizes[g]), nullptr);
    }

    ECharacterNodeId id = eCharacterHead;
    ECharacterGroupId group = eCharacterGroup_Neck;
    int index = 5;
    // Names are case-sensitive, and "Reference" doesn't belong to a group.
    EXPECT_FALSE(KZemCharacter::GetCharacterNodeIdFromNodeName("hips", id));
    EXPECT_TRUE(KZemCharacter::GetCharacterNodeIdFromNodeName("Reference", id));
    EXPECT_EQ(id, 67);
    EXPECT_FALSE(KZemCharacter::FindCharacterGroupIndexByName("Reference", false, group, index));
    EXPECT_EQ(std::tuple(group, index), std::tuple(eCharacterGroup_Neck, 5));
}

TEST_F(CharacterTest, ParametersOfSolverCorrespondToCharacterProperties)
{
    // For each parameter of the character solver, there is a property with its value, one with its mode, or
    // both. "(null)" means that there is no such property. `unit` is a `kCharacterPropertyUnit`, and `index`
    // selects a component of a vector.
    const struct {
        const char* solver;
        const char* value;
        const char* mode;
        int unit;
        int index;
    } cases[] = {
        {"HipsTOffsetZ", "HipsTOffset", "(null)", 3, 2},
        {"Mirror", "(null)", "MirrorMode", 0, 0},
        {"Orientation", "OrientationDamping", "OrientationDampingMode", 2, 0},
        {"ReachActorLeftAnkleRotationRotation", "ReachActorLeftAnkleRotation", "(null)", 1, 0},
        // Not a parameter of the solver, so the arguments don't change.
        {"ReachActorLeftAnkleRotation", "kept", "kept", 4, 9},
    };
    for (const auto& c : cases) {
        char kept[] = "kept";
        char *value = kept, *mode = kept;
        kCharacterPropertyUnit unit = eCharacterUnitAngle;
        int index = 9;
        character->GetKZemCharacterPropertyFromWPJProperty(value, mode, unit, index, c.solver);
        EXPECT_EQ(std::tuple(Text(value), Text(mode), int(unit), index),
                  std::tuple(Text(c.value), Text(c.mode), c.unit, c.index));
    }

    char *value = nullptr, *mode = nullptr, *solver = nullptr;
    kCharacterPropertyUnit unit = eCharacterUnitNone;
    int index = 0;
    // The reverse lookup finds properties with values, but not those with modes, such as "ForceActorSpace".
    character->GetWPJPropertyFromKZemCharacterProperty(solver, unit, "ForceActorSpace");
    EXPECT_EQ(solver, nullptr);
    character->GetWPJPropertyFromKZemCharacterProperty(solver, unit, "HipsTOffset");
    EXPECT_STREQ(solver, "HipsTOffsetX");
    // The character has the properties of all solver parameters.
    for (int row = 0; row < character->GetPropertyInfoCount(); ++row) {
        character->GetPropertyInfo(value, mode, unit, index, solver, row);
        for (const char* name : {value, mode})
            EXPECT_TRUE(!name || character->FindProperty(name).IsValid()) << solver;
    }
}

TEST_F(CharacterTest, ConstructRestoresDefaultSettingsAndKeepsSlots)
{
    character->SetCharacterLink(eCharacterHips, LinkTo(a), true);
    character->mWeight.Set(3);
    character->mScaleCompensationMode.Set(2);
    EXPECT_EQ(character->mScaleCompensationMode.Get(), 2);
    character->Construct(nullptr);
    EXPECT_EQ(character->mWeight.Get(), 100.0);
    EXPECT_EQ(character->mScaleCompensationMode.Get(), 1);
    EXPECT_EQ(character->mScaleCompensationMode.GetEnumCount(), 3);
    EXPECT_TRUE(character->mCharacterize.GetFlag(ZemPropertyFlags::eFlagNotSaved));
    EXPECT_EQ(character->FindProperty("HipsLink").GetSrcObject(), a);
    // The properties aren't created twice: there are still 191 for the slots and 199 others.
    int count = 0;
    for (auto p = character->GetFirstProperty(); p.IsValid(); p = character->GetNextProperty(p)) ++count;
    EXPECT_EQ(count, 191 + 199);
}

TEST_F(CharacterTest, SlotsStayInSyncWithTheirLinkProperties)
{
    // The node in the slot "Hips" is connected to the property "HipsLink".
    KZemProperty hips = character->FindProperty("HipsLink");
    hips.ConnectSrcObject(a);
    EXPECT_EQ(NodeOf(character, eCharacterHips), a);
    hips.DisconnectSrcObject(a);
    EXPECT_FALSE(character->GetCharacterLink(eCharacterHips, nullptr));

    EXPECT_FALSE(character->SetCharacterLink(eCharacterNodeIdCount, LinkTo(a), true));  // No such slot.
    character->SetCharacterLink(eCharacterHips, LinkTo(a, "pelvis"), true);
    // Assigning the current data of the slot again changes nothing.
    character->SetCharacterLink(eCharacterHips, *character->GetCharacterLinkPtr(eCharacterHips), true);
    EXPECT_EQ(hips.GetSrcObject(), a);

    // After a reset and a new assignment, destroying the old node doesn't affect the slot.
    character->Reset();
    EXPECT_EQ(hips.GetSrcObjectCount(), 0);
    EXPECT_FALSE(character->GetCharacterLink(eCharacterHips, nullptr));
    character->SetCharacterLink(eCharacterHips, LinkTo(b, "pelvis"), true);
    a->Destroy();
    EXPECT_EQ(hips.GetSrcObject(), b);
    EXPECT_EQ(NodeOf(character, eCharacterHips), b);

    // After its node is destroyed, the slot is still in use, because it has a template name.
    b->Destroy();
    EXPECT_TRUE(character->GetCharacterLink(eCharacterHips, nullptr));
    EXPECT_EQ(NodeOf(character, eCharacterHips), nullptr);
}

TEST_F(CharacterTest, SlotsAndControlSetsCanBeUsedAfterTheirPropertiesAreDestroyed)
{
    // The slot "Hips" can be set without its property.
    character->SetCharacterLink(eCharacterHips, LinkTo(a), true);
    character->FindProperty("HipsLink").Destroy();
    character->SetCharacterLink(eCharacterHips, LinkTo(b), true);
    EXPECT_EQ(NodeOf(character, eCharacterHips), b);

    // A plug stores the effectors of a control set in properties. It can't store the effector of the head
    // without the property, but still stores the effector of the hips.
    KZemControlSetPlug* plug = KZemControlSetPlug::Create(scene, "rig");
    for (const char* name : {"HeadEffector", "HeadLink"}) plug->FindProperty(name).Destroy();
    KZemEffector effector;
    effector.EffectorNode = a;
    for (const EEffectorNodeId id : {eHeadEffector, eHipsEffector}) set.SetEffector(id, effector);
    set.SetControlSetLink(eCharacterHead, {a, ""});
    set.ToPlug(plug);
    set.Reset();
    set.FromPlug(plug);
    EXPECT_FALSE(set.GetEffector(eHeadEffector));
    EXPECT_TRUE(set.GetEffector(eHipsEffector));
}

TEST_F(CharacterTest, ConnectedControlSetPlugOrCharacterBecomesInput)
{
    // The input of a character is the object that drives it.
    EXPECT_EQ(character->GetInputType(), eCharacterInputNone);
    KZemControlSetPlug* plug = KZemControlSetPlug::Create(scene, "rig");
    plug->FindProperty("HeadEffector").ConnectSrcObject(a);
    EXPECT_TRUE(character->ConnectSrcObject(plug));
    EXPECT_FALSE(character->ConnectSrcObject(plug));  // Already connected.
    EXPECT_EQ(character->GetInputType(), eCharacterInputControlSet);
    EXPECT_TRUE(set.GetEffector(eHeadEffector, nullptr));

    KZemCharacter* other = KZemCharacter::Create(scene, "other");
    character->SetInput(eCharacterInputControlSet, other);  // Ignored: `other` isn't a control set plug.
    character->SetInput(eCharacterInputNone, a);            // Ignored, whatever the object is.
    EXPECT_EQ(character->GetInputObject(), plug);
    character->ConnectSrcObject(other);
    EXPECT_EQ(character->GetInputObject(), other);
    EXPECT_EQ(character->mControlSet.GetSrcObject(), plug);  // Still connected, but no longer the input.
    EXPECT_EQ(other->GetInputObject(), nullptr);
}

TEST_F(CharacterTest, DeepCloneHasSameNodesInItsSlots)
{
    KZemCharacterLink link = LinkTo(a);
    link.RotationLimits.SetLimitMax({1, 2, 3});
    character->SetCharacterLink(eCharacterHead, link, false);
    character->mWeight.Set(5);
    set.SetEffectorAux(eHipsEffector, a, eEffectorSetAux1);
    set.SetEffectorAux(eHipsEffector, b, eEffectorSetAux2);
    EXPECT_EQ(character->Clone(scene, KZemObject::eReferenceClone), nullptr);

    KZemCharacter* clone = character->TypedClone(scene, KZemObject::eDeepClone);
    character->Destroy();
    KZemCharacterLink copy;
    ASSERT_TRUE(clone->GetCharacterLink(eCharacterHead, &copy));
    EXPECT_EQ(copy.RotationLimits.GetLimitMax()[2], 3);
    EXPECT_EQ(clone->FindProperty("HeadLink").GetSrcObject(), a);
    EXPECT_EQ(clone->mWeight.Get(), 100);  // Settings aren't copied.
    // Node `a` is in a slot of the clone, and is the first auxiliary node of an effector. The second
    // auxiliary node, `b`, isn't copied.
    EXPECT_EQ(a->GetCharacterLinkCount(), 2);
    EXPECT_EQ(b->GetCharacterLinkCount(), 0);
}

TEST_F(CharacterTest, ControlSetCanBeRestoredFromCloneOfItsPlug)
{
    // A control set isn't an object. `ToPlug` copies its nodes, its type and `UseAxis` to an object, the
    // plug, and `FromPlug` restores them. The other settings and the template names are lost.
    set.SetType(KZemControlSet::eIkOnly);
    set.SetUseAxis(false);
    set.SetLockTransform(true);
    set.SetControlSetLink(eCharacterReference, {a, "root"});
    set.SetEffectorAux(eHeadEffector, a, eEffectorSetAux3);
    set.SetEffectorAux(eHeadEffector, b, eEffectorSetAux14);
    // These ids don't refer to auxiliary nodes.
    EXPECT_FALSE(set.SetEffectorAux(eHeadEffector, b, eEffectorSetDefault));
    EXPECT_FALSE(set.SetEffectorAux(eHeadEffector, b, eEffectorSetIdCount));

    KZemControlSetPlug* plug = KZemControlSetPlug::Create(scene, "rig");
    set.ToPlug(plug);
    KZemControlSetPlug* clone = plug->TypedClone(scene, KZemObject::eDeepClone);
    // Changing and destroying the original plug doesn't affect the clone.
    set.Reset();
    set.SetUseAxis(true);
    set.ToPlug(plug);
    plug->Destroy();
    set.FromPlug(clone);

    KZemControlSetLink link;
    KZemEffector effector;
    KZemNode* auxiliary = nullptr;
    EXPECT_EQ(set.GetType(), KZemControlSet::eIkOnly);
    EXPECT_FALSE(set.GetUseAxis() || set.GetLockTransform());
    set.GetControlSetLink(eCharacterReference, &link);
    set.GetEffector(eHeadEffector, &effector);
    set.GetEffectorAux(eHeadEffector, &auxiliary, eEffectorSetAux1);
    // The effector had only auxiliary nodes. Plugs store the nodes without gaps, so `a` is now the effector.
    EXPECT_EQ(std::tuple(link.LinkNode, effector.EffectorNode, auxiliary), std::tuple(a, a, b));
    EXPECT_TRUE(link.TemplateName.IsEmpty());
}

TEST_F(CharacterTest, CopyOfControlSetCanBeAssignedToAnotherCharacter)
{
    set.SetLock3DPick(true);
    set.SetEffectorAux(eHeadEffector, a, eEffectorSetAux14);
    KZemControlSet copy = set;
    EXPECT_EQ(copy.Owner, character);
    // Nodes only count the links of characters, not those of copied control sets.
    copy.SetEffector(eHipsEffector, {b});
    EXPECT_EQ(std::pair(a->GetCharacterLinkCount(), b->GetCharacterLinkCount()), std::pair(1, 0));

    KZemCharacter* other = KZemCharacter::Create(scene, "other");
    KZemControlSet& otherSet = other->GetControlSet();
    otherSet = copy;
    character->Destroy();
    EXPECT_EQ(otherSet.Owner, other);
    EXPECT_TRUE(otherSet.GetLock3DPick() && otherSet.GetEffector(eHipsEffector));
    EXPECT_TRUE(otherSet.GetEffectorAux(eHeadEffector, nullptr, eEffectorSetAux14));
    // The control set doesn't refer to a node after the node is destroyed.
    b->Destroy();
    EXPECT_FALSE(otherSet.GetEffector(eHipsEffector));
}

TEST(CharacterManagers, ManagersWithLinkedObjectsCanBeDestroyedInAnyOrder)
{
    // `first` is the index of the manager that is destroyed first.
    for (int first = 0; first < 2; ++first) {
        KZemSdkManager* managers[] = {KZemSdkManager::Create(), KZemSdkManager::Create()};
        // The character of one manager refers to a node of the other manager.
        KZemNode* node = KZemNode::Create(managers[0], "hips");
        KZemCharacter* character = KZemCharacter::Create(managers[1], "hero");
        character->SetCharacterLink(eCharacterHips, LinkTo(node), true);
        character->GetControlSet().SetEffector(eHipsEffector, {node});
        // Each manager also has a pose. The pose whose manager is destroyed first has a node and a clone.
        KZemCharacterPose* poses[2];
        for (int i = 0; i < 2; ++i) poses[i] = KZemCharacterPose::Create(managers[i], "pose");
        KZemNode* posed = KZemNode::Create(poses[first]->GetRootNode(), "hips");
        poses[first]->GetCharacter()->SetCharacterLink(eCharacterHips, LinkTo(posed), true);
        poses[first]->TypedClone(KZemScene::Create(managers[first], "scene"), KZemObject::eDeepClone);

        managers[first]->Destroy();
        if (first == 0) {
            EXPECT_FALSE(character->GetCharacterLink(eCharacterHips));
            EXPECT_FALSE(character->GetControlSet().GetEffector(eHipsEffector));
        } else {
            EXPECT_EQ(node->GetCharacterLinkCount(), 0);
        }
        EXPECT_NE(poses[1 - first]->GetCharacter(), nullptr);
        managers[1 - first]->Destroy();
    }
}

TEST_F(CharacterTest, SceneCreatesAndDestroysCharactersPlugsAndPosesByIndex)
{
    // The functions return the index of the new object. The scene already contains the character "hero".
    EXPECT_EQ(scene->CreateCharacter("second"), 1);
    EXPECT_EQ(scene->CreateControlSetPlug("rig"), 0);
    EXPECT_EQ(scene->CreateCharacterPose("pose"), 0);
    scene->DestroyCharacter(5);  // No such character.
    scene->DestroyCharacter(0);
    EXPECT_EQ(scene->GetCharacterCount(), 1);
    EXPECT_STREQ(scene->GetCharacter(0)->GetName(), "second");
    scene->DestroyControlSetPlug(0);
    scene->DestroyCharacterPose(0);
    EXPECT_EQ(CountLiving<KZemControlSetPlug>(), 0);
    EXPECT_EQ(CountLiving<KZemScene>(), 1);  // The pose has destroyed its own scene.
}

// Random assignments.

/// An assignment: the node, the character, the type of link, the id and the index.
using Assignment = std::tuple<KZemNode*, KZemCharacter*, int, int, int>;

std::vector<Assignment> GetAssignmentsOfNodes(const std::vector<KZemNode*>& nodes)
{
    std::vector<Assignment> records;
    for (KZemNode* node : nodes) {
        KZemCharacter* owner = nullptr;
        for (int i = 0, type, id, index; node->GetCharacterLink(i, &owner, &type, &id, &index); ++i) {
            records.emplace_back(node, owner, type, id, index);
        }
    }
    std::sort(records.begin(), records.end());
    return records;
}

std::vector<Assignment> GetAssignmentsOfCharacters(const std::vector<KZemCharacter*>& characters)
{
    std::vector<Assignment> records;
    for (KZemCharacter* character : characters) {
        const KZemControlSet& set = character->GetControlSet();
        const auto add = [&](KZemNode* node, int type, int id, int index) {
            if (node) records.emplace_back(node, character, type, id, index);
        };
        for (int id = 0; id < eCharacterNodeIdCount; ++id) {
            add(character->GetCharacterLinkPtr(ECharacterNodeId(id))->LinkNode, 0, id, 0);
            if (KZemControlSetLink link; set.GetControlSetLink(ECharacterNodeId(id), &link))
                add(link.LinkNode, 1, id, 0);
        }
        for (int id = 0; id < eEffectorNodeIdCount; ++id) {
            if (KZemEffector effector; set.GetEffector(EEffectorNodeId(id), &effector))
                add(effector.EffectorNode, 2, id, 0);
            for (int number = 1; number <= 14; ++number) {
                KZemNode* node = nullptr;
                set.GetEffectorAux(EEffectorNodeId(id), &node, EEffectorSetId(number));
                add(node, 3, id, number - 1);
            }
        }
    }
    std::sort(records.begin(), records.end());
    return records;
}

TEST_F(CharacterTest, NodesAndCharactersStoreSameAssignmentsAfterRandomChanges)
{
    // Characters store the nodes that are assigned to them, and each node stores its assignments. Both must
    // match after each change.
    std::mt19937 random(7);
    const auto any = [&](auto& items) -> auto&
    {
        return items[random() % std::size(items)];
    };
    std::vector<KZemNode*> nodes = {a, b};
    while (nodes.size() < 6) nodes.push_back(KZemNode::Create(scene, "node"));
    std::vector<KZemCharacter*> characters = {character, KZemCharacter::Create(scene, "other")};
    KZemControlSetPlug* plug = KZemControlSetPlug::Create(scene, "rig");
    const ECharacterNodeId slots[] = {eCharacterHips, eCharacterReference, eCharacterRightFootExtraFinger4};
    const EEffectorNodeId effectors[] = {eHipsEffector, eRightFootExtraFingerEffector};
    const EEffectorSetId sets[] = {eEffectorSetAux1, eEffectorSetAux2, eEffectorSetAux14};

    for (int step = 0; step < 3000; ++step) {
        KZemCharacter*& one = any(characters);
        KZemControlSet& rig = one->GetControlSet();
        KZemNode* node = random() % 6 ? any(nodes) : nullptr;
        const ECharacterNodeId slot = any(slots);
        KZemProperty property = one->GetCharacterLinkPtr(slot)->LinkProperty;
        // The first seven actions are more frequent than the others.
        const unsigned action = random() % 29;
        // clang-format off
        switch (action < 15 ? action : action % 7) {
            case 0: one->SetCharacterLink(slot, LinkTo(node), true); break;
            case 1: one->SetCharacterLink(slot, LinkTo(node), false); break;
            case 2: property.ConnectSrcObject(node); break;
            case 3: property.DisconnectSrcObject(node); break;
            case 4: rig.SetControlSetLink(slot, {node, "name"}); break;
            case 5: rig.SetEffector(any(effectors), {node}); break;
            case 6: rig.SetEffectorAux(any(effectors), node, any(sets)); break;
            case 7: rig.ToPlug(plug); break;
            case 8: one->DisconnectSrcObject(plug); one->ConnectSrcObject(plug); break;
            case 9: rig.Reset(); break;
            case 10: one->Reset(); break;
            case 11: *one = *any(characters); break;
            case 12: std::exchange(one, any(characters)->TypedClone(scene, KZemObject::eDeepClone))->Destroy(); break;
            case 13: std::exchange(any(nodes), KZemNode::Create(scene, "node"))->Destroy(); break;
            case 14: rig = any(characters)->GetControlSet(); break;
        }
        // clang-format on
        ASSERT_EQ(GetAssignmentsOfNodes(nodes), GetAssignmentsOfCharacters(characters))
            << "step " << step << ", action " << action;
    }
}

}  // namespace
