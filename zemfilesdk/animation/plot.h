#pragma once

#include "zemfilesdk/animation/curve_key.h"
#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurveNode;

/// What `KFCurve_PlotInLayers` does with the plotted layers and with the result.
enum EKFCurvePlotFlag : unsigned int {
    /// Destroys the plotted layers. The node itself is the first layer, and only loses its keys. With
    /// `KFCURVE_PLOT_MERGE_SPAN`, the target layer is kept. Ignored if `layerIds` is null.
    KFCURVE_PLOT_REMOVE_LAYERS = 0x2,
    /// Within the span, gives the plotted layers values that have no effect, such as 0 if layers are added.
    /// Takes precedence over `KFCURVE_PLOT_REMOVE_LAYERS`.
    KFCURVE_PLOT_ZERO_LAYERS = 0x4,
    /// Replaces the keys of the target layer within the span with the result.
    KFCURVE_PLOT_MERGE_SPAN = 0x8,
    /// Replaces the curves of the target layer with the result. Ignored if `KFCURVE_PLOT_MERGE_SPAN` is set.
    KFCURVE_PLOT_REPLACE_TARGET = 0x10
};

/// Options for a smart plot, which `mSmartPlot` enables. Instead of keys at a fixed period, the result has
/// keys where the layers have keys, and additional keys where the shape of the curve requires them.
struct ZEMSDK_API KSmartPlotOptions {
    KSmartPlotOptions();

    bool mSmartPlot = false;

    /// Whether keys can get different slopes on both sides, where the animation has a corner.
    /// `KFCURVE_BreakTangents` sets these slopes, with `mBreakTolerance` and `mKeyTimeStep`. Even if this is
    /// false, the curves are also sampled `mKeyTimeStep` before and after each key.
    bool mBreakTangents = true;
    double mBreakTolerance = 1.0;
    KTime mKeyTimeStep{KTime::kSecondTicks / 120};

    /// Whether to add keys where the result would differ from the samples. `KFCURVE_IncreaseFidelity` adds
    /// them, with `mFidelityTolerance`, `mBreakFidelityTangents` and `mFidelitySubdivisions`. A channel that
    /// still changes after its last key also gets a key at the end of the span.
    bool mIncreaseFidelity = true;
    double mFidelityTolerance = 0.25;
    bool mBreakFidelityTangents = true;
    int mFidelitySubdivisions = 2;

    /// Not used by the library.
    bool mReserved = true;
    /// Whether the result has a key for every sample. By default, it has fewer keys: those of the layers, and
    /// those that the shape of the curves requires.
    bool mKeepEverySample = false;
};

/// The settings of a plot, for hosts that store them together. The library doesn't read them.
struct ZEMSDK_API KMergeLayerOptions {
    KMergeLayerOptions();

    KTime mStart = KFCURVE_MINUS_INFINITE_TIME;
    KTime mStop = KFCURVE_INFINITE_TIME;
    KTime mPlotPeriod{KTime::kSecondTicks / 30};
    KSmartPlotOptions mSmartPlotOptions;
};

/// Bakes the combined animation of the layers of `node` into plain curves. Samples the layers every `period`,
/// from `start` to the first sample after `stop`.
///
/// `layerIds` contains the ids of the layers in ascending order, or is null for all layers. If `useTimeWarp`
/// is true, the time warp of the node is applied.
///
/// Writes the result to `resultNode`, unless it is null. `mergeFlags` is a combination of `EKFCurvePlotFlag`
/// values: they specify whether the result is also written to the layer `targetLayerId`, and what happens to
/// the plotted layers. If the target layer doesn't exist, it is created, but only if the node has a layer
/// with a higher id.
///
/// If `desiredNode` isn't null, the result contains the values that the target layer needs, so that all
/// plotted layers together have the values of `desiredNode`.
///
/// A period of less than one tick means 1/30 second. If the span has more than 10,000,000 samples, nothing is
/// changed.
ZEMSDK_API void KFCurve_PlotInLayers(KFCurveNode* node, KArrayTemplate<int>* layerIds, int targetLayerId,
                                     unsigned int mergeFlags, KTime start, KTime stop, KTime period,
                                     KFCurveNode* resultNode = nullptr, KFCurveNode* desiredNode = nullptr,
                                     bool useTimeWarp = false, KSmartPlotOptions* options = nullptr);

}  // namespace zemsdk_vq_infra
