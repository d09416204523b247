#pragma once

#include "zemfilesdk/math/kernel_types.h"

namespace zemsdk_vq_infra {

/// Limits of one transform: a box for each of translation, rotation and scaling, measured from a reference.
///
/// `Get...` measures a value from its reference and `Set...` goes back, `Clamp...` puts a measured value into
/// its box, `Constraint...` does all three. A minimum above its maximum gives the maximum.
class ZEMSDK_API KTRSLimits {
public:
    enum ERotationMode {
        eSpheric,
        eEuler,  ///< XYZ. In any other mode angles and rotations aren't converted.
    };

    bool translationFlag = false;  ///< Carried for whoever uses the limits; nothing here reads the three.
    bool rotationFlag = false;
    bool scalingFlag = false;

    KgeTVector translationOffset;
    KgeRVector rotation;  ///< Carried only.
    KgeSVector scalingReference;

    KgeTVector translationMin;
    KgeTVector translationMax;
    KgeRVector rotationMin;
    KgeRVector rotationMax;
    KgeSVector scalingMin;
    KgeSVector scalingMax;

    int rotationMode = eEuler;  ///< `ERotationMode`
    int coneMode = 0;  ///< 1 limits the Y and Z angles together, to a cone through the corners of the box.

    KgeQuaternion quaternion;  ///< Carried only.
    KgeRMatrix postRotation;
    KgeRMatrix secondRotation;      ///< Carried only.
    KgeRMatrix inversePreRotation;  ///< What `GetR` undoes the pre-rotation with: set both.
    KgeRMatrix preRotation;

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

    /// Block and translation of the transform that the measured values stand for.
    void SetTRS(KgeAMatrix& out, const KgeTVector& translation, const KgeRVector& angles,
                const KgeSVector& scaling) const;
};

}  // namespace zemsdk_vq_infra
