/*
 * Measures building, cloning and reading large meshes, each against a reference that tells how the
 * cost grows or how near it comes to the bare data. `Meshes` supplies the input: regular grids,
 * and fans whose triangles all meet in one point. The reading benchmarks write a mesh to a file in
 * memory once, then open it again for each reading, either as a whole mesh or merely as its arrays
 * of numbers.
 */
#include "zemfilesdk/geometry/mesh.h"

#include <malloc.h>
#include <sys/resource.h>

#include <vector>

#include "benchmarks/compare.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/zemioplugins/native/mesh_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem5/reader_zem_p.h"
#include "zemfilesdk/zemioplugins/zem5/writer_zem_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kMillion = 1'000'000;

struct Meshes {
    /// With `freshPages` no large block is recycled, from then on in the whole process.
    explicit Meshes(bool freshPages = true)
    {
        // Setting the threshold by hand also stops glibc from raising it whenever a mapped block
        // is freed. Blocks from 128 KiB up then keep coming from fresh mappings, whose pages have
        // to be faulted in each time.
        if (freshPages) mallopt(M_MMAP_THRESHOLD, 128 * 1024);
    }
    ~Meshes() { manager->Destroy(); }

    static void Add(KZemMesh* mesh, std::initializer_list<int> points)
    {
        mesh->BeginPolygon();
        for (const int point : points) mesh->AddPolygon(point);
        mesh->EndPolygon();
    }

    // Rows of 1000 cells, each cell a quad or two triangles. `cellCount` must be a multiple of
    // 1000, since the points of a last, partly filled row wouldn't be created.
    KZemMesh* Grid(int cellCount, bool triangles = false) const
    {
        constexpr int kWidth = 1000;
        KZemMesh* mesh = KZemMesh::Create(manager, "");
        // A row of cells needs one more point than it has cells, and the grid one more row of
        // points than of cells: a million cells take 1001 * 1001 points.
        mesh->InitControlPoints((cellCount / kWidth + 1) * (kWidth + 1));
        for (int cell = 0; cell < cellCount; ++cell) {
            // `a` is the cell's first corner and `b` the point one row further. Adding `cell /
            // kWidth` skips the last point of each row before: cell 999 starts at point 999, but
            // cell 1000 at point 1001, with `b` at 2002.
            const int a = cell + cell / kWidth, b = a + kWidth + 1;
            if (triangles) {
                Add(mesh, {a, a + 1, b + 1});
                Add(mesh, {a, b + 1, b});
            } else {
                Add(mesh, {a, a + 1, b + 1, b});
            }
        }
        return mesh;
    }

    // All triangles share point 0, and each shares an edge with the next: triangle 1 is 0, 1, 2
    // and triangle 2 is 0, 2, 3. The highest index is `triangleCount + 1`, hence two more points
    // than triangles.
    KZemMesh* Fan(int triangleCount) const
    {
        KZemMesh* mesh = KZemMesh::Create(manager, "");
        mesh->InitControlPoints(triangleCount + 2);
        for (int i = 1; i <= triangleCount; ++i) Add(mesh, {0, i, i + 1});
        return mesh;
    }

    KZemSdkManager* manager = KZemSdkManager::Create();
};

// Minor faults are those served without reading from a disk, as when a fresh page is touched for
// the first time.
long CountPageFaults()
{
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_minflt;
}

/// Stands first, to find the allocator as a host has it. That recycles blocks of up to 32 MiB, which spares
/// the smaller mesh most of its page faults; with fresh pages for both, the ratio is that of the work.
void TwoMillionQuadsAndTheirEdgesAgainstOne(benchmark::State& state)
{
    const Meshes meshes(state.range(0));
    const auto build = [&](int count, long& faults) {
        // Subtracting the process's count before the work and adding it afterwards leaves the
        // faults of this run, summed up over all runs of the same size.
        faults -= CountPageFaults();
        KZemMesh* mesh = meshes.Grid(count);
        mesh->BuildMeshEdgeArray();
        mesh->Destroy();
        // What the run before this one left in the heap would be recycled too.
        if (state.range(0)) malloc_trim(0);
        faults += CountPageFaults();
    };
    long larger = 0, smaller = 0;
    Compare(
        state, [&] { build(2 * kMillion, larger); }, [&] { build(kMillion, smaller); });
    state.counters["page fault ratio"] = double(larger) / double(smaller);
}
BENCHMARK(TwoMillionQuadsAndTheirEdgesAgainstOne)
    ->UseManualTime()
    ->Iterations(10)
    ->ArgName("fresh pages")
    ->Arg(0)
    ->Arg(1);

// Both meshes have a million triangles, so only the number of edges per point differs: six at an
// inner point of the grid, but 1,000,001 at the centre of the fan. A search through all edges of a
// point would show here.
void EdgesOfAFanAgainstAGrid(benchmark::State& state)
{
    const Meshes meshes;
    KZemMesh* fan = meshes.Fan(kMillion);
    KZemMesh* grid = meshes.Grid(kMillion / 2, true);
    const auto build = [&](KZemMesh* mesh) {
        if (!state.range(0)) return mesh->BuildMeshEdgeArray();
        // The edges of the round before have to go first. The loop then names every corner of
        // every triangle: corner 5 is corner 2 of triangle 1.
        mesh->SetMeshEdgeCount(0);
        mesh->BeginAddMeshEdgeIndex();
        for (int corner = 0; corner < 3 * kMillion; ++corner)
            mesh->AddMeshEdgeIndexForPolygon(corner / 3, corner % 3);
        mesh->EndAddMeshEdgeIndex();
    };
    Compare(
        state, [&] { build(fan); }, [&] { build(grid); });
}
BENCHMARK(EdgesOfAFanAgainstAGrid)->UseManualTime()->ArgName("one by one")->Arg(0)->Arg(1);

void CloneOfAMeshAgainstCopyingItsBytes(benchmark::State& state)
{
    const Meshes meshes;
    KZemMesh* mesh = meshes.Grid(kMillion);
    mesh->BuildMeshEdgeArray();
    mesh->InitNormals();
    // About the size of the mesh's own arrays: a position and a normal for each control point, a
    // record for each polygon, and the indices of polygon vertices and edges.
    const std::vector<char> bytes(
        2 * sizeof(KZemVector4) * mesh->GetControlPointsCount() + sizeof(KZemMesh::KPolygon) * kMillion +
            sizeof(int) * (mesh->GetPolygonVertexCount() + mesh->GetMeshEdgeCount()),
        1);
    Compare(
        state, [&] { mesh->Clone(nullptr, KZemObject::eDeepClone)->Destroy(); },
        [&] {
            std::vector<char> copy = bytes;
            // Without these two the compiler could drop the copy, as nobody reads it.
            benchmark::DoNotOptimize(copy.data());
            benchmark::ClobberMemory();
        });
}
BENCHMARK(CloneOfAMeshAgainstCopyingItsBytes)->UseManualTime();

template <class T>
void Touch(KZem& file, const char* name)
{
    const native::KReadRecord record(file, name);
    benchmark::DoNotOptimize(native::ReadNumbers<T>(file).mCount);
}

// `kVersion` selects the path at compile time. Version 7000 has layers and number arrays, 6100 has
// layers only, and 5800 has neither and goes through the methods of the reader and writer
// themselves.
template <class Writer, class Reader, int kVersion>
void ReadingAMeshAgainstItsArrays(benchmark::State& state)
{
    constexpr bool kHasArrays = kVersion >= 7000;
    constexpr bool kHasLayers = kVersion >= 6000;
    const Meshes meshes;
    KZemMesh* mesh = meshes.Grid(kMillion);
    // Places the points on the grid's 1001 columns, so point 1002 lies at 1, 1. The third
    // coordinate gives the file numbers that aren't all whole.
    for (int i = 0; i < mesh->GetControlPointsCount(); ++i)
        mesh->GetControlPoints()[i].Set(i % 1001, i / 1001, i % 97 / 7.0, 1);
    mesh->BuildMeshEdgeArray();
    mesh->InitNormals();

    KError error;
    KZem out;
    out.Zem7Support(kHasArrays);
    KZemFileHeaderInfo info;
    info.mFileVersion = kVersion;
    out.ProjectCreate(nullptr, 0, nullptr, true, false, &info);
    out.CompressArrays(state.range(0));
    Writer writer(*meshes.manager, nullptr, nullptr, error);
    writer.mFile = &out;
    if constexpr (kHasLayers)
        native::WriteMesh(out, *mesh, writer);
    else
        writer.WriteMesh(*mesh);
    // Closing the file hands over its contents in this block. Each `open` reads from it, so it may
    // be freed only after Compare.
    void* block = nullptr;
    uint64_t size = 0;
    if (!out.ProjectClose(&block, &size)) return state.SkipWithError(out.GetLastErrorString());

    const auto open = [&](auto read) {
        KZem file;
        file.Zem7Support(kHasArrays);
        file.SetIsBeforeVersion6(!kHasLayers);
        if (file.ProjectOpen(block, size, nullptr)) read(file);
    };
    const auto readMesh = [&](KZem& file) {
        Reader reader(*meshes.manager, nullptr, nullptr, error);
        reader.mFile = &file;
        KZemMesh* read = KZemMesh::Create(meshes.manager, "");
        if constexpr (kHasLayers)
            native::ReadMesh(file, *read, reader);
        else
            reader.ReadMesh(*read);
        if (read->GetPolygonCount() != kMillion) state.SkipWithError("the mesh didn't come back");
        read->Destroy();
    };
    const auto readArrays = [](KZem& file) {
        Touch<double>(file, "Vertices");
        Touch<int>(file, "PolygonVertexIndex");
        // Before version 6 the normals stand directly in the mesh, and there is no edge array to
        // read.
        if (!kHasLayers) return Touch<double>(file, "Normals");
        Touch<int>(file, "Edges");
        // The normals lie inside this block, so it has to stay open while they are read.
        const native::KReadBlock element(file, "LayerElementNormal");
        Touch<double>(file, "Normals");
    };
    Compare(
        state, [&] { open(readMesh); }, [&] { open(readArrays); });
    ZemSdkFree(block);
}
BENCHMARK_TEMPLATE(ReadingAMeshAgainstItsArrays, KZemWriterZem7Impl, KZemReaderZem7Impl, 7000)
    ->UseManualTime()
    ->Iterations(10)
    ->ArgName("compressed")
    ->Arg(1)
    ->Arg(0);
BENCHMARK_TEMPLATE(ReadingAMeshAgainstItsArrays, KZemWriterZem6Impl, KZemReaderZem6Impl, 6100)
    ->UseManualTime()
    ->Iterations(3)
    ->ArgName("compressed")
    ->Arg(0);
BENCHMARK_TEMPLATE(ReadingAMeshAgainstItsArrays, KZemWriterZemImpl, KZemReaderZemImpl, 5800)
    ->UseManualTime()
    ->Iterations(3)
    ->ArgName("compressed")
    ->Arg(0);

}  // namespace

BENCHMARK_MAIN();
