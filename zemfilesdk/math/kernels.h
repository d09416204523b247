#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Functions for matrices, vectors and quaternions that are arrays of `double`.
//
// A matrix has 16 elements, stored row by row. Its block is the upper left 3 x 3 part. Points are row vectors
// (p' = p * M). So rows 0 to 2 contain the X, Y and Z axes after rotation and scaling, and row 3 contains the
// translation. Quaternions are stored as x, y, z, w. Angles are in degrees.
//
// Products with the parameters (out, a, b) apply b first, then a. `out` can be the same array as another
// argument.

constexpr double kKgeRadians = 0.017453292519943295;  ///< Radians per degree.
constexpr double kKgeDegrees = 57.29577951308232;     ///< Degrees per radian.

inline void KgeSetIdentity(double* m)
{
    static constexpr double kIdentity[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    std::memcpy(m, kIdentity, sizeof(kIdentity));
}

inline double KgeDot(const double* a, const double* b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

inline double KgeLength(const double* v)
{
    return std::sqrt(KgeDot(v, v));
}

inline void KgeCross(double* out, const double* a, const double* b)
{
    const double x = a[1] * b[2] - a[2] * b[1];
    const double y = a[2] * b[0] - a[0] * b[2];
    const double z = a[0] * b[1] - a[1] * b[0];
    out[0] = x;
    out[1] = y;
    out[2] = z;
}

/// Returns the determinant of the block. It is negative if the matrix mirrors objects, and 0 if it flattens
/// them.
inline double KgeDeterminant(const double* m)
{
    return m[0] * (m[5] * m[10] - m[6] * m[9]) - m[4] * (m[1] * m[10] - m[2] * m[9]) +
           m[8] * (m[1] * m[6] - m[2] * m[5]);
}

/// Multiplies the blocks of two matrices: the result applies `b` first, then `a`. Writes only the block of
/// `out`.
inline void KgeRotationMult(double* out, const double* a, const double* b)
{
    const double a00 = a[0], a01 = a[1], a02 = a[2];
    const double a10 = a[4], a11 = a[5], a12 = a[6];
    const double a20 = a[8], a21 = a[9], a22 = a[10];
    for (int r = 0; r < 12; r += 4) {
        const double x = b[r], y = b[r + 1], z = b[r + 2];
        out[r] = x * a00 + y * a10 + z * a20;
        out[r + 1] = x * a01 + y * a11 + z * a21;
        out[r + 2] = x * a02 + y * a12 + z * a22;
    }
}

/// Multiplies the block of `b` by the transposed block of `a`. If `a` is a rotation, the result applies `b`
/// first, then the inverse of `a`. Writes only the block of `out`.
inline void KgeRotationMultTranspose(double* out, const double* a, const double* b)
{
    const double transposed[] = {a[0], a[4], a[8], 0, a[1], a[5], a[9], 0, a[2], a[6], a[10]};
    KgeRotationMult(out, transposed, b);
}

/// Multiplies two affine matrices: the result applies `b` first, then `a`. Doesn't write column 3 of `out`.
inline void KgeAffineMult(double* out, const double* a, const double* b)
{
    const double x = b[12], y = b[13], z = b[14];
    const double tx = x * a[0] + y * a[4] + z * a[8] + a[12];
    const double ty = x * a[1] + y * a[5] + z * a[9] + a[13];
    const double tz = x * a[2] + y * a[6] + z * a[10] + a[14];
    KgeRotationMult(out, a, b);
    out[12] = tx;
    out[13] = ty;
    out[14] = tz;
}

/// Multiplies two matrices of any kind, using all 16 elements. The result applies `b` first, then `a`.
inline void KgeMatrixMult(double* out, const double* a, const double* b)
{
    double copy[16];
    for (int i = 0; i < 16; ++i) copy[i] = a[i];
    for (int r = 0; r < 16; r += 4) {
        const double x = b[r], y = b[r + 1], z = b[r + 2], w = b[r + 3];
        for (int c = 0; c < 4; ++c) {
            out[r + c] = x * copy[c] + y * copy[4 + c] + z * copy[8 + c] + w * copy[12 + c];
        }
    }
}

/// Inverts an affine matrix. The rows of its block must be perpendicular to each other. Doesn't write column
/// 3 of `out`.
///
/// If a row of the block is zero, the matrix has no inverse. The column with the same index is then zero in
/// `out`.
inline void KgeOrthoAffineInverse(double* out, const double* m)
{
    double factors[3];
    for (int r = 0; r < 3; ++r) {
        const double factor = 1 / KgeDot(m + 4 * r, m + 4 * r);
        factors[r] = std::isfinite(factor) ? factor : 0;
    }
    const double i00 = m[0] * factors[0], i01 = m[4] * factors[1], i02 = m[8] * factors[2];
    const double i10 = m[1] * factors[0], i11 = m[5] * factors[1], i12 = m[9] * factors[2];
    const double i20 = m[2] * factors[0], i21 = m[6] * factors[1], i22 = m[10] * factors[2];
    const double x = m[12], y = m[13], z = m[14];
    out[0] = i00, out[1] = i01, out[2] = i02;
    out[4] = i10, out[5] = i11, out[6] = i12;
    out[8] = i20, out[9] = i21, out[10] = i22;
    out[12] = -(x * i00 + y * i10 + z * i20);
    out[13] = -(x * i01 + y * i11 + z * i21);
    out[14] = -(x * i02 + y * i12 + z * i22);
}

/// Gets the transform that applies `b` first, then the inverse of `a`. The rows of the block of `a` must be
/// perpendicular to each other. Doesn't write column 3 of `out`.
inline void KgeAffineMultOrthoInverse(double* out, const double* a, const double* b)
{
    double inverse[16];
    KgeOrthoAffineInverse(inverse, a);
    // Subtract the translations before rotating. This is more accurate if both translations are large, but
    // almost equal.
    const double x = b[12] - a[12], y = b[13] - a[13], z = b[14] - a[14];
    KgeRotationMult(out, inverse, b);
    for (int c = 0; c < 3; ++c) out[12 + c] = x * inverse[c] + y * inverse[4 + c] + z * inverse[8 + c];
}

/// The default tolerance for singular blocks. A block counts as singular if the absolute value of its
/// determinant is at most this fraction of the product of its row lengths.
constexpr double kKgeSingular = 1e-10;

/// Inverts the block of a matrix. Returns false, without writing to `out`, if the block is singular.
/// `singular` is the tolerance: see `kKgeSingular`.
inline bool KgeBlockInverse(double* out, const double* m, double singular = kKgeSingular)
{
    const double c00 = m[5] * m[10] - m[6] * m[9];
    const double c01 = m[2] * m[9] - m[1] * m[10];
    const double c02 = m[1] * m[6] - m[2] * m[5];
    const double determinant = m[0] * c00 + m[4] * c01 + m[8] * c02;
    const double span = KgeLength(m) * KgeLength(m + 4) * KgeLength(m + 8);
    const double f = 1 / determinant;
    if (!(std::fabs(determinant) > singular * span) || !std::isfinite(f)) {
        return false;
    }
    const double c10 = m[6] * m[8] - m[4] * m[10];
    const double c11 = m[0] * m[10] - m[2] * m[8];
    const double c12 = m[2] * m[4] - m[0] * m[6];
    const double c20 = m[4] * m[9] - m[5] * m[8];
    const double c21 = m[1] * m[8] - m[0] * m[9];
    const double c22 = m[0] * m[5] - m[1] * m[4];
    out[0] = c00 * f, out[1] = c01 * f, out[2] = c02 * f;
    out[4] = c10 * f, out[5] = c11 * f, out[6] = c12 * f;
    out[8] = c20 * f, out[9] = c21 * f, out[10] = c22 * f;
    return true;
}

/// Inverts an affine matrix. Returns false, without writing to `out`, if its block is singular. `singular` is
/// the tolerance: see `kKgeSingular`. Doesn't write column 3 of `out`.
inline bool KgeAffineInverse(double* out, const double* m, double singular = kKgeSingular)
{
    const double x = m[12], y = m[13], z = m[14];
    if (!KgeBlockInverse(out, m, singular)) {
        return false;
    }
    for (int c = 0; c < 3; ++c) out[12 + c] = -(x * out[c] + y * out[4 + c] + z * out[8 + c]);
    return true;
}

inline void KgeMatrixAdd(double* out, const double* a, const double* b)
{
    for (int i = 0; i < 16; ++i) out[i] = a[i] + b[i];
}

inline void KgeMatrixSubtract(double* out, const double* a, const double* b)
{
    for (int i = 0; i < 16; ++i) out[i] = a[i] - b[i];
}

/// Gets the length of each row of the block.
inline void KgeMatrixGetLengths(double* lengths, const double* m)
{
    for (int r = 0; r < 3; ++r) lengths[r] = KgeLength(m + 4 * r);
}

/// Gets the scale factors of a matrix, which are the lengths of the rows of its block. All three are negative
/// if the matrix mirrors objects.
inline void KgeMatrixGetScale(double* scale, const double* m)
{
    KgeMatrixGetLengths(scale, m);
    if (KgeDeterminant(m) < 0) {
        for (int r = 0; r < 3; ++r) scale[r] = -scale[r];
    }
}

/// Replaces the zero rows of a block so that it becomes a rotation. The other rows must have length 1. If one
/// row is zero and the others are parallel, the second of these is replaced too. If all rows are zero, the
/// block becomes the identity.
ZEMSDK_API void KgeCompleteRotation(double* m);

/// Divides each row of the block by its scale factor, so that only the rotation remains. If a factor is 0,
/// `KgeCompleteRotation` replaces the row.
inline void KgeMatrixRemoveScale(double* out, const double* m, const double* scale)
{
    const double x = scale[0], y = scale[1], z = scale[2];
    for (int c = 0; c < 3; ++c) {
        out[c] = x != 0 ? m[c] / x : 0;
        out[4 + c] = y != 0 ? m[4 + c] / y : 0;
        out[8 + c] = z != 0 ? m[8 + c] / z : 0;
    }
    if (x == 0 || y == 0 || z == 0) {
        KgeCompleteRotation(out);
    }
}

/// Multiplies each row of the block by its scale factor, and sets the translation.
inline void KgeMatrixSetScaleAndTranslation(double* m, const double* scale, const double* translation)
{
    for (int c = 0; c < 3; ++c) {
        m[c] *= scale[0];
        m[4 + c] *= scale[1];
        m[8 + c] *= scale[2];
        m[12 + c] = translation[c];
    }
}

/// Scales a quaternion so that its largest component is 1 or -1. The squares of the components then can't
/// overflow, or all become 0. A zero quaternion stays zero.
inline void KgeQuaternionRescale(double* out, const double* q)
{
    const double largest = (std::max)({std::fabs(q[0]), std::fabs(q[1]), std::fabs(q[2]), std::fabs(q[3])});
    for (int c = 0; c < 4; ++c) out[c] = largest > 0 ? q[c] / largest : q[c];
}

/// Sets the block to the rotation of a quaternion, which can have any length. A zero quaternion results in
/// the identity.
inline void KgeQuaternionToMatrix(double* m, const double* q)
{
    double rescaled[4];
    if (const double square = KgeDot(q, q) + q[3] * q[3]; square < 1e-200 || square > 1e200) {
        KgeQuaternionRescale(rescaled, q);
        q = rescaled;
    }
    const double x = q[0], y = q[1], z = q[2], w = q[3];
    const double n = x * x + y * y + z * z + w * w;
    const double s = n != 0 ? 2 / n : 0;
    m[0] = 1 - (y * y + z * z) * s;
    m[1] = (x * y + w * z) * s;
    m[2] = (x * z - w * y) * s;
    m[4] = (x * y - w * z) * s;
    m[5] = 1 - (x * x + z * z) * s;
    m[6] = (y * z + w * x) * s;
    m[8] = (x * z + w * y) * s;
    m[9] = (y * z - w * x) * s;
    m[10] = 1 - (x * x + y * y) * s;
}

/// Converts the rotation of a matrix to a quaternion of length 1. The matrix must not contain scaling. The
/// quaternions q and -q describe the same rotation. The result is the one with a positive w. If w is almost
/// 0, the first of x, y and z that isn't almost 0 is positive.
inline void KgeMatrixToQuaternion(double* q, const double* m)
{
    const double t = (m[0] + m[5] + m[10] + 1) / 4;
    if (t > 1e-4) {
        const double w = std::sqrt(t);
        const double f = 0.25 / w;
        q[0] = (m[6] - m[9]) * f;
        q[1] = (m[8] - m[2]) * f;
        q[2] = (m[1] - m[4]) * f;
        q[3] = w;
        return;
    }
    // If the angle is close to 180 degrees, w is too small to divide by. Divide by the largest of x, y and z
    // instead.
    const int i = m[0] >= m[5] ? (m[0] >= m[10] ? 0 : 2) : (m[5] >= m[10] ? 1 : 2);
    const int j = (i + 1) % 3;
    const int k = (i + 2) % 3;
    const double large = std::sqrt((1 + m[5 * i] - m[5 * j] - m[5 * k]) / 4);
    const double f = 0.25 / large;
    double v[4];
    v[i] = large;
    v[j] = (m[4 * i + j] + m[4 * j + i]) * f;
    v[k] = (m[4 * i + k] + m[4 * k + i]) * f;
    v[3] = (m[4 * j + k] - m[4 * k + j]) * f;

    constexpr double kVanishing = 1e-10;
    const int order[] = {3, 0, 1, 2};
    double sign = 1;
    for (const int component : order) {
        if (v[component] * v[component] > kVanishing) {
            sign = v[component] < 0 ? -1 : 1;
            break;
        }
    }
    for (int c = 0; c < 4; ++c) q[c] = sign * v[c];
}

/// Computes the Hamilton product a * b. As a rotation, this product applies `b` first, then `a`.
inline void KgeQuaternionMult(double* out, const double* a, const double* b)
{
    const double ax = a[0], ay = a[1], az = a[2], aw = a[3];
    const double bx = b[0], by = b[1], bz = b[2], bw = b[3];
    out[0] = aw * bx + ax * bw + ay * bz - az * by;
    out[1] = aw * by - ax * bz + ay * bw + az * bx;
    out[2] = aw * bz + ax * by - ay * bx + az * bw;
    out[3] = aw * bw - ax * bx - ay * by - az * bz;
}

/// Gets the shortest rotation from the direction `from` to the direction `to`. The quaternion isn't
/// normalized. If the directions are opposite, all components are 0, except for rounding errors.
inline void GetQuaternionFromPositionToPosition(double* q, const double* from, const double* to)
{
    const double w = KgeLength(from) * KgeLength(to) + KgeDot(from, to);
    KgeCross(q, from, to);
    q[3] = w;
}

/// Gets the shortest rotation about the point `origin` that moves the point `from` into the direction of the
/// point `to`. The quaternion isn't normalized. If the directions are opposite, all components are 0, except
/// for rounding errors.
inline void GetQuaternionFromPositionToPosition(double* q, const double* origin, const double* from,
                                                const double* to)
{
    const double a[] = {from[0] - origin[0], from[1] - origin[1], from[2] - origin[2]};
    const double b[] = {to[0] - origin[0], to[1] - origin[1], to[2] - origin[2]};
    GetQuaternionFromPositionToPosition(q, a, b);
}

}  // namespace zemsdk_vq_infra
