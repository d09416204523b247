#include "zemfilesdk/math/limits.h"

#include "zemfilesdk/math/geometry.h"

namespace zemsdk_vq_infra {

static double Clamp(double value, double min, double max)
{
    const double raised = value > min ? value : min;
    return raised < max ? raised : max;
}

static void ClampAll(double* out, const double* in, const double* min, const double* max)
{
    for (int i = 0; i < 3; ++i) out[i] = Clamp(in[i], min[i], max[i]);
}

void KTRSLimits::ClampT(KgeTVector& out, const KgeTVector& in) const
{
    ClampAll(out, in, translationMin, translationMax);
}

void KTRSLimits::ClampR(KgeRVector& out, const KgeRVector& in) const
{
    ClampAll(out, in, rotationMin, rotationMax);
    const double size = std::sqrt(out.y * out.y + out.z * out.z);
    if (coneMode != 1 || !(size > 0)) {
        return;
    }
    // The cone limits the combined size of the Y and Z angles. The limit depends on their direction.
    const double y = (out.y < 0 ? rotationMin.y : rotationMax.y) * out.y / size;
    const double z = (out.z < 0 ? rotationMin.z : rotationMax.z) * out.z / size;
    const double limit = std::sqrt(y * y + z * z);
    if (size > limit) {
        out.y *= limit / size;
        out.z *= limit / size;
    }
}

void KTRSLimits::ClampS(KgeSVector& out, const KgeSVector& in) const
{
    ClampAll(out, in, scalingMin, scalingMax);
}

void KTRSLimits::GetT(KgeTVector& out, const KgeTVector& in) const
{
    for (int i = 0; i < 3; ++i) out[i] = in[i] - translationOffset[i];
}

void KTRSLimits::SetT(KgeTVector& out, const KgeTVector& in) const
{
    for (int i = 0; i < 3; ++i) out[i] = in[i] + translationOffset[i];
}

void KTRSLimits::GetS(KgeSVector& out, const KgeSVector& in) const
{
    for (int i = 0; i < 3; ++i) out[i] = scalingReference[i] != 0 ? in[i] / scalingReference[i] : 0;
}

void KTRSLimits::SetS(KgeSVector& out, const KgeSVector& in) const
{
    for (int i = 0; i < 3; ++i) out[i] = scalingReference[i] * in[i];
}

void KTRSLimits::GetR(KgeRVector& angles, const KgeRMatrix& m) const
{
    KgeRMatrix free;
    KgeRotationMultTranspose(free, postRotation, m);
    KgeRotationMult(free, free, inversePreRotation);
    if (rotationMode == eEuler) {
        KgeMatrixToEulerXYZ(angles, free);
    } else if (rotationMode == eSpheric) {
        angles = KgeRVector(180, 180, 180);
        KgeQuaternion swing(0, -free.m[0][2], free.m[0][1], free.m[0][0] + 1);
        const double length = std::sqrt(KgeDot(swing, swing) + swing.w * swing.w);
        constexpr double kReversed = 1e-10;
        if (length > kReversed) {
            double y, z;
            KgeSwingToAngles(&y, &z, swing.y / length, swing.z / length, 1e-10);
            KgeRMatrix twist;
            KgeRotationMultTranspose(twist, KgeRMatrix(swing), free);
            angles = KgeRVector(std::atan2(twist.m[1][2], twist.m[1][1]) * kKgeDegrees, y * kKgeDegrees,
                                z * kKgeDegrees);
        }
    }
}

void KTRSLimits::SetR(KgeRMatrix& m, const KgeRVector& angles) const
{
    if (rotationMode == eEuler) {
        KgeAnglesToMatrix(m, angles, eKgeXYZ);
    } else if (rotationMode == eSpheric) {
        KgeAnglesToMatrix(m, angles, eKgeSphericXYZ);
    }
    KgeRotationMult(m, postRotation, m);
    KgeRotationMult(m, m, preRotation);
}

void KTRSLimits::ConstraintT(KgeTVector& out, const KgeTVector& in) const
{
    GetT(out, in);
    ClampT(out, out);
    SetT(out, out);
}

void KTRSLimits::ConstraintR(KgeRMatrix& out, const KgeRMatrix& in) const
{
    KgeRVector angles;
    GetR(angles, in);
    ClampR(angles, angles);
    SetR(out, angles);
}

void KTRSLimits::ConstraintS(KgeSVector& out, const KgeSVector& in) const
{
    GetS(out, in);
    ClampS(out, out);
    SetS(out, out);
}

void KTRSLimits::SetTRS(KgeAMatrix& out, const KgeTVector& translation, const KgeRVector& angles,
                        const KgeSVector& scaling) const
{
    KgeTVector t;
    KgeRMatrix r;
    KgeSVector s;
    SetT(t, translation);
    SetR(r, angles);
    SetS(s, scaling);
    KgeSetTRMS(out, t, r, s);
}

}  // namespace zemsdk_vq_infra
