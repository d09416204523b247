// Merges control points of a mesh that have almost the same position.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <numeric>
#include <vector>

#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_remap_p.h"
#include "zemfilesdk/geometry/loaded_geometry_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/mesh_edges_p.h"
#include "zemfilesdk/geometry/shape_normals_p.h"

namespace zemsdk_vq_infra {

namespace {

using KElement = KZemLayerElement;

constexpr double kMergeDistance = 0.0001;

/// Finds points whose distance from each other is less than `kMergeDistance`.
///
/// The points are stored in the cells of a grid. Each cell lists its newest point first, so a search can stop
/// at the first match. This is fast even if thousands of points have the same position.
class KPointGrid {
public:
    KPointGrid(const KZemVector4* points, int count) : mPoints(points), mOlder(count)
    {
        while ((size_t(1) << mBits) < 2 * size_t(count)) ++mBits;
        mNewest.assign(size_t(1) << mBits, -1);
    }

    /// Adds point `index` to the grid. Returns the most recently added other point within the merge distance,
    /// or -1 if there is none.
    int Add(int index)
    {
        const KZemVector4& point = mPoints[index];
        if (!std::isfinite(point.x) || !std::isfinite(point.y) || !std::isfinite(point.z)) return -1;

        // Points in adjacent cells can be within the merge distance too. For each axis, find the cell of the
        // point, and the adjacent cell if the merge distance reaches into it. `reached` has a bit for each
        // axis with such an adjacent cell.
        std::array<double, 3> own, other;
        int reached = 0;
        for (int axis = 0; axis < 3; ++axis) {
            own[axis] = GetCell(point[axis]);
            other[axis] = GetCell(point[axis] - kReach);
            if (other[axis] == own[axis]) other[axis] = GetCell(point[axis] + kReach);
            if (other[axis] != own[axis]) reached |= 1 << axis;
        }

        int found = -1;
        for (int step = 0; step <= reached; ++step) {
            if (step & ~reached) continue;
            std::array<double, 3> cell;
            for (int axis = 0; axis < 3; ++axis) cell[axis] = step & 1 << axis ? other[axis] : own[axis];
            for (int earlier = GetNewest(cell); earlier > found; earlier = mOlder[earlier]) {
                if (mPoints[earlier].Distance(point) < kMergeDistance) found = earlier;
            }
        }
        mOlder[index] = std::exchange(GetNewest(own), index);
        return found;
    }

private:
    static constexpr double kReach = 1.01 * kMergeDistance;
    static constexpr double kCellSize = 5 * kMergeDistance;
    /// Above this value, adjacent doubles are further apart than the merge distance. So points with such
    /// large coordinates are only merged if these coordinates are equal.
    static constexpr double kCoarse = 1e13;

    /// Returns the cell of a coordinate. Round coordinates, such as 0.5, are in the middle of a cell, so that
    /// searches rarely need the adjacent cells.
    static double GetCell(double x) { return std::abs(x) < kCoarse ? std::floor(x / kCellSize + 0.5) : x; }

    /// Returns the newest point in the list that a cell uses, or -1 if the list is empty. Cells with the same
    /// hash share a list, so the point can be in another cell.
    int& GetNewest(const std::array<double, 3>& cell)
    {
        uint64_t hash = 0;
        for (const double x : cell) {
            uint64_t bits;
            std::memcpy(&bits, &x, sizeof(bits));
            hash ^= bits;
            hash = (hash ^ hash >> 32) * 0x9E3779B97F4A7C15u;
            hash = (hash ^ hash >> 29) * 0xBF58476D1CE4E5B9u;
        }
        return mNewest[hash >> (64 - mBits)];
    }

    const KZemVector4* mPoints;
    int mBits = 1;
    std::vector<int> mNewest;
    std::vector<int> mOlder;
};

/// Returns for each control point the one that it is merged into. For control points that are kept, this is
/// the control point itself. Control points that no corner uses are always kept.
///
/// Returns an empty result if `list` isn't a valid merge list, or if a corner refers to a missing control
/// point.
std::vector<int> FindSurvivors(const KZemMesh& mesh, const KArrayTemplate<int>& list)
{
    const int count = mesh.GetControlPointsCount();
    if (list.GetCount() < count) return {};
    std::vector<bool> isUsed(count);
    for (int corner = 0, end = mesh.GetPolygonVertexCount(); corner < end; ++corner) {
        const int point = mesh.mPolygonVertices[corner];
        if (point < 0 || point >= count) return {};
        isUsed[point] = true;
    }

    std::vector<int> survivors(count);
    for (int point = 0; point < count; ++point) {
        const int target = list[point];
        if (target < 0 || target >= count) return {};
        survivors[point] = target < point ? survivors[target] : target;
        if (list[survivors[point]] != survivors[point]) return {};
    }
    for (int point = 0; point < count; ++point) {
        if (!isUsed[point]) survivors[point] = point;
    }
    return survivors;
}

/// Whether control points that will be merged have different values in this element, as at a UV seam. If the
/// values stayed mapped by control point, merging would lose some of them.
bool HasSeam(const KZemElementView& view, const std::vector<int>& survivors)
{
    KZemLayerElementArray& array = *view.GetComponentArrays().front();
    const int count = std::min(array.GetCount(), int(survivors.size()));
    void* locked = array.GetLocked(KZemLayerElementArray::eReadLock);
    if (!locked) return false;
    const char* items = static_cast<const char*>(locked);
    const size_t size = array.GetStride();
    bool differs = false;
    for (int point = 0; point < count && !differs; ++point) {
        differs = survivors[point] >= count ||
                  std::memcmp(items + point * size, items + survivors[point] * size, size) != 0;
    }
    array.Release(&locked);
    return differs;
}

/// Changes the mapping of layer elements from control points to corners, so that the corners at a merged
/// control point can keep different values. Always does this for the normals and the diffuse UVs of layer 0.
/// All tangents, binormals and colors, and the normals and UVs of other layers and channels, are only changed
/// if merging would lose values.
///
/// If the normals of layer 0 are mapped to corners afterwards, the normals of the mesh's shapes are too.
void MoveValuesToCorners(KZemMesh& mesh, const std::vector<int>& survivors)
{
    const int* points = mesh.GetPolygonVertices();
    const KZemRemapTable table(std::vector<int>(points, points + mesh.GetPolygonVertexCount()));
    const KZemLayer* first = mesh.GetLayer(0);
    for (const KZemElementView& view : KZemViewElements(mesh)) {
        const bool fitsCorners = view.mType == KElement::eNormal || view.mType == KElement::eBinormal ||
                                 view.mType == KElement::eTangent || view.mType == KElement::eVertexColor ||
                                 view.mType == KElement::eUV;
        if (!fitsCorners || view.mElement->GetMappingMode() != KElement::eByControlPoint) continue;
        if (view.mElement == first->GetNormals() || view.mElement == first->GetUVs() ||
            HasSeam(view, survivors)) {
            KZemRemapElement(view, table);
            view.mElement->SetMappingMode(KElement::eByPolygonVertex);
        }
    }

    const KZemLayerElementNormal* normals = first ? first->GetNormals() : nullptr;
    if (!normals || normals->GetMappingMode() != KElement::eByPolygonVertex) return;
    for (int i = 0; i < mesh.GetShapeCount(); ++i) {
        const KZemLayer* layer = mesh.GetShape(i)->GetLayer(0);
        for (const KZemElementView& view : KZemViewElements(*mesh.GetShape(i))) {
            if (view.mElement != layer->GetNormals() ||
                view.mElement->GetMappingMode() != KElement::eByControlPoint)
                continue;
            KZemRemapElement(view, table);
            view.mElement->SetMappingMode(KElement::eByPolygonVertex);
        }
    }
}

/// Returns the number of edges to keep after merging. Edges at the end of the list are dropped if they join
/// the same control points as earlier edges.
int CountLeadingEdges(const KZemMesh& mesh)
{
    const std::vector<int> edges = KZemListEdgesOfCorners(mesh);
    return edges.empty() ? 0 : *std::max_element(edges.begin(), edges.end()) + 1;
}

}  // namespace

bool KZemMesh::BuildMergeList(KArrayTemplate<int>& list, ESplitObject object, bool)
{
    if (object != eSplitByNormal) return false;
    const int count = GetControlPointsCount();
    list.SetCount(count);
    KPointGrid grid(GetControlPoints(), count);
    bool merges = false;
    for (int point = 0; point < count; ++point) {
        const int near = grid.Add(point);
        list[point] = near < 0 ? point : list[near];
        merges |= near >= 0;
    }
    return merges;
}

void KZemMesh::MergePointsForPolygonVerteNormals(KArrayTemplate<int>& list)
{
    const std::vector<int> survivors = FindSurvivors(*this, list);
    KZemLayerRemap remap;
    KZemRemapTable& points = remap.mControlPoints.emplace();
    std::vector<int> newIndices(survivors.size());
    for (int point = 0; point < int(survivors.size()); ++point) {
        if (survivors[point] != point) continue;
        newIndices[point] = int(points.mOld.size());
        points.mOld.push_back(point);
    }
    if (points.mOld.size() == survivors.size() || !KZemEnsureGeometryLoaded(*this)) return;

    EndAddMeshEdgeIndex();
    EndGetMeshEdgeVertices();
    KZemFillUpNormals(*this, {KElement::eByControlPoint});
    MoveValuesToCorners(*this, survivors);
    for (int corner = 0, count = GetPolygonVertexCount(); corner < count; ++corner)
        mPolygonVertices[corner] = newIndices[survivors[mPolygonVertices[corner]]];

    if (GetMeshEdgeCount() > 0) {
        std::vector<int> kept(CountLeadingEdges(*this));
        std::iota(kept.begin(), kept.end(), 0);
        remap.mEdges.emplace(std::move(kept), GetMeshEdgeCount());
        SetMeshEdgeCount(int(remap.mEdges->mOld.size()));
    }
    KZemRemapSkins(*this, points);
    KZemRemapLayers(*this, remap);
    KZemRemapControlPoints(*this, points);
}

}  // namespace zemsdk_vq_infra
