/*
 * Evaluates a surface made of cubic patches over a grid of control points, and writes the points
 * and normals of the vertices into buffers of the caller. `Prepare` first brings the tables of
 * basis functions and the flags for degenerate borders up to date, but only repeats what the
 * setters marked as changed. `VisitPoints` then pairs each vertex with sixteen control points and
 * a place in these tables. Both the calculation of points and the weighted mapping run on it, so
 * their vertex numbers agree. The normals of collapsed borders are replaced last, since they need
 * the derivatives of neighboring vertices.
 */
#include "zemfilesdk/geometry/surface_evaluator.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <new>

#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/base/throw_on_alloc_failure_p.h"

namespace zemsdk_vq_infra {

namespace {

/// The number of control points along each side of a patch.
constexpr size_t kSide = 4;

// The basis functions of one patch type, together with the layout of its patches along a
// direction.
struct KUniformBasis {
    // The number of control points that a patch needs. If it is below 4, the remaining rows of the
    // matrix are 0.
    unsigned int mOrder;
    // The number of control points from the start of one patch to the start of the next. Bezier
    // patches share their end points, so four points with a stride of 3 are followed by a patch
    // that starts at the fourth point.
    unsigned int mStride;
    // One row for each control point, with the factors of t^3, t^2, t and 1. For example, the row
    // -1, 3, -3, 1 is (1 - t)^3.
    double mMatrix[kSide * kSide];
};

// clang-format off
/// The basis functions of all patch types, in the order of `KZemPatch::EPatchType`.
constexpr KUniformBasis kBases[] = {
    {4, 3, {-1, 3, -3, 1,                     3, -6, 3, 0,          -3, 3, 0, 0,               1, 0, 0, 0}},
    {3, 2, {0, 1, -2, 1,                      0, -2, 2, 0,          0, 1, 0, 0,                0, 0, 0, 0}},
    {4, 1, {-0.5, 1, -0.5, 0,                 1.5, -2.5, 0, 1,      -1.5, 2, 0.5, 0,           0.5, -0.5, 0, 0}},
    {4, 1, {-1 / 6.0, 0.5, -0.5, 1 / 6.0,     0.5, -1, 0, 4 / 6.0,  -0.5, 0.5, 0.5, 1 / 6.0,   1 / 6.0, 0, 0, 0}},
    {2, 1, {0, 0, -1, 1,                      0, 0, 1, 0,           0, 0, 0, 0,                0, 0, 0, 0}},
};
// clang-format on

const KUniformBasis& FindBasis(KZemPatch::EPatchType type)
{
    // The conversion to `size_t` turns negative values into huge ones, so that they also end up as
    // linear instead of reading outside the table.
    return kBases[size_t(type) < std::size(kBases) ? type : KZemPatch::eLinear];
}

/// Multiplies the basis functions in U by those in V, and by `scale`. `u` and `v` have a row of four values
/// for each sample. Returns sixteen products for each pair of samples. The samples in U change fastest.
std::vector<double> Multiply(const std::vector<double>& u, const std::vector<double>& v, double scale)
{
    // In each block of sixteen, the index in U also changes fastest. For example, product 6
    // belongs to control point 2 in U and 1 in V. `VisitPoints` lists the control points in the
    // same order.
    std::vector<double> products;
    products.reserve(u.size() * v.size());
    for (size_t j = 0; j < v.size(); j += kSide) {
        for (size_t i = 0; i < u.size(); i += kSide) {
            for (size_t n = 0; n < kSide * kSide; ++n)
                products.push_back(u[i + n % kSide] * v[j + n / kSide] * scale);
        }
    }
    return products;
}

double GetLength(const std::array<double, 3>& v)
{
    return std::hypot(v[0], v[1], v[2]);
}

// Writes a x b to three doubles at `result`. The result is neither normalized nor checked for 0.
void StoreCross(double* result, const std::array<double, 3>& a, const std::array<double, 3>& b)
{
    result[0] = a[1] * b[2] - a[2] * b[1];
    result[1] = a[2] * b[0] - a[0] * b[2];
    result[2] = a[0] * b[1] - a[1] * b[0];
}

}  // namespace

// `SetBasis` marks the basis as changed, so the first `Prepare` fills the tables even if no other
// setter is called.
KZEMSurfaceEvaluator::KZEMSurfaceEvaluator()
{
    SetUBasisMatrix(kBases[KZemPatch::eBSpline].mMatrix);
    SetVBasisMatrix(kBases[KZemPatch::eBSpline].mMatrix);
}

KZEMSurfaceEvaluator::~KZEMSurfaceEvaluator() = default;

// Settings.

#define KZEM_DIRECTION_OPERATIONS(D)                                                                         \
    void KZEMSurfaceEvaluator::Set##D##Closed(unsigned int closed)                                           \
    {                                                                                                        \
        m##D.mClosed = closed;                                                                               \
    }                                                                                                        \
    void KZEMSurfaceEvaluator::Set##D##Step(unsigned int step)                                               \
    {                                                                                                        \
        m##D.mStep = step;                                                                                   \
        mHasBasisChanged = true;                                                                             \
    }                                                                                                        \
    void KZEMSurfaceEvaluator::Set##D##Stride(unsigned int stride)                                           \
    {                                                                                                        \
        m##D.mStride = stride;                                                                               \
        mHasBasisChanged = true;                                                                             \
    }                                                                                                        \
    void KZEMSurfaceEvaluator::Set##D##BasisMatrix(const double* matrix)                                     \
    {                                                                                                        \
        SetBasis(m##D, matrix);                                                                              \
    }                                                                                                        \
    void KZEMSurfaceEvaluator::Set##D##CardinalBasis(double tension)                                         \
    {                                                                                                        \
        SetCardinalBasis(m##D, tension);                                                                     \
    }                                                                                                        \
    unsigned int KZEMSurfaceEvaluator::Get##D##VertexCount()                                                 \
    {                                                                                                        \
        return CountVertices(m##D);                                                                          \
    }                                                                                                        \
    void KZEMSurfaceEvaluator::Compute##D##Basis()                                                           \
    {                                                                                                        \
        ComputeBasis(m##D);                                                                                  \
    }                                                                                                        \
    bool KZEMSurfaceEvaluator::Is##D##BottomDegenerate()                                                     \
    {                                                                                                        \
        if (mHaveControlPointsChanged) UpdateDegenerateBorders();                                            \
        return m##D.mIsBottomDegenerate;                                                                     \
    }                                                                                                        \
    bool KZEMSurfaceEvaluator::Is##D##TopDegenerate()                                                        \
    {                                                                                                        \
        if (mHaveControlPointsChanged) UpdateDegenerateBorders();                                            \
        return m##D.mIsTopDegenerate;                                                                        \
    }

// The step and the stride determine how many samples the tables have for a patch, so changing them
// makes the tables outdated. Closing a direction doesn't, since it only affects the number of
// patches and which control points they use. The queries for degenerate borders update the flags
// on demand, so they also work before an evaluation.
KZEM_DIRECTION_OPERATIONS(U)
KZEM_DIRECTION_OPERATIONS(V)

void KZEMSurfaceEvaluator::SetBasis(KDirection& direction, const double* matrix)
{
    // The matrix is copied, so the caller doesn't need to keep it.
    std::copy_n(matrix, direction.mBasis.size(), direction.mBasis.begin());
    mHasBasisChanged = true;
}

// With a tension of 1, `s` is 0.5 and the matrix equals the third entry of `kBases`. For any
// tension, a patch runs from its second control point (weights 0, 1, 0, 0 at t = 0) to its third
// one (0, 0, 1, 0 at t = 1). The tension only changes the slopes there.
void KZEMSurfaceEvaluator::SetCardinalBasis(KDirection& direction, double tension)
{
    const double s = tension / 2;
    // clang-format off
    const double matrix[] = {-s,    2 * s,     -s, 0,
                             2 - s, s - 3,     0,  1,
                             s - 2, 3 - 2 * s, s,  0,
                             s,     -s,        0,  0};
    // clang-format on
    SetBasis(direction, matrix);
    // The order and the stride have to match the matrix, since the direction might have been set
    // up for other basis functions before.
    direction.mOrder = kSide;
    direction.mStride = 1;
}

// Keeps only the pointer, so the array must stay valid as long as the evaluator uses it. The
// points are stored row by row, with U changing fastest, and are `kPointSize` doubles apart. After
// changing coordinates in place, call this again, so that the flags for degenerate borders are
// updated.
void KZEMSurfaceEvaluator::SetControlPoints(const double* points, unsigned int uCount, unsigned int vCount)
{
    mControlPoints = points;
    mU.mCount = uCount;
    mV.mCount = vCount;
    mHaveControlPointsChanged = true;
}

void KZEMSurfaceEvaluator::SetArray(int, double*) {}

// The buffer needs `kPointSize` doubles for each vertex, that is, for the product of the vertex
// counts in U and V. With null, no points are written.
void KZEMSurfaceEvaluator::SetOutputPoints(double* points)
{
    mOutputPoints = points;
}

// Needs a buffer of the same layout as the points. With null, no normals are written, and the
// correction of degenerate borders is skipped.
void KZEMSurfaceEvaluator::SetOutputNormals(double* normals)
{
    mOutputNormals = normals;
}

// Returns 0 if the direction has no complete patch. Example: 7 points with order 4, stride 3 and
// step 5 have (7 - 4) / 3 + 1 = 2 patches, so 6 intervals and, if open, 6 * 5 + 1 = 31 vertices. A
// closed direction has no extra vertex at the end, since it would coincide with the first one.
// Control points left over after the last complete patch are ignored.
unsigned int KZEMSurfaceEvaluator::CountVertices(const KDirection& d)
{
    if (d.mStep == 0 || d.mStride == 0 || d.mCount == 0 || (!d.IsClosed() && d.mCount < d.mOrder)) return 0;
    const uint64_t patches =
        d.IsClosed() ? d.mCount / d.mStride : uint64_t(d.mCount - d.mOrder) / d.mStride + 1;
    // The step counts vertices per control point interval, not per patch, hence the factor
    // `mStride`. Calculating with 64 bits and limiting both results keeps large settings from
    // wrapping around to a small count.
    const uint64_t intervals = std::min<uint64_t>(patches * d.mStride, UINT_MAX);
    return unsigned(std::min<uint64_t>(intervals * d.mStep + !d.IsClosed(), UINT_MAX));
}

// Tables of basis functions.

void KZEMSurfaceEvaluator::ComputeBasis(KDirection& direction)
{
    direction.mValues.clear();
    direction.mSlopes.clear();
    // A patch spans `mStride` intervals of `mStep` samples each. If there are none, the tables
    // stay empty. Nothing reads them then, since `CountVertices` returns 0 as well.
    const size_t samples = size_t(direction.mStep) * direction.mStride;
    if (samples == 0) return;
    double t = 0;
    // Includes both ends of the patch. For example, step 2 and stride 3 result in 7 samples, from
    // t = 0 to t = 1. The sample at the end is only needed for the last vertex of an open
    // direction.
    for (size_t i = 0; i <= samples; ++i, t += 1.0 / double(samples)) {
        for (size_t a = 0; a < kSide; ++a) {
            const double* c = &direction.mBasis[a * kSide];
            // Evaluates the cubic polynomial with Horner's method. The next line does the same for
            // its derivative by t.
            direction.mValues.push_back(((c[0] * t + c[1]) * t + c[2]) * t + c[3]);
            direction.mSlopes.push_back((3 * c[0] * t + 2 * c[1]) * t + c[2]);
        }
    }
}

void KZEMSurfaceEvaluator::ComputeBasisProducts()
{
    mValueProducts = Multiply(mU.mValues, mV.mValues, 1);
}

// The slopes are derivatives by t, which covers a whole patch. Dividing by the number of samples
// in a patch relates them to the distance between two samples, and 0.5 halves them. This scale
// also affects the length of the normals. The limit of 1 avoids a division by 0 if there are no
// samples.
void KZEMSurfaceEvaluator::ComputeUSlopeProducts()
{
    mUSlopeProducts = Multiply(mU.mSlopes, mV.mValues, 0.5 / std::max(double(mU.mStep) * mU.mStride, 1.0));
}

void KZEMSurfaceEvaluator::ComputeVSlopeProducts()
{
    mVSlopeProducts = Multiply(mU.mValues, mV.mSlopes, 0.5 / std::max(double(mV.mStep) * mV.mStride, 1.0));
}

void KZEMSurfaceEvaluator::ComputeRationalTerms() {}

// Returns false, without changing anything, if there are no control points. Otherwise, the tables
// and flags are up to date afterwards. Everything that calls `VisitPoints` has to call this first.
bool KZEMSurfaceEvaluator::Prepare()
{
    if (!mControlPoints || mU.mCount == 0 || mV.mCount == 0) return false;
    if (HasBasisChanged()) {
        // If memory runs out in the following functions, `mHasBasisChanged` stays true, so that the next call
        // repeats them.
        mHasBasisChanged = true;
        ComputeUBasis();
        ComputeVBasis();
        // The products are built from the values and slopes of both directions, so they have to
        // come after `ComputeUBasis` and `ComputeVBasis`.
        ComputeBasisProducts();
        ComputeUSlopeProducts();
        ComputeVSlopeProducts();
        ComputeRationalTerms();
        mHasBasisChanged = false;
    }
    // `FixDegenerateNormals` reads the flags directly, without the check that the public queries
    // do, so update them here.
    if (mHaveControlPointsChanged) UpdateDegenerateBorders();
    return true;
}

// Evaluation.

void KZEMSurfaceEvaluator::Evaluate(KZemWeightedMapping* mapping)
{
    if (!Prepare()) return;
    EvaluatePoints();
    if (mapping) EvaluateWeightedMapping(mapping);
}

// Calls `visit` for each vertex, row by row with U changing fastest. It gets the index of the
// vertex, pointers to its sixteen control points, and the offset of the sixteen matching products
// in the product tables.
template <class Visit>
void KZEMSurfaceEvaluator::VisitPoints(Visit visit) const
{
    // Where a column or row of vertices comes from: the sample within its patch, and the indices
    // of the control points of this patch along one direction.
    struct KSampleSource {
        size_t mSample;
        size_t mControlPoints[kSide];
    };
    const auto listSources = [](const KDirection& direction) {
        std::vector<KSampleSource> sources(CountVertices(direction));
        const size_t samples = size_t(direction.mStep) * direction.mStride;
        for (size_t i = 0; i < sources.size(); ++i) {
            // In an open direction, the last sample is the end of the last patch, since no other patch starts
            // there.
            const size_t patch = i / samples - (!direction.IsClosed() && i + 1 == sources.size());
            // Example: with 6 samples in a patch and 13 vertices in an open direction, vertex 6 is
            // sample 0 of patch 1, but vertex 12 is sample 6 of patch 1.
            sources[i].mSample = i - patch * samples;
            for (size_t a = 0; a < kSide; ++a) {
                // The remainder lets the last patches of a closed direction continue at the first
                // control points. For example, with 6 points and stride 3, patch 1 uses 3, 4, 5
                // and 0. In an open direction with an order below 4, it keeps the unneeded indices
                // valid. The built-in basis functions give these points the weight 0.
                sources[i].mControlPoints[a] = (patch * direction.mStride + a) % direction.mCount;
            }
        }
        return sources;
    };
    const std::vector<KSampleSource> columns = listSources(mU);
    // This is one more than the samples of a patch, since the tables include t = 1. It has to
    // match the order in which `Multiply` writes its blocks.
    const size_t samplesInRow = mU.mValues.size() / kSide;

    size_t index = 0;
    for (const KSampleSource& v : listSources(mV)) {
        for (const KSampleSource& u : columns) {
            const double* points[kPatchPoints];
            for (size_t n = 0; n < kPatchPoints; ++n) {
                const size_t point = v.mControlPoints[n / kSide] * mU.mCount + u.mControlPoints[n % kSide];
                points[n] = mControlPoints + point * kPointSize;
            }
            visit(index++, points, (v.mSample * samplesInRow + u.mSample) * kPatchPoints);
        }
    }
}

void KZEMSurfaceEvaluator::EvaluatePoints()
{
    if (!Prepare()) return;
    // `StorePoint` writes the derivatives by index, so the arrays need their full size before the
    // first visit.
    BeginPoints(CountVertices(mU), CountVertices(mV));
    VisitPoints([this](size_t index, const double* const* points, size_t offset) {
        KTriple point = {}, du = {}, dv = {};
        for (size_t n = 0; n < kPatchPoints; ++n) {
            for (size_t axis = 0; axis < point.size(); ++axis) {
                point[axis] += mValueProducts[offset + n] * points[n][axis];
                du[axis] += mUSlopeProducts[offset + n] * points[n][axis];
                dv[axis] += mVSlopeProducts[offset + n] * points[n][axis];
            }
        }
        StorePoint(index, point, du, dv);
    });
    FixDegenerateNormals();
}

void KZEMSurfaceEvaluator::BeginPoints(size_t columns, size_t rows)
{
    mUDerivatives.resize(columns * rows);
    mVDerivatives.resize(columns * rows);
    mColumns = columns;
    mRows = rows;
}

// Keeps the derivatives even if no normals are wanted. The normal is V x U, not U x V: if U runs
// along +X and V along +Y, it points to -Z. Its length isn't 1, but depends on the derivatives.
void KZEMSurfaceEvaluator::StorePoint(size_t index, const KTriple& point, const KTriple& uDerivative,
                                      const KTriple& vDerivative)
{
    mUDerivatives[index] = uDerivative;
    mVDerivatives[index] = vDerivative;
    if (mOutputPoints) std::copy(point.begin(), point.end(), mOutputPoints + index * kPointSize);
    if (mOutputNormals) StoreCross(mOutputNormals + index * kPointSize, vDerivative, uDerivative);
}

// Degenerate borders.

void KZEMSurfaceEvaluator::UpdateDegenerateBorders()
{
    // A line is a column (U) or a row (V) of `length` control points. `across` is the distance between
    // adjacent lines, and `along` the distance between adjacent points of a line. Both are numbers of
    // doubles.
    const auto update = [this](KDirection& direction, size_t across, size_t length, size_t along) {
        // Whether all points of a line coincide, apart from a tolerance. Adds up the distances
        // between neighbors instead of comparing the ends, so that a line from 0 to 5 and back to
        // 0 isn't mistaken for a point. A line with a single point counts as collapsed.
        const auto isCollapsed = [&](size_t line) {
            if (!mControlPoints || length == 0 || line >= direction.mCount) return false;
            for (size_t axis = 0; axis < KTriple().size(); ++axis) {
                const double* first = mControlPoints + line * across + axis;
                double distance = 0;
                for (size_t i = 1; i < length; ++i)
                    distance += std::abs(first[i * along] - first[(i - 1) * along]);
                // Written as a negation so that NaN coordinates don't count as collapsed.
                if (!(distance < kTolerance)) return false;
            }
            return true;
        };
        const size_t count = direction.mCount;
        // With some basis functions, such as cardinal splines, the surface starts at the second line instead
        // of the first. So check the second line too, unless the direction is so short that this line is also
        // close to the other end.
        const bool isLong = count > 3;
        direction.mIsBottomDegenerate = isCollapsed(0) || (isLong && isCollapsed(1));
        // If `count` is 0, the subtraction wraps around to a huge index, which `isCollapsed`
        // rejects.
        direction.mIsTopDegenerate = isCollapsed(count - 1) || (isLong && isCollapsed(count - 2));
    };
    const size_t rowSize = size_t(mU.mCount) * kPointSize;
    update(mU, kPointSize, mV.mCount, rowSize);
    update(mV, rowSize, mU.mCount, kPointSize);
    mHaveControlPointsChanged = false;
}

// Where a border collapses to a point, the derivative along it is about 0, and so is the cross
// product. So all vertices of such a border get one common normal, from the derivative across the
// border at its first vertex and the derivative along it from the neighboring column or row.
void KZEMSurfaceEvaluator::FixDegenerateNormals()
{
    // A border counts as a single point if the derivative along the border is at most this fraction of the
    // derivative across it. Due to rounding, the derivative along such a border isn't always 0.
    constexpr double kNarrow = 1e-6;

    if (!mOutputNormals || mColumns == 0 || mRows == 0) return;
    // The border has `count` vertices, starting at `first` and `distance` apart. `vFrom` and
    // `uFrom` are the vertices that provide the two derivatives. A distance of 1 means that the
    // border is a row, which is unambiguous because columns are only filled if there are at least
    // two of them.
    const auto fill = [this](size_t first, size_t count, size_t distance, size_t vFrom, size_t uFrom) {
        // The flags for degenerate borders are also set if only the second line of control points is a single
        // point. Depending on the basis functions, the border itself might then be longer. In that case, its
        // normals are correct, so keep them.
        const auto& along = distance == 1 ? mUDerivatives : mVDerivatives;
        const auto& across = distance == 1 ? mVDerivatives : mUDerivatives;
        for (size_t i = 0; i < count; ++i) {
            const size_t index = first + i * distance;
            // A single vertex with a noticeable derivative along the border is enough to keep all
            // normals of the border.
            if (GetLength(along[index]) > kNarrow * GetLength(across[index])) return;
        }
        for (size_t i = 0; i < count; ++i) {
            StoreCross(mOutputNormals + (first + i * distance) * kPointSize, mVDerivatives[vFrom],
                       mUDerivatives[uFrom]);
        }
    };
    if (mColumns > 1) {
        const size_t last = mColumns - 1;
        if (mU.mIsBottomDegenerate) fill(0, mRows, mColumns, 1, 0);
        // Example: with 5 columns and 3 rows, this fills the vertices 4, 9 and 14, using the V
        // derivative of vertex 3 and the U derivative of vertex 4.
        if (mU.mIsTopDegenerate) fill(last, mRows, mColumns, last - 1, last);
    }
    if (mRows > 1) {
        const size_t last = (mRows - 1) * mColumns;
        if (mV.mIsBottomDegenerate) fill(0, mColumns, 1, 0, mColumns);
        // In the same example, this fills the vertices 10 to 14, using the V derivative of vertex
        // 10 and the U derivative of vertex 5.
        if (mV.mIsTopDegenerate) fill(last, mColumns, 1, last, last - mColumns);
    }
}

// Weighted mappings.

void KZEMSurfaceEvaluator::EvaluateWeightedMapping(KZemWeightedMapping* mapping)
{
    // This can be called without `EvaluatePoints`, so it has to prepare the tables itself. It
    // doesn't need output buffers.
    if (!mapping || !Prepare()) return;
    VisitPoints([&](size_t index, const double* const* points, size_t offset) {
        double weights[kPatchPoints];
        int indices[kPatchPoints];
        GetPatchWeights(mControlPoints, points, kPointSize, &mValueProducts[offset], nullptr, weights,
                        indices);
        AddPatchWeights(mapping, weights, indices, int(index));
    });
}

// Recovers the index of each control point from its address, so `points` must point into the array
// that starts at `base`. For example, an offset of 12 doubles with a point size of 4 is point 3.
// If `factors` isn't null, each product is multiplied by the factor of its control point.
void KZEMSurfaceEvaluator::GetPatchWeights(const double* base, const double* const* points,
                                           unsigned int pointSize, const double* products,
                                           const double* factors, double* weights, int* indices)
{
    for (int n = 0; n < kPatchPoints; ++n) {
        indices[n] = int((points[n] - base) / pointSize);
        weights[n] = factors ? products[n] * factors[n] : products[n];
    }
}

void KZEMSurfaceEvaluator::AddPatchWeights(KZemWeightedMapping* mapping, const double* weights,
                                           const int* indices, int vertexIndex)
{
    for (int n = 0; n < kPatchPoints; ++n) {
        // Leaves out control points without influence, such as the unused ones of linear patches.
        // If a short closed direction uses a point several times in a patch, each occurrence is
        // added separately.
        if (weights[n] != 0) mapping->Add(indices[n], vertexIndex, weights[n]);
    }
}

// Creating and destroying evaluators.

KZEMSurfaceEvaluator* KZEMSurfaceEvaluatorCreate()
{
    return KCheckAllocated(new (std::nothrow) KZEMSurfaceEvaluator);
}

// The matrix, order and stride of each direction have to come from the same entry, since
// `CountVertices` and `VisitPoints` combine them. The caller still provides the control points and
// output buffers, and releases the evaluator with `KZEMSurfaceEvaluatorDestroy`.
KZEMSurfaceEvaluator* ZEMCreateGeneralUniformSurface(KZemPatch::EPatchType uType, KZemPatch::EPatchType vType)
{
    KZEMSurfaceEvaluator* evaluator = KZEMSurfaceEvaluatorCreate();
    if (!evaluator) return nullptr;
    const KUniformBasis& u = FindBasis(uType);
    evaluator->SetUBasisMatrix(u.mMatrix);
    evaluator->SetUOrder(u.mOrder);
    evaluator->SetUStride(u.mStride);
    const KUniformBasis& v = FindBasis(vType);
    evaluator->SetVBasisMatrix(v.mMatrix);
    evaluator->SetVOrder(v.mOrder);
    evaluator->SetVStride(v.mStride);
    return evaluator;
}

// Accepts null, for which `delete` does nothing. The control points and output buffers stay with
// the caller.
void KZEMSurfaceEvaluatorDestroy(KZEMSurfaceEvaluator* evaluator)
{
    delete evaluator;
}

}  // namespace zemsdk_vq_infra
