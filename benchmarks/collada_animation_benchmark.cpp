// Collada documents, written and read with twice the content.

#include "benchmarks/child_process.h"

#include <cstdlib>
#include <string>

#include "tests/temporary_folder.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/zemioplugins/collada/reader_collada.h"
#include "zemfilesdk/zemioplugins/collada/writer_collada.h"

using namespace zemsdk_vq_infra;

namespace {

// The new node becomes the last child of the parent and is named after the number, so number 7
// gives "node7".
KZemNode* AddNode(KZemNode* parent, int number)
{
    KZemNode* node = KZemNode::Create(parent->GetZemSdkManager(), ("node" + std::to_string(number)).c_str());
    parent->AddChild(node);
    return node;
}

/// For a second.
void Animate(KZemNode* node)
{
    // Only the channel at index 1 of the local rotation gets keys; the other two channels stay
    // without.
    KFCurve* curve = node->mLclRotation.GetKFCurveNode(true)->Get(1)->FCurveGet();
    for (const int second : {0, 1}) {
        const KTime time(KTime::kSecondTicks * second);
        // `KeyAdd` returns the index of the new key, which `KeySetValue` needs. The result is two
        // keys: 0 at second 0 and 90 at second 1.
        curve->KeySetValue(curve->KeyAdd(time), float(90 * second));
    }
}

// All nodes are siblings under the root, so twice the count widens the scene and doesn't deepen
// it.
void AddNodes(KZemScene* scene, int count)
{
    for (int i = 0; i < count; ++i) Animate(AddNode(scene->GetRootNode(), i));
}

void AddChain(KZemScene* scene, int count)
{
    KZemNode* node = scene->GetRootNode();
    // The assignment inside the call makes each new node the parent of the next, so a count of 200
    // gives 200 levels below the root.
    for (int i = 0; i < count; ++i) Animate(node = AddNode(node, i));
}

/// A joint for every hundred points.
void AddSkin(KZemScene* scene, int pointCount)
{
    KZemMesh* mesh = KZemMesh::Create(scene, "");
    mesh->InitControlPoints(pointCount);
    KZemSkin* skin = KZemSkin::Create(scene, "");
    mesh->AddDeformer(skin);
    for (int i = 0; i < pointCount; i += 100) {
        KZemCluster* cluster = KZemCluster::Create(scene, "");
        cluster->SetLink(AddNode(scene->GetRootNode(), i));
        cluster->SetLinkMode(KZemCluster::eNormalize);
        // Each cluster reaches 100 points into the next one, so every point gets two weights of
        // 0.5, which add up to 1. The last cluster wraps round: with 50000 points it starts at
        // 49900 and ends with points 0 to 99. This needs a multiple of 100 points, and at least
        // 200.
        for (int point = i; point < i + 200; ++point) cluster->AddControlPointIndex(point % pointCount, 0.5);
        skin->AddCluster(cluster);
    }
    // The number -1 gives a name that no joint has, as those are numbered 0, 100, 200 and so on.
    AddNode(scene->GetRootNode(), -1)->SetNodeAttribute(mesh);
}

/// Each on a triangle of the same mesh.
void AddMaterials(KZemScene* scene, int count)
{
    KZemMesh* mesh = KZemMesh::Create(scene, "");
    mesh->InitControlPoints(3);
    KZemLayerElementMaterial* materials = KZemLayerElementMaterial::Create(mesh, "");
    materials->SetMappingMode(KZemLayerElement::eByPolygon);
    materials->SetReferenceMode(KZemLayerElement::eIndexToDirect);
    KZemNode* node = AddNode(scene->GetRootNode(), 0);
    for (int i = 0; i < count; ++i) {
        mesh->BeginPolygon();
        for (const int corner : {0, 1, 2}) mesh->AddPolygon(corner);
        mesh->EndPolygon();
        // Polygon i refers to material i of the node. That holds because the same step of the loop
        // adds both, so keep them together.
        materials->GetIndexArray().Add(i);
        node->AddMaterial(KZemSurfacePhong::Create(scene, ("material" + std::to_string(i)).c_str()));
    }
    mesh->GetOrCreateLayer(0)->SetMaterials(materials);
    node->SetNodeAttribute(mesh);
}

/// A scene with so much in it, and its document.
class KDocument {
public:
    // Writing here already gives `Read` a file, even when only reading is measured.
    KDocument(void (*fill)(KZemScene*, int), int count) : mScene(KZemScene::Create(mManager, ""))
    {
        mScene->SetCurrentTake("take");
        fill(mScene, count);
        Write();
    }
    ~KDocument() { mManager->Destroy(); }

    void Write()
    {
        KZemWriterCollada writer(*mManager, 0);
        std::string name = mPath;
        // In a child process the abort gives a status other than 0, on which `GetSeconds` aborts
        // the benchmark too.
        if (!writer.FileCreate(name.data()) || !writer.Write(mScene, nullptr)) std::abort();
    }
    void Read()
    {
        KZemReaderCollada reader(*mManager, 0);
        std::string name = mPath;
        KZemScene* scene = KZemScene::Create(mManager, "");
        if (!reader.FileOpen(name.data()) || !reader.Read(scene, nullptr)) std::abort();
        scene->Destroy(true);
    }

private:
    // The order of these members matters: the path is built from the folder, and the scene is
    // created in the manager.
    TemporaryFolder mFolder;
    std::string mPath = mFolder / "scene.dae";
    KZemSdkManager* mManager = KZemSdkManager::Create();
    KZemScene* mScene;
};

void TwiceTheContent(benchmark::State& state, void (KDocument::*run)(), void (*fill)(KZemScene*, int),
                     int count)
{
    // Both documents are ready before the first fork, so filling them isn't timed. Each child
    // works on its own copy of the scene in memory. A ratio of 2 means that the time grows
    // linearly.
    KDocument twice(fill, 2 * count), once(fill, count);
    CompareProcesses(
        state, [&] { (twice.*run)(); }, [&] { (once.*run)(); });
}

// Registers a pair for each fill, such as NodesWritten and NodesRead. The time is manual because
// the work is done in child processes, whose processor time `CompareProcesses` reports.
#define COMPARE(name, fill, count)                                                                           \
    BENCHMARK_CAPTURE(TwiceTheContent, name##Written, &KDocument::Write, fill, count)                        \
        ->UseManualTime()                                                                                    \
        ->Unit(benchmark::kMillisecond);                                                                     \
    BENCHMARK_CAPTURE(TwiceTheContent, name##Read, &KDocument::Read, fill, count)                            \
        ->UseManualTime()                                                                                    \
        ->Unit(benchmark::kMillisecond)

COMPARE(Nodes, AddNodes, 1000);
COMPARE(Chain, AddChain, 200);
COMPARE(SkinnedPoints, AddSkin, 50000);
COMPARE(Materials, AddMaterials, 3000);

}  // namespace

BENCHMARK_MAIN();
