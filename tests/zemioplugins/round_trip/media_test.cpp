// Images and thumbnails in native files. Also checks that saving and opening scenes keeps the user's own
// files.

#include <gmock/gmock.h>

#include <optional>
#include <random>
#include <regex>

#include "tests/system/disk_limit.h"
#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/test_scene.h"
#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/io/asset_writer.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/paths.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/images/image_converter.h"
#include "zemfilesdk/shading/images/thumbnail.h"
#include "zemfilesdk/shading/images/tiff_media.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/on_exit_p.h"

using namespace zemsdk_vq_infra;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace {

using Files = std::map<std::string, std::string>;

std::string BytesOf(const char* path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string Noise(size_t size)
{
    std::mt19937 random(1);
    std::string bytes(size, 0);
    for (char& byte : bytes) byte = char(random());
    return bytes;
}

template <class T>
T* Find(const TestScene& testScene, const std::string& name)
{
    for (int i = 0; KZemObject* object = testScene.mScene->GetSrcObject(T::ClassId, i); ++i) {
        if (name == object->GetName()) return KZemCheckedCast<T>(object);
    }
    return nullptr;
}

/// Makes the folder and everything in it read-only.
void Protect(const std::string& folder)
{
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        fs::permissions(entry, fs::perms::owner_write, fs::perm_options::remove);
    fs::permissions(folder, fs::perms::owner_write, fs::perm_options::remove);
}

class Media : public testing::Test {
protected:
    void AddTexture(const std::string& textureName, const std::string& path)
    {
        KZemTexture::Create(testScene.mScene, textureName.c_str())->SetFileName(path.c_str());
    }

    /// Returns the paths and the content of all files, except scenes and files in their media folders.
    Files UsersFiles() const
    {
        Files files;
        for (const auto& entry : fs::recursive_directory_iterator(folder.Path())) {
            const std::string path = entry.path().generic_u8string();
            if (entry.is_regular_file() && path.find(".zmf/") == path.npos &&
                entry.path().extension() != ".zem")
                files[path] = BytesOf(path.c_str());
        }
        return files;
    }

    /// Writes a scene with an embedded file and the video "v". The video refers to two files, and the second
    /// one, `url`, is embedded as `fileName`.
    std::string WriteSceneWith(const std::string& fileName, const std::string& content,
                               const std::string& url)
    {
        return folder.Write("home/scene.zem", R"(; ZEM 7.0.0 project file
Definitions: {
ObjectType: "Video" {
}
}
Objects: {
Video: 1, "Video::v", "Clip" {
Properties70: {
P: "Path", "KString", "XRefUri", "", "first.png|)" +
                                                  url + R"("
}
}
}
Embedding: {
File: {
Filename: ")" + fileName + "\"\n" + content + R"(
Consumers: {
Consumer: 1, "Path", 1
Consumer: 1, "Path", 7
Consumer: 2, "Path", 0
}
}
File: {
Filename: "last"
Content: 0 {
}
}
}
)");
    }

    /// A record for `WriteSceneWith`. The embedded file contains the text "new".
    static constexpr const char* kContent = "Content: 3 {\nBinaryData: \"bmV3\"\n}";

    TemporaryFolder folder;
    TestScene testScene;
    const std::string name = (fs::create_directory(folder / "home"), folder / "home/scene.zem");
};

TEST_F(Media, SceneKeepsEmbeddedImagesWhenItIsMovedAndSavedAgain)
{
    // The paths and the content of the images. Several images have the same file name. On Windows, names that
    // differ only in case lead to the same file.
    const bool isCaseSensitive = platform::GetNameKey("w") == "w";
    const Files images = {{"home/wood.png", "beside"},
                          {"wood.png", "above"},
                          {isCaseSensitive ? "home/WOOD.png" : "capitals/WOOD.png", "capitals"},
                          {"home/maps/wood..png", Noise(1200000)},
                          {"far/maps/wood.png", "far"},
                          {"home/empty.png", ""},
                          {"home/scene.zmf/old.png", "old"}};
    for (const auto& [path, bytes] : images) AddTexture(path, folder / path);
    for (const EForm form : {eBinary, eText, eEncrypted}) {
        for (const auto& [path, bytes] : images) folder.Write(path, bytes);
        ASSERT_EQ(testScene.Save(name, form, true), "");
        std::string file = folder.Read("home/scene.zem");
        // The next scenes have to use the embedded images.
        for (const auto& [path, bytes] : images) fs::remove(folder / path);

        // Open the file in another folder and save it again, three times.
        for (int generation = 0; generation < 3; ++generation) {
            const TemporaryFolder otherFolder, newFolder;
            TestScene next;
            ASSERT_EQ(next.Load(otherFolder.Write("{sent}.zem", file)), "");
            for (const auto& [path, bytes] : images) {
                const KString copy = Find<KZemTexture>(next, path)->GetFileName();
                EXPECT_TRUE(fs::is_regular_file(copy.Buffer()) && BytesOf(copy) == bytes) << copy.Buffer();
                // The media folder has the name of the scene file, including the braces.
                EXPECT_THAT(copy.Buffer(), testing::StartsWith(otherFolder / "{sent}.zmf/"));
                const KString relative = Find<KZemTexture>(next, path)->GetRelativeFileName();
                EXPECT_TRUE(platform::IsSameFile(otherFolder / relative.Buffer(), copy.Buffer()))
                    << relative.Buffer();
            }
            // Images with the same name are extracted to numbered folders.
            EXPECT_EQ(otherFolder.Has("{sent}.zmf/0001/wood.png"), isCaseSensitive);
            for (const std::string copy : {"0000/wood.png", "maps/wood..png", "old.png"})
                EXPECT_TRUE(otherFolder.Has("{sent}.zmf/" + copy)) << copy;
            // "old.png" was in the media folder "scene.zmf", which isn't created again inside the new one.
            EXPECT_FALSE(otherFolder.Has("{sent}.zmf/scene.zmf"));
            ASSERT_EQ(next.Save(newFolder / "again.zem", form, true), "") << form;
            file = newFolder.Read("again.zem");

            // A file without embedded images refers to the extracted ones.
            ASSERT_EQ(next.Save(newFolder / "bare.zem", form), "");
            EXPECT_THAT(newFolder.Read("bare.zem"), Not(HasSubstr("Embedding")));
            TestScene bare;
            ASSERT_EQ(bare.Load(newFolder / "bare.zem"), "");
            EXPECT_EQ(BytesOf(Find<KZemTexture>(bare, "wood.png")->GetFileName()), "above");
            EXPECT_FALSE(newFolder.Has("bare.zmf"));
        }
    }
}

TEST_F(Media, SceneInRenamedFolderStillFindsItsImagesAfterSaving)
{
    // The image is in the folder of the scene, "home". Then this folder is renamed to "moved".
    const std::string moved = folder / "moved/scene.zem", away = folder / "away/scene.zem";
    fs::create_directory(folder / "away");
    for (const EForm form : {eBinary6, eBinary, eText}) {
        TestScene first;
        KZemTexture::Create(first.mScene, "wood")
            ->SetFileName(folder.Write("home/maps/wood.png", "wood").c_str());
        ASSERT_EQ(first.Save(name, form), "");
        fs::rename(folder / "home", folder / "moved");
        TestScene next;
        ASSERT_EQ(next.Load(moved), "");
        // Save the scene in the renamed folder, and in the folder "away" with the image embedded.
        for (const std::string& place : {moved, away}) {
            ASSERT_EQ(next.Save(place, form, place == away), "");
            TestScene last;
            ASSERT_EQ(last.Load(place), "");
            EXPECT_EQ(BytesOf(Find<KZemTexture>(last, "wood")->GetFileName()), "wood")
                << "format " << form << ", " << place;
        }
        fs::remove_all(folder / "moved");
    }
}

TEST_F(Media, SavedFileNamesAreRelativeToSceneNotToCurrentFolder)
{
    folder.Write("home/maps/wood.png", "wood");
    // These names are relative to the folder "home", in which the scene will be saved. The second file
    // doesn't exist.
    for (const char* image : {"maps/wood.png", "maps/gone.png"}) AddTexture(image, image);
    // Only this name is relative to the current folder.
    const std::string oak = folder.Write("near/oak.png", "oak");
    const fs::path current = fs::current_path();
    // On Windows, a relative path can't lead to another drive.
    if (fs::relative(oak).empty()) fs::current_path(folder.Path());
    AddTexture("near", fs::relative(oak).string());
    KZemVideo* original = KZemVideo::Create(testScene.mScene, "original");
    original->SetFileName("maps/wood.png");
    // The clone has its own file name.
    KZemObject* clone = original->Clone(testScene.mScene, KZemObject::eReferenceClone);
    clone->SetName("clone");
    KZemCheckedCast<KZemVideo>(clone)->SetFileName("maps/ash.png");
    for (const EForm form : {eBinary6, eBinary, eText}) {
        ASSERT_EQ(testScene.Save(name, form), "");
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        for (const char* image : {"maps/wood.png", "maps/gone.png"})
            EXPECT_EQ(platform::NativePath(Find<KZemTexture>(next, image)->GetRelativeFileName().Buffer()),
                      image);
        EXPECT_EQ(platform::NativePath(Find<KZemTexture>(next, "near")->GetRelativeFileName().Buffer()),
                  "../near/oak.png");
        EXPECT_EQ(platform::NativePath(Find<KZemVideo>(next, "clone")->GetRelativeFileName().Buffer()),
                  "maps/ash.png");
    }
    fs::current_path(current);
}

TEST_F(Media, LoadedLightsReferToExtractedImagesOrKeepNameOfMissingFile)
{
    // Three lights have the same image. After the first save, the lights "changed" and "set" get another
    // image. The image of "set" doesn't exist.
    const auto addLight = [this](const char* lightName, const std::string& picture) {
        KZemNode* node = KZemNode::Create(testScene.mScene, lightName);
        KZemLight* light = KZemLight::Create(testScene.mScene, lightName);
        node->SetNodeAttribute(light);
        testScene.mScene->GetRootNode()->AddChild(node);
        light->SetFileName(picture.c_str());
        return light;
    };
    addLight("stays", folder / "home/leaves.png");
    KZemLight* changed = addLight("changed", folder / "home/leaves.png");
    KZemLight* set = addLight("set", folder / "home/leaves.png");
    for (const EForm form : {eBinary6, eBinary, eText}) {
        SCOPED_TRACE(form);
        folder.Write("home/leaves.png", "leaves");
        folder.Write("home/bars.png", "bars");
        ASSERT_EQ(testScene.Save(name, form, true), "");
        // Saving has created a video for each light. `SetFileName` also changes the file of the video, but
        // setting the property doesn't.
        changed->SetFileName((folder / "home/bars.png").c_str());
        set->FileName.Set("/elsewhere/bars.png");
        ASSERT_EQ(testScene.Save(name, form, true), "");
        std::string file = folder.Read("home/scene.zem");
        fs::remove(folder / "home/leaves.png");
        fs::remove(folder / "home/bars.png");

        // Open the file in another folder and save it again, two times.
        for (int generation = 0; generation < 2; ++generation) {
            const TemporaryFolder otherFolder, newFolder;
            TestScene next;
            ASSERT_EQ(next.Load(otherFolder.Write("sent.zem", file)), "");
            const auto getPicture = [&next](const char* node) {
                return KString(next.mScene->FindNodeByName(node)->GetLight()->GetFileName());
            };
            EXPECT_THAT(getPicture("stays").Buffer(), testing::StartsWith(otherFolder.Path()));
            EXPECT_EQ(BytesOf(getPicture("stays")), "leaves");
            EXPECT_EQ(BytesOf(getPicture("changed")), "bars");
            // The image of this light doesn't exist, so the light keeps the file name.
            EXPECT_STREQ(getPicture("set"), "/elsewhere/bars.png");
            ASSERT_EQ(next.Save(newFolder / "again.zem", form, true), "");
            file = newFolder.Read("again.zem");
        }
    }
}

TEST_F(Media, BackgroundImagesOfCamerasAreEmbeddedAndLoadedAsTextures)
{
    // Both cameras have only the file name of a background image. The loaded cameras also have a texture with
    // this image.
    KZemCamera* camera = KZemCamera::Create(testScene.mScene, "eye");
    KZemCamera* clone = camera->TypedClone(testScene.mScene, KZemObject::eReferenceClone);
    for (KZemCamera* each : {camera, clone}) {
        KZemNode* eye = KZemNode::Create(testScene.mScene, each == clone ? "clone" : "eye");
        eye->SetNodeAttribute(each);
        testScene.mScene->GetRootNode()->AddChild(eye);
    }
    clone->SetBackgroundFileName(folder.Write("home/own", "own").c_str());
    testScene.mScene->ConnectVideos();
    const int count = testScene.mScene->GetSrcObjectCount();
    for (const EForm form : {eBinary6, eBinary}) {
        for (const char* picture : {"leaves", "bars"}) {
            SCOPED_TRACE(testing::Message() << "format " << form << ", image " << picture);
            camera->SetBackgroundFileName(folder.Write(std::string("home/") + picture, picture).c_str());
            ASSERT_EQ(testScene.Save(name, form, true), "");
            // Saving adds no textures to the scene itself.
            EXPECT_EQ(testScene.mScene->GetSrcObjectCount(), count);
            const TemporaryFolder otherFolder;
            TestScene next;
            ASSERT_EQ(next.Load(otherFolder.Write("sent.zem", folder.Read("home/scene.zem"))), "");
            for (const bool isClone : {false, true}) {
                const KZemCamera* sent = next.mScene->FindNodeByName(isClone ? "clone" : "eye")->GetCamera();
                const auto* texture = KZemCheckedCast<KZemTexture>(sent->BackgroundTexture.GetSrcObject());
                ASSERT_TRUE(texture) << isClone;
                EXPECT_EQ(BytesOf(texture->GetFileName()), isClone ? "own" : picture);
            }
        }
    }
}

TEST_F(Media, FileAndFolderWithSameNameAreBothExtracted)
{
    // The file "maps" can't be extracted next to the folder "maps" of the other file.
    AddTexture("file", folder.Write("maps", "file"));
    AddTexture("inner", folder.Write("home/maps/wood.png", "inner"));
    ASSERT_EQ(testScene.Save(name, eText, true), "");
    ASSERT_EQ(TestScene().Load(name), "");
    EXPECT_EQ(folder.Read("home/scene.zmf/maps/wood.png"), "inner");
    EXPECT_EQ(folder.Read("home/scene.zmf/0000/maps"), "file");
}

TEST_F(Media, EmbeddedFilesWithSimilarOrUnusualNamesKeepTheirContent)
{
    // The paths of the files, and the names that the textures use. Each file contains its own path.
    Files urls = {{"home/wood.png", "./wood.png"},
                  {"wood.png", folder / "wood.png"},
                  {"home/a:wood.png", folder / "home/a:wood.png"},
                  {"home/maps/oak.png", "maps//oak.png"},
                  {"maps/oak.png", "../maps/oak.png"},
                  {"home/50%20 #1.png", folder / "home/50%20 #1.png"},
                  {"home/x:", folder / "home/x:"}};
    // Relative names are relative to this scene file.
    testScene.mScene->SetSceneInfo(KZemDocumentInfo::Create(testScene.mManager.get(), ""));
    KZemTypedProperty<zemURI>(testScene.mScene->GetSceneInfo()->mSrcDocumentUrl).Set(zemURI(name.c_str()));
    int count = 0;
    // Windows doesn't allow colons in names.
    for (auto file = urls.begin(); file != urls.end();)
        file = platform::GetValidPath(file->first) == file->first ? std::next(file) : urls.erase(file);
    for (const auto& [path, url] : urls) {
        folder.Write(path, path);
        AddTexture(std::to_string(count++), url);
    }
    for (const EForm form : {eText, eBinary}) {
        ASSERT_EQ(testScene.Save(name, form, true), "");
        const TemporaryFolder otherFolder;
        TestScene next;
        EXPECT_EQ(next.Load(otherFolder.Write("sent.zem", folder.Read("home/scene.zem"))), "");
        count = 0;
        for (const auto& [path, url] : urls) {
            const KString copy = Find<KZemTexture>(next, std::to_string(count++))->GetFileName();
            EXPECT_EQ(BytesOf(copy), path) << copy.Buffer();
            EXPECT_THAT(copy.Buffer(), testing::StartsWith(otherFolder.Path()));
        }
    }
}

TEST_F(Media, ClonedVideosKeepImagesIfSceneIsSavedWithoutEmbedding)
{
    KZemVideo* original = KZemVideo::Create(testScene.mScene, "original");
    original->SetFileName(folder.Write("wood.png", "wood").c_str());
    // The first clone has the same image as the original.
    for (const std::string image : {"wood", "oak"}) {
        auto* clone =
            KZemCheckedCast<KZemVideo>(original->Clone(testScene.mScene, KZemObject::eReferenceClone));
        clone->SetName(image.c_str());
        clone->SetFileName(folder.Write(image + ".png", image).c_str());
    }
    // Save the scene with embedded images, open it, and save it again without them.
    ASSERT_EQ(testScene.Save(name, eBinary, true), "");
    TestScene next, bare;
    ASSERT_EQ(next.Load(name), "");
    ASSERT_EQ(next.Save(folder / "bare.zem", eBinary), "");
    ASSERT_EQ(bare.Load(folder / "bare.zem"), "");
    for (const std::string image : {"wood", "oak"})
        EXPECT_EQ(BytesOf(Find<KZemVideo>(bare, image)->GetFileName()), image);
}

TEST_F(Media, CloneStillReadsFileNameFromItsOriginalAfterFileIsEmbedded)
{
    // The original has a property with the name of a file. The clone has no value of its own for this
    // property. Embedding and extracting the file must not give it one.
    //
    // Save the scene first: the file name "notes" is then relative to the scene file.
    ASSERT_EQ(testScene.Save(name, eBinary), "");
    folder.Write("home/notes", "notes");
    KZemObject* original = KZemTexture::Create(testScene.mScene, "original");
    KZemTypedProperty<zemURI>(KZemProperty::Create(original->GetRootProperty(), "notes", DTXRefUri))
        .Set(zemURI("notes"));
    original->Clone(testScene.mScene, KZemObject::eReferenceClone)->SetName("clone");
    ASSERT_EQ(testScene.Save(name, eBinary, true), "");
    TestScene next;
    ASSERT_EQ(next.Load(name), "");
    ASSERT_TRUE(folder.Has("home/scene.zmf/notes"));
    // A change of the original also applies to the clone.
    KZemTypedProperty<zemURI>(Find<KZemTexture>(next, "original")->FindProperty("notes"))
        .Set(zemURI("others"));
    EXPECT_EQ(KZemGet<KString>(Find<KZemTexture>(next, "clone")->FindProperty("notes")), "others");
}

TEST_F(Media, GetExportOptionsDoesNotOverrideEmbeddingOptionOfHost)
{
    // In version 7, `GetExportOptions` turns on embedding, but only if the host hasn't set this option.
    AddTexture("wood", folder.Write("wood.png", "the picture"));
    for (const int format : {eBinary6, eBinary}) {
        for (const bool isEmbedded : {false, true}) {
            KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|EMBEDDED", isEmbedded);
            KZemExporter* exporter = KZemExporter::Create(testScene.mManager.get(), "");
            exporter->SetFileFormat(format);
            ASSERT_TRUE(exporter->Initialize(name.c_str()));
            KZemStreamOptions* options = exporter->GetExportOptions();
            ASSERT_TRUE(exporter->Export(testScene.mScene, options));
            exporter->ReleaseExportOptions(options);
            EXPECT_EQ(folder.Read("home/scene.zem").find("the picture") != std::string::npos, isEmbedded);
        }
    }
}

TEST_F(Media, EmbeddingIsOnByDefaultWhileOptionsObjectOfVersion7Exists)
{
    // `GetExportOptions` creates an options object. Embedding is on by default until this object is released.
    // But if the host turns embedding on or off itself, the host's value applies.
    AddTexture("wood", folder.Write("wood.png", "the picture"));
    // Exports the scene, and returns whether the file contains the image.
    const auto embedsImage = [this](KZemExporter& exporter, KZemStreamOptions* options) {
        EXPECT_TRUE(exporter.Initialize(name.c_str()) && exporter.Export(testScene.mScene, options));
        return folder.Read("home/scene.zem").find("the picture") != std::string::npos;
    };
    KZemExporter& first = *KZemExporter::Create(testScene.mManager.get(), "");
    KZemExporter& second = *KZemExporter::Create(testScene.mManager.get(), "");
    for (KZemExporter* exporter : {&first, &second}) exporter->SetFileFormat(eBinary);
    EXPECT_FALSE(embedsImage(first, nullptr));

    KZemStreamOptions* options = first.GetExportOptions();
    KZemStreamOptions* others = second.GetExportOptions();
    EXPECT_TRUE(embedsImage(first, options));
    first.ReleaseExportOptions(options);
    // The options of the second exporter still exist.
    EXPECT_TRUE(embedsImage(second, others));
    // Writing an asset library meanwhile doesn't turn off embedding.
    KZemLibrary* library = KZemLibrary::Create(testScene.mManager->GetUserLibraries(), "woods");
    KZemAssetWriter(*testScene.mManager).WriteReferenceLibrary(library, (folder / "woods.zem").c_str());
    EXPECT_TRUE(embedsImage(second, others));
    second.ReleaseExportOptions(others);
    EXPECT_FALSE(embedsImage(second, nullptr));

    // The host sets the option while the object exists. Its value still applies after the object is released.
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    for (const bool isEmbedded : {false, true}) {
        options = first.GetExportOptions();
        settings.SetBoolProp("Export|AdvOptGrp|Zem|EMBEDDED", isEmbedded);
        EXPECT_EQ(embedsImage(first, options), isEmbedded);
        first.ReleaseExportOptions(options);
        EXPECT_EQ(embedsImage(first, nullptr), isEmbedded);
    }
}

TEST_F(Media, ExportReportsEachFileThatCantBeEmbedded)
{
    AddTexture("here", folder.Write("here.png"));
    const std::string locked = folder.Write("locked.png");
    AddTexture("locked", locked);
    AddTexture("gone", folder / "gone.png");
    const UnreadableFile unreadable(locked);
    // Root could read "locked.png", so the test continues as an ordinary user.
    const OrdinaryUser user(folder.Path());
    KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|EMBEDDED", true);
    for (const int format : {eBinary6, eBinary, eText}) {
        KZemExporter* exporter = KZemExporter::Create(testScene.mManager.get(), "");
        exporter->SetFileFormat(format);
        ASSERT_TRUE(exporter->Initialize(name.c_str()) && exporter->Export(testScene.mScene));
        KString message;
        exporter->GetMessage(message);
        EXPECT_EQ(message,
                  KString(("The file \"" + folder / "locked.png\" wasn't embedded: it can't be read.\n" +
                           "The file \"" + folder / "gone.png\" wasn't embedded: it wasn't found.\n")
                              .c_str()));
        EXPECT_THAT(exporter->GetLastErrorString(), HasSubstr("gone.png"));
    }
}

TEST_F(Media, ExportReportsMissingImageWithItsNameFromImportedFile)
{
    // The image "maps/bricks.png" of this OBJ file doesn't exist.
    folder.Write("in/house.mtl", "newmtl wall\nmap_Kd maps/bricks.png\n");
    const std::string house =
        folder.Write("in/house.obj", "mtllib house.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\n"
                                     "usemtl wall\nf 1/1 2/1 3/1\n");
    fs::create_directory(folder / "out");
    // Another file has the same path relative to the current folder. It must not be embedded instead.
    folder.Write("current/maps/bricks.png");
    const native::KOnExit restoreFolder([before = fs::current_path()] { fs::current_path(before); });
    fs::current_path(folder / "current");
    for (const EForm form : {eBinary6, eBinary, eText}) {
        TestScene opened;
        KZemImporter* importer = KZemImporter::Create(opened.mManager.get(), "");
        importer->SetFileFormat(opened.mManager->GetIOPluginRegistry()->FindReaderIDByExtension("obj"));
        ASSERT_TRUE(importer->Initialize(house.c_str()) && importer->Import(opened.mScene));

        KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|EMBEDDED", true);
        KZemExporter* exporter = KZemExporter::Create(opened.mManager.get(), "");
        exporter->SetFileFormat(form);
        ASSERT_TRUE(exporter->Initialize((folder / "out/house.zem").c_str()) &&
                    exporter->Export(opened.mScene));
        KString message;
        exporter->GetMessage(message);
        EXPECT_STREQ(message, "The file \"maps/bricks.png\" wasn't embedded: it wasn't found.\n") << form;
    }
}

TEST_F(Media, ImageIsEmbeddedOnlyOnceIfTexturesUseDifferentPathsToIt)
{
    const std::string picture(100000, 'p');
    folder.Write("maps/wood.png", picture);
    for (const EForm format : {eBinary6, eBinary}) {
        TestScene other;
        uintmax_t sizeOfOne = 0;
        // Add one texture after the other, and save the scene each time. All paths lead to the same file.
        for (const std::string way : {"maps/", "./maps/", "maps/../maps/"}) {
            KZemTexture::Create(other.mScene, way.c_str())->SetFileName((folder / way + "wood.png").c_str());
            ASSERT_EQ(other.Save(name, format, true), "");
            if (sizeOfOne == 0) sizeOfOne = fs::file_size(name);
        }
        EXPECT_LT(fs::file_size(name), sizeOfOne + picture.size());
        TestScene read;
        ASSERT_EQ(read.Load(name), "");
        for (const char* way : {"maps/", "./maps/", "maps/../maps/"})
            EXPECT_EQ(BytesOf(Find<KZemTexture>(read, way)->GetFileName()), picture) << way;
    }
}

TEST_F(Media, UsersOfEmbeddedFileAreListedInOrderOfCreation)
{
    // New objects reuse the memory of destroyed ones, so their addresses aren't in the order of creation.
    constexpr int kCount = 20;
    std::vector<KZemVideo*> destroyed;
    for (int i = 0; i < kCount; ++i) destroyed.push_back(KZemVideo::Create(testScene.mScene, "old"));
    for (KZemVideo* video : destroyed) video->Destroy();
    const std::string path = folder.Write("home/wood.png", "wood");
    for (int i = 0; i < kCount; ++i) KZemVideo::Create(testScene.mScene, "wood")->SetFileName(path.c_str());
    ASSERT_EQ(testScene.Save(name, eText, true), "");

    const std::string file = folder.Read("home/scene.zem");
    const auto findIds = [&file](const std::string& pattern) {
        const std::regex record(pattern);
        std::vector<std::string> ids;
        for (std::sregex_iterator found(file.begin(), file.end(), record), end; found != end; ++found)
            ids.push_back((*found)[1]);
        return ids;
    };
    const std::vector<std::string> videos = findIds("Video: (\\d+), \"Video::wood\"");
    EXPECT_EQ(videos.size(), kCount);
    EXPECT_EQ(findIds("Consumer: (\\d+), \"Path\""), videos);
}

TEST_F(Media, TextFileOfVersion6RefersToExtractedImage)
{
    // Save the scene with the image embedded.
    AddTexture("wood", folder.Write("home/wood.png", "as packed"));
    ASSERT_EQ(testScene.Save(name, eBinary, true), "");
    // The original changes, but the opened scene uses the extracted image.
    folder.Write("home/wood.png", "a sketch");
    TestScene next, last;
    ASSERT_EQ(next.Load(name), "");
    // Text files of version 6 can't contain images.
    ASSERT_EQ(next.Save(name, eText6, true), "");
    ASSERT_EQ(last.Load(name), "");
    EXPECT_EQ(BytesOf(Find<KZemTexture>(last, "wood")->GetFileName()), "as packed");
}

TEST_F(Media, ExportToTextFileOfVersion6ReportsThatImagesWerentEmbedded)
{
    // Exports the scene, and returns the message of the exporter.
    const auto save = [&] {
        KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|EMBEDDED", true);
        KZemExporter* exporter = KZemExporter::Create(testScene.mManager.get(), "");
        exporter->SetFileFormat(eText6);
        EXPECT_TRUE(exporter->Initialize(name.c_str()) && exporter->Export(testScene.mScene));
        KString message;
        exporter->GetMessage(message);
        return std::string(message.Buffer());
    };
    // The scene has no images yet, so there is nothing to report.
    EXPECT_EQ(save(), "");
    AddTexture("wood", folder.Write("wood.png", "planks"));
    EXPECT_THAT(save(), HasSubstr("weren't embedded"));
}

TEST_F(Media, FilesOfSkippedPropertiesAreNotEmbedded)
{
    KZemIOSettings::IOSettingsRef().SetStringProp("Export|AdvOptGrp|Zem|Embedded_Skipped_Properties",
                                                  "thumbnail");
    // Each of these properties contains the path of a file. The option above excludes the first one.
    KZemNode* root = testScene.mScene->GetRootNode();
    for (const std::string property : {"thumbnail", "notes"}) {
        KZemTypedProperty<zemURI>(KZemProperty::Create(root->GetRootProperty(), property.c_str(), DTXRefUri))
            .Set(zemURI(folder.Write("home/" + property, "bytes of " + property).c_str()));
    }
    ASSERT_EQ(testScene.Save(name, eBinary, true), "");
    EXPECT_THAT(folder.Read("home/scene.zem"),
                testing::AllOf(HasSubstr("bytes of notes"), Not(HasSubstr("bytes of th"))));
}

TEST_F(Media, FilesTooLargeToEmbedAreReportedAndKeepTheirPath)
{
    AddTexture("small", folder.Write("small.png", "small"));
    // This smaller file is embedded. The texture "film" must not use it, although the file names are equal.
    AddTexture("namesake", folder.Write("clips/film.avi", "another film"));
    AddTexture("film", folder.Write("film.avi"));
    // A binary scene file can't be larger than 2 GiB. The first size is slightly below this limit, so there
    // is no room for the rest of the scene.
    for (const uintmax_t size : {uintmax_t(INT32_MAX) - 100, uintmax_t(1) << 32}) {
        fs::resize_file(folder / "film.avi", size);
        EXPECT_THAT(testScene.Save(name, eBinary, true), HasSubstr("embedding"));
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        EXPECT_EQ(Find<KZemTexture>(next, "film")->GetFileName().Buffer(), folder / "film.avi");
        // Smaller files are still embedded.
        EXPECT_EQ(Find<KZemTexture>(next, "small")->GetFileName().Buffer(),
                  folder / "home/scene.zmf/small.png");
    }
}

TEST_F(Media, EmbeddedFilesAreExtractedOnlyIntoTheMediaFolder)
{
    // Names with ".." and symbolic links must not lead to files outside the media folder, "scene.zmf".
    const std::string victim = folder.Write("victim", "mine");
    fs::create_directory(folder / "home/scene.zmf");
    if (CanMakeLinks()) {
        MakeLink(folder.Path(), folder / "home/scene.zmf/door");
        MakeLink(victim, folder / "home/scene.zmf/link");
    }
    const Files before = UsersFiles();
    // The name of the embedded file, and the path in the media folder to which it is extracted. If the path
    // is empty, the file isn't extracted, and loading reports an error.
    const std::pair<std::string, std::string> cases[] = {
        {"../../victim", "victim"},
        {"..\\..\\victim", "victim"},
        {"a/../../../victim", "a/victim"},
        {victim, fs::path(victim).relative_path().generic_string()},
        {"C:\\b\\victim", "b/victim"},
        {"\\\\host\\victim", "host/victim"},
        // These names lead through symbolic links.
        {"door/victim", ""},
        {"door\\new", ""},
        {"link", ""},
        // Nothing remains of this name without "..".
        {"..", ""},
    };
    for (const auto& [fileName, copy] : cases) {
        const bool usesLink = fileName.rfind("door", 0) == 0 || fileName == "link";
        if (usesLink && !CanMakeLinks()) continue;
        TestScene next;
        EXPECT_EQ(next.Load(WriteSceneWith(fileName, kContent, "gone.png")).empty(), !copy.empty())
            << fileName;
        // The user's files haven't changed.
        EXPECT_EQ(UsersFiles(), before) << fileName;
        // The video in the scene has two file names, separated by "|". The second one refers to the embedded
        // file, and becomes the path in the media folder if the file is extracted.
        EXPECT_EQ(platform::NativePath(Find<KZemVideo>(next, "v")->GetFileName().Buffer()),
                  "first.png|" + (copy.empty() ? "gone.png" : copy));
        EXPECT_TRUE(copy.empty() || folder.Read("home/scene.zmf/" + copy) == "new") << fileName;
    }
}

TEST_F(Media, ImportExtractsOnlyCompleteFilesAndKeepsExistingFiles)
{
    const std::string original = folder.Write("wood.png", "mine");
    const struct {
        const char* content;
        size_t room;
        bool isComplete;
    } cases[] = {
        // `content` describes the embedded file, which contains "new". No file can have more than `room`
        // bytes.
        {kContent, 100, true},
        // The disk is full.
        {kContent, 2, false},
        // The file should contain 9 bytes, but there are only 3.
        {"Content: 9 {\nBinaryData: \"bmV3\"\n}", 100, false},
        {"Content: 9 {\nBinaryData: \"bmV3\", \"\"\n}", 100, false},
        // Invalid size.
        {"Content: -1", 100, false},
    };
    for (const auto& c : cases) {
        // `older` is the content of an existing file with the same name, or empty if there is none.
        for (const std::string older : {"", "old"}) {
            fs::remove_all(folder / "home/scene.zmf");
            if (!older.empty()) folder.Write("home/scene.zmf/wood.png", older);
            WriteSceneWith("wood.png", c.content, original);
            TestScene next;
            KZemImporter* importer = KZemImporter::Create(next.mManager.get(), "");
            const bool isRead =
                (DiskLimit(c.room), importer->Initialize(name.c_str()) && importer->Import(next.mScene));
            EXPECT_TRUE(isRead) << c.content;
            EXPECT_EQ(!*importer->GetLastErrorString(), c.isComplete) << c.content;
            // If there is another file with this name, the new file gets a folder named after its checksum.
            const std::string place = older.empty() ? "wood.png" : "6BE34445/wood.png";
            EXPECT_EQ(folder.Read("home/scene.zmf/" + place), c.isComplete ? "new" : "") << c.content;
            EXPECT_TRUE(older.empty() || folder.Read("home/scene.zmf/wood.png") == older);
            // The scene also contains the empty file "last", which is always extracted.
            EXPECT_EQ(std::distance(fs::directory_iterator(folder / "home/scene.zmf"), {}),
                      1 + c.isComplete + !older.empty());
            // The video has two file names, separated by "|". The second one refers to the extracted file, or
            // still to the original if the extraction failed.
            EXPECT_EQ(platform::NativePath(Find<KZemVideo>(next, "v")->GetFileName().Buffer()),
                      "first.png|" + (c.isComplete ? place : platform::NativePath(original)));
        }
    }
}

TEST_F(Media, SceneOpensEvenIfMediaFolderCantBeCreated)
{
    // This file has the name of the media folder, so the folder can't be created. Missing permissions
    // wouldn't be enough, because root can ignore them.
    folder.Write("home/scene.zmf", "mine");
    AddTexture("wood", folder.Write("wood.png", "wood"));
    const Files before = UsersFiles();
    // Save the scene without the image, and then with the image embedded.
    for (const bool withMedia : {false, true}) {
        ASSERT_EQ(testScene.Save(name, eBinary, withMedia), "");
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        const std::string image = Find<KZemTexture>(next, "wood")->GetFileName().Buffer();
        EXPECT_EQ(BytesOf(image.c_str()), "wood");
        EXPECT_EQ(UsersFiles(), before);
        // Embedded images are extracted to a temporary folder instead.
        ASSERT_EQ(image != folder / "wood.png", withMedia);
        if (withMedia) fs::remove_all(fs::path(image).parent_path());
    }
}

TEST_F(Media, ScenesInReadOnlyFoldersOpenWithTheirEmbeddedImages)
{
    // Root could write to read-only folders, so the test continues as an ordinary user.
    const OrdinaryUser user(folder.Path());
    const Files images = {{"a/wood.png", "a"}, {"wood.png", Noise(600000)}, {"z/wood.png", "z"}};
    for (const auto& [path, bytes] : images) AddTexture(path, folder.Write(path, bytes));
    for (const EForm form : {eText, eBinary}) {
        ASSERT_EQ(testScene.Save(name, form, true), "");
        for (const bool wasOpened : {false, true}) {
            const std::string disc = "disc" + std::to_string(form) + std::to_string(wasOpened);
            const std::string scene = folder.Write(disc + "/scene.zem", folder.Read("home/scene.zem"));
            // Opening the scene now extracts the images to its media folder, which isn't read-only yet.
            ASSERT_EQ(wasOpened ? TestScene().Load(scene) : "", "");
            Protect(folder / disc);
            const Files before = UsersFiles();

            TestScene next;
            EXPECT_EQ(next.Load(scene), "") << disc;
            // Saving fails and keeps the old file.
            EXPECT_NE(next.Save(scene, form, true), "") << disc;
            EXPECT_EQ(folder.Read(disc + "/scene.zem"), folder.Read("home/scene.zem"));
            EXPECT_EQ(UsersFiles(), before);
            for (const auto& [path, bytes] : images) {
                const KString copy = Find<KZemTexture>(next, path)->GetFileName();
                EXPECT_TRUE(BytesOf(copy) == bytes) << disc << " " << path << " " << copy.Buffer();
                // If the media folder doesn't contain the images yet, they are extracted to a temporary
                // folder.
                EXPECT_THAT(platform::NativePath(copy.Buffer()),
                            HasSubstr(wasOpened ? "/scene.zmf/" : "/zem-media/"));
            }
            const KString media = KZemGet<KString>(next.mScene->GetSceneInfo()->mDocumentEmbeddedUrl);
            if (media.Find("zem-media") >= 0) fs::remove_all(platform::NativePath(media.Buffer()));
        }
    }
}

TEST_F(Media, ExistingReadOnlyFileIsReusedOnlyIfItEqualsEmbeddedFile)
{
    // Root could write to read-only files, so the test continues as an ordinary user.
    const OrdinaryUser user(folder.Path());
    const std::string original = folder.Write("wood.png", "mine");
    // `older` is the content of the read-only file. The embedded file has the same name and contains "new".
    for (const std::string older : {"new", "old", "ne", "news"}) {
        platform::DeleteFolder(folder / "home/scene.zmf", true);
        fs::permissions(folder.Write("home/scene.zmf/wood.png", older), fs::perms::owner_read);
        TestScene next;
        EXPECT_EQ(next.Load(WriteSceneWith("wood.png", kContent, original)), "");
        EXPECT_EQ(folder.Read("home/scene.zmf/wood.png"), older);
        // If the files differ, the embedded file is extracted to a folder named after its checksum.
        const std::string place = older == "new" ? "wood.png" : "6BE34445/wood.png";
        EXPECT_EQ(folder.Read("home/scene.zmf/" + place), "new");
        // The video in the scene has two file names, separated by "|". The second one refers to the embedded
        // file, and becomes the path in the media folder.
        EXPECT_EQ(platform::NativePath(Find<KZemVideo>(next, "v")->GetFileName().Buffer()),
                  "first.png|" + place);
    }
}

// Image converters for the format "row", whose files contain a single row of pixels.

/// What the converters do. `eChoosesTiff` means that the embedded image has the extension "tif".
enum EManner { eKeepsName, eChoosesTiff, eFails };
EManner gManner;

int ToBuffer(int direction, KString& fileName, ImageConverterBuffer& buffer)
{
    if (direction != KZemImageConverter::eFileToBuffer) return 1;
    const std::string bytes = BytesOf(fileName);
    if (gManner != eKeepsName)
        fileName = fs::path(fileName.Buffer()).replace_extension("tif").string().c_str();
    if (gManner == eFails) return 1;
    buffer.Init(int(bytes.size() / 3), 1, true, ImageConverterBuffer::eColorSpaceRGB, 3);
    std::copy(bytes.begin(), bytes.end(), buffer.GetData());
    buffer.SetOriginalFormat(false);
    return 0;
}

int ToFile(int direction, KString& fileName, ImageConverterBuffer& buffer)
{
    if (direction != KZemImageConverter::eBufferToFile) return 1;
    fileName = fs::path(fileName.Buffer()).replace_extension("row").string().c_str();
    if (gManner == eFails) return 1;
    std::ofstream(fileName.Buffer(), std::ios::binary)
        .write(reinterpret_cast<char*>(buffer.GetData()), buffer.GetWidth() * 3);
    return 0;
}

void AddConverter(TestScene& testScene)
{
    KZemImageConverter* converter = KZemImageConverter::Create(testScene.mManager.get(), "");
    converter->RegisterConverterFunction("row", ToBuffer);
    converter->RegisterConverterFunction("tif", ToFile);
}

TEST_F(Media, ConvertedImagesAreEmbeddedAndOriginalsStayUnchanged)
{
    // Only the host's image converter can read the format "row". When the scene is saved, the converter reads
    // "wood.row", and the image is also embedded as TIFF. When the scene is loaded, the TIFF file is
    // converted back.
    const std::string pixels = "redgrnblu";
    const std::string source = folder.Write("home/wood.row", pixels);
    AddTexture("wood", source);
    AddTexture("again", source);
    // This file already has the name that the converter can choose for "wood.row".
    AddTexture("other", folder.Write("home/wood.tif", "another image"));
    AddConverter(testScene);
    const Files before = UsersFiles();

    // While the scene is saved, the image converter keeps the file name, changes its extension to "tif", or
    // fails.
    for (const EManner writing : {eKeepsName, eChoosesTiff, eFails}) {
        gManner = writing;
        ASSERT_EQ(testScene.Save(name, eBinary, true), "");
        EXPECT_EQ(Find<KZemTexture>(testScene, "wood")->GetFileName().Buffer(), source);
        EXPECT_EQ(Find<KZemVideo>(testScene, "wood")->GetFileName().Buffer(), source);
        // Rename the section "Embedding", which contains the original files. So the reader has to use the
        // converted images in the records of the videos.
        std::string file = folder.Read("home/scene.zem");
        folder.Write("home/scene.zem", file.replace(file.find("Embedding"), 1, "X"));

        // While the scene is loaded, the converter restores the format "row", or fails.
        for (const EManner reading : {eChoosesTiff, eFails}) {
            gManner = reading;
            fs::remove_all(folder / "home/scene.zmf");
            TestScene next;
            AddConverter(next);
            ASSERT_EQ(next.Load(name), "");
            EXPECT_EQ(UsersFiles(), before);
            EXPECT_EQ(BytesOf(Find<KZemTexture>(next, "other")->GetFileName()), "another image");
            const KString image = Find<KZemTexture>(next, "wood")->GetFileName();
            EXPECT_STREQ(Find<KZemTexture>(next, "again")->GetFileName(), image);
            EXPECT_THAT(platform::NativePath(image.Buffer()), HasSubstr("/scene.zmf/"));
            // If an image can't be converted back to its format, it remains a TIFF file.
            if (writing == eFails || reading != eFails) {
                EXPECT_EQ(BytesOf(image), pixels)
                    << "converter while saving: " << writing << ", while loading: " << reading;
            } else {
                ImageConverterBuffer buffer;
                ASSERT_TRUE(ReadFromTif(image, buffer, false)) << "converter while saving: " << writing;
                EXPECT_EQ(std::string(buffer.GetData(), buffer.GetData() + pixels.size()), pixels);
            }
        }
    }
}

TEST_F(Media, LoadAndSaveReportFullDiskAndKeepExistingImages)
{
    // The host's image converter reads "wood.row" while the scene is saved, and keeps the file name.
    gManner = eKeepsName;
    AddTexture("wood", folder.Write("home/wood.row", Noise(90000)));
    AddConverter(testScene);
    ASSERT_EQ(testScene.Save(name, eBinary, true), "");
    const Files before = UsersFiles();
    // Simulate a full disk: no file can have more than `room` bytes. The image is larger.
    for (const size_t room : {100, 50000}) {
        TestScene next;
        AddConverter(next);
        const auto [loading, saving] =
            (DiskLimit(room), std::pair{next.Load(name), testScene.Save(name, eBinary, true)});
        EXPECT_NE(loading, "");
        EXPECT_NE(saving, "");
        EXPECT_EQ(UsersFiles(), before);
        // The image couldn't be extracted, so the texture still refers to the original.
        EXPECT_EQ(Find<KZemTexture>(next, "wood")->GetFileName().Buffer(), folder / "home/wood.row");
    }
}

/// The size and the bytes of a thumbnail.
using ThumbnailImage = std::pair<int, std::string>;

/// Returns nothing if `thumbnail` is null.
std::optional<ThumbnailImage> GetImage(const KZemThumbnail* thumbnail)
{
    if (!thumbnail) return {};
    const unsigned char* bytes = thumbnail->GetThumbnailImage();
    return ThumbnailImage(thumbnail->GetSize(), std::string(bytes, bytes + thumbnail->GetSizeInBytes()));
}

TEST_F(Media, SavingKeepsThumbnailsOfScenesTakesAndAnimationStacks)
{
    // `size` is the width and height of the thumbnail in pixels, -1 for a custom size, or 0 for no image.
    const auto make = [&](int size, const char* thumbnailName) {
        KZemThumbnail* thumbnail = KZemThumbnail::Create(testScene.mScene, thumbnailName);
        thumbnail->CustomWidth.Set(7);
        thumbnail->SetDataFormat(size == 64 ? KZemThumbnail::eFormatRGBA : KZemThumbnail::eFormatRGB);
        thumbnail->SetSize(KZemThumbnail::EImageSize(size));
        thumbnail->SetThumbnailImage(reinterpret_cast<const unsigned char*>(Noise(1 << 16).data()));
        return thumbnail;
    };
    KZemThumbnail* pictures[] = {make(-1, "custom"), make(64, "small"), make(128, "large")};
    // This thumbnail has no image, so it isn't saved.
    make(0, "blank");
    pictures[0]->Clone(testScene.mScene, KZemObject::eReferenceClone)->SetName("clone");
    testScene.mScene->SetSceneInfo(KZemDocumentInfo::Create(testScene.mManager.get(), ""));
    testScene.mScene->GetSceneInfo()->SetSceneThumbnail(pictures[0]);
    KZemAnimStack::Create(testScene.mScene, "walk")->SetTakeThumbnail(pictures[1]);
    KZemTakeInfo take;
    take.mName = "walk";
    take.SetTakeThumbnail(pictures[2]);
    testScene.mScene->CreateTake(take.mName);
    testScene.mScene->SetTakeInfo(take);

    for (const EForm form : {eText, eBinary}) {
        ASSERT_EQ(testScene.Save(name, form), "");
        TestScene next;
        KZemImporter* importer = KZemImporter::Create(next.mManager.get(), "");
        ASSERT_TRUE(importer->Initialize(name.c_str()) && importer->Import(next.mScene));
        for (const KZemThumbnail* picture : pictures)
            EXPECT_TRUE(GetImage(Find<KZemThumbnail>(next, picture->GetName())) == GetImage(picture));
        EXPECT_FALSE(Find<KZemThumbnail>(next, "blank"));
        EXPECT_TRUE(GetImage(Find<KZemThumbnail>(next, "clone")) == GetImage(pictures[0]));
        EXPECT_TRUE(GetImage(next.mScene->GetSceneInfo()->GetSceneThumbnail()) == GetImage(pictures[0]));
        EXPECT_TRUE(GetImage(Find<KZemAnimStack>(next, "walk")->GetTakeThumbnail()) == GetImage(pictures[1]));
        // Only binary files have a summary, from which the importer reads the thumbnails of takes.
        if (form == eText) continue;
        importer->ReleaseImportOptions(importer->GetImportOptions());
        EXPECT_TRUE(GetImage(importer->GetTakeInfo(0)->GetTakeThumbnail()) == GetImage(pictures[2]));
    }
}

TEST_F(Media, ThumbnailIsLoadedUnlessItsSizeOrEncodingIsInvalid)
{
    const struct {
        std::string width, records;
        std::optional<ThumbnailImage> image;
    } cases[] = {
        // The size -1 means a custom width and height, here one pixel. A pixel has 3 bytes, so the fourth
        // byte is ignored.
        {"1", "Size: -1\nImageData: 97,98,99,100", ThumbnailImage(-1, "abc")},
        // In format 1, a pixel has 4 bytes. Missing bytes are 0.
        {"1", "Size: -1\nFormat: 1\nImageData: 97", ThumbnailImage(-1, {'a', 0, 0, 0})},
        // Unknown encoding.
        {"1", "Size: -1\nImageEncoding: 1\nImageData: 97", {}},
        // No size.
        {"1", "ImageData: 97", {}},
        // Invalid width.
        {"0", "Size: -1", {}},
        {"4097", "Size: -1", {}},
    };
    for (const auto& c : cases) {
        TestScene next;
        ASSERT_EQ(next.Load(folder.Write("home/scene.zem", R"(; ZEM 7.0.0 project file
Definitions: {
ObjectType: "AnimationStack" {
}
}
Objects: {
AnimationStack: 1, "AnimStack::walk", "" {
Thumbnail: {
)" + c.records + R"(
Properties70: {
P: "CustomHeight", "int", "Integer", "", 1
P: "CustomWidth", "int", "Integer", "", )" + c.width + "\n}\n}\n}\n}\n")),
                  "");
        EXPECT_EQ(GetImage(Find<KZemAnimStack>(next, "walk")->GetTakeThumbnail()), c.image) << c.records;
    }
}

}  // namespace
