#pragma once

#include <cstdint>
#include <cstring>
#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/math/euler.h"
#include "zemfilesdk/math/kernel_types.h"

namespace zemsdk_vq_infra {

// The transform engine. It converts the animated values of a node, its degrees of freedom (DoF), to matrices
// and back.
//
// The names of functions and parameters consist of abbreviations: L is local (relative to the parent), G is
// global, T is translation, R is rotation, S is scaling, M is a matrix, and X is a whole transform. For
// example, LT is a local translation vector, LRM is a local rotation matrix, and LS contains local scale
// factors.
//
// Points are row vectors, so the product A B applies A first. Angles are in degrees, and x is the angle about
// the X axis in every rotation order. Results are written to the first parameters, which can be the same
// objects as other arguments.

/// The order in which three angles are applied. Its number is twice the `ERotationOrder` of a node, or odd if
/// the third rotation is about the first axis again. Numbers other than 0 to 12 count as XYZ.
class ZEMSDK_API KQDRotationOrder {
public:
    KQDRotationOrder() = default;
    explicit KQDRotationOrder(int order) : mOrder(order) {}

    int GetOrder() const { return mOrder; }
    void SetOrder(int order) { mOrder = order; }

    /// Returns the axes of the first, second and third rotation: 0 is X, 1 is Y and 2 is Z.
    const int* GetAxes() const
    {
        const bool isEuler = mOrder >= 0 && mOrder < eKgeSphericXYZ;
        return KmEulerAxis[isEuler ? mOrder : eKgeXYZ];
    }

    /// `V2M` converts angles to a rotation matrix, and `M2V` converts a rotation matrix to angles.
    void V2M(KgeRMatrix& matrix, const KgeRVector& angles) const
    {
        KgeAnglesToMatrix(matrix, angles, mOrder);
    }
    void M2V(KgeRVector& angles, const KgeRMatrix& matrix) const
    {
        KgeMatrixToAngles(angles, matrix, mOrder);
    }

    /// Finds the angles nearest to `reference` that describe the same rotation as `angles`.
    ///
    /// Adds whole turns, and also tries the second triple of angles that describes the rotation. Returns true
    /// if `out` is this second triple. If the order repeats an axis, only adds whole turns. In the order
    /// `eKgeSphericXYZ`, copies the angles unchanged.
    bool V2VRef(KgeRVector& out, const KgeRVector& angles, const KgeRVector& reference) const;

private:
    int32_t mOrder = 0;
};

/// Values that are copied on write: objects share them until one object changes a value. New objects share
/// the default values.
///
/// This saves memory, because every node has a transform, but most have the default values.
template <class T>
class KQDShared {
public:
    KQDShared() = default;
    // There are no move operations, because they would leave the source object without values.
    KQDShared(const KQDShared&) = default;
    KQDShared& operator=(const KQDShared&) = default;

    const T* operator->() const { return mValues.get(); }

    template <class Member>
    void Set(Member T::*member, const Member& value)
    {
        if (std::memcmp(&(mValues.get()->*member), &value, sizeof value) == 0) return;
        if (mValues.use_count() > 1) mValues = std::make_shared<T>(*mValues);
        mValues.get()->*member = value;
    }

private:
    static const std::shared_ptr<T>& GetDefaults()
    {
        static const auto& defaults = *new std::shared_ptr<T>(std::make_shared<T>());
        return defaults;
    }

    std::shared_ptr<T> mValues = GetDefaults();
};

/// A minimum and a maximum for each axis. Each of them can be enabled separately.
class ZEMSDK_API KQDLimit {
public:
    KQDLimit() = default;
    /// Sets the minimum and the maximum of all axes to `value`, without enabling them.
    explicit KQDLimit(double value)
    {
        SetMin(value, value, value);
        SetMax(value, value, value);
    }

    /// Clamps a vector to the enabled minimums and maximums, even if `GetActive` returns false. If the
    /// minimum of an axis is larger than its maximum, the result is the maximum.
    void Apply(KgeTVector& out, const KgeTVector& in) const;

    bool GetActive() const { return Has(eActive); }
    void SetActive(bool on) { Set(eActive, on); }

    bool GetXMinEnable() const { return Has(eXMin); }
    bool GetYMinEnable() const { return Has(eYMin); }
    bool GetZMinEnable() const { return Has(eZMin); }
    bool GetXMaxEnable() const { return Has(eXMax); }
    bool GetYMaxEnable() const { return Has(eYMax); }
    bool GetZMaxEnable() const { return Has(eZMax); }
    void SetXMinEnable(bool on) { Set(eXMin, on); }
    void SetYMinEnable(bool on) { Set(eYMin, on); }
    void SetZMinEnable(bool on) { Set(eZMin, on); }
    void SetXMaxEnable(bool on) { Set(eXMax, on); }
    void SetYMaxEnable(bool on) { Set(eYMax, on); }
    void SetZMaxEnable(bool on) { Set(eZMax, on); }
    bool GetSomethingEnable() const { return Has(eAnyAxis); }

    /// `GetXCenterEnable`, `GetYCenterEnable` and `GetZCenterEnable` return whether the axis is fixed: both
    /// its minimum and its maximum are enabled, and the minimum isn't smaller than the maximum.
    bool GetXCenterEnable() const { return Has(eXMin) && Has(eXMax) && mValues->mMin[0] >= mValues->mMax[0]; }
    bool GetYCenterEnable() const { return Has(eYMin) && Has(eYMax) && mValues->mMin[1] >= mValues->mMax[1]; }
    bool GetZCenterEnable() const { return Has(eZMin) && Has(eZMax) && mValues->mMin[2] >= mValues->mMax[2]; }

    void GetMin(KgeTVector& min) const { min = mValues->mMin; }
    void SetMin(const KgeTVector& min) { mValues.Set(&KValues::mMin, min); }
    void SetMin(double x, double y, double z) { SetMin(KgeTVector(x, y, z)); }
    void GetMax(KgeTVector& max) const { max = mValues->mMax; }
    void SetMax(const KgeTVector& max) { mValues.Set(&KValues::mMax, max); }
    void SetMax(double x, double y, double z) { SetMax(KgeTVector(x, y, z)); }

    /// The stiffness of the limits is stored for the host. The library doesn't use it.
    void GetStiffness(KgeTVector& stiffness) const { stiffness = mValues->mStiffness; }
    void SetStiffness(const KgeTVector& stiffness) { mValues.Set(&KValues::mStiffness, stiffness); }
    void SetStiffness(double x, double y, double z) { SetStiffness(KgeTVector(x, y, z)); }
    bool HasStiffness() const
    {
        const KgeTVector& stiffness = mValues->mStiffness;
        return stiffness[0] > 0.0 || stiffness[1] > 0.0 || stiffness[2] > 0.0;
    }

private:
    enum EFlag : uint32_t {
        eActive = 0x01,
        eXMin = 0x02,
        eYMin = 0x04,
        eZMin = 0x08,
        eXMax = 0x10,
        eYMax = 0x20,
        eZMax = 0x40,
        eAnyAxis = 0x7E
    };

    bool Has(EFlag flags) const { return (mFlags & flags) != 0; }
    void Set(EFlag flag, bool on) { mFlags = on ? mFlags | flag : mFlags & ~uint32_t(flag); }

    struct KValues {
        KgeTVector mMin;
        KgeTVector mMax;
        KgeTVector mStiffness;
    };

    uint32_t mFlags = 0;
    KQDShared<KValues> mValues;
};

/// The rotation of a node: animated angles with a rotation order and limits, and a fixed pre-rotation and
/// post-rotation.
///
/// A point is rotated first by the inverse of the post-rotation, then by the angles, and then by the
/// pre-rotation.
class ZEMSDK_API KQDRotationSpace {
public:
    void DoF2LRM(KgeRMatrix& lrm, const KgeRVector& dof) const;
    void LRM2DoF(KgeRVector& dof, const KgeRMatrix& lrm) const;

    /// `SetPreRM` and `SetPostRM` accept a matrix, or angles in the order XYZ, even if the node has another
    /// rotation order. If all angles are 0, they remove the rotation.
    void SetPreRM(const KgeRMatrix& matrix)
    {
        mRotations.Set(&KRotations::mPreRM, matrix);
        mFlags |= eHasPreRM;
    }
    void SetPreRM(const KgeRVector& angles) { SetRotation(&KRotations::mPreRM, angles, eHasPreRM); }
    void GetPreRM(KgeRMatrix& matrix) const { matrix = mRotations->mPreRM; }
    bool HasPreRM() const { return (mFlags & eHasPreRM) != 0; }
    void SetPostRM(const KgeRMatrix& matrix)
    {
        mRotations.Set(&KRotations::mPostRM, matrix);
        mFlags |= eHasPostRM;
    }
    void SetPostRM(const KgeRVector& angles) { SetRotation(&KRotations::mPostRM, angles, eHasPostRM); }
    void GetPostRM(KgeRMatrix& matrix) const { matrix = mRotations->mPostRM; }
    bool HasPostRM() const { return (mFlags & eHasPostRM) != 0; }

    /// The length of the axes is stored for the host. The library doesn't use it.
    double GetAxisLen() const { return mAxisLen; }
    void SetAxisLen(double length) { mAxisLen = length; }

    /// `GetIAxis`, `GetJAxis` and `GetKAxis` return the axes of the first, second and third rotation, which
    /// are rows of the post-rotation matrix. The references are valid until the pre-rotation or the
    /// post-rotation is set.
    const KgeTVector& GetIAxis() const { return GetAxis(0); }
    const KgeTVector& GetJAxis() const { return GetAxis(1); }
    const KgeTVector& GetKAxis() const { return GetAxis(2); }

    KQDRotationOrder& GetRotationOrder() { return mRotationOrder; }
    const KQDRotationOrder& GetRotationOrder() const { return mRotationOrder; }
    KQDLimit& GetRotationLimit() { return mRotationLimit; }
    const KQDLimit& GetRotationLimit() const { return mRotationLimit; }

private:
    enum EFlag : uint32_t { eHasPreRM = 0x1, eHasPostRM = 0x2 };

    struct KRotations {
        KgeRMatrix mPreRM;
        KgeRMatrix mPostRM;
    };

    void SetRotation(KgeRMatrix KRotations::*member, const KgeRVector& angles, EFlag flag)
    {
        const bool has = angles.x != 0.0 || angles.y != 0.0 || angles.z != 0.0;
        KgeRMatrix matrix;
        if (has) KgeEulerXYZToMatrix(matrix, angles.x, angles.y, angles.z);
        mRotations.Set(member, matrix);
        mFlags = has ? mFlags | flag : mFlags & ~uint32_t(flag);
    }

    const KgeTVector& GetAxis(int turn) const
    {
        return reinterpret_cast<const KgeTVector&>(mRotations->mPostRM.m[mRotationOrder.GetAxes()[turn]]);
    }

    uint32_t mFlags = 0;
    KQDShared<KRotations> mRotations;
    double mAxisLen = 0.0;
    KQDRotationOrder mRotationOrder;
    KQDLimit mRotationLimit;
};

/// How a node inherits the scaling of its parent. The values are those of `ETransformInheritType`. For any
/// other value, functions that depend on the type leave their results unchanged.
enum kQDInheritType : int32_t {
    eQDInheritPerAxis = 0,     ///< Multiplies the scale factors per axis. They apply to the node's own axes.
    eQDInheritParent = 1,      ///< Multiplies the matrices. This can shear a rotated node.
    eQDInheritGrandparent = 2  ///< Like `eQDInheritParent`, but without the parent's own scaling.
};

/// The parameters of a node's transform, such as pivots, limits and the inheritance of scaling, and the
/// calculations with them.
///
/// A point v is transformed to ((v - SPivot) S + SPivot + SOffset - RPivot) R + RPivot + ROffset + T. S is
/// the scaling matrix, R the local rotation matrix and T the animated translation.
///
/// Results are finite for all finite arguments. For example, if the parent scales an axis to 0, the local
/// scale factor can't be calculated from the global one, and is set to 1.
class ZEMSDK_API KQDTransform {
public:
    kQDInheritType GetInheritType() const { return mInheritType; }
    void SetInheritType(kQDInheritType type) { mInheritType = type; }

    void GetROffset(KgeTVector& offset) const { offset = mPivots->mROffset; }
    void GetRPivot(KgeTVector& pivot) const { pivot = mPivots->mRPivot; }
    void GetSOffset(KgeTVector& offset) const { offset = mPivots->mSOffset; }
    void GetSPivot(KgeTVector& pivot) const { pivot = mPivots->mSPivot; }
    void SetROffset(const KgeTVector& offset) { SetVector(&KPivots::mROffset, offset, eHasROffset); }
    void SetRPivot(const KgeTVector& pivot) { SetVector(&KPivots::mRPivot, pivot, eHasRPivot); }
    void SetSOffset(const KgeTVector& offset) { SetVector(&KPivots::mSOffset, offset, eHasSOffset); }
    void SetSPivot(const KgeTVector& pivot) { SetVector(&KPivots::mSPivot, pivot, eHasSPivot); }
    /// `HasROffset`, `HasRPivot`, `HasSOffset` and `HasSPivot` return whether the offset or pivot differs
    /// from (0, 0, 0).
    bool HasROffset() const { return (mFlags & eHasROffset) != 0; }
    bool HasRPivot() const { return (mFlags & eHasRPivot) != 0; }
    bool HasSOffset() const { return (mFlags & eHasSOffset) != 0; }
    bool HasSPivot() const { return (mFlags & eHasSPivot) != 0; }

    // The rotation space: rotation order, pre-rotation and post-rotation. It is used only if
    // `IsRotationActive` returns true.
    KQDRotationSpace& GetRotationSpace() { return mRotationSpace; }
    const KQDRotationSpace& GetRotationSpace() const { return mRotationSpace; }
    void SetPreRM(const KgeRVector& angles) { mRotationSpace.SetPreRM(angles); }
    void GetPreRM(KgeRMatrix& matrix) const { mRotationSpace.GetPreRM(matrix); }
    bool HasPreRM() const { return mRotationSpace.HasPreRM(); }
    void SetPostRM(const KgeRVector& angles) { mRotationSpace.SetPostRM(angles); }
    void GetPostRM(KgeRMatrix& matrix) const { mRotationSpace.GetPostRM(matrix); }
    bool HasPostRM() const { return mRotationSpace.HasPostRM(); }
    double GetAxisLen() const { return mRotationSpace.GetAxisLen(); }
    void SetAxisLen(double length) { mRotationSpace.SetAxisLen(length); }
    bool GetRotationSpaceForLimitOnly() const { return mRotationSpaceForLimitOnly; }
    void SetRotationSpaceForLimitOnly(bool on) { mRotationSpaceForLimitOnly = on; }

    KQDLimit& GetTranslationLimit() { return mTranslationLimit; }
    const KQDLimit& GetTranslationLimit() const { return mTranslationLimit; }
    KQDLimit& GetRotationLimit() { return mRotationSpace.GetRotationLimit(); }
    const KQDLimit& GetRotationLimit() const { return mRotationSpace.GetRotationLimit(); }
    KQDLimit& GetScalingLimit() { return mScalingLimit; }
    const KQDLimit& GetScalingLimit() const { return mScalingLimit; }
    bool IsTranslationActive() const { return mTranslationLimit.GetActive(); }
    bool IsRotationActive() const { return GetRotationLimit().GetActive(); }
    bool IsScalingActive() const { return mScalingLimit.GetActive(); }

    // Conversions between animated values and the local transform.

    /// `DoF2LRM` converts animated angles to the local rotation matrix, and `LRM2DoF` converts the matrix to
    /// angles.
    ///
    /// If `IsRotationActive` returns false, both ignore the rotation order, the pre-rotation and the
    /// post-rotation, and apply the angles in the order XYZ. They also do this if
    /// `GetRotationSpaceForLimitOnly` returns true and `forLimits` is false.
    void DoF2LRM(KgeRMatrix& lrm, const KgeRVector& dof, bool forLimits = false) const;
    void LRM2DoF(KgeRVector& dof, const KgeRMatrix& lrm, bool forLimits = false) const;
    /// Calculates what the pivots and offsets add to the translation.
    void SumPivots(KgeTVector& sum, const KgeRMatrix& lrm, const KgeSMatrix& lsm) const;
    void DoF2LT(KgeTVector& lt, const KgeTVector& dof, const KgeRMatrix& lrm, const KgeSMatrix& lsm) const;
    void LT2DoF(KgeTVector& dof, const KgeTVector& lt, const KgeRMatrix& lrm, const KgeSMatrix& lsm) const;

    // Conversions between local and global scaling. `parentLs` contains the local scale factors of the
    // parent.

    void LSM2GSM(KgeSMatrix& gsm, const KgeSMatrix& parentGsm, const KgeSMatrix& lsm, const KgeRMatrix& lrm,
                 const KgeSVector& parentLs) const;
    void GSM2LSM(KgeSMatrix& lsm, const KgeSMatrix& parentGsm, const KgeSMatrix& gsm, const KgeRMatrix& lrm,
                 const KgeSVector& parentLs) const;
    void LS2GS(KgeSVector& gs, const KgeSMatrix& parentGsm, const KgeSVector& ls, const KgeRMatrix& lrm,
               const KgeSVector& parentLs) const;
    void GS2LS(KgeSVector& ls, const KgeSMatrix& parentGsm, const KgeSVector& gs, const KgeRMatrix& lrm,
               const KgeSVector& parentLs) const;

    // The global matrix.

    void GTRSM2GX(KgeAMatrix& gx, const KgeTVector& gt, const KgeRMatrix& grm, const KgeSMatrix& gsm) const;
    /// Splits the global matrix into translation, rotation and scaling. Supports only `eQDInheritPerAxis`:
    /// for other types, leaves the results unchanged.
    void GX2GTRSM(KgeTVector& gt, KgeRMatrix& grm, KgeSMatrix& gsm, const KgeAMatrix& gx) const;
    void GX2GSM(KgeSMatrix& gsm, const KgeAMatrix& gx, const KgeRMatrix& grm) const;
    void GX2GXInv(KgeAMatrix& inverse, const KgeAMatrix& gx) const;

    // Weighted sums of two translations, rotations or scalings. The weights aren't normalized. `BlendR` adds
    // the angles if `IsRotationActive` returns true. Otherwise it converts them to quaternions and adds
    // these.

    void BlendT(KgeTVector& out, const KgeTVector& a, const KgeTVector& b, double weightA,
                double weightB) const;
    void BlendR(KgeRVector& out, const KgeRVector& a, const KgeRVector& b, double weightA,
                double weightB) const;
    void BlendS(KgeSVector& out, const KgeSVector& a, const KgeSVector& b, double weightA,
                double weightB) const;

private:
    enum EFlag : uint32_t { eHasROffset = 0x1, eHasRPivot = 0x2, eHasSOffset = 0x4, eHasSPivot = 0x8 };

    struct KPivots {
        KgeTVector mROffset;
        KgeTVector mRPivot;
        KgeTVector mSOffset;
        KgeTVector mSPivot;
    };

    void SetVector(KgeTVector KPivots::*member, const KgeTVector& value, EFlag flag)
    {
        const bool has = value[0] != 0.0 || value[1] != 0.0 || value[2] != 0.0;
        mPivots.Set(member, value);
        mFlags = has ? mFlags | flag : mFlags & ~uint32_t(flag);
    }

    static const KQDLimit& GetUnscaledLimit();

    bool UsesRotationSpace(bool forLimits) const
    {
        return IsRotationActive() && (!mRotationSpaceForLimitOnly || forLimits);
    }

    // Calculates the scaling that the node inherits, relative to its own axes. Returns false if the inherit
    // type is unknown.
    bool GetInheritedScaling(KgeSMatrix& inherited, const KgeSMatrix& parentGsm, const KgeRMatrix& lrm,
                             const KgeSVector& parentLs) const;

    uint32_t mFlags = 0;
    kQDInheritType mInheritType = eQDInheritPerAxis;
    KQDShared<KPivots> mPivots;
    bool mRotationSpaceForLimitOnly = false;
    KQDRotationSpace mRotationSpace;
    KQDLimit mTranslationLimit;
    KQDLimit mScalingLimit = GetUnscaledLimit();
};

}  // namespace zemsdk_vq_infra
