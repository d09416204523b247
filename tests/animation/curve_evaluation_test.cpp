#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

#include "tests/animation/curve_helpers.h"
#include "zemfilesdk/animation/curve_p.h"

using namespace zemsdk_vq_infra;

namespace {

/// Adds keys at the given seconds. The value of each key is ten times its time in seconds.
void Fill(KFCurve& curve, std::initializer_list<double> seconds,
          uint32_t interpolation = KFCURVE_INTERP_LINEAR, uint32_t mode = 0)
{
    curve.ResizeKeyBuffer(int(seconds.size()));
    int index = 0;
    for (const double s : seconds)
        curve.KeySet(index++, Seconds(s), float(10 * s), interpolation, mode, 10.0f, 10.0f);
}

/// Finds the position of a time like `KFCurve::KeyFind`, but with a linear search.
double FindKeyLinearly(const KFCurve& curve, KTime time, int& hint)
{
    const int count = curve.KeyGetCount();
    int i = std::min(std::max(hint, 0), count - 1);
    const auto fraction = [&](int k) {
        const KTime from = curve.KeyGetTime(k);
        return (time - from).GetSecondDouble() / (curve.KeyGetTime(k + 1) - from).GetSecondDouble();
    };
    if (time <= curve.KeyGetTime(i)) {
        while (i >= 0 && time < curve.KeyGetTime(i)) --i;
        hint = std::max(i, 0);
        return i < 0 ? -0.5 : time == curve.KeyGetTime(i) ? i : i + fraction(i);
    }
    while (i + 1 < count && curve.KeyGetTime(i + 1) < time) ++i;
    hint = i + 1;
    return i + 1 == count ? count - 0.5 : i + fraction(i);
}

}  // namespace

TEST(CurveEvaluation, KeyFindReturnsSamePositionAsLinearSearchForAnyHint)
{
    // `KeyFind` returns the position of a time among the keys. For example, 1.25 is a quarter of the way from
    // key 1 to key 2. The hint is the index where the search starts. Afterwards, it contains an index next to
    // the position.
    CurveMaker maker(1);
    for (const int count : {1, 2, 3, 26, 700}) {
        KFCurve curve;
        for (int i = 0; i < count; ++i) maker.AddKey(curve, KFCURVE_INTERP_LINEAR, 0);
        const double end = curve.KeyGetTime(count - 1).GetSecondDouble();
        for (int i = 0; i < 2000; ++i) {
            const KTime time = i % 3 == 0 ? curve.KeyGetTime(int(maker.Get(0, count)))
                                          : Seconds(maker.Get(-0.1 * end - 1, 1.1 * end + 1));
            const int start = int(maker.Get(-2, count + 2));
            int hint = start, expectedHint = start;
            EXPECT_NEAR(curve.KeyFind(time, &hint), FindKeyLinearly(curve, time, expectedHint), 1e-9);
            EXPECT_EQ(hint, expectedHint) << count << ' ' << start << ' ' << time.Get();
        }
    }
    EXPECT_EQ(KFCurve().KeyFind(Seconds(1)), -1.0);  // A curve without keys.
}

TEST(CurveEvaluation, KeyFindPlaceKeyAddAndKeyInsertDistinguishTimesOneTickApart)
{
    // Add keys at each tick from 0 to 4999, and another key much later.
    KFCurve curve;
    constexpr int count = 5000;
    for (int i = 0; i < count; ++i) curve.KeyAppendFast(KTime(i), 0.0f);
    curve.KeyAppendFast(Seconds(100000), 0.0f);

    const KTime time(count);
    // This time is one tick after key 4999. The next key is so far away that `KeyFind` rounds the position to
    // that of key 4999. `KeyFindPlace` is more precise.
    EXPECT_EQ(curve.KeyFind(time), count - 1);
    const KFCurvePlace place = curve.KeyFindPlace(time);
    EXPECT_FALSE(place.IsOnKey());
    EXPECT_EQ(place.GetFirstKeyFrom(), count);
    EXPECT_EQ(place.GetLastKeyBefore(), count - 1);
    // Both functions add a key instead of changing an existing one.
    EXPECT_EQ(curve.KeyAdd(time), count);
    EXPECT_EQ(curve.KeyInsert(time + KTime(1)), count + 1);
    EXPECT_EQ(curve.KeyGetCount(), count + 3);
}

TEST(CurveEvaluation, ReturnsValuesAndSlopesOfLinearAndConstantSegments)
{
    KFCurve curve;
    // Without keys, the curve has the value from `SetValue`, by default 0.
    EXPECT_EQ(curve.Evaluate(Seconds(3)), 0.0f);
    curve.SetValue(4.0f);
    EXPECT_EQ(curve.Evaluate(Seconds(3)), 4.0f);

    Fill(curve, {0, 1, 3});  // Linear keys at 0, 1 and 3 s, with the values 0, 10 and 30.
    EXPECT_EQ(curve.Evaluate(Seconds(0.5)), 5.0f);
    EXPECT_EQ(curve.EvaluateLeftDerivative(Seconds(0.5)), 10.0f);
    // A constant segment has the value of its first key, or that of the next key with `KFCURVE_CONST_NEXT`.
    curve.KeySetInterpolation(0, KFCURVE_INTERP_CONSTANT);
    EXPECT_EQ(curve.Evaluate(Seconds(0.5)), 0.0f);
    EXPECT_EQ(curve.EvaluateRightDerivative(Seconds(0.5)), 0.0f);
    curve.KeySetConstantMode(0, KFCURVE_CONST_NEXT);
    EXPECT_EQ(curve.Evaluate(Seconds(0.5)), 10.0f);

    // The left and the right derivative are the slopes just before and just after a time. The segment before
    // 1 s is constant, and so is the curve before the first key and after the last one.
    EXPECT_EQ(curve.EvaluateLeftDerivative(Seconds(1)), 0.0f);
    EXPECT_EQ(curve.EvaluateRightDerivative(Seconds(1)), 10.0f);
    EXPECT_EQ(curve.EvaluateRightDerivative(Seconds(-1)), 0.0f);
    EXPECT_EQ(curve.EvaluateLeftDerivative(Seconds(4)), 0.0f);
}

TEST(CurveEvaluation, EvaluateIndexInterpolatesBetweenKeys)
{
    // The index 1.25 is a quarter of the way from key 1 to key 2. Indexes outside the keys have the value of
    // the first or last key.
    KFCurve curve;
    Fill(curve, {1, 2, 3});  // Keys with the values 10, 20 and 30.
    const struct {
        double index;
        float value;
    } cases[] = {{-0.5, 10}, {1.25, 22.5}, {2, 30},
                 {2.5, 30},  {1e300, 30},  {std::numeric_limits<double>::quiet_NaN(), 10}};
    for (const auto& c : cases) EXPECT_EQ(curve.EvaluateIndex(c.index), c.value) << c.index;
}

TEST(CurveEvaluation, CubicSegmentsMatchHermiteFormula)
{
    CurveMaker maker(2);
    KFCurve curve;
    for (int i = 0; i < 200; ++i) maker.AddKey(curve, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK);
    for (int i = 0; i < 199; ++i) {
        // The values of two adjacent keys, the time between them, and their slopes multiplied by this time.
        const double v0 = curve.KeyGetValue(i), v1 = curve.KeyGetValue(i + 1);
        const double dt = (curve.KeyGetTime(i + 1) - curve.KeyGetTime(i)).GetSecondDouble();
        const double m0 = curve.KeyGetDataFloat(i, eRightDerivative) * dt;
        const double m1 = curve.KeyGetDataFloat(i, eNextLeftDerivative) * dt;
        // `t` is the position between the two keys, from 0 to 1.
        for (double t = 0.05; t < 1.0; t += 0.1) {
            const KTime time = curve.KeyGetTime(i) + Seconds(t * dt);
            const double value = (2 * t * t * t - 3 * t * t + 1) * v0 + (t * t * t - 2 * t * t + t) * m0 +
                                 (3 * t * t - 2 * t * t * t) * v1 + (t * t * t - t * t) * m1;
            const double slope =
                ((6 * t * t - 6 * t) * (v0 - v1) + (3 * t * t - 4 * t + 1) * m0 + (3 * t * t - 2 * t) * m1) /
                dt;
            EXPECT_NEAR(curve.Evaluate(time), value, 1e-5);
            EXPECT_NEAR(curve.EvaluateLeftDerivative(time), slope, 1e-4);
            EXPECT_NEAR(curve.EvaluateRightDerivative(time), slope, 1e-4);
        }
    }
}

TEST(CurveEvaluation, WeightedSegmentsMatchBezierCurvesOfTimeAndValue)
{
    // If tangents have weights, not only the value but also the time is a cubic Bezier curve. Both have the
    // same parameter.
    CurveMaker maker(3);
    const auto bezier = [](double a, double b, double c, double d, double u) {
        const double w = 1 - u;
        return w * w * w * a + 3 * w * w * u * b + 3 * w * u * u * c + u * u * u * d;
    };
    for (int i = 0; i < 3000; ++i) {
        KFCurve curve;
        maker.AddKey(curve, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK, true);
        maker.AddKey(curve, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK);
        curve.KeySetDataDouble(0, eRightWeight, maker.Get(0, 0.99));
        curve.KeySetDataDouble(0, eNextLeftWeight, maker.Get(0, 0.99));
        const double right = curve.KeyGetRightTangeantWeight(0), left = curve.KeyGetLeftTangeantWeight(1);
        const double dt = curve.KeyGetTime(1).GetSecondDouble();
        const double v0 = curve.KeyGetValue(0), v1 = curve.KeyGetValue(1);
        // The inner control points of the value.
        const double p1 = v0 + curve.KeyGetRightDerivative(0) * dt * right;
        const double p2 = v1 - curve.KeyGetLeftDerivative(1) * dt * left;

        const double t = maker.Get(0.001, 0.999);
        // Finds the Bezier parameter of a time by bisection, and returns the value at this parameter.
        const auto solve = [&](double fraction) {
            double low = 0, high = 1;
            for (int n = 0; n < 60; ++n) {
                const double middle = (low + high) / 2;
                (bezier(0, right, 1 - left, 1, middle) < fraction ? low : high) = middle;
            }
            return bezier(v0, p1, p2, v1, low);
        };
        // Where the curve is steep, a rounding error of the time changes the value.
        const double tolerance = 2e-5 + std::abs(solve(t + 3e-7) - solve(t - 3e-7));
        EXPECT_NEAR(curve.Evaluate(Seconds(t * dt)), solve(t), tolerance) << right << ' ' << left << ' ' << t;

        // Calculate the expected slope from two nearby values. This is less precise where the slope changes
        // quickly, so allow a larger difference there.
        const double h = 1e-4;
        const double slope = (solve(t + h) - solve(t - h)) / (2 * h * dt);
        const double change = std::abs((solve(t + 2 * h) - 2 * solve(t) + solve(t - 2 * h)) / (h * dt));
        EXPECT_NEAR(curve.EvaluateLeftDerivative(Seconds(t * dt)), slope,
                    0.01 + 0.01 * std::abs(slope) + change)
            << right << ' ' << left << ' ' << t;
    }
}

TEST(CurveEvaluation, FindParameterReturnsPreciseBezierParameterForExtremeWeights)
{
    // `fraction` is a time between two keys, from 0 to 1. If tangents have weights, the time is a Bezier
    // curve.
    for (const float weight : {0.0001f, 0.5f, 0.9f, 0.99f}) {
        for (const float fraction : {1e-6f, 0.2f, 0.49999f, 0.5f, 0.50001f, 0.999999f}) {
            // At the returned parameter, this Bezier curve must have the value `fraction`.
            const double u = KFCurveFindParameter(fraction, weight, weight), w = 1 - u;
            EXPECT_NEAR(3 * w * w * u * weight + 3 * w * u * u * (1 - weight) + u * u * u, fraction, 2e-6)
                << weight;
        }
    }
}

TEST(CurveEvaluation, ExtrapolationRepeatsOrMirrorsKeysBeforeFirstAndAfterLastKey)
{
    // `count` is the number of repetitions. The keys span 10 s, so 5 repetitions end at 60 s and at -50 s. At
    // later and earlier times, the curve has the value of its last or first key. `KFCURVE_EXTRAP_CONSTANT`
    // and unknown modes don't repeat the keys, so the curve has this value everywhere outside the keys.
    const uint32_t repetition = KFCURVE_EXTRAP_REPETITION, mirror = KFCURVE_EXTRAP_MIRROR;
    const struct {
        uint32_t mode, count;
        double time, sameAs;  // The curve has the same value at both times.
    } cases[] = {
        {repetition, 5, 13, 3},
        {repetition, 5, 20, 0},
        {repetition, 5, 59, 9},
        {repetition, 5, 60, 10},
        {repetition, 5, 900, 10},
        {repetition, 5, -3, 7},
        {repetition, 5, -10, 10},
        {repetition, 5, -50, 0},
        {repetition, 0, 13, 10},
        {repetition, 0, -3, 0},
        {mirror, 5, 13, 7},
        {mirror, 5, 23, 3},
        {mirror, 5, -3, 3},
        {mirror, 5, -13, 7},
        {mirror, 5, 70, 10},
        {mirror, 5, -70, 0},
        {KFCURVE_EXTRAP_CONSTANT, 5, 13, 10},
        {KFCURVE_EXTRAP_CONSTANT, 5, -3, 0},
        {0, 5, 13, 10},
        {0, 5, -3, 0},
        {77, 5, 13, 10},  // An unknown mode.
    };
    KFCurve curve;
    Fill(curve, {0, 4, 10});  // The value of each key is ten times its time in seconds.
    for (const auto& c : cases) {
        curve.SetPreExtrapolation(c.mode);
        curve.SetPostExtrapolation(c.mode);
        curve.SetPreExtrapolationCount(c.count);
        curve.SetPostExtrapolationCount(c.count);
        EXPECT_NEAR(curve.Evaluate(Seconds(c.time)), 10 * c.sameAs, 1e-4) << c.mode << ' ' << c.time;
    }

    // The unknown mode extends the curve with a constant, so KeyFindAll finds the last or the first key.
    int hint = 7;
    EXPECT_EQ(curve.KeyFindAll(Seconds(13), &hint), 2.0);
    EXPECT_EQ(hint, 2);
    EXPECT_EQ(curve.KeyFindAll(Seconds(-13), &hint), 0.0);
    EXPECT_EQ(hint, 0);
}

TEST(CurveEvaluation, KeepSlopeExtrapolationBecomesConstantAfterRepetitionCount)
{
    // The slope is 10. It continues for `count` times the 2 seconds from the first to the last key. After
    // that, the curve is constant.
    const struct {
        uint32_t count;
        double time, value;
    } cases[] = {
        {KFCURVE_EXTRAP_ENDLESS, -1, -10},
        {KFCURVE_EXTRAP_ENDLESS, 1000, 10000},
        {0, -1, 0},
        {0, 3, 20},
        {2, -3, -30},
        {2, -9, -40},
        {2, 5, 50},
        {2, 9, 60},
    };
    KFCurve curve;
    Fill(curve, {0, 2}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    curve.SetPreExtrapolation(KFCURVE_EXTRAP_KEEP_SLOPE);
    curve.SetPostExtrapolation(KFCURVE_EXTRAP_KEEP_SLOPE);
    for (const auto& c : cases) {
        curve.SetPreExtrapolationCount(c.count);
        curve.SetPostExtrapolationCount(c.count);
        EXPECT_NEAR(curve.Evaluate(Seconds(c.time)), c.value, 1e-3) << c.count << ' ' << c.time;
    }
}

TEST(CurveEvaluation, EvaluateReturnsFiniteValuesForKeysAtInfiniteTimes)
{
    KFCurve curve;
    const KTime times[] = {KFCURVE_MINUS_INFINITE_TIME, KTime(0), KFCURVE_INFINITE_TIME};
    // The first two keys have the value 0, and the last one has the value 8.
    for (const KTime time : times) curve.KeyAppendFast(time, time > KTime(0) ? 8.0f : 0.0f);
    for (const uint32_t interpolation : {KFCURVE_INTERP_LINEAR, KFCURVE_INTERP_CUBIC}) {
        curve.KeySetInterpolation(1, interpolation);
        // At half the time between the two keys, the line has the value 4, and the cubic curve 3.5. The
        // constant `KFCURVE_INTERP_LINEAR` is 4 too.
        EXPECT_NEAR(curve.Evaluate(KTime(KTime::kInfiniteTicks / 2)), interpolation == 4 ? 4.0 : 3.5, 1e-5);
        EXPECT_EQ(curve.Evaluate(KTime(-1)), 0.0f);
        EXPECT_EQ(curve.Evaluate(KFCURVE_INFINITE_TIME), 8.0f);
    }

    // Extrapolate from the key at 0 s to earlier times.
    curve.KeyRemove(0);
    for (const uint32_t mode :
         {KFCURVE_EXTRAP_REPETITION, KFCURVE_EXTRAP_MIRROR, KFCURVE_EXTRAP_KEEP_SLOPE}) {
        curve.SetPreExtrapolation(mode);
        curve.SetPreExtrapolationCount(KFCURVE_EXTRAP_ENDLESS);
        EXPECT_TRUE(std::isfinite(curve.Evaluate(KFCURVE_MINUS_INFINITE_TIME))) << mode;
        EXPECT_TRUE(std::isfinite(curve.Evaluate(KTime(-5)))) << mode;
    }
}
