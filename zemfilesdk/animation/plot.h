#pragma once

#include "zemfilesdk/animation/curve_key.h"
#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurveNode;

/// What becomes of the layers of a node once they are plotted.
enum EKFCurvePlotFlag : unsigned int {
    /// The listed layers are destroyed; the node itself only loses its keys. Nothing happens without a list.
    KFCURVE_PLOT_REMOVE_LAYERS = 0x2,
    /// The layers hold their neutral values over the span. It overrules their removal.
    KFCURVE_PLOT_ZERO_LAYERS = 0x4,
    /// The result takes the place of the target layer's keys over the span.
    KFCURVE_PLOT_MERGE_SPAN = 0x8,
    /// The result takes the place of the target layer's curves, unless it is to be merged.
    KFCURVE_PLOT_REPLACE_TARGET = 0x10
};

/// Plotting that keeps keys where the layers have theirs, and adds only those that the shape needs.
struct ZEMSDK_API KSmartPlotOptions {
    KSmartPlotOptions();

    bool mSmartPlot = false;

    /// As in `KFCURVE_BreakTangents`. Samples are also taken that step before and behind each key.
    bool mBreakTangents = true;
    double mBreakTolerance = 1.0;
    KTime mKeyTimeStep{KTime::kSecondTicks / 120};

    /// As in `KFCURVE_IncreaseFidelity`. A channel that moves on behind its last key gets one at the stop.
    bool mIncreaseFidelity = true;
    double mFidelityTolerance = 0.25;
    bool mBreakFidelityTangents = true;
    int mFidelitySubdivisions = 2;

    /// The library doesn't read it.
    bool mReserved = true;
    /// The result is all samples, those at and beside the keys included.
    bool mKeepEverySample = false;
};

/// The settings of a plot, for hosts that keep them together.
struct ZEMSDK_API KMergeLayerOptions {
    KMergeLayerOptions();

    KTime mStart = KFCURVE_MINUS_INFINITE_TIME;
    KTime mStop = KFCURVE_INFINITE_TIME;
    KTime mPlotPeriod{KTime::kSecondTicks / 30};
    KSmartPlotOptions mSmartPlotOptions;
};

/// Bakes layers of a node into plain curves, with a sample every period from `start` to the first one behind
/// `stop`.
///
/// `layerIds` are ascending; null means all layers. With a desired node the samples are what the target layer
/// must hold so that, with the other listed layers, it gives the values of that node. The curves go to the
/// result node, if there is one, and to the target layer as the `EKFCurvePlotFlag` bits say. A missing target
/// is made when a layer stands behind its place.
///
/// A period below one tick means 1/30 second. A span of more than 10,000,000 samples changes nothing.
ZEMSDK_API void KFCurve_PlotInLayers(KFCurveNode* node, KArrayTemplate<int>* layerIds, int targetLayerId,
                                     unsigned int mergeFlags, KTime start, KTime stop, KTime period,
                                     KFCurveNode* resultNode = nullptr, KFCurveNode* desiredNode = nullptr,
                                     bool useTimeWarp = false, KSmartPlotOptions* options = nullptr);

}  // namespace zemsdk_vq_infra
