#pragma once

#include "zemfilesdk/animation/curve_key.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurveNode;

/// Filters a rotation node with the gimbal killer or the unroll filter, whichever
/// `KFCURVE_SetRotationFilterToApply` has selected. Does nothing if no filter is selected, or if the node
/// isn't a rotation.
ZEMSDK_API void KFCURVE_ApplyRotationFilter(KFCurveNode* node, KTime start = KFCURVE_MINUS_INFINITE_TIME,
                                            KTime stop = KFCURVE_INFINITE_TIME);

}  // namespace zemsdk_vq_infra
