// What would be too large to be read again isn't written.

#include "tests/zemioplugins/export_fixture.h"
#include "zemfilesdk/base/size_limits_p.h"

using namespace zemsdk_vq_infra;

namespace {

class SizeLimits : public ExportFixture {
protected:
    ~SizeLimits() override { gZemSizeLimits = KZemSizeLimits(); }
};

}  // namespace

TEST_F(SizeLimits, EndAnExportWithItsReason)
{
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

TEST_F(SizeLimits, KeepTheFormerDocumentWhenAShapeIsTooLargeForIt)
{
    KZemMesh* mesh = MakeQuads(10);
    AddNode("face", mesh);
    gZemSizeLimits.xmlText = 700;
    ASSERT_TRUE(Export("face.dae")) << message;
    const std::string former = folder.Read("face.dae");
    AddShape(mesh, "smile", {1e6, 1e6, 1e6}, 50);
    EXPECT_FALSE(Export("face.dae"));
    EXPECT_EQ(error, "File is too large");
    EXPECT_TRUE(folder.Read("face.dae") == former);
}
