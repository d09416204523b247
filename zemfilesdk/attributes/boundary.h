#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemNurbsCurve;

/// A closed loop of two-dimensional NURBS curves in the parameter space of a trimmed surface.
///
/// The curves are its sources, in the order of their connections. They outlive it; `ClearCurves` destroys
/// them.
class ZEMSDK_API KZemBoundary : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemBoundary);

public:
    /// The name of the bool property that marks the first boundary of a trim region.
    static constexpr const char* sOuterFlag = "OuterBoundary";

    /// This boundary's curves are destroyed, and copies of the other's take their place.
    KZemBoundary& operator=(const KZemBoundary& other);
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Clears the outer flag.
    void Reset();

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
    EAttributeType GetAttributeType() const override;

    // Curves.

    void AddCurve(KZemNurbsCurve* curve);
    int GetCurveCount() const;
    /// Null out of range.
    KZemNurbsCurve* GetCurve(int index);
    const KZemNurbsCurve* GetCurve(int index) const;
    void ClearCurves();
    /// Adds deep clones of the other's curves.
    void CopyCurves(const KZemBoundary& other);

    /// Whether it is one two-dimensional curve that isn't open, or several that are. With `mustClose`, a
    /// curve must also end where the next begins, if both have full multiplicity.
    bool IsValid(bool mustClose = true) const;

    // Tests in the x-y plane. They look at the control polygons, not at the curves.

    /// False when all points have the same x.
    bool IsCounterClockwise() const;
    /// No edge is added between two curves, or from the last point to the first. A point on an edge may come
    /// out either way.
    bool IsPointInControlHull(const KZemVector4& point) const;
    /// A point 0.01 inside, next to where the last curve meets the first. The origin when either of the two
    /// has fewer than two points.
    KZemVector4 ComputePointInBoundary() const;
    /// Whether the segment from p1 to p2 meets that from p3 to p4, ends included. Parallel ones never do.
    bool LineSegmentIntersect(const KZemVector4& p1, const KZemVector4& p2, const KZemVector4& p3,
                              const KZemVector4& p4) const;

protected:
    void Construct(const KZemObject* from) override;
};

}  // namespace zemsdk_vq_infra
