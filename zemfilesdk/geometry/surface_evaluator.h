#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/patch.h"

namespace zemsdk_vq_infra {

class KZemWeightedMapping;

/// Evaluates a surface of uniform patches: calculates a grid of surface points and normals from a grid of
/// control points.
///
/// All grids are stored row by row, so U changes fastest. A point has four doubles, and the fourth is neither
/// read nor written. The evaluator uses the arrays that you set without copying them, so keep them until
/// after the last evaluation.
///
/// By default, both directions are open and have uniform cubic B-splines and a step of 4.
class ZEMSDK_API KZEMSurfaceEvaluator {
public:
    /// The number of control points of a patch: four rows of four.
    static constexpr int kPatchPoints = 16;

    KZEMSurfaceEvaluator();
    virtual ~KZEMSurfaceEvaluator();
    KZEMSurfaceEvaluator(const KZEMSurfaceEvaluator&) = delete;
    KZEMSurfaceEvaluator& operator=(const KZEMSurfaceEvaluator&) = delete;

    /// Writes the surface points and normals to the arrays that `SetOutputPoints` and `SetOutputNormals` have
    /// set. If `mapping` isn't null, also adds weights to it: how much each control point (source) affects
    /// each surface point (destination). Does nothing if there are no control points.
    virtual void Evaluate(KZemWeightedMapping* mapping = nullptr);

    /// Sets whether the direction is closed. Only the value 1 closes it: the surface then continues with the
    /// first control points after the last ones.
    virtual void SetUClosed(unsigned int closed);
    virtual void SetVClosed(unsigned int closed);
    unsigned int GetUClosed() const { return mU.mClosed; }
    unsigned int GetVClosed() const { return mV.mClosed; }

    /// Sets the number of samples from one control point to the next.
    virtual void SetUStep(unsigned int step);
    virtual void SetVStep(unsigned int step);

    /// Whether the surface shrinks to a point at the start (bottom) or the end (top) of a direction, as at
    /// the pole of a sphere. This is assumed if all control points in the outermost column (U) or row (V)
    /// have the same position, or all those in the column or row next to it. If there are fewer than four
    /// columns or rows, only the outermost one is checked.
    virtual bool IsUBottomDegenerate();
    virtual bool IsUTopDegenerate();
    virtual bool IsVBottomDegenerate();
    virtual bool IsVTopDegenerate();

    /// Sets the array for the surface points, with four doubles for each point. The number of points is the
    /// product of `GetUVertexCount()` and `GetVVertexCount()`. No points are written if the array is null.
    virtual void SetOutputPoints(double* points);
    /// Returns the number of surface points in the direction, at most `UINT_MAX`. Returns 0 if there are too
    /// few control points for a patch, or if the step or the stride is 0.
    virtual unsigned int GetUVertexCount();
    virtual unsigned int GetVVertexCount();
    /// Sets the array for the normals, which must have the same size as the array for the surface points. No
    /// normals are written if the array is null. A normal is the cross product of the V derivative and the U
    /// derivative, and isn't normalized.
    virtual void SetOutputNormals(double* normals);

    /// Selects cardinal splines. This also sets the order to 4 and the stride to 1. A tension of 1 results in
    /// Catmull-Rom splines.
    virtual void SetUCardinalBasis(double tension);
    virtual void SetVCardinalBasis(double tension);

    virtual void SetControlPoints(const double* points, unsigned int uCount, unsigned int vCount);
    /// Sets an additional array that a derived class uses, such as the knots of a NURBS surface. Does nothing
    /// in this class.
    virtual void SetArray(int kind, double* array);

    /// Sets the number of control points of a patch in the direction.
    void SetUOrder(unsigned int order) { mU.mOrder = order; }
    void SetVOrder(unsigned int order) { mV.mOrder = order; }
    /// Sets the number of control points from the start of one patch to the start of the next.
    void SetUStride(unsigned int stride);
    void SetVStride(unsigned int stride);
    /// Sets the basis functions as a 4 by 4 matrix, which is copied. The matrix has a row for each control
    /// point of a patch, with the coefficients of t^3, t^2, t and 1.
    void SetUBasisMatrix(const double* matrix);
    void SetVBasisMatrix(const double* matrix);

    // The steps of `Evaluate`, in the order of the calls. The `Compute...` functions calculate tables, which
    // `Evaluate` reuses until the basis functions change.

    virtual void ComputeUBasis();
    virtual void ComputeVBasis();
    virtual void ComputeBasisProducts();
    virtual void ComputeUSlopeProducts();
    virtual void ComputeVSlopeProducts();
    /// Calculates the interpolated weights of a rational surface. Does nothing in this class.
    virtual void ComputeRationalTerms();
    void UpdateDegenerateBorders();
    virtual void EvaluatePoints();
    /// Corrects the normals along borders that shrink to a point, where the cross product is zero. All points
    /// of such a border get the same normal, which is calculated using an adjacent sample.
    void FixDegenerateNormals();
    virtual void EvaluateWeightedMapping(KZemWeightedMapping* mapping);

    /// Calculates the indices and weights of sixteen control points. `points` contains pointers into the
    /// array `base`, which has `pointSize` doubles for each control point. The weights are the `products`,
    /// multiplied by the `factors` if `factors` isn't null.
    virtual void GetPatchWeights(const double* base, const double* const* points, unsigned int pointSize,
                                 const double* products, const double* factors, double* weights,
                                 int* indices);
    /// Adds the weights of sixteen control points to the mapping, for the surface point `vertexIndex`. Skips
    /// weights of 0.
    virtual void AddPatchWeights(KZemWeightedMapping* mapping, const double* weights, const int* indices,
                                 int vertexIndex);

protected:
    using KTriple = std::array<double, 3>;

    static constexpr unsigned int kPointSize = 4;
    /// Coordinates or knots that differ by less than this count as equal.
    static constexpr double kTolerance = 1e-8;

    /// The settings of the surface in one direction, U or V, and the tables computed from them.
    struct KDirection {
        bool IsClosed() const { return mClosed == 1; }

        unsigned int mClosed = 0;
        unsigned int mOrder = 4;
        unsigned int mStep = 4;
        unsigned int mStride = 1;
        /// The number of control points.
        unsigned int mCount = 0;
        bool mIsBottomDegenerate = false;
        bool mIsTopDegenerate = false;
        std::array<double, kPatchPoints> mBasis = {};
        /// `mValues` contains the values of the basis functions, and `mSlopes` their derivatives. Both have a
        /// row for each sample.
        std::vector<double> mValues;
        std::vector<double> mSlopes;
    };

    /// Whether the tables have to be calculated again.
    virtual bool HasBasisChanged() const { return mHasBasisChanged; }
    /// Updates the tables and the flags for degenerate borders. Returns false if there are no control points.
    bool Prepare();

    /// `EvaluatePoints` calls `BeginPoints` with the size of the grid, and then `StorePoint` for each surface
    /// point.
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
    /// Calls `visit(index, points, offset)` for each surface point. `points` contains pointers to the sixteen
    /// control points of the patch. `offset` is the index in the product tables, such as `mValueProducts`, at
    /// which the sixteen entries for the surface point start.
    template <class Visit>
    void VisitPoints(Visit visit) const;

    double* mOutputPoints = nullptr;
    double* mOutputNormals = nullptr;
    bool mHaveControlPointsChanged = true;

    // The product tables have sixteen entries for each sample of a patch, one for each control point. An
    // entry in `mValueProducts` is the basis function in U multiplied by the basis function in V.
    // `mUSlopeProducts` uses the derivative in U instead, and `mVSlopeProducts` the derivative in V.
    std::vector<double> mValueProducts;
    std::vector<double> mUSlopeProducts;
    std::vector<double> mVSlopeProducts;

    // The size of the last evaluated grid, and the derivatives at its points.
    size_t mColumns = 0;
    size_t mRows = 0;
    std::vector<KTriple> mUDerivatives;
    std::vector<KTriple> mVDerivatives;
};

/// Creates an evaluator. Returns null if there isn't enough memory.
ZEMSDK_API KZEMSurfaceEvaluator* KZEMSurfaceEvaluatorCreate();
/// Creates an evaluator with the basis functions of two patch types. Unknown types count as linear. Returns
/// null if there isn't enough memory.
ZEMSDK_API KZEMSurfaceEvaluator* ZEMCreateGeneralUniformSurface(KZemPatch::EPatchType uType,
                                                                KZemPatch::EPatchType vType);
/// Destroys an evaluator. Does nothing if it is null.
ZEMSDK_API void KZEMSurfaceEvaluatorDestroy(KZEMSurfaceEvaluator* evaluator);

}  // namespace zemsdk_vq_infra
