/*
 * Applies the filter to curves and checks where their keys end up. Random curves are compared with
 * a copy made before filtering, because `Apply` changes the curve in place. Single-key cases then
 * check exact times and error codes, and extreme factors check the key order.
 */
#include "zemfilesdk/animation/time_shift_and_scale.h"

#include <gtest/gtest.h>

#include "tests/animation/filter_helpers.h"

using namespace zemsdk_vq_infra;
using Filter = KFCurveFilterTimeShiftAndScale;

TEST(TimeShiftAndScale, MovesAllKeysEvenThoseAfterStopTime)
{
    // Each key moves from time t to scale * (t + shift).
    CurveMaker maker(3);
    for (int round = 0; round < 300; ++round) {
        KFCurve curve = MakeRandomCurve(maker, 12);
        const KFCurve old(curve);
        const double shift = maker.Get(-20, 20), scale = maker.Get(0.1, 5);
        Filter filter;
        filter.SetShift(Seconds(shift));
        filter.SetScale(scale);
        // The comparison below runs up to 25 seconds, far past this stop time, so it must have no
        // effect.
        filter.SetStopTime(Seconds(3));
        ASSERT_TRUE(filter.Apply(curve));
        for (double t = -1; t < 25; t += 0.07)
            ASSERT_NEAR(curve.Evaluate(Seconds(scale * (t + shift))), old.Evaluate(Seconds(t)), 2e-4)
                << round;
    }
}

TEST(TimeShiftAndScale, ShiftsBeforeScalingAndFailsIfNothingChanges)
{
    // The key moves from 1 second to scale * (1 + shift). A scale of 0 or less has no effect. The error -1
    // means success.
    const struct {
        // With shift 1 and scale 2, the key lands at 2 * (1 + 1) = 4 seconds. Scaling first would
        // give 3.
        double shift, scale, time;
        int error;
    } cases[] = {
        {1, 2, 4, -1},
        {1, 0, 2, -1},
        {1, -2, 2, -1},
        {0, 1, 1, Filter::eLeftUnchanged},
        {0, -1, 1, Filter::eLeftUnchanged},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        AddKeys(curve, {{1, 0}});
        Filter filter;
        filter.SetShift(Seconds(c.shift));
        filter.SetScale(c.scale);
        filter.Reset();  // Keeps the shift and the scale.
        EXPECT_EQ(filter.Apply(curve), c.error == -1);
        EXPECT_EQ(filter.GetLastErrorID(), c.error);
        EXPECT_EQ(curve.KeyGetTime(0).Get(), Seconds(c.time).Get());

        // Without keys, the filter always fails.
        curve.KeyClear();
        EXPECT_FALSE(filter.Apply(curve));
        // The settings are checked before the keys: if they change nothing, that error is reported
        // even for an empty curve.
        EXPECT_EQ(filter.GetLastErrorID(), c.error == -1 ? Filter::eNoKey : c.error);
    }
}

TEST(TimeShiftAndScale, KeysKeepDifferentTimesWithExtremeScale)
{
    for (const double scale : {1e-15, 1e15}) {
        KFCurve curve;
        AddKeys(curve, {{-2, 0}, {-1, 1}, {1, 2}, {2, 3}});
        Filter filter;
        filter.SetScale(scale);
        ASSERT_TRUE(filter.Apply(curve));
        // The strict comparison fails if two neighbours land on the same tick, although 1e-15
        // leaves gaps of only 1e-15 or 2e-15 seconds.
        for (int i = 1; i < 4; ++i) EXPECT_LT(curve.KeyGetTime(i - 1).Get(), curve.KeyGetTime(i).Get());
    }
}
