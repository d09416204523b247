// The WXS toolkit: growth with the number of objects, a large mesh against its bytes, memory after loading.

#include <cstdio>
#include <cstdlib>
#include <string>

#include <malloc.h>

#include "benchmarks/compare.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"

namespace {

using namespace zemsdk_vq_infra;

// The largest value of an unsigned short, the type of a mesh's vertex and face counts.
constexpr ushortwxs kLargest = 65535;

/// A file of meshes of one size, each with a material and a node; the nodes form a binary tree.
class MeshFile {
public:
    // The file exists as soon as the object does. The body runs after all members are initialized,
    // so PutAndSave can rely on the path and both sizes.
    MeshFile(int meshCount, ushortwxs meshSize) : mMeshCount(meshCount), mMeshSize(meshSize) { PutAndSave(); }

    const std::string& Path() const { return mPath; }

    // Takes no arguments and returns nothing, like LoadAndFetch, so that Growth can call either
    // through one type of member pointer. Each call writes the same path again.
    void PutAndSave()
    {
        databasewxs* database = nullptr;
        meshwxs* mesh = nullptr;
        materialwxs* material = nullptr;
        kfmeshwxs* motion = nullptr;
        InitDatabasewxs(&database);
        CreateNewDatabasewxs(database, WXS_SCENE_FILE);
        InitMeshwxs(&mesh, mMeshSize, mMeshSize, 0);
        mesh->nmats = 1;
        InitMeshFieldswxs(mesh, WXS_MESH_MATERIALS);
        // The assignment sets the group's face count to 1 and passes that 1 on as the number of
        // faces to make room for.
        InitMatGroupFaceswxs(mesh, 0, mesh->matarray[0].nfaces = 1);
        InitMaterialwxs(&material);
        InitObjectMotionwxs(&motion, 1, 1, 1, 0, 0);
        for (int i = 0; i < mMeshCount; ++i) {
            // The group in the mesh gets the same name as the material, which is how it refers to
            // it.
            for (char* name : {mesh->name, mesh->matarray[0].name, material->name, motion->name})
                SetName(name, i);
            // Nodes 1 and 2 go below node 0, nodes 3 and 4 below node 1, so a parent is always put
            // before its children.
            if (i > 0) SetName(motion->parent, (i - 1) / 2);
            PutMaterialwxs(database, material);
            PutMeshwxs(database, mesh);
            PutObjectMotionwxs(database, motion);
        }
        filewxs* file = OpenFilewxs(mPath.c_str(), "wb");
        SaveDatabasewxs(file, database);
        CloseFilewxs(file);
        ReleaseObjectMotionwxs(&motion);
        ReleaseMaterialwxs(&material);
        ReleaseMeshwxs(&mesh);
        ReleaseDatabasewxs(&database);
    }

    // Fetches every object once. An object that doesn't arrive is pushed onto the toolkit's error
    // list, where ReportErrors finds it after the timing.
    void LoadAndFetch()
    {
        databasewxs* database = Load();
        for (int i = 0; i < mMeshCount; ++i) {
            materialwxs* material = nullptr;
            kfmeshwxs* motion = nullptr;
            FetchMesh(database, i);
            GetMaterialByIndexwxs(database, i, &material);
            GetObjectMotionByIndexwxs(database, i, &motion);
            if (material == nullptr || motion == nullptr) PushErrListwxs(ERR_GET_FAILED);
            ReleaseObjectMotionwxs(&motion);
            ReleaseMaterialwxs(&material);
        }
        Unload(database);
    }

    // The caller owns the result and has to pass it to Unload, which also deals with the file
    // opened here.
    databasewxs* Load() const
    {
        databasewxs* database = nullptr;
        InitDatabasewxs(&database);
        ConnectDatabasewxs(OpenFilewxs(mPath.c_str(), "rb"), database);
        return database;
    }

    void FetchMesh(databasewxs* database, int index) const
    {
        meshwxs* mesh = nullptr;
        GetMeshByIndexwxs(database, index, &mesh);
        // Comparing the face count also catches a mesh that arrives with the wrong size.
        if (mesh == nullptr || mesh->nfaces != mMeshSize) PushErrListwxs(ERR_GET_FAILED);
        ReleaseMeshwxs(&mesh);
    }

    // Releases the database before the files, because it is connected to one of them. The caller's
    // own pointer isn't reset and must not be used afterwards.
    static void Unload(databasewxs* database)
    {
        ReleaseDatabasewxs(&database);
        ReleaseAllFileswxs();
    }

private:
    // The cast bounds the text to "m65535", seven bytes with the terminator. Names would repeat
    // from number 65,536 on; the benchmarks here stay at 20,000 objects or fewer.
    static void SetName(char* field, int number)
    {
        std::sprintf(field, "m%hu", static_cast<ushortwxs>(number));
    }

    // Must be declared before mPath, whose initializer uses it: members are initialized in the
    // order of their declaration.
    TemporaryFolder mFolder;
    std::string mPath = mFolder / "meshes.wxs";
    int mMeshCount;
    ushortwxs mMeshSize;
};

// Marks the benchmark as failed if the toolkit has met an error. The list is cleared afterwards
// because all benchmarks here run in one process and share it.
void ReportErrors(benchmark::State& state)
{
    if (ftkerrwxs) state.SkipWithError(ReturnErrListwxs()->text);
    ClearErrListwxs();
}

/// Twice the meshes should take at most 2.3 times as long.
void Growth(benchmark::State& state, void (MeshFile::*work)())
{
    const int count = static_cast<int>(state.range(0));
    // Both files are written here, outside the callables. With the argument 10,000 they hold
    // 20,000 and 10,000 meshes of 8 vertices and 8 faces.
    MeshFile twice(2 * count, 8), once(count, 8);
    Compare(
        state, [&] { (twice.*work)(); }, [&] { (once.*work)(); });
    ReportErrors(state);
}

/// At most 3 times as long as reading the bytes into a new block.
void FetchLargestMesh(benchmark::State& state)
{
    const MeshFile file(1, kLargest);
    const size_t size = std::filesystem::file_size(file.Path());
    // Loaded once and kept for all iterations, so the callable covers only the fetch and the
    // release of the mesh.
    databasewxs* database = file.Load();
    FILE* stream = std::fopen(file.Path().c_str(), "rb");
    Compare(
        state, [&] { file.FetchMesh(database, 0); },
        [&] {
            // Allocated anew each time, since the fetch it is compared with also starts without a
            // mesh.
            void* block = std::malloc(size);
            // The previous iteration left the stream at the end of the file.
            std::rewind(stream);
            if (std::fread(block, 1, size, stream) != size) PushErrListwxs(ERR_READING_FILE);
            std::free(block);
        });
    std::fclose(stream);
    MeshFile::Unload(database);
    ReportErrors(state);
}

/// "ratio" is the memory of a loaded database over the size of its file, and should be below 0.01.
void MemoryAfterLoading(benchmark::State& state)
{
    const MeshFile file(100, kLargest);
    const auto inUse = [] {
        const auto heap = mallinfo2();
        // In glibc, uordblks leaves out blocks that malloc maps separately, as it does with large
        // ones; hblkhd adds them.
        return static_cast<double>(heap.uordblks + heap.hblkhd);
    };
    for (auto _ : state) {
        const double before = inUse();
        databasewxs* database = file.Load();
        benchmark::DoNotOptimize(GetMeshCountwxs(database));
        // Taken while the database is still loaded. A ratio below 0.01 means that the mesh data
        // has stayed in the file.
        state.counters["ratio"] = (inUse() - before) / std::filesystem::file_size(file.Path());
        MeshFile::Unload(database);
    }
    ReportErrors(state);
}

BENCHMARK_CAPTURE(Growth, PutAndSave, &MeshFile::PutAndSave)->Arg(10000)->UseManualTime()->Iterations(5);
BENCHMARK_CAPTURE(Growth, LoadAndFetch, &MeshFile::LoadAndFetch)->Arg(10000)->UseManualTime()->Iterations(5);
BENCHMARK(FetchLargestMesh)->UseManualTime()->Iterations(1000);
// The counter is overwritten on each pass, so a single one is enough.
BENCHMARK(MemoryAfterLoading)->Iterations(1);

}  // namespace

BENCHMARK_MAIN();
