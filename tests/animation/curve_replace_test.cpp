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

TEST(CurveReplace, CopiesAllKeysOfSourceByDefault)
{
    CurveMaker maker(1);
    for (int i = 0; i < 100; ++i) {
        KFCurve source, curve;
        // `AddAnyKey` appends a random key.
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
    // `Replace` copies the keys of the source from `start` to `stop`, and moves the copies by `offset`
    // seconds. In the moved time span, the old keys of the curve are deleted.
    //
    // The source has the values 0, -1, -2 and -3 at 10, 11, 12 and 13 seconds. The curve has the values 0 to
    // 4 at 0 to 4 seconds.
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
        {Seconds(11.1), Seconds(11.9), -9.5, {0, 1, 3, 4}},  // Copies nothing, but deletes a key.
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
    // The keys of the source have slopes of 2, and those of the curve have slopes of 9. `Replace` copies two
    // keys. The curve keeps its old slopes just before the first copy and just after the last one.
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

    // The source has no keys from 2.6 to 2.9 seconds, so nothing is copied. After adding the offset of 0.2
    // seconds, this span contains the key of the curve at 3 seconds, which is deleted. The other keys keep
    // their slopes.
    curve.Replace(&source, Seconds(2.6), Seconds(2.9), true, true, Seconds(0.2));
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), 9);
    EXPECT_EQ(curve.KeyGetRightDerivative(3), 9);
    EXPECT_EQ(curve.KeyGetRightDerivative(0), 9);
}

TEST(CurveReplace, KeysAreNotMovedBeyondInfiniteTime)
{
    // `KFCURVE_INFINITE_TIME` is a finite number of ticks. Copied keys are never moved beyond it.
    KFCurve source, curve;
    Fill(source, {1, 2});
    // The last key is 5 ticks before this time. `Replace` should move it by one second, and
    // `ReplaceForQuaternion` by two.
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
                // In even rounds, some tangents have weights. These curves are less exact, because weights
                // are stored in steps of 1/9999.
                ASSERT_NEAR(value, old.Evaluate(Seconds(time)), i % 2 == 0 ? 0.01 : 3e-4)
                    << i << " " << start << " " << stop << " " << time;
            }
        }
    }
}

TEST(CurveReplace, SourceWithoutKeysAddsFlatKeysAtBothEndsOfTimeSpan)
{
    // A source without keys has a constant value, here 0. The curve gets this value from 1.5 to 2.5 seconds.
    KFCurve source, curve;
    Fill(curve, {0, 1, 2, 3, 4}, 0, 9);
    curve.Replace(&source, Seconds(1.5), Seconds(2.5));
    // The curve keeps four of its five keys. It gets a key at each end of the span, and another key one tick
    // outside each end.
    ASSERT_EQ(curve.KeyGetCount(), 8);
    // These are the keys at 1.5 and 2.5 seconds.
    for (const int index : {3, 4}) {
        EXPECT_EQ(curve.KeyGetLeftDerivative(index), 0) << index;
        EXPECT_EQ(curve.KeyGetRightDerivative(index), 0) << index;
    }
}

TEST(CurveReplace, KeysInTimeSpanAreDeletedIfSourceHasNoKeys)
{
    KFCurve source, curve;
    Fill(curve, {0, 1, 2, 3, 4});
    // `Replace` usually also adds keys at the ends of the span. The last argument, `keyStartEndOnNoKey`,
    // prevents this.
    curve.Replace(&source, Seconds(1), Seconds(3), false, false);
    EXPECT_THAT(GetTimes(curve), ElementsAre(0, 4));

    // By default, the span is infinite. All keys are deleted, and the curve gets a single key with the value
    // of the source.
    source.SetValue(7);
    curve.Replace(&source);
    ASSERT_EQ(curve.KeyGetCount(), 1);
    EXPECT_EQ(curve.KeyGetTime(0), KFCURVE_MINUS_INFINITE_TIME);
    EXPECT_EQ(curve.Evaluate(Seconds(3)), 7);

    Fill(curve, {0, 1, 2, 3, 4});
    // `ReplaceForQuaternion` is an exception: it keeps a key at the start of the span.
    curve.ReplaceForQuaternion(&source, Seconds(1), Seconds(3), 1, 1);
    EXPECT_THAT(GetTimes(curve), ElementsAre(0, 1, 4));
}

TEST(CurveReplace, ReplaceForEulerXYZOffsetsOrMirrorsAngles)
{
    KFCurve source, curve;
    Fill(source, {30, 40}, 1, 3);
    Fill(curve, {0, 0, 0, 10, 20}, 0, 5);
    // The flags `spanMirror` and `afterMirror` are true, so angles are subtracted from the offsets. In the
    // span, the angles 30 and 40 of the source are subtracted from 180. After the span, the angles 10 and 20
    // of the curve are subtracted from 360.
    curve.ReplaceForEulerXYZ(&source, Seconds(1), Seconds(2), 180, 360, true, true, true);
    EXPECT_EQ(GetKeyValues(curve), (std::vector<float>{0, 150, 140, 350, 340}));
    // The slopes of subtracted angles change their sign.
    EXPECT_EQ(curve.KeyGetLeftDerivative(2), -3);
    EXPECT_EQ(curve.KeyGetLeftDerivative(3), -5);
    EXPECT_EQ(curve.KeyGetRightDerivative(3), -5);
    // Just before and just after the span, the curve keeps its old slopes.
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 5);
    EXPECT_EQ(curve.KeyGetRightDerivative(2), 5);

    // A single key also stores slopes, for keys that might be added later. These slopes change their sign
    // too.
    KFCurve alone;
    alone.ReplaceForEulerXYZ(&source, Seconds(1), Seconds(1), 180, 0, true);
    EXPECT_EQ(alone.KeyGetValue(0), 150);
    EXPECT_EQ(alone.KeyGetDataFloat(0, eRightDerivative), -3);
    EXPECT_EQ(alone.KeyGetDataFloat(0, eNextLeftDerivative), -3);

    // Without the two flags, the offset 360 is added to the angles in the span. The offset 0 leaves the
    // angles after the span unchanged.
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
        // The factor changes from 1 at the start to -1 at the stop, so it is 0 halfway between them.
        curve.ReplaceForQuaternion(&source, start, stop, 1, -1);
        EXPECT_THAT(GetKeyValues(curve), ElementsAre(1, 0, -1));
        // If start and stop are the same, only the first factor is used.
        curve.ReplaceForQuaternion(&source, Seconds(1), Seconds(1), 2, 5);
        EXPECT_THAT(GetKeyValues(curve), ElementsAre(1, 2, -1));
    }
}

TEST(CurveReplace, ReplaceForQuaternionAlsoCopiesAdjacentKeys)
{
    // `ReplaceForQuaternion` also copies a key that is one tick before the start. If the source has no key at
    // the stop, its next key is copied too. `exact`, the parameter `useExactGivenSpan`, prevents both.
    //
    // The source has the value 2 at 0, 1, 2 and 3 seconds. The copies are multiplied by a factor, which is 1
    // for the first copy and -1 for the last one. The curve has the values 7, 8 and 9 at 0.5, 1.5 and 2.5
    // seconds.
    const struct {
        KTime start, stop;
        bool exact;
        std::vector<float> values;
    } cases[] = {
        {Seconds(0), Seconds(1.25), false, {2, 0, 8, -2, 9}},       // Also copies the key at 2 seconds.
        {Seconds(0) + KTime(1), Seconds(2), false, {2, 0, -2, 9}},  // Also copies the key at 0.
        {Seconds(0), Seconds(0.25), true, {2, 7, 8, 9}},            // Copies only the key at 0.
        // The source has no keys in this time span. Copies nothing, but deletes the key at 0.5 seconds.
        {Seconds(0.25), Seconds(0.75), false, {8, 9}},
    };
    for (const auto& c : cases) {
        int eventTypes = 0;
        KFCurve source, curve;
        Fill(source, {2, 2, 2, 2});
        Fill(curve, {7, 8, 9}, 0.5, 4);
        curve.CallbackRegister(
            [](KFCurve*, KFCurveEvent* event, void* types) { *static_cast<int*>(types) |= event->GetType(); },
            &eventTypes);
        curve.ReplaceForQuaternion(&source, c.start, c.stop, 1, -1, c.exact);
        EXPECT_EQ(GetKeyValues(curve), c.values) << c.stop.GetSecondDouble();
        // After the span, the curve keeps its slopes.
        EXPECT_EQ(curve.KeyGetLeftDerivative(curve.KeyGetCount() - 1), 4);
        // If keys were copied, the event also reports changed values, because the copies are multiplied.
        EXPECT_EQ((eventTypes & KFCURVE_EVENT_VALUE) != 0, c.values.size() > 2);
    }
}
