// Reading WXS scenes of many meshes, side by side or each below the one before it: "ratio" compares with half
// as many and is at most 2.3.
#include <malloc.h>

#include <cstring>

#include "benchmarks/wxs_growth.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"

using namespace zemsdk_vq_infra;

namespace {

enum EShape { eSideBySide, eChain };

// Writes `count` copies of one triangle, each with its own node. A single mesh and a single node
// structure serve for all of them; only the names and the parent change between the Put calls.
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
        // The parent must be set before the name: node->name still holds the name of the previous
        // pass here. In a chain, pass 5 copies "m4" and then becomes "m5".
        std::strcpy(node->parent, shape == eChain ? node->name : "");
        std::strcpy(node->name, ("m" + std::to_string(i)).c_str());
        std::strcpy(mesh->name, node->name);
        PutMeshwxs(database, mesh);
        PutObjectMotionwxs(database, node);
    }
    filewxs* file = OpenFilewxs(path.c_str(), "wb");
    SaveDatabasewxs(file, database);
    // The file must be closed before this returns, since MeasureGrowth then opens the same path
    // for reading.
    CloseFilewxs(file);
    ReleaseObjectMotionwxs(&node);
    ReleaseMeshwxs(&mesh);
    ReleaseDatabasewxs(&database);
}

void Nodes(benchmark::State& state, EShape shape)
{
    MeasureGrowth(state, [&](const std::string& path, int count) { WriteScene(path, shape, count); });
}
// MeasureGrowth writes scenes of 10,000 and 20,000 nodes for this argument.
BENCHMARK_CAPTURE(Nodes, SideBySide, eSideBySide)->Arg(20'000)->Iterations(5);
BENCHMARK_CAPTURE(Nodes, Chain, eChain)->Arg(20'000)->Iterations(5);

}  // namespace

BENCHMARK_MAIN();
