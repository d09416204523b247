// Character poses in native files.

#include <gmock/gmock.h>

#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/scene_facts.h"
#include "tests/zemioplugins/round_trip/test_scene.h"
#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/character_pose.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/take_info.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr const char* kImport = "Import|AdvOptGrp|FileFormat|Zem|";
constexpr const char* kExport = "Export|AdvOptGrp|Zem|";

/// Returns the names and values of all IO settings in a group. `path` ends with `|`.
std::map<std::string, std::string> ListSettings(const char* path)
{
    std::map<std::string, std::string> values;
    const std::string parent(path, std::strlen(path) - 1);
    const KZemProperty group = KZemIOSettings::IOSettingsRef().GetProperty(parent.c_str());
    for (KZemProperty p = group.GetChild(); p.IsValid(); p = p.GetSibling()) {
        KString value;
        p.Get(&value, eZemString);
        values[p.GetName().Buffer()] = value.Buffer();
    }
    return values;
}

class Poses : public testing::TestWithParam<EForm> {
protected:
    /// Adds a pose with three bones, which have different transforms.
    KZemCharacterPose* AddPose(KZemScene* scene, const char* poseName)
    {
        KZemCharacterPose* pose = KZemCharacterPose::Create(scene, poseName);
        KZemNode* parent = pose->GetRootNode();
        double number = 1;
        for (const ECharacterNodeId id : {eCharacterHips, eCharacterLeftUpLeg, eCharacterLeftLeg}) {
            // Two bones have the same name, but the character must still find each of them.
            KZemNode* node = KZemNode::Create(parent, id == eCharacterHips ? "hips" : "leg");
            node->SetDefaultT({number, number / 3, -number});
            node->SetDefaultR({10 * number, 0.1, 0});
            node->SetDefaultS({1, 1 + number, 1});
            KZemCharacterLink link;
            link.LinkNode = node;
            link.TOffset = KZemVector4(number, 0, 0);
            pose->GetCharacter()->SetCharacterLink(id, link);
            parent = node;
            ++number;
        }
        return pose;
    }

    /// Compares the local transforms and the global positions of all bones.
    static void ExpectSame(const KZemCharacterPose& a, const KZemCharacterPose& b)
    {
        for (int i = 0; i < eCharacterNodeIdCount; ++i) {
            SCOPED_TRACE(i);
            const auto id = ECharacterNodeId(i);
            KZemVector4 placeOfA[3], placeOfB[3];
            const bool isUsed = a.GetLocalPosition(id, placeOfA[0], placeOfA[1], placeOfA[2]);
            ASSERT_EQ(b.GetLocalPosition(id, placeOfB[0], placeOfB[1], placeOfB[2]), isUsed);
            for (int part = 0; isUsed && part < 3; ++part) {
                for (int axis = 0; axis < 3; ++axis)
                    EXPECT_FLOAT_EQ(float(placeOfA[part][axis]), float(placeOfB[part][axis]));
            }
            KZemXMatrix globalOfA, globalOfB;
            a.GetGlobalPosition(id, globalOfA);
            b.GetGlobalPosition(id, globalOfB);
            for (int axis = 0; isUsed && axis < 3; ++axis)
                EXPECT_NEAR(globalOfA[3][axis], globalOfB[3][axis], 1e-4);
        }
    }

    TemporaryFolder folder;
    const std::string name = folder / "poses.zem";
    TestScene testScene;
    KZemScene* const scene = testScene.mScene;
};

TEST_P(Poses, SavedPosesAreLoadedWithoutAffectingOptionsAndTakesOfScene)
{
    // Each pose contains a scene of its own, which is saved and loaded like the outer scene. This must not
    // change the password, the current take and other options of the outer scene.
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    const KZemCharacterPose* pose = AddPose(scene, "crouch");
    AddPose(scene, "jump")->GetRootNode()->GetChild(0)->SetDefaultT({100, 0, 0});
    KZemCharacter::Create(scene, "hero");
    for (const char* take : {"walk", "run"}) {
        KZemTakeInfo info;
        info.mName = take;
        scene->CreateTake(take);
        scene->SetTakeInfo(info);
    }
    scene->SetCurrentTake("run");
    settings.SetBoolProp("Export|AdvOptGrp|Zem|Password_Enable", true);
    settings.SetStringProp("Export|AdvOptGrp|Zem|Password", "sesame");
    const auto exportSettings = ListSettings(kExport);
    ASSERT_EQ(testScene.Save(name, GetParam()), "");
    // Saving hasn't changed the export options.
    EXPECT_EQ(ListSettings(kExport), exportSettings);
    settings.SetStringProp("Export|AdvOptGrp|Zem|Password", "");

    TestScene next;
    // The parameter is the format of the file. Only binary files have a password, and a summary with the
    // number of characters.
    const bool isGuarded = GetParam() != eText && GetParam() != eText6;
    if (isGuarded) {
        EXPECT_NE(next.Load(name), "");
        EXPECT_EQ(next.mScene->GetCharacterPoseCount(), 0);
        settings.SetStringProp("Import|AdvOptGrp|FileFormat|Zem|Password", "sesame");
    }
    EXPECT_EQ(next.Load(name), "");
    // Loading sets the first two options to facts about the scene, and not about the scenes in the poses. It
    // doesn't change "Model".
    const auto importSettings = ListSettings(kImport);
    EXPECT_EQ(importSettings.at("Current_Take_Name"), "run");
    EXPECT_EQ(importSettings.at("Character_Count"), isGuarded ? "1" : "0");
    EXPECT_EQ(importSettings.at("Model"), "true");
    settings.SetStringProp("Import|AdvOptGrp|FileFormat|Zem|Password", "");

    // The scene has its current take, both poses with their bones, and its own character.
    EXPECT_STREQ(next.mScene->GetCurrentTakeName(), "run");
    ASSERT_EQ(next.mScene->GetCharacterPoseCount(), 2);
    const KZemCharacterPose* back = next.mScene->GetCharacterPose(0);
    EXPECT_STREQ(back->GetName(), "crouch");
    ExpectSame(*pose, *back);
    ExpectSame(*scene->GetCharacterPose(1), *next.mScene->GetCharacterPose(1));
    EXPECT_EQ(back->GetRootNode()->GetChildCount(true), 3);
    EXPECT_STREQ(back->GetRootNode()->GetChild(0)->GetChild(0)->GetName(), "leg");
    EXPECT_EQ(next.mScene->GetCharacterCount(), 1);
}

INSTANTIATE_TEST_SUITE_P(Forms, Poses,
                         testing::Values(eBinary6, eText6, eEncrypted6, eBinary, eText, eEncrypted));

TEST_F(Poses, TurningOffOptionCharacterOmitsPosesFromExportButNotFromImport)
{
    const KZemCharacterPose* pose = AddPose(scene, "crouch");
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    // The import option "Character" applies only to files of version 5. This test uses version 7.
    settings.SetBoolProp("Import|AdvOptGrp|FileFormat|Zem|Character", false);
    for (const bool isWritten : {true, false}) {
        settings.SetBoolProp("Export|AdvOptGrp|Zem|Character", isWritten);
        TestScene next;
        EXPECT_EQ(testScene.Save(name, eBinary), "");
        EXPECT_EQ(next.Load(name), "");
        EXPECT_EQ(next.mScene->GetCharacterPoseCount(), isWritten);
        if (isWritten) ExpectSame(*pose, *next.mScene->GetCharacterPose(0));
    }
    settings.SetBoolProp("Export|AdvOptGrp|Zem|Character", true);
    settings.SetBoolProp("Import|AdvOptGrp|FileFormat|Zem|Character", true);
}

TEST_F(Poses, SavingAndLoadingPoseCausesNoAdditionalChangesOfIOSettings)
{
    const KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    // Returns how often saving and loading the scene changes the settings.
    const auto countChanges = [&] {
        const int before = settings.GetUpdateId();
        EXPECT_EQ(testScene.Save(name, eText), "");
        EXPECT_EQ(TestScene().Load(name), "");
        return settings.GetUpdateId() - before;
    };
    // Some settings change even without a pose.
    const int withoutPose = countChanges();
    AddPose(scene, "crouch");
    EXPECT_EQ(countChanges(), withoutPose);
}

TEST_F(Poses, LoadRejectsPosesNestedTooDeeply)
{
    // Each pose contains a scene of its own. Here, this scene contains the next pose, and so on.
    std::string records;
    for (int i = 0; i < 1000; ++i)
        records += "SceneGenericPersistence: {\nPose: \"Pose::p\" {\nType: \"CharacterPose\"\nPoseScene: {\n";
    for (int i = 0; i < 1000; ++i) records += "}\n}\n}\n";
    folder.Write("poses.zem", "; ZEM 7.0.0 project file\nDefinitions: {\nObjectType: \"Pose\" {\n}\n}\n"
                              "Objects: {\nPose: 5, \"Pose::p\", \"CharacterPose\" {\nPoseScene: {\n" +
                                  records + "}\n}\n}\n");
    EXPECT_NE(testScene.Load(name), "");
    EXPECT_EQ(scene->GetCharacterPoseCount(), 0);
}

}  // namespace
