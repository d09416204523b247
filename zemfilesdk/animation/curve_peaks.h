#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Calculates the rotation around `origin` after which the point `from` lies in the direction of the point
/// `to`. Writes the XYZ Euler angles of this rotation, in degrees, to `angles`. Each parameter points to
/// three numbers. Always returns true.
ZEMSDK_API bool AxisAlignmentInEulerAngle(const double* origin, const double* from, const double* to,
                                          double* angles);

}  // namespace zemsdk_vq_infra
