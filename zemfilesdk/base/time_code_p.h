#pragma once

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

enum class KTimeCodeKind { Plain, WithFields, DropFrame };

/// The lengths of an hour, a minute and so on in the time code of a time mode, in ticks. For the custom mode,
/// `mFrame` and `mField` are 0, because `KTime::GetOneFrameValue` calculates the length of a frame.
struct KTimeModeLengths {
    KTimeCodeKind mKind;
    int mRate;  ///< Frames in a second of the time code.
    int64_t mHour;
    int64_t mMinute;
    int64_t mSecond;
    int64_t mFrame;
    int64_t mField;      ///< Length of a field, for counting all fields of a time.
    int64_t mHalfFrame;  ///< Start of the second field in a frame. 0 if the time code has no fields.
};

/// Returns the lengths for a time mode, or for the global mode if `mode` is 0. Returns null if the mode is
/// unknown.
const KTimeModeLengths* FindTimeModeLengths(int mode);

}  // namespace zemsdk_vq_infra
