#include <algorithm>
#include <cfloat>
#include <cmath>
#include <tuple>
#include <utility>

#include "zemfilesdk/geometry/control_points_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/triangle_tree_p.h"

namespace zemsdk_vq_infra {

namespace {

/// The minimum determinant for a hit. The determinant is that of the line's direction and two sides of the
/// triangle. It is divided by the lengths of these three vectors, so that the unit of the mesh doesn't
/// matter. If the result is smaller than this minimum, the line is almost parallel to the triangle, or the
/// triangle has almost no area.
constexpr double kMinDeterminant = 1e-6;
/// Boxes are enlarged by this fraction of the coordinates. Otherwise, hits on the border of a box could be
/// missed due to rounding.
constexpr double kMargin = 1e-10;
constexpr int kLeafSize = 8;

double GetMargin(const KZemVector4& point)
{
    return kMargin * (std::abs(point.x) + std::abs(point.y) + std::abs(point.z));
}

bool IsFinite(const KZemVector4& point)
{
    return std::isfinite(point.x) && std::isfinite(point.y) && std::isfinite(point.z);
}

}  // namespace

KZemTriangleTree::KBox::KBox() : mLow{HUGE_VAL, HUGE_VAL, HUGE_VAL}, mHigh{-HUGE_VAL, -HUGE_VAL, -HUGE_VAL} {}

void KZemTriangleTree::KBox::Add(const KTriple& low, const KTriple& high)
{
    for (int axis = 0; axis < 3; ++axis) {
        mLow[axis] = std::min(mLow[axis], low[axis]);
        mHigh[axis] = std::max(mHigh[axis], high[axis]);
    }
}

KZemTriangleTree::KZemTriangleTree(const KZemMesh& mesh) : mMesh(mesh), mPoints(mesh.GetControlPoints())
{
    mTriangles.reserve(mesh.GetPolygonCount());
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        mHasAllPolygons = mesh.GetPolygonSize(i) == 3 &&
                          KZemHasAllPoints(mesh.GetPolygonVertices() + mesh.GetPolygonIndex(i), 3,
                                           mesh.GetControlPointsCount());
        if (!mHasAllPolygons) break;
        const auto [a, b, c] = GetCorners(i);
        const KZemVector4 sum = *a + *b + *c;
        if (IsFinite(sum)) mTriangles.push_back({{sum.x, sum.y, sum.z}, i});
    }
    // All leaves except the root have at least `kLeafSize / 2` triangles, which limits the number of nodes.
    mNodes.reserve(mTriangles.size() * 4 / kLeafSize + 1);
    mNodes.emplace_back();
    Build(0, 0, int(mTriangles.size()));
}

std::array<const KZemVector4*, 3> KZemTriangleTree::GetCorners(int polygon) const
{
    const int* corners = mMesh.mPolygonVertices.GetArray() + mMesh.mPolygons[polygon].mStart;
    return {mPoints + corners[0], mPoints + corners[1], mPoints + corners[2]};
}

void KZemTriangleTree::Build(int index, int begin, int end)
{
    KNode node;
    node.mBegin = begin;
    node.mEnd = end;
    if (end - begin <= kLeafSize) {
        for (int i = begin; i < end; ++i) {
            const auto [a, b, c] = GetCorners(mTriangles[i].mPolygon);
            for (const KZemVector4* p : {a, b, c}) {
                const double d = GetMargin(*p);
                node.mCorners.Add({p->x - d, p->y - d, p->z - d}, {p->x + d, p->y + d, p->z + d});
            }
            const KZemVector4 toSecond = *b - *a, toThird = *c - *a;
            const double size = toSecond.Length() * toThird.Length();
            if (!(size > 0)) continue;
            const KZemVector4 n = toSecond.CrossProduct(toThird) / size;
            node.mNormals.Add({n.x, n.y, n.z}, {n.x, n.y, n.z});
        }
    } else {
        KBox sums;
        for (int i = begin; i < end; ++i) sums.Add(mTriangles[i].mCornerSum, mTriangles[i].mCornerSum);
        const auto extent = [&](int axis) { return sums.mHigh[axis] - sums.mLow[axis]; };
        const int axis = std::max({0, 1, 2}, [&](int a, int b) { return extent(a) < extent(b); });
        const int middle = begin + (end - begin) / 2;
        std::nth_element(mTriangles.begin() + begin, mTriangles.begin() + middle, mTriangles.begin() + end,
                         [axis](const KTriangle& a, const KTriangle& b) {
                             return std::tie(a.mCornerSum[axis], a.mPolygon) <
                                    std::tie(b.mCornerSum[axis], b.mPolygon);
                         });

        node.mChildren = int(mNodes.size());
        mNodes.resize(mNodes.size() + 2);
        Build(node.mChildren, begin, middle);
        Build(node.mChildren + 1, middle, end);
        for (int child = node.mChildren; child < node.mChildren + 2; ++child) {
            node.mCorners.Add(mNodes[child].mCorners.mLow, mNodes[child].mCorners.mHigh);
            node.mNormals.Add(mNodes[child].mNormals.mLow, mNodes[child].mNormals.mHigh);
        }
    }
    mNodes[index] = node;
}

double KZemTriangleTree::KNode::GetLeastDistance(const KZemVector4& point, const KZemVector4& direction) const
{
    const double margin = GetMargin(point);
    const KTriple from = {point.x, point.y, point.z}, along = {direction.x, direction.y, direction.z};
    double enter = -HUGE_VAL, leave = HUGE_VAL, largestDeterminant = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const double low = mCorners.mLow[axis] - from[axis] - margin;
        const double high = mCorners.mHigh[axis] - from[axis] + margin;
        if (along[axis] == 0) {
            if (low > 0 || high < 0) return HUGE_VAL;
            continue;
        }
        const double a = low / along[axis], b = high / along[axis];
        enter = std::max(enter, std::min(a, b));
        leave = std::min(leave, std::max(a, b));
        largestDeterminant += std::abs(along[axis]) * std::max(-mNormals.mLow[axis], mNormals.mHigh[axis]);
    }
    const bool mayBeHit =
        enter <= leave && largestDeterminant >= kMinDeterminant * direction.Length() * (1 - kMargin);
    return mayBeHit ? std::max({0.0, enter, -leave}) : HUGE_VAL;
}

std::optional<KZemTriangleTree::KHit> KZemTriangleTree::Intersect(int polygon, const KZemVector4& point,
                                                                  const KZemVector4& direction) const
{
    const auto [a, b, c] = GetCorners(polygon);
    const KZemVector4 toSecond = *b - *a, toThird = *c - *a, toPoint = point - *a;
    const KZemVector4 across = direction.CrossProduct(toThird);
    const double determinant = toSecond.DotProduct(across);
    const double size = toSecond.Length() * toThird.Length() * direction.Length();
    if (!(std::abs(determinant) > kMinDeterminant * size)) return {};
    const double second = toPoint.DotProduct(across) / determinant;
    if (!(second >= 0 && second <= 1)) return {};
    const KZemVector4 aside = toPoint.CrossProduct(toSecond);
    const double third = direction.DotProduct(aside) / determinant;
    if (!(third >= 0 && second + third <= 1)) return {};
    return KHit{polygon, std::abs(toThird.DotProduct(aside) / determinant), second, third};
}

void KZemTriangleTree::Search(const KNode& node, const KZemVector4& point, const KZemVector4& direction,
                              double tolerance, double& reach, std::vector<KHit>& hits) const
{
    if (node.mChildren != 0) {
        const KNode *nearer = &mNodes[node.mChildren], *other = nearer + 1;
        double distance = nearer->GetLeastDistance(point, direction);
        double otherDistance = other->GetLeastDistance(point, direction);
        if (otherDistance < distance) {
            std::swap(nearer, other);
            std::swap(distance, otherDistance);
        }
        if (distance <= reach) Search(*nearer, point, direction, tolerance, reach, hits);
        if (otherDistance <= reach) Search(*other, point, direction, tolerance, reach, hits);
        return;
    }
    for (int i = node.mBegin; i < node.mEnd; ++i) {
        const std::optional<KHit> hit = Intersect(mTriangles[i].mPolygon, point, direction);
        if (!hit || !(hit->mDistance <= reach)) continue;
        hits.push_back(*hit);
        reach = std::min(reach, hit->mDistance + tolerance);
    }
}

std::optional<KZemTriangleTree::KHit> KZemTriangleTree::FindHit(const KZemVector4& point,
                                                                const KZemVector4& direction) const
{
    const double length = direction.Length();
    if (!IsFinite(point) || !IsFinite(direction) || length == 0 || mTriangles.empty()) return {};
    // If the line hits a point where triangles meet, these triangles should have the same distance, but
    // rounding can make the distances slightly different. `size` is the tolerance for this, in the unit of
    // the mesh.
    const KBox& all = mNodes[0].mCorners;
    double size = GetMargin(point);
    for (int axis = 0; axis < 3; ++axis)
        size += kMargin * std::max(std::abs(all.mLow[axis]), std::abs(all.mHigh[axis]));

    double reach = DBL_MAX;
    std::vector<KHit> hits;
    Search(mNodes[0], point, direction, size / length, reach, hits);
    std::optional<KHit> best;
    for (const KHit& hit : hits) {
        if (hit.mDistance <= reach && !(best && best->mPolygon < hit.mPolygon)) best = hit;
    }
    return best;
}

}  // namespace zemsdk_vq_infra
