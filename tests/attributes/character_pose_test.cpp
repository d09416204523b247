#include "zemfilesdk/attributes/character_pose.h"

#include <utility>

#include <gtest/gtest.h>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

class CharacterPoseTest : public ManagerFixture {
protected:
    CharacterPoseTest()
    {
        hips->SetDefaultT({0, 10, 0});
        hips->SetDefaultS({2, 2, 2});
        head->SetDefaultT({1, 5, 0});
        KZemCharacterLink link;
        link.TemplateName = "template";
        link.TOffset = KZemVector4(7, 8, 9);
        pose->GetCharacter()->SetCharacterLink(eCharacterNeck, link, true);
        link.LinkNode = head;
        pose->GetCharacter()->SetCharacterLink(eCharacterHead, link, true);
    }

    static void ExpectPosed(const KZemCharacterPose& posed)
    {
        KZemXMatrix offset, global;
        KZemVector4 t, r, s;
        ASSERT_TRUE(posed.GetOffset(eCharacterHead, offset));
        ASSERT_TRUE(posed.GetLocalPosition(eCharacterHead, t, r, s));
        ASSERT_TRUE(posed.GetGlobalPosition(eCharacterHead, global));
        EXPECT_EQ(offset.GetT()[2], 9);
        EXPECT_EQ(t[1], 5);
        EXPECT_EQ(global.GetT()[1], 20);
    }

    KZemCharacterPose* pose = KZemCharacterPose::Create(manager, "pose");
    KZemNode* hips = KZemNode::Create(pose->GetRootNode(), "hips");
    KZemNode* head = KZemNode::Create(hips, "head");
};

TEST_F(CharacterPoseTest, GettersReturnFalseForUnusedSlotsAndAfterReset)
{
    // `ExpectPosed` checks the offset and the position of the head. The slot of the neck has an offset, but
    // no node, so it has no position. The slot of the hips isn't used.
    ExpectPosed(*pose);
    KZemXMatrix matrix;
    EXPECT_TRUE(pose->GetOffset(eCharacterNeck, matrix));
    EXPECT_FALSE(pose->GetGlobalPosition(eCharacterNeck, matrix));
    EXPECT_FALSE(pose->GetOffset(eCharacterHips, matrix));

    pose->Reset();
    EXPECT_STREQ(pose->GetCharacter()->GetName(), "PoseCharacter");
    EXPECT_EQ(pose->GetRootNode()->GetChildCount(), 0);
    EXPECT_FALSE(pose->GetOffset(eCharacterHead, matrix));
    // Without a character, the getters return false, too.
    pose->GetCharacter()->Destroy();
    EXPECT_FALSE(pose->GetOffset(eCharacterHead, matrix));
}

TEST_F(CharacterPoseTest, DeepCloneKeepsPoseAfterOriginalIsDestroyed)
{
    KZemCharacter* character = pose->GetCharacter();
    character->mHipsTOffset.Set({1, 2, 3});
    character->mMirrorMode.Set(true);
    // An effector that isn't shown, but controls the translation.
    character->GetControlSet().SetEffector(eHeadEffector, {head, false, true});
    character->GetControlSet().SetControlSetLink(eCharacterHips,
                                                 {KZemNode::Create(manager, "stranger"), "kept"});
    // Self-assignment doesn't duplicate the nodes.
    *pose = *std::as_const(pose);
    EXPECT_EQ(pose->GetRootNode()->GetChildCount(true), 2);

    // The clone has its own copies of the nodes, the settings and the control set.
    KZemCharacterPose* clone = pose->TypedClone(nullptr, KZemObject::eDeepClone);
    pose->Destroy();
    ExpectPosed(*clone);
    character = clone->GetCharacter();
    // Slots without a node aren't copied.
    EXPECT_FALSE(character->GetCharacterLink(eCharacterNeck, nullptr));
    EXPECT_EQ(character->mHipsTOffset.Get()[2], 3);
    EXPECT_TRUE(character->mMirrorMode.Get());

    KZemEffector effector;
    KZemControlSetLink link;
    character->GetControlSet().GetEffector(eHeadEffector, &effector);
    character->GetControlSet().GetControlSetLink(eCharacterHips, &link);
    EXPECT_EQ(effector.EffectorNode, clone->GetRootNode()->FindChild("head"));
    EXPECT_TRUE(effector.TActive && !effector.Show);
    // The node "stranger" isn't in the scene of the pose. So the clone has the template name, but no node.
    EXPECT_EQ(link.LinkNode, nullptr);
    EXPECT_STREQ(link.TemplateName.Buffer(), "kept");
}

TEST_F(CharacterPoseTest, DestroyingCloneKeepsNodesAndInputOfOriginal)
{
    hips->SetTarget(KZemNode::Create(pose->GetRootNode(), "target"));
    // The input of a character is the object that drives it, in this case a control set plug.
    KZemControlSetPlug* plug = KZemControlSetPlug::Create(manager, "rig");
    plug->FindProperty("Head").ConnectSrcObject(head);
    pose->GetCharacter()->SetInput(eCharacterInputControlSet, plug);

    KZemCharacterPose* clone = pose->TypedClone(nullptr, KZemObject::eDeepClone);
    // The clone has its own nodes, but the same input.
    KZemNode* root = clone->GetRootNode();
    EXPECT_EQ(root->FindChild("hips")->GetTarget(), root->FindChild("target"));
    EXPECT_EQ(clone->GetCharacter()->GetInputObject(), plug);
    clone->Destroy();
    ASSERT_EQ(pose->GetRootNode()->GetChildCount(true), 3);  // The hips, the head and the target.
    EXPECT_EQ(pose->GetCharacter()->GetInputType(), eCharacterInputControlSet);
    ExpectPosed(*pose);
}

TEST_F(CharacterPoseTest, ResetCreatesNewSceneAfterPoseSceneWasDestroyed)
{
    // Each pose stores its nodes in a scene of its own. At the end of the test, the SDK manager destroys the
    // pose "member" and its scene. This must not crash.
    KZemScene::Create(manager, "scene")->CreateCharacterPose("member");
    pose->GetPoseScene()->Destroy(true);
    EXPECT_EQ(pose->GetRootNode(), nullptr);
    pose->Reset();
    EXPECT_NE(pose->GetCharacter(), nullptr);
}

}  // namespace
