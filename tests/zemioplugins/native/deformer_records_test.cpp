#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/vertex_cache_deformer.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/pose_records_p.h"

namespace zemsdk_vq_infra {
namespace {

using KEntries = std::vector<std::pair<int, double>>;

KEntries GetEntries(const KZemCluster& cluster)
{
    KEntries entries;
    for (int i = 0; i < cluster.GetControlPointIndicesCount(); ++i)
        entries.emplace_back(cluster.GetControlPointIndices()[i], cluster.GetControlPointWeights()[i]);
    return entries;
}

class DeformerRecords : public RecordFixture {
protected:
    KZemNode* AddNode(const char* name)
    {
        KZemNode* node = KZemNode::Create(scene, name);
        scene->GetRootNode()->AddChild(node);
        return node;
    }

    KZemScene* scene = KZemScene::Create(manager, "");
    const KZemXMatrix link{{1, 2, 3}, {0, 0, 90}, {2, 1, 1}};
    const KZemXMatrix transform{{4, 5, 6}, {30, 0, 0}, {1, 3, 1}};
};

TEST_F(DeformerRecords, SkinsAndClustersKeepTheirContentAfterWriteAndRead)
{
    const KZemXMatrix model({0, 7, 0}, {0, 45, 0}, {1, 1, 1}), parent({8, 0, 0}, {10, 20, 30}, {1, 1, 1});
    KZemSkin* skin = KZemSkin::Create(manager, "");
    skin->SetDeformAccuracy(12.5);
    KZemCluster* cluster = KZemCluster::Create(manager, "");
    cluster->SetUserData("id", "data");
    cluster->AddControlPointIndex(5, 0.25);
    cluster->AddControlPointIndex(2, 0.75);
    cluster->SetTransformMatrix(transform);
    cluster->SetTransformLinkMatrix(link);
    cluster->SetAssociateModel(AddNode("model"));
    cluster->SetTransformAssociateModelMatrix(model);
    cluster->SetTransformParentMatrix(parent);

    for (const bool binary : {false, true}) {
        KZemSkin* readSkin = KZemSkin::Create(manager, "");
        Load(Store(binary, [&](KZem& file) { native::WriteSkin(file, *skin, writer); }),
             [&](KZem& file) { native::ReadSkin(file, *readSkin, reader); });
        EXPECT_EQ(readSkin->GetDeformAccuracy(), 12.5);

        for (const auto mode : {KZemCluster::eNormalize, KZemCluster::eAdditive, KZemCluster::eTotal1}) {
            cluster->SetLinkMode(mode);
            KZemCluster* read = KZemCluster::Create(manager, "");
            Load(Store(binary, [&](KZem& file) { native::WriteCluster(file, *cluster, writer); }),
                 [&](KZem& file) { native::ReadCluster(file, *read, reader); });
            KZemXMatrix matrix;
            EXPECT_EQ(read->GetLinkMode(), mode);
            EXPECT_STREQ(read->GetUserData("id"), "data");
            // The indices and weights of the control points.
            EXPECT_EQ(GetEntries(*read), GetEntries(*cluster));
            EXPECT_TRUE(read->GetTransformMatrix(matrix) == transform);
            EXPECT_TRUE(read->GetTransformLinkMatrix(matrix) == link);
            EXPECT_TRUE(read->GetTransformAssociateModelMatrix(matrix) == model);
            EXPECT_TRUE(read->GetTransformParentMatrix(matrix) == parent);
        }
    }
}

TEST_F(DeformerRecords, AllDeformersKeepMultiLayerFlagAfterWriteAndRead)
{
    // Writes `deformer`, reads the record into `copy`, and compares the flags.
    const auto writeAndRead = [&](auto write, auto read, auto* deformer, auto* copy) {
        for (const bool flag : {true, false}) {
            deformer->SetMultiLayer(flag);
            for (const bool binary : {false, true}) {
                copy->SetMultiLayer(false);
                Load(Store(binary, [&](KZem& file) { write(file, *deformer, writer); }),
                     [&](KZem& file) { read(file, *copy, reader); });
                EXPECT_EQ(copy->GetMultiLayer(), flag) << deformer->GetTypeName().Buffer();
            }
        }
    };
    writeAndRead(native::WriteSkin, native::ReadSkin, KZemSkin::Create(manager, ""),
                 KZemSkin::Create(manager, ""));
    writeAndRead(native::WriteCluster, native::ReadCluster, KZemCluster::Create(manager, ""),
                 KZemCluster::Create(manager, ""));
    writeAndRead(native::WriteVertexCacheDeformer, native::ReadVertexCacheDeformer,
                 KZemVertexCacheDeformer::Create(manager, ""), KZemVertexCacheDeformer::Create(manager, ""));
}

TEST_F(DeformerRecords, WriteClusterStoresTransformRelativeToTheBone)
{
    // The link of a cluster is its bone. Here, it is at (1, 2, 3), rotated by 90 degrees around Z, and scaled
    // by 2 along X.
    KZemCluster* cluster = KZemCluster::Create(manager, "");
    cluster->SetLinkMode(KZemCluster::eNormalize);
    cluster->SetTransformLinkMatrix(link);
    cluster->SetTransformMatrix(KZemXMatrix({1, 6, 3}, {0, 0, 0}, {1, 1, 1}));
    Load(Store(true, [&](KZem& file) { native::WriteCluster(file, *cluster, writer); }), [](KZem& file) {
        // Records with default or empty content are left out.
        for (const char* name : {"Mode", "Indexes", "Weights", "AssociateModel", "TransformParent"})
            EXPECT_EQ(file.FieldGetInstanceCount(name), 0) << name;
        ASSERT_TRUE(file.FieldReadBegin("Transform"));
        int count = 0;
        const double* values = file.FieldReadArrayD(count);
        ASSERT_EQ(count, 16);
        // The mesh is 4 units above the link, along the global Y axis. This is the X axis of the link,
        // which is scaled by 2, so the relative distance is 4 / 2 = 2.
        EXPECT_NEAR(values[12], 2, 1e-12);
        EXPECT_NEAR(values[13], 0, 1e-12);
        EXPECT_EQ(values[15], 1);
    });
}

TEST_F(DeformerRecords, ReadClusterAdaptsWeightsToNumberOfIndices)
{
    // Missing weights become 0, and additional weights are ignored. `entries` contains the expected pairs of
    // an index and a weight.
    const struct {
        const char* records;
        KEntries entries;
    } cases[] = {
        {"Indexes: 3,4\nWeights: 0.5", {{3, 0.5}, {4, 0}}},
        {"Indexes: 3\nWeights: 0.5,0.25", {{3, 0.5}}},
        {"Indexes: 3", {{3, 0}}},
        {"Weights: 0.5", {}},
    };
    for (const auto& c : cases) {
        KZemCluster* cluster = KZemCluster::Create(manager, "");
        LoadText(c.records, [&](KZem& file) { native::ReadCluster(file, *cluster, reader); });
        EXPECT_EQ(GetEntries(*cluster), c.entries) << c.records;
    }
}

TEST_F(DeformerRecords, LinkRecordsBecomeClustersOfOneSkinUnlessOptionLinkIsOff)
{
    // A "Link" record in a mesh contains the name of a bone, and the control points that this bone
    // influences.
    const char* records = "Link: \"Model::bone\" {\nMode: \"TOTAL1\"\nIndexes: 0,3,-1,2\nWeights: 1,2,3,4\n"
                          "AssociateModel: \"helper\" {\n}\n}\nLink: \"nobody\"";
    KZemMesh* mesh = KZemMesh::Create(manager, "");
    mesh->InitControlPoints(3);
    LoadText(records, [&](KZem& file) { native::ReadLinks(file, *mesh, reader, reader.mClusters); });
    scene->ConnectSrcObject(mesh);
    KZemNode* bone = AddNode("bone");
    KZemNode* helper = AddNode("helper");
    // Connects the clusters to the nodes with the names in the file.
    native::FinishClusters(reader.mClusters);

    ASSERT_EQ(mesh->GetDeformerCount(), 1);
    KZemSkin* skin = KZemCheckedCast<KZemSkin>(mesh->GetDeformer(0));
    ASSERT_EQ(skin->GetClusterCount(), 2);
    EXPECT_EQ(skin->GetCluster(0)->GetLink(), bone);
    EXPECT_EQ(skin->GetCluster(0)->GetAssociateModel(), helper);
    EXPECT_EQ(skin->GetCluster(0)->GetLinkMode(), KZemCluster::eTotal1);
    // The mesh has only 3 control points, so the indices 3 and -1 are removed.
    EXPECT_EQ(GetEntries(*skin->GetCluster(0)), (KEntries{{0, 1}, {2, 4}}));
    // There is no node called "nobody".
    EXPECT_EQ(skin->GetCluster(1)->GetLink(), nullptr);

    // If the import option "Link" is off, these records are ignored.
    KZemIOSettings::IOSettingsRef().SetBoolProp("Import|AdvOptGrp|FileFormat|Zem|Link", false);
    KZemMesh* bare = KZemMesh::Create(manager, "");
    LoadText(records, [&](KZem& file) { native::ReadLinks(file, *bare, reader, reader.mClusters); });
    EXPECT_EQ(bare->GetDeformerCount(), 0);
}

TEST_F(DeformerRecords, OnlyRestPosesStoreWhetherMatricesAreLocal)
{
    KZemNode* node = AddNode("bone");
    reader.RegisterObjectId(writer.GetObjectId(node), node);
    KZemMatrix matrix(transform);
    matrix.Set(0, 3, 0.5);
    for (const bool binary : {false, true}) {
        // A pose is either a bind pose or a rest pose.
        for (const bool isBindPose : {false, true}) {
            KZemPose* pose = KZemPose::Create(manager, "");
            KZemPose* read = KZemPose::Create(manager, "");
            pose->SetIsBindPose(isBindPose);
            read->SetIsBindPose(isBindPose);
            // The argument `true` means that the matrix is local.
            pose->Add(node, matrix, true);
            Load(Store(binary, [&](KZem& file) { native::WritePose(file, *pose, writer); }),
                 [&](KZem& file) { native::ReadPose(file, *read, reader); });
            ASSERT_EQ(read->GetCount(), 1);
            EXPECT_EQ(read->GetNode(0), node);
            EXPECT_TRUE(read->GetMatrix(0) == matrix);
            // In files, the matrices of bind poses are always global.
            EXPECT_EQ(read->IsLocalMatrix(0), !isBindPose);
        }
    }
}

TEST_F(DeformerRecords, ReadPoseIgnoresWrongCountAndEntriesWithoutNode)
{
    reader.RegisterObjectId(1, AddNode("bone"));
    reader.RegisterObjectId(2, KZemSkin::Create(manager, ""));
    KZemPose* pose = KZemPose::Create(manager, "");
    // "NbPoseNodes" should be 4. The first entry is empty. Object 2 isn't a node, and object 9 doesn't exist.
    LoadText("NbPoseNodes: 2147483647\nPoseNode: \nPoseNode: {\nNode: 2\n}\nPoseNode: {\nNode: 9\n}\n"
             "PoseNode: {\nNode: 1\nMatrix: 2\nLocal: 1\n}",
             [&](KZem& file) { native::ReadPose(file, *pose, reader); });
    ASSERT_EQ(pose->GetCount(), 1);
    // The matrix in the file has only one number. The others become 0.
    EXPECT_EQ(pose->GetMatrix(0).Get(0, 0), 2);
    EXPECT_EQ(pose->GetMatrix(0).Get(3, 3), 0);
    EXPECT_TRUE(pose->IsLocalMatrix(0));
}

}  // namespace
}  // namespace zemsdk_vq_infra
