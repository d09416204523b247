#include "zemfilesdk/platform/clock.h"

#include <cstdlib>
#include <ctime>

using namespace zemsdk_vq_infra::platform;

TEST(WindowsClock, ToLocalTimeSupportsAnyYear)
{
    _putenv_s("TZ", "EST5");  // Five hours behind UTC, without summer time.
    _tzset();
    const struct {
        int64_t seconds;
        LocalTime time;
    } cases[] = {{0, {1969, 12, 31, 19, 0, 0, 0}},
                 {-1, {1969, 12, 31, 18, 59, 59, 0}},
                 {-11'644'473'600, {1600, 12, 31, 19, 0, 0, 0}},  // The first file time of Windows.
                 {4'102'444'800, {2099, 12, 31, 19, 0, 0, 0}},
                 {32'503'680'000, {2999, 12, 31, 19, 0, 0, 0}},
                 {900'000'000'000, {30489, 11, 11, 11, 0, 0, 0}},
                 {INT64_MAX, {}}};
    for (const auto& c : cases) {
        const LocalTime time = ToLocalTime(c.seconds);
        EXPECT_EQ(time.year, c.time.year) << c.seconds;
        EXPECT_EQ(time.month, c.time.month) << c.seconds;
        EXPECT_EQ(time.day, c.time.day) << c.seconds;
        EXPECT_EQ(time.hour, c.time.hour) << c.seconds;
        EXPECT_EQ(time.minute, c.time.minute) << c.seconds;
        EXPECT_EQ(time.second, c.time.second) << c.seconds;
    }
    _putenv_s("TZ", "");
    _tzset();
}
