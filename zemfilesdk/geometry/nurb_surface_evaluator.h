#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/surface_evaluator.h"

namespace zemsdk_vq_infra {

/// Samples a rational B-spline surface of any order. Each knot span that isn't empty gets as many samples as
/// the step says; strides and basis matrices play no part.
///
/// With n control points and order k, an open direction reads n + k knots and a closed one n + 2k - 1. The
/// weights of a mapping are the basis functions times the control point's weight: they add up to 1 only after
/// `KZemWeightedMapping::Normalize`.
class ZEMSDK_API KZEMNURBSurfaceEvaluator : public KZEMSurfaceEvaluator {
public:
    /// The kinds of `SetArray`. All others are ignored.
    enum EArrayKind : int {
        /// One for each control point, whose own fourth value isn't read. Without them all are 1.
        eWeights = 0,
        eUKnots = 1,
        eVKnots = 2,
        /// Three doubles for each control point, which every evaluation overwrites. Without it the evaluator
        /// uses a buffer of its own.
        eWorkBuffer = 5,
    };

    void SetArray(int kind, double* array) override;

    /// Spans times step, plus 1 when open; at most `UINT_MAX`. A direction without a span is not evaluated.
    unsigned int GetUVertexCount() override;
    unsigned int GetVVertexCount() override;

    void ComputeUBasis() override;
    void ComputeVBasis() override;
    /// No two spans share their products, so these three store none: they are formed while summing.
    void ComputeBasisProducts() override;
    void ComputeUSlopeProducts() override;
    void ComputeVSlopeProducts() override;
    void ComputeRationalTerms() override;
    void EvaluatePoints() override;
    void EvaluateWeightedMapping(KZemWeightedMapping* mapping) override;

    /// The intervals longer than 1e-8, without the first and the last order - 1.
    static unsigned int CountKnotSpans(const double* knots, unsigned int knotCount, unsigned int order);
    /// The basis function of control point `index`, which reads `order` + 1 knots from that index on.
    static double NurbsBasis(double t, unsigned int index, unsigned int order, const double* knots);
    static double NurbsBasisDerivative(double t, unsigned int index, unsigned int order, const double* knots);

protected:
    bool HasBasisChanged() const override;

private:
    /// What a direction has beside its rows of values and slopes.
    struct KSpans {
        const double* mKnots = nullptr;
        /// For each entry of those rows, its column or row of control points.
        std::vector<unsigned int> mLines;
        size_t mSampleCount = 0;

        // What the tables were made from.
        std::array<unsigned int, 4> mTableLayout = {};
        std::vector<double> mTableKnots;
    };

    static size_t CountKnots(const KDirection& direction, const KSpans& spans);
    static unsigned int CountVertices(const KDirection& direction, const KSpans& spans);
    static bool AreTablesCurrent(const KDirection& direction, const KSpans& spans);
    static void ComputeBasis(KDirection& direction, KSpans& spans);
    /// Leaves the `count` functions from `knots[0]` on at the start of `values`, and likewise their slopes.
    static void ComputeFunctions(double t, size_t count, size_t order, const double* knots,
                                 std::vector<double>& values, std::vector<double>& slopes);

    /// Calls `store(index, sum, U derivative, V derivative)` for each surface point, over a grid with `kSize`
    /// doubles for each control point.
    template <size_t kSize, class Store>
    void SumOverGrid(const double* grid, Store store) const;
    size_t CountControlPoints() const { return size_t(mU.mCount) * mV.mCount; }
    double* GetWorkBuffer();

    KSpans mUSpans;
    KSpans mVSpans;
    const double* mWeights = nullptr;
    double* mWorkBuffer = nullptr;
    std::vector<double> mOwnWorkBuffer;

    /// For each surface point: the sum of the weights, and its U and V derivatives.
    std::vector<KTriple> mRationalTerms;
    /// The weights that they were made from.
    std::vector<double> mTableWeights;
};

/// Null when memory runs out. `KZEMSurfaceEvaluatorDestroy` destroys it.
ZEMSDK_API KZEMNURBSurfaceEvaluator* KZEMNURBSurfaceEvaluatorCreate(unsigned int uOrder, unsigned int vOrder);

}  // namespace zemsdk_vq_infra
