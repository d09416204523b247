#pragma once

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurve;

// Curve settings. They apply to the whole process. No lock guards them, so don't change a setting while
// another thread reads a file, or filters or evaluates curves. Setters don't check the values.

/// Returns the time between keys when readers of native files bake layers and time warps into plain curves.
/// The default is 1/30 second, which the readers also use if the period isn't positive.
ZEMSDK_API KTime KFCURVE_GetPlotPeriod();
ZEMSDK_API void KFCURVE_SetPlotPeriod(KTime period);
/// `PlotOnFrame` and `PlotTranslationOnRootOnly` are only stored for hosts. The library doesn't use them.
ZEMSDK_API bool KFCURVE_GetPlotOnFrame();
ZEMSDK_API void KFCURVE_SetPlotOnFrame(bool on);
ZEMSDK_API bool KFCURVE_GetPlotTranslationOnRootOnly();
ZEMSDK_API void KFCURVE_SetPlotTranslationOnRootOnly(bool on);

/// The filters that `KFCURVE_ApplyRotationFilter` can apply.
enum EKFCurveRotationFilter : int {
    KFCURVE_ROTATION_FILTER_NONE = 0,
    KFCURVE_ROTATION_FILTER_GIMBAL_KILLER = 1,
    KFCURVE_ROTATION_FILTER_UNROLL = 2
};
/// Returns the `EKFCurveRotationFilter` that `KFCURVE_ApplyRotationFilter` applies. Readers of native files
/// also apply this filter to rotations that they bake into plain curves. The default is
/// `KFCURVE_ROTATION_FILTER_UNROLL`.
ZEMSDK_API int KFCURVE_GetRotationFilterToApply();
ZEMSDK_API void KFCURVE_SetRotationFilterToApply(int filter);
/// Returns the quality tolerance of new unroll filters (`KFCurveFilterUnroll::SetQualityTolerance`). The
/// default is 0.25.
ZEMSDK_API double KFCURVE_GetRotationFilterUnrollQuality();
ZEMSDK_API void KFCURVE_SetRotationFilterUnrollQuality(double quality);
/// Whether `KFCurveFilterUnroll::GetTestForPath` returns true for new filters. False by default.
ZEMSDK_API bool KFCURVE_GetRotationFilterUnrollTestForPath();
ZEMSDK_API void KFCURVE_SetRotationFilterUnrollTestForPath(bool on);

/// Whether readers of native files remove redundant keys when they bake layers and time warps into plain
/// curves. True by default.
ZEMSDK_API bool KFCURVE_GetUseConstantKeyReducer();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducer(bool on);
/// `UseConstantKeyReducerOnDevices` and `ConstantKeyReducerKeepOneKey` are only stored for hosts. The library
/// doesn't use them.
ZEMSDK_API bool KFCURVE_GetUseConstantKeyReducerOnDevices();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerOnDevices(bool on);
ZEMSDK_API bool KFCURVE_GetConstantKeyReducerKeepOneKey();
ZEMSDK_API void KFCURVE_SetConstantKeyReducerKeepOneKey(bool on);

/// The thresholds for translation, rotation, scaling and other channels are only stored for hosts. The
/// library doesn't use them: `KFCurveFilterConstantKeyReducer` has its own thresholds.
ZEMSDK_API double KFCURVE_GetUseConstantKeyReducerTranslationThreshold();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerTranslationThreshold(double threshold);
ZEMSDK_API double KFCURVE_GetUseConstantKeyReducerRotationThreshold();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerRotationThreshold(double threshold);
ZEMSDK_API double KFCURVE_GetUseConstantKeyReducerScalingThreshold();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerScalingThreshold(double threshold);
ZEMSDK_API double KFCURVE_GetUseConstantKeyReducerDefaultThreshold();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerDefaultThreshold(double threshold);

/// Whether both sides of a TCB key have the slope of its right side. False by default: the slopes of the two
/// sides can then differ.
ZEMSDK_API bool KFCURVE_GetTCB4051EvalMode();
ZEMSDK_API void KFCURVE_SetTCB4051EvalMode(bool on);

/// `PreciseTimeDiscontinuities` is only stored for hosts. The library doesn't use it.
ZEMSDK_API bool KFCURVE_GetPreciseTimeDiscontinuities();
ZEMSDK_API void KFCURVE_SetPreciseTimeDiscontinuities(bool on);

// Conversions between derivatives and auto values. A derivative (`bezier`) is the slope on one side of a key,
// in value per second. An auto value describes this slope relative to `toLeft` and `toRight`, the slopes of
// the straight lines to the neighboring keys: 100 means the slope of the line on the same side, -100 the
// slope of the line on the opposite side, and 0 their mean. Below -500 and above 500, a quadratic term is
// added. The functions write their results to the first one or two parameters.

/// Calculates the slopes of the straight lines from a key to its neighbors. The first and the last key have
/// only one neighbor, so both results are the slope to this neighbor. For a single key, both are 0.
ZEMSDK_API void KFCURVE_ComputeToLeftAndToRight(double& toLeft, double& toRight, const KFCurve* curve,
                                                int index);

ZEMSDK_API void KFCURVE_ComputeLeftBezierFromAuto(double& bezier, const double& autoValue,
                                                  const double& toLeft, const double& toRight);
ZEMSDK_API void KFCURVE_ComputeRightBezierFromAuto(double& bezier, const double& autoValue,
                                                   const double& toLeft, const double& toRight);
ZEMSDK_API void KFCURVE_ComputeBezierFromAuto(double& leftBezier, double& rightBezier, const double& leftAuto,
                                              const double& rightAuto, const double& toLeft,
                                              const double& toRight);

/// The `Compute...AutoFromBezier` functions convert derivatives to auto values. If a derivative is closer to
/// 0 than 1e-5, they also set the derivative itself to 0.
ZEMSDK_API void KFCURVE_ComputeLeftAutoFromBezier(double& autoValue, double& bezier, const double& toLeft,
                                                  const double& toRight);
ZEMSDK_API void KFCURVE_ComputeRightAutoFromBezier(double& autoValue, double& bezier, const double& toLeft,
                                                   const double& toRight);
ZEMSDK_API void KFCURVE_ComputeAutoFromBezier(double& leftAuto, double& rightAuto, double& leftBezier,
                                              double& rightBezier, const double& toLeft,
                                              const double& toRight);

// Conversions between derivatives and auto values for a key of a curve. These functions calculate the slopes
// to the neighboring keys themselves. If the curve has no keys, the results are 0. The exception is
// `KFCURVE_ComputeAutoFromBezierForKey`, which then sets the derivatives to 0 and leaves the auto values
// unchanged.

ZEMSDK_API void KFCURVE_ComputeLeftBezierFromAutoForKey(double& bezier, const double& autoValue,
                                                        const KFCurve* curve, int index);
ZEMSDK_API void KFCURVE_ComputeRightBezierFromAutoForKey(double& bezier, const double& autoValue,
                                                         const KFCurve* curve, int index);
ZEMSDK_API void KFCURVE_ComputeLeftAutoFromBezierForKey(double& autoValue, double& bezier,
                                                        const KFCurve* curve, int index);
ZEMSDK_API void KFCURVE_ComputeRightAutoFromBezierForKey(double& autoValue, double& bezier,
                                                         const KFCurve* curve, int index);
ZEMSDK_API void KFCURVE_ComputeBezierFromAutoForKey(double& leftBezier, double& rightBezier,
                                                    const double& leftAuto, const double& rightAuto,
                                                    const KFCurve* curve, int index);
ZEMSDK_API void KFCURVE_ComputeAutoFromBezierForKey(double& leftAuto, double& rightAuto, double& leftBezier,
                                                    double& rightBezier, const KFCurve* curve, int index);

/// Calculates the tension, continuity and bias that give a TCB key these derivatives. Initialize `tension`,
/// for example with 0: the function keeps this tension if possible, and adapts the continuity and the bias.
ZEMSDK_API void KFCURVE_ComputeTCBFromBezierForKey(double& tension, double& continuity, double& bias,
                                                   double leftDerivative, double rightDerivative,
                                                   const KFCurve* curve, int index);

}  // namespace zemsdk_vq_infra
