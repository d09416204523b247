#pragma once

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

enum class KTimeCodeKind { Plain, WithFields, DropFrame };

/// The lengths of an hour, a minute and so on in the time code of a time mode, in ticks. `mMinute` is 0 for
/// drop-frame time code, whose minutes differ in length. `mFrame` and `mField` are 0 for the custom mode:
/// `KTime::GetOneFrameValue` calculates the length of its frames.
struct KTimeModeLengths {
    KTimeCodeKind mKind;
    int mRate;  ///< Frames in a second of the time code.
    int64_t mHour;
    int64_t mMinute;
    int64_t mSecond;
    int64_t mFrame;
    int64_t mField;      ///< Half of `mFrame`, rounded down. `KTime::GetField` counts fields of this length.
    int64_t mHalfFrame;  ///< Half of `mFrame`, rounded up. 0 if the time code has no fields.
};

/// Returns the lengths for a time mode, or for the global mode if `mode` is 0. Returns null if the mode is
/// unknown.
const KTimeModeLengths* FindTimeModeLengths(int mode);

}  // namespace zemsdk_vq_infra
