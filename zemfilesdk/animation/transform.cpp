#include "zemfilesdk/animation/transform.h"

#include <algorithm>
#include <cmath>

#include "zemfilesdk/math/geometry.h"

namespace zemsdk_vq_infra {

namespace {

// Elements of a matrix below this fraction of the largest element are rounding errors, and count as 0.
constexpr double kRounding = 1e-14;

// Returns `scaled` divided by `scale`, or 1 if the quotient isn't finite, for example because `scale` is 0.
double GetFactor(double scaled, double scale)
{
    const double factor = scaled / scale;
    return std::isfinite(factor) ? factor : 1.0;
}

// Replaces rounding errors with 0. They appear when a scaling by 0 is rotated, and callers would get huge
// factors if they divided by them.
void RemoveRounding(KgeSMatrix& scaling)
{
    double largest = 0.0;
    for (int r = 0; r < 3; ++r) {
        for (int c = 0; c < 3; ++c) largest = std::max(largest, std::abs(scaling.m[r][c]));
    }
    for (int r = 0; r < 3; ++r) {
        for (int c = 0; c < 3; ++c) {
            if (std::abs(scaling.m[r][c]) < kRounding * largest) scaling.m[r][c] = 0.0;
        }
    }
}

void Blend(double* out, const double* a, const double* b, double weightA, double weightB)
{
    for (int i = 0; i < 3; ++i) out[i] = weightA * a[i] + weightB * b[i];
}

}  // namespace

bool KQDRotationOrder::V2VRef(KgeRVector& out, const KgeRVector& angles, const KgeRVector& reference) const
{
    if (mOrder == eKgeSphericXYZ) {
        out = angles;
        return false;
    }
    const bool isEuler = mOrder >= 0 && mOrder < eKgeSphericXYZ;
    if (!isEuler || !(mOrder & eKgeOrderRepeats))
        return KgeEulerSelectNearest(out, angles, reference, GetAxes());

    // In orders such as XYX, the first and the last rotation are about the same axis. `KgeEulerSelectNearest`
    // doesn't support these orders: it could return angles that describe another rotation. So only add whole
    // turns to the angles.
    for (int axis = 0; axis < 3; ++axis) out[axis] = KgeAngleNearest(angles[axis], reference[axis]);
    return false;
}

void KQDLimit::Apply(KgeTVector& out, const KgeTVector& in) const
{
    out = in;
    for (int axis = 0; axis < 3; ++axis) {
        if (Has(EFlag(eXMin << axis))) out[axis] = std::max(mValues->mMin[axis], out[axis]);
        if (Has(EFlag(eXMax << axis))) out[axis] = std::min(mValues->mMax[axis], out[axis]);
    }
}

// The rotation space.

void KQDRotationSpace::DoF2LRM(KgeRMatrix& lrm, const KgeRVector& dof) const
{
    mRotationOrder.V2M(lrm, dof);
    if (HasPreRM()) KgeRotationMult(lrm, mRotations->mPreRM, lrm);
    if (HasPostRM()) {
        KgeRMatrix inverse;
        KgeRotationMultTranspose(inverse, mRotations->mPostRM, inverse);
        KgeRotationMult(lrm, lrm, inverse);
    }
}

void KQDRotationSpace::LRM2DoF(KgeRVector& dof, const KgeRMatrix& lrm) const
{
    KgeRMatrix angles(lrm);
    if (HasPreRM()) KgeRotationMultTranspose(angles, mRotations->mPreRM, angles);
    if (HasPostRM()) KgeRotationMult(angles, angles, mRotations->mPostRM);
    mRotationOrder.M2V(dof, angles);
}

const KQDLimit& KQDTransform::GetUnscaledLimit()
{
    static const auto& limit = *new KQDLimit(1.0);
    return limit;
}

// Conversions between animated values and the local transform.

void KQDTransform::DoF2LRM(KgeRMatrix& lrm, const KgeRVector& dof, bool forLimits) const
{
    if (UsesRotationSpace(forLimits)) {
        mRotationSpace.DoF2LRM(lrm, dof);
    } else {
        KgeEulerXYZToMatrix(lrm, dof.x, dof.y, dof.z);
    }
}

void KQDTransform::LRM2DoF(KgeRVector& dof, const KgeRMatrix& lrm, bool forLimits) const
{
    if (UsesRotationSpace(forLimits)) {
        mRotationSpace.LRM2DoF(dof, lrm);
    } else {
        KgeMatrixToEulerXYZ(dof, lrm);
    }
}

void KQDTransform::SumPivots(KgeTVector& sum, const KgeRMatrix& lrm, const KgeSMatrix& lsm) const
{
    sum = mPivots->mROffset;
    if (!HasRPivot() && !HasSOffset() && !HasSPivot()) return;

    // The position of the origin after scaling, relative to the rotation pivot.
    double moved[3];
    for (int i = 0; i < 3; ++i)
        moved[i] = (1.0 - lsm.m[i][i]) * mPivots->mSPivot[i] + mPivots->mSOffset[i] - mPivots->mRPivot[i];
    for (int i = 0; i < 3; ++i) {
        sum[i] +=
            moved[0] * lrm.m[0][i] + moved[1] * lrm.m[1][i] + moved[2] * lrm.m[2][i] + mPivots->mRPivot[i];
    }
}

void KQDTransform::DoF2LT(KgeTVector& lt, const KgeTVector& dof, const KgeRMatrix& lrm,
                          const KgeSMatrix& lsm) const
{
    KgeTVector sum;
    SumPivots(sum, lrm, lsm);
    for (int i = 0; i < 3; ++i) lt[i] = dof[i] + sum[i];
}

void KQDTransform::LT2DoF(KgeTVector& dof, const KgeTVector& lt, const KgeRMatrix& lrm,
                          const KgeSMatrix& lsm) const
{
    KgeTVector sum;
    SumPivots(sum, lrm, lsm);
    for (int i = 0; i < 3; ++i) dof[i] = lt[i] - sum[i];
}

// Conversions between local and global scaling.

bool KQDTransform::GetInheritedScaling(KgeSMatrix& inherited, const KgeSMatrix& parentGsm,
                                       const KgeRMatrix& lrm, const KgeSVector& parentLs) const
{
    switch (mInheritType) {
        case eQDInheritPerAxis:
            inherited = parentGsm.m;
            return true;
        case eQDInheritParent:
            inherited = parentGsm;
            break;
        case eQDInheritGrandparent:
            for (int r = 0; r < 3; ++r) {
                double* row = inherited.m[r];
                for (int c = 0; c < 3; ++c) row[c] = parentGsm.m[r][c] / parentLs[r];
                // The parent scales this axis to 0, so the scaling that the parent inherits can't be
                // calculated. Assume that the parent inherits no scaling.
                if (!std::isfinite(row[0] + row[1] + row[2])) {
                    for (int c = 0; c < 3; ++c) row[c] = r == c ? 1.0 : 0.0;
                }
            }
            break;
        default:
            return false;
    }
    KgeRotationMult(inherited, inherited, lrm);
    KgeRotationMultTranspose(inherited, lrm, inherited);
    RemoveRounding(inherited);
    return true;
}

void KQDTransform::LSM2GSM(KgeSMatrix& gsm, const KgeSMatrix& parentGsm, const KgeSMatrix& lsm,
                           const KgeRMatrix& lrm, const KgeSVector& parentLs) const
{
    KgeSMatrix inherited;
    if (!GetInheritedScaling(inherited, parentGsm, lrm, parentLs)) return;
    if (mInheritType == eQDInheritPerAxis) {
        const KgeSVector own(lsm), taken(inherited);
        gsm = KgeSMatrix(own.x * taken.x, own.y * taken.y, own.z * taken.z);
    } else {
        KgeRotationMult(gsm, inherited, lsm);
    }
}

void KQDTransform::GSM2LSM(KgeSMatrix& lsm, const KgeSMatrix& parentGsm, const KgeSMatrix& gsm,
                           const KgeRMatrix& lrm, const KgeSVector& parentLs) const
{
    KgeSMatrix inherited, inverse;
    if (!GetInheritedScaling(inherited, parentGsm, lrm, parentLs)) return;
    if (mInheritType == eQDInheritPerAxis) {
        lsm = KgeSMatrix(GetFactor(gsm.m[0][0], inherited.m[0][0]), GetFactor(gsm.m[1][1], inherited.m[1][1]),
                         GetFactor(gsm.m[2][2], inherited.m[2][2]));
    } else if (KgeBlockInverse(inverse, inherited)) {
        KgeRotationMult(lsm, inverse, gsm);
    } else {
        // The inherited scaling has no inverse, because an axis is scaled to 0. Calculate a factor for each
        // row instead.
        double factors[3];
        for (int i = 0; i < 3; ++i) {
            const double* row = inherited.m[i];
            factors[i] = GetFactor(KgeDot(gsm.m[i], row), KgeDot(row, row));
        }
        lsm = KgeSMatrix(factors[0], factors[1], factors[2]);
    }
}

void KQDTransform::LS2GS(KgeSVector& gs, const KgeSMatrix& parentGsm, const KgeSVector& ls,
                         const KgeRMatrix& lrm, const KgeSVector& parentLs) const
{
    KgeSMatrix inherited;
    if (!GetInheritedScaling(inherited, parentGsm, lrm, parentLs)) return;
    for (int i = 0; i < 3; ++i) gs[i] = inherited.m[i][i] * ls[i];
}

void KQDTransform::GS2LS(KgeSVector& ls, const KgeSMatrix& parentGsm, const KgeSVector& gs,
                         const KgeRMatrix& lrm, const KgeSVector& parentLs) const
{
    KgeSMatrix inherited;
    if (!GetInheritedScaling(inherited, parentGsm, lrm, parentLs)) return;
    for (int i = 0; i < 3; ++i) ls[i] = GetFactor(gs[i], inherited.m[i][i]);
}

// The global matrix.

void KQDTransform::GTRSM2GX(KgeAMatrix& gx, const KgeTVector& gt, const KgeRMatrix& grm,
                            const KgeSMatrix& gsm) const
{
    const KgeTVector translation(gt);
    switch (mInheritType) {
        case eQDInheritPerAxis:
            for (int r = 0; r < 3; ++r) {
                for (int c = 0; c < 3; ++c) gx.m[r][c] = gsm.m[r][r] * grm.m[r][c];
            }
            break;
        case eQDInheritParent:
        case eQDInheritGrandparent:
            gx.Init();
            KgeRotationMult(gx, grm, gsm);
            break;
        default:
            return;
    }
    for (int c = 0; c < 3; ++c) gx.m[3][c] = translation[c];
}

void KQDTransform::GX2GTRSM(KgeTVector& gt, KgeRMatrix& grm, KgeSMatrix& gsm, const KgeAMatrix& gx) const
{
    if (mInheritType != eQDInheritPerAxis) return;
    KgeSVector scale;
    KgeSetRightHandTRMS(gt, grm, scale, gx);
    for (int i = 0; i < 3; ++i) gsm.m[i][i] = scale[i];
}

void KQDTransform::GX2GSM(KgeSMatrix& gsm, const KgeAMatrix& gx, const KgeRMatrix& grm) const
{
    KgeRotationMultTranspose(gsm, grm, gx);
}

void KQDTransform::GX2GXInv(KgeAMatrix& inverse, const KgeAMatrix& gx) const
{
    switch (mInheritType) {
        case eQDInheritPerAxis:
            KgeOrthoAffineInverse(inverse, gx);
            break;
        case eQDInheritParent:
        case eQDInheritGrandparent:
            // `KgeAffineInverse` fails if an axis is scaled to 0. `KgeOrthoAffineInverse` then inverts the
            // other axes.
            if (!KgeAffineInverse(inverse, gx, kRounding)) KgeOrthoAffineInverse(inverse, gx);
            break;
    }
}

// Weighted sums.

void KQDTransform::BlendT(KgeTVector& out, const KgeTVector& a, const KgeTVector& b, double weightA,
                          double weightB) const
{
    Blend(out, a, b, weightA, weightB);
}

void KQDTransform::BlendR(KgeRVector& out, const KgeRVector& a, const KgeRVector& b, double weightA,
                          double weightB) const
{
    if (IsRotationActive()) {
        Blend(out, a, b, weightA, weightB);
        return;
    }
    const KgeQuaternion qa(a), qb(b);
    const double cosine = qa.x * qb.x + qa.y * qb.y + qa.z * qb.z + qa.w * qb.w;
    // A quaternion and its negative are the same rotation. Choose the sign that blends along the shorter
    // path.
    if (weightA * weightB * cosine < 0.0) weightB = -weightB;
    KgeQuaternion sum;
    for (int i = 0; i < 4; ++i) sum[i] = weightA * qa[i] + weightB * qb[i];
    out = KgeRVector(sum);
}

void KQDTransform::BlendS(KgeSVector& out, const KgeSVector& a, const KgeSVector& b, double weightA,
                          double weightB) const
{
    Blend(out, a, b, weightA, weightB);
}

}  // namespace zemsdk_vq_infra
