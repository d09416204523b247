#pragma once

#include <algorithm>

#include "zemfilesdk/math/kernels.h"

namespace zemsdk_vq_infra {

// Conversions between rotation matrices and angles.
//
// Angles are in degrees. Positive angles rotate counterclockwise if the axis points towards the viewer.
// The functions use only the block of a matrix, unless their comment says otherwise. The block is the upper
// left 3 x 3 part.

/// The order in which a node rotates about the X, Y and Z axes. With `eEulerXYZ`, it rotates about X first,
/// then Y, then Z. The axes are fixed: they don't rotate with the node.
///
/// Files can contain other values, which count as `eEulerXYZ`.
enum ERotationOrder : int {
    eEulerXYZ,
    eEulerXZY,
    eEulerYZX,
    eEulerYXZ,
    eEulerZXY,
    eEulerZYX,
    eSphericXYZ,  ///< A rotation about the X axis (twist), then the shortest rotation of this axis to its new
                  ///< direction (swing).
};

/// Rotation orders for the functions in this header, from 0 to 12. `KgeGetOrder` converts an `ERotationOrder`
/// to such an order.
///
/// In orders below 12, the bit `eKgeOrderRepeats` means that the third rotation is about the first axis
/// again, as in XYX. The bit `eKgeOrderOdd` means that the axes are an odd permutation of XYZ, such as XZY.
enum EKgeOrder {
    eKgeXYZ = 0,
    eKgeOrderRepeats = 1,
    eKgeOrderOdd = 2,
    eKgeSphericXYZ = 12,
};

/// The axes of the rotation orders 0 to 11 of `EKgeOrder`, in the sequence of the rotations. 0 is X, 1 is Y
/// and 2 is Z. In orders with the bit `eKgeOrderRepeats`, the third rotation is about the first axis instead.
extern ZEMSDK_API const int KmEulerAxis[12][3];

inline int KgeGetOrder(ERotationOrder order)
{
    return order >= eEulerXYZ && order <= eSphericXYZ ? 2 * order : 0;
}

inline void KgeEulerXYZToMatrix(double* m, double x, double y, double z)
{
    const double cx = std::cos(x * kKgeRadians), sx = std::sin(x * kKgeRadians);
    const double cy = std::cos(y * kKgeRadians), sy = std::sin(y * kKgeRadians);
    const double cz = std::cos(z * kKgeRadians), sz = std::sin(z * kKgeRadians);
    m[0] = cz * cy;
    m[1] = sz * cy;
    m[2] = -sy;
    m[4] = sy * sx * cz - sz * cx;
    m[5] = sy * sx * sz + cz * cx;
    m[6] = cy * sx;
    m[8] = sy * cx * cz + sz * sx;
    m[9] = sy * cx * sz - cz * sx;
    m[10] = cy * cx;
}

/// The tolerance for gimbal lock, in which the first and third rotation are about the same line. If the
/// cosine of the second angle (the sine in orders such as XYX) is at most this value, the third angle is set
/// to 0.
///
/// The tolerance allows for matrices in single precision, in which the cosine of 90 degrees is -4e-8.
constexpr double kKgeLock = 1e-6;
/// The tolerance for rotations close to gimbal lock. If the cosine of the second angle (the sine in orders
/// such as XYX) is at most this value, rounding errors can change the first and third angle a lot. The third
/// angle is then calculated from the first one, so that all angles together still describe the same rotation.
constexpr double kKgeNearLock = 0.05;

/// Converts the rotation of a matrix to XYZ angles. The matrix must not contain scaling. If the Y angle is 90
/// or -90 degrees, the Z angle is 0.
inline void KgeMatrixToEulerXYZ(double* angles, const double* m)
{
    constexpr double kNearOne = 0.99875;  // The sine of the angle whose cosine is `kKgeNearLock`.
    const double c = std::sqrt(m[0] * m[0] + m[1] * m[1]);
    if (!(std::abs(m[2]) >= kNearOne)) {
        angles[0] = std::atan2(m[6], m[10]) * kKgeDegrees;
        angles[1] = -std::asin(m[2]) * kKgeDegrees;
        angles[2] = std::atan2(m[1], m[0]) * kKgeDegrees;
    } else if (c > kKgeLock) {
        const double x = std::atan2(m[6], m[10]), cx = std::cos(x), sx = std::sin(x);
        angles[0] = x * kKgeDegrees;
        angles[1] = std::atan2(-m[2], c) * kKgeDegrees;
        angles[2] = std::atan2(sx * m[8] - cx * m[4], cx * m[5] - sx * m[9]) * kKgeDegrees;
    } else {
        angles[0] = (m[2] > 0 ? std::atan2(-m[9], -m[8]) : std::atan2(m[4], m[5])) * kKgeDegrees;
        angles[1] = m[2] > 0 ? -90 : 90;
        angles[2] = 0;
    }
}

/// Converts the rotation of a matrix with any scaling to XYZ angles. The angles match the scale factors from
/// `KgeMatrixGetScale`, whose signs can differ from those of the original factors.
inline void KgeMatrixToEulerXYZScaled(double* angles, const double* m)
{
    double scale[3];
    double rotation[16];
    KgeMatrixGetScale(scale, m);
    KgeMatrixRemoveScale(rotation, m, scale);
    KgeMatrixToEulerXYZ(angles, rotation);
}

/// Sets the block to a rotation by three angles. `first` is the angle about the first axis of `order`, which
/// is an `EKgeOrder`. Orders without a row in `KmEulerAxis`, such as `eKgeSphericXYZ`, count as XYZ.
inline void KgeEulerToMatrix(double* m, double first, double second, double third, int order)
{
    order = order >= 0 && order < eKgeSphericXYZ ? order : 0;
    const int i = KmEulerAxis[order][0], j = KmEulerAxis[order][1], k = KmEulerAxis[order][2];
    const double unit = order & eKgeOrderOdd ? -kKgeRadians : kKgeRadians;
    const double c1 = std::cos(first * unit), s1 = std::sin(first * unit);
    const double c2 = std::cos(second * unit), s2 = std::sin(second * unit);
    const double c3 = std::cos(third * unit), s3 = std::sin(third * unit);
    double *const mi = m + 4 * i, *const mj = m + 4 * j, *const mk = m + 4 * k;
    if (order & eKgeOrderRepeats) {
        mi[i] = c2;
        mi[j] = s2 * s3;
        mi[k] = -s2 * c3;
        mj[i] = s2 * s1;
        mj[j] = c1 * c3 - c2 * s1 * s3;
        mj[k] = c2 * s1 * c3 + c1 * s3;
        mk[i] = s2 * c1;
        mk[j] = -c2 * c1 * s3 - s1 * c3;
        mk[k] = c2 * c1 * c3 - s1 * s3;
    } else {
        mi[i] = c2 * c3;
        mi[j] = c2 * s3;
        mi[k] = -s2;
        mj[i] = s2 * s1 * c3 - c1 * s3;
        mj[j] = s2 * s1 * s3 + c1 * c3;
        mj[k] = c2 * s1;
        mk[i] = s2 * c1 * c3 + s1 * s3;
        mk[j] = s2 * c1 * s3 - s1 * c3;
        mk[k] = c2 * c1;
    }
}

/// Converts the rotation of a matrix to the three angles that `KgeEulerToMatrix` expects for `order`. The
/// matrix must not contain scaling.
inline void KgeMatrixToEuler(double* angles, const double* m, int order)
{
    order = order >= 0 && order < eKgeSphericXYZ ? order : 0;
    const int i = KmEulerAxis[order][0], j = KmEulerAxis[order][1], k = KmEulerAxis[order][2];
    const double *const mi = m + 4 * i, *const mj = m + 4 * j, *const mk = m + 4 * k;
    const auto getRest = [&](double first) {
        const double c1 = std::cos(first), s1 = std::sin(first);
        return order & eKgeOrderRepeats ? std::atan2(c1 * mj[k] - s1 * mk[k], c1 * mj[j] - s1 * mk[j])
                                        : std::atan2(s1 * mk[i] - c1 * mj[i], c1 * mj[j] - s1 * mk[j]);
    };
    double first, second, third;
    if (order & eKgeOrderRepeats) {
        const double s = std::sqrt(mj[i] * mj[i] + mk[i] * mk[i]);
        const bool locked = !(s > kKgeLock);
        first = locked ? std::atan2(-mk[j], mj[j]) : std::atan2(mj[i], mk[i]);
        second = std::atan2(locked ? 0 : s, mi[i]);
        third = locked ? 0 : s > kKgeNearLock ? std::atan2(mi[j], -mi[k]) : getRest(first);
    } else {
        const double c = std::sqrt(mi[i] * mi[i] + mi[j] * mi[j]);
        const bool locked = !(c > kKgeLock);
        first = locked ? std::atan2(-mk[j], mj[j]) : std::atan2(mj[k], mk[k]);
        second = std::atan2(-mi[k], locked ? 0 : c);
        third = locked ? 0 : c > kKgeNearLock ? std::atan2(mi[j], mi[i]) : getRest(first);
    }
    const double unit = order & eKgeOrderOdd ? -kKgeDegrees : kKgeDegrees;
    angles[0] = first * unit;
    angles[1] = second * unit;
    angles[2] = third * unit;
}

/// Converts angles in the order `eSphericXYZ` to a quaternion. The quaternion isn't normalized, but is never
/// zero.
inline void KgeSphericXYZToQuaternion(double* q, const double* angles)
{
    const double x = angles[0] * (kKgeRadians / 2);
    const double y = angles[1] * (kKgeRadians / 2);
    const double z = angles[2] * (kKgeRadians / 2);
    const double cx = std::cos(x), sx = std::sin(x);
    const double cy = std::cos(y), sy = std::sin(y);
    const double cz = std::cos(z), sz = std::sin(z);
    q[0] = cy * sx * cz;
    q[1] = sy * cx + sz * sx;
    q[2] = sz * cx - sy * sx;
    q[3] = cy * cx * cz;
}

/// Gets the Y and Z angles of a swing in the order `eSphericXYZ`, in radians. The unit quaternion of the
/// swing is (0, y, z, w). If `y * y * z * z` is at most `threshold`, this product counts as 0.
inline void KgeSwingToAngles(double* yAngle, double* zAngle, double y, double z, double threshold)
{
    const double v = y * y * z * z;
    const double k = v > threshold ? std::sqrt(0.5 / v * (1 - std::sqrt((std::max)(1 - 4 * v, 0.0)))) : 1;
    // If the X axis is almost reversed, rounding errors can move `y * k` and `z * k` out of the range of
    // `asin`.
    *yAngle = 2 * std::asin(std::clamp(y * k, -1.0, 1.0));
    *zAngle = 2 * std::asin(std::clamp(z * k, -1.0, 1.0));
}

/// Converts the rotation of a matrix to angles in the order `eSphericXYZ`. The matrix must not contain
/// scaling. If the X axis is reversed, the angles are always (180, 180, 180), regardless of the Y and Z axes.
ZEMSDK_API void KgeMatrixToSphericXYZ(double* angles, const double* m);

/// Sets the block to a rotation by `angles` in the given `EKgeOrder`. `angles` contains the angle about X
/// first, then Y, then Z, even if `order` starts with another axis. In orders such as XYX, the third rotation
/// uses the angle of the missing axis. Invalid orders count as XYZ.
inline void KgeAnglesToMatrix(double* m, const double* angles, int order)
{
    if (order == eKgeSphericXYZ) {
        double q[4];
        KgeSphericXYZToQuaternion(q, angles);
        KgeQuaternionToMatrix(m, q);
    } else if (order > 0 && order < eKgeSphericXYZ) {
        const int* axis = KmEulerAxis[order];
        KgeEulerToMatrix(m, angles[axis[0]], angles[axis[1]], angles[axis[2]], order);
    } else {
        KgeEulerXYZToMatrix(m, angles[0], angles[1], angles[2]);
    }
}

/// Converts the rotation of a matrix to the angles that `KgeAnglesToMatrix` expects for `order`. The matrix
/// must not contain scaling.
inline void KgeMatrixToAngles(double* angles, const double* m, int order)
{
    if (order == eKgeSphericXYZ) {
        KgeMatrixToSphericXYZ(angles, m);
    } else if (order > 0 && order < eKgeSphericXYZ) {
        double sequence[3];
        KgeMatrixToEuler(sequence, m, order);
        for (int i = 0; i < 3; ++i) angles[KmEulerAxis[order][i]] = sequence[i];
    } else {
        KgeMatrixToEulerXYZ(angles, m);
    }
}

/// Returns `angle` plus the multiple of 360 degrees that brings it closest to `reference`.
ZEMSDK_API double KgeAngleNearest(double angle, double reference);

/// Gets the angles closest to `reference` that describe the same rotation as `angles`. Animation curves with
/// such angles don't contain unnecessary rotations.
///
/// Each rotation has a second set of angles. In the order XYZ, this is (x + 180, 180 - y, z + 180). Returns
/// true if the result is based on the second set instead of `angles`.
///
/// All sets contain the angle about X first, then Y, then Z. `axes` is the row of the rotation order in
/// `KmEulerAxis`. Orders such as XYX aren't supported.
ZEMSDK_API bool KgeEulerSelectNearest(double* out, const double* angles, const double* reference,
                                      const int* axes);

/// Sets the block and the translation of `m` to a transform that scales first, then rotates by XYZ angles,
/// then translates.
inline void KgeSetTRS(double* m, const double* translation, const double* angles, const double* scale)
{
    KgeEulerXYZToMatrix(m, angles[0], angles[1], angles[2]);
    KgeMatrixSetScaleAndTranslation(m, scale, translation);
}

/// Sets the block and the translation of `m` to a transform that scales first, then rotates by a quaternion,
/// then translates.
inline void KgeSetTQS(double* m, const double* translation, const double* q, const double* scale)
{
    KgeQuaternionToMatrix(m, q);
    KgeMatrixSetScaleAndTranslation(m, scale, translation);
}

}  // namespace zemsdk_vq_infra
