// Exports a scene in each format, and compares it with the imported file.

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
    /// The animation and deformations that the format supports.
    Pose mPose;
    std::vector<std::string> mKeptParts;
    /// The format keeps the facts whose keys start with one of these strings (see `GatherFacts`).
    std::vector<std::string> mKeptFacts = {};
};

const std::vector<std::string> kAllParts = {"corners", "faces",    "normals", "UVs",
                                            "colors",  "textures", "skins",   "shapes",
                                            "cameras", "lenses",   "lights",  "infinite lights"};

const KFormat kFormats[] = {
    {"zem", Pose::eAnimatedAndDeformed, kAllParts, {""}},
    {"hrl", Pose::eDefaultTake, {"corners", "faces"}},
    {"wxs", Pose::eAnimated, {"corners", "faces", "colors", "textures", "cameras", "lights"}},
    {"obj", Pose::eDefaultTake, {"corners", "faces", "normals", "UVs", "colors", "textures"}},
    {"dae", Pose::eAnimatedAndDeformed, kAllParts},
};
const KFormat kVersion5 = {"zem", Pose::eAnimatedAndDeformed, kAllParts, {"KZemCharacter dancer slot 0"}};

class EveryFormat : public FormatsFixture {
protected:
    EveryFormat()
    {
        // The first export creates videos for the textures.
        Export("first.zem", eBinary);
        StoreContent();
    }

    /// Stores the current content of the scene, which exports must not change.
    void StoreContent()
    {
        mFacts = GatherFacts(*testScene.mScene);
        mNames.clear();
        for (int i = 0; KZemObject* member = testScene.mScene->GetSrcObject(i); ++i)
            mNames.emplace_back(member, member->GetName());
    }

    /// Calls `exportTo` with a file name, and checks the scene and the exported file.
    void CheckExport(const KFormat& format, const std::function<void(const std::string&)>& exportTo)
    {
        const std::string name = "copy 50%d." + format.mExtension;
        exportTo(name);
        // Restore the old names, so that the comparison ignores changed names.
        for (const auto& [object, former] : mNames) object->SetName(former.c_str());
        const Facts after = GatherFacts(*testScene.mScene);
        EXPECT_EQ(FindMissing(mFacts, after) + FindMissing(after, mFacts), "");

        KZemScene* copy = KZemScene::Create(testScene.mManager.get(), "");
        if (format.mExtension != "zem") {
            // Files without axes or a unit are imported with those of the scene.
            copy->GetGlobalSettings().SetAxisSystem(testScene.mScene->GetGlobalSettings().GetAxisSystem());
            copy->GetGlobalSettings().SetSystemUnit(testScene.mScene->GetGlobalSettings().GetSystemUnit());
        }
        Import(name, copy);
        if (format.mExtension != "zem") {
            testScene.mScene->GetGlobalSettings().GetAxisSystem().ConvertScene(copy);
            testScene.mScene->GetGlobalSettings().GetSystemUnit().ConvertScene(copy);
        }
        // WXS files start with the first key, which is at -1 second in the scene.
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

    /// Calls `CheckExport` for each format of the registry.
    void CheckAllExports(const std::function<void(const std::string&, int)>& exportTo)
    {
        for (int format = 0; format < Formats().GetWriterFormatCount(); ++format) {
            const std::string extension = Formats().GetWriterFormatExtension(format);
            SCOPED_TRACE(Formats().GetWriterFormatDescription(format));
            const KFormat* row =
                std::find_if(std::begin(kFormats), std::end(kFormats),
                             [&](const KFormat& known) { return known.mExtension == extension; });
            ASSERT_NE(row, std::end(kFormats)) << "Add this format to `kFormats`.";
            CheckExport(*row, [&](const std::string& name) { exportTo(name, format); });
        }
    }

private:
    Facts mFacts;
    std::vector<std::pair<KZemObject*, std::string>> mNames;
};

TEST_F(EveryFormat, ExportedFileKeepsSupportedContentAndSceneIsUnchanged)
{
    // `CheckAllExports` exports the scene in each format, imports the file and compares the content that the
    // format supports. It also checks that the export hasn't changed the scene, apart from names.
    CheckAllExports([&](const std::string& name, int format) { Export(name, format); });
    // Version 5 doesn't support surfaces of the class `KZemNurbsSurface`, so remove this surface from its
    // node.
    testScene.mScene->FindNodeByName("awning")->SetNodeAttribute(nullptr);
    // The scene has changed, so store its new content for the comparison.
    StoreContent();
    // `CheckExport` does the same as `CheckAllExports`, but for a single format.
    for (const bool isBinary : {false, true}) {
        SCOPED_TRACE(testing::Message() << "version 5, binary: " << isBinary);
        CheckExport(kVersion5, [&](const std::string& name) { ExportVersion5(name, isBinary); });
    }
}

TEST_F(EveryFormat, LeftHandedSceneIsSameAfterExportAndImport)
{
    using Axes = KZemAxisSystem;
    Axes(Axes::eUpZ, Axes::eFrontSecond, Axes::eLeftHanded).ConvertScene(testScene.mScene);
    // The conversion multiplies the scaling of the root node's children by -1. Give one of them a positive
    // scaling, like the nodes of a scene that was built with left-handed axes.
    testScene.mScene->FindNodeByName("mirrored")->SetDefaultS({2, 1, 1});
    // The scene has changed, so store its new content for the comparison.
    StoreContent();
    for (const KFormat& format : kFormats) {
        // Native files store the values unchanged.
        if (format.mExtension == "zem") continue;
        SCOPED_TRACE(format.mExtension);
        const int writer = Formats().FindWriterIDByExtension(format.mExtension.c_str());
        // `CheckExport` exports the scene, imports the file and compares the two scenes.
        CheckExport(format, [&](const std::string& name) { Export(name, writer); });
    }
}

TEST_F(EveryFormat, LeftHandedAxesDontChangeContentOfForeignFiles)
{
    // Exports the scene, imports the file into a new scene, and returns the visible content of the new scene.
    const auto exportAndImport = [&](const KFormat& format) {
        const std::string name = "copy." + format.mExtension;
        Export(name, Formats().FindWriterIDByExtension(format.mExtension.c_str()));
        return SceneSnapshot(*Import(name), format.mPose);
    };
    std::vector<SceneSnapshot> expected;
    for (const KFormat& format : kFormats) expected.push_back(exportAndImport(format));
    using Axes = KZemAxisSystem;
    Axes(Axes::eUpZ, Axes::eFrontVector(-Axes::eFrontSecond), Axes::eLeftHanded)
        .ConvertScene(testScene.mScene);
    for (size_t i = 0; i < expected.size(); ++i) {
        // Skip native files, since they store the scene in its own axes.
        if (kFormats[i].mExtension == "zem") continue;
        // Compare the parts that the format supports, such as normals or lights.
        const SceneSnapshot imported = exportAndImport(kFormats[i]);
        for (const std::string& part : kFormats[i].mKeptParts)
            EXPECT_EQ(FindDifferences(expected[i], imported, part), "") << kFormats[i].mExtension;
    }
}

TEST_F(EveryFormat, ExportIncludesUnloadedContent)
{
    // This peripheral stores unloaded content, such as the control points of meshes, in temporary files.
    KZemScene& scene = *testScene.mScene;
    scene.SetPeripheral(TMPFILE_PERIPHERAL);
    // `CheckAllExports` runs this code for each format, imports the exported file and compares the two
    // scenes.
    CheckAllExports([&](const std::string& name, int format) {
        const int count = scene.UnloadContent();
        EXPECT_GT(count, 0);
        Export(name, format);
        // After the export, the content is still unloaded. So as many objects can be loaded now as were
        // unloaded before.
        EXPECT_EQ(scene.LoadContent(), count);
    });
}

TEST_F(EveryFormat, ExportFailsIfUnloadedContentIsLost)
{
    // This peripheral discards all content that is unloaded.
    testScene.mScene->SetPeripheral(NULL_PERIPHERAL);
    testScene.mScene->UnloadContent();
    // `Save` returns the error message, or an empty string if there is no error.
    for (int format = 0; format < Formats().GetWriterFormatCount(); ++format)
        EXPECT_NE(testScene.Save(folder + "lost", EForm(format)), "") << format;
}

TEST_F(EveryFormat, ImportRestoresImagesEmbeddedInNativeFiles)
{
    // ASCII files of version 6 can't contain images.
    constexpr EForm kForms[] = {eBinary6, eEncrypted6, eBinary, eText, eEncrypted};
    const auto name = [](EForm form) { return "whole " + std::to_string(form) + ".zem"; };
    const SceneSnapshot original(*testScene.mScene, Pose::eDefaultTake);
    // The last argument embeds the images.
    for (const EForm form : kForms) Export(name(form), form, nullptr, true);
    // Delete the original images.
    platform::DeleteFolder(folder + "my maps", true);
    for (const EForm form : kForms) {
        // The textures of the imported scene have to refer to images with the same content.
        KZemScene* copy = Import(name(form));
        EXPECT_EQ(FindDifferences(original, SceneSnapshot(*copy, Pose::eDefaultTake), "textures"), "")
            << form;
        copy->Destroy();
    }
}

}  // namespace

}  // namespace zemsdk_vq_infra
