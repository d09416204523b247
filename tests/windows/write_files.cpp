// Writes a scene in all formats, so that `compare_files.py` can compare the files of two systems.
//
// Usage: write_files write      creates the files in the current folder
//        write_files convert    imports all scenes in the current folder, and saves them as text

#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "tests/fileio/scene_bytes.h"
#include "tests/formats/formats_fixture.h"
#include "tests/zemioplugins/import_file.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Writes the scene of the fixture, with the media in the current folder.
class FilesOfAllFormats : public FormatsFixture {
public:
    void TestBody() override
    {
        MoveMedia();
        AddCrowd();
        WriteForeignFiles();
        WriteNativeFiles("scene");
        KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
        settings.SetIntProp("Export|AdvOptGrp|Zem|Compress_Minsize", 1);
        settings.SetIntProp("Export|AdvOptGrp|Zem|Compress_Level", 9);
        testScene.AddCamerasAndClones();
        WriteNativeFiles("clones");
        WriteOlderVersions();
        WriteLibrary();
        WriteTexts();
    }

private:
    /// Copies the images to the current folder, since the path of the fixture's folder is random.
    void MoveMedia()
    {
        std::filesystem::create_directory("images");
        for (int i = 0; i < testScene.mScene->GetTextureCount(); ++i) {
            KZemTexture& texture = *testScene.mScene->GetTexture(i);
            const std::string from = texture.GetFileName().Buffer();
            if (from.empty()) continue;
            const std::string to = "images/" + std::string(texture.GetName()) + ".tif";
            // Two textures with the same name use the same image.
            std::filesystem::copy_file(std::filesystem::u8path(from), std::filesystem::u8path(to),
                                       std::filesystem::copy_options::skip_existing);
            texture.SetFileName(to.c_str());
        }
    }

    /// Adds many rotated meshes, because the sines of a few angles could be the same on both systems by
    /// chance.
    void AddCrowd()
    {
        KZemScene* scene = testScene.mScene;
        std::minstd_rand random;
        const auto number = [&](double limit) { return limit * (2.0 * random() / random.max() - 1); };
        const auto vector = [&](double limit) {
            const double x = number(limit), y = number(limit);
            return KZemVector4(x, y, number(limit));
        };
        KZemNode* parent = nullptr;
        for (int i = 0; i < 50; ++i) {
            const std::string name = "member " + std::to_string(i);
            KZemMesh* mesh = KZemMesh::Create(scene, name.c_str());
            mesh->InitControlPoints(3);
            mesh->BeginPolygon();
            for (int point = 0; point < 3; ++point) {
                mesh->SetControlPointAt(vector(100), point);
                mesh->AddPolygon(point);
            }
            mesh->EndPolygon();
            // Each row of ten nodes is a chain.
            KZemNode* node = KZemNode::Create(i % 10 ? parent : scene->GetRootNode(), name.c_str());
            parent = node;
            node->SetNodeAttribute(mesh);
            node->SetDefaultT(vector(1000));
            node->SetDefaultR(vector(360));
            node->mLclRotation.GetKFCurveNode(true);
            for (const char* axis : {"X", "Y", "Z"}) {
                KFCurve* curve = node->mLclRotation.GetKFCurve(axis);
                for (int second = 0; second < 3; ++second) {
                    const KTime time(second * KTime::kSecondTicks);
                    curve->KeySet(curve->KeyAdd(time), time, float(number(180)), KFCURVE_INTERP_CUBIC,
                                  KFCURVE_TAN_AUTO);
                }
            }
        }
    }

    void Save(const std::string& name, int format, bool withMedia = false)
    {
        EXPECT_EQ(testScene.Save(name, EForm(format), withMedia), "") << name;
        // Each encrypted file has its own random key, so the comparison needs the decrypted content.
        if (format == eEncrypted6 || format == eEncrypted) {
            std::string content;
            EXPECT_TRUE(platform::ReadFile(name, content)) << name;
            std::ofstream(name + ".decrypted", std::ios::binary) << Decipher(content);
        }
    }

    void WriteForeignFiles()
    {
        for (int format = eEncrypted + 1; format < Formats().GetWriterFormatCount(); ++format)
            Save(std::string("scene.") + Formats().GetWriterFormatExtension(format), format);
    }

    void WriteNativeFiles(const std::string& name)
    {
        const char* const descriptions[] = {"6 binary", "6 text", "6 encrypted",
                                            "7 binary", "7 text", "7 encrypted"};
        for (int format = eBinary6; format <= eEncrypted; ++format) {
            Save(name + " " + descriptions[format] + ".zem", format);
            // Text files of version 6 can't contain media.
            if (format != eText6) Save(name + " with media " + descriptions[format] + ".zem", format, true);
        }
    }

    void WriteOlderVersions()
    {
        KZemExporter* exporter = KZemExporter::Create(testScene.mManager.get(), "");
        for (const char* const* version = exporter->GetCurrentWritableVersions(); *version; ++version) {
            exporter->SetFileExportVersion(*version);
            const std::string name = std::string(*version) + ".zem";
            EXPECT_TRUE(exporter->Initialize(name.c_str()) && exporter->Export(testScene.mScene)) << name;
        }
        exporter->Destroy();
        // Version 5 doesn't support surfaces of the class `KZemNurbsSurface`.
        testScene.mScene->FindNodeByName("awning")->SetNodeAttribute(nullptr);
        Save("version 5 binary.zem", eBinary5);
        Save("version 5 text.zem", eText5);
    }

    void WriteLibrary()
    {
        KZemSdkManager& manager = *testScene.mManager;
        KZemLibrary* library = KZemLibrary::Create(manager.GetUserLibraries(), "fabrics");
        for (const char* name : {"stripes", "crest"}) {
            KZemTexture* texture = KZemTexture::Create(library, name);
            texture->SetFileName((std::string("images/") + name + ".tif").c_str());
            KZemSurfacePhong::Create(library, name)->GetDiffuseColor().ConnectSrcObject(texture);
        }
        KZemAssetWriter writer(manager);
        EXPECT_TRUE(writer.WriteStandaloneLibrary(library, "fabrics.zem") &&
                    writer.PackageReferenceLibrary("fabrics.zem", "fabrics.zpk"))
            << writer.GetLastErrorString();
    }

    void WriteTexts()
    {
        EXPECT_TRUE(KZemIOSettings::IOSettingsRef().WriteXMLFile("settings.xml"));
        KZemLogFile log;
        log.SetFile("log.txt");
        KZemMessageEmitter emitter;
        emitter.AddListener(&log);
        emitter.LogMessage(KZemLogMsg::CreateWarningLogMsg("two\nlines"));
        KZemDumperOptions options;
        options.mShowIds = false;
        KZemDumper("dump.txt", "w").Dump(testScene.mScene, options);
    }
};

/// Imports each scene in the current folder, and saves it as text in the same folder.
class ConvertedFiles : public testing::Test {
public:
    void TestBody() override
    {
        const TestScene any;
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(".")) {
            const std::string extension = entry.path().extension().u8string();
            if (extension.size() > 1 &&
                any.mManager->GetIOPluginRegistry()->FindReaderIDByExtension(extension.c_str() + 1) >= 0)
                names.push_back(entry.path().filename().u8string());
        }
        for (const std::string& name : names) {
            TestScene scene;
            EXPECT_TRUE(ImportFile(scene.mScene, name, scene.mManager.get())) << name;
            EXPECT_EQ(scene.Save(name + " converted.zem", eText), "") << name;
        }
    }
};

}  // namespace

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    const bool converts = argc == 2 && std::string(argv[1]) == "convert";
    testing::RegisterTest("Files", converts ? "Convert" : "Write", nullptr, nullptr, __FILE__, __LINE__,
                          [=]() -> testing::Test* {
                              if (converts) return new ConvertedFiles;
                              return new FilesOfAllFormats;
                          });
    return RUN_ALL_TESTS();
}
