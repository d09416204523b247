#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Counts per second of `ReadCounter`.
constexpr int64_t kCounterRate = 1'000'000'000;

/// A counter that never goes back, whatever happens to the machine's clock.
ZEMSDK_API int64_t ReadCounter();

/// File times count 100 ns since 1601-01-01 00:00 UTC.
constexpr int64_t kFileTimePerSecond = 10'000'000;
constexpr int64_t kFileTimeOf1970 = 116'444'736'000'000'000;

/// The machine's clock, UTC, as a file time.
ZEMSDK_API int64_t GetUtcFileTime();

struct LocalTime {
    int year = 0;
    int month = 0;  ///< 1 to 12
    int day = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;
    int millisecond = 0;
};

ZEMSDK_API LocalTime GetLocalTime();

/// The local time of a number of seconds since 1970; all 0 when it has no calendar date.
ZEMSDK_API LocalTime ToLocalTime(int64_t secondsSince1970);

/// Sets the machine's clock. False for a date that doesn't exist and without the right to do it.
ZEMSDK_API bool SetLocalTime(const LocalTime& time);

/// What `SetLocalTime` calls to set the clock to a file time.
using ClockSetter = bool (*)(int64_t utcFileTime);

/// Puts another function in its place and returns the old one; null restores the system's own.
ZEMSDK_API ClockSetter ReplaceClockSetter(ClockSetter setter);

}  // namespace zemsdk_vq_infra::platform
