#pragma once

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// The times of frames, for code that samples curves at a fixed period.
//
// At some frame rates, such as 23.976 or 59.94, the duration of a frame isn't a whole number of ticks. If you
// add the rounded duration again and again, the samples drift away from the frames. So these functions
// calculate times from the index of a frame.

/// Returns the duration of a frame, rounded to ticks, or 0 if `frameRate` isn't positive.
ZEMSDK_API KTime KFCurveGetFramePeriod(double frameRate);

/// Rounds `time` towards 0 to the start of a frame. `period` is the duration of a frame, and must be
/// positive.
ZEMSDK_API KTime KFCurveGetFrameAt(KTime time, KTime period);

/// Returns `time` plus one frame, but at most `KFCURVE_INFINITE_TIME`.
ZEMSDK_API KTime KFCurveGetNextFrame(KTime time, KTime period);

}  // namespace zemsdk_vq_infra
