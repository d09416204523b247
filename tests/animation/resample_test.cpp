#include "zemfilesdk/animation/resample.h"

#include <gtest/gtest.h>

#include "tests/animation/filter_helpers.h"
#include "zemfilesdk/animation/scale.h"

using namespace zemsdk_vq_infra;

TEST(ResampleFilter, RefusesBadPeriodsAndIntervals)
{
    const KTime open = KFCURVE_MINUS_INFINITE_TIME, end = KFCURVE_INFINITE_TIME;
    const struct {
        bool hasKeys;
        KTime period, start, stop;
        const char* error;
    } cases[] = {
        {true, KTime(0), open, end, "Bad Period"},
        {true, KTime(1), open, end, "Bad Period"},
        {true, Seconds(1), open + KTime(1), end - KTime(1), "Bad Period"},
        {false, Seconds(1), open, end, "Bad Interval"},
        {true, Seconds(1), Seconds(2), end, "Bad Interval"},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        if (c.hasKeys) AddKeys(curve, {{0, 1}, {2, 5}});
        const KFCurve old(curve);
        KFCurveFilterResample filter;
        filter.SetPeriodTime(c.period);
        filter.SetStartTime(c.start);
        filter.SetStopTime(c.stop);
        EXPECT_FALSE(filter.Apply(curve));
        EXPECT_STREQ(filter.GetLastErrorString(), c.error);
        EXPECT_TRUE(HaveSameKeys(curve, old));
    }
}

TEST(ResampleFilter, KeysOnFrameMoveAStartBeyondTheFirstPeriod)
{
    const struct {
        int64_t start;
        std::vector<int64_t> ticks;
    } cases[] = {
        {25, {30, 40, 42}}, {30, {30, 40, 42}}, {5, {5, 15, 25, 35, 42}}, {-3, {-3, 7, 17, 27, 37, 42}}};
    for (const auto& c : cases) {
        KFCurve curve;
        KFCurveFilterResample filter;
        filter.SetKeysOnFrame(true);
        filter.SetPeriodTime(KTime(10));
        filter.SetStartTime(KTime(c.start));
        filter.SetStopTime(KTime(42));
        ASSERT_TRUE(filter.Apply(curve));
        EXPECT_EQ(GetKeyTicks(curve), c.ticks);
    }
}

TEST(ResampleFilter, TakesAFrameAndKeepsKindsOnlyInIntelligentMode)
{
    for (const bool intelligent : {false, true}) {
        KFCurve curve;
        AddKeys(curve, {{0, 1}, {1, 5}}, KFCURVE_INTERP_LINEAR);
        curve.SetPostExtrapolation(KFCURVE_EXTRAP_MIRROR);
        KFCurveFilterResample filter;
        filter.SetIntelligentMode(intelligent);
        ASSERT_TRUE(filter.Apply(curve));
        ASSERT_EQ(curve.KeyGetCount(), 31);
        EXPECT_EQ(curve.KeyGetInterpolation(7), intelligent ? KFCURVE_INTERP_LINEAR : KFCURVE_INTERP_CUBIC);
        EXPECT_EQ(curve.GetPostExtrapolation(), KFCURVE_EXTRAP_MIRROR);
    }
}

TEST(ResampleFilter, SamplesAreExactAndTheRestStays)
{
    CurveMaker maker(1);
    for (int run = 0; run < 1200; ++run) {
        // Auto values are too coarse for the slopes of the smallest curves.
        const float scale = run % 5 == 0 ? 1e-6f : run % 5 == 1 ? 1000.0f : 1.0f;
        KFCurve old = MakeRandomCurve(maker, 10, run % 3 ? eEveryKind : eMostlyTCB);
        KFCurveFilterScale scaler;
        scaler.SetScale(scale);
        scaler.Apply(old);
        const KTime period = Seconds(run % 7 < 3 ? 0.25 : 1 / 30.0);
        const auto [start, stop] = MakeRandomSpan(maker, old);
        KFCurve curve(old);
        KFCurveFilterResample filter;
        filter.SetIntelligentMode(run % 2);
        filter.SetStartTime(start);
        filter.SetStopTime(stop);
        filter.SetPeriodTime(period);
        ASSERT_TRUE(filter.Apply(curve));
        for (KTime time = start; time < stop; time += period)
            ASSERT_EQ(curve.Evaluate(time), old.Evaluate(time)) << run;
        EXPECT_EQ(curve.Evaluate(stop), old.Evaluate(stop)) << run;
        EXPECT_LT(GetChangeOutside(curve, old, {start, stop}, 20 * scale), 1) << run;
    }
}
