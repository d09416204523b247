// Computes weighted mappings, which define how much the control points of a geometry influence those of a
// mesh.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/geometry/control_points_p.h"
#include "zemfilesdk/geometry/copy_items_p.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/geometry_converter_p.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_remap_p.h"
#include "zemfilesdk/geometry/loaded_geometry_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/geometry/patch.h"
#include "zemfilesdk/geometry/shape_normals_p.h"
#include "zemfilesdk/geometry/triangle_tree_p.h"

namespace zemsdk_vq_infra {

namespace {

using KRelation = KZemWeightedMapping::KElement;
constexpr auto kDestination = KZemWeightedMapping::eDestination;

bool CanBeMapped(const KZemGeometry* source, const KZemMesh* mesh, const KZemWeightedMapping* mapping)
{
    return source && mesh && mapping && source->GetControlPointsCount() > 0 &&
           mesh->GetControlPointsCount() > 0 &&
           mapping->GetElementCount(kDestination) == mesh->GetControlPointsCount();
}

// Mappings from meshes.

using KHits = std::vector<std::optional<KZemTriangleTree::KHit>>;

/// Projects each control point of `mesh` onto a triangle of `onto`, forwards or backwards along the control
/// point's normal. If the normals are mapped by corner or polygon, uses the sum of the normals at the control
/// point.
///
/// Returns nothing if `mesh` has no normals. If a polygon of `onto` isn't a triangle, the function uses only
/// the triangles before that polygon, and returns nothing if a control point hits none of them.
std::optional<KHits> Project(const KZemMesh& mesh, const KZemMesh& onto)
{
    KZemLayerElementArrayTemplate<KZemVector4>* normalArray = nullptr;
    if (!mesh.GetNormals(&normalArray)) return {};
    const KZemItemReader normals(*normalArray);
    if (normals.GetCount() == 0) return {};
    const int count = mesh.GetControlPointsCount();
    const KZemLayerElementNormal* element = mesh.GetLayer(0)->GetNormals();
    const KZemLayerElement::EMappingMode mapping = element->GetMappingMode();
    std::vector<KZemVector4> sums;
    if (mapping == KZemLayerElement::eByPolygonVertex || mapping == KZemLayerElement::eByPolygon ||
        mapping == KZemLayerElement::eAllSame) {
        sums = KZemListPointNormals(mesh, element);
    }
    KZemLayerElementArrayTemplate<int>* indexArray = nullptr;
    std::optional<KZemItemReader<int>> indices;
    if (mesh.GetNormalsIndices(&indexArray) && indexArray->GetCount() == count) indices.emplace(*indexArray);

    const KZemTriangleTree tree(onto);
    KHits hits(count);
    for (int i = 0; i < count; ++i) {
        const KZemVector4 normal =
            sums.empty() ? normals.Get(indices ? indices->Get(i, -1) : i) : sums[size_t(i)];
        hits[i] = tree.FindHit(mesh.GetControlPoints()[i], normal);
        if (!hits[i] && !tree.HasAllPolygons()) return {};
    }
    return hits;
}

/// For each control point whose projection hits no triangle, lists the polygons that use the control point,
/// in ascending order. Returns nothing if one of these polygons refers to a missing control point.
std::optional<KZemMesh::KZemComponentMap> ListPolygonsAroundMisses(const KZemMesh& mesh, const KHits& hits)
{
    const int count = int(hits.size());
    const auto forEachMiss = [&](auto visit) {
        std::vector<int> lastPolygons(count, -1);
        for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
            const int* points = mesh.GetPolygonVertices() + mesh.GetPolygonIndex(polygon);
            const int size = mesh.GetPolygonSize(polygon);
            const bool isSound = KZemHasAllPoints(points, size, count);
            for (const int* point = points; point != points + size; ++point) {
                if (!KZemHasAllPoints(point, 1, count) || hits[*point]) continue;
                if (!isSound) return false;
                if (std::exchange(lastPolygons[*point], polygon) != polygon) visit(*point, polygon);
            }
        }
        return true;
    };

    std::vector<int> offsets(size_t(count) + 1);
    if (!forEachMiss([&](int point, int) { ++offsets[point + 1]; })) return {};
    std::partial_sum(offsets.begin(), offsets.end(), offsets.begin());
    std::optional<KZemMesh::KZemComponentMap> map(std::in_place);
    CopyItems(map->mOffsets, offsets);
    map->mValues.SetCount(offsets.back());
    forEachMiss([&](int point, int polygon) { map->mValues[offsets[point]++] = polygon; });
    return map;
}

/// Merges relations that have the same source element, and then keeps only the `limit` relations with the
/// largest weights. Scales their weights, so that the sum stays the same.
void Thin(std::vector<KRelation>& relations, size_t limit)
{
    KZemJoinRelations(relations);
    if (relations.size() <= limit) return;

    const auto sum = [&] {
        return std::accumulate(relations.begin(), relations.end(), 0.0,
                               [](double total, const KRelation& r) { return total + r.mWeight; });
    };
    const double whole = sum();
    std::stable_sort(relations.begin(), relations.end(),
                     [](const KRelation& a, const KRelation& b) { return a.mWeight > b.mWeight; });
    relations.resize(limit);
    if (const double kept = sum(); kept != 0) {
        for (KRelation& relation : relations) relation.mWeight *= whole / kept;
    }
}

/// If the projection of a control point has hit no triangle, the control point gets the relations of its
/// neighbors. The weights of a neighbor's relations are multiplied by the distance to this neighbor, divided
/// by the sum of the distances to all neighbors.
void CopyRelationsFromNeighbors(const KZemMesh& mesh, const KZemMesh::KZemComponentMap& polygons,
                                KZemWeightedMapping& mapping)
{
    // Limits the number of relations of a control point. Neighbors can have the relations of their own
    // neighbors, so without a limit, the number would multiply from one control point to the next.
    constexpr size_t kMaxRelations = 64;

    const KZemVector4* positions = mesh.GetControlPoints();
    std::vector<int> neighborOf(mesh.GetControlPointsCount(), -1);
    std::vector<KRelation> neighbors, relations;
    for (int point = 0; point < mesh.GetControlPointsCount(); ++point) {
        neighbors.clear();
        double total = 0;
        for (int i = polygons.mOffsets[point]; i < polygons.mOffsets[point + 1]; ++i) {
            for (int corner = 0; corner < mesh.GetPolygonSize(polygons.mValues[i]); ++corner) {
                const int other = mesh.GetPolygonVertex(polygons.mValues[i], corner);
                if (other == point || std::exchange(neighborOf[other], point) == point) continue;
                neighbors.push_back({other, positions[point].Distance(positions[other])});
                total += neighbors.back().mWeight;
            }
        }

        relations.clear();
        const bool hasShares = total > 0 && std::isfinite(total);
        for (const auto& [other, distance] : neighbors) {
            const double share = hasShares ? 1 - (total - distance) / total : 1 / double(neighbors.size());
            for (int i = 0; i < mapping.GetRelationCount(kDestination, other); ++i) {
                relations.push_back(mapping.GetRelation(kDestination, other, i));
                relations.back().mWeight *= share;
            }
        }
        const size_t limit = std::max(kMaxRelations, 3 * neighbors.size());
        if (relations.size() > limit) Thin(relations, limit);
        for (const KRelation& relation : relations) mapping.Add(relation.mIndex, point, relation.mWeight);
    }
}

// Mappings from surfaces.

/// Evaluates the B-spline basis functions of a surface in one direction, U or V.
class KBasis {
public:
    /// Whether the surface can be evaluated in this direction. There must be enough knots for the order. The
    /// order can exceed the number of control points, because they repeat in a closed direction. But in this
    /// case, it can be at most 64.
    static bool IsUsable(int count, int order, int knotCount)
    {
        constexpr int kHighestOrderAboveCount = 64;
        return count > 0 && order > 0 && order <= std::max(count, kHighestOrderAboveCount) &&
               knotCount >= 2 * int64_t(order);
    }

    KBasis(int count, int order, const double* knots, int knotCount)
        : mCount(count), mOrder(order), mStart(knots + order - 1), mEnd(knots + knotCount - order)
    {
    }

    /// Returns the rows or columns of control points that influence the surface at the parameter `t`, and
    /// their weights. With `scale`, `t` runs from 0 to 1 over the whole surface. Otherwise, `t` has the range
    /// of the knots. Values outside of the range are clamped.
    const std::vector<KRelation>& Evaluate(double t, bool scale)
    {
        if (scale) t = t * (*mEnd - *mStart) + *mStart;
        t = t > *mStart ? std::min(t, *mEnd) : *mStart;
        // The end of the surface belongs to the last knot span that isn't empty.
        const double* span =
            (t < *mEnd ? std::upper_bound(mStart + 1, mEnd, t) : std::lower_bound(mStart + 1, mEnd, t)) - 1;

        mLines.resize(mOrder);
        mLines[0].mWeight = 1;
        for (int degree = 1; degree < mOrder; ++degree) {
            double rising = 0;
            for (int i = 0; i < degree; ++i) {
                const double from = span[i + 1 - degree], to = span[i + 1];
                const double part = to != from ? mLines[i].mWeight / (to - from) : 0;
                mLines[i].mWeight = rising + (to - t) * part;
                rising = (t - from) * part;
            }
            mLines[degree].mWeight = rising;
        }
        // In a closed direction, the first control points follow the last one, so the index starts again at
        // 0.
        for (int i = 0; i < mOrder; ++i) mLines[i].mIndex = int((span - mStart + i) % mCount);
        return mLines;
    }

private:
    int mCount;
    int mOrder;
    /// The knots at which the surface starts and ends.
    const double* mStart;
    const double* mEnd;
    std::vector<KRelation> mLines;
};

/// Returns pairs of a control point and its first diffuse UV. If the UVs are mapped by polygon vertex, uses
/// each stored UV only once, for the first control point that refers to it. Returns nothing if the mesh has
/// no UVs.
std::optional<std::vector<std::pair<int, KZemVector2>>> ListUVsOfPoints(const KZemMesh& mesh)
{
    const KZemLayerElementUV* element = mesh.GetLayer(0) ? mesh.GetLayer(0)->GetUVs() : nullptr;
    if (!element) return {};
    const KZemItemReader uvs(element->GetDirectArray());
    if (uvs.GetCount() == 0) return {};
    const KZemItemReader indices(element->GetIndexArray());
    const bool isDirect = element->GetReferenceMode() == KZemLayerElement::eDirect;
    const bool isByPoint = element->GetMappingMode() == KZemLayerElement::eByControlPoint;
    const bool isByCorner = element->GetMappingMode() == KZemLayerElement::eByPolygonVertex;

    std::vector<std::pair<int, KZemVector2>> list;
    std::vector<bool> isUVMet(uvs.GetCount()), isPointMet(mesh.GetControlPointsCount());
    for (int corner = 0, end = mesh.GetPolygonVertexCount(); corner < end; ++corner) {
        const int point = mesh.mPolygonVertices[corner];
        const int component = isByCorner ? corner : isByPoint ? point : -1;
        const int index = isDirect ? component : indices.Get(component, -1);
        if (index < 0 || index >= uvs.GetCount() || (isByCorner && isUVMet[index])) continue;
        isUVMet[index] = true;
        if (!isPointMet[point]) list.emplace_back(point, uvs.Get(index));
        isPointMet[point] = true;
    }
    return list;
}

}  // namespace

bool KZemGeometryConverter::ComputeMeshToMeshControlPointsWeightedMapping(KZemMesh* source,
                                                                          KZemMesh* destination,
                                                                          KZemWeightedMapping* mapping)
{
    constexpr double kSmallestWeight = 1e-6;
    constexpr double kLargestWeightBelowOne = 0.999999;

    if (!CanBeMapped(source, destination, mapping)) return false;
    const std::optional<KHits> hits = Project(*destination, *source);
    if (!hits) return false;
    const auto polygons = ListPolygonsAroundMisses(*destination, *hits);
    if (!polygons) return false;

    for (int point = 0; point < int(hits->size()); ++point) {
        const auto& hit = (*hits)[point];
        if (!hit) continue;
        const double weights[] = {1 - hit->mSecond - hit->mThird, hit->mSecond, hit->mThird};
        for (int corner = 0; corner < 3; ++corner) {
            if (weights[corner] <= kSmallestWeight) continue;
            mapping->Add(source->GetPolygonVertex(hit->mPolygon, corner), point,
                         weights[corner] > kLargestWeightBelowOne ? 1 : weights[corner]);
        }
    }
    CopyRelationsFromNeighbors(*destination, *polygons, *mapping);
    return true;
}

bool KZemGeometryConverter::ComputeNurbToMeshControlPointsWeightedMapping(KZemNurbsSurface* surface,
                                                                          KZemMesh* mesh,
                                                                          KZemWeightedMapping* mapping,
                                                                          bool scaleUV, bool swapUV)
{
    if (!CanBeMapped(surface, mesh, mapping) ||
        !KZemHasAllPoints(mesh->mPolygonVertices, mesh->GetControlPointsCount()) ||
        !KBasis::IsUsable(surface->GetUCount(), surface->GetUOrder(), surface->GetUKnotCount()) ||
        !KBasis::IsUsable(surface->GetVCount(), surface->GetVOrder(), surface->GetVKnotCount())) {
        return false;
    }
    const auto uvs = ListUVsOfPoints(*mesh);
    if (!uvs) return false;

    KBasis u(surface->GetUCount(), surface->GetUOrder(), surface->GetUKnotVector(), surface->GetUKnotCount());
    KBasis v(surface->GetVCount(), surface->GetVOrder(), surface->GetVKnotVector(), surface->GetVKnotCount());
    for (const auto& [point, uv] : *uvs) {
        const std::vector<KRelation>& columns = u.Evaluate(uv[swapUV ? 1 : 0], scaleUV);
        const std::vector<KRelation>& rows = v.Evaluate(uv[swapUV ? 0 : 1], scaleUV);
        for (const KRelation& column : columns) {
            for (const KRelation& row : rows) {
                const double weight = column.mWeight * row.mWeight;
                if (std::abs(weight) > 0)
                    mapping->Add(row.mIndex * surface->GetUCount() + column.mIndex, point, weight);
            }
        }
    }
    return true;
}

bool KZemGeometryConverter::ComputePatchToMeshControlPointsWeightedMapping(KZemPatch* patch, KZemMesh* mesh,
                                                                           KZemWeightedMapping* mapping,
                                                                           bool scaleUV)
{
    if (!CanBeMapped(patch, mesh, mapping)) return false;
    const KZemTemporary<KZemNurbsSurface> surface(CreateNurbsSurfaceFromPatch(patch));
    return ComputeNurbToMeshControlPointsWeightedMapping(surface.get(), mesh, mapping, scaleUV, false);
}

bool KZemGeometryConverter::ComputeGeometryControlPointsWeightedMapping(KZemGeometry* source,
                                                                        KZemGeometry* destination,
                                                                        KZemWeightedMapping* mapping,
                                                                        bool scaleUV)
{
    KZemMesh* mesh = KZemCheckedCast<KZemMesh>(destination);
    if (!CanBeMapped(source, mesh, mapping)) return false;
    const KZemLoadedGeometry content(*source);
    if (!content.IsLoaded()) return false;
    KZemTemporary<KZemNurbsSurface> converted;
    if (KZemNurb* nurb = KZemCheckedCast<KZemNurb>(source)) {
        converted.reset(ConvertNurbToNurbsSurface(nurb));
        source = converted.get();
    }

    bool isMapped = false;
    if (KZemMesh* triangles = KZemCheckedCast<KZemMesh>(source)) {
        isMapped = ComputeMeshToMeshControlPointsWeightedMapping(triangles, mesh, mapping);
    } else if (KZemPatch* patch = KZemCheckedCast<KZemPatch>(source)) {
        isMapped = ComputePatchToMeshControlPointsWeightedMapping(patch, mesh, mapping, scaleUV);
    } else if (KZemNurbsSurface* surface = KZemCheckedCast<KZemNurbsSurface>(source)) {
        isMapped = ComputeNurbToMeshControlPointsWeightedMapping(surface, mesh, mapping, scaleUV, false);
    }
    if (!isMapped) return false;
    ConvertClusters(source, mesh, mapping);
    ConvertShapes(source, mesh, mapping);
    return true;
}

}  // namespace zemsdk_vq_infra
