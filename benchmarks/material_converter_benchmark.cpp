#include "zemfilesdk/shading/materials/material_converter.h"

#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <ctime>
#include <optional>
#include <vector>

#include "tests/shading/textured_scene.h"

using namespace zemsdk_vq_infra;

namespace {

enum EGrowth { ePolygons, eNodes, eInstances };

/// The processor time of the way to the materials, of the way to the layers, and of restoring.
using Seconds = std::array<double, 3>;

/// The smaller scene would else still lie in the processor's caches from the step before, and the larger not.
void EmptyCaches()
{
    static const std::vector<char> block(128 << 20, 1);
    int sum = 0;
    for (size_t i = 0; i < block.size(); i += 64) sum += block[i];
    benchmark::DoNotOptimize(sum);
}

Seconds Measure(EGrowth growth, int count)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    TexturedScene builder(manager);
    const std::vector<KZemTexture*> textures = {builder.Texture("a"), builder.Texture("b")};
    KZemSurfaceMaterial* shared = builder.Material("shared");
    const int polygons = growth == ePolygons ? count : 12;
    std::vector<int> alternating, byThrees;
    for (int i = 0; i < polygons; ++i) {
        alternating.push_back(i % 2);
        byThrees.push_back(i % 3 - 1);
    }
    KZemMesh* mesh = nullptr;
    for (int i = 0; i < (growth == ePolygons ? 1 : count); ++i) {
        if (!mesh || growth != eInstances) {
            mesh = builder.Mesh(polygons, alternating);
            builder.Paint(mesh, 0, KZemLayerElement::eDiffuseTextures, textures, alternating);
            builder.Paint(mesh, 1, KZemLayerElement::eDiffuseTextures, textures, byThrees, 2);
            builder.UVs(mesh, 0, KZemLayerElement::eDiffuseTextures, "uv", 0);
        }
        builder.Node({mesh}, {shared, builder.Material("own")});
    }

    Seconds seconds;
    {
        KZemMaterialConverter converter(*manager);
        const auto time = [](auto work) {
            EmptyCaches();
            const std::clock_t start = std::clock();
            work();
            return double(std::clock() - start) / CLOCKS_PER_SEC;
        };
        seconds[0] = time([&] { converter.ConnectTexturesToMaterials(*builder.scene); });
        seconds[1] = time([&] { converter.AssignTexturesToLayerElements(*builder.scene); });
        seconds[2] = time([&] { converter.RestoreScene(); });
    }
    manager->Destroy();
    return seconds;
}

/// In a process of its own. In one heap the smaller scene would find its pages mapped by the larger one
/// before it, and only the larger would pay for them.
std::optional<Seconds> MeasureApart(EGrowth growth, int count)
{
    // Its block is made here, once for all children.
    EmptyCaches();
    int ends[2];
    if (pipe(ends) != 0) return std::nullopt;
    Seconds seconds;
    const pid_t child = fork();
    if (child == 0) {
        seconds = Measure(growth, count);
        _exit(write(ends[1], &seconds, sizeof seconds) < 0);
    }
    close(ends[1]);
    const bool isRead = read(ends[0], &seconds, sizeof seconds) == ssize_t(sizeof seconds);
    close(ends[0]);
    if (child > 0) waitpid(child, nullptr, 0);
    return isRead ? std::optional(seconds) : std::nullopt;
}

/// Each counter says how many times as long twice as many take, at the best of the runs.
void TwiceAsMany(benchmark::State& state, EGrowth growth)
{
    const char* const names[] = {"to materials", "to layers", "restore"};
    Seconds best[2];
    for (Seconds& seconds : best) seconds.fill(1e9);
    for (auto _ : state) {
        for (int size = 0; size < 2; ++size) {
            const std::optional<Seconds> run = MeasureApart(growth, int(state.range(0)) << size);
            if (!run) return state.SkipWithError("The measuring process failed.");
            for (size_t i = 0; i < run->size(); ++i) best[size][i] = std::min(best[size][i], (*run)[i]);
        }
    }
    for (size_t i = 0; i < std::size(names); ++i) {
        state.counters[names[i]] = best[1][i] / std::max(best[0][i], 1e-6);
    }
    state.SetLabel("seconds " + std::to_string(best[0][0]) + " " + std::to_string(best[0][1]) + " " +
                   std::to_string(best[0][2]));
}
BENCHMARK_CAPTURE(TwiceAsMany, Polygons, ePolygons)->Arg(200'000)->Iterations(7);
BENCHMARK_CAPTURE(TwiceAsMany, Nodes, eNodes)->Arg(2'000)->Iterations(7);
BENCHMARK_CAPTURE(TwiceAsMany, Instances, eInstances)->Arg(2'000)->Iterations(7);

}  // namespace

BENCHMARK_MAIN();
