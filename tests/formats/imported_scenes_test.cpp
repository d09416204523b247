// Saves scenes from other formats as native files, and imports several files into one scene.

#include <gmock/gmock.h>

#include "tests/formats/formats_fixture.h"
#include "zemfilesdk/base/file.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

namespace {

using Pose = SceneSnapshot::Pose;

constexpr const char* kOtherFiles[] = {"scene.obj", "scene.hrl", "scene.wxs", "scene.dae", "five.zem"};

class ImportedScenes : public FormatsFixture {
protected:
    ImportedScenes()
    {
        for (const std::string name : kOtherFiles) {
            const std::string extension = name.substr(name.find('.') + 1);
            if (extension == "zem")
                ExportVersion5(name, true);
            else
                Export(name, Formats().FindWriterIDByExtension(extension.c_str()));
        }
    }

    /// Lists the entries that only one of the snapshots contains.
    static std::string Compare(const SceneSnapshot& expected, const SceneSnapshot& found)
    {
        std::string lines;
        for (const auto& [part, entries] : expected.mParts) lines += FindDifferences(expected, found, part);
        std::string added;
        for (const auto& [part, entries] : found.mParts) added += FindDifferences(found, expected, part);
        return lines + (added.empty() ? "" : "added:\n" + added);
    }
};

TEST_F(ImportedScenes, SavingImportedSceneAsNativeFileKeepsItsContent)
{
    // The files in `kOtherFiles` contain the test scene: one file in each foreign format, and a native file
    // of version 5.
    for (const char* name : kOtherFiles) {
        KZemScene* scene = Import(name);
        // A `SceneSnapshot` contains the visible content of a scene, here without and with animation.
        // `Compare` lists the differences between two snapshots.
        const SceneSnapshot defaultPose(*scene, Pose::eDefaultTake),
            animation(*scene, Pose::eAnimatedAndDeformed);
        EXPECT_FALSE(defaultPose.mParts.at("corners").empty());
        for (const EForm form : {eBinary6, eBinary, eText6, eText}) {
            SCOPED_TRACE(testing::Message() << name << " " << form);
            // Save the scene, and continue with the scene that is imported from the new file.
            Export("saved.zem", form, scene);
            scene->Destroy();
            scene = Import("saved.zem");
            EXPECT_EQ(Compare(defaultPose, SceneSnapshot(*scene, Pose::eDefaultTake)), "");
            EXPECT_EQ(Compare(animation, SceneSnapshot(*scene, Pose::eAnimatedAndDeformed)), "");
        }
        scene->Destroy();
    }
}

TEST_F(ImportedScenes, ImportFromStreamReadsSameMeshPositionsAsImportFromFile)
{
    // Each file is imported by its name and from a stream. `kOtherFiles` contains a file in each foreign
    // format, and a native file of version 5. "six.zem" is an encrypted file of version 6.
    Export("six.zem", eEncrypted6);
    std::vector<std::string> names(std::begin(kOtherFiles), std::end(kOtherFiles));
    names.push_back("six.zem");
    for (const std::string& name : names) {
        SCOPED_TRACE(name);
        KZemScene *named = Import(name), *streamed = KZemScene::Create(testScene.mManager.get(), "");
        auto stream = std::make_unique<KFile>();
        ASSERT_TRUE(stream->Open((folder + name).c_str(), "rb"));
        KZemImporter* importer = KZemImporter::Create(testScene.mManager.get(), "");
        const std::string extension = name.substr(name.find('.') + 1);
        importer->SetFileFormat(Formats().FindReaderIDByExtension(extension.c_str()));
        EXPECT_TRUE(importer->Initialize(stream.release()) && importer->Import(streamed));
        // Compare the positions of all polygon corners.
        const SceneSnapshot expected(*named, Pose::eAnimatedAndDeformed),
            found(*streamed, Pose::eAnimatedAndDeformed);
        EXPECT_EQ(FindDifferences(expected, found, "corners") + FindDifferences(found, expected, "corners"),
                  "");
        for (KZemObject* object : std::initializer_list<KZemObject*>{importer, named, streamed})
            object->Destroy();
    }
}

TEST_F(ImportedScenes, ImportKeepsTexturesAndMaterialsOfMeshesAlreadyInScene)
{
    // The import adds the content of these files to the scene. The scene already contains a mesh, whose
    // texture and material must not change.
    for (const char* name : {"scene.obj", "scene.wxs", "scene.dae"}) {
        SCOPED_TRACE(name);
        KZemScene* scene = KZemScene::Create(testScene.mManager.get(), "");
        KZemMesh* mesh = KZemMesh::Create(scene, "");
        KZemNode::Create(scene->GetRootNode(), "")->SetNodeAttribute(mesh);
        mesh->GetNode()->AddMaterial(KZemSurfaceMaterial::Create(scene, "own"));
        mesh->InitMaterialIndices(KZemLayerElement::eAllSame);
        auto* textures = KZemLayerElementTexture::Create(mesh, "");
        textures->SetMappingMode(KZemLayerElement::eAllSame);
        textures->GetDirectArray().Add(KZemTexture::Create(scene, ""));
        textures->GetIndexArray().Add(0);
        mesh->GetLayer(0)->SetTextures(KZemLayerElement::eDiffuseTextures, textures);

        Import(name, scene);
        EXPECT_EQ(mesh->GetLayer(0)->GetDiffuseTextures(), textures);
        EXPECT_STREQ(mesh->GetNode()->GetMaterial(0)->GetName(), "own");
        scene->Destroy();
    }
}

TEST_F(ImportedScenes, NativeFileReplacesContentOfSceneAndForeignFileIsAddedToIt)
{
    Export("six.zem", eBinary6);
    Export("seven.zem", eBinary);
    std::vector<std::string> names(std::begin(kOtherFiles), std::end(kOtherFiles));
    names.insert(names.end(), {"six.zem", "seven.zem"});
    // Two files are imported into the same scene. The second file is either the same as the first, or the
    // next one in the list.
    for (size_t i = 0; i < names.size(); ++i) {
        for (const size_t next : {i, (i + 1) % names.size()}) {
            SCOPED_TRACE(names[i] + " and " + names[next]);
            KZemScene *scene = Import(names[i]), *other = Import(names[next]);
            const bool isAdded = names[next].find(".zem") == std::string::npos;
            // These two formats have their own axes and unit. If such a file is added to a scene, its content
            // is converted to those of the scene. So the expected content has to be converted too.
            if (names[next] == "scene.dae" || names[next] == "scene.wxs") {
                scene->GetGlobalSettings().GetAxisSystem().ConvertScene(other);
                scene->GetGlobalSettings().GetSystemUnit().ConvertScene(other);
            }
            const SceneSnapshot first(*scene, Pose::eAnimatedAndDeformed),
                second(*other, Pose::eAnimatedAndDeformed);
            // The expected content of the scene after both imports. If the second file is native, this is
            // only the content of the second file.
            SceneSnapshot sum = second;
            for (const auto& [part, entries] : first.mParts) {
                if (isAdded) sum.mParts[part].insert(sum.mParts[part].end(), entries.begin(), entries.end());
            }
            KZemScene* both = Import(names[next], Import(names[i]));
            EXPECT_EQ(Compare(sum, SceneSnapshot(*both, Pose::eAnimatedAndDeformed)), "");

            both->Destroy();
            other->Destroy();
            // The first scene hasn't been changed by the other imports.
            EXPECT_EQ(Compare(first, SceneSnapshot(*scene, Pose::eAnimatedAndDeformed)), "");
            scene->Destroy();
        }
    }
}

}  // namespace

}  // namespace zemsdk_vq_infra
