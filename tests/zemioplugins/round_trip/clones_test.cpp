// Reference clones in native files, and clusters in nested documents.

#include <gtest/gtest.h>

#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/test_scene.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

void AddPolygon(KZemMesh& mesh, int size)
{
    mesh.InitControlPoints(size);
    mesh.BeginPolygon();
    for (int i = 0; i < size; ++i) mesh.AddPolygon(i);
}

class SavedClones : public testing::Test {
protected:
    template <class T>
    T* AddClone(const T& original)
    {
        T* clone = original.TypedClone(testScene.mScene, KZemObject::eReferenceClone);
        clone->SetName("clone");
        return clone;
    }

    void SaveAndLoad()
    {
        EXPECT_EQ(testScene.Save(folder / "scene.zem", eBinary), "");
        testScene.mScene = KZemScene::Create(testScene.mManager.get(), "read");
        EXPECT_EQ(testScene.Load(folder / "scene.zem"), "");
    }

    template <class T>
    T& Find(const char* name)
    {
        return *KZemCheckedCast<T>(testScene.mScene->FindSrcObject(name));
    }

    TemporaryFolder folder;
    TestScene testScene;
};

TEST_F(SavedClones, SavingCloneTwiceAppliesPivotAndSkinOfOriginalOnce)
{
    // The file contains the control points of the clone, already moved by the pivot of the original. When the
    // loaded clone is saved again, the pivot must not move them a second time.
    //
    // The original is in another document. With this option off, the loaded clone is still connected to it.
    KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|COLLAPSE EXTERNALS", false);
    KZemScene* library = KZemScene::Create(testScene.mManager.get(), "library");
    KZemMesh* original = KZemMesh::Create(library, "original");
    AddPolygon(*original, 4);
    original->SetPivot(KZemXMatrix({10, 0, 0}, {0, 0, 0}, {1, 1, 1}));
    original->SetMeshSmoothness(KZemMesh::MeshSmoothness(3));
    original->AddDeformer(KZemSkin::Create(library, "skin"));
    AddClone(*original)->SetMeshSmoothness(KZemMesh::eDefaultSmoothness);

    for (int generation = 1; generation <= 2; ++generation) {
        SaveAndLoad();
        const KZemMesh& read = Find<KZemMesh>("clone");
        ASSERT_EQ(read.GetReferenceTo(), original);
        // The pivot moves the control points by 10.
        EXPECT_EQ(read.GetControlPoints()[0][0], 10) << "after save " << generation;
        EXPECT_EQ(read.GetDeformerCount(), 1) << "after save " << generation;
        // The clone keeps its own smoothness, which differs from that of the original.
        EXPECT_EQ(read.GetMeshSmoothness(), KZemMesh::eDefaultSmoothness);
    }
}

TEST_F(SavedClones, SavedCloneWithItsOwnPolygonsGetsNoEdgesOrNormalsFromOriginal)
{
    KZemMesh* original = KZemMesh::Create(testScene.mScene, "original");
    AddPolygon(*original, 3);
    original->BuildMeshEdgeArray();
    original->InitNormals();
    // The edges and normals of the original don't fit the new polygon of the clone.
    KZemMesh* clone = AddClone(*original);
    clone->Reset();
    AddPolygon(*clone, 5);

    SaveAndLoad();
    const KZemMesh& read = Find<KZemMesh>("clone");
    EXPECT_EQ(read.GetPolygonSize(0), 5);
    EXPECT_EQ(read.GetMeshEdgeCount(), 0);
    EXPECT_EQ(read.GetLayerCount(KZemLayerElement::eNormal), 0);
    EXPECT_EQ(Find<KZemMesh>("original").GetLayerCount(KZemLayerElement::eNormal), 1);
}

TEST_F(SavedClones, SavedCloneOfVideoHasRelativeFileNameOfItsOwnFile)
{
    KZemVideo* original = KZemVideo::Create(testScene.mScene, "original");
    original->SetFileName((folder / "oak.png").c_str());
    // The clone doesn't use the file of its original.
    KZemVideo* clone = AddClone(*original);
    clone->SetFileName((folder / "ash.png").c_str());
    KZemTexture::Create(testScene.mScene, "texture")->ConnectSrcObject(clone);

    SaveAndLoad();
    EXPECT_STREQ(Find<KZemVideo>("original").GetRelativeFileName(), "oak.png");
    EXPECT_STREQ(Find<KZemVideo>("clone").GetRelativeFileName(), "ash.png");
    // The texture uses the cloned video.
    EXPECT_STREQ(Find<KZemTexture>("texture").GetRelativeFileName(), "ash.png");
}

TEST(NestedClusters, ClustersInNestedDocumentLoadBonesAndSkipInvalidIndices)
{
    const struct {
        const char* document;
        const char* link;
        const char* deformers;
    } cases[] = {
        // `document` is the type of the nested document. Files can store the cluster in two ways: as the
        // record `link` in the mesh, or as a separate object in `deformers`.
        //
        // The record in the mesh refers to the bone by name.
        {"Document", "Link: \"Model::bone\" {\nIndexes: 0,1000\n}\n", ""},
        // The skin (5) and the cluster (6) are objects. The section "Connections" below connects them.
        {"Scene", "",
         "Deformer: 5, \"Deformer::\", \"Skin\", \"Doc\",2 {\n}\n"
         "Deformer: 6, \"SubDeformer::\", \"Cluster\", \"Doc\",2 {\nIndexes: 0,1000\n}\n"},
    };
    for (const auto& c : cases) {
        const TemporaryFolder folder;
        // The mesh, its cluster and the bone are in the nested document "shelf".
        folder.Write("scene.zem", std::string(R"(; ZEM 7.0.0 project file
Documents: {
Count: 2
Document: 1, "scene", "Scene" {
}
Document: 2, "shelf", ")") + c.document +
                                      R"(" {
}
}
Definitions: {
ObjectType: "Model"
ObjectType: "Geometry"
ObjectType: "Deformer"
}
Objects: {
Model: 3, "Model::bone", "Null", "Doc",2 {
}
Geometry: 4, "Geometry::mesh", "Mesh", "Doc",2 {
Vertices: 1,2,3
)" + c.link + "}\n" + c.deformers + R"(}
Connections: {
C: "OO",2,1
C: "OO",5,4
C: "OO",6,5
C: "OO",3,6
}
)");
        TestScene testScene;
        ASSERT_EQ(testScene.Load(folder / "scene.zem"), "");
        const KZemObject* shelf = testScene.mScene->FindSrcObject("shelf");
        const KZemMesh* mesh = KZemCheckedCast<KZemMesh>(shelf->FindSrcObject("mesh"));
        ASSERT_TRUE(mesh) << c.document;
        KZemCluster* cluster = KZemCheckedCast<KZemSkin>(mesh->GetDeformer(0))->GetCluster(0);
        // The cluster contains the indices 0 and 1000. The mesh has only one control point, so the reader
        // ignores 1000.
        EXPECT_EQ(cluster->GetControlPointIndicesCount(), 1) << c.document;
        EXPECT_EQ(cluster->GetLink(), shelf->FindSrcObject("bone")) << c.document;
    }
}

}  // namespace
