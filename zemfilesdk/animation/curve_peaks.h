#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Calculates the XYZ Euler angles, in degrees, that turn the direction from `origin` to `from` into the
/// direction from `origin` to `to`. Each argument points to three numbers. Always returns true.
ZEMSDK_API bool AxisAlignmentInEulerAngle(const double* origin, const double* from, const double* to,
                                          double* angles);

}  // namespace zemsdk_vq_infra
