#include <gtest/gtest.h>

#include "tests/animation/curve_helpers.h"
#include "zemfilesdk/animation/curve_peaks.h"

using namespace zemsdk_vq_infra;

TEST(CurvePeaks, FindPeaksReturnsOnlyExtremaBetweenKeys)
{
    // The curve starts with the value 0. `rightSlope` is the slope after the first key, and `leftSlope` the
    // slope before the second one.
    const struct {
        const char* name;
        float endValue, rightSlope, leftSlope;
        std::vector<double> seconds;  // The times of the extrema. The keys are at 0 and 2 s.
    } cases[] = {
        {"maximum, then minimum", 0, 6, 6, {0.4226, 1.5774}},  // 1 - 1/sqrt(3) and 1 + 1/sqrt(3).
        {"maximum in the middle", 0, 6, -6, {1}},
        {"maximum near the end", 10, 0, -6, {1.75}},
        {"flat at both keys", 10, 0, 0, {}},
        {"always rising", 10, 5, 5, {}},
        {"constant", 0, 0, 0, {}},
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
        // No segment starts at these indexes.
        for (const int none : {-1, 1}) EXPECT_EQ(curve.FindPeaks(none, times[0], times[1]), 0);
    }
}

TEST(CurvePeaks, FindPeaksMatchesExtremaOfSampledCurve)
{
    CurveMaker maker(1);
    for (int round = 0; round < 1000; ++round) {
        const float first = float(maker.Get(-10, 10)), right = float(maker.Get(-20, 20));
        float second = float(maker.Get(-10, 10)), left = float(maker.Get(-20, 20));
        // Include symmetric curves, and curves that are flat at one end or at both.
        if (round % 4 == 1) second = first, left = -right;
        if (round % 4 >= 2) left = 0;
        const KTime start = Seconds(maker.Get(-50, 50)), end = start + Seconds(maker.Get(0.2, 2));
        KFCurve curve;
        curve.ResizeKeyBuffer(2);
        curve.KeySet(0, start, first, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK,
                     round % 4 == 3 ? 0 : right, left);
        curve.KeySet(1, end, second, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK);

        // The curve has a maximum or minimum wherever the sign of its slope changes.
        std::vector<KTime> turns;
        const KTime margin = Seconds(1e-5);
        float slope = curve.EvaluateRightDerivative(start + margin);
        for (KTime time = start; time < end - margin;) {
            time = std::min(time + Seconds(0.0005), end - margin);
            const float next = curve.EvaluateRightDerivative(time);
            if ((next < 0) != (slope < 0)) turns.push_back(time);
            slope = next;
        }
        KTime peaks[2];
        ASSERT_EQ(curve.FindPeaks(0, peaks[0], peaks[1]), int(turns.size())) << round;
        for (size_t i = 0; i < turns.size(); ++i)
            EXPECT_NEAR(peaks[i].GetSecondDouble(), turns[i].GetSecondDouble(), 1e-3) << round;
    }
}

TEST(AxisAlignment, ReturnsEulerAnglesThatRotateOneDirectionToAnother)
{
    const double origin[] = {1, 2, 3};
    const struct {
        double from[3], to[3], angles[3];  // The directions lead from the origin to these points.
    } cases[] = {
        {{2, 2, 3}, {1, 7, 3}, {0, 0, 90}},
        // For opposite directions, the angles are always (180, 0, 0). This isn't the right rotation here,
        // because it doesn't change the direction of the X axis.
        {{2, 2, 3}, {0, 2, 3}, {180, 0, 0}},
        {{1, 2, 3}, {5, 5, 5}, {0, 0, 0}},  // The first point is the origin, so it has no direction.
    };
    for (const auto& c : cases) {
        double angles[3];
        EXPECT_TRUE(AxisAlignmentInEulerAngle(origin, c.from, c.to, angles));
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(angles[i], c.angles[i], 1e-9);
    }
}
