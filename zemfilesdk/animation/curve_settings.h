#pragma once

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurve;

// The settings of the curve library: process-wide, unguarded, and kept until the process ends. No thread may
// change one while another reads, filters or evaluates curves. Values are stored as they are given.

/// The distance of the samples when layered animation is plotted; 1/30 second at first.
ZEMSDK_API KTime KFCURVE_GetPlotPeriod();
ZEMSDK_API void KFCURVE_SetPlotPeriod(KTime period);
ZEMSDK_API bool KFCURVE_GetPlotOnFrame();
ZEMSDK_API void KFCURVE_SetPlotOnFrame(bool on);
ZEMSDK_API bool KFCURVE_GetPlotTranslationOnRootOnly();
ZEMSDK_API void KFCURVE_SetPlotTranslationOnRootOnly(bool on);

/// The filter that imported rotations go through.
enum EKFCurveRotationFilter : int {
    KFCURVE_ROTATION_FILTER_NONE = 0,
    KFCURVE_ROTATION_FILTER_GIMBAL_KILLER = 1,
    KFCURVE_ROTATION_FILTER_UNROLL = 2
};
ZEMSDK_API int KFCURVE_GetRotationFilterToApply();
ZEMSDK_API void KFCURVE_SetRotationFilterToApply(int filter);
ZEMSDK_API double KFCURVE_GetRotationFilterUnrollQuality();
ZEMSDK_API void KFCURVE_SetRotationFilterUnrollQuality(double quality);
ZEMSDK_API bool KFCURVE_GetRotationFilterUnrollTestForPath();
ZEMSDK_API void KFCURVE_SetRotationFilterUnrollTestForPath(bool on);

/// Whether imported animation that was plotted loses the keys that say nothing.
ZEMSDK_API bool KFCURVE_GetUseConstantKeyReducer();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducer(bool on);
ZEMSDK_API bool KFCURVE_GetUseConstantKeyReducerOnDevices();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerOnDevices(bool on);
ZEMSDK_API bool KFCURVE_GetConstantKeyReducerKeepOneKey();
ZEMSDK_API void KFCURVE_SetConstantKeyReducerKeepOneKey(bool on);

/// Tolerances for the host; the reducer of this library has its own.
ZEMSDK_API double KFCURVE_GetUseConstantKeyReducerTranslationThreshold();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerTranslationThreshold(double threshold);
ZEMSDK_API double KFCURVE_GetUseConstantKeyReducerRotationThreshold();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerRotationThreshold(double threshold);
ZEMSDK_API double KFCURVE_GetUseConstantKeyReducerScalingThreshold();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerScalingThreshold(double threshold);
ZEMSDK_API double KFCURVE_GetUseConstantKeyReducerDefaultThreshold();
ZEMSDK_API void KFCURVE_SetUseConstantKeyReducerDefaultThreshold(double threshold);

/// Whether the left side of a TCB key has the slope of its right side, as key version 4051 had it.
ZEMSDK_API bool KFCURVE_GetTCB4051EvalMode();
ZEMSDK_API void KFCURVE_SetTCB4051EvalMode(bool on);

ZEMSDK_API bool KFCURVE_GetPreciseTimeDiscontinuities();
ZEMSDK_API void KFCURVE_SetPreciseTimeDiscontinuities(bool on);

// Conversions between the ways in which the slope of a cubic key is given. `toLeft` and `toRight` are the
// slopes to the neighbours of the key; an auto value places a derivative between them: 0 is their mean, 100
// the key's own side and -100 the other one. Beyond 500 either way it grows with the square. Results are
// written to the first argument or arguments.

/// At an end both slopes are the one that there is; 0 for a single key.
ZEMSDK_API void KFCURVE_ComputeToLeftAndToRight(double& toLeft, double& toRight, const KFCurve* curve,
                                                int index);

ZEMSDK_API void KFCURVE_ComputeLeftBezierFromAuto(double& bezier, const double& autoValue,
                                                  const double& toLeft, const double& toRight);
ZEMSDK_API void KFCURVE_ComputeRightBezierFromAuto(double& bezier, const double& autoValue,
                                                   const double& toLeft, const double& toRight);
ZEMSDK_API void KFCURVE_ComputeBezierFromAuto(double& leftBezier, double& rightBezier, const double& leftAuto,
                                              const double& rightAuto, const double& toLeft,
                                              const double& toRight);

/// A derivative within 1e-5 of 0 becomes 0.
ZEMSDK_API void KFCURVE_ComputeLeftAutoFromBezier(double& autoValue, double& bezier, const double& toLeft,
                                                  const double& toRight);
ZEMSDK_API void KFCURVE_ComputeRightAutoFromBezier(double& autoValue, double& bezier, const double& toLeft,
                                                   const double& toRight);
ZEMSDK_API void KFCURVE_ComputeAutoFromBezier(double& leftAuto, double& rightAuto, double& leftBezier,
                                              double& rightBezier, const double& toLeft,
                                              const double& toRight);

// The same with the slopes of a key. Without keys the results are 0; the last one then sets the derivatives
// to 0 and leaves the auto values.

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

/// The TCB numbers that give a key these derivatives. The tension is read too: the result starts from it.
ZEMSDK_API void KFCURVE_ComputeTCBFromBezierForKey(double& tension, double& continuity, double& bias,
                                                   double leftDerivative, double rightDerivative,
                                                   const KFCurve* curve, int index);

}  // namespace zemsdk_vq_infra
