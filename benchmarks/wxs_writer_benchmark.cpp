// Writing WXS scenes of many meshes, side by side or each below the one before it: "ratio" compares
// with half as many and is at most 2.3.
#include "benchmarks/wxs_growth.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs.h"

using namespace zemsdk_vq_infra;

namespace {

enum EShape { eSideBySide, eChain };

KZemMesh* MakeTriangle(KZemScene* scene)
{
    KZemMesh* mesh = KZemMesh::Create(scene, "");
    mesh->InitControlPoints(3);
    mesh->GetControlPoints()[1] = KZemVector4(1, 0, 0);
    mesh->GetControlPoints()[2] = KZemVector4(0, 1, 0);
    mesh->BeginPolygon();
    for (int corner = 0; corner < 3; ++corner) mesh->AddPolygon(corner);
    mesh->EndPolygon();
    return mesh;
}

/// The processor time of one export; negative when it fails.
double Measure(EShape shape, int count)
{
    const TemporaryFolder folder;
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* parent = scene->GetRootNode();
    for (int i = 0; i < count; ++i) {
        KZemNode* node = KZemNode::Create(scene, ("node" + std::to_string(i)).c_str());
        node->SetDefaultT({1, 2, 3});
        node->SetNodeAttribute(MakeTriangle(scene));
        parent->AddChild(node);
        if (shape == eChain) parent = node;
    }
    double seconds = -1;
    {
        KZemWriterWXS writer(*manager, 0);
        const std::clock_t start = std::clock();
        if (writer.FileCreate((folder / "scene.wxs").c_str()) && writer.Write(scene, nullptr))
            seconds = double(std::clock() - start) / CLOCKS_PER_SEC;
    }
    manager->Destroy();
    return seconds;
}

void Nodes(benchmark::State& state, EShape shape)
{
    // Memory fresh from the system costs more than used one: keep it, and let both use it.
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
    mallopt(M_MMAP_MAX, 0);
    const int count = int(state.range(0));
    Measure(shape, count);
    double best[2] = {1e9, 1e9};
    for (auto _ : state) {
        for (int size = 0; size < 2; ++size)
            best[size] = std::min(best[size], Measure(shape, size == 0 ? count / 2 : count));
    }
    if (best[0] < 0 || best[1] < 0) return state.SkipWithError("The export failed.");
    state.counters["seconds"] = best[1];
    state.counters["ratio"] = best[1] / best[0];
}
BENCHMARK_CAPTURE(Nodes, SideBySide, eSideBySide)->Arg(20'000)->Iterations(5);
BENCHMARK_CAPTURE(Nodes, Chain, eChain)->Arg(20'000)->Iterations(5);

}  // namespace

BENCHMARK_MAIN();
