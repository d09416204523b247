#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "tests/animation/curve_node_helpers.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

/// Sets keys one second apart, starting at `start`. They have user tangents with the same slope on both
/// sides.
void Fill(KFCurve& curve, const std::vector<float>& values, double start = 0, float slope = 0)
{
    curve.ResizeKeyBuffer(int(values.size()));
    for (int i = 0; i < int(values.size()); ++i)
        curve.KeySet(i, Seconds(start + i), values[size_t(i)], KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, slope,
                     slope);
}

std::vector<double> GetTimes(const KFCurve& curve)
{
    std::vector<double> times;
    for (int i = 0; i < curve.KeyGetCount(); ++i) times.push_back(curve.KeyGetTime(i).GetSecondDouble());
    return times;
}

}  // namespace

TEST(CurveReplace, CopiesWholeCurveByDefault)
{
    CurveMaker maker(1);
    for (int i = 0; i < 100; ++i) {
        KFCurve source, curve;
        for (int k = 0; k < 6; ++k) maker.AddAnyKey(source);
        curve.Replace(&source);
        ASSERT_EQ(curve.KeyGetCount(), 6);
        const double stop = source.KeyGetTime(5).GetSecondDouble();
        for (double time = -1; time < stop + 1; time += 0.05)
            EXPECT_NEAR(curve.Evaluate(Seconds(time)), source.Evaluate(Seconds(time)), 1e-4);
    }
}

TEST(CurveReplace, ReplacesKeysInTimeSpanWithMovedSourceKeys)
{
    // Copies the keys of the source from `start` to `stop`, and moves the copies by `offset` seconds. They
    // replace the keys of the curve in the moved time span. The source has the values 0, -1, -2 and -3 at 10
    // to 13 seconds, and the curve has the values 0 to 4 at 0 to 4 seconds.
    const KTime open = KFCURVE_INFINITE_TIME;
    const struct {
        KTime start, stop;
        double offset;
        std::vector<float> values;
    } cases[] = {
        {Seconds(11), Seconds(12), -10, {0, -1, -2, 3, 4}},
        {Seconds(11), Seconds(12), -9.5, {0, 1, -1, -2, 3, 4}},
        {Seconds(10.5), Seconds(12.5), -10, {0, -1, -2, 3, 4}},
        {Seconds(12), open, -10, {0, 1, -2, -3, 4}},
        {KFCURVE_MINUS_INFINITE_TIME, Seconds(10), -10, {0, 1, 2, 3, 4}},
        {Seconds(11.1), Seconds(11.9), -10, {0, 1, 2, 3, 4}},
        {Seconds(11.1), Seconds(11.9), -9.5, {0, 1, 3, 4}},  // No source keys: only deletes.
        {Seconds(20), Seconds(30), -10, {0, 1, 2, 3, 4}},
    };
    for (const auto& c : cases) {
        KFCurve source, curve;
        Fill(source, {0, -1, -2, -3}, 10);
        Fill(curve, {0, 1, 2, 3, 4});
        curve.Replace(&source, c.start, c.stop, false, true, Seconds(c.offset));
        EXPECT_EQ(GetKeyValues(curve), c.values) << c.start.GetSecondDouble() << " " << c.offset;
    }
}

TEST(CurveReplace, KeepsSlopesBeforeAndAfterTimeSpan)
{
    // The keys of the source have slopes of 2, and those of the curve have slopes of 9. The curve keeps its
    // slopes just before and just after the replaced keys.
    KFCurve source, curve;
    Fill(source, {0, 5, 0, 7}, 0, 2);
    Fill(curve, {0, 1, 2, 3, 4}, 0, 9);
    const float left = curve.EvaluateLeftDerivative(Seconds(1)),
                right = curve.EvaluateRightDerivative(Seconds(2));
    curve.Replace(&source, Seconds(1), Seconds(2), true);
    EXPECT_EQ(GetKeyValues(curve), (std::vector<float>{0, 5, 0, 3, 4}));
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), left);
    EXPECT_EQ(curve.KeyGetRightDerivative(2), right);
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), 9);

    // The source has no keys in this span, so only the key at 3 seconds is deleted.
    curve.Replace(&source, Seconds(2.6), Seconds(2.9), true, true, Seconds(0.2));
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), 9);
    EXPECT_EQ(curve.KeyGetRightDerivative(3), 9);
    EXPECT_EQ(curve.KeyGetRightDerivative(0), 9);
}

TEST(CurveReplace, KeyMovedBeyondInfiniteTimeGetsInfiniteTime)
{
    KFCurve source, curve;
    Fill(source, {1, 2});
    // The last key is 5 ticks before the infinite time, and is moved by one or two seconds.
    source.KeySetTime(1, KFCURVE_INFINITE_TIME - KTime(5));
    curve.Replace(&source, KFCURVE_MINUS_INFINITE_TIME, KFCURVE_INFINITE_TIME, false, true, Seconds(1));
    ASSERT_EQ(curve.KeyGetCount(), 2);
    EXPECT_EQ(curve.KeyGetTime(1), KFCURVE_INFINITE_TIME);
    curve.ReplaceForQuaternion(&source, KFCURVE_MINUS_INFINITE_TIME, KFCURVE_INFINITE_TIME, 1, 1, false, true,
                               Seconds(2));
    EXPECT_EQ(curve.KeyGetTime(curve.KeyGetCount() - 1), KFCURVE_INFINITE_TIME);
}

TEST(CurveReplace, SourceWithoutKeysMakesCurveConstantOnlyInTimeSpan)
{
    // A curve without keys has a constant value. `Replace` copies this value to the time span, and keeps the
    // shape of the curve before and after it.
    CurveMaker maker(2);
    KFCurve source;
    source.SetValue(42);
    for (int i = 0; i < 1000; ++i) {
        KFCurve curve;
        for (int k = 0; k < 6; ++k) maker.AddAnyKey(curve, i % 2 == 0);
        const KFCurve old(curve);
        const double end = curve.KeyGetTime(5).GetSecondDouble();
        KTime from = Seconds(maker.Get(-2, end + 1)), to = from + Seconds(maker.Get(0.01, 3));
        if (i % 5 == 0) {
            // The span starts and ends one tick from keys that are kept.
            from = curve.KeyGetTime(1) + KTime(1);
            to = curve.KeyGetTime(4) - KTime(1);
        }
        const double start = from.GetSecondDouble(), stop = to.GetSecondDouble();
        curve.Replace(&source, from, to);
        for (double time = -3; time < end + 5; time += 0.037) {
            const float value = curve.Evaluate(Seconds(time));
            if (time >= start && time <= stop) {
                EXPECT_EQ(value, 42);
            } else {
                // Curves with weights are less exact, because weights are stored in steps of 1/9999.
                ASSERT_NEAR(value, old.Evaluate(Seconds(time)), i % 2 == 0 ? 0.01 : 3e-4)
                    << i << " " << start << " " << stop << " " << time;
            }
        }
    }
}

TEST(CurveReplace, SourceWithoutKeysAddsFlatKeysAtBothEndsOfTimeSpan)
{
    KFCurve source, curve;
    Fill(curve, {0, 1, 2, 3, 4}, 0, 9);
    curve.Replace(&source, Seconds(1.5), Seconds(2.5));
    // Four old keys, the keys at both ends of the span, and a key one tick outside each end.
    ASSERT_EQ(curve.KeyGetCount(), 8);
    // The keys at the ends of the span, 1.5 and 2.5 seconds.
    for (const int index : {3, 4}) {
        EXPECT_EQ(curve.KeyGetLeftDerivative(index), 0) << index;
        EXPECT_EQ(curve.KeyGetRightDerivative(index), 0) << index;
    }
}

TEST(CurveReplace, SourceWithoutKeysDeletesKeysInTimeSpan)
{
    KFCurve source, curve;
    Fill(curve, {0, 1, 2, 3, 4});
    // The last argument, `keyStartEndOnNoKey`, is false. So no keys are added at the ends of the span.
    curve.Replace(&source, Seconds(1), Seconds(3), false, false);
    EXPECT_THAT(GetTimes(curve), ElementsAre(0, 4));

    // By default, the span is infinite, and a single key with the value of the source replaces all keys.
    source.SetValue(7);
    curve.Replace(&source);
    ASSERT_EQ(curve.KeyGetCount(), 1);
    EXPECT_EQ(curve.KeyGetTime(0), KFCURVE_MINUS_INFINITE_TIME);
    EXPECT_EQ(curve.Evaluate(Seconds(3)), 7);

    Fill(curve, {0, 1, 2, 3, 4});
    // `ReplaceForQuaternion` keeps the key at the start of the span.
    curve.ReplaceForQuaternion(&source, Seconds(1), Seconds(3), 1, 1);
    EXPECT_THAT(GetTimes(curve), ElementsAre(0, 1, 4));
}

TEST(CurveReplace, ReplaceForEulerXYZAddsOffsetToAnglesOrSubtractsAnglesFromOffset)
{
    KFCurve source, curve;
    Fill(source, {30, 40}, 1, 3);
    Fill(curve, {0, 0, 0, 10, 20}, 0, 5);
    // The offsets are 180 for the angles in the span and 360 for those after it. The next two flags mirror
    // the angles, which subtracts them from the offsets: 30 becomes 150, and 10 becomes 350.
    curve.ReplaceForEulerXYZ(&source, Seconds(1), Seconds(2), 180, 360, true, true, true);
    EXPECT_EQ(GetKeyValues(curve), (std::vector<float>{0, 150, 140, 350, 340}));
    // The slopes of mirrored angles have the opposite sign.
    EXPECT_EQ(curve.KeyGetLeftDerivative(2), -3);
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), -5);
    EXPECT_EQ(curve.KeyGetRightDerivative(3), -5);
    // At both ends of the span, the curve keeps its old slopes.
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 5);
    EXPECT_EQ(curve.KeyGetRightDerivative(2), 5);

    // Even a single key stores slopes, for keys that might be added later. They are negated too.
    KFCurve alone;
    alone.ReplaceForEulerXYZ(&source, Seconds(1), Seconds(1), 180, 0, true);
    EXPECT_EQ(alone.KeyGetValue(0), 150);
    EXPECT_EQ(alone.KeyGetDataFloat(0, eRightDerivative), -3);
    EXPECT_EQ(alone.KeyGetDataFloat(0, eNextLeftDerivative), -3);

    // Without mirroring, adds 360 to the angles in the span. An offset of 0 keeps the angles after it.
    curve.ReplaceForEulerXYZ(&source, Seconds(1), Seconds(2), 360, 0, false, false, true);
    EXPECT_EQ(GetKeyValues(curve), (std::vector<float>{0, 390, 400, 350, 340}));
}

TEST(CurveReplace, ReplaceForQuaternionMultipliesValuesByInterpolatedFactor)
{
    for (const bool open : {false, true}) {
        KFCurve source, curve;
        Fill(source, {1, 1, 1});
        // An infinite span extends from the first to the last key of the source.
        const KTime start = open ? KFCURVE_MINUS_INFINITE_TIME : Seconds(0);
        const KTime stop = open ? KFCURVE_INFINITE_TIME : Seconds(2);
        // The copied values are multiplied by 1 at the start, by -1 at the stop, and by 0 halfway between
        // them.
        curve.ReplaceForQuaternion(&source, start, stop, 1, -1);
        EXPECT_THAT(GetKeyValues(curve), ElementsAre(1, 0, -1));
        // If start and stop are the same, only the first factor is used.
        curve.ReplaceForQuaternion(&source, Seconds(1), Seconds(1), 2, 5);
        EXPECT_THAT(GetKeyValues(curve), ElementsAre(1, 2, -1));
    }
}

TEST(CurveReplace, ReplaceForQuaternionCopiesAdjacentKeysUnlessUseExactGivenSpanIsTrue)
{
    // If the source has no key at the stop, its next key is copied too. So is a key that is only one tick
    // before the start. `exact`, the parameter `useExactGivenSpan`, prevents this. The source has the value 2
    // at 0, 1, 2 and 3 seconds. The copies are multiplied by 1 at the start, and by -1 at the stop. The curve
    // has the values 7, 8 and 9 at 0.5, 1.5 and 2.5 seconds.
    const struct {
        KTime start, stop;
        bool exact;
        std::vector<float> values;
    } cases[] = {
        {Seconds(0), Seconds(1.25), false, {2, 0, 8, -2, 9}},       // Also copies the key at 2 seconds.
        {Seconds(0) + KTime(1), Seconds(2), false, {2, 0, -2, 9}},  // Also copies the key at 0.
        {Seconds(0), Seconds(0.25), true, {2, 7, 8, 9}},            // Copies only the key at 0.
        {Seconds(0.25), Seconds(0.75), false, {8, 9}},              // No source keys: only deletes.
    };
    for (const auto& c : cases) {
        int heard = 0;
        KFCurve source, curve;
        Fill(source, {2, 2, 2, 2});
        Fill(curve, {7, 8, 9}, 0.5, 4);
        curve.CallbackRegister(
            [](KFCurve*, KFCurveEvent* event, void* types) { *static_cast<int*>(types) |= event->GetType(); },
            &heard);
        curve.ReplaceForQuaternion(&source, c.start, c.stop, 1, -1, c.exact);
        EXPECT_EQ(GetKeyValues(curve), c.values) << c.stop.GetSecondDouble();
        EXPECT_EQ(curve.KeyGetLeftDerivative(curve.KeyGetCount() - 1), 4);
        // The event reports changed values only if keys were copied, because the copies are multiplied.
        EXPECT_EQ((heard & KFCURVE_EVENT_VALUE) != 0, c.values.size() > 2);
    }
}
