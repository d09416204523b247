// Benchmarks of meshes, NURBS surfaces and patches.

#include <cstring>
#include <numeric>
#include <vector>

#include "benchmarks/cases.h"
#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/layer_element_array.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurb_surface_evaluator.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/surface_material.h"

using namespace zemsdk_vq_infra;

namespace {

// The base size of the meshes. In MakeGrid it makes 500 rows of 500 quads.
constexpr int kQuads = 250'000;

using Step = void (*)(KZemMesh&);

// The corners must be added between `BeginPolygon` and `EndPolygon`. MakeFan and MakeStrip leave
// out the material.
void AddPolygon(KZemMesh& mesh, std::initializer_list<int> points, int material = -1)
{
    mesh.BeginPolygon(material);
    for (const int point : points) mesh.AddPolygon(point);
    mesh.EndPolygon();
}

/// Creates a grid of quads, which alternate between two materials. Each control point has a normal. If
/// `isTriangles` is true, each quad is split into two triangles, and the mesh has no edge array.
KZemMesh& MakeGrid(int quadCount, bool isTriangles = false)
{
    constexpr int kWidth = 500;
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemMesh& mesh = *KZemMesh::Create(manager, "");
    // A row of 500 quads needs 501 points, and there is one more row of points than of quads:
    // 250,000 quads have 501 * 501 = 251,001 points. `quadCount` must be a multiple of kWidth, or
    // the last quads refer to points that don't exist.
    mesh.InitControlPoints((quadCount / kWidth + 1) * (kWidth + 1));
    mesh.InitNormals();
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
        mesh.SetControlPointAt(KZemVector4(i % (kWidth + 1), i / (kWidth + 1), 0), KZemVector4(0, 0, 1), i);
    mesh.InitMaterialIndices(KZemLayerElement::eByPolygon);
    for (int quad = 0; quad < quadCount; ++quad) {
        // Adding quad / kWidth skips the last point of each finished row. Quad 500 thus starts at
        // point 501, the first of the second row, and `b` is the point above it, 1002.
        const int a = quad + quad / kWidth, b = a + kWidth + 1;
        if (isTriangles) {
            // Both triangles contain the diagonal from `a` to `b + 1`, and take the material of
            // their quad.
            AddPolygon(mesh, {a, a + 1, b + 1}, quad % 2);
            AddPolygon(mesh, {a, b + 1, b}, quad % 2);
        } else {
            AddPolygon(mesh, {a, a + 1, b + 1, b}, quad % 2);
        }
    }
    if (!isTriangles) mesh.BuildMeshEdgeArray();
    // TriangulateInPlace and the operations that store or find a second mesh go through `GetNode`,
    // so they need a mesh from this function; fans and strips have no node. The two materials
    // match the indices 0 and 1 of the polygons.
    KZemNode* node = KZemNode::Create(manager, "");
    node->SetNodeAttribute(&mesh);
    for (int i = 0; i < 2; ++i) node->AddMaterial(KZemSurfaceMaterial::Create(manager, ""));
    return mesh;
}

/// Creates triangles that all share one control point.
KZemMesh& MakeFan(int triangleCount)
{
    KZemMesh& mesh = *KZemMesh::Create(KZemSdkManager::Create(), "");
    // The last triangle uses point triangleCount + 1, so with the shared point 0 there are
    // triangleCount + 2 points.
    mesh.InitControlPoints(triangleCount + 2);
    for (int i = 1; i <= triangleCount; ++i) AddPolygon(mesh, {0, i, i + 1});
    return mesh;
}

/// Creates a row of quads, with a normal for each corner. If `isCapped` is true, an additional polygon shares
/// an edge with every quad.
KZemMesh& MakeStrip(int count, bool isCapped)
{
    KZemMesh& mesh = *KZemMesh::Create(KZemSdkManager::Create(), "");
    // Even points lie on the lower side and odd ones on the upper side, two for each x. Quad 1 has
    // the corners 2, 4, 5 and 3.
    for (int i = 0; i < 2 * count + 2; ++i) mesh.SetControlPointAt(KZemVector4(i / 2, i % 2, 0), i);
    for (int i = 0; i < count; ++i) AddPolygon(mesh, {2 * i, 2 * i + 2, 2 * i + 3, 2 * i + 1});
    if (isCapped) {
        mesh.BeginPolygon();
        // The cap walks the lower side backwards. A quad goes from 2 * i to 2 * i + 2 and the cap
        // from 2 * i + 2 to 2 * i, so the shared edges have opposite directions, as between
        // neighbors with the same orientation. The cap has count + 1 corners.
        for (int i = count; i >= 0; --i) mesh.AddPolygon(2 * i);
        mesh.EndPolygon();
    }
    // Edges and normals come after the cap, because both depend on the complete list of corners.
    // There are 4 * count normals without the cap and 5 * count + 1 with it.
    mesh.BuildMeshEdgeArray();
    mesh.InitNormals(mesh.GetPolygonVertexCount());
    return mesh;
}

// The work refers to the mesh and doesn't copy it, so a repeated run gets the mesh as the previous
// run left it.
KWork Do(KZemMesh& mesh, Step step)
{
    return [&mesh, step] { step(mesh); };
}

// Measures `edit` on a grid. `prepare` runs before the work is returned, so it brings the mesh
// into the needed state without being measured.
KCase Edit(const char* name, Step edit, Step prepare = nullptr)
{
    return Growth(name, kQuads, [=](int count) {
        KZemMesh& mesh = MakeGrid(count);
        if (prepare) prepare(mesh);
        return Do(mesh, edit);
    });
}

// The same as Edit, but on a strip with normals for each corner, which the smoothing operations
// work on.
KCase Smoothing(const char* name, bool isCapped, Step step, Step prepare = nullptr)
{
    return Growth(name, kQuads, [=](int count) {
        KZemMesh& mesh = MakeStrip(count, isCapped);
        if (prepare) prepare(mesh);
        return Do(mesh, step);
    });
}

// Operations on a mesh. The cases measure them, or use them to prepare the mesh.

KZemGeometryConverter Converter(KZemMesh& mesh)
{
    return KZemGeometryConverter(mesh.GetZemSdkManager());
}

void BuildEdges(KZemMesh& mesh)
{
    mesh.BuildMeshEdgeArray();
}

void AddEdges(KZemMesh& mesh)
{
    // Removes the present edges, so that the loop starts from an empty list. The additions belong
    // between the begin and end calls.
    mesh.SetMeshEdgeCount(0);
    mesh.BeginAddMeshEdgeIndex();
    // Dividing by 3 is valid just for meshes that consist of triangles: corner 7 is corner 1 of
    // polygon 2. The cases therefore pass a fan or a grid of triangles.
    for (int corner = 0; corner < mesh.GetPolygonVertexCount(); ++corner)
        mesh.AddMeshEdgeIndexForPolygon(corner / 3, corner % 3);
    mesh.EndAddMeshEdgeIndex();
}

void SpoilEveryThird(KZemMesh& mesh)
{
    // A step of 12 corners is three quads. The first corner gets the point of the third, so quad 0
    // changes from 0, 1, 502, 501 to 502, 1, 502, 501 and has a repeated point. The mesh must
    // consist of quads.
    for (int i = 0; i < mesh.GetPolygonVertexCount(); i += 12)
        mesh.mPolygonVertices[i] = mesh.mPolygonVertices[i + 2];
}

/// Moves each control point to one of two positions, which are just too far apart to be merged.
void GatherAtTwoPositions(KZemMesh& mesh)
{
    // Points 0 to 249 go to the first position, 250 to 499 to the second, and so on. A search by
    // position then meets about half of the mesh at once, which exposes an algorithm that compares
    // all points in a place with each other.
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i)
        mesh.GetControlPoints()[i].Set(i % 500 < 250 ? 0 : 1.5e-4, 0, 0, 1);
}

void RemoveBad(KZemMesh& mesh)
{
    mesh.RemoveBadPolygons();
}

void Split(KZemMesh& mesh)
{
    mesh.SplitPoints();
}

void Merge(KZemMesh& mesh)
{
    KArrayTemplate<int> list;
    // The list describes the mesh as it is now, so the mesh mustn't change between these two
    // calls.
    mesh.BuildMergeList(list, KZemMesh::eSplitByNormal);
    mesh.MergePointsForPolygonVerteNormals(list);
}

void CutByPattern(KZemMesh& mesh)
{
    // The triangles are a new mesh, which AddTriangles attaches to the node and this function
    // ignores.
    Converter(mesh).TriangulateMesh(&mesh);
}

void CutEars(KZemMesh& mesh)
{
    bool status = true;
    Converter(mesh).TriangulateMesh2(&mesh, status);
}

void CutInPlace(KZemMesh& mesh)
{
    Converter(mesh).TriangulateInPlace(mesh.GetNode());
}

void SplitPerMaterial(KZemMesh& mesh)
{
    Converter(mesh).SplitMeshPerMaterial(&mesh);
}

void AddTriangles(KZemMesh& mesh)
{
    // The grid's own mesh is attribute 0 of the node, so the triangles become attribute 1, where
    // MapOntoTriangles looks for them.
    mesh.GetNode()->AddNodeAttribute(Converter(mesh).TriangulateMesh(&mesh));
}

void GatherAndAddTriangles(KZemMesh& mesh)
{
    // The points have to move first, so that the triangles are made from the gathered points and
    // both meshes have the same heaps.
    GatherAtTwoPositions(mesh);
    AddTriangles(mesh);
}

void MapOntoTriangles(KZemMesh& mesh)
{
    KZemMesh* triangles = KZemCheckedCast<KZemMesh>(mesh.GetNode()->GetNodeAttributeByIndex(1));
    // Both sides get the count of the original mesh, which relies on triangulation keeping the
    // number of control points.
    KZemWeightedMapping mapping(mesh.GetControlPointsCount(), mesh.GetControlPointsCount());
    Converter(mesh).ComputeGeometryControlPointsWeightedMapping(triangles, &mesh, &mapping);
}

void SmoothEdgesFromNormals(KZemMesh& mesh)
{
    Converter(mesh).ComputeEdgeSmoothingFromNormals(&mesh);
}

void GroupEdges(KZemMesh& mesh)
{
    Converter(mesh).ComputePolygonSmoothingFromEdgeSmoothing(&mesh);
}

// The groups are derived from the smoothing of the edges, so the edges must be done first. This
// prepares the meshes for SmoothEdgesFromGroups.
void GroupFromNormals(KZemMesh& mesh)
{
    SmoothEdgesFromNormals(mesh);
    GroupEdges(mesh);
}

void SmoothEdgesFromGroups(KZemMesh& mesh)
{
    Converter(mesh).ComputeEdgeSmoothingFromPolygonSmoothing(&mesh);
}

void Unweld(KZemMesh& mesh)
{
    Converter(mesh).EmulateNormalsByPolygonVertex(&mesh);
}

void ComputeNormals(KZemMesh& mesh)
{
    mesh.ComputeVertexNormals();
}

void Clone(KZemMesh& mesh)
{
    mesh.Clone(nullptr, KZemObject::eDeepClone);
}

// Layer elements, weighted mappings and surfaces. Copying meshes and layer elements is compared with copying
// the same number of bytes.

KWork CopyBytes(size_t size)
{
    // The source is created and filled before the work runs, so the work is one allocation, one
    // copy and one release. `size` must not be 0, as the first byte is read.
    return [bytes = std::vector<char>(size, 1)] {
        const std::vector<char> copy = bytes;
        Use(copy[0]);
    };
}

KWork CopyBytesOfGrid()
{
    const KZemMesh& mesh = MakeGrid(kQuads);
    // Adds up the arrays of the grid: a position and a normal for each point, a polygon record and
    // a material index for each quad, and an index for each corner and edge. 250,000 quads have
    // 1,000,000 corners and 501,000 different edges.
    return CopyBytes(2 * sizeof(KZemVector4) * mesh.GetControlPointsCount() +
                     (sizeof(KZemMesh::KPolygon) + sizeof(int)) * kQuads +
                     sizeof(int) * (mesh.GetPolygonVertexCount() + mesh.GetMeshEdgeCount()));
}

// One normal for each corner of the quads, a million in all.
constexpr int kNormals = 4 * kQuads;

KWork CopyNormals()
{
    auto* normals = new KZemLayerElementArrayTemplate<KZemVector4>;
    normals->Resize(kNormals);
    // The work holds a pointer, so copying the work itself doesn't copy the normals. `copy` starts
    // empty, so the assignment has to allocate, as the copy in CopyBytes does.
    return [normals] {
        KZemLayerElementArrayTemplate<KZemVector4> copy;
        copy = *normals;
        Use(copy.GetCount());
    };
}

// MakeMapping puts the surface on the source side and the mesh on the destination side; these
// names keep the calls below readable.
constexpr auto kSurface = KZemWeightedMapping::eSource;
constexpr auto kMesh = KZemWeightedMapping::eDestination;

/// Creates the mapping from a surface with 32 * 32 control points to a mesh with `points` points. Each point
/// of the mesh depends on 4 * 4 control points of the surface.
KZemWeightedMapping* MakeMapping(int points)
{
    constexpr int kSide = 32;
    // A window of 4 control points fits at 29 places along a side of 32, which gives 29 * 29 = 841
    // windows.
    constexpr int kSpans = kSide - 3;
    auto* mapping = new KZemWeightedMapping(kSide * kSide, points);
    for (int point = 0; point < points; ++point) {
        // Spreads the points evenly over the windows. Point 50,000 of 100,000 gets window 420,
        // whose corner is 14 * 32 + 14 = 462. The last window starts at 924 and ends at 1023, the
        // last control point. The product is 64 bits wide, as 32 bits would overflow beyond about
        // 2.5 million points.
        const int span = int(int64_t(point) * kSpans * kSpans / points);
        const int corner = span / kSpans * kSide + span % kSpans;
        // The weights 1 to 16 add up to 136, so they do need normalizing.
        for (int i = 0; i < 16; ++i) mapping->Add(corner + i / 4 * kSide + i % 4, point, 1 + i);
    }
    return mapping;
}

KWork Normalize(int points)
{
    return [mapping = MakeMapping(points)] { mapping->Normalize(kMesh, false); };
}

// The reference for Normalize. A relation is stored on both sides, so its weight has to be changed
// twice, and the second copy is found through `GetRelationIndex`. With 100,000 points, a control
// point of the surface has about 1,560 relations on average, among which this lookup has to find
// one.
KWork NormalizeBySearching(int points)
{
    return [mapping = MakeMapping(points)] {
        for (int point = 0; point < mapping->GetElementCount(kMesh); ++point) {
            // The sum is taken before the loop, because the loop changes the weights that it is
            // made of.
            const double sum = mapping->GetRelationSum(kMesh, point, false);
            for (int i = 0; i < mapping->GetRelationCount(kMesh, point); ++i) {
                auto& [index, weight] = mapping->GetRelation(kMesh, point, i);
                weight /= sum;
                mapping->GetRelation(kSurface, index, mapping->GetRelationIndex(kSurface, index, point))
                    .mWeight = weight;
            }
        }
    };
}

/// Samples a closed cubic surface with `rows` rows of 250 control points. There are 4 * 4 samples for each
/// control point.
KWork Sample(bool isNurbs, int rows)
{
    constexpr int kColumns = 250;
    // The evaluator gets bare pointers to these buffers and uses them when the work runs, so they
    // are allocated to outlive this function. A control point has four numbers, and 16 samples for
    // each make the outputs 16 times as large as the grid.
    auto* grid = new std::vector<double>(size_t(4 * kColumns * rows));
    auto* knots = new std::vector<double>(size_t(kColumns + rows));
    auto* points = new std::vector<double>(16 * grid->size());
    auto* normals = new std::vector<double>(*points);
    std::iota(grid->begin(), grid->end(), 0);
    // The knots are evenly spaced. One array serves both directions, with kColumns + rows values:
    // 500 for 250 rows.
    std::iota(knots->begin(), knots->end(), 0);
    KZEMSurfaceEvaluator* evaluator =
        isNurbs ? KZEMNURBSurfaceEvaluatorCreate(4, 4) : KZEMSurfaceEvaluatorCreate();
    evaluator->SetUClosed(1);
    evaluator->SetVClosed(1);
    evaluator->SetControlPoints(grid->data(), kColumns, unsigned(rows));
    evaluator->SetArray(KZEMNURBSurfaceEvaluator::eUKnots, knots->data());
    evaluator->SetArray(KZEMNURBSurfaceEvaluator::eVKnots, knots->data());
    evaluator->SetOutputPoints(points->data());
    evaluator->SetOutputNormals(normals->data());
    return [evaluator] { evaluator->Evaluate(); };
}

// The third argument of Edit and the fourth of Smoothing prepare the mesh: points are split before
// they are merged, and the smoothing cases build normals, edges and groups on top of each other.
// The fan has as many triangles as the grid it is compared with, because each of the kQuads / 2
// quads makes two.
const KCases kCases({
    Edit("mesh/build edges", BuildEdges),
    {"mesh/edges of a fan, to a grid", 2, [] { return Do(MakeFan(kQuads), BuildEdges); },
     [] { return Do(MakeGrid(kQuads / 2, true), BuildEdges); }},
    {"mesh/edges one by one of a fan, to a grid", 2, [] { return Do(MakeFan(kQuads), AddEdges); },
     [] { return Do(MakeGrid(kQuads / 2, true), AddEdges); }},
    {"mesh/clone, to copying its bytes", 3, [] { return Do(MakeGrid(kQuads), Clone); }, CopyBytesOfGrid},
    Edit("mesh/remove bad polygons", RemoveBad, SpoilEveryThird),
    Edit("mesh/split points", Split),
    Edit("mesh/merge points", Merge, Split),
    Edit("mesh/merge heaps", Merge, GatherAtTwoPositions),
    Edit("mesh/triangulate by pattern", CutByPattern),
    Edit("mesh/triangulate by ears", CutEars),
    Edit("mesh/triangulate in place", CutInPlace),
    Edit("mesh/split per material", SplitPerMaterial),
    Edit("mesh/map to another mesh", MapOntoTriangles, AddTriangles),
    Edit("mesh/map heaps", MapOntoTriangles, GatherAndAddTriangles),
    Smoothing("smoothing/from normals", false, SmoothEdgesFromNormals),
    Smoothing("smoothing/from normals, capped", true, SmoothEdgesFromNormals),
    Smoothing("smoothing/to groups", false, GroupEdges, SmoothEdgesFromNormals),
    Smoothing("smoothing/to groups, capped", true, GroupEdges, SmoothEdgesFromNormals),
    Smoothing("smoothing/to edges", false, SmoothEdgesFromGroups, GroupFromNormals),
    Smoothing("smoothing/to edges, capped", true, SmoothEdgesFromGroups, GroupFromNormals),
    Smoothing("smoothing/unweld", false, Unweld),
    Smoothing("smoothing/unweld, capped", true, Unweld),
    Smoothing("smoothing/normals", false, ComputeNormals),
    Smoothing("smoothing/normals, capped", true, ComputeNormals),
    {"layer element/copy, to its bytes", 2, CopyNormals,
     [] { return CopyBytes(kNormals * sizeof(KZemVector4)); }},
    {"weighted mapping/normalize, to searching", 1, [] { return Normalize(100'000); },
     [] { return NormalizeBySearching(100'000); }},
    Growth("weighted mapping/normalize", 100'000, Normalize),
    Growth("surface/sample a patch", 250, [](int rows) { return Sample(false, rows); }),
    Growth("surface/sample a NURBS", 250, [](int rows) { return Sample(true, rows); }),
});

}  // namespace
