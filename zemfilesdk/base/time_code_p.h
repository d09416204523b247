#pragma once

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

enum class KTimeCodeKind { Plain, WithFields, DropFrame };

/// The lengths of a mode, in ticks. The custom mode has no frame length here: see KTime::GetOneFrameValue.
struct KTimeModeLengths {
    KTimeCodeKind mKind;
    int mRate;  ///< Time-code frames in a time-code second.
    int64_t mHour;
    int64_t mMinute;
    int64_t mSecond;
    int64_t mFrame;
    int64_t mField;      ///< Divides cumulative field counts.
    int64_t mHalfFrame;  ///< Where the second field of a time code begins; 0 without fields.
};

/// The lengths of a mode from 1 to 14, 0 standing for the current one; null for any other number.
const KTimeModeLengths* FindTimeModeLengths(int mode);

}  // namespace zemsdk_vq_infra
