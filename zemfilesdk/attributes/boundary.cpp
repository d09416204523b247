#include "zemfilesdk/attributes/boundary.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/geometry/clone_p.h"
#include "zemfilesdk/geometry/geometry_exchange_p.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/property/property_page.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemBoundary);

namespace {

/// Distance between the start of the first curve and the point that `ComputePointInBoundary` returns.
constexpr double kInset = 0.01;
/// Largest difference at which coordinates count as equal, as in comparisons of `KZemVector4`.
constexpr double kRounding = 1e-6;

bool HaveSameX(const KZemVector4& a, const KZemVector4& b)
{
    return std::fabs(a.x - b.x) <= 1e-10;
}

bool IsBetween(double value, double a, double b)
{
    return value >= std::min(a, b) && value <= std::max(a, b);
}

bool IsInBox(const KZemVector4& point, const KZemVector4& a, const KZemVector4& b)
{
    return IsBetween(point.x, a.x, b.x) && IsBetween(point.y, a.y, b.y);
}

/// Returns a positive number if `point` is to the left of the line from `from` to `to`, and a negative one if
/// it is to the right.
double GetSide(const KZemVector4& from, const KZemVector4& to, const KZemVector4& point)
{
    return (to - from).CrossProduct(point - from).z;
}

KZemVector4 GetDirection(const KZemVector4& from, const KZemVector4& to)
{
    KZemVector4 direction = to - from;
    direction.Normalize();
    return direction;
}

bool AreParallel(const KZemVector4& a, const KZemVector4& b)
{
    return a == b || a == -b;
}

/// A line that isn't vertical.
struct KLine {
    KLine(const KZemVector4& a, const KZemVector4& b)
        : mSlope((b.y - a.y) / (b.x - a.x)), mIntercept(a.y - mSlope * a.x)
    {
    }

    KZemVector4 At(double x) const { return {x, mSlope * x + mIntercept, 0}; }

    double mSlope;
    double mIntercept;
};

/// Whether the edge from `a` to `b` crosses the ray that leads upward from `point`. A vertex on the ray is
/// treated as if it were to the left of the ray. So where the polygon crosses the ray at a vertex, only one
/// of the two edges counts.
bool PassesOver(const KZemVector4& a, const KZemVector4& b, const KZemVector4& point)
{
    if ((a.x <= point.x) == (b.x <= point.x)) return false;
    return (a.x < b.x ? GetSide(a, b, point) : GetSide(b, a, point)) <= 0;
}

bool IsOnVerticalEdge(const KZemVector4& a, const KZemVector4& b, const KZemVector4& point)
{
    return HaveSameX(a, b) && HaveSameX(a, point) && IsBetween(point.y, a.y, b.y);
}

bool EndsWhereNextBegins(const KZemNurbsCurve& curve, const KZemNurbsCurve& next)
{
    const int count = curve.GetControlPointsCount();
    return count > 0 && next.GetControlPointsCount() > 0 &&
           curve.GetControlPoints()[count - 1] == next.GetControlPoints()[0];
}

}  // namespace

KZemBoundary::KZemBoundary(KZemSdkManager& manager, const char* name) : KZemGeometry(manager, name) {}

KZemBoundary::~KZemBoundary() = default;

void KZemBoundary::Construct(const KZemObject* from)
{
    KZemGeometry::Construct(from);
    // Create this property for each boundary here, and not in `ConstructProperties`, so that it isn't one of
    // the defaults of the class.
    KZemProperty::Create(this, sOuterFlag, DTBool, "", true);
}

KZemBoundary& KZemBoundary::operator=(const KZemBoundary& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    // Copy the curves before destroying any, since the two boundaries could share curves.
    const std::vector<KZemNurbsCurve*> replaced = KZemListSources<KZemNurbsCurve>(*this);
    CopyCurves(other);
    for (KZemNurbsCurve* curve : replaced) {
        DisconnectSrcObject(curve);
        KZemDestroyIfUnused(*curve);
    }
    KZemGeometry::operator=(other);
    return *this;
}

KZemObject* KZemBoundary::Clone(KZemObject* container, ECloneType type) const
{
    return CloneGeometry(*this, container, type);
}

void KZemBoundary::Reset()
{
    KZemTypedProperty<bool> isOuter = FindProperty(sOuterFlag);
    if (isOuter.IsValid()) isOuter.Set(false);
}

KString KZemBoundary::GetTypeName() const
{
    return "Boundary";
}

KStringList KZemBoundary::GetTypeFlags() const
{
    return KStringList();
}

KZemNodeAttribute::EAttributeType KZemBoundary::GetAttributeType() const
{
    return eBoundary;
}

// Curves.

void KZemBoundary::AddCurve(KZemNurbsCurve* curve)
{
    if (curve) ConnectSrcObject(curve);
}

int KZemBoundary::GetCurveCount() const
{
    return GetSrcObjectCount(KZemNurbsCurve::ClassId);
}

KZemNurbsCurve* KZemBoundary::GetCurve(int index)
{
    return KZemCheckedCast<KZemNurbsCurve>(GetSrcObject(KZemNurbsCurve::ClassId, index));
}

const KZemNurbsCurve* KZemBoundary::GetCurve(int index) const
{
    return const_cast<KZemBoundary*>(this)->GetCurve(index);
}

void KZemBoundary::ClearCurves()
{
    const KZemPropertyPage::KTeardown teardown;
    for (int i = GetCurveCount() - 1; i >= 0; --i) {
        if (KZemObject* curve = GetSrcObject(KZemNurbsCurve::ClassId, i)) curve->Destroy();
    }
}

void KZemBoundary::CopyCurves(const KZemBoundary& other)
{
    for (const KZemNurbsCurve* curve : KZemListSources<KZemNurbsCurve>(other)) {
        AddCurve(curve->TypedClone(nullptr, eDeepClone));
    }
}

bool KZemBoundary::IsValid(bool mustClose) const
{
    const auto curves = KZemListSources<KZemNurbsCurve>(*this);
    const bool isChain = curves.size() > 1;
    for (size_t i = 0; i < curves.size(); ++i) {
        const KZemNurbsCurve& curve = *curves[i];
        const KZemNurbsCurve& next = *curves[(i + 1) % curves.size()];
        if (curve.GetDimension() != KZemNurbsCurve::e2D) return false;
        if ((curve.GetType() == KZemNurbsCurve::eOpen) != isChain) return false;
        if (mustClose && isChain && curve.FullMultiplicity() && next.FullMultiplicity() &&
            !EndsWhereNextBegins(curve, next)) {
            return false;
        }
    }
    return !curves.empty();
}

// Tests in the x-y plane.

bool KZemBoundary::IsCounterClockwise() const
{
    std::vector<KZemVector4> points;
    for (const KZemNurbsCurve* curve : KZemSources<KZemNurbsCurve>(*this)) {
        const KZemVector4* first = curve->GetControlPoints();
        points.insert(points.end(), first, first + curve->GetControlPointsCount());
    }
    if (points.empty()) return false;

    // A loop is always convex at its rightmost point, so the turn at this point shows the direction of the
    // whole loop. If the loop has a vertical edge there, use the direction of this edge instead.
    const auto rightmost = std::max_element(
        points.begin(), points.end(), [](const KZemVector4& a, const KZemVector4& b) { return a.x < b.x; });
    std::rotate(points.begin(), rightmost, points.end());
    const KZemVector4 corner = points.front();
    points.push_back(corner);
    // Skip the vertical edge, and points that differ from the corner only by rounding, such as the ends of
    // adjacent curves. The line to such a point has no meaningful direction.
    const auto isAway = [&corner](const KZemVector4& point) { return point.x < corner.x && point != corner; };
    const auto next = std::find_if(points.begin(), points.end(), isAway);
    if (next == points.end()) return false;
    const auto previous = std::find_if(points.rbegin(), points.rend(), isAway);

    const double rise = std::prev(next)->y - std::prev(previous)->y;
    return std::fabs(rise) > kRounding ? rise > 0 : GetSide(corner, *previous, *next) <= 0;
}

bool KZemBoundary::IsPointInControlHull(const KZemVector4& point) const
{
    bool isInside = false;
    for (const KZemNurbsCurve* curve : KZemSources<KZemNurbsCurve>(*this)) {
        const KZemVector4* points = curve->GetControlPoints();
        for (int i = 1, count = curve->GetControlPointsCount(); i < count; ++i) {
            const KZemVector4& a = points[i];
            const KZemVector4& b = points[i - 1];
            if (PassesOver(a, b, point) || IsOnVerticalEdge(a, b, point)) isInside = !isInside;
        }
    }
    return isInside;
}

KZemVector4 KZemBoundary::ComputePointInBoundary() const
{
    const KZemNurbsCurve* first = GetCurve(0);
    const KZemNurbsCurve* last = GetCurve(GetCurveCount() - 1);
    if (!first || !last || first->GetControlPointsCount() < 2 || last->GetControlPointsCount() < 2) {
        return {0, 0, 0};
    }
    const KZemVector4* start = first->GetControlPoints();
    const KZemVector4* end = last->GetControlPoints() + last->GetControlPointsCount() - 1;
    const KZemVector4 ahead = GetDirection(start[0], start[1]);
    const KZemVector4 back = GetDirection(end[0], end[-1]);

    KZemVector4 bisector = (ahead + back) / 2.0;
    bisector.w = 0;
    bisector.Normalize();
    if (AreParallel(ahead, back)) {
        bisector = std::fabs(ahead.x) <= kRounding ? KZemVector4(1, 0, 0, 0)
                                                   : KZemVector4(-ahead.y, ahead.x, bisector.z, 0);
    }
    const KZemVector4 offset = bisector * kInset;
    return IsPointInControlHull(start[0] + offset) ? start[0] + offset : start[0] - offset;
}

bool KZemBoundary::LineSegmentIntersect(const KZemVector4& p1, const KZemVector4& p2, const KZemVector4& p3,
                                        const KZemVector4& p4) const
{
    if (AreParallel(GetDirection(p1, p2), GetDirection(p3, p4))) return false;
    KZemVector4 crossing;
    if (HaveSameX(p1, p2)) {
        crossing = KLine(p3, p4).At(p2.x);
    } else if (HaveSameX(p3, p4)) {
        crossing = KLine(p1, p2).At(p4.x);
    } else {
        const KLine a(p1, p2);
        const KLine b(p3, p4);
        // Calculate y from the horizontal segment if there is one. Because of rounding, the other line could
        // return a slightly different y, which would be outside the horizontal segment.
        crossing = (a.mSlope == 0 ? a : b).At((b.mIntercept - a.mIntercept) / (a.mSlope - b.mSlope));
    }
    return IsInBox(crossing, p1, p2) && IsInBox(crossing, p3, p4);
}

}  // namespace zemsdk_vq_infra
