#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/patch.h"

namespace zemsdk_vq_infra {

class KZemWeightedMapping;

/// Samples a surface of uniform patches: a grid of control points becomes a grid of points with normals.
///
/// In all arrays U runs fastest and a point has four doubles, of which the fourth is neither read nor
/// written. They stay the caller's, and must outlive the evaluations. A new evaluator is open, with uniform
/// cubic B-splines and step 4 in both directions.
class ZEMSDK_API KZEMSurfaceEvaluator {
public:
    /// Control points of a patch, row by row.
    static constexpr int kPatchPoints = 16;

    KZEMSurfaceEvaluator();
    virtual ~KZEMSurfaceEvaluator();
    KZEMSurfaceEvaluator(const KZEMSurfaceEvaluator&) = delete;
    KZEMSurfaceEvaluator& operator=(const KZEMSurfaceEvaluator&) = delete;

    /// Fills the destinations. A mapping gets the share of each control point (source) in each surface point
    /// (destination). Without control points nothing happens.
    virtual void Evaluate(KZemWeightedMapping* mapping = nullptr);

    /// 1 makes the direction wrap around; any other value leaves it open.
    virtual void SetUClosed(unsigned int closed);
    virtual void SetVClosed(unsigned int closed);
    unsigned int GetUClosed() const { return mU.mClosed; }
    unsigned int GetVClosed() const { return mV.mClosed; }

    /// Samples from one control point to the next.
    virtual void SetUStep(unsigned int step);
    virtual void SetVStep(unsigned int step);

    /// Whether one of the two outermost columns (U) or rows (V) of control points lies in a single place.
    virtual bool IsUBottomDegenerate();
    virtual bool IsUTopDegenerate();
    virtual bool IsVBottomDegenerate();
    virtual bool IsVTopDegenerate();

    /// Room for as many points as the two vertex counts make. A null destination is left out.
    virtual void SetOutputPoints(double* points);
    /// 0 for a direction without a patch, a step or a stride. A count that is too large for the type is
    /// `UINT_MAX`, never a small one.
    virtual unsigned int GetUVertexCount();
    virtual unsigned int GetVVertexCount();
    /// The normals are the V derivative times the U derivative, and not normalised.
    virtual void SetOutputNormals(double* normals);

    /// Also sets order 4 and stride 1. Tension 1 gives a Catmull-Rom spline.
    virtual void SetUCardinalBasis(double tension);
    virtual void SetVCardinalBasis(double tension);

    virtual void SetControlPoints(const double* points, unsigned int uCount, unsigned int vCount);
    /// For the further arrays of derived classes. Uniform patches have none.
    virtual void SetArray(int kind, double* array);

    /// Control points to a patch.
    void SetUOrder(unsigned int order) { mU.mOrder = order; }
    void SetVOrder(unsigned int order) { mV.mOrder = order; }
    /// Control points from the start of one patch to the start of the next.
    void SetUStride(unsigned int stride);
    void SetVStride(unsigned int stride);
    /// Four rows, one for each control point of a patch: the coefficients of t^3, t^2, t and 1.
    void SetUBasisMatrix(const double* matrix);
    void SetVBasisMatrix(const double* matrix);

    // The steps of `Evaluate`, in its order. The first six make tables, which serve all evaluations until the
    // basis changes.

    virtual void ComputeUBasis();
    virtual void ComputeVBasis();
    virtual void ComputeBasisProducts();
    virtual void ComputeUSlopeProducts();
    virtual void ComputeVSlopeProducts();
    /// Uniform patches have none.
    virtual void ComputeRationalTerms();
    void UpdateDegenerateBorders();
    virtual void EvaluatePoints();
    /// A degenerate border has no normals of its own: all its points get one, taken from beside it.
    void FixDegenerateNormals();
    virtual void EvaluateWeightedMapping(KZemWeightedMapping* mapping);

    /// For sixteen points of the array at `base`: their indices, and their products times their factors.
    /// `factors` may be null.
    virtual void GetPatchWeights(const double* base, const double* const* points, unsigned int pointSize,
                                 const double* products, const double* factors, double* weights,
                                 int* indices);
    /// Adds those of the sixteen whose weight isn't 0.
    virtual void AddPatchWeights(KZemWeightedMapping* mapping, const double* weights, const int* indices,
                                 int vertexIndex);

protected:
    using KTriple = std::array<double, 3>;

    static constexpr unsigned int kPointSize = 4;
    /// Coordinates and knots that differ by less count as equal.
    static constexpr double kTolerance = 1e-8;

    /// The settings of the surface in one direction, U or V, and the tables computed from them.
    struct KDirection {
        bool IsClosed() const { return mClosed == 1; }

        unsigned int mClosed = 0;
        unsigned int mOrder = 4;
        unsigned int mStep = 4;
        unsigned int mStride = 1;
        /// Of control points.
        unsigned int mCount = 0;
        bool mIsBottomDegenerate = false;
        bool mIsTopDegenerate = false;
        std::array<double, kPatchPoints> mBasis = {};
        /// A row for each sample: the basis functions that reach it, and their derivatives.
        std::vector<double> mValues;
        std::vector<double> mSlopes;
    };

    /// Whether the tables must be made anew.
    virtual bool HasBasisChanged() const { return mHasBasisChanged; }
    /// Brings the tables and the border flags up to date. False when there are no control points.
    bool Prepare();

    /// `EvaluatePoints` announces the size of its grid, and then stores each point.
    void BeginPoints(size_t columns, size_t rows);
    void StorePoint(size_t index, const KTriple& point, const KTriple& uDerivative,
                    const KTriple& vDerivative);

    KDirection mU;
    KDirection mV;
    const double* mControlPoints = nullptr;
    bool mHasBasisChanged = true;

private:
    void SetBasis(KDirection& direction, const double* matrix);
    void SetCardinalBasis(KDirection& direction, double tension);
    static unsigned int CountVertices(const KDirection& direction);
    static void ComputeBasis(KDirection& direction);
    /// Calls `visit(index, the patch's control points, offset in the product tables)` for each surface point.
    template <class Visit>
    void VisitPoints(Visit visit) const;

    double* mOutputPoints = nullptr;
    double* mOutputNormals = nullptr;
    bool mHaveControlPointsChanged = true;

    // Sixteen for each sample of a patch.
    std::vector<double> mValueProducts;
    std::vector<double> mUSlopeProducts;
    std::vector<double> mVSlopeProducts;

    // Of the last evaluation.
    size_t mColumns = 0;
    size_t mRows = 0;
    std::vector<KTriple> mUDerivatives;
    std::vector<KTriple> mVDerivatives;
};

/// Null when memory runs out.
ZEMSDK_API KZEMSurfaceEvaluator* KZEMSurfaceEvaluatorCreate();
/// An evaluator for the two types of a `KZemPatch`. A type that isn't known counts as linear.
ZEMSDK_API KZEMSurfaceEvaluator* ZEMCreateGeneralUniformSurface(KZemPatch::EPatchType uType,
                                                                KZemPatch::EPatchType vType);
/// Takes null too.
ZEMSDK_API void KZEMSurfaceEvaluatorDestroy(KZEMSurfaceEvaluator* evaluator);

}  // namespace zemsdk_vq_infra
