#include "zemfilesdk/math/affine_matrix.h"

namespace zemsdk_vq_infra {

bool KZemXMatrix::operator==(const KZemXMatrix& other) const
{
    for (int r = 0; r < 4; ++r) {
        if (!KgeNear(Double44()[r], other.Double44()[r], 3)) {
            return false;
        }
    }
    return true;
}

KZemVector4 KZemXMatrix::GetT() const
{
    return {Get(3, 0), Get(3, 1), Get(3, 2), 0};
}

KZemVector4 KZemXMatrix::GetR() const
{
    KZemVector4 angles;
    KgeMatrixToEulerXYZScaled(angles, *this);
    return angles;
}

KZemVector4 KZemXMatrix::GetS() const
{
    KZemVector4 scale;
    KgeMatrixGetScale(scale, *this);
    return scale;
}

KZemQuaternion KZemXMatrix::GetQ() const
{
    const KZemVector4 angles = GetR();
    double rotation[16];
    KgeEulerXYZToMatrix(rotation, angles.x, angles.y, angles.z);
    KZemQuaternion q;
    KgeMatrixToQuaternion(q, rotation);
    return q;
}

void KZemXMatrix::SetT(const KZemVector4& translation)
{
    KgeSetTRS(*this, translation, GetR(), GetS());
}

void KZemXMatrix::SetR(const KZemVector4& angles)
{
    KgeSetTRS(*this, GetT(), angles, GetS());
}

void KZemXMatrix::SetS(const KZemVector4& scale)
{
    KgeSetTRS(*this, GetT(), GetR(), scale);
}

void KZemXMatrix::SetQ(const KZemQuaternion& q)
{
    KgeSetTQS(*this, GetT(), q, GetS());
}

void KZemXMatrix::SetTRS(const KZemVector4& translation, const KZemVector4& angles, const KZemVector4& scale)
{
    KgeSetTRS(*this, translation, angles, scale);
    (*this)[3][3] = 1;
}

void KZemXMatrix::SetTQS(const KZemVector4& translation, const KZemQuaternion& q, const KZemVector4& scale)
{
    KgeSetTQS(*this, translation, q, scale);
    (*this)[3][3] = 1;
}

void KZemXMatrix::CreateKZemXMatrixRotation(double x, double y, double z)
{
    // Convert the matrix to angles and back. If the Y angle is almost 90 or -90 degrees, this makes it
    // exactly 90 or -90, as in `GetR`.
    double angles[3];
    KgeEulerXYZToMatrix(*this, x, y, z);
    KgeMatrixToEulerXYZ(angles, *this);
    KgeEulerXYZToMatrix(*this, angles[0], angles[1], angles[2]);
}

KZemXMatrix KZemXMatrix::operator*(double factor) const
{
    KZemXMatrix result;
    for (int r = 0; r < 3; ++r) {
        for (int c = 0; c < 3; ++c) result[r][c] = Get(r, c) * factor;
    }
    return result;
}

KZemXMatrix KZemXMatrix::operator/(double divisor) const
{
    KZemXMatrix result;
    for (int r = 0; r < 3; ++r) {
        for (int c = 0; c < 3; ++c) result[r][c] = Get(r, c) / divisor;
    }
    return result;
}

KZemXMatrix& KZemXMatrix::operator*=(double factor)
{
    for (int r = 0; r < 3; ++r) {
        for (int c = 0; c < 3; ++c) (*this)[r][c] *= factor;
    }
    return *this;
}

KZemXMatrix KZemXMatrix::operator-() const
{
    KZemXMatrix result(*this);
    double* m = result;
    for (int i = 0; i < 16; ++i) m[i] = -m[i];
    return result;
}

KZemXMatrix KZemXMatrix::Transpose() const
{
    KZemXMatrix result;
    for (int r = 0; r < 4; ++r) {
        for (int c = 0; c < 4; ++c) result[r][c] = Get(c, r);
    }
    return result;
}

KZemVector4 KZemXMatrix::MultR(const KZemVector4& angles) const
{
    double m[16];
    KgeEulerXYZToMatrix(m, angles.x, angles.y, angles.z);
    KgeRotationMult(m, *this, m);
    KZemVector4 result;
    KgeMatrixToEulerXYZScaled(result, m);
    return result;
}

KZemVector4 KZemXMatrix::MultS(const KZemVector4& scale) const
{
    KZemXMatrix m(*this);
    KgeMatrixSetScaleAndTranslation(m, scale, GetT());
    return m.GetS();
}

KZemQuaternion KZemXMatrix::MultQ(const KZemQuaternion& q) const
{
    KZemQuaternion result;
    KgeMatrixToQuaternion(result, *this);
    return result.Product(q);
}

void KZemXMatrix::M2V(KZemVector4& angles, const KZemXMatrix& m, ERotationOrder order)
{
    double xyz[3];
    double rotation[16];
    KgeMatrixToEulerXYZScaled(xyz, m);
    KgeEulerXYZToMatrix(rotation, xyz[0], xyz[1], xyz[2]);
    KgeMatrixToAngles(angles, rotation, KgeGetOrder(order));
}

void KZemXMatrix::V2M(KZemXMatrix& m, const KZemVector4& angles, ERotationOrder order)
{
    KgeAnglesToMatrix(m, angles, KgeGetOrder(order));
    m[3] = zemVectorTemplate4<double>(0, 0, 0, 1);
}

}  // namespace zemsdk_vq_infra
