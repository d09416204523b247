#include "zemfilesdk/base/utc_time_p.h"

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

TEST(UtcTime, ConvertsSecondsSince1970ToDateAndTime)
{
    const struct {
        int64_t seconds;
        const char* text;
    } cases[] = {
        {0, "1970-01-01 00:00:00"},          {951782399, "2000-02-28 23:59:59"},
        {951782400, "2000-02-29 00:00:00"},  {1735689599, "2024-12-31 23:59:59"},
        {4107542400, "2100-03-01 00:00:00"},  // 2100 isn't a leap year.
    };
    for (const auto& c : cases) {
        const std::tm utc = ToUtcTime(c.seconds);
        char text[32] = "";
        std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &utc);
        EXPECT_STREQ(text, c.text);
    }
}
