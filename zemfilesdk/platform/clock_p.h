#pragma once

#include <cstdint>
#include <ctime>

namespace zemsdk_vq_infra::platform {

/// Converts a time in seconds since 1970-01-01 00:00 UTC to local time. Returns false if the year is out of
/// range.
bool SplitLocalTime(int64_t secondsSince1970, tm& parts);

/// Sets the system's clock to a file time. Returns false on failure, for example if this process may not set
/// the clock.
bool SetSystemClock(int64_t utcFileTime);

}  // namespace zemsdk_vq_infra::platform
