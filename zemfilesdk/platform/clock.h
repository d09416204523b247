#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Returns a time in units of 1 / `GetCounterRate()` seconds. The time never decreases, even if the system's
/// clock is changed, so use it to measure durations.
ZEMSDK_API int64_t ReadCounter();

/// Returns by how much the result of `ReadCounter` increases each second. This number doesn't change while
/// the machine runs.
ZEMSDK_API int64_t GetCounterRate();

/// File times are counted in units of 100 ns since 1601-01-01 00:00 UTC. `kFileTimePerSecond` is the number
/// of units in a second, and `kFileTimeOf1970` is the file time of 1970-01-01 00:00 UTC.
constexpr int64_t kFileTimePerSecond = 10'000'000;
constexpr int64_t kFileTimeOf1970 = 116'444'736'000'000'000;

/// Returns the current time as a file time.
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

/// Converts a time in seconds since 1970-01-01 00:00 UTC to local time. All fields are 0 if the year is out
/// of range.
ZEMSDK_API LocalTime ToLocalTime(int64_t secondsSince1970);

/// Sets the system's clock to a local time in the years 1970 to 30827. On Windows, the last possible year is
/// 3000. Returns false if the date doesn't exist, or if this process may not set the clock.
ZEMSDK_API bool SetLocalTime(const LocalTime& time);

/// A function that sets the system's clock to a file time. Returns whether it has succeeded.
using ClockSetter = bool (*)(int64_t utcFileTime);

/// Replaces the function with which `SetLocalTime` sets the clock, and returns the previous one. Null
/// restores the default function.
ZEMSDK_API ClockSetter ReplaceClockSetter(ClockSetter setter);

}  // namespace zemsdk_vq_infra::platform
