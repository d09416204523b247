// Each edit of a whole mesh, on two million quads against one million.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <ctime>

#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/surface_material.h"

using namespace zemsdk_vq_infra;

namespace {

using Step = void (*)(KZemMesh&);

/// With edges, normals by control point and two materials.
KZemMesh& MakeGrid(KZemSdkManager* manager, int quadCount)
{
    constexpr int kWidth = 1000;
    KZemMesh& mesh = *KZemMesh::Create(manager, "");
    // One more row and column of points than of quads, as neighbours share their corners. This
    // fits only if `quadCount` is a multiple of 1000.
    mesh.InitControlPoints((quadCount / kWidth + 1) * (kWidth + 1));
    mesh.InitNormals();
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
        mesh.SetControlPointAt(KZemVector4(i % (kWidth + 1), i / (kWidth + 1), 0), KZemVector4(0, 0, 1), i);
    // The indices must be set up by polygon before the loop, which passes `BeginPolygon` a
    // material index for each quad: 0 for even ones, 1 for odd ones.
    mesh.InitMaterialIndices(KZemLayerElement::eByPolygon);
    for (int quad = 0; quad < quadCount; ++quad) {
        const int a = quad + quad / kWidth, b = a + kWidth + 1;
        mesh.BeginPolygon(quad % 2);
        for (const int point : {a, a + 1, b + 1, b}) mesh.AddPolygon(point);
    }
    mesh.BuildMeshEdgeArray();
    // The node carries the two materials that the indices refer to. Several edits also reach the
    // mesh or its triangles through this node.
    KZemNode* node = KZemNode::Create(manager, "");
    node->SetNodeAttribute(&mesh);
    for (int i = 0; i < 2; ++i) node->AddMaterial(KZemSurfaceMaterial::Create(manager, ""));
    return mesh;
}

/// In seconds of the processor.
double Measure(int quadCount, Step prepare, Step edit)
{
    // Each measurement gets a manager and a mesh of its own, because the edit changes the mesh and
    // can't be repeated on it. Building the mesh, `prepare` and the destruction stay outside the
    // measured time.
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemMesh& mesh = MakeGrid(manager, quadCount);
    if (prepare) prepare(mesh);
    const std::clock_t start = std::clock();
    edit(mesh);
    const double seconds = double(std::clock() - start) / CLOCKS_PER_SEC;
    manager->Destroy();
    return seconds;
}

// Reports the time of the larger mesh as that of the iteration. The ratio is taken from the sums
// over all iterations, so linear work comes out near 2.
void Growth(benchmark::State& state, Step prepare, Step edit)
{
    // Recycled blocks would spare only the smaller mesh its page faults.
    mallopt(M_MMAP_THRESHOLD, 128 * 1024);
    double larger = 0, smaller = 0;
    for (auto _ : state) {
        const double seconds = Measure(2'000'000, prepare, edit);
        state.SetIterationTime(seconds);
        larger += seconds;
        smaller += Measure(1'000'000, prepare, edit);
    }
    state.counters["ratio"] = larger / smaller;
}

void SpoilEveryThird(KZemMesh& mesh)
{
    // Twelve indices are three quads. The first corner of every third quad takes the point of its
    // third corner, so quad 0 turns from 0, 1, 1002, 1001 into 1002, 1, 1002, 1001 and names one
    // point twice.
    for (int i = 0; i < mesh.GetPolygonVertexCount(); i += 12)
        mesh.mPolygonVertices[i] = mesh.mPolygonVertices[i + 2];
}

/// Two heaps that just don't merge.
void HeapUp(KZemMesh& mesh)
{
    // Puts half of each thousand points at 0 and the other half 1.5e-4 beside it. With a million
    // quads, 501,001 points coincide in the first heap and 501,000 in the second, which is the
    // hard case for a search by position.
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
        mesh.GetControlPoints()[i].Set(i % 1000 < 500 ? 0 : 1.5e-4, 0, 0, 1);
}

void RemoveBad(KZemMesh& mesh)
{
    mesh.RemoveBadPolygons();
}

void Split(KZemMesh& mesh)
{
    mesh.SplitPoints();
}

// The first call only fills the list; the second does the merging from it.
void Merge(KZemMesh& mesh)
{
    KArrayTemplate<int> list;
    mesh.BuildMergeList(list, KZemMesh::eSplitByNormal);
    mesh.MergePointsForPolygonVerteNormals(list);
}

void CutByPattern(KZemMesh& mesh)
{
    KZemGeometryConverter(mesh.GetZemSdkManager()).TriangulateMesh(&mesh);
}

void CutEars(KZemMesh& mesh)
{
    bool status = true;
    KZemGeometryConverter(mesh.GetZemSdkManager()).TriangulateMesh2(&mesh, status);
}

void SplitPerMaterial(KZemMesh& mesh)
{
    KZemGeometryConverter(mesh.GetZemSdkManager()).SplitMeshPerMaterial(&mesh);
}

void CutInPlace(KZemMesh& mesh)
{
    KZemGeometryConverter(mesh.GetZemSdkManager()).TriangulateInPlace(mesh.GetNode());
}

// Keeps the quads and adds their triangles as the node's second attribute, where
// `MapOntoTriangles` expects them.
void AddTriangles(KZemMesh& mesh)
{
    mesh.GetNode()->AddNodeAttribute(KZemGeometryConverter(mesh.GetZemSdkManager()).TriangulateMesh(&mesh));
}

// The points have to be heaped up first, so that the triangles are made from the heaped mesh.
void HeapUpAndAddTriangles(KZemMesh& mesh)
{
    HeapUp(mesh);
    AddTriangles(mesh);
}

// Needs `AddTriangles` to have run, since it takes the triangles from attribute 1. Both sides of
// the mapping get the quad mesh's number of points, which assumes that triangulating has kept the
// points.
void MapOntoTriangles(KZemMesh& mesh)
{
    KZemMesh* triangles = KZemCheckedCast<KZemMesh>(mesh.GetNode()->GetNodeAttributeByIndex(1));
    KZemWeightedMapping mapping(mesh.GetControlPointsCount(), mesh.GetControlPointsCount());
    KZemGeometryConverter(mesh.GetZemSdkManager())
        .ComputeGeometryControlPointsWeightedMapping(triangles, &mesh, &mapping);
}

BENCHMARK_CAPTURE(Growth, RemoveBadPolygons, SpoilEveryThird, RemoveBad)->UseManualTime()->Iterations(2);
BENCHMARK_CAPTURE(Growth, SplitPoints, nullptr, Split)->UseManualTime()->Iterations(2);
// `Split` is the edit measured above, but here it only prepares the mesh, so that there are
// separated points to merge.
BENCHMARK_CAPTURE(Growth, MergePoints, Split, Merge)->UseManualTime()->Iterations(2);
BENCHMARK_CAPTURE(Growth, MergeHeaps, HeapUp, Merge)->UseManualTime()->Iterations(2);
BENCHMARK_CAPTURE(Growth, TriangulateMesh, nullptr, CutByPattern)->UseManualTime()->Iterations(2);
BENCHMARK_CAPTURE(Growth, TriangulateMesh2, nullptr, CutEars)->UseManualTime()->Iterations(2);
BENCHMARK_CAPTURE(Growth, SplitMeshPerMaterial, nullptr, SplitPerMaterial)->UseManualTime()->Iterations(2);
BENCHMARK_CAPTURE(Growth, TriangulateInPlace, nullptr, CutInPlace)->UseManualTime()->Iterations(2);
BENCHMARK_CAPTURE(Growth, MapMeshToMesh, AddTriangles, MapOntoTriangles)->UseManualTime()->Iterations(2);
// The same mapping as above, but with very many points at the same two places.
BENCHMARK_CAPTURE(Growth, MapHeaps, HeapUpAndAddTriangles, MapOntoTriangles)->UseManualTime()->Iterations(2);

}  // namespace

BENCHMARK_MAIN();
