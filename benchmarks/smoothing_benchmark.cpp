/*
 * Finds out how the time of smoothing and normal operations grows when a mesh doubles in size. In
 * each iteration a strip of one million quads and then one of two million is built, taken through
 * five operations in a fixed order, and destroyed. Processor time is summed by size and operation,
 * and the counters are the quotients of these sums.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <ctime>
#include <map>
#include <string>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/mesh.h"

using namespace zemsdk_vq_infra;

namespace {

/// A strip of quads with normals by corner. With `isCapped`, one polygon runs along all of them.
KZemMesh* MakeStrip(KZemSdkManager* manager, int count, bool isCapped)
{
    KZemMesh* mesh = KZemMesh::Create(manager, "");
    for (int i = 0; i < 2 * count + 2; ++i) mesh->SetControlPointAt(KZemVector4(i / 2, i % 2, 0), i);
    for (int i = 0; i < count; ++i) {
        mesh->BeginPolygon();
        // Quad 0 runs through points 0, 2, 3, 1, which is counterclockwise.
        for (const int offset : {0, 2, 3, 1}) mesh->AddPolygon(2 * i + offset);
        mesh->EndPolygon();
    }
    if (isCapped) {
        mesh->BeginPolygon();
        // Takes the even points backwards, 6, 4, 2, 0 for three quads, so each edge shared with a
        // quad runs the other way round.
        for (int i = count; i >= 0; --i) mesh->AddPolygon(2 * i);
        mesh->EndPolygon();
    }
    mesh->BuildMeshEdgeArray();
    mesh->InitNormals(mesh->GetPolygonVertexCount());
    return mesh;
}

/// Each counter is the processor time of an operation on the larger mesh against that on the smaller.
void TwoMillionQuadsAgainstOne(benchmark::State& state)
{
    // Fresh pages for both sizes.
    mallopt(M_MMAP_THRESHOLD, 128 * 1024);
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemGeometryConverter converter(manager);
    std::map<std::string, double> times[2];
    for (auto _ : state) {
        for (const int size : {0, 1}) {
            // The shift gives 1'000'000 for size 0 and 2'000'000 for size 1.
            KZemMesh* mesh = MakeStrip(manager, 1'000'000 << size, state.range(0));
            const auto measure = [&](const char* name, auto operation) {
                const std::clock_t start = std::clock();
                operation();
                times[size][name] += double(std::clock() - start);
            };
            // The order matters: groups are made from the edge smoothing that the first step
            // leaves, and the third turns those groups back into edges.
            measure("from normals", [&] { converter.ComputeEdgeSmoothingFromNormals(mesh); });
            measure("to groups", [&] { converter.ComputePolygonSmoothingFromEdgeSmoothing(mesh); });
            measure("to edges", [&] { converter.ComputeEdgeSmoothingFromPolygonSmoothing(mesh); });
            measure("unweld", [&] { converter.EmulateNormalsByPolygonVertex(mesh); });
            measure("normals", [&] { mesh->ComputeVertexNormals(); });
            mesh->Destroy();
        }
    }
    for (const auto& [name, time] : times[1]) state.counters[name] = time / times[0][name];
    manager->Destroy();
}
BENCHMARK(TwoMillionQuadsAgainstOne)->Iterations(3)->ArgName("capped")->Arg(0)->Arg(1);

}  // namespace

BENCHMARK_MAIN();
