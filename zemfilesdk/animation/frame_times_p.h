#pragma once

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

// The times of frames, for those that sample at a period.
//
// A frame of 23.976 a second lasts half a tick more than a whole number of them. With that period, samples go
// by the numbers of the frames: steps of whole ticks would fall behind, and show each cut a frame late.

/// How long a frame lasts; 0 for a rate that none has.
KTime KFCurveGetFramePeriod(double frameRate);

/// The time itself where a frame begins, and else the last one before it, towards 0.
KTime KFCurveGetFrameAt(KTime time, KTime period);

/// A time moved on by one frame. It never goes beyond the infinite one.
KTime KFCurveGetNextFrame(KTime time, KTime period);

}  // namespace zemsdk_vq_infra
