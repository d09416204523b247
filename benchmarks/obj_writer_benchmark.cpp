#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>

#include "tests/shading/textured_scene.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/zemioplugins/obj/writer_obj.h"

using namespace zemsdk_vq_infra;

namespace {

enum EGrowth { eFaces, eMaterials, eNodes };

void Build(TexturedScene& builder, EGrowth growth, int count)
{
    std::vector<KZemSurfaceMaterial*> materials;
    for (int i = 0; i < (growth == eMaterials ? count : 2); ++i)
        materials.push_back(builder.Material("material" + std::to_string(i)));
    std::vector<int> indices(growth == eNodes ? 12 : count);
    for (size_t i = 0; i < indices.size(); ++i) indices[i] = int(i % materials.size());
    for (int i = 0; i < (growth == eNodes ? count : 1); ++i) {
        KZemMesh* mesh = builder.Mesh(int(indices.size()), indices);
        mesh->InitNormals(mesh->GetPolygonVertexCount());
        TexturedScene::UVs(mesh, 0, KZemLayerElement::eDiffuseTextures, "set", 0.5);
        builder.Node({mesh}, materials)->SetName(("node" + std::to_string(i)).c_str());
    }
}

/// The processor time of one export; negative when it fails.
double Measure(EGrowth growth, int count)
{
    const TemporaryFolder folder;
    KZemSdkManager* manager = KZemSdkManager::Create();
    TexturedScene builder(manager);
    Build(builder, growth, count);
    double seconds = -1;
    {
        KZemWriterObj writer(*manager, 0);
        const std::clock_t start = std::clock();
        if (writer.FileCreate((folder / "scene.obj").c_str()) && writer.Write(builder.scene, nullptr) &&
            writer.FileClose())
            seconds = double(std::clock() - start) / CLOCKS_PER_SEC;
    }
    manager->Destroy();
    return seconds;
}

/// The target is a ratio of at most 2.3.
void TwiceAsMany(benchmark::State& state, EGrowth growth)
{
    double best[2] = {1e9, 1e9};
    for (auto _ : state) {
        for (int size = 0; size < 2; ++size)
            best[size] = std::min(best[size], Measure(growth, int(state.range(0)) << size));
    }
    if (best[0] < 0 || best[1] < 0) return state.SkipWithError("The export failed.");
    state.counters["seconds"] = best[0];
    state.counters["ratio"] = best[1] / best[0];
}
BENCHMARK_CAPTURE(TwiceAsMany, Faces, eFaces)->Arg(200'000)->Iterations(5);
BENCHMARK_CAPTURE(TwiceAsMany, Materials, eMaterials)->Arg(4'000)->Iterations(5);
BENCHMARK_CAPTURE(TwiceAsMany, Nodes, eNodes)->Arg(2'000)->Iterations(5);

}  // namespace

BENCHMARK_MAIN();
