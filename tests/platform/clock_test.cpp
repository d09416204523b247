#include "zemfilesdk/platform/clock.h"

using namespace zemsdk_vq_infra::platform;

namespace {

int64_t gSetTo = 0;

/// Replaces the function that sets the system's clock, so that the tests don't change the clock.
class ClockTest : public testing::Test {
protected:
    ClockTest()
    {
        gSetTo = 0;
        ReplaceClockSetter([](int64_t utcFileTime) {
            gSetTo = utcFileTime;
            return true;
        });
    }
    ~ClockTest() override { ReplaceClockSetter(nullptr); }
};

}  // namespace

TEST_F(ClockTest, SetLocalTimeConvertsToUtcFileTime)
{
    // The tests don't set the system's clock. Instead, `gSetTo` receives the time that it would get, in units
    // of 100 ns.
    for (const int64_t seconds : {int64_t{1'000'000'000}, int64_t{1'720'000'000}, int64_t{4'000'000'000}}) {
        LocalTime time = ToLocalTime(seconds);
        time.millisecond = 123;  // 1'230'000 units of 100 ns.
        EXPECT_TRUE(SetLocalTime(time));
        EXPECT_EQ(gSetTo, kFileTimeOf1970 + seconds * kFileTimePerSecond + 1'230'000);
    }
}

TEST_F(ClockTest, SetLocalTimeRejectsInvalidDatesAndTimes)
{
    // Year, month, day, hour, minute, second and millisecond.
    const LocalTime cases[] = {
        {2005, 4, 31, 0, 0, 0, 0}, {2005, 2, 29, 0, 0, 0, 0}, {2005, 13, 1, 0, 0, 0, 0},
        {2005, 1, 1, 24, 0, 0, 0}, {2005, 1, 1, 0, 0, 0, -1}, {},
    };
    for (const LocalTime& time : cases) EXPECT_FALSE(SetLocalTime(time)) << time.month << " " << time.day;
    EXPECT_EQ(gSetTo, 0);  // The clock hasn't been set.
}
