#include "zemfilesdk/animation/scale.h"

#include <gtest/gtest.h>

#include "tests/animation/filter_helpers.h"

using namespace zemsdk_vq_infra;

TEST(ScaleFilter, MultipliesKeysFromStartKeyToStopKey)
{
    // The start key and the stop key are the last keys at or before the start and the stop time. Without a
    // time span, they are the first and the last key of the curve.
    CurveMaker maker(2);
    for (int round = 0; round < 400; ++round) {
        KFCurve curve = MakeRandomCurve(maker, 14);
        curve.SetValue(4);
        const KFCurve old(curve);
        KFCurveFilterScale filter;
        const double scale = round % 3 ? maker.Get(-3, 3) : -1;
        filter.SetScale(scale);
        if (round % 2) {
            const RandomSpan span = MakeRandomSpan(maker, curve);
            filter.SetStartTime(span.start);
            filter.SetStopTime(span.stop);
        }
        ASSERT_TRUE(filter.Apply(curve));
        EXPECT_EQ(curve.GetValue(), float(4 * scale));

        const int first = filter.GetStartKey(curve), last = filter.GetStopKey(curve);
        for (int i = 0; i < old.KeyGetCount(); ++i)
            ASSERT_EQ(curve.KeyGetValue(i),
                      old.KeyGetValue(i) * (i >= first && i <= last ? float(scale) : 1));

        // At the ends of a time span, automatic slopes also depend on keys that aren't multiplied. So the
        // comparison leaves out the first and the last segment.
        const double from = curve.KeyGetTime(first + round % 2).GetSecondDouble();
        const double to = curve.KeyGetTime(last - round % 2).GetSecondDouble();
        for (double t = from; t < to; t += 0.07)
            ASSERT_NEAR(curve.Evaluate(Seconds(t)), scale * old.Evaluate(Seconds(t)), 2e-4) << round;
    }
}

TEST(ScaleFilter, FailsForScaleZeroOrOneAndScalesCurveWithoutKeys)
{
    KFCurve curve;
    curve.SetValue(2);
    KFCurveFilterScale filter;
    for (const double scale : {0.0, 1.0}) {
        filter.SetScale(scale);
        EXPECT_FALSE(filter.Apply(curve));
        EXPECT_EQ(filter.GetLastErrorID(), KFCurveFilterScale::eLeftUnchanged);
    }
    filter.SetScale(3);
    EXPECT_TRUE(filter.Apply(curve));
    EXPECT_EQ(curve.GetValue(), 6);
    filter.Reset();  // Sets the scale to 0.
    EXPECT_FALSE(filter.Apply(curve));
}
