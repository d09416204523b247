#include "zemfilesdk/platform/clock.h"

#include <ctime>

#include "zemfilesdk/platform/clock_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

constexpr int64_t kNanosecondsPerSecond = 1'000'000'000;
constexpr int64_t kNanosecondsPerFileTime = 100;

}  // namespace

bool SetSystemClock(int64_t utcFileTime)
{
    const int64_t since1970 = utcFileTime - kFileTimeOf1970;
    if (since1970 < 0) return false;
    timespec value{};
    value.tv_sec = static_cast<time_t>(since1970 / kFileTimePerSecond);
    value.tv_nsec = static_cast<long>(since1970 % kFileTimePerSecond * kNanosecondsPerFileTime);
    return clock_settime(CLOCK_REALTIME, &value) == 0;
}

int64_t ReadCounter()
{
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<int64_t>(now.tv_sec) * kNanosecondsPerSecond + now.tv_nsec;
}

int64_t GetCounterRate()
{
    return kNanosecondsPerSecond;
}

int64_t GetUtcFileTime()
{
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return kFileTimeOf1970 + static_cast<int64_t>(now.tv_sec) * kFileTimePerSecond +
           now.tv_nsec / kNanosecondsPerFileTime;
}

bool SplitLocalTime(int64_t secondsSince1970, tm& parts)
{
    const time_t seconds = static_cast<time_t>(secondsSince1970);
    return localtime_r(&seconds, &parts) != nullptr;
}

}  // namespace zemsdk_vq_infra::platform
