#include "zemfilesdk/platform/clock.h"

#include <atomic>
#include <ctime>

#include "zemfilesdk/platform/clock_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

std::atomic<ClockSetter> gClockSetter{&SetSystemClock};

}  // namespace

LocalTime GetLocalTime()
{
    const int64_t now = GetUtcFileTime() - kFileTimeOf1970;
    LocalTime local = ToLocalTime(now / kFileTimePerSecond);
    local.millisecond = static_cast<int>(now % kFileTimePerSecond / (kFileTimePerSecond / 1000));
    return local;
}

LocalTime ToLocalTime(int64_t secondsSince1970)
{
    tm parts{};
    LocalTime local;
    if (!SplitLocalTime(secondsSince1970, parts)) return local;
    local.year = parts.tm_year + 1900;
    local.month = parts.tm_mon + 1;
    local.day = parts.tm_mday;
    local.hour = parts.tm_hour;
    local.minute = parts.tm_min;
    local.second = parts.tm_sec;
    return local;
}

bool SetLocalTime(const LocalTime& time)
{
    if (time.year < 1970 || time.year > 30827 || time.month < 1 || time.month > 12 || time.day < 1 ||
        time.day > 31 || time.hour < 0 || time.hour > 23 || time.minute < 0 || time.minute > 59 ||
        time.second < 0 || time.second > 59 || time.millisecond < 0 || time.millisecond > 999) {
        return false;
    }
    tm parts{};
    parts.tm_year = time.year - 1900;
    parts.tm_mon = time.month - 1;
    parts.tm_mday = time.day;
    parts.tm_hour = time.hour;
    parts.tm_min = time.minute;
    parts.tm_sec = time.second;
    parts.tm_isdst = -1;
    const time_t seconds = mktime(&parts);
    // Reject dates that don't exist. `mktime` changes them, for example 31 April to 1 May. On Windows, the
    // result is -1 for years after 3000.
    if (seconds < 0 || parts.tm_mday != time.day) return false;
    return gClockSetter.load()(kFileTimeOf1970 + static_cast<int64_t>(seconds) * kFileTimePerSecond +
                               time.millisecond * (kFileTimePerSecond / 1000));
}

ClockSetter ReplaceClockSetter(ClockSetter setter)
{
    return gClockSetter.exchange(setter != nullptr ? setter : &SetSystemClock);
}

}  // namespace zemsdk_vq_infra::platform
