#pragma once

#include "zemfilesdk/math/kernel_types.h"

namespace zemsdk_vq_infra {

/// Limits for the translation, rotation and scaling of an object.
///
/// The limits apply to relative values: translations are relative to `translationOffset`, and scale factors
/// to `scalingReference`. Rotations are relative to `preRotation` and `postRotation`.
///
/// - `GetT`, `GetR` and `GetS` convert a value to a relative one.
/// - `ClampT`, `ClampR` and `ClampS` limit a relative value to the range from its minimum to its maximum. If
///   the minimum is larger than the maximum, the result is the maximum.
/// - `SetT`, `SetR` and `SetS` convert a relative value back.
/// - `ConstraintT`, `ConstraintR` and `ConstraintS` do all three steps.
class ZEMSDK_API KTRSLimits {
public:
    enum ERotationMode {
        eSpheric,  ///< Angles in the order `eSphericXYZ`.
        eEuler,    ///< XYZ angles.
    };

    // Flags for callers. This class ignores them.
    bool translationFlag = false;
    bool rotationFlag = false;
    bool scalingFlag = false;

    KgeTVector translationOffset;
    KgeRVector rotation;  ///< A value for callers. This class ignores it.
    KgeSVector scalingReference;

    KgeTVector translationMin;
    KgeTVector translationMax;
    KgeRVector rotationMin;
    KgeRVector rotationMax;
    KgeSVector scalingMin;
    KgeSVector scalingMax;

    /// A value of `ERotationMode`. If the number isn't in this enum, `GetR` doesn't change `angles`, and
    /// `SetR` ignores `angles`.
    int rotationMode = eEuler;
    /// If 1, `ClampR` also limits the Y and Z angles together, to a roughly elliptical cone.
    int coneMode = 0;

    KgeQuaternion quaternion;       ///< A value for callers. This class ignores it.
    KgeRMatrix postRotation;        ///< Applied after the limited rotation.
    KgeRMatrix secondRotation;      ///< A value for callers. This class ignores it.
    KgeRMatrix inversePreRotation;  ///< The inverse of `preRotation`, for `GetR`. Set both matrices.
    KgeRMatrix preRotation;         ///< Applied before the limited rotation.

    void ClampT(KgeTVector& out, const KgeTVector& in) const;
    void ClampR(KgeRVector& out, const KgeRVector& in) const;
    void ClampS(KgeSVector& out, const KgeSVector& in) const;

    void GetT(KgeTVector& out, const KgeTVector& in) const;
    void SetT(KgeTVector& out, const KgeTVector& in) const;
    void GetS(KgeSVector& out, const KgeSVector& in) const;
    void SetS(KgeSVector& out, const KgeSVector& in) const;
    void GetR(KgeRVector& angles, const KgeRMatrix& m) const;
    void SetR(KgeRMatrix& m, const KgeRVector& angles) const;

    void ConstraintT(KgeTVector& out, const KgeTVector& in) const;
    void ConstraintR(KgeRMatrix& out, const KgeRMatrix& in) const;
    void ConstraintS(KgeSVector& out, const KgeSVector& in) const;

    /// Converts relative values back, and sets the block and the translation of `out` to the resulting
    /// transform.
    void SetTRS(KgeAMatrix& out, const KgeTVector& translation, const KgeRVector& angles,
                const KgeSVector& scaling) const;
};

}  // namespace zemsdk_vq_infra
