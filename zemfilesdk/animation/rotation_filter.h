#pragma once

#include "zemfilesdk/animation/curve_key.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurveNode;

/// Applies the filter from the global curve settings to a rotation node: the gimbal killer, the unroll filter
/// or none. Other nodes aren't changed.
ZEMSDK_API void KFCURVE_ApplyRotationFilter(KFCurveNode* node, KTime start = KFCURVE_MINUS_INFINITE_TIME,
                                            KTime stop = KFCURVE_INFINITE_TIME);

}  // namespace zemsdk_vq_infra
