#pragma once

#include "zemfilesdk/animation/curve_key.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurveNode;

/// Runs the gimbal killer or the unroll filter on a node, or neither, as the global curve settings say. A
/// node that is no rotation stays as it is.
ZEMSDK_API void KFCURVE_ApplyRotationFilter(KFCurveNode* node, KTime start = KFCURVE_MINUS_INFINITE_TIME,
                                            KTime stop = KFCURVE_INFINITE_TIME);

}  // namespace zemsdk_vq_infra
