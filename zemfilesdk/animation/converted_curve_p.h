#pragma once

#include <functional>

#include "zemfilesdk/animation/curve.h"

namespace zemsdk_vq_infra {

/// Makes `converted` show what `convert` makes of the values of a curve, at any time and not only at its
/// keys: between those, what is computed from a value goes another way than the value. It has only the keys
/// that it takes to come within a ten-thousandth of that, from frame to frame. Steps stay steps.
ZEMSDK_API void KFCurveConvert(const KFCurve& curve, KFCurve& converted,
                               const std::function<double(double)>& convert);

}  // namespace zemsdk_vq_infra
