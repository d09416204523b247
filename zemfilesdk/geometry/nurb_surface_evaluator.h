#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/surface_evaluator.h"

namespace zemsdk_vq_infra {

/// Evaluates a NURBS surface of any order. The step is the number of samples for each knot span that isn't
/// empty. Strides and basis matrices are ignored.
///
/// With n control points and order k, the evaluator reads n + k knots in an open direction, and n + 2k - 1
/// knots in a closed one.
///
/// If you pass a mapping to `Evaluate`, the weight of a control point for a surface point is the control
/// point's own weight multiplied by its basis functions. Call `KZemWeightedMapping::Normalize` if the weights
/// for each surface point have to add up to 1.
class ZEMSDK_API KZEMNURBSurfaceEvaluator : public KZEMSurfaceEvaluator {
public:
    /// The arrays that `SetArray` accepts. Other values are ignored.
    enum EArrayKind : int {
        /// The weights of the control points. The evaluator doesn't read them from the control points
        /// themselves. Without this array, all weights are 1.
        eWeights = 0,
        eUKnots = 1,
        eVKnots = 2,
        /// A buffer for intermediate results, with three doubles for each control point. Without this array,
        /// the evaluator allocates a buffer.
        eWorkBuffer = 5,
    };

    void SetArray(int kind, double* array) override;

    /// Returns the number of samples in the direction, at most `UINT_MAX`. This is the number of knot spans
    /// that aren't empty, times the step, plus 1 if the direction is open. If all spans are empty, the result
    /// can be 1, but no points are written.
    unsigned int GetUVertexCount() override;
    unsigned int GetVVertexCount() override;

    void ComputeUBasis() override;
    void ComputeVBasis() override;
    /// `ComputeBasisProducts`, `ComputeUSlopeProducts` and `ComputeVSlopeProducts` do nothing in this class.
    /// The products are different in each knot span, so tables of them would save no time.
    void ComputeBasisProducts() override;
    void ComputeUSlopeProducts() override;
    void ComputeVSlopeProducts() override;
    void ComputeRationalTerms() override;
    void EvaluatePoints() override;
    void EvaluateWeightedMapping(KZemWeightedMapping* mapping) override;

    /// Returns the number of knot spans that are longer than 1e-8. Ignores the first and the last `order - 1`
    /// spans, which aren't part of the surface.
    static unsigned int CountKnotSpans(const double* knots, unsigned int knotCount, unsigned int order);
    /// Returns the basis function of the control point `index`, evaluated at the parameter `t`. Reads
    /// `order + 1` knots, starting at `index`.
    static double NurbsBasis(double t, unsigned int index, unsigned int order, const double* knots);
    /// Like `NurbsBasis`, but returns the derivative of the basis function.
    static double NurbsBasisDerivative(double t, unsigned int index, unsigned int order, const double* knots);

protected:
    bool HasBasisChanged() const override;

private:
    /// The additional data of a NURBS surface in one direction, U or V.
    struct KSpans {
        const double* mKnots = nullptr;
        /// For each entry of `KDirection::mValues`, the column (U) or row (V) of control points to which the
        /// basis function belongs.
        std::vector<unsigned int> mLines;
        size_t mSampleCount = 0;

        // The settings and knots for which the tables of basis functions were calculated.
        std::array<unsigned int, 4> mTableLayout = {};
        std::vector<double> mTableKnots;
    };

    static size_t CountKnots(const KDirection& direction, const KSpans& spans);
    static unsigned int CountVertices(const KDirection& direction, const KSpans& spans);
    static bool AreTablesCurrent(const KDirection& direction, const KSpans& spans);
    static void ComputeBasis(KDirection& direction, KSpans& spans);
    /// Calculates the values and derivatives of `count` successive basis functions at the parameter `t`. The
    /// first function starts at `knots[0]`. The results are the first `count` entries of `values` and
    /// `slopes`, which can be longer.
    static void ComputeFunctions(double t, size_t count, size_t order, const double* knots,
                                 std::vector<double>& values, std::vector<double>& slopes);

    /// Calls `store(index, sum, uDerivative, vDerivative)` for each surface point. `grid` contains `kSize`
    /// values for each control point. `sum` is the sum of these values, each multiplied by the basis
    /// functions of its control point. The derivatives are those of `sum`.
    template <size_t kSize, class Store>
    void SumOverGrid(const double* grid, Store store) const;
    size_t CountControlPoints() const { return size_t(mU.mCount) * mV.mCount; }
    double* GetWorkBuffer();

    KSpans mUSpans;
    KSpans mVSpans;
    const double* mWeights = nullptr;
    double* mWorkBuffer = nullptr;
    std::vector<double> mOwnWorkBuffer;

    /// For each surface point, the interpolated weight and its U and V derivatives. The interpolated weight
    /// is the sum of the control points' weights, each multiplied by the basis functions of its control
    /// point.
    std::vector<KTriple> mRationalTerms;
    /// The weights of the control points for which `mRationalTerms` was calculated.
    std::vector<double> mTableWeights;
};

/// Creates an evaluator for a NURBS surface. Returns null if there isn't enough memory. Call
/// `KZEMSurfaceEvaluatorDestroy` to destroy it.
ZEMSDK_API KZEMNURBSurfaceEvaluator* KZEMNURBSurfaceEvaluatorCreate(unsigned int uOrder, unsigned int vOrder);

}  // namespace zemsdk_vq_infra
