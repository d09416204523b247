#pragma once

#include "zemfilesdk/animation/curve.h"

namespace zemsdk_vq_infra {

class KFCurveNode;

/// Does for a rotation that goes through quaternions what `KFCurveFilterKeyReducer` does for a curve.
///
/// The three curves keep their keys at the same times, and the precision is that of the rotation, in degrees.
/// False when nothing has changed: the span holds no two keys of the X angle, or there are steps in it.
bool KFCurveReduceRotation(const KFCurveNode& node, KFCurve* const* angles, KTime start, KTime stop,
                           double precision);

}  // namespace zemsdk_vq_infra
