#include "zemfilesdk/base/utc_time_p.h"

#include <algorithm>

namespace zemsdk_vq_infra {

namespace {

bool IsLeapYear(int year)
{
    return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

int CountDaysOfYear(int year)
{
    return IsLeapYear(year) ? 366 : 365;
}

int CountDaysOfMonth(int year, int month)
{
    constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return month == 1 && IsLeapYear(year) ? 29 : kDays[month];
}

}  // namespace

std::tm ToUtcTime(int64_t secondsSince1970)
{
    constexpr int64_t kSecondsOfDay = 86400;
    const int64_t seconds = std::max<int64_t>(secondsSince1970, 0);
    int64_t days = seconds / kSecondsOfDay;
    const int time = int(seconds % kSecondsOfDay);

    int year = 1970, month = 0;
    for (; days >= CountDaysOfYear(year); ++year) days -= CountDaysOfYear(year);
    for (; days >= CountDaysOfMonth(year, month); ++month) days -= CountDaysOfMonth(year, month);

    std::tm utc = {};
    utc.tm_year = year - 1900;
    utc.tm_mon = month;
    utc.tm_mday = int(days) + 1;
    utc.tm_hour = time / 3600;
    utc.tm_min = time / 60 % 60;
    utc.tm_sec = time % 60;
    return utc;
}

}  // namespace zemsdk_vq_infra
