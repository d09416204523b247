// Reading WXS scenes of many meshes, side by side or each below the one before it: "ratio" compares with half
// as many and is at most 2.3.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <string>

#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/wxs/reader_wxs.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"

using namespace zemsdk_vq_infra;

namespace {

enum EShape { eSideBySide, eChain };

void WriteScene(const std::string& path, EShape shape, int count)
{
    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    CreateNewDatabasewxs(database, WXS_SCENE_FILE);
    meshwxs* mesh = nullptr;
    InitMeshwxs(&mesh, 3, 1, 0);
    mesh->vertexarray[1] = {1, 0, 0};
    mesh->vertexarray[2] = {0, 1, 0};
    mesh->facearray[0] = {0, 1, 2, 7};
    kfmeshwxs* node = nullptr;
    InitObjectMotionwxs(&node, 1, 0, 0, 0, 0);
    for (int i = 0; i < count; ++i) {
        std::strcpy(node->parent, shape == eChain ? node->name : "");
        std::strcpy(node->name, ("m" + std::to_string(i)).c_str());
        std::strcpy(mesh->name, node->name);
        PutMeshwxs(database, mesh);
        PutObjectMotionwxs(database, node);
    }
    filewxs* file = OpenFilewxs(path.c_str(), "wb");
    SaveDatabasewxs(file, database);
    CloseFilewxs(file);
    ReleaseObjectMotionwxs(&node);
    ReleaseMeshwxs(&mesh);
    ReleaseDatabasewxs(&database);
}

/// The processor time of one import; negative when it fails.
double Measure(const std::string& path)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    double seconds = -1;
    {
        KZemReaderWXS reader(*manager, 0);
        const std::clock_t start = std::clock();
        if (reader.FileOpen(path.c_str()) && reader.Read(scene, nullptr))
            seconds = double(std::clock() - start) / CLOCKS_PER_SEC;
    }
    manager->Destroy();
    return seconds;
}

void Nodes(benchmark::State& state, EShape shape)
{
    const TemporaryFolder folder;
    const int count = int(state.range(0));
    const std::string paths[] = {folder / "half.wxs", folder / "whole.wxs"};
    WriteScene(paths[0], shape, count / 2);
    WriteScene(paths[1], shape, count);
    double best[2] = {1e9, 1e9};
    for (auto _ : state) {
        for (int size = 0; size < 2; ++size) best[size] = std::min(best[size], Measure(paths[size]));
    }
    if (best[0] < 0 || best[1] < 0) return state.SkipWithError("The import failed.");
    state.counters["seconds"] = best[1];
    state.counters["ratio"] = best[1] / best[0];
}
BENCHMARK_CAPTURE(Nodes, SideBySide, eSideBySide)->Arg(20'000)->Iterations(3);
BENCHMARK_CAPTURE(Nodes, Chain, eChain)->Arg(20'000)->Iterations(3);

}  // namespace

BENCHMARK_MAIN();
