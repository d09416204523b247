#pragma once

// Changes the animation of imported takes: removes layers and time warps, and moves takes in time.

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurveNode;
class KZemScene;
class KZemTakeInfo;

namespace native {

/// Replaces the layers and time warps of a node and its descendants with ordinary keys. Samples the animation
/// at intervals of `KFCURVE_GetPlotPeriod`.
///
/// Channels that would need more than `KFCurveUtils::kMaxSampleCount` keys aren't changed. If an ancestor of
/// the node has a time warp, pass it as `inheritedTimeWarp`.
ZEMSDK_API void MergeLayersAndTimeWarps(KFCurveNode& node, KFCurveNode* inheritedTimeWarp = nullptr);

/// Moves the keys and the local time span of a take in time, as specified by `mImportOffset` and
/// `mImportOffsetType`. Always returns true.
ZEMSDK_API bool ApplyTakeOffset(KZemScene& scene, KZemTakeInfo& take);

}  // namespace native
}  // namespace zemsdk_vq_infra
