// Removes polygons from meshes, reverses the winding of meshes, and finds polygons that use a control point
// twice.

#include <algorithm>
#include <cstring>
#include <memory>
#include <numeric>
#include <utility>
#include <vector>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/layer_remap_p.h"
#include "zemfilesdk/geometry/loaded_geometry_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/mesh_corners_p.h"
#include "zemfilesdk/geometry/mesh_edges_p.h"
#include "zemfilesdk/geometry/surface_directions_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Replaces the items of an array. Keeps the memory of the array unless it has to grow, since hosts can have
/// pointers to the items.
template <class T>
void AssignItems(KArrayTemplate<T>& array, const std::vector<T>& items)
{
    array.SetCount(int(items.size()));
    std::copy(items.begin(), items.end(), array.GetArray());
}

enum class EWinding { eAsBefore, eReversed };

/// Whether the values of the element have to be moved when the corners of a polygon are reordered.
bool DependsOnCornerOrder(const KZemLayerElement& element)
{
    // Values mapped by edge count as well, because `Rearrange` can give edges new indices through
    // `KZemMoveEdges`.
    const KZemLayerElement::EMappingMode mapping = element.GetMappingMode();
    return mapping == KZemLayerElement::eByPolygonVertex || mapping == KZemLayerElement::eByEdge;
}

/// Removes polygons, sorts the remaining corners by polygon, and reverses the winding if `winding` is
/// `eReversed`. `doomed` contains the indices of the polygons to remove, in ascending order.
void Rearrange(KZemMesh& mesh, const std::vector<int>& doomed, EWinding winding = EWinding::eAsBefore)
{
    // Both sets of tables describe the current corners and edges, so they would be stale once the
    // corners move.
    mesh.EndAddMeshEdgeIndex();
    mesh.EndGetMeshEdgeVertices();
    // Removing or moving materials in the direct array would also change the materials of the node. So
    // convert elements without indices to indexed ones, and change only the indices.
    for (int i = 0; i < mesh.GetLayerCount(); ++i) {
        const KZemLayerElementMaterial* materials = mesh.GetLayer(i)->GetMaterials();
        // Materials mapped by polygon stay correct if corners are only reordered, so they are
        // converted only if polygons are removed.
        if (materials && (!doomed.empty() || DependsOnCornerOrder(*materials)))
            mesh.ConvertDirectToIndexToDirect(i);
    }

    const int polygonCount = mesh.GetPolygonCount(), cornerCount = mesh.GetPolygonVertexCount();
    KZemLayerRemap remap;
    std::vector<int> polygons;
    // `corners` refers to the vector inside `remap`, so filling it in the loop below also fills
    // the table that `KZemRemapLayers` reads.
    std::vector<int>& corners = remap.mCorners.emplace(std::vector<int>(), cornerCount).mOld;
    polygons.reserve(polygonCount - doomed.size());
    corners.reserve(cornerCount);
    // Stays empty if the mesh has no edges. Otherwise, corners that the loop doesn't reach keep
    // -1, which tells `KZemMoveEdges` that their sides are removed.
    std::vector<int> newStarts(mesh.GetMeshEdgeCount() > 0 ? cornerCount : 0, -1);
    auto next = doomed.begin();
    for (int i = 0; i < polygonCount; ++i) {
        // `next` only advances on a match, so `doomed` must be sorted and free of duplicates.
        // Otherwise the polygons listed after the offending entry would be kept.
        if (next != doomed.end() && *next == i) {
            ++next;
            continue;
        }
        polygons.push_back(i);
        const auto [start, size, group] = mesh.mPolygons[i];
        for (int k = 0; k < size; ++k) {
            // The first corner stays the first, so that triangulation still divides a quad along the same
            // diagonal.
            const int corner = winding == EWinding::eAsBefore ? k : (size - k) % size;
            // A side runs from its corner to the next one, so sides are reordered differently from
            // corners. For a reversed quad, the corners become 0, 3, 2, 1. The new first side
            // joins corners 0 and 3, which is old side 3, and the sides become 3, 2, 1, 0.
            const int side = winding == EWinding::eAsBefore ? k : size - 1 - k;
            if (!newStarts.empty()) newStarts[start + side] = int(corners.size());
            corners.push_back(start + corner);
        }
    }
    const int keptCount = int(corners.size());

    KZemMovedEdges edges;
    if (mesh.GetMeshEdgeCount() > 0) {
        // This needs the old control points of the corners, so it has to run before
        // `mPolygonVertices` is overwritten below.
        edges = KZemMoveEdges(mesh, newStarts, keptCount);
        remap.mEdges.emplace(std::move(edges.mOld), mesh.GetMeshEdgeCount());
    }
    if (!doomed.empty()) remap.mPolygons.emplace(polygons, polygonCount);
    KZemRemapLayers(mesh, remap);

    AssignItems(mesh.mEdges, edges.mCorners);
    // Turns the old corner indices into control points, in place. This destroys the corner table
    // in `remap`, so it must come after `KZemRemapLayers`.
    for (int& corner : corners) corner = mesh.mPolygonVertices[corner];
    AssignItems(mesh.mPolygonVertices, corners);
    for (int i = 0, start = 0; i < int(polygons.size()); ++i) {
        // Copying in place works because `polygons` is ascending: `polygons[i]` is at least i, so
        // no entry is overwritten before it is read. Negative sizes count as 0, which matches the
        // loop above, where such polygons add no corners.
        mesh.mPolygons[i] = mesh.mPolygons[polygons[i]];
        mesh.mPolygons[i].mStart = start;
        start += std::max(mesh.mPolygons[i].mSize, 0);
    }
    mesh.mPolygons.SetCount(int(polygons.size()));
}

// Whether each polygon starts where the previous one ends, beginning at corner 0. Polygons of
// sizes 3, 4 and 3 must start at 0, 3 and 7. Polygons without corners are skipped, so their start
// doesn't matter.
bool AreCornersInOrder(const KZemMesh& mesh)
{
    const KZemMesh::KPolygon* polygons = mesh.mPolygons.GetArray();
    for (int i = 0, start = 0, count = mesh.GetPolygonCount(); i < count; ++i) {
        if (polygons[i].mSize > 0 && std::exchange(start, start + polygons[i].mSize) != polygons[i].mStart)
            return false;
    }
    return true;
}

// Removes the entries of one polygon from an element: the entry at `polygon` if it is mapped by
// polygon, or the polygon's run of entries from `offset` on if it is mapped by corner. Elements
// with other mappings are left alone. The polygon must still be in the mesh if the mapping is by
// corner, since its size is read from there.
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
    // With 10 entries, `first` 4 and `count` 3, this lists 0 to 3 and the old count is 7, so
    // entries 7 to 9 move to 4 to 6. A run that extends past the end is cut off there.
    std::vector<int> before(first);
    std::iota(before.begin(), before.end(), 0);
    // Pass the end of the removed entries as the old count. All later entries then count as surplus, and are
    // kept.
    KZemRemapElement(view, {std::move(before), first + std::min(count, length - first)});
}

}  // namespace

// Does nothing if the corners are already in order, so the edge tables and arrays then stay
// untouched.
void KZemCompactPolygonVertices(KZemMesh& mesh)
{
    if (!AreCornersInOrder(mesh)) Rearrange(mesh, {});
}

void KZemReverseWinding(KZemMesh& mesh)
{
    Rearrange(mesh, {}, EWinding::eReversed);
}

// A copy of everything that depends on the order of the corners, which the destructor writes back
// to the mesh. It refers to the mesh and its arrays without owning them, so they must outlive it.
struct KZemPolygonRestorer::KBefore {
    explicit KBefore(KZemMesh& mesh)
        : mMesh(mesh), mPolygons(List(mesh.mPolygons)), mCorners(List(mesh.mPolygonVertices)),
          mEdges(List(mesh.mEdges))
    {
        KeepElements(mesh);
        // Shapes have layers of their own, whose normals can be mapped to corners too.
        for (int i = 0; i < mesh.GetShapeCount(); ++i) KeepElements(*mesh.GetShape(i));
    }
    ~KBefore()
    {
        // The action only copies from saved members that it doesn't change, so it can be repeated
        // from the start after a failed allocation.
        KRetryOnAllocFailure([this] {
            AssignItems(mMesh.mPolygons, mPolygons);
            AssignItems(mMesh.mPolygonVertices, mCorners);
            AssignItems(mMesh.mEdges, mEdges);
            for (const auto& [element, mode] : mModes) element->SetReferenceMode(mode);
            for (const KItems& items : mItems)
                KZemAssignItems(*items.mArray, items.mBytes.data(), items.mCount);
        });
    }

private:
    struct KItems {
        KZemLayerElementArray* mArray;
        int mCount;
        std::vector<char> mBytes;
    };

    template <class T>
    static std::vector<T> List(const KArrayTemplate<T>& array)
    {
        return {array.GetArray(), array.GetArray() + array.GetCount()};
    }

    void KeepElements(const KZemLayerContainer& container)
    {
        for (const KZemElementView& view : KZemViewElements(container)) {
            // Values mapped by polygon or control point aren't saved. So this can undo a
            // reordering of corners, but not the removal of polygons.
            if (!DependsOnCornerOrder(*view.mElement)) continue;
            if (view.mType == KZemLayerElement::eMaterial) {
                // For materials, `Rearrange` changes only the indices and possibly the reference mode. So
                // save these instead of the materials.
                mModes.emplace_back(view.mElement, view.mElement->GetReferenceMode());
                Keep(*view.mIndices);
            } else {
                for (KZemLayerElementArray* array : view.GetComponentArrays()) Keep(*array);
            }
        }
    }

    void Keep(KZemLayerElementArray& array)
    {
        // A locked array gets no entry in `mItems`, so the destructor doesn't write to it.
        if (KZemIsLocked(array)) return;
        const int count = array.GetCount();
        std::vector<char> bytes(count * array.GetStride());
        void* locked = count > 0 ? array.GetLocked(KZemLayerElementArray::eReadLock) : nullptr;
        if (locked) std::memcpy(bytes.data(), locked, bytes.size());
        array.Release(&locked);
        mItems.push_back({&array, count, std::move(bytes)});
    }

    KZemMesh& mMesh;
    const std::vector<KZemMesh::KPolygon> mPolygons;
    const std::vector<int> mCorners;
    const std::vector<int> mEdges;
    std::vector<std::pair<KZemLayerElement*, KZemLayerElement::EReferenceMode>> mModes;
    std::vector<KItems> mItems;
};

KZemPolygonRestorer::KZemPolygonRestorer(KZemMesh& mesh) : mBefore(std::make_unique<const KBefore>(mesh)) {}

// Destroying `mBefore` restores the mesh. The destructor is defined here because `std::unique_ptr`
// needs the complete type `KBefore` to delete it.
KZemPolygonRestorer::~KZemPolygonRestorer() = default;

// Puts the corners of the mesh in polygon order, and reverses the winding if the pivot mirrors the
// mesh. This changes the mesh itself, until `mRestorer` is destroyed. If nothing has to change,
// `mRestorer` stays empty and no copy is made.
KZemWrittenCorners::KZemWrittenCorners(KZemMesh& mesh)
{
    KZemXMatrix pivot;
    const bool isMirrored = KZemReversesWinding(mesh.GetPivot(pivot));
    if (!isMirrored && AreCornersInOrder(mesh)) return;
    // The copy must be made before the corners change. Reversing also sorts the corners by
    // polygon, so one of the two calls is enough.
    mRestorer.emplace(mesh);
    isMirrored ? KZemReverseWinding(mesh) : KZemCompactPolygonVertices(mesh);
}

// Returns the index of the removed polygon, or -1 if nothing was removed. The indices of all later
// polygons decrease by 1.
int KZemMesh::RemovePolygon(int polygon)
{
    if (polygon < 0 || polygon >= GetPolygonCount() || !KZemEnsureGeometryLoaded(*this)) return -1;
    Rearrange(*this, {polygon});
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
    // Equal indices that don't refer to an existing control point, such as two corners with -1,
    // don't count as a repeated point.
    const auto isSamePoint = [count = GetControlPointsCount()](int a, int b) {
        return a == b && a >= 0 && a < count;
    };

    constexpr int kFewCorners = 32;
    // Comparing all pairs takes at most 496 comparisons for 32 corners and needs no memory. For
    // larger polygons, sorting a copy avoids quadratic time, and places equal indices next to each
    // other.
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
    // All indices are collected before anything is removed, so they stay valid, and are ascending
    // as `Rearrange` requires. A single call then moves the remaining data only once.
    std::vector<int> bad;
    for (int i = 0; i < GetPolygonCount(); ++i) {
        if (IsBadPoly(i)) bad.push_back(i);
    }
    // The result is also 0 if there are bad polygons but the geometry can't be loaded.
    if (bad.empty() || !KZemEnsureGeometryLoaded(*this)) return 0;
    Rearrange(*this, bad);
    return int(bad.size());
}

}  // namespace zemsdk_vq_infra
