#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The XYZ angles, in degrees, that turn the direction from `origin` to one point into that to another:
/// `KZemVector4::AxisAlignmentInEulerAngle` for three doubles each. Always true.
ZEMSDK_API bool AxisAlignmentInEulerAngle(const double* origin, const double* from, const double* to,
                                          double* angles);

}  // namespace zemsdk_vq_infra
