#pragma once

#include "zemfilesdk/animation/curve.h"

namespace zemsdk_vq_infra {

class KFCurveNode;

/// Removes unnecessary keys from a rotation that is interpolated with quaternions. `KFCurveFilterKeyReducer`
/// uses this for such rotations, because reducing each angle separately would change the rotation.
///
/// The remaining keys of the three angles are at the same times. `precision` is the largest difference of the
/// rotation that is allowed, in degrees. Returns false and changes nothing if the curve of the X angle has no
/// segment in the span, or one with constant interpolation.
bool KFCurveReduceRotation(const KFCurveNode& node, KFCurve* const* angles, KTime start, KTime stop,
                           double precision);

}  // namespace zemsdk_vq_infra
