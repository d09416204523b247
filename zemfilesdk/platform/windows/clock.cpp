#include "zemfilesdk/platform/clock.h"

#include <ctime>
#include <limits>

#include "zemfilesdk/platform/clock_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

int64_t ReadCounter()
{
    LARGE_INTEGER counter{};
    QueryPerformanceCounter(&counter);
    return counter.QuadPart;
}

int64_t GetCounterRate()
{
    LARGE_INTEGER rate{};
    QueryPerformanceFrequency(&rate);
    return rate.QuadPart;
}

int64_t GetUtcFileTime()
{
    FILETIME now{};
    GetSystemTimePreciseAsFileTime(&now);
    return static_cast<int64_t>(now.dwHighDateTime) << 32 | now.dwLowDateTime;
}

bool SplitLocalTime(int64_t secondsSince1970, tm& parts)
{
    // `_localtime64_s` supports only the years 1970 to 3000. The calendar repeats every 400 years, so convert
    // other times as if they were in the years 2370 to 2769.
    constexpr int64_t kSecondsPerDay = 86400;
    constexpr int64_t kStartOf3000 = 32'503'680'000;
    constexpr int kYearsPerCycle = 400;
    constexpr int64_t kSecondsPerCycle = 146'097 * kSecondsPerDay;
    __time64_t seconds = secondsSince1970;
    int64_t cycles = 0;
    if (seconds < kSecondsPerDay || seconds >= kStartOf3000) {
        cycles = seconds / kSecondsPerCycle - 1;
        seconds = seconds % kSecondsPerCycle + kSecondsPerCycle;
        if (seconds < kSecondsPerCycle) {
            --cycles;
            seconds += kSecondsPerCycle;
        }
    }
    if (_localtime64_s(&parts, &seconds) != 0) return false;
    const int64_t year = parts.tm_year + cycles * kYearsPerCycle;
    parts.tm_year = static_cast<int>(year);
    return year == parts.tm_year && year <= std::numeric_limits<int>::max() - 1900;
}

bool SetSystemClock(int64_t utcFileTime)
{
    const FILETIME fileTime{static_cast<DWORD>(utcFileTime), static_cast<DWORD>(utcFileTime >> 32)};
    SYSTEMTIME time{};
    return FileTimeToSystemTime(&fileTime, &time) != 0 && SetSystemTime(&time) != 0;
}

}  // namespace zemsdk_vq_infra::platform
