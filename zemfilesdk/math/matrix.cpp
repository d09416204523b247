#include "zemfilesdk/math/matrix.h"

namespace zemsdk_vq_infra {

void KZemMatrix::SetRow(int row, const KZemVector4& values)
{
    for (int c = 0; c < 4; ++c) (*this)[row][c] = values[c];
}

void KZemMatrix::SetColumn(int column, const KZemVector4& values)
{
    for (int r = 0; r < 4; ++r) (*this)[r][column] = values[r];
}

void KZemMatrix::SetTRS(const KZemVector4& translation, const KZemVector4& angles, const KZemVector4& scale)
{
    KgeSetTRS(*this, translation, angles, scale);
    (*this)[3][3] = 1;
}

void KZemMatrix::SetTQS(const KZemVector4& translation, const KZemQuaternion& q, const KZemVector4& scale)
{
    KgeSetTQS(*this, translation, q, scale);
    (*this)[3][3] = 1;
}

KZemMatrix KZemMatrix::operator-() const
{
    KZemMatrix result(*this);
    double* m = result;
    for (int i = 0; i < 16; ++i) m[i] = -m[i];
    return result;
}

KZemMatrix KZemMatrix::Transpose() const
{
    KZemMatrix result;
    for (int r = 0; r < 4; ++r) {
        for (int c = 0; c < 4; ++c) result[r][c] = Get(c, r);
    }
    return result;
}

KZemMatrix KZemMatrix::Inverse() const
{
    KgeLUMatrix lu;
    std::memcpy(lu.m, Double44(), sizeof(lu.m));
    KZemMatrix result;
    if (KgeLUDecompose(lu)) {
        KgeLUSolve(result, lu, result);
    }
    return result;
}

KZemVector4 KZemMatrix::MultNormalize(const KZemVector4& point) const
{
    double h[4];
    for (int c = 0; c < 4; ++c) {
        h[c] = point.x * Get(0, c) + point.y * Get(1, c) + point.z * Get(2, c) + Get(3, c);
    }
    return {h[0] / h[3], h[1] / h[3], h[2] / h[3]};
}

void KZemMatrix::GetElements(KZemVector4& translation, KZemQuaternion& rotation, KZemVector4& shearing,
                             KZemVector4& scaling, double& sign) const
{
    translation.Set(Get(3, 0), Get(3, 1), Get(3, 2), 1);

    // Subtract from each row its components along the previous rows. These components are the shear. If only
    // rounding errors remain, the row counts as zero, and the matrix flattens objects.
    constexpr double kFlat = 1e-14;
    double n[16] = {};
    double along[3][3] = {};
    bool flat = false;
    for (int r = 0; r < 3; ++r) {
        double* row = n + 4 * r;
        std::memcpy(row, Double44()[r], 3 * sizeof(double));
        const double whole = KgeLength(row);
        for (int i = 0; i < r; ++i) along[i][r] = KgeDot(row, n + 4 * i);
        for (int i = 0; i < r; ++i) {
            for (int c = 0; c < 3; ++c) row[c] -= along[i][r] * n[4 * i + c];
        }
        double length = KgeLength(row);
        if (!(length > kFlat * whole)) {
            length = 0;
            flat = true;
        }
        for (int c = 0; c < 3; ++c) row[c] = length != 0 ? row[c] / length : 0;
        scaling[r] = length;
    }
    shearing.x = scaling.y != 0 ? along[0][1] / scaling.y : 0;
    shearing.y = scaling.z != 0 ? along[0][2] / scaling.z : 0;
    shearing.z = scaling.z != 0 ? along[1][2] / scaling.z : 0;

    if (flat) {
        KgeCompleteRotation(n);
    } else if (KgeDeterminant(n) < 0) {
        sign = -1;
        for (double& element : n) element = -element;
    } else {
        sign = 1;
    }
    KgeMatrixToQuaternion(rotation, n);
}

}  // namespace zemsdk_vq_infra
