/*
 * Checks that the cost of the WXS toolkit grows in step with the number of objects. PutAndSave
 * builds a database in memory and writes it out; LoadAndFetch opens such a file and fetches its
 * contents object by object. Each benchmark hands Compare two callables, the first with twice the
 * objects of the second. The toolkit reports failures through the global ftkerrwxs and an error
 * list, which are looked at once Compare has returned.
 */
#include <cstdio>
#include <string>

#include "benchmarks/compare.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"

using namespace zemsdk_vq_infra;

/// Triangles, each with a material and a node that is the child of an earlier one.
static void PutAndSave(const std::string& path, unsigned count)
{
    databasewxs* database = nullptr;
    meshwxs* mesh = nullptr;
    materialwxs* material = nullptr;
    kfmeshwxs* motion = nullptr;
    InitDatabasewxs(&database);
    CreateNewDatabasewxs(database, WXS_SCENE_FILE);
    InitMeshwxs(&mesh, 3, 1, 0);
    InitMaterialwxs(&material);
    InitObjectMotionwxs(&motion, 1, 1, 1, 0, 0);
    for (unsigned i = 0; i < count; ++i) {
        // The limit of 11 holds the ten digits of the largest 32-bit unsigned number and the
        // terminator.
        for (char* name : {mesh->name, material->name, motion->name}) std::snprintf(name, 11, "%u", i);
        // Since i / 2 is less than i, the parent has been put already: nodes 2 and 3 both go below
        // node 1. Node 0 keeps the parent that the initialization gave it.
        if (i > 0) std::snprintf(motion->parent, sizeof motion->parent, "%u", i / 2);
        PutMaterialwxs(database, material);
        PutMeshwxs(database, mesh);
        PutObjectMotionwxs(database, motion);
    }
    // The handle isn't kept, so the file is left to ReleaseAllFileswxs below.
    SaveDatabasewxs(OpenFilewxs(path.c_str(), "wb"), database);
    ReleaseObjectMotionwxs(&motion);
    ReleaseMaterialwxs(&material);
    ReleaseMeshwxs(&mesh);
    ReleaseDatabasewxs(&database);
    ReleaseAllFileswxs();
}

static void LoadAndFetch(const std::string& path)
{
    databasewxs* database = nullptr;
    InitDatabasewxs(&database);
    ConnectDatabasewxs(OpenFilewxs(path.c_str(), "rb"), database);
    // One index serves all three kinds because PutAndSave adds one of each per pass. The count is
    // asked for again on each pass, so its cost is part of the work.
    for (ulongwxs i = 0; i < GetMeshCountwxs(database); ++i) {
        meshwxs* mesh = nullptr;
        materialwxs* material = nullptr;
        kfmeshwxs* motion = nullptr;
        GetMaterialByIndexwxs(database, i, &material);
        GetMeshByIndexwxs(database, i, &mesh);
        GetObjectMotionByIndexwxs(database, i, &motion);
        ReleaseObjectMotionwxs(&motion);
        ReleaseMeshwxs(&mesh);
        ReleaseMaterialwxs(&material);
    }
    ReleaseDatabasewxs(&database);
    ReleaseAllFileswxs();
}

static void PutAndSaveTwiceTheMeshes(benchmark::State& state)
{
    const TemporaryFolder folder;
    const auto count = unsigned(state.range(0));
    Compare(
        state, [&] { PutAndSave(folder / "twice", 2 * count); }, [&] { PutAndSave(folder / "once", count); });
    if (ftkerrwxs) state.SkipWithError(ReturnErrListwxs()->text);
}
BENCHMARK(PutAndSaveTwiceTheMeshes)->UseManualTime()->Iterations(5)->Arg(10'000);

static void LoadAndFetchTwiceTheMeshes(benchmark::State& state)
{
    const TemporaryFolder folder;
    const auto count = unsigned(state.range(0));
    // Both files are written before Compare runs, so its callables do nothing but load.
    PutAndSave(folder / "twice", 2 * count);
    PutAndSave(folder / "once", count);
    Compare(
        state, [&] { LoadAndFetch(folder / "twice"); }, [&] { LoadAndFetch(folder / "once"); });
    if (ftkerrwxs) state.SkipWithError(ReturnErrListwxs()->text);
}
BENCHMARK(LoadAndFetchTwiceTheMeshes)->UseManualTime()->Iterations(5)->Arg(10'000);

BENCHMARK_MAIN();
