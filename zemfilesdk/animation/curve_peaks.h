#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Calculates the rotation around `origin` that moves the point `from` into the direction of the point `to`.
/// Writes its XYZ Euler angles, in degrees, to `angles`. Each parameter points to three numbers. Always
/// returns true.
ZEMSDK_API bool AxisAlignmentInEulerAngle(const double* origin, const double* from, const double* to,
                                          double* angles);

}  // namespace zemsdk_vq_infra
