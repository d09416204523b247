#pragma once

#include <cstdint>
#include <cstring>
#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/math/euler.h"
#include "zemfilesdk/math/kernel_types.h"

namespace zemsdk_vq_infra {

// The transform engine turns what is animated on a node, its degrees of freedom (DoF), into matrices and
// back.
//
// Its names are short: L is local to the parent and G global; T, R and S are translation, rotation and
// scaling; LT is a vector, LRM and LSM are matrices, LS is a vector of scale factors, and GX the whole global
// matrix. Points are rows, so that in a product A B the transform A acts first. Angles are in degrees and
// belong to the axis that they are named after, whatever the order. Results are the first argument, and may
// be one of the others.

/// The order of three rotations: one of the kernel orders, which are twice the `ERotationOrder` of a node.
/// Any other number counts as XYZ.
class ZEMSDK_API KQDRotationOrder {
public:
    KQDRotationOrder() = default;
    explicit KQDRotationOrder(int order) : mOrder(order) {}

    int GetOrder() const { return mOrder; }
    void SetOrder(int order) { mOrder = order; }

    /// The axes (0 = X) that the first, second and third angle turn about.
    const int* GetAxes() const
    {
        const bool isEuler = mOrder >= 0 && mOrder < eKgeSphericXYZ;
        return KmEulerAxis[isEuler ? mOrder : eKgeXYZ];
    }

    /// Angles to matrix, and back.
    void V2M(KgeRMatrix& matrix, const KgeRVector& angles) const
    {
        KgeAnglesToMatrix(matrix, angles, mOrder);
    }
    void M2V(KgeRVector& angles, const KgeRMatrix& matrix) const
    {
        KgeMatrixToAngles(angles, matrix, mOrder);
    }

    /// The angles of the same rotation that are nearest to a reference; true when all three had to change.
    /// The spheric form has no others, and orders that repeat an axis only gain whole turns.
    bool V2VRef(KgeRVector& out, const KgeRVector& angles, const KgeRVector& reference) const;

private:
    int32_t mOrder = 0;
};

/// Values that few transforms change: until one does, it shares them with those that it was copied from, or
/// with all that have the defaults. Every node has a transform, so this counts.
template <class T>
class KQDShared {
public:
    KQDShared() = default;
    // Nothing is moved: what was moved from would be left without values.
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

/// A smallest and a largest value for each axis, each of them on or off.
class ZEMSDK_API KQDLimit {
public:
    KQDLimit() = default;
    /// The same smallest and largest value for all axes, none of them on.
    explicit KQDLimit(double value)
    {
        SetMin(value, value, value);
        SetMax(value, value, value);
    }

    /// Keeps a vector within what is on; a maximum wins over a larger minimum. Whether the limit is active is
    /// for the caller to ask.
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

    /// Whether the axis is held at one value: both ends are on, and there is nothing between them.
    bool GetXCenterEnable() const { return Has(eXMin) && Has(eXMax) && mValues->mMin[0] >= mValues->mMax[0]; }
    bool GetYCenterEnable() const { return Has(eYMin) && Has(eYMax) && mValues->mMin[1] >= mValues->mMax[1]; }
    bool GetZCenterEnable() const { return Has(eZMin) && Has(eZMax) && mValues->mMin[2] >= mValues->mMax[2]; }

    void GetMin(KgeTVector& min) const { min = mValues->mMin; }
    void SetMin(const KgeTVector& min) { mValues.Set(&KValues::mMin, min); }
    void SetMin(double x, double y, double z) { SetMin(KgeTVector(x, y, z)); }
    void GetMax(KgeTVector& max) const { max = mValues->mMax; }
    void SetMax(const KgeTVector& max) { mValues.Set(&KValues::mMax, max); }
    void SetMax(double x, double y, double z) { SetMax(KgeTVector(x, y, z)); }

    /// Stored for callers.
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

/// The rotation of a node: its angles in their order, between a rotation before and one after them.
///
/// As a matrix it is the inverse of the post-rotation, then the angles, then the pre-rotation.
class ZEMSDK_API KQDRotationSpace {
public:
    void DoF2LRM(KgeRMatrix& lrm, const KgeRVector& dof) const;
    void LRM2DoF(KgeRVector& dof, const KgeRMatrix& lrm) const;

    /// From a matrix, or from XYZ angles whatever the order; angles of 0 take the rotation away.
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

    /// Stored for callers.
    double GetAxisLen() const { return mAxisLen; }
    void SetAxisLen(double length) { mAxisLen = length; }

    /// The axes that the first, second and third angle turn about: rows of the post-rotation, valid until
    /// that is set.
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

/// What a node takes over from the scaling of its parent. With any other value the operations that depend on
/// it change nothing.
enum kQDInheritType : int32_t {
    eQDInheritPerAxis = 0,     ///< Factor by factor, along the node's own axes.
    eQDInheritParent = 1,      ///< As the parent is scaled, seen through the node's rotation.
    eQDInheritGrandparent = 2  ///< The same without what the parent itself adds.
};

/// The transform of a node: pivots and offsets, the rotation space, how scaling is inherited, and limits.
///
/// A point v of the node comes to ((v - SPivot) S + SPivot + SOffset - RPivot) LRM + RPivot + ROffset + T.
/// Results are finite for every finite input: an axis on which something is scaled to 0 counts as unscaled on
/// the way back.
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
    /// Whether it is anything but (0, 0, 0).
    bool HasROffset() const { return (mFlags & eHasROffset) != 0; }
    bool HasRPivot() const { return (mFlags & eHasRPivot) != 0; }
    bool HasSOffset() const { return (mFlags & eHasSOffset) != 0; }
    bool HasSPivot() const { return (mFlags & eHasSPivot) != 0; }

    // The rotation space, which counts while the rotation is active.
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

    // Between what is animated and the local transform.

    /// Plain XYZ angles while the rotation isn't active, or while its space is for limits only and this isn't
    /// about them.
    void DoF2LRM(KgeRMatrix& lrm, const KgeRVector& dof, bool forLimits = false) const;
    void LRM2DoF(KgeRVector& dof, const KgeRMatrix& lrm, bool forLimits = false) const;
    /// What pivots and offsets add to the translation.
    void SumPivots(KgeTVector& sum, const KgeRMatrix& lrm, const KgeSMatrix& lsm) const;
    void DoF2LT(KgeTVector& lt, const KgeTVector& dof, const KgeRMatrix& lrm, const KgeSMatrix& lsm) const;
    void LT2DoF(KgeTVector& dof, const KgeTVector& lt, const KgeRMatrix& lrm, const KgeSMatrix& lsm) const;

    // Between local and global scaling. `parentLs` are the factors of the parent alone.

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
    /// For scaling that is inherited axis by axis only; otherwise nothing is written.
    void GX2GTRSM(KgeTVector& gt, KgeRMatrix& grm, KgeSMatrix& gsm, const KgeAMatrix& gx) const;
    void GX2GSM(KgeSMatrix& gsm, const KgeAMatrix& gx, const KgeRMatrix& grm) const;
    void GX2GXInv(KgeAMatrix& inverse, const KgeAMatrix& gx) const;

    // Weighted sums; the weights are taken as they are. While the rotation isn't active, angles go through
    // quaternions.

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

    // The scaling that the node takes over, seen from its own axes: what LSM2GSM and its three relatives
    // share. False for an unknown type.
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
