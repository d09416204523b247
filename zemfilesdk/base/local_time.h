#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A date and time in the local time zone.
struct kLocalTime {
    int32_t mYear = 0;
    int32_t mMonth = 0;  ///< 1 to 12
    int32_t mDay = 0;
    int32_t mHour = 0;
    int32_t mMinute = 0;
    int32_t mSecond = 0;
    int32_t mMillisecond = 0;
};

ZEMSDK_API void KLib_GetCurrentLocalTime(kLocalTime& time);

/// Sets the system clock. Returns false if the date doesn't exist or is before 1970, or if the process isn't
/// allowed to set the clock.
ZEMSDK_API bool KLib_SetLocalTime(const kLocalTime& time);

}  // namespace zemsdk_vq_infra
