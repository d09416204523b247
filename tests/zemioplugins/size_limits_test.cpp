// Tests that the library doesn't write files that would be too large to be read again.

#include <cstdlib>
#include <filesystem>

#include "tests/system/environment.h"
#include "tests/zemioplugins/export_fixture.h"
#include "zemfilesdk/base/size_limits_p.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

class SizeLimits : public ExportFixture {
protected:
    ~SizeLimits() override { gZemSizeLimits = KZemSizeLimits(); }
};

}  // namespace

TEST_F(SizeLimits, ExportThatExceedsLimitFailsAndKeepsPreviousFile)
{
    // Export each file with the usual limits, and then again with a lower limit that the file exceeds.
    KZemMesh* mesh = KZemMesh::Create(scene, "");
    mesh->InitControlPoints(100);
    AddNode("cloud")->SetNodeAttribute(mesh);
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    KZemSizeLimits binary, text, xml;
    binary.binaryFile = 3000;
    text.textRecord = 500;
    xml.xmlText = 500;
    const struct {
        const char* name;
        int format;
        const KZemSizeLimits& limits;
    } cases[] = {
        {"a.zem", formats.FindWriterIDByDescription("ZEM binary (*.zem)"), binary},
        {"b.zem", formats.FindWriterIDByDescription("ZEM ascii (*.zem)"), text},
        {"c.zem", formats.FindWriterIDByDescription("ZEM 7.0 binary (*.zem)"), binary},
        {"d.dae", formats.FindWriterIDByExtension("dae"), xml},
    };
    for (const auto& c : cases) {
        ASSERT_TRUE(Export(c.name, c.format)) << message;
        const std::string former = folder.Read(c.name);
        gZemSizeLimits = c.limits;
        EXPECT_FALSE(Export(c.name, c.format)) << c.name;
        gZemSizeLimits = KZemSizeLimits();
        EXPECT_EQ(error, "File is too large") << c.name;
        EXPECT_THAT(message, testing::HasSubstr("File is too large")) << c.name;
        EXPECT_TRUE(folder.Read(c.name) == former) << c.name;
    }
}

TEST_F(SizeLimits, ColladaExportWithTooLargeShapeKeepsPreviousFile)
{
    KZemMesh* mesh = MakeQuads(10);
    AddNode("face", mesh);
    gZemSizeLimits.xmlText = 700;
    ASSERT_TRUE(Export("face.dae")) << message;
    const std::string former = folder.Read("face.dae");
    // The coordinates of this shape have so many digits that their text exceeds the limit.
    AddShape(mesh, "smile", {1e6, 1e6, 1e6}, 50);
    EXPECT_FALSE(Export("face.dae"));
    EXPECT_EQ(error, "File is too large");
    EXPECT_TRUE(folder.Read("face.dae") == former);
}

TEST_F(SizeLimits, SceneIsSavedWithoutEmbeddingImagesThatExceedLimit)
{
    // The first of the images is too large for the scene file. The export reports this image and doesn't
    // embed it, but still succeeds.
    for (int i = 0; i <= 300; ++i) {
        const std::string name = std::to_string(i) + ".png";
        KZemTexture::Create(scene, name.c_str())
            ->SetFileName(folder.Write(name, std::string(10'000, 'p')).c_str());
    }
    // The writer checks the size of the scene only if its images have at least 256 MB.
    std::filesystem::resize_file(folder / "0.png", 256 << 20);
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    const char* const embedded = "Export|AdvOptGrp|Zem|EMBEDDED";
    std::filesystem::create_directory(folder / "temporary");
    const TemporaryFilesIn temporaryFiles(folder / "temporary");
    settings.SetBoolProp(embedded, true);
    // Replace the usual limit of 2 GB by 3 MB. The message still mentions the usual limit.
    gZemSizeLimits.binaryFile = 3 << 20;
    // The first export creates videos for the textures. The second one uses these videos.
    for (const char* format : {"ZEM 7.0 binary (*.zem)", "ZEM binary (*.zem)"}) {
        EXPECT_TRUE(Export("a.zem", manager->GetIOPluginRegistry()->FindWriterIDByDescription(format)))
            << format << message;
        EXPECT_THAT(message, testing::HasSubstr(folder / "0.png" +
                                                "\" wasn't embedded: the scene file would exceed 2 GB."))
            << format;
        // Other images are still embedded, so the file has more than 1 MB.
        EXPECT_GT(std::filesystem::file_size(folder / "a.zem"), 1u << 20) << format;
        EXPECT_TRUE(std::filesystem::is_empty(folder / "temporary")) << format;
    }
    settings.SetBoolProp(embedded, false);
}
