// Tests images that are embedded in scene files. When such a file is imported, its images are extracted,
// usually to the media folder next to the file. Later changes of the scene must not lose these images.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <utility>

#include "tests/attributes/manager_fixture.h"
#include "tests/system/environment.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/import_file.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/core/clone_manager.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

/// The binary formats of versions 6 and 7.
constexpr int kFormats[] = {0, 3};

/// The names of textures, with the content of their images.
using Images = std::set<std::pair<std::string, std::string>>;

class SceneImages : public ManagerFixture {
protected:
    ~SceneImages() override { SetEmbedded(false); }

    static void SetEmbedded(bool isOn)
    {
        KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|EMBEDDED", isOn);
    }

    void Save(KZemDocument* document, const std::string& file, int format, bool isEmbedded = true)
    {
        std::filesystem::create_directories(std::filesystem::path(folder / file).parent_path());
        SetEmbedded(isEmbedded);
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        exporter->SetFileFormat(format);
        EXPECT_TRUE(exporter->Initialize((folder / file).c_str()) && exporter->Export(document)) << file;
        exporter->Destroy();
    }

    KZemScene* Load(const std::string& file)
    {
        KZemScene* scene = KZemScene::Create(manager, "");
        KZemImporter* importer = KZemImporter::Create(manager, "");
        EXPECT_TRUE(importer->Initialize((folder / file).c_str()) && importer->Import(scene)) << file;
        importer->Destroy();
        return scene;
    }

    /// Adds a texture with the name `picture`, and writes its image. The image contains only the string
    /// `picture`.
    KZemTexture* AddTexture(KZemDocument* document, const std::string& picture)
    {
        KZemTexture* texture = KZemTexture::Create(document, picture.c_str());
        texture->SetFileName(folder.Write("pictures/" + picture + "/skin.png", picture).c_str());
        return texture;
    }

    /// Saves a scene with one material and its embedded image, and deletes the original image file.
    void SaveWithEmbeddedImage(const std::string& file, const std::string& picture, int format)
    {
        KZemScene* scene = KZemScene::Create(manager, "");
        KZemSurfacePhong* material = KZemSurfacePhong::Create(scene, "paint");
        material->GetDiffuseColor().ConnectSrcObject(AddTexture(scene, picture));
        Save(scene, file, format);
        scene->Destroy();
        std::filesystem::remove_all(folder / "pictures");
    }

    /// Returns the name of each texture with the content of its image.
    Images ReadImages(const KZemDocument* document)
    {
        Images images;
        for (int i = 0; i < document->GetSrcObjectCount(KZemTexture::ClassId); ++i) {
            auto* texture = KZemCheckedCast<KZemTexture>(document->GetSrcObject(KZemTexture::ClassId, i));
            const std::string path = texture->GetFileName().Buffer();
            const std::string home = folder / "";
            images.emplace(texture->GetName(),
                           path.rfind(home, 0) == 0 ? folder.Read(path.substr(home.size())) : path);
        }
        return images;
    }

    TemporaryFolder folder;
};

}  // namespace

TEST_F(SceneImages, ImagesAreKeptWhenMaterialIsMovedOrClonedToOtherScene)
{
    // Move or clone a material to another scene, and destroy its original scene. The embedded image of the
    // material must be kept.
    //
    // `eLetGoFirst` means that the material is removed from its scene before it is added to the other one.
    enum EWay { eMoved, eClonedDeep, eClonedByReference, eLetGoFirst };
    for (const int format : kFormats) {
        for (const EWay way : {eMoved, eClonedDeep, eClonedByReference, eLetGoFirst}) {
            SCOPED_TRACE(std::to_string(format) + ", EWay " + std::to_string(way));
            // Write two scene files, each with a texture and an embedded image.
            SaveWithEmbeddedImage("a/scene.zem", "a", format);
            SaveWithEmbeddedImage("b/scene.zem", "b", format);
            KZemScene* target = Load("a/scene.zem");
            KZemScene* source = Load("b/scene.zem");
            KZemObject* paint = source->FindSrcObject(KZemSurfacePhong::ClassId, "paint");
            if (way == eLetGoFirst) source->DisconnectSrcObject(paint);
            if (way == eMoved || way == eLetGoFirst) {
                target->ConnectSrcObject(paint);
            } else {
                KCloneZemObject(paint, target, KZemCloneManager::eConnectToClones, 0,
                                way == eClonedDeep ? KZemObject::eDeepClone : KZemObject::eReferenceClone,
                                KZemCriteria(), 255);
            }
            source->Destroy();
            // The name of each texture, with the content of its image.
            EXPECT_EQ(ReadImages(target), (Images{{"a", "a"}, {"b", "b"}}));
            Save(target, "c/scene.zem", format);
            target->Destroy();
            for (const char* old : {"a", "b"}) std::filesystem::remove_all(folder / old);
            EXPECT_EQ(ReadImages(Load("c/scene.zem")), (Images{{"a", "a"}, {"b", "b"}}));
        }
    }
}

TEST_F(SceneImages, ImagesAreStillFoundAfterSetSceneInfo)
{
    // A scene must still find its extracted images if a host removes or replaces its scene info.
    //
    // `info` is the new scene info: "none" only removes it, "new" sets an empty one, and "that of another
    // scene" sets a copy of the one from `other`. `isEmbedded` is true if the images are embedded again.
    for (const int format : kFormats) {
        for (const bool isEmbedded : {false, true}) {
            for (const char* info : {"none", "new", "that of another scene"}) {
                SCOPED_TRACE(std::to_string(format) + ", scene info: " + info);
                SaveWithEmbeddedImage("a/scene.zem", "a", format);
                SaveWithEmbeddedImage("b/scene.zem", "b", format);
                KZemScene* scene = Load("a/scene.zem");
                KZemScene* other = Load("b/scene.zem");
                scene->SetSceneInfo(nullptr);
                if (*info == 'n' && info[1] == 'e')
                    scene->SetSceneInfo(KZemDocumentInfo::Create(manager, ""));
                if (*info == 't')
                    scene->SetSceneInfo(other->GetSceneInfo()->TypedClone(nullptr, KZemObject::eDeepClone));
                Save(scene, "c/scene.zem", format, isEmbedded);
                // The name of the texture, with the content of its image.
                EXPECT_EQ(ReadImages(scene), (Images{{"a", "a"}}));
                EXPECT_EQ(ReadImages(Load("c/scene.zem")), (Images{{"a", "a"}}));
            }
        }
    }
}

TEST_F(SceneImages, ImagesOfOpenSceneAreNotOverwrittenByImportOfNewerFile)
{
    for (const int format : kFormats) {
        SaveWithEmbeddedImage("a/scene.zem", "old", format);
        KZemScene* open = Load("a/scene.zem");
        // Replace the file. The new scene has a different image with the same file name.
        SaveWithEmbeddedImage("a/scene.zem", "new", format);
        // The name of the texture, with the content of its image.
        EXPECT_EQ(ReadImages(Load("a/scene.zem")), (Images{{"new", "new"}}));
        EXPECT_EQ(ReadImages(open), (Images{{"old", "old"}}));
    }
}

TEST_F(SceneImages, ImagesUsedByOtherFileAreNotOverwrittenByImportOfNewerFile)
{
    for (const int format : kFormats) {
        SaveWithEmbeddedImage("a/scene.zem", "old", format);
        KZemScene* scene = Load("a/scene.zem");
        // This file refers to the image that was extracted from "scene.zem".
        Save(scene, "a/other.zem", format, false);
        scene->Destroy();
        // Replace "scene.zem". The new scene has a different image with the same file name.
        SaveWithEmbeddedImage("a/scene.zem", "new", format);
        // The name of the texture, with the content of its image.
        EXPECT_EQ(ReadImages(Load("a/scene.zem")), (Images{{"new", "new"}})) << format;
        EXPECT_EQ(ReadImages(Load("a/other.zem")), (Images{{"old", "old"}})) << format;
    }
}

TEST_F(SceneImages, ImagesInTemporaryFolderAreCopiedWhenSceneIsSaved)
{
    const std::string temporary = folder / "temporary";
    const TemporaryFilesIn temporaryFiles(temporary);
    const int collada = manager->GetIOPluginRegistry()->FindWriterIDByDescription("Collada DAE (*.dae)");
    for (const int format : kFormats) {
        std::filesystem::create_directory(temporary);
        SaveWithEmbeddedImage("a/scene.zem", "a", format);
        // Write a file with the name of the media folder. The importer then can't create this folder, and
        // extracts the image to the temporary folder.
        std::filesystem::remove_all(folder / "a/scene.zmf");
        folder.Write("a/scene.zmf");
        KZemScene* scene = Load("a/scene.zem");
        const std::string picture = scene->GetTexture(0)->GetFileName().Buffer();
        EXPECT_EQ(picture.rfind(temporary, 0), 0u) << picture;
        // Save the scene without embedding the image. The saved files must refer to a copy of the image,
        // because the temporary folder is deleted afterwards.
        Save(scene, "b/scene.zem", format, false);
        Save(scene, "b/scene.dae", collada, false);
        EXPECT_EQ(scene->GetTexture(0)->GetFileName().Buffer(), picture);
        EXPECT_EQ(folder.Read("b/scene.dae").find("/temporary/"), std::string::npos);
        std::filesystem::remove_all(temporary);
        // The name of the texture, with the content of its image.
        EXPECT_EQ(ReadImages(Load("b/scene.zem")), (Images{{"a", "a"}})) << format;
        // Save the scene once more, although the temporary folder doesn't exist any more. Skip this for
        // version 7, because its reader gives extracted images names that are relative to the media folder.
        if (format != kFormats[0]) continue;
        Save(scene, "b/scene.zem", format, false);
        EXPECT_EQ(ReadImages(Load("b/scene.zem")), (Images{{"a", "a"}})) << "saved once more";
    }
}

TEST_F(SceneImages, SaveKeepsFileNamesOfOtherImagesIfOneIsTooLargeToEmbed)
{
    for (const int format : kFormats) {
        KZemScene* scene = KZemScene::Create(manager, "");
        AddTexture(scene, "large");
        // An image with 3 GB is too large for a scene file.
        std::filesystem::resize_file(folder / "pictures/large/skin.png", uintmax_t(3) << 30);
        // This image is next to the scene file. Its video has only a relative file name.
        folder.Write("a/near.png", "near");
        KZemVideo* near = KZemVideo::Create(scene, "near");
        near->SetRelativeFileName("near.png");
        Save(scene, "a/scene.zem", format);
        EXPECT_STREQ(near->GetRelativeFileName(), "near.png") << format;
        EXPECT_EQ(near->GetFileName().Buffer(), std::string()) << format;
        scene->Destroy();
    }
}

TEST_F(SceneImages, ImagesOfNestedDocumentsAndClonesAreEmbedded)
{
    // The scene contains a texture, two clones of it, and a document with another texture. The clone
    // "changed" has an image of its own.
    for (const int format : kFormats) {
        KZemScene* scene = KZemScene::Create(manager, "");
        KZemTexture* texture = AddTexture(scene, "a");
        texture->TypedClone(scene, KZemObject::eReferenceClone)->SetName("same");
        KZemTexture* changed = texture->TypedClone(scene, KZemObject::eReferenceClone);
        changed->SetName("changed");
        changed->SetFileName(folder.Write("pictures/b/skin.png", "b").c_str());
        AddTexture(KZemDocument::Create(scene, "inner"), "c");
        Save(scene, "a/scene.zem", format);
        // The save hasn't added a video to the clone.
        EXPECT_EQ(changed->GetSrcObjectCount(KZemVideo::ClassId), 0);
        // The images must now come from the scene file.
        std::filesystem::remove_all(folder / "pictures");

        KZemScene* read = Load("a/scene.zem");
        // The name of each texture, with the content of its image.
        EXPECT_EQ(ReadImages(read), (Images{{"a", "a"}, {"changed", "b"}, {"same", "a"}})) << format;
        const auto* inner = KZemCheckedCast<KZemDocument>(read->FindSrcObject("inner"));
        ASSERT_NE(inner, nullptr) << format;
        EXPECT_EQ(ReadImages(inner), (Images{{"c", "c"}})) << format;
    }
}

TEST_F(SceneImages, ImagesOfLightsAndTheirClonesAreEmbedded)
{
    // The saved document is a library with a light, a scene with a clone of this light, or a scene with both
    // the light and its clone.
    enum EWhat { eLibrary, eSceneWithClone, eSceneWithLightAndClone };
    for (const int format : kFormats) {
        for (const EWhat what : {eLibrary, eSceneWithClone, eSceneWithLightAndClone}) {
            SCOPED_TRACE(std::to_string(format) + ", " + std::to_string(what));
            KZemLibrary* library = KZemLibrary::Create(manager, "lamps");
            KZemScene* scene = KZemScene::Create(manager, "room");
            KZemDocument* home =
                what == eSceneWithLightAndClone ? static_cast<KZemDocument*>(scene) : library;
            KZemLight* lamp = KZemLight::Create(home, "lamp");
            lamp->SetFileName(folder.Write("pictures/leaves.png", "leaves").c_str());
            if (what == eLibrary) {
                Save(library, "sent.zem", format);
            } else {
                Save(library, "lamps.zem", format, false);
                KZemLight* clone = lamp->TypedClone(scene, KZemObject::eReferenceClone);
                for (int i = 0; i < 2; ++i)
                    KZemNode::Create(scene->GetRootNode(), "")->SetNodeAttribute(clone);
                const int members = scene->GetMemberCount();
                Save(scene, "sent.zem", format);
                // Apart from an additional video for the image, the save leaves the scene unchanged.
                EXPECT_EQ(clone->FileName.GetValueInheritType(), eInheritTypeInherit);
                EXPECT_LE(scene->GetMemberCount(), members + 1);
            }
            scene->Destroy();
            library->Destroy();
            // The image must now come from the file "sent.zem".
            for (const char* gone : {"pictures", "lamps.zem"}) std::filesystem::remove_all(folder / gone);

            KZemScene* sent = Load("sent.zem");
            const KZemLight* light = KZemCheckedCast<KZemLight>(sent->GetSrcObject(KZemLight::ClassId));
            ASSERT_TRUE(light);
            std::string picture;
            EXPECT_TRUE(platform::ReadFile(light->FileName.Get().Buffer(), picture));
            EXPECT_EQ(picture, "leaves");
            sent->Destroy();
            std::filesystem::remove_all(folder / "sent.zmf");
        }
    }
}

TEST_F(SceneImages, ImportCreatesNoFilesIfNoImageIsEmbedded)
{
    for (const int format : kFormats) {
        KZemScene* scene = KZemScene::Create(manager, "");
        AddTexture(scene, "wood");
        Save(scene, "a.zem", format, false);
        const auto changed = std::filesystem::last_write_time(folder.Path());
        Load("a.zem");
        // This time changes when a file is created in the folder.
        EXPECT_EQ(std::filesystem::last_write_time(folder.Path()), changed) << format;
    }
}

TEST_F(SceneImages, ImagesWithRelativeNamesAreFoundAfterSaveInOtherFolder)
{
    for (const int format : kFormats) {
        KZemScene* scene = KZemScene::Create(manager, "");
        Save(scene, "a/scene.zem", format);
        folder.Write("a/maps/skin.png", "a");
        KZemVideo* video = KZemVideo::Create(scene, "skin");
        // This name is relative to the folder of the scene, "a".
        video->SetFileName("maps/skin.png");
        KZemTexture::Create(scene, "a")->ConnectSrcObject(video);
        KZemLight* light = KZemLight::Create(scene, "lamp");
        light->FileName.Set("maps/skin.png");
        // Save the scene in the folder "b", without embedding the image.
        Save(scene, "b/scene.zem", format, false);
        // The name of the texture, with the content of its image.
        EXPECT_EQ(ReadImages(Load("b/scene.zem")), (Images{{"a", "a"}})) << format;
        // The save has made the file name of the light absolute.
        EXPECT_EQ(light->FileName.Get().Buffer(), folder / "a/maps/skin.png") << format;
    }
}

TEST_F(SceneImages, ImportFromOtherFolderKeepsImagesWithRelativeNames)
{
    // The image name "skin.png" is relative to the folder of the scene, "a". After a model is imported into
    // the scene from "b", the name must not lead to the image there.
    for (const int format : kFormats) {
        KZemScene* scene = KZemScene::Create(manager, "");
        Save(scene, "a/scene.zem", format);
        folder.Write("a/skin.png", "a");
        KZemVideo* video = KZemVideo::Create(scene, "skin");
        video->SetFileName("skin.png");
        KZemTexture::Create(scene, "a")->ConnectSrcObject(video);
        // Another image with the same name is next to the imported file.
        folder.Write("b/skin.png", "b");
        folder.Write("b/model.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
        EXPECT_TRUE(ImportFile(scene, folder / "b/model.obj", manager));
        Save(scene, "c/scene.zem", format);
        // The name of the texture, with the content of its image.
        EXPECT_EQ(ReadImages(Load("c/scene.zem")), (Images{{"a", "a"}})) << format;
    }
}

TEST_F(SceneImages, RelativeNamesAddedAfterImportAreRelativeToImportedFile)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemVideo* early = KZemVideo::Create(manager, "early");
    KZemVideo* inside = KZemVideo::Create(scene, "inside");
    early->SetFileName("skin.png");
    Save(scene, "a/scene.zem", 0);
    // Imports a model from the folder `place` into the scene. An image "skin.png" is next to the model.
    const auto add = [&](const std::string& place) {
        folder.Write(place + "/skin.png", place);
        folder.Write(place + "/model.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
        EXPECT_TRUE(ImportFile(scene, folder / (place + "/model.obj"), manager));
    };
    // After this import, relative names in the scene are relative to the folder "b".
    add("b");
    scene->ConnectSrcObject(early);
    inside->SetFileName("skin.png");
    // Further imports from other folders don't change which image the videos use.
    add("c");
    add("d");
    for (const KZemVideo* video : {early, inside})
        EXPECT_EQ(std::string(video->GetFileName()), folder / "b/skin.png") << video->GetName();
}

TEST_F(SceneImages, ImagesOfTextureMovedWithoutItsVideoAreEmbedded)
{
    for (const int format : kFormats) {
        KZemScene* scene = KZemScene::Create(manager, "");
        KZemVideo* video = KZemVideo::Create(scene, "skin");
        video->SetFileName(folder.Write("pictures/skin.png", "a").c_str());
        KZemTexture* moving = KZemTexture::Create(scene, "a");
        for (KZemTexture* texture : {moving, KZemTexture::Create(scene, "staying")})
            texture->ConnectSrcObject(video);
        // The video stays in the first scene, because another texture still uses it.
        KZemScene* target = KZemScene::Create(manager, "");
        target->ConnectSrcObject(moving);
        Save(target, "a/scene.zem", format);
        // The save has created another video for the moved texture.
        EXPECT_EQ(moving->GetSrcObjectCount(KZemVideo::ClassId), 1);
        std::filesystem::remove_all(folder / "pictures");
        // The name of the texture, with the content of its image.
        EXPECT_EQ(ReadImages(Load("a/scene.zem")), (Images{{"a", "a"}})) << format;
    }
}

TEST_F(SceneImages, ImagesOfNestedDocumentsKeepRelativeNamesAfterSave)
{
    // The image is next to the scene file. Its video is in a document within the scene.
    for (const int format : kFormats) {
        KZemScene* scene = KZemScene::Create(manager, "");
        Save(scene, "a/scene.zem", format);
        folder.Write("a/skin.png", "a");
        KZemVideo* video = KZemVideo::Create(KZemDocument::Create(scene, "inner"), "skin");
        video->SetFileName("skin.png");
        Save(scene, "a/scene.zem", format);
        EXPECT_EQ(std::string(video->GetFileName()), "skin.png") << format;
    }
}
