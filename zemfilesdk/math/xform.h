#pragma once

#include "zemfilesdk/math/kernel_types.h"

namespace zemsdk_vq_infra {

/// A transform whose rotation you can set and read as a matrix, as XYZ angles in degrees, or as a quaternion.
/// If you set a matrix with scaling, `GetR` and `GetQ` return wrong values.
///
/// The rotation is converted when you read it, and the result is cached. So two threads must not use the same
/// object at the same time, even if both only read it.
class ZEMSDK_API KgeXForm {
public:
    KgeXForm() = default;
    KgeXForm(const KgeAMatrix& m) : mMatrix(m), mValid(kMatrix) {}
    KgeXForm(const kDouble44& m) : mMatrix(m), mValid(kMatrix) {}
    KgeXForm(const KgeRVector& angles) : mAngles(angles), mValid(kAngles) {}
    KgeXForm(const KgeRVector& angles, int order) : mMatrix(angles, order), mValid(kMatrix) {}
    KgeXForm(const KgeTVector& translation) : mMatrix(translation) {}
    KgeXForm(const KgeTVector& translation, const KgeQuaternion& q)
        : mMatrix(translation, q), mQuaternion(q), mValid(kMatrix | kQuaternion)
    {
    }
    KgeXForm(const KgeTVector& translation, const KgeRVector& angles)
        : mMatrix(translation, angles), mAngles(angles), mValid(kMatrix | kAngles)
    {
    }
    KgeXForm(const KgeTVector& translation, const KgeRVector& angles, int order)
        : mMatrix(translation, angles, order), mValid(kMatrix)
    {
    }

    /// Replaces the whole transform, even if `m` is only a rotation or a translation.
    KgeXForm& operator=(const KgeAMatrix& m) { return *this = m.m; }
    KgeXForm& operator=(const KgeRMatrix& m) { return *this = m.m; }
    KgeXForm& operator=(const KgeTMatrix& m) { return *this = m.m; }
    KgeXForm& operator=(const kDouble44& m)
    {
        SetM(m);
        return *this;
    }

    void Init() { *this = KgeXForm(); }

    const KgeAMatrix& GetM() const
    {
        if (!(mValid & kMatrix)) {
            if (mValid & kQuaternion) {
                KgeQuaternionToMatrix(mMatrix, mQuaternion);
            } else {
                KgeEulerXYZToMatrix(mMatrix, mAngles.x, mAngles.y, mAngles.z);
            }
            mValid |= kMatrix;
        }
        return mMatrix;
    }

    const KgeQuaternion& GetQ() const
    {
        if (!(mValid & kQuaternion)) {
            KgeMatrixToQuaternion(mQuaternion, GetM());
            mValid |= kQuaternion;
        }
        return mQuaternion;
    }

    const KgeRVector& GetR() const
    {
        if (!(mValid & kAngles)) {
            if (mValid & kMatrix) {
                KgeMatrixToEulerXYZ(mAngles, mMatrix);
            } else {
                mAngles = KgeRVector(mQuaternion);
            }
            mValid |= kAngles;
        }
        return mAngles;
    }
    double GetRX() const { return GetR().x; }
    double GetRY() const { return GetR().y; }
    double GetRZ() const { return GetR().z; }
    /// Gets the angles for the given `EKgeOrder`, in the sequence of the rotations.
    void GetR(KgeRVector& angles, int order) const
    {
        angles = order == eKgeXYZ ? GetR() : KgeRVector(GetM(), order);
    }

    const KgeTVector& GetT() const { return Row(3); }
    double GetTX() const { return mMatrix.m[3][0]; }
    double GetTY() const { return mMatrix.m[3][1]; }
    double GetTZ() const { return mMatrix.m[3][2]; }

    /// `GetI`, `GetJ` and `GetK` return the X, Y and Z axes of the transform. If you have set the rotation as
    /// angles or as a quaternion, call `GetM` first. Otherwise the axes are outdated.
    const KgeTVector& GetI() const { return Row(0); }
    const KgeTVector& GetJ() const { return Row(1); }
    const KgeTVector& GetK() const { return Row(2); }

    void SetM(const KgeAMatrix& m) { SetM(m.m); }
    void SetM(const kDouble44& m)
    {
        mMatrix = m;
        mValid = kMatrix;
    }

    // Setting the rotation. These functions keep the translation.
    void SetQ(const KgeQuaternion& q)
    {
        mQuaternion = q;
        mValid = kQuaternion;
    }
    void SetR(const KgeRVector& angles)
    {
        mAngles = angles;
        mValid = kAngles;
    }
    void SetR(double x, double y, double z) { SetR(KgeRVector(x, y, z)); }
    void SetR(const KgeRVector& angles, int order)
    {
        KgeEulerToMatrix(mMatrix, angles.x, angles.y, angles.z, order);
        mValid = kMatrix;
    }
    void SetRX(double angle) { SetR(angle, GetR().y, GetR().z); }
    void SetRY(double angle) { SetR(GetR().x, angle, GetR().z); }
    void SetRZ(double angle) { SetR(GetR().x, GetR().y, angle); }

    void SetT(const KgeTVector& translation)
    {
        SetTX(translation.x);
        SetTY(translation.y);
        SetTZ(translation.z);
    }
    void SetTX(double x) { mMatrix.m[3][0] = x; }
    void SetTY(double y) { mMatrix.m[3][1] = y; }
    void SetTZ(double z) { mMatrix.m[3][2] = z; }

    /// Combines two transforms: the result applies this transform first, then `other`.
    KgeXForm& operator*=(const KgeXForm& other)
    {
        GetM();
        KgeAffineMult(mMatrix, other.GetM(), mMatrix);
        mValid = kMatrix;
        return *this;
    }
    /// Combines two transforms: the result applies this transform first, then the inverse of `other`. The
    /// axes of `other` must be perpendicular to each other.
    KgeXForm& operator/=(const KgeXForm& other)
    {
        GetM();
        KgeAffineMultOrthoInverse(mMatrix, other.GetM(), mMatrix);
        mValid = kMatrix;
        return *this;
    }

private:
    enum EForm { kMatrix = 1, kAngles = 2, kQuaternion = 4 };

    const KgeTVector& Row(int row) const { return reinterpret_cast<const KgeTVector&>(mMatrix.m[row]); }

    mutable KgeAMatrix mMatrix;
    mutable KgeQuaternion mQuaternion;
    mutable KgeRVector mAngles;
    mutable int mValid = kMatrix | kAngles | kQuaternion;
};

}  // namespace zemsdk_vq_infra
