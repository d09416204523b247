// What each format keeps of one scene.

#include <gmock/gmock.h>

#include <filesystem>
#include <functional>

#include "tests/formats/formats_fixture.h"
#include "tests/zemioplugins/round_trip/scene_facts.h"
#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/system_unit.h"

namespace zemsdk_vq_infra {

namespace {

using Pose = SceneSnapshot::Pose;

struct KFormat {
    std::string mExtension;
    /// How a file shows the scene.
    Pose mPose;
    std::vector<std::string> mKeptParts;
    /// The facts, by how their keys start, that are the same.
    std::vector<std::string> mKeptFacts = {};
};

const std::vector<std::string> kAllParts = {"corners", "faces",  "normals", "UVs",    "colours", "pictures",
                                            "skins",   "shapes", "cameras", "lenses", "lights",  "suns"};

const KFormat kFormats[] = {
    {"zem", Pose::eDeforming, kAllParts, {""}},
    {"hrl", Pose::eStill, {"corners", "faces"}},
    {"wxs", Pose::eMoving, {"corners", "faces", "colours", "pictures", "cameras", "lights"}},
    {"obj", Pose::eStill, {"corners", "faces", "normals", "UVs", "colours", "pictures"}},
    {"dae", Pose::eDeforming, kAllParts},
};
const KFormat kVersion5 = {"zem", Pose::eDeforming, kAllParts, {"KZemCharacter dancer slot 0"}};

class EveryFormat : public FormatsFixture {
protected:
    EveryFormat()
    {
        // A save gives textures their videos.
        Export("first.zem", eBinary);
        Remember();
    }

    /// What the scene is to stay.
    void Remember()
    {
        mFacts = GatherFacts(*testScene.mScene);
        mNames.clear();
        for (int i = 0; KZemObject* member = testScene.mScene->GetSrcObject(i); ++i)
            mNames.emplace_back(member, member->GetName());
    }

    void Try(const KFormat& format, const std::function<void(const std::string&)>& exportTo)
    {
        const std::string name = "copy 50%d." + format.mExtension;
        exportTo(name);
        // Those that don't fit a format are encoded.
        for (const auto& [object, former] : mNames) object->SetName(former.c_str());
        const Facts after = GatherFacts(*testScene.mScene);
        EXPECT_EQ(FindMissing(mFacts, after) + FindMissing(after, mFacts), "");

        KZemScene* copy = KZemScene::Create(testScene.mManager.get(), "");
        if (format.mExtension != "zem") {
            // What a file doesn't tell is as the scene has it.
            copy->GetGlobalSettings().SetAxisSystem(testScene.mScene->GetGlobalSettings().GetAxisSystem());
            copy->GetGlobalSettings().SetSystemUnit(testScene.mScene->GetGlobalSettings().GetSystemUnit());
        }
        Import(name, copy);
        if (format.mExtension != "zem") {
            testScene.mScene->GetGlobalSettings().GetAxisSystem().ConvertScene(copy);
            testScene.mScene->GetGlobalSettings().GetSystemUnit().ConvertScene(copy);
        }
        // Such files begin when the first thing moves.
        const KTime start(format.mExtension == "wxs" ? KTime::kSecondTicks : 0);
        const SceneSnapshot original(*testScene.mScene, format.mPose), read(*copy, format.mPose, start);
        for (const std::string& part : format.mKeptParts) {
            EXPECT_GT(original.mParts.count(part), 0u) << part;
            EXPECT_EQ(FindDifferences(original, read, part), "");
        }
        for (const std::string& start : format.mKeptFacts) {
            Facts expected;
            for (const auto& [key, values] : mFacts) {
                if (key.rfind(start, 0) == 0) expected[key] = values;
            }
            EXPECT_FALSE(expected.empty());
            EXPECT_EQ(FindMissing(expected, GatherFacts(*copy)), "");
        }
        copy->Destroy();
    }

    /// Every format of the registry.
    void TryAll(const std::function<void(const std::string&, int)>& exportTo)
    {
        for (int format = 0; format < Formats().GetWriterFormatCount(); ++format) {
            const std::string extension = Formats().GetWriterFormatExtension(format);
            SCOPED_TRACE(Formats().GetWriterFormatDescription(format));
            const KFormat* row =
                std::find_if(std::begin(kFormats), std::end(kFormats),
                             [&](const KFormat& known) { return known.mExtension == extension; });
            ASSERT_NE(row, std::end(kFormats)) << "What does it keep?";
            Try(*row, [&](const std::string& name) { exportTo(name, format); });
        }
    }

private:
    Facts mFacts;
    std::vector<std::pair<KZemObject*, std::string>> mNames;
};

TEST_F(EveryFormat, KeepsWhatItPromisesAndLeavesTheOpenSceneAlone)
{
    TryAll([&](const std::string& name, int format) { Export(name, format); });
    // Version 5 knows surfaces in their older form alone.
    testScene.mScene->FindNodeByName("awning")->SetNodeAttribute(nullptr);
    Remember();
    for (const bool isBinary : {false, true}) {
        SCOPED_TRACE(testing::Message() << "version 5, binary: " << isBinary);
        Try(kVersion5, [&](const std::string& name) { ExportVersion5(name, isBinary); });
    }
}

TEST_F(EveryFormat, HoldsALeftHandedSceneAsItStands)
{
    using Axes = KZemAxisSystem;
    Axes(Axes::eUpZ, Axes::eFrontSecond, Axes::eLeftHanded).ConvertScene(testScene.mScene);
    // One that nobody has converted stands as its numbers say.
    testScene.mScene->FindNodeByName("mirrored")->SetDefaultS({2, 1, 1});
    Remember();
    for (const KFormat& format : kFormats) {
        // The native versions keep the numbers themselves.
        if (format.mExtension == "zem") continue;
        SCOPED_TRACE(format.mExtension);
        const int writer = Formats().FindWriterIDByExtension(format.mExtension.c_str());
        Try(format, [&](const std::string& name) { Export(name, writer); });
    }
}

TEST_F(EveryFormat, ShowsALeftHandedSceneInOtherProgramsAsItIs)
{
    const auto paint = [&](const KFormat& format) {
        const std::string name = "copy." + format.mExtension;
        Export(name, Formats().FindWriterIDByExtension(format.mExtension.c_str()));
        return SceneSnapshot(*Import(name), format.mPose);
    };
    std::vector<SceneSnapshot> expected;
    for (const KFormat& format : kFormats) expected.push_back(paint(format));
    using Axes = KZemAxisSystem;
    Axes(Axes::eUpZ, Axes::eFrontVector(-Axes::eFrontSecond), Axes::eLeftHanded)
        .ConvertScene(testScene.mScene);
    for (size_t i = 0; i < expected.size(); ++i) {
        if (kFormats[i].mExtension == "zem") continue;
        const SceneSnapshot shown = paint(kFormats[i]);
        for (const std::string& part : kFormats[i].mKeptParts)
            EXPECT_EQ(FindDifferences(expected[i], shown, part), "") << kFormats[i].mExtension;
    }
}

TEST_F(EveryFormat, HoldsWhatIsOutOfMemory)
{
    KZemScene& scene = *testScene.mScene;
    scene.SetPeripheral(TMPFILE_PERIPHERAL);
    TryAll([&](const std::string& name, int format) {
        const int count = scene.UnloadContent();
        EXPECT_GT(count, 0);
        Export(name, format);
        EXPECT_EQ(scene.LoadContent(), count);
    });
}

TEST_F(EveryFormat, RefusesASceneThatHasLostContent)
{
    testScene.mScene->SetPeripheral(NULL_PERIPHERAL);
    testScene.mScene->UnloadContent();
    for (int format = 0; format < Formats().GetWriterFormatCount(); ++format)
        EXPECT_NE(testScene.Save(folder + "lost", EForm(format)), "") << format;
}

TEST_F(EveryFormat, PicturesTravelInsideNativeFiles)
{
    // The text files of version 6 can't hold any.
    constexpr EForm kForms[] = {eBinary6, eEncrypted6, eBinary, eText, eEncrypted};
    const auto name = [](EForm form) { return "whole " + std::to_string(form) + ".zem"; };
    const SceneSnapshot original(*testScene.mScene, Pose::eStill);
    for (const EForm form : kForms) Export(name(form), form, nullptr, true);
    std::filesystem::remove_all(folder + "my maps");
    for (const EForm form : kForms) {
        KZemScene* copy = Import(name(form));
        EXPECT_EQ(FindDifferences(original, SceneSnapshot(*copy, Pose::eStill), "pictures"), "") << form;
        copy->Destroy();
    }
}

}  // namespace

}  // namespace zemsdk_vq_infra
