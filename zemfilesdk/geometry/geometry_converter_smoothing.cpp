// Converts hard and soft edges between their three forms: flags for edges, smoothing groups for polygons, and
// normals for corners.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <utility>
#include <vector>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/geometry/control_points_p.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_remap_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/mesh_edges_p.h"

namespace zemsdk_vq_infra {

namespace {

using KElement = KZemLayerElement;

constexpr int kHard = 0;
constexpr int kSoft = 1;

KZemLayerElementNormal* FindNormals(KZemLayerContainer& container)
{
    KZemLayer* layer = container.GetLayer(0, KElement::eNormal);
    return layer ? layer->GetNormals() : nullptr;
}

/// Returns the smoothing of a layer. Returns null if its mapping mode isn't `mapping`, if its reference mode
/// isn't `eDirect`, or if its values are locked.
KZemLayerElementSmoothing* FindSmoothing(KZemMesh* mesh, int index, KElement::EMappingMode mapping)
{
    KZemLayer* layer = mesh ? mesh->GetLayer(index, KElement::eSmoothing) : nullptr;
    KZemLayerElementSmoothing* element = layer ? layer->GetSmoothing() : nullptr;
    if (!element || element->GetMappingMode() != mapping || element->GetReferenceMode() != KElement::eDirect)
        return nullptr;
    return KZemIsLocked(element->GetDirectArray()) ? nullptr : element;
}

/// Returns the first `count` values. Missing values are 0.
std::vector<int> ReadValues(const KZemLayerElementSmoothing& element, int count)
{
    const KZemItemReader<int> items(element.GetDirectArray());
    std::vector<int> values(count);
    for (int i = 0; i < count; ++i) values[i] = items.Get(i);
    return values;
}

template <class T>
void WriteValues(KZemLayerElementSmoothing& element, KElement::EMappingMode mapping,
                 const std::vector<T>& values)
{
    static_assert(sizeof(T) == sizeof(int));
    KZemAssignItems(element.GetDirectArray(), values.data(), int(values.size()));
    element.SetMappingMode(mapping);
}

/// Replaces the first smoothing element of the mesh with an empty element. If the mesh has no smoothing, adds
/// the empty element to layer 0.
KZemLayerElementSmoothing* ReplaceSmoothing(KZemMesh& mesh)
{
    KZemLayerElementSmoothing* element = KZemLayerElementSmoothing::Create(&mesh, "");
    if (!element) return nullptr;
    KZemLayer* layer = mesh.GetLayer(std::max(mesh.GetLayerIndex(0, KElement::eSmoothing), 0));
    KZemLayerElementSmoothing* old = layer->GetSmoothing();
    layer->SetSmoothing(element);
    for (int i = 0; old && i < mesh.GetLayerCount(); ++i) {
        if (mesh.GetLayer(i)->GetSmoothing() == old) old = nullptr;
    }
    if (old) old->Destroy();
    return element;
}

/// Returns `kSoft` or `kHard` for each edge. An edge is soft if exactly two polygon sides lie on it, and
/// their normals are equal at both ends.
std::vector<int> CompareNormalsAcrossEdges(const KZemMesh& mesh, const KZemLayerElementNormal& element)
{
    const int edgeCount = mesh.GetMeshEdgeCount(), cornerCount = mesh.GetPolygonVertexCount();
    const std::vector<int64_t> directions = KZemListCornerDirections(mesh);
    std::vector<int> edgeByDirection(2 * size_t(edgeCount), -1);
    for (int edge = edgeCount - 1; edge >= 0; --edge) {
        const int corner = mesh.mEdges[edge];
        if (corner >= 0 && corner < cornerCount) edgeByDirection[directions[corner]] = edge;
    }

    const KZemValueReader<KZemVector4> normals(element);
    const auto agree = [&](int corner, int other) {
        const KZemVector4 missing(NAN, NAN, NAN);
        const KZemVector4 normal = normals.Get(corner, missing), otherNormal = normals.Get(other, missing);
        return !std::isnan(normal.x) && !std::isnan(otherNormal.x) && normal == otherNormal;
    };

    /// The number of polygon sides that lie on an edge, and the two corners of the first of these sides.
    /// `mStart` is the corner at the start of the edge, and `mEnd` the corner at its end.
    struct KSides {
        int mCount = 0;
        int mStart = 0;
        int mEnd = 0;
    };
    std::vector<KSides> sides(edgeCount);
    std::vector<int> softness(edgeCount, kHard);
    for (int i = 0, count = mesh.GetPolygonCount(); i < count; ++i) {
        const int first = mesh.mPolygons[i].mStart, polygonEnd = first + mesh.mPolygons[i].mSize;
        for (int corner = first; corner < polygonEnd; ++corner) {
            if (directions[corner] < 0) continue;
            int start = corner, end = corner + 1 < polygonEnd ? corner + 1 : first;
            int edge = edgeByDirection[directions[corner]];
            if (edge < 0) {
                edge = edgeByDirection[directions[corner] ^ 1];
                std::swap(start, end);
            }
            KSides& seen = sides[edge];
            if (seen.mCount == 0) {
                seen = {1, start, end};
            } else {
                const bool isSoft = ++seen.mCount == 2 && agree(seen.mStart, start) && agree(seen.mEnd, end);
                softness[edge] = isSoft ? kSoft : kHard;
            }
        }
    }
    return softness;
}

/// Finds the polygons of an edge, and the edges of a polygon. If the mesh has no list of edges, creates the
/// list.
class KAdjacency {
public:
    struct KRun {
        const int* begin() const { return mBegin; }
        const int* end() const { return mEnd; }

        const int* mBegin;
        const int* mEnd;
    };

    explicit KAdjacency(KZemMesh& mesh)
    {
        if (mesh.GetMeshEdgeCount() == 0) mesh.BuildMeshEdgeArray();
        mesh.ComputeComponentMaps(mEdgeToPolygon, mPolygonToEdge);
    }

    KRun GetPolygons(int edge) const { return GetRun(mEdgeToPolygon, edge); }

    /// Calls `action` once for each edge of a polygon. For sides that aren't in the list of edges,
    /// `mPolygonToEdge` contains 0, so edge 0 is skipped unless it really belongs to the polygon.
    template <class Action>
    void ForEachEdge(int polygon, Action action) const
    {
        int last = -1;
        for (const int edge : GetRun(mPolygonToEdge, polygon)) {
            if (edge <= last) continue;
            last = edge;
            const KRun polygons = GetPolygons(edge);
            if (edge > 0 || std::binary_search(polygons.begin(), polygons.end(), polygon)) action(edge);
        }
    }

private:
    static KRun GetRun(const KZemMesh::KZemComponentMap& map, int index)
    {
        const int* values = map.mValues.GetArray();
        return {values + map.mOffsets[index], values + map.mOffsets[index + 1]};
    }

    KZemMesh::KZemComponentMap mEdgeToPolygon;
    KZemMesh::KZemComponentMap mPolygonToEdge;
};

/// Assigns smoothing groups to polygons. Polygons that meet at a soft edge share a group. Polygons that meet
/// at a hard edge have no common group. Uses the lowest possible groups.
class KGroupAssignment {
public:
    KGroupAssignment(const KAdjacency& adjacency, std::vector<int> softness, int polygonCount)
        : mAdjacency(adjacency), mSoftness(std::move(softness)), mMasks(polygonCount),
          mForbidden(polygonCount), mEdgeGroups(mSoftness.size())
    {
        for (int polygon = 0; polygon < polygonCount; ++polygon) {
            const uint32_t forbidden = mForbidden[polygon];
            mAdjacency.ForEachEdge(polygon, [&](int edge) {
                if (mSoftness[edge] != kHard) JoinAcross(edge, polygon, forbidden);
            });
        }
    }

    const std::vector<uint32_t>& GetMasks() const { return mMasks; }
    bool IsComplete() const { return mIsComplete; }

private:
    struct KEdgeGroups {
        /// For hard edges: `mOnce` has the groups that contain at least one polygon of the edge, and `mTwice`
        /// those that contain at least two.
        uint32_t mOnce = 0;
        uint32_t mTwice = 0;
        /// For soft edges: groups that contain all polygons of the edge.
        uint32_t mCommon = 0;
    };

    void JoinAcross(int edge, int polygon, uint32_t forbidden)
    {
        const uint32_t lowest = ~forbidden & (forbidden + 1);
        // Nothing to do if all polygons on the edge already share this group. Without this check, an edge
        // with thousands of polygons would take very long. Merging control points can create such edges.
        if (mEdgeGroups[edge].mCommon & lowest) return;
        uint32_t group = lowest;
        for (const int other : mAdjacency.GetPolygons(edge)) {
            if (other == polygon) continue;
            const uint32_t excluded = forbidden | (mForbidden[other] & ~mMasks[other]);
            while (group & excluded) group <<= 1;
            if (group == 0) {
                mIsComplete = false;
                return;
            }
            Add(other, group);
            Add(polygon, group);
        }
        if (group == lowest) mEdgeGroups[edge].mCommon |= group;
    }

    /// Adds a polygon to a group, and marks the group as forbidden for the polygons on the other side of its
    /// hard edges. Searching for forbidden groups later would be slow for polygons with thousands of sides.
    void Add(int polygon, uint32_t group)
    {
        if (mMasks[polygon] & group) return;
        mMasks[polygon] |= group;
        mAdjacency.ForEachEdge(polygon, [&](int edge) {
            KEdgeGroups& groups = mEdgeGroups[edge];
            if (mSoftness[edge] != kHard || (groups.mTwice & group)) return;
            groups.mTwice |= groups.mOnce & group;
            groups.mOnce |= group;
            for (const int other : mAdjacency.GetPolygons(edge)) {
                if (other != polygon) mForbidden[other] |= group;
            }
        });
    }

    const KAdjacency& mAdjacency;
    const std::vector<int> mSoftness;
    std::vector<uint32_t> mMasks;
    /// For each polygon, the groups that it can't join, because a polygon on the other side of a hard edge is
    /// in them.
    std::vector<uint32_t> mForbidden;
    std::vector<KEdgeGroups> mEdgeGroups;
    bool mIsComplete = true;
};

/// Returns the normals of the mesh and of each shape. Returns an empty list unless the mesh and all shapes
/// have one normal for each corner, and the same number of control points.
std::vector<KZemLayerElementNormal*> FindCornerNormals(KZemMesh& mesh)
{
    std::vector<KZemGeometryBase*> owners = {&mesh};
    for (int i = 0; i < mesh.GetShapeCount(); ++i) owners.push_back(mesh.GetShape(i));
    std::vector<KZemLayerElementNormal*> elements;
    for (KZemGeometryBase* owner : owners) {
        KZemLayerElementNormal* normals = FindNormals(*owner);
        if (!normals || normals->GetDirectArray().GetCount() != mesh.GetPolygonVertexCount() ||
            owner->GetControlPointsCount() != mesh.GetControlPointsCount())
            return {};
        elements.push_back(normals);
    }
    return elements;
}

/// Creates clusters for new control points from the clusters of a skin. `old` lists for each new control
/// point the index of the old control point that it comes from. Removes the old clusters from the skin.
/// Returns the new clusters in `converted`, and doesn't add them to the skin.
void ConvertSkin(KZemGeometryConverter& converter, KZemSkin& skin, int pointCount,
                 const std::vector<int>& old, KArrayTemplate<KZemCluster*>& converted)
{
    KArrayTemplate<KZemCluster*> clusters;
    for (int i = 0, count = skin.GetClusterCount(); i < count; ++i) {
        if (KZemCluster* cluster = skin.GetCluster(i)) clusters.Add(cluster);
    }
    KZemWeightedMapping mapping(pointCount, int(old.size()));
    for (size_t i = 0; i < old.size(); ++i) mapping.Add(old[i], int(i), 1.0);
    converter.ConvertClusters(clusters, pointCount, converted, int(old.size()), &mapping);
    for (int i = 0; i < clusters.GetCount(); ++i) {
        skin.RemoveCluster(clusters[i]);
        if (clusters[i]->GetDstObjectCount(KZemSkin::ClassId) == 0) clusters[i]->Destroy();
    }
}

}  // namespace

bool KZemGeometryConverter::ComputeEdgeSmoothingFromNormals(KZemMesh* mesh) const
{
    const KZemLayerElementNormal* normals = mesh ? FindNormals(*mesh) : nullptr;
    if (!normals || normals->GetReferenceMode() == KElement::eIndex) return false;
    const bool isByPoint = normals->GetMappingMode() == KElement::eByControlPoint;
    if (!isByPoint && normals->GetMappingMode() != KElement::eByPolygonVertex) return false;

    if (mesh->GetMeshEdgeCount() == 0) mesh->BuildMeshEdgeArray();
    KZemLayerElementSmoothing* smoothing = ReplaceSmoothing(*mesh);
    if (!smoothing) return false;
    if (isByPoint) {
        WriteValues(*smoothing, KElement::eByEdge, std::vector<int>(mesh->GetMeshEdgeCount(), kSoft));
        return true;
    }
    // If the normals are locked for writing, they can't be read. All edges then become hard, and the function
    // returns false.
    WriteValues(*smoothing, KElement::eByEdge, CompareNormalsAcrossEdges(*mesh, *normals));
    return !normals->GetDirectArray().IsWriteLocked() &&
           (normals->GetReferenceMode() == KElement::eDirect || !normals->GetIndexArray().IsWriteLocked());
}

bool KZemGeometryConverter::ComputeEdgeSmoothingFromPolygonSmoothing(KZemMesh* mesh, int index) const
{
    KZemLayerElementSmoothing* smoothing = FindSmoothing(mesh, index, KElement::eByPolygon);
    if (!smoothing) return false;
    const KAdjacency adjacency(*mesh);
    const std::vector<int> masks = ReadValues(*smoothing, mesh->GetPolygonCount());
    std::vector<int> softness(mesh->GetMeshEdgeCount());
    for (size_t edge = 0; edge < softness.size(); ++edge) {
        uint32_t shared = UINT32_MAX;
        for (const int polygon : adjacency.GetPolygons(int(edge))) shared &= uint32_t(masks[polygon]);
        softness[edge] = shared != 0 ? kSoft : kHard;
    }
    WriteValues(*smoothing, KElement::eByEdge, softness);
    return true;
}

bool KZemGeometryConverter::ComputePolygonSmoothingFromEdgeSmoothing(KZemMesh* mesh, int index) const
{
    KZemLayerElementSmoothing* smoothing = FindSmoothing(mesh, index, KElement::eByEdge);
    if (!smoothing) return false;
    const KAdjacency adjacency(*mesh);
    const KGroupAssignment groups(adjacency, ReadValues(*smoothing, mesh->GetMeshEdgeCount()),
                                  mesh->GetPolygonCount());
    WriteValues(*smoothing, KElement::eByPolygon, groups.GetMasks());
    return groups.IsComplete();
}

bool KZemGeometryConverter::EmulateNormalsByPolygonVertex(KZemMesh* mesh)
{
    if (!mesh) return false;
    const int pointCount = mesh->GetControlPointsCount(), cornerCount = mesh->GetPolygonVertexCount();
    const std::vector<KZemLayerElementNormal*> normals = FindCornerNormals(*mesh);
    if (normals.empty() || !KZemHasAllPoints(mesh->mPolygonVertices, pointCount)) return false;

    mesh->EndAddMeshEdgeIndex();
    int* corners = mesh->GetPolygonVertices();
    KZemLayerRemap remap;
    const KZemRemapTable& table =
        remap.mControlPoints.emplace(std::vector<int>(corners, corners + cornerCount));

    KZemSkin* skin = nullptr;
    if (mesh->GetDeformerCount(KZemDeformer::eSkin) > 0)
        skin = KZemCheckedCast<KZemSkin>(mesh->GetDeformer(0, KZemDeformer::eSkin));
    KArrayTemplate<KZemCluster*> converted;
    if (skin) ConvertSkin(*this, *skin, pointCount, table.mOld, converted);
    // Convert the clusters of the other skins. The first skin is empty at the moment, so it doesn't change.
    KZemRemapSkins(*mesh, table);
    for (int i = 0; i < converted.GetCount(); ++i) skin->AddCluster(converted[i]);

    // There will be a new control point for each corner, in the order of the corners. Normals that are stored
    // in this order need no change. Map them by polygon vertex, so that `KZemRemapLayers` leaves them as they
    // are. But if there is one normal for each old control point, `KZemRemapLayers` has to copy the normals
    // to the new control points.
    for (KZemLayerElementNormal* element : normals) {
        const bool isDirect = element->GetReferenceMode() == KElement::eDirect;
        if ((isDirect ? cornerCount : element->GetIndexArray().GetCount()) != pointCount)
            element->SetMappingMode(KElement::eByPolygonVertex);
    }
    KZemRemapLayers(*mesh, remap);
    for (KZemLayerElementNormal* element : normals) element->SetMappingMode(KElement::eByControlPoint);

    KZemRemapControlPoints(*mesh, table);
    std::iota(corners, corners + cornerCount, 0);
    return true;
}

void KZemGeometryConverter::DuplicateControlPoints(KArrayTemplate<KZemVector4>& controlPoints,
                                                   KArrayTemplate<int>& polygonVertices)
{
    if (!KZemHasAllPoints(polygonVertices, controlPoints.GetCount())) return;
    const KZemVector4* points = controlPoints.GetArray();
    const std::vector<KZemVector4> old(points, points + controlPoints.GetCount());
    controlPoints.SetCount(polygonVertices.GetCount());
    for (int i = 0; i < polygonVertices.GetCount(); ++i) controlPoints[i] = old[polygonVertices[i]];
}

}  // namespace zemsdk_vq_infra
