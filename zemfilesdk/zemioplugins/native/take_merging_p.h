#pragma once

// What an import does to the curves of a take once they are read.

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurveNode;
class KZemScene;
class KZemTakeInfo;

namespace native {

/// Turns the layers and time warps of a tree of channels into plain keys that show the same at every plot
/// period, and removes them. What would need more samples than `KFCurve_PlotInLayers` takes stays as it is.
ZEMSDK_API void MergeLayersAndTimeWarps(KFCurveNode& node, KFCurveNode* inheritedTimeWarp = nullptr);

/// Moves the take in time as its import offset says, and its local time span with it; always true.
ZEMSDK_API bool ApplyTakeOffset(KZemScene& scene, KZemTakeInfo& take);

}  // namespace native
}  // namespace zemsdk_vq_infra
