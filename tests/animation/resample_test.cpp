#include "zemfilesdk/animation/resample.h"

#include <gtest/gtest.h>

#include "tests/animation/curve_node_helpers.h"
#include "tests/animation/filter_helpers.h"
#include "zemfilesdk/animation/scale.h"

using namespace zemsdk_vq_infra;

TEST(ResampleFilter, FailsForInvalidPeriodOrTimeSpan)
{
    const KTime open = KFCURVE_MINUS_INFINITE_TIME, end = KFCURVE_INFINITE_TIME;
    const struct {
        bool hasKeys;
        KTime period, start, stop;
        const char* error;
    } cases[] = {
        {true, KTime(0), open, end, "Bad Period"},
        {true, KTime(1), open, end, "Bad Period"},                          // Too many samples.
        {true, Seconds(1), open + KTime(1), end - KTime(1), "Bad Period"},  // Too many samples.
        {false, Seconds(1), open, end, "Bad Interval"},                     // An infinite span without keys.
        {true, Seconds(1), Seconds(2), end, "Bad Interval"},                // Starts at the last key.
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

TEST(ResampleFilter, KeysOnFrameMovesStartToMultipleOfPeriod)
{
    // All times are in ticks. The period is 10, and the last sample is always at the stop time, 42. Start
    // times before 10 aren't moved.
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

TEST(ResampleFilter, KeepsInterpolationOnlyInIntelligentMode)
{
    for (const bool intelligent : {false, true}) {
        KFCurve curve;
        AddKeys(curve, {{0, 1}, {1, 5}}, KFCURVE_INTERP_LINEAR);
        curve.SetPostExtrapolation(KFCURVE_EXTRAP_MIRROR);
        KFCurveFilterResample filter;
        filter.SetIntelligentMode(intelligent);
        ASSERT_TRUE(filter.Apply(curve));
        ASSERT_EQ(curve.KeyGetCount(), 31);  // The default period is one frame, 1/30 second.
        EXPECT_EQ(curve.KeyGetInterpolation(7), intelligent ? KFCURVE_INTERP_LINEAR : KFCURVE_INTERP_CUBIC);
        // The extrapolation is kept in both modes.
        EXPECT_EQ(curve.GetPostExtrapolation(), KFCURVE_EXTRAP_MIRROR);
    }
}

TEST(ResampleFilter, KeepsValuesAtSamplesAndOutsideTimeSpan)
{
    CurveMaker maker(1);
    for (int run = 0; run < 1200; ++run) {
        // Multiplies the values by `scale`. Very small values test that slopes below 1e-5 aren't lost.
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
        // Outside the time span, the curve keeps its shape. `GetChangeOutside` returns less than 1 if the
        // difference is small enough.
        EXPECT_LT(GetChangeOutside(curve, old, {start, stop}, 20 * scale), 1) << run;
    }
}

TEST(ResampleFilter, SamplesOfRotationFollowQuaternionInterpolation)
{
    // The node interpolates its rotation with quaternions, not each angle by itself. It must have the same
    // rotation after resampling, also between the samples.
    const KTime open = KFCURVE_MINUS_INFINITE_TIME, end = KFCURVE_INFINITE_TIME;
    for (const int order : kEulerOrders) {
        for (const bool intelligent : {false, true}) {
            for (const bool isPart : {false, true}) {
                const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
                node->SetRotationOrder(order);
                node->SetUseQuaternion(true);
                AddKeys(*node->Get(0)->FCurveGet(), {{0, 10}, {1, -120}, {2, 30}}, KFCURVE_INTERP_LINEAR);
                AddKeys(*node->Get(1)->FCurveGet(), {{0, 80}, {1, 20}, {2, 0}}, KFCURVE_INTERP_LINEAR);
                AddKeys(*node->Get(2)->FCurveGet(), {{0, -20}, {2, 100}}, KFCURVE_INTERP_LINEAR);
                const NodePtr old(node->Clone());

                KFCurveFilterResample filter;
                filter.SetIntelligentMode(intelligent);
                filter.SetPeriodTime(Seconds(1 / 30.0));
                filter.SetStartTime(isPart ? Seconds(0.4) : open);
                filter.SetStopTime(isPart ? Seconds(1.3) : end);
                ASSERT_TRUE(filter.Apply(*node));
                EXPECT_EQ(filter.GetStartTime(), isPart ? Seconds(0.4) : open);
                for (double time = isPart ? 0.4 : 0; time <= (isPart ? 1.3 : 2); time += 0.01) {
                    const Eigen::Matrix3d turn = ToRotation(Evaluate(*node, time), order);
                    EXPECT_LT((turn - ToRotation(Evaluate(*old, time), order)).norm(), 0.02)
                        << order << intelligent << isPart << ' ' << time;
                }
            }
        }
    }
}
