#include "zemfilesdk/animation/rotation_filter.h"

#include "zemfilesdk/animation/curve_settings.h"
#include "zemfilesdk/animation/gimbal_killer.h"
#include "zemfilesdk/animation/unroll.h"

namespace zemsdk_vq_infra {

void KFCURVE_ApplyRotationFilter(KFCurveNode* node, KTime start, KTime stop)
{
    if (!node) return;
    const auto apply = [&](KFCurveFilter&& filter) {
        filter.SetStartTime(start);
        filter.SetStopTime(stop);
        filter.Apply(*node, true);
    };
    switch (KFCURVE_GetRotationFilterToApply()) {
        case KFCURVE_ROTATION_FILTER_GIMBAL_KILLER:
            return apply(KFCurveFilterGimbleKiller());
        case KFCURVE_ROTATION_FILTER_UNROLL:
            return apply(KFCurveFilterUnroll());
        default:
            return;
    }
}

}  // namespace zemsdk_vq_infra
