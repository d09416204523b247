#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/geometry/nurbs_direction.h"

namespace zemsdk_vq_infra {

/// A NURBS curve, on its own or in the boundary of a trimmed surface. It only holds data.
///
/// The control points are (x, y, z, weight).
class ZEMSDK_API KZemNurbsCurve : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemNurbsCurve);

public:
    /// The form. With n control points and order k it has the knots and spans given here. Surfaces number
    /// their forms the other way round.
    enum EType : int {
        /// n + k knots, n - k + 1 spans.
        eOpen = 0,
        /// n + k + 1 knots, n - k + 2 spans.
        eClosed = 1,
        /// n + 2k - 1 knots, n spans.
        ePeriodic = 2,
    };

    /// The library keeps whatever number a file or the host gives it.
    enum EDimension : int {
        e2D = 2,
        e3D = 3,
    };

    /// Copies all but the rational flag.
    KZemNurbsCurve& operator=(const KZemNurbsCurve& other);
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
    EAttributeType GetAttributeType() const override;

    /// The degree plus 1; -1 until it is set.
    void SetOrder(int order) { mOrder = order; }
    int GetOrder() const { return mOrder; }

    void SetDimension(EDimension dimension) { mDimension = dimension; }
    EDimension GetDimension() const { return mDimension; }

    /// New points, with all knots 0. A negative count gives none.
    void InitControlPoints(int count, EType type);
    using KZemGeometry::InitControlPoints;
    EType GetType() const { return mType; }

    /// -1 without control points.
    int GetSpanCount() const;
    int GetKnotCount() const;
    /// For reading and writing; null when the count is below 1. Ask again after a new order or a new number
    /// of points.
    double* GetKnotVector() const { return ContentEnsure() ? mKnots.Get(GetKnotCount()) : nullptr; }

    bool IsPolyline() const { return mOrder == 2; }
    /// Whether the knots between the first and the last come in runs as long as the degree, which makes the
    /// curve a chain of Bezier segments.
    bool IsBezier() const;
    /// Whether the first k knots are equal, and the last k - 1, for order k.
    bool FullMultiplicity() const;
    /// Whether a weight is further than 1e-6 from 1, or no number.
    bool IsRational() const;

    /// What a file said of the curve. `IsRational` goes by the weights alone.
    void SetRationalFlag(bool isRational) { mRationalFlag = isRational; }
    bool GetRationalFlag() const { return mRationalFlag; }

protected:
    void Destruct(bool recursive, bool dependents) override;
    /// Drops the knots and the order.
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
