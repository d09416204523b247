#pragma once

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// The times of frames, for those that sample at a period.
//
// At some rates, such as 23.976 or 59.94 a second, a frame lasts a part of a tick more than whole ones. With
// the period of such a rate, samples go by the numbers of the frames: steps of whole ticks would fall behind,
// and show each cut a frame late.

/// How long a frame lasts; 0 for a rate that none has.
ZEMSDK_API KTime KFCurveGetFramePeriod(double frameRate);

/// The time itself where a frame begins, and else the last one before it, towards 0.
ZEMSDK_API KTime KFCurveGetFrameAt(KTime time, KTime period);

/// A time moved on by one frame. It never goes beyond the infinite one.
ZEMSDK_API KTime KFCurveGetNextFrame(KTime time, KTime period);

}  // namespace zemsdk_vq_infra
