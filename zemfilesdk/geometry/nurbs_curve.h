#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/geometry/nurbs_direction.h"

namespace zemsdk_vq_infra {

/// A NURBS curve. It can be independent, on a surface, or part of the boundary of a trimmed surface. This
/// class only stores the curve. A control point consists of x, y, z and its weight.
class ZEMSDK_API KZemNurbsCurve : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemNurbsCurve);

public:
    /// Whether the curve is open, closed or periodic. `eOpen` and `ePeriodic` have other values than in
    /// `KZemNurb::ENurbType`, so don't cast one type to the other.
    enum EType : int {
        /// With n control points and order k, the curve has n + k knots and n - k + 1 spans.
        eOpen = 0,
        /// With n control points and order k, the curve has n + k + 1 knots and n - k + 2 spans.
        eClosed = 1,
        /// With n control points and order k, the curve has n + 2k - 1 knots and n spans.
        ePeriodic = 2,
    };

    /// What the control points contain: positions in space (`e3D`), or U and V of the surface that the curve
    /// is on (`e2D`). Files and hosts can also set other values, which the library keeps.
    enum EDimension : int {
        e2D = 2,
        e3D = 3,
    };

    /// Copies everything except the flag that `SetRationalFlag` sets.
    KZemNurbsCurve& operator=(const KZemNurbsCurve& other);
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
    EAttributeType GetAttributeType() const override;

    /// Sets the order: the degree plus 1. The default is -1.
    void SetOrder(int order) { mOrder = order; }
    int GetOrder() const { return mOrder; }

    void SetDimension(EDimension dimension) { mDimension = dimension; }
    EDimension GetDimension() const { return mDimension; }

    /// Creates `count` new control points and sets all knots to 0. A negative count means 0.
    void InitControlPoints(int count, EType type);
    using KZemGeometry::InitControlPoints;
    EType GetType() const { return mType; }

    /// Returns the number of knot spans, or -1 if there are no control points.
    int GetSpanCount() const;
    int GetKnotCount() const;
    /// Returns the knots, which you can change, or null if there are none. Call this again after changing the
    /// order or the number of control points, since the old pointer can be invalid.
    double* GetKnotVector() const { return ContentEnsure() ? mKnots.Get(GetKnotCount()) : nullptr; }

    bool IsPolyline() const { return mOrder == 2; }
    /// Whether the curve consists of Bezier segments. This is the case if the knots between the first and the
    /// last one form groups of equal values, and the size of each group is the degree.
    bool IsBezier() const;
    /// Whether the first k knots are equal, and also the last k - 1 knots, where k is the order.
    bool FullMultiplicity() const;
    /// Whether any weight is NaN or differs from 1 by more than 1e-6.
    bool IsRational() const;

    /// Stores the flag "Rational" of a native file. `IsRational` and writers ignore it, and check the weights
    /// instead.
    void SetRationalFlag(bool isRational) { mRationalFlag = isRational; }
    bool GetRationalFlag() const { return mRationalFlag; }

protected:
    void Destruct(bool recursive, bool dependents) override;
    /// Removes the knots and resets the order to -1.
    void Reset();

private:
    static constexpr int kNoOrder = -1;

    bool mRationalFlag = true;
    KZemKnotVector mKnots;
    EType mType = eOpen;
    int mOrder = kNoOrder;
    EDimension mDimension = e3D;
};

}  // namespace zemsdk_vq_infra
