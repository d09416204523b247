#include "zemfilesdk/geometry/nurb_surface_evaluator.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <new>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"

namespace zemsdk_vq_infra {

namespace {

/// The number of doubles for each control point in the work buffer.
constexpr unsigned int kWorkPointSize = 3;

/// Whether `copy` contains exactly these values. Compares the bits, since a NaN isn't equal to itself and
/// would always look like a change.
bool IsCopyOf(const std::vector<double>& copy, const double* values, size_t count)
{
    return copy.size() == count &&
           (count == 0 || std::memcmp(copy.data(), values, count * sizeof(double)) == 0);
}

}  // namespace

void KZEMNURBSurfaceEvaluator::SetArray(int kind, double* array)
{
    if (kind == eWorkBuffer) mWorkBuffer = array;
    if (kind == eWeights) {
        // `HasBasisChanged` detects changed weights, but can't detect that the array has been removed. So set
        // the flag in this case.
        mHasBasisChanged |= mWeights && !array;
        mWeights = array;
    }
    if (kind == eUKnots || kind == eVKnots) {
        (kind == eUKnots ? mUSpans : mVSpans).mKnots = array;
        mHasBasisChanged = true;
    }
}

// Knots and basis functions.

unsigned int KZEMNURBSurfaceEvaluator::CountKnotSpans(const double* knots, unsigned int knotCount,
                                                      unsigned int order)
{
    if (!knots || order == 0) return 0;
    unsigned int spans = 0;
    for (size_t i = order - 1; i + order < knotCount; ++i) spans += knots[i + 1] - knots[i] > kTolerance;
    return spans;
}

// Uses the Cox-de Boor recursion, starting with order 1. The results for each order replace those for the
// previous order in `values` and `slopes`.
void KZEMNURBSurfaceEvaluator::ComputeFunctions(double t, size_t count, size_t order, const double* knots,
                                                std::vector<double>& values, std::vector<double>& slopes)
{
    const size_t intervals = count + std::max<size_t>(order, 1) - 1;
    values.resize(intervals);
    slopes.assign(intervals, 0);
    for (size_t i = 0; i < intervals; ++i) values[i] = knots[i] <= t && t < knots[i + 1] ? 1 : 0;

    for (size_t k = 2; k <= order; ++k) {
        for (size_t i = 0; i + k <= intervals; ++i) {
            double value = 0;
            double slope = 0;
            if (const double rise = knots[i + k - 1] - knots[i]; rise > kTolerance) {
                value = values[i] * (t - knots[i]) / rise;
                slope = (values[i] + (t - knots[i]) * slopes[i]) / rise;
            }
            if (const double fall = knots[i + k] - knots[i + 1]; fall > kTolerance) {
                value += values[i + 1] * (knots[i + k] - t) / fall;
                slope += ((knots[i + k] - t) * slopes[i + 1] - values[i + 1]) / fall;
            }
            values[i] = value;
            slopes[i] = slope;
        }
    }
}

double KZEMNURBSurfaceEvaluator::NurbsBasis(double t, unsigned int index, unsigned int order,
                                            const double* knots)
{
    std::vector<double> values, slopes;
    ComputeFunctions(t, 1, order, knots + index, values, slopes);
    return values[0];
}

double KZEMNURBSurfaceEvaluator::NurbsBasisDerivative(double t, unsigned int index, unsigned int order,
                                                      const double* knots)
{
    std::vector<double> values, slopes;
    ComputeFunctions(t, 1, order, knots + index, values, slopes);
    return slopes[0];
}

size_t KZEMNURBSurfaceEvaluator::CountKnots(const KDirection& direction, const KSpans& spans)
{
    if (!spans.mKnots || direction.mOrder == 0 || direction.mCount == 0) return 0;
    const uint64_t count =
        uint64_t(direction.mCount) + direction.mOrder + (direction.IsClosed() ? direction.mOrder - 1 : 0);
    // No geometry has more knots than `INT_MAX`, so the order must be wrong.
    return count <= INT_MAX ? count : 0;
}

unsigned int KZEMNURBSurfaceEvaluator::CountVertices(const KDirection& direction, const KSpans& spans)
{
    const uint64_t spanCount =
        CountKnotSpans(spans.mKnots, unsigned(CountKnots(direction, spans)), direction.mOrder);
    return unsigned(std::min<uint64_t>(spanCount * direction.mStep + !direction.IsClosed(), UINT_MAX));
}

unsigned int KZEMNURBSurfaceEvaluator::GetUVertexCount()
{
    return CountVertices(mU, mUSpans);
}

unsigned int KZEMNURBSurfaceEvaluator::GetVVertexCount()
{
    return CountVertices(mV, mVSpans);
}

// Tables of basis functions.

bool KZEMNURBSurfaceEvaluator::AreTablesCurrent(const KDirection& d, const KSpans& spans)
{
    return spans.mTableLayout == std::array{d.mClosed, d.mOrder, d.mStep, d.mCount} &&
           IsCopyOf(spans.mTableKnots, spans.mKnots, CountKnots(d, spans));
}

bool KZEMNURBSurfaceEvaluator::HasBasisChanged() const
{
    return mHasBasisChanged || !AreTablesCurrent(mU, mUSpans) || !AreTablesCurrent(mV, mVSpans) ||
           (mWeights && !IsCopyOf(mTableWeights, mWeights, CountControlPoints()));
}

void KZEMNURBSurfaceEvaluator::ComputeBasis(KDirection& direction, KSpans& spans)
{
    const double* knots = spans.mKnots;
    const size_t knotCount = CountKnots(direction, spans);
    const size_t order = direction.mOrder;
    spans.mTableLayout = {direction.mClosed, direction.mOrder, direction.mStep, direction.mCount};
    spans.mTableKnots.assign(knots, knots + knotCount);
    spans.mLines.clear();
    spans.mSampleCount = 0;
    direction.mValues.clear();
    direction.mSlopes.clear();

    std::vector<double> values, slopes;
    unsigned int spansLeft = CountKnotSpans(knots, unsigned(knotCount), direction.mOrder);
    for (size_t first = 0; spansLeft > 0; ++first) {
        const double start = knots[first + order - 1];
        const double end = knots[first + order];
        if (!(end - start > kTolerance)) continue;
        --spansLeft;

        // All basis functions are 0 at a repeated last knot, so the last sample of an open direction has to
        // be slightly before the end of the span. For this purpose, `spacing` is slightly reduced. If the
        // knots are large numbers, rounding can undo this reduction, so `limit` also keeps the sample before
        // the end.
        const double spacing = (end - start) / (direction.mStep + kTolerance);
        const double limit = std::nextafter(end, start);
        const size_t samples = size_t(direction.mStep) + (spansLeft == 0 && !direction.IsClosed());
        for (size_t q = 0; q < samples; ++q, ++spans.mSampleCount) {
            ComputeFunctions(std::min(start + double(q) * spacing, limit), order, order, knots + first,
                             values, slopes);
            for (size_t a = 0; a < order; ++a) {
                direction.mValues.push_back(values[a]);
                direction.mSlopes.push_back(slopes[a]);
                spans.mLines.push_back(unsigned((first + a) % direction.mCount));
            }
        }
    }
}

void KZEMNURBSurfaceEvaluator::ComputeUBasis()
{
    // The new basis functions make `mRationalTerms` outdated. Set the flag, so that `Prepare` updates it.
    mHasBasisChanged = true;
    ComputeBasis(mU, mUSpans);
}

void KZEMNURBSurfaceEvaluator::ComputeVBasis()
{
    mHasBasisChanged = true;
    ComputeBasis(mV, mVSpans);
}

void KZEMNURBSurfaceEvaluator::ComputeBasisProducts() {}

void KZEMNURBSurfaceEvaluator::ComputeUSlopeProducts() {}

void KZEMNURBSurfaceEvaluator::ComputeVSlopeProducts() {}

template <size_t kSize, class Store>
void KZEMNURBSurfaceEvaluator::SumOverGrid(const double* grid, Store store) const
{
    using KSum = std::array<double, kSize>;
    const size_t rowSize = mU.mCount * kSize;
    // Skip columns of control points that don't affect any sample. If knots are repeated often, there can be
    // many such columns.
    std::vector<bool> isReached(mU.mCount);
    for (const unsigned int column : mUSpans.mLines) isReached[column] = true;
    std::vector<size_t> reached;
    for (size_t n = 0; n < rowSize; ++n) {
        if (isReached[n / kSize]) reached.push_back(n);
    }

    // All samples in a row have the same V, so they are on one curve. First calculate the control points of
    // this curve, then evaluate it for each column.
    std::vector<double> curve(rowSize), curveSlopes(rowSize);
    for (size_t j = 0, index = 0; j < mVSpans.mSampleCount; ++j) {
        for (const size_t n : reached) curve[n] = curveSlopes[n] = 0;
        for (size_t b = j * mV.mOrder; b < (j + 1) * mV.mOrder; ++b) {
            const double* row = grid + mVSpans.mLines[b] * rowSize;
            for (const size_t n : reached) {
                curve[n] += mV.mValues[b] * row[n];
                curveSlopes[n] += mV.mSlopes[b] * row[n];
            }
        }
        for (size_t i = 0; i < mUSpans.mSampleCount; ++i) {
            KSum sum = {}, du = {}, dv = {};
            for (size_t a = i * mU.mOrder; a < (i + 1) * mU.mOrder; ++a) {
                const size_t point = mUSpans.mLines[a] * kSize;
                for (size_t axis = 0; axis < kSize; ++axis) {
                    sum[axis] += mU.mValues[a] * curve[point + axis];
                    du[axis] += mU.mSlopes[a] * curve[point + axis];
                    dv[axis] += mU.mValues[a] * curveSlopes[point + axis];
                }
            }
            store(index++, sum, du, dv);
        }
    }
}

void KZEMNURBSurfaceEvaluator::ComputeRationalTerms()
{
    if (!AreTablesCurrent(mU, mUSpans)) ComputeUBasis();
    if (!AreTablesCurrent(mV, mVSpans)) ComputeVBasis();
    mTableWeights.assign(CountControlPoints(), 1);
    if (mWeights) std::copy_n(mWeights, mTableWeights.size(), mTableWeights.begin());
    mRationalTerms.resize(mUSpans.mSampleCount * mVSpans.mSampleCount);
    SumOverGrid<1>(mTableWeights.data(),
                   [this](size_t index, const auto& sum, const auto& du, const auto& dv) {
                       mRationalTerms[index] = {sum[0], du[0], dv[0]};
                   });
}

// Evaluation.

double* KZEMNURBSurfaceEvaluator::GetWorkBuffer()
{
    if (mWorkBuffer) return mWorkBuffer;
    mOwnWorkBuffer.resize(CountControlPoints() * kWorkPointSize);
    return mOwnWorkBuffer.data();
}

void KZEMNURBSurfaceEvaluator::EvaluatePoints()
{
    if (!Prepare()) return;
    double* weighted = GetWorkBuffer();
    for (size_t i = 0; i < mTableWeights.size(); ++i) {
        for (size_t axis = 0; axis < kWorkPointSize; ++axis) {
            weighted[i * kWorkPointSize + axis] = mControlPoints[i * kPointSize + axis] * mTableWeights[i];
        }
    }

    BeginPoints(mUSpans.mSampleCount, mVSpans.mSampleCount);
    SumOverGrid<kWorkPointSize>(weighted, [this](size_t index, KTriple point, KTriple du, KTriple dv) {
        const auto [weight, weightDu, weightDv] = mRationalTerms[index];
        for (size_t axis = 0; axis < point.size(); ++axis) {
            point[axis] /= weight;
            du[axis] = (du[axis] - point[axis] * weightDu) / weight;
            dv[axis] = (dv[axis] - point[axis] * weightDv) / weight;
        }
        StorePoint(index, point, du, dv);
    });
    FixDegenerateNormals();
}

void KZEMNURBSurfaceEvaluator::EvaluateWeightedMapping(KZemWeightedMapping* mapping)
{
    if (!mapping || !Prepare() || mRationalTerms.empty()) return;
    double* base = GetWorkBuffer();
    for (size_t i = 0; i < mTableWeights.size(); ++i) {
        std::fill_n(base + i * kWorkPointSize, kWorkPointSize, mTableWeights[i]);
    }

    // `points` contains the control points that affect a surface point, in rows of at least four.
    // `GetPatchWeights` expects sixteen control points at a time, so the size is rounded up to a multiple of
    // sixteen. Unused entries have no effect, since their basis functions in `products` are 0.
    const size_t width = std::max(mU.mOrder, 4u);
    const size_t size = (width * mV.mOrder + kPatchPoints - 1) / kPatchPoints * kPatchPoints;
    std::vector<const double*> points(size, base);
    std::vector<double> products(size, 0);
    std::vector<double> factors(size, 1);

    for (size_t index = 0; index < mRationalTerms.size(); ++index) {
        const size_t u = index % mUSpans.mSampleCount * mU.mOrder;
        const size_t v = index / mUSpans.mSampleCount * mV.mOrder;
        for (size_t b = 0; b < mV.mOrder; ++b) {
            for (size_t a = 0; a < mU.mOrder; ++a) {
                const size_t point = size_t(mVSpans.mLines[v + b]) * mU.mCount + mUSpans.mLines[u + a];
                points[b * width + a] = base + point * kWorkPointSize;
                products[b * width + a] = mU.mValues[u + a] * mV.mValues[v + b];
                factors[b * width + a] = mTableWeights[point];
            }
        }
        for (size_t n = 0; n < size; n += kPatchPoints) {
            double weights[kPatchPoints];
            int indices[kPatchPoints];
            GetPatchWeights(base, &points[n], kWorkPointSize, &products[n], &factors[n], weights, indices);
            AddPatchWeights(mapping, weights, indices, int(index));
        }
    }
}

KZEMNURBSurfaceEvaluator* KZEMNURBSurfaceEvaluatorCreate(unsigned int uOrder, unsigned int vOrder)
{
    auto* evaluator = new (std::nothrow) KZEMNURBSurfaceEvaluator;
    if (!evaluator) return KThrowOnAllocFailure::ReturnNullOrThrow();
    evaluator->SetUOrder(uOrder);
    evaluator->SetVOrder(vOrder);
    return evaluator;
}

}  // namespace zemsdk_vq_infra
