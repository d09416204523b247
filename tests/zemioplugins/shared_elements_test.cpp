// Tests layer elements that hundreds of layers share. Files and copies of meshes must not contain the element
// once for each layer, because they would become very large.

#include <filesystem>

#include "tests/zemioplugins/export_fixture.h"
#include "tests/zemioplugins/import_file.h"

using namespace zemsdk_vq_infra;

namespace {

class SharedElements : public ExportFixture {
protected:
    static constexpr int kLayerCount = 300;

    SharedElements() : mesh(MakeQuads(1))
    {
        KZemLayerElementUV* uvs = KZemLayerElementUV::Create(mesh, "shared");
        uvs->SetMappingMode(KZemLayerElement::eByPolygonVertex);
        uvs->SetReferenceMode(KZemLayerElement::eIndexToDirect);
        for (int i = 0; i < 1000; ++i) uvs->GetDirectArray().Add(KZemVector2(i / 1000., 0.123456789));
        for (int i = 0; i < 4; ++i) uvs->GetIndexArray().Add(i);
        for (int i = 0; i < kLayerCount; ++i) mesh->GetOrCreateLayer(i)->SetUVs(uvs);
        AddNode("sheet", mesh, {builder.Material("paper")});
    }

    static int CountElements(const KZemMesh& mesh)
    {
        std::set<const KZemLayerElement*> elements;
        for (int i = 0; i < mesh.GetLayerCount(); ++i) elements.insert(mesh.GetLayer(i)->GetUVs());
        return elements.count(nullptr) ? 0 : int(elements.size());
    }

    KZemMesh* const mesh;
};

TEST_F(SharedElements, LayersOfCopiedMeshShareOneCopyOfTheUVs)
{
    // All layers of `mesh` share one layer element with 1000 UVs. The layers of the copied mesh must share
    // one element too, but not the element of `mesh`.
    KZemMesh* copy = KZemMesh::Create(scene, "");
    *copy = *mesh;
    ASSERT_EQ(copy->GetLayerCount(), kLayerCount);
    EXPECT_EQ(CountElements(*copy), 1);
    EXPECT_NE(copy->GetLayer(0)->GetUVs(), mesh->GetLayer(0)->GetUVs());
    // Destroying the copy doesn't affect the original.
    copy->Destroy();
    EXPECT_EQ(mesh->GetLayer(kLayerCount - 1)->GetUVs()->GetDirectArray().GetCount(), 1000);
}

TEST_F(SharedElements, SharedElementsAreWrittenOnlyOnceInEveryFormat)
{
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        const std::string name = std::string("sheet.") + formats.GetWriterFormatExtension(format);
        ASSERT_TRUE(Export(name, format)) << message;
        // The 300 layers of the mesh share an element with 1000 UVs. If the file contained the UVs for each
        // layer, it would have several megabytes.
        EXPECT_LT(std::filesystem::file_size(folder / name), 400'000u)
            << formats.GetWriterFormatDescription(format);
        // The Collada writer omits the element in the other layers, and reports this.
        EXPECT_EQ(message.find("written once") != std::string::npos, name == "sheet.dae") << name << message;
        // After the import of a native file, the layers share one element again.
        if (name != "sheet.zem") continue;
        KZemScene* read = KZemScene::Create(manager, "");
        ASSERT_TRUE(ImportFile(read, folder / name, manager));
        const KZemMesh* sheet = read->GetRootNode()->GetChild(0)->GetMesh();
        ASSERT_EQ(sheet->GetLayerCount(), kLayerCount) << formats.GetWriterFormatDescription(format);
        EXPECT_EQ(CountElements(*sheet), 1) << formats.GetWriterFormatDescription(format);
        read->Destroy(true);
    }
}

}  // namespace
