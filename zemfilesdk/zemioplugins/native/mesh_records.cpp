#include <algorithm>
#include <vector>

#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/mesh_corners_p.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/zemioplugins/native/layer_records_p.h"
#include "zemfilesdk/zemioplugins/native/mesh_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr const char* kSmoothness = "Smoothness";
constexpr const char* kPreviewDivisionLevels = "PreviewDivisionLevels";
constexpr const char* kVertices = "Vertices";
constexpr const char* kPolygonVertexIndex = "PolygonVertexIndex";
constexpr const char* kEdges = "Edges";

constexpr int kMinWrittenSmoothness = 2;

bool IsSmoothed(const KZemMesh* mesh)
{
    return mesh && mesh->GetMeshSmoothness() >= kMinWrittenSmoothness;
}

/// Returns the control point index of each corner. For the last corner of a polygon, returns the bitwise
/// complement of the index, which marks the end of the polygon.
std::vector<int> EncodePolygons(const KZemMesh& mesh)
{
    const int* corners = mesh.GetPolygonVertices();
    std::vector<int> entries(mesh.GetPolygonVertexCount());
    // Replace invalid negative indices with 0. Readers would mistake them for the end of a polygon, and would
    // assign the data of all later polygons, such as materials, to the wrong polygons.
    std::transform(corners, corners + entries.size(), entries.begin(),
                   [](int point) { return std::max(point, 0); });
    for (int i = 0, count = mesh.GetPolygonCount(); i < count; ++i) {
        const KZemMesh::KPolygon& polygon = mesh.mPolygons[i];
        if (polygon.mSize < 1) continue;
        int& last = entries[polygon.mStart + polygon.mSize - 1];
        last = ~last;
    }
    return entries;
}

}  // namespace

void WriteControlPoints(KZem& file, const char* name, int count, const KZemVector4* points,
                        const KZemXMatrix& pivot, bool withWeight, RecordWriteForm& form)
{
    if (count < 1) return;
    std::vector<KZemVector4> moved;
    if (pivot != KZemXMatrix()) {
        moved.reserve(count);
        for (int i = 0; i < count; ++i) moved.emplace_back(pivot.MultT(points[i])).w = points[i].w;
        points = moved.data();
    }
    WriteNumberRecord(file, form, name, &points[0][0], count, withWeight ? 4 : 3, sizeof(KZemVector4));
}

void WriteMeshSmoothness(KZem& file, const KZemMesh& mesh, RecordWriteForm& form)
{
    // A clone needs its own smoothness records even if only its original is smoothed. Otherwise, readers
    // would give the clone the smoothness of the original.
    if (!IsSmoothed(&mesh) && !IsSmoothed(KZemCheckedCast<KZemMesh>(form.GetWrittenReference(mesh)))) return;
    file.FieldWriteI(kSmoothness, mesh.GetMeshSmoothness());
    file.FieldWriteI(kPreviewDivisionLevels, mesh.GetMeshPreviewDivisionLevels());
}

void WriteMeshVertices(KZem& file, const KZemMesh& mesh, RecordWriteForm& form)
{
    KZemXMatrix pivot;
    WriteControlPoints(file, kVertices, mesh.GetControlPointsCount(), mesh.GetControlPoints(),
                       mesh.GetPivot(pivot), false, form);
}

void WriteMeshPolygonVertexIndex(KZem& file, const KZemMesh& mesh, RecordWriteForm& form)
{
    const std::vector<int> entries = EncodePolygons(mesh);
    WriteNumberRecord(file, form, kPolygonVertexIndex, entries.data(), int(entries.size()));
}

void WriteMeshEdges(KZem& file, const KZemMesh& mesh, RecordWriteForm& form)
{
    WriteNumberRecord(file, form, kEdges, mesh.mEdges.GetArray(), mesh.GetMeshEdgeCount());
}

void WriteMesh(KZem& file, KZemMesh& mesh, RecordWriteForm& form)
{
    if (mesh.GetControlPointsCount() == 0) return;
    const KZemWrittenCorners corners(mesh);
    WriteMeshSmoothness(file, mesh, form);
    WriteMeshVertices(file, mesh, form);
    WriteMeshPolygonVertexIndex(file, mesh, form);
    WriteMeshEdges(file, mesh, form);
    WriteLayers(file, mesh, form);
}

void ReadMeshSmoothness(KZem& file, KZemMesh& mesh)
{
    mesh.SetMeshSmoothness(KZemMesh::MeshSmoothness(file.FieldReadI(kSmoothness, mesh.GetMeshSmoothness())));
    mesh.SetMeshPreviewDivisionLevels(
        file.FieldReadI(kPreviewDivisionLevels, mesh.GetMeshPreviewDivisionLevels()));
}

void ReadMeshVertices(KZem& file, KZemMesh& mesh)
{
    const KReadRecord record(file, kVertices);
    if (!record) return;
    const KNumberGroups<double> numbers(file, 3);
    mesh.SetControlPointCount(numbers.GetCount());
    if (numbers.GetCount() > 0)
        numbers.CopyTo(&mesh.GetControlPoints()[0][0], int(sizeof(KZemVector4) / sizeof(double)));
    // The control points in the file are already transformed by the pivot. Remove a pivot that a clone has
    // copied from its original, because it would transform them again.
    if (KZemXMatrix pivot; mesh.GetPivot(pivot) != KZemXMatrix()) mesh.SetPivot(KZemXMatrix());
}

void ReadMeshPolygonVertexIndex(KZem& file, KZemMesh& mesh)
{
    const KReadRecord record(file, kPolygonVertexIndex);
    if (!record) return;
    const KNumberGroups<int> entries(file, 1);
    const int count = entries.GetCount();
    if (count < 1) return;

    const std::vector<int> previous = EncodePolygons(mesh);
    // Remove the polygons first. If memory runs out below, they would otherwise refer to missing corners.
    mesh.mPolygons.Clear();
    mesh.mPolygonVertices.Resize(count);
    int* corners = mesh.mPolygonVertices.GetArray();
    entries.CopyTo(corners, 1);
    // The existing edges and layers belong to the previous polygons, so remove them if the new polygons are
    // different.
    if (!previous.empty() && !std::equal(previous.begin(), previous.end(), corners, corners + count)) {
        mesh.SetMeshEdgeCount(0);
        mesh.ClearLayers();
    }

    // The last corner always ends a polygon, even if it isn't marked as the end of one.
    const auto isEnd = [](int entry) { return entry < 0; };
    mesh.mPolygons.Resize(int(std::count_if(corners, corners + count - 1, isEnd)) + 1);
    KZemMesh::KPolygon* polygon = mesh.mPolygons.GetArray();
    for (int i = 0, start = 0; i < count; ++i) {
        const int entry = corners[i];
        corners[i] = isEnd(entry) ? ~entry : entry;
        if (isEnd(entry) || i == count - 1) {
            *polygon++ = {start, i + 1 - start, -1};
            start = i + 1;
        }
    }
    // Hosts expect that a mesh with polygons has a layer 0.
    mesh.GetOrCreateLayer(0);
}

void ReadMeshEdges(KZem& file, KZemMesh& mesh)
{
    const KReadRecord record(file, kEdges);
    if (!record) return;
    const KNumberGroups<int> entries(file, 1);
    if (entries.GetCount() < 1) return;
    mesh.SetMeshEdgeCount(entries.GetCount());
    entries.CopyTo(mesh.mEdges.GetArray(), 1);
}

void RepairIndices(KZemMesh& mesh)
{
    // Hosts use these indices to access arrays without checking them, so correct invalid ones here.
    const int cornerCount = mesh.mPolygonVertices.GetCount();
    int* corners = mesh.mPolygonVertices.GetArray();
    const int pointCount = mesh.GetControlPointsCount();
    int neededCount = pointCount;
    for (int i = 0; i < cornerCount; ++i) {
        if (corners[i] < 0 || corners[i] >= std::max(pointCount, cornerCount)) corners[i] = 0;
        neededCount = std::max(neededCount, corners[i] + 1);
    }
    if (neededCount > pointCount) mesh.SetControlPointCount(neededCount);

    if (cornerCount == 0) mesh.SetMeshEdgeCount(0);
    int* edges = mesh.mEdges.GetArray();
    std::replace_if(
        edges, edges + mesh.mEdges.GetCount(),
        [&](int corner) { return corner < 0 || corner >= cornerCount; }, 0);
}

void ReadMesh(KZem& file, KZemMesh& mesh, RecordReadForm& form)
{
    ReadMeshSmoothness(file, mesh);
    ReadMeshVertices(file, mesh);
    ReadMeshPolygonVertexIndex(file, mesh);
    ReadMeshEdges(file, mesh);
    RepairIndices(mesh);
    ReadLayers(file, mesh, form);
}

}  // namespace zemsdk_vq_infra::native
