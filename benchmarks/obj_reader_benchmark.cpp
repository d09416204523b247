// Reading OBJ files: against another reader, in many groups, and with twice the content.

#include <benchmark/benchmark.h>
#include <tiny_obj_loader.h>

#include <cstdio>
#include <cstdlib>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/obj/reader_obj.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kColumns = 500;
constexpr int kMillion = 1000000;

/// A grid with UVs and normals; each material has a texture.
std::string WriteGrid(const TemporaryFolder& folder, const std::string& name, int triangles, int groups,
                      int materials = 1)
{
    std::string library;
    for (int i = 0; i < materials; ++i)
        library += "newmtl m" + std::to_string(i) + "\nKd 1 0.5 0\nmap_Kd t" + std::to_string(i) + ".tif\n";
    folder.Write(name + ".mtl", library);

    const std::string path = folder / (name + ".obj");
    FILE* file = std::fopen(path.c_str(), "w");
    if (!file) std::abort();
    std::fprintf(file, "mtllib %s.mtl\n", name.c_str());
    for (int i = 0; i < triangles / 2 + kColumns + 2; ++i) {
        const double x = i % kColumns * 0.37, y = i / kColumns * 0.41;
        std::fprintf(file, "v %f %f %f\nvt %f %f\nvn %f 0.600000 0.800000\n", x, y, x - y, x / 200, y / 400,
                     x / 999);
    }
    for (int i = 0; i < triangles; ++i) {
        if (i % (triangles / groups) == 0) std::fprintf(file, "g g%d\n", i);
        if (i % (triangles / materials) == 0) std::fprintf(file, "usemtl m%d\n", i / (triangles / materials));
        const int a = i / 2 + 1, b = a + (i % 2 ? kColumns : 1), c = a + kColumns + 1;
        std::fprintf(file, "f %d/%d/%d %d/%d/%d %d/%d/%d\n", a, a, b, b, b, c, c, c, a);
    }
    std::fclose(file);
    return path;
}

void Read(const std::string& path)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    {
        KZemReaderObj reader(*manager, 0);
        if (!reader.FileOpen(path.c_str()) || !reader.Read(KZemScene::Create(manager, ""), nullptr))
            std::abort();
    }
    manager->Destroy();
}

void ReadWithTinyObjLoader(const std::string& path)
{
    if (!tinyobj::ObjReader().ParseFromFile(path)) std::abort();
}

struct Cost {
    double seconds = 0;
    double memory = 0;
};

/// In a process of its own: who runs second would otherwise get the pages that the first has paid for.
void AddCost(Cost& cost, void (*read)(const std::string&), const std::string& path)
{
    const pid_t child = fork();
    if (child == 0) {
        read(path);
        _exit(0);
    }
    rusage usage = {};
    int status = 0;
    if (child < 0 || wait4(child, &status, 0, &usage) < 0 || status != 0) std::abort();
    for (const timeval& time : {usage.ru_utime, usage.ru_stime})
        cost.seconds += time.tv_sec + time.tv_usec / 1e6;
    cost.memory += double(usage.ru_maxrss);
}

void CompareFiles(benchmark::State& state, const std::string& first, const std::string& second,
                  void (*readSecond)(const std::string&) = &Read)
{
    Cost ours, reference;
    for (auto _ : state) {
        const double before = ours.seconds;
        AddCost(ours, &Read, first);
        AddCost(reference, readSecond, second);
        state.SetIterationTime(ours.seconds - before);
    }
    state.counters["ratio"] = ours.seconds / reference.seconds;
    state.counters["memory"] = ours.memory / reference.memory;
}

/// At most 2, in time and in memory.
void ThousandGroupsAgainstOne(benchmark::State& state)
{
    TemporaryFolder folder;
    CompareFiles(state, WriteGrid(folder, "a", kMillion, 1000), WriteGrid(folder, "b", kMillion, 1));
}

/// Below 1.
void MillionTrianglesAgainstTinyObjLoader(benchmark::State& state)
{
    TemporaryFolder folder;
    const std::string path = WriteGrid(folder, "a", kMillion, 1);
    CompareFiles(state, path, path, &ReadWithTinyObjLoader);
}

/// At most 2.3, like the next.
void TwiceTheFaces(benchmark::State& state)
{
    TemporaryFolder folder;
    CompareFiles(state, WriteGrid(folder, "a", kMillion, 1), WriteGrid(folder, "b", kMillion / 2, 1));
}

void TwiceTheMaterials(benchmark::State& state)
{
    TemporaryFolder folder;
    CompareFiles(state, WriteGrid(folder, "a", 8000, 1, 8000), WriteGrid(folder, "b", 4000, 1, 4000));
}

BENCHMARK(ThousandGroupsAgainstOne)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(MillionTrianglesAgainstTinyObjLoader)
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(TwiceTheFaces)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(TwiceTheMaterials)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
