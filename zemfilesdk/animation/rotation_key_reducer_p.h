#pragma once

#include "zemfilesdk/animation/curve.h"

namespace zemsdk_vq_infra {

class KFCurveNode;

/// Removes unnecessary keys from a rotation that is interpolated with quaternions. `KFCurveFilterKeyReducer`
/// uses this for such rotations, because reducing each angle separately would change the rotation.
///
/// The remaining keys of the three angles are at the same times. `precision` is the largest allowed change of
/// the rotation, in degrees. Returns false and changes nothing if the X curve has no segment in the span, or
/// if any of its segments there has constant interpolation.
bool KFCurveReduceRotation(const KFCurveNode& node, KFCurve* const* angles, KTime start, KTime stop,
                           double precision);

}  // namespace zemsdk_vq_infra
