// Removing polygons from a mesh, and finding those that use a control point twice.

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

#include "zemfilesdk/geometry/copy_items_p.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/layer_remap_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/mesh_corners_p.h"
#include "zemfilesdk/geometry/mesh_edges_p.h"
#include "zemfilesdk/geometry/whole_content_p.h"

namespace zemsdk_vq_infra {

namespace {

/// `doomed` is ascending.
void RemovePolygons(KZemMesh& mesh, const std::vector<int>& doomed)
{
    mesh.EndAddMeshEdgeIndex();
    mesh.EndGetMeshEdgeVertices();
    // Direct materials mirror the node's list, which must not change with the polygons.
    for (int i = 0; i < mesh.GetLayerCount(); ++i) mesh.ConvertDirectToIndexToDirect(i);

    const int polygonCount = mesh.GetPolygonCount(), cornerCount = mesh.GetPolygonVertexCount();
    KZemLayerRemap remap;
    std::vector<int>& polygons = remap.mPolygons.emplace(std::vector<int>(), polygonCount).mOld;
    std::vector<int>& corners = remap.mCorners.emplace(std::vector<int>(), cornerCount).mOld;
    polygons.reserve(polygonCount - doomed.size());
    corners.reserve(cornerCount);
    auto next = doomed.begin();
    for (int i = 0; i < polygonCount; ++i) {
        if (next != doomed.end() && *next == i) {
            ++next;
            continue;
        }
        polygons.push_back(i);
        for (int k = 0; k < mesh.mPolygons[i].mSize; ++k) corners.push_back(mesh.mPolygons[i].mStart + k);
    }
    const int keptCount = int(corners.size());

    KZemMovedEdges edges;
    if (mesh.GetMeshEdgeCount() > 0) {
        std::vector<int> places(cornerCount, -1);
        for (int i = 0; i < keptCount; ++i) places[corners[i]] = i;
        edges = KZemMoveEdges(mesh, places, keptCount);
        remap.mEdges.emplace(std::move(edges.mOld), mesh.GetMeshEdgeCount());
    }
    KZemRemapLayers(mesh, remap);

    CopyItems(mesh.mEdges, edges.mCorners);
    for (int& corner : corners) corner = mesh.mPolygonVertices[corner];
    CopyItems(mesh.mPolygonVertices, corners);
    for (int i = 0, start = 0; i < int(polygons.size()); ++i) {
        mesh.mPolygons[i] = mesh.mPolygons[polygons[i]];
        mesh.mPolygons[i].mStart = start;
        start += std::max(mesh.mPolygons[i].mSize, 0);
    }
    mesh.mPolygons.SetCount(int(polygons.size()));
}

bool AreCornersInOrder(const KZemMesh& mesh)
{
    const KZemMesh::KPolygon* polygons = mesh.mPolygons.GetArray();
    for (int i = 0, start = 0, count = mesh.GetPolygonCount(); i < count; ++i) {
        if (polygons[i].mSize > 0 && std::exchange(start, start + polygons[i].mSize) != polygons[i].mStart)
            return false;
    }
    return true;
}

template <class T>
void RemoveEntries(const KZemMesh& mesh, KZemLayerElementTemplate<T>* element, int polygon, int offset)
{
    if (!element) return;
    const bool isByPolygon = element->GetMappingMode() == KZemLayerElement::eByPolygon;
    if (!isByPolygon && element->GetMappingMode() != KZemLayerElement::eByPolygonVertex) return;

    const KZemElementView view = {
        element, KZemLayerElement::eUndefined, &element->GetIndexArray(), {&element->GetDirectArray()}};
    const int length = view.GetComponentArrays().front()->GetCount();
    const int first = isByPolygon ? polygon : offset;
    const int count = isByPolygon ? 1 : mesh.GetPolygonSize(polygon);
    if (first < 0 || first >= length || count <= 0) return;
    std::vector<int> before(first);
    std::iota(before.begin(), before.end(), 0);
    KZemRemapElement(view, {std::move(before), first + std::min(count, length - first)});
}

}  // namespace

void KZemArrangeCorners(KZemMesh& mesh)
{
    if (!AreCornersInOrder(mesh)) RemovePolygons(mesh, {});
}

int KZemMesh::RemovePolygon(int polygon)
{
    if (polygon < 0 || polygon >= GetPolygonCount() || !KZemEnsureWholeContent(*this)) return -1;
    RemovePolygons(*this, {polygon});
    return polygon;
}

void KZemMesh::RemoveTextureIndex(KZemLayerElementTexture* element, int polygon, int offset)
{
    RemoveEntries(*this, element, polygon, offset);
}

void KZemMesh::RemoveUVIndex(KZemLayerElementUV* element, int polygon, int offset)
{
    RemoveEntries(*this, element, polygon, offset);
}

bool KZemMesh::IsBadPoly(int polygon) const
{
    const int size = GetPolygonSize(polygon);
    if (size < 2) return false;
    const int* corners = GetPolygonVertices() + mPolygons[polygon].mStart;
    const auto isSamePoint = [count = GetControlPointsCount()](int a, int b) {
        return a == b && a >= 0 && a < count;
    };

    constexpr int kFewCorners = 32;
    if (size > kFewCorners) {
        std::vector<int> sorted(corners, corners + size);
        std::sort(sorted.begin(), sorted.end());
        return std::adjacent_find(sorted.begin(), sorted.end(), isSamePoint) != sorted.end();
    }
    for (int i = 1; i < size; ++i) {
        for (int k = 0; k < i; ++k) {
            if (isSamePoint(corners[i], corners[k])) return true;
        }
    }
    return false;
}

bool KZemMesh::CheckSamePointTwice() const
{
    for (int i = 0; i < GetPolygonCount(); ++i) {
        if (IsBadPoly(i)) return true;
    }
    return false;
}

int KZemMesh::RemoveBadPolygons()
{
    std::vector<int> bad;
    for (int i = 0; i < GetPolygonCount(); ++i) {
        if (IsBadPoly(i)) bad.push_back(i);
    }
    if (bad.empty() || !KZemEnsureWholeContent(*this)) return 0;
    RemovePolygons(*this, bad);
    return int(bad.size());
}

}  // namespace zemsdk_vq_infra
