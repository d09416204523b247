#include <gtest/gtest.h>

#include "tests/animation/curve_helpers.h"

using namespace zemsdk_vq_infra;

TEST(CurvePeaks, LieStrictlyBetweenTheKeys)
{
    const struct {
        const char* name;
        float endValue, rightSlope, leftSlope;
        std::vector<double> seconds;
    } cases[] = {
        {"over and under", 0, 6, 6, {0.4226, 1.5774}},
        {"one hill", 0, 6, -6, {1}},
        {"a hill near the end", 10, 0, -6, {1.75}},
        {"level ends", 10, 0, 0, {}},
        {"rising", 10, 5, 5, {}},
        {"level", 0, 0, 0, {}},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        curve.ResizeKeyBuffer(2);
        curve.KeySet(0, Seconds(0), 0, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK, c.rightSlope,
                     c.leftSlope);
        curve.KeySet(1, Seconds(2), c.endValue, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK, 0, 0);
        KTime times[2];
        float values[2], same[2];
        ASSERT_EQ(curve.FindPeaks(0, times[0], values[0], times[1], values[1]), int(c.seconds.size()))
            << c.name;
        EXPECT_EQ(curve.FindPeaks(0, same[0], same[1]), int(c.seconds.size())) << c.name;
        for (size_t i = 0; i < c.seconds.size(); ++i) {
            EXPECT_NEAR(times[i].GetSecondDouble(), c.seconds[i], 1e-3) << c.name;
            EXPECT_EQ(values[i], curve.Evaluate(times[i])) << c.name;
            EXPECT_EQ(values[i], same[i]) << c.name;
        }
        for (const int none : {-1, 1}) EXPECT_EQ(curve.FindPeaks(none, times[0], times[1]), 0);
    }
}
