#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemNurbsCurve;

/// A closed loop of two-dimensional NURBS curves in the parameter space of a trimmed surface.
///
/// The curves are sources of the boundary, in the order in which they were connected. Destroying the boundary
/// doesn't destroy its curves: call `ClearCurves` for that.
class ZEMSDK_API KZemBoundary : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemBoundary);

public:
    /// Name of a bool property. It is true for the outer boundary of a trim region, which comes first, and
    /// false for the holes in the region.
    static constexpr const char* sOuterFlag = "OuterBoundary";

    /// Replaces the curves of this boundary with copies of the curves in `other`. Destroys the replaced
    /// curves that no other geometry and no node uses.
    KZemBoundary& operator=(const KZemBoundary& other);
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Sets the property "OuterBoundary" to false. Doesn't remove any curves.
    void Reset();

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
    EAttributeType GetAttributeType() const override;

    // Curves.

    void AddCurve(KZemNurbsCurve* curve);
    int GetCurveCount() const;
    /// Returns null if the index is out of range.
    KZemNurbsCurve* GetCurve(int index);
    const KZemNurbsCurve* GetCurve(int index) const;
    /// Destroys all curves of the boundary.
    void ClearCurves();
    /// Adds deep clones of the curves in `other`.
    void CopyCurves(const KZemBoundary& other);

    /// Whether the curves can form a loop: either a single curve that isn't open, or several open curves. All
    /// curves must be two-dimensional. If `mustClose` is true, each open curve must also end where the next
    /// one begins. This is only checked if both curves have full multiplicity, and so pass through their
    /// first and last control points.
    bool IsValid(bool mustClose = true) const;

    // Tests in the x-y plane. They use the straight lines between the control points instead of the exact
    // curves.

    /// Whether the loop runs counter-clockwise. Returns false if all control points have the same x.
    bool IsCounterClockwise() const;
    /// Whether the point is inside the polygon that the control points form. The result for a point on an
    /// edge is arbitrary. Gaps aren't closed, so each curve must end where the next one begins.
    bool IsPointInControlHull(const KZemVector4& point) const;
    /// Returns a point inside the boundary, at a distance of 0.01 from the start of the first curve. Returns
    /// the origin if the first or the last curve has fewer than two control points.
    KZemVector4 ComputePointInBoundary() const;
    /// Whether the line segment from `p1` to `p2` crosses or touches the one from `p3` to `p4`. Returns false
    /// for parallel segments, even if they overlap.
    bool LineSegmentIntersect(const KZemVector4& p1, const KZemVector4& p2, const KZemVector4& p3,
                              const KZemVector4& p4) const;

protected:
    void Construct(const KZemObject* from) override;
};

}  // namespace zemsdk_vq_infra
