#pragma once

#include <algorithm>

#include "zemfilesdk/math/kernels.h"

namespace zemsdk_vq_infra {

// Rotations as three angles in degrees, and back, for every order of axes.
//
// A positive angle turns counter-clockwise for who looks down the axis towards the origin. Only the block of
// a matrix is read or written.

/// The order in which a node's angles turn it about fixed axes: XYZ is first X, then Y, then Z. Files may
/// hold any other number, which counts as XYZ.
enum ERotationOrder : int {
    eEulerXYZ,
    eEulerXZY,
    eEulerYZX,
    eEulerYXZ,
    eEulerZXY,
    eEulerZYX,
    eSphericXYZ,  ///< A twist about X, then a swing of the X axis that adds no twist.
};

/// The kernels' own orders, 0 to 12. Bit 0 means that the third rotation is about the first axis again, bit 1
/// that the axes are in odd order. The last has no row in `KmEulerAxis`.
enum EKgeOrder {
    eKgeXYZ = 0,
    eKgeOrderRepeats = 1,
    eKgeOrderOdd = 2,
    eKgeSphericXYZ = 12,
};

/// The first, second and third axis (0 = X) of the kernel orders 0 to 11.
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

/// Below this cosine of the middle angle, the two outer ones can't be told apart, and the last is 0. Matrices
/// in single precision, where the cosine of 90 degrees is -4e-8, say no more.
constexpr double kKgeLock = 1e-6;
/// Below this one, the outer angles come from numbers so small that rounding turns each of them its own way.
/// There the last angle is that of what the first one leaves, and the rotation stays.
constexpr double kKgeNearLock = 0.05;

/// The angles of a block without scale. Where the Y angle is 90 degrees, the whole rest is in X.
inline void KgeMatrixToEulerXYZ(double* angles, const double* m)
{
    constexpr double kNearOne = 0.99875;  // The sine that belongs to `kKgeNearLock`.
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

/// The same for a block that may carry scale, a mirror and rows scaled to 0 included.
inline void KgeMatrixToEulerXYZScaled(double* angles, const double* m)
{
    double scale[3];
    double rotation[16];
    KgeMatrixGetScale(scale, m);
    KgeMatrixRemoveScale(rotation, m, scale);
    KgeMatrixToEulerXYZ(angles, rotation);
}

/// The angles are in the order's sequence: `first` is about its first axis. Orders that have no row in
/// `KmEulerAxis` count as XYZ.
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

/// The reverse of `KgeEulerToMatrix` for a block without scale.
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

/// The quaternion of spheric angles. It isn't normalised, and never 0.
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

/// The Y and Z angles, in radians, of the swing whose unit quaternion is (0, y, z, w). Products y² z² up to
/// `threshold` are taken as 0.
inline void KgeSwingToAngles(double* yAngle, double* zAngle, double y, double z, double threshold)
{
    const double v = y * y * z * z;
    const double k = v > threshold ? std::sqrt(0.5 / v * (1 - std::sqrt(std::max(1 - 4 * v, 0.0)))) : 1;
    // Rounding takes both past 1 when the X axis is nearly reversed.
    *yAngle = 2 * std::asin(std::clamp(y * k, -1.0, 1.0));
    *zAngle = 2 * std::asin(std::clamp(z * k, -1.0, 1.0));
}

/// The spheric angles of a block without scale; (180, 180, 180) when it reverses the X axis.
ZEMSDK_API void KgeMatrixToSphericXYZ(double* angles, const double* m);

/// Angles by axis (x is about X, whatever the order) to the block, for the kernel orders 0 to 12.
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

/// A block without scale to angles by axis, for the kernel orders 0 to 12.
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

/// `angle` plus the whole turns that bring it next to `reference`.
ZEMSDK_API double KgeAngleNearest(double angle, double reference);

/// Chooses, of the two triples that mean the same rotation, the one next to `reference`, with whole turns
/// added as needed: a curve through such angles takes no detours. All triples are by axis; `axes` is the row
/// of `KmEulerAxis`. True when it isn't the given triple.
ZEMSDK_API bool KgeEulerSelectNearest(double* out, const double* angles, const double* reference,
                                      const int* axes);

/// Block and translation of a scaling, then a rotation (XYZ), then a translation.
inline void KgeSetTRS(double* m, const double* translation, const double* angles, const double* scale)
{
    KgeEulerXYZToMatrix(m, angles[0], angles[1], angles[2]);
    KgeMatrixSetScaleAndTranslation(m, scale, translation);
}

/// The same with the rotation as a quaternion.
inline void KgeSetTQS(double* m, const double* translation, const double* q, const double* scale)
{
    KgeQuaternionToMatrix(m, q);
    KgeMatrixSetScaleAndTranslation(m, scale, translation);
}

}  // namespace zemsdk_vq_infra
