// Calculates the normals of a mesh, and finds out which of its edges and polygons are adjacent.

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <new>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "zemfilesdk/geometry/control_points_p.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_remap_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/mesh_edges_p.h"
#include "zemfilesdk/geometry/surface_directions_p.h"

namespace zemsdk_vq_infra {

namespace {

using KElement = KZemLayerElement;

const KZemLayerElementNormal* FindNormals(const KZemMesh& mesh)
{
    const KZemLayer* layer = mesh.GetLayer(0);
    return layer ? layer->GetNormals() : nullptr;
}

/// Calls `action(polygon, previous, corner, next)` for each corner of each polygon. `previous` and `next` are
/// the adjacent corners in the polygon.
template <class Action>
void ForEachCorner(const KZemMesh& mesh, Action action)
{
    for (int i = 0, count = mesh.GetPolygonCount(); i < count; ++i) {
        const int first = mesh.mPolygons[i].mStart;
        const int last = first + mesh.mPolygons[i].mSize - 1;
        for (int corner = first; corner <= last; ++corner)
            action(i, corner > first ? corner - 1 : last, corner, corner < last ? corner + 1 : first);
    }
}

/// Returns the normal of a corner. `cross` is the cross product of the two sides at the corner, and
/// `longestCross` is the product of the lengths of these sides.
///
/// At a concave corner, `cross` points to the wrong side of the polygon, so the function inverts it. At a
/// straight corner, `cross` is almost 0. The function then returns the normal of the polygon, with the
/// polygon's area as its length.
KZemVector4 OrientCorner(const KZemVector4& cross, double longestCross, const KZemVector4& polygonNormal)
{
    constexpr double kStraight = 1e-4;

    const double length = polygonNormal.Length();
    if (length == 0) return cross;
    const double agreement = cross.DotProduct(polygonNormal) / length;
    if (std::abs(agreement) <= kStraight * longestCross) return polygonNormal * 0.5;
    return agreement < 0 ? -cross : cross;
}

/// Returns a normal with length 1 for each control point, or (0, 0, 0) if the point has none, for example
/// because no polygon uses it. The normal is the average of the normals at the corners. A corner has more
/// weight if it forms a larger triangle with the adjacent corners.
///
/// Returns nothing if a corner refers to a missing control point.
std::optional<std::vector<KZemVector4>> AverageCornerNormals(const KZemMesh& mesh, bool clockwise)
{
    if (!KZemHasAllPoints(mesh.mPolygonVertices, mesh.GetControlPointsCount())) return std::nullopt;
    const KZemVector4* positions = mesh.GetControlPoints();
    const int* points = mesh.GetPolygonVertices();

    // The w of each normal counts the corners at the control point.
    std::vector<KZemVector4> normals(mesh.GetControlPointsCount(), KZemVector4(0, 0, 0, 0));
    KZemVector4 polygonNormal;
    int lastPolygon = -1;
    ForEachCorner(mesh, [&](int polygon, int previous, int corner, int next) {
        const KZemVector4 back = positions[points[previous]] - positions[points[corner]];
        const KZemVector4 ahead = positions[points[next]] - positions[points[corner]];
        KZemVector4 normal = ahead.CrossProduct(back);
        if (const KZemMesh::KPolygon& run = mesh.mPolygons[polygon]; run.mSize > 3) {
            if (std::exchange(lastPolygon, polygon) != polygon)
                polygonNormal = KZemComputePolygonNormal(positions, points + run.mStart, run.mSize);
            normal = OrientCorner(normal, ahead.Length() * back.Length(), polygonNormal);
        }
        if (clockwise) normal = -normal;
        KZemVector4& sum = normals[points[corner]];
        sum.Set(sum.x + normal.x, sum.y + normal.y, sum.z + normal.z, sum.w + 1);
    });
    for (KZemVector4& normal : normals) {
        const double count = std::max(normal.w, 1.0);
        normal.Set(normal.x / count, normal.y / count, normal.z / count, 1);
        normal.Normalize();
    }
    return normals;
}

/// Lists the polygons at each edge. Each edge has two lists, one for each direction. The directions are
/// numbered as in `KZemListCornerDirections`.
///
/// The list for the direction from A to B contains a polygon once for each of its corners at A that has an
/// adjacent corner at B. So the two lists of an edge only differ if a polygon uses a control point twice.
struct KPolygonsByEdgeDirection {
    KPolygonsByEdgeDirection(const KZemMesh& mesh, const std::vector<int64_t>& directions)
        : mOffsets(2 * size_t(mesh.GetMeshEdgeCount()) + 2)
    {
        const int* points = mesh.GetPolygonVertices();
        const auto forEachDirection = [&](auto action) {
            ForEachCorner(mesh, [&](int polygon, int previous, int corner, int) {
                const int64_t ahead = directions[corner];
                const int64_t back = directions[previous] ^ (points[previous] != points[corner]);
                if (ahead >= 0) action(ahead, polygon);
                if (back >= 0 && back != ahead) action(back, polygon);
            });
        };
        // First, `mOffsets[direction + 2]` is the number of polygons in the list for `direction`. The
        // summation turns `mOffsets[direction + 1]` into the start of this list. Filling the list increments
        // this offset up to the end of the list, which is the start of the next one. So finally, each list
        // starts at `mOffsets[direction]`.
        forEachDirection([&](int64_t direction, int) { ++mOffsets[direction + 2]; });
        std::partial_sum(mOffsets.begin(), mOffsets.end(), mOffsets.begin());
        mPolygons.resize(mOffsets.back());
        forEachDirection(
            [&](int64_t direction, int polygon) { mPolygons[mOffsets[direction + 1]++] = polygon; });
    }

    /// 32 bits are enough: there are fewer than 2^31 corners, and each adds its polygon to at most two lists.
    std::vector<uint32_t> mOffsets;
    std::vector<int> mPolygons;
};

void SetToZeros(KArrayTemplate<int>& array, int64_t count)
{
    if (count > INT_MAX) throw std::bad_alloc();
    array.Clear();
    array.SetCount(int(count));
}

}  // namespace

void KZemMesh::GetPolygonVertexNormal(int polygon, int corner, KZemVector4& normal) const
{
    const KZemLayerElementNormal* element = FindNormals(*this);
    if (!element || polygon < 0 || polygon >= GetPolygonCount()) return;

    int index = -1;
    if (element->GetMappingMode() == KElement::eByPolygon) {
        index = polygon;
    } else if (corner >= 0 && corner < GetPolygonSize(polygon)) {
        if (element->GetMappingMode() == KElement::eByPolygonVertex) {
            index = GetPolygonIndex(polygon) + corner;
        } else if (element->GetMappingMode() == KElement::eByControlPoint) {
            index = GetPolygonVertex(polygon, corner);
            if (index >= GetControlPointsCount()) return;
        }
    }
    if (index >= 0 && element->GetReferenceMode() != KElement::eDirect) {
        const KZemLayerElementArrayTemplate<int>& indices = element->GetIndexArray();
        index = index < indices.GetCount() ? indices.GetAt(index) : -1;
    }
    const KZemLayerElementArrayTemplate<KZemVector4>& values = element->GetDirectArray();
    if (index >= 0 && index < values.GetCount()) normal = values.GetAt(index);
}

void KZemMesh::ComputeVertexNormals(bool clockwise)
{
    const auto normals = AverageCornerNormals(*this, clockwise);
    if (!normals) return;
    InitNormals(0);
    KZemLayerElementArrayTemplate<KZemVector4>* array = nullptr;
    if (GetNormals(&array)) KZemAssignItems(*array, normals->data(), int(normals->size()));
}

bool KZemMesh::CheckIfVertexNormalsCCW() const
{
    const KZemLayerElementNormal* element = FindNormals(*this);
    if (!element || element->GetDirectArray().GetCount() <= 0) return false;
    const int pointCount = GetControlPointsCount();
    if (element->GetReferenceMode() != KElement::eDirect && element->GetIndexArray().GetCount() != pointCount)
        return false;
    const auto computed = AverageCornerNormals(*this, false);
    if (!computed) return false;

    constexpr double kTolerance = 0.01;
    const KZemVector4 none(0, 0, 0);
    const KZemVector4 missing(NAN, NAN, NAN);
    const KZemValueReader<KZemVector4> stored(*element);
    for (int i = 0; i < pointCount; ++i) {
        const KZemVector4& normal = (*computed)[i];
        if (normal != none && stored.Get(i, missing).Distance(normal) < kTolerance) return true;
    }
    return false;
}

void KZemMesh::ComputeComponentMaps(KZemComponentMap& edgeToPolygon, KZemComponentMap& polygonToEdge)
{
    EndAddMeshEdgeIndex();
    const int polygonCount = GetPolygonCount(), edgeCount = GetMeshEdgeCount();
    const int cornerCount = GetPolygonVertexCount(), pointCount = GetControlPointsCount();
    const std::vector<int64_t> directions = KZemListCornerDirections(*this);
    const KPolygonsByEdgeDirection byDirection(*this, directions);
    const auto findRun = [&](int edge) -> std::pair<uint32_t, uint32_t> {
        const int corner = mEdges[edge];
        if (corner < 0 || corner >= cornerCount) return {};
        if (mPolygonVertices[corner] < 0 || mPolygonVertices[corner] >= pointCount) return {};
        return {byDirection.mOffsets[directions[corner]], byDirection.mOffsets[directions[corner] + 1]};
    };

    SetToZeros(polygonToEdge.mValues, cornerCount);
    SetToZeros(polygonToEdge.mOffsets, int64_t(polygonCount) + 1);
    int* slots = polygonToEdge.mOffsets.GetArray();
    for (int i = 0; i < polygonCount; ++i) slots[i + 1] = slots[i] + std::max(mPolygons[i].mSize, 0);
    std::vector<int> freeSlots(slots, slots + polygonCount);

    int64_t needed = 0, room = 3 * int64_t(edgeCount);
    for (int edge = 0; edge < edgeCount; ++edge) {
        const auto [first, end] = findRun(edge);
        needed += end - first;
    }
    while (room < needed) room *= 2;
    SetToZeros(edgeToPolygon.mValues, room);
    SetToZeros(edgeToPolygon.mOffsets, int64_t(edgeCount) + 1);

    for (int edge = 0, written = 0; edge < edgeCount; ++edge) {
        for (auto [i, end] = findRun(edge); i < end; ++i) {
            const int polygon = byDirection.mPolygons[i];
            edgeToPolygon.mValues[written++] = polygon;
            if (freeSlots[polygon] < slots[polygon + 1]) polygonToEdge.mValues[freeSlots[polygon]++] = edge;
        }
        edgeToPolygon.mOffsets[edge + 1] = written;
    }
}

}  // namespace zemsdk_vq_infra
