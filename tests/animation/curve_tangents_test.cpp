#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <utility>

#include "tests/animation/filter_helpers.h"
#include "zemfilesdk/animation/curve_settings.h"
#include "zemfilesdk/animation/curve_utilities.h"
#include "zemfilesdk/animation/scale.h"
#include "zemfilesdk/animation/time_shift_and_scale.h"

using namespace zemsdk_vq_infra;

namespace {

/// Sets keys of the same kind at 1 second, 2 seconds and so on.
void Fill(KFCurve& curve, std::initializer_list<float> values, uint32_t interpolation, uint32_t mode = 0,
          float data0 = 0.0f, float data1 = 0.0f)
{
    curve.ResizeKeyBuffer(int(values.size()));
    int index = 0;
    for (const float value : values) {
        curve.KeySet(index, Seconds(index + 1), value, interpolation, mode, data0, data1);
        ++index;
    }
}

}  // namespace

TEST(CurveTangents, SlopesDependOnInterpolationAndTangentMode)
{
    const uint32_t constant = KFCURVE_INTERP_CONSTANT, linear = KFCURVE_INTERP_LINEAR;
    const uint32_t cubic = KFCURVE_INTERP_CUBIC;
    // `before` and `beforeMode` are the interpolation and the tangent mode of the first key, `key` and
    // `keyMode` those of the middle key. `left` and `right` are the resulting slopes of the middle key.
    //
    // The straight lines to the adjacent keys have the slopes 10 and 30. The first two keys also store 100
    // for their right tangent, and 50 for the left tangent of the next key. User tangents have these numbers
    // as slopes. For automatic tangents, 100 means the slope of the line on the same side, and 50 means
    // halfway between this slope and the mean slope, 20.
    const struct {
        uint32_t before, beforeMode, key, keyMode;
        float left, right;
    } cases[] = {
        {constant, 0, cubic, KFCURVE_TAN_AUTO, 0, 30},
        {linear, 0, linear, 0, 10, 30},
        {cubic, KFCURVE_TAN_AUTO, cubic, KFCURVE_TAN_AUTO, 15, 30},
        {cubic, KFCURVE_TAN_USER, cubic, KFCURVE_TAN_AUTO_BREAK, 15, 30},
        {cubic, KFCURVE_TAN_AUTO, cubic, KFCURVE_TAN_USER, 50, 100},
        {cubic, KFCURVE_TAN_AUTO, cubic, KFCURVE_TAN_USER_BREAK, 50, 100},
        {cubic, KFCURVE_TAN_AUTO_BREAK, linear, 0, 15, 30},
        {cubic, KFCURVE_TAN_USER, linear, 0, 50, 30},
        {cubic, KFCURVE_TAN_AUTO, constant, 0, 15, 0},
        {cubic, KFCURVE_TAN_USER, constant, 0, 50, 0},
        // A TCB key doesn't store the left tangent of the next key. So the middle key uses its right slope
        // for both sides. With `KFCURVE_TAN_AUTO_BREAK`, its left slope is that of the line before it, 10.
        {cubic, KFCURVE_TAN_TCB, cubic, KFCURVE_TAN_AUTO, 30, 30},
        {cubic, KFCURVE_TAN_TCB, cubic, KFCURVE_TAN_AUTO_BREAK, 10, 30},
        {cubic, KFCURVE_TAN_TCB, cubic, KFCURVE_TAN_USER, 100, 100},
        {cubic, KFCURVE_TAN_TCB, linear, 0, 30, 30},
        {cubic, KFCURVE_TAN_TCB, constant, 0, 0, 0},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        Fill(curve, {0, 10, 40}, KFCURVE_INTERP_LINEAR);
        curve.KeySet(0, Seconds(1), 0, c.before, c.beforeMode, 100, 50);
        curve.KeySet(1, Seconds(2), 10, c.key, c.keyMode, 100, 50);
        EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), c.left)
            << c.before << ' ' << c.beforeMode << ' ' << c.key << ' ' << c.keyMode;
        EXPECT_FLOAT_EQ(curve.KeyGetRightDerivative(1), c.right)
            << c.before << ' ' << c.beforeMode << ' ' << c.key << ' ' << c.keyMode;
        // The first and the last key have the same slope on both sides.
        EXPECT_EQ(curve.KeyGetLeftDerivative(0), curve.KeyGetRightDerivative(0));
        EXPECT_EQ(curve.KeyGetRightDerivative(2), curve.KeyGetLeftDerivative(2));
    }
}

TEST(CurveTangents, SlopesOfTCBKeysFollowKochanekBartelsFormula)
{
    CurveMaker maker(1);
    for (int i = 0; i < 200; ++i) {
        KFCurve curve;
        const double before = maker.Get(-9, 9), value = maker.Get(-9, 9), after = maker.Get(-9, 9);
        const double t = maker.Get(-1, 1), c = maker.Get(-1, 1), b = maker.Get(-1, 1);
        Fill(curve, {float(before), float(value), float(after)}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_TCB);
        curve.KeySetTCB(1, Seconds(2), float(value), float(t), float(c), float(b));
        // The keys are one second apart, so the tangents of the formula are also the slopes.
        const double incoming = (1 - t) * (1 - c) * (1 + b) / 2 * (value - before) +
                                (1 - t) * (1 + c) * (1 - b) / 2 * (after - value);
        const double outgoing = (1 - t) * (1 + c) * (1 + b) / 2 * (value - before) +
                                (1 - t) * (1 - c) * (1 - b) / 2 * (after - value);
        EXPECT_NEAR(curve.KeyGetLeftDerivative(1), incoming, 2e-5);
        EXPECT_NEAR(curve.KeyGetRightDerivative(1), outgoing, 2e-5);
    }
}

TEST(CurveTangents, TCB4051EvalModeUsesRightSlopeOfTCBKeyForBothSides)
{
    KFCurve curve;
    Fill(curve, {0, 10, 40}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_TCB);
    curve.KeySetTCB(1, Seconds(2), 10, 0, 0.5f, 0);
    curve.KeySetTCB(2, Seconds(3), 40, 0, 0.5f, 0);
    // The lines to the adjacent keys have the slopes 10 and 30. By default, the continuity of 0.5 gives the
    // middle key the left slope 0.25 * 10 + 0.75 * 30 = 25 and the right slope 0.75 * 10 + 0.25 * 30 = 15.
    EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), 25);
    KFCURVE_SetTCB4051EvalMode(true);
    EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), 15);
    // The last key has no right slope, so both functions return its left slope as usual.
    EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(2), 15);
    EXPECT_FLOAT_EQ(curve.KeyGetRightDerivative(2), 15);
    KFCURVE_SetTCB4051EvalMode(false);
}

TEST(CurveTangents, ClampedKeysAreFlatIfAdjacentKeyHasSameValue)
{
    const uint32_t clamped = KFCURVE_TAN_AUTO | KFCURVE_TAN_CLAMP;
    // A key with `KFCURVE_TAN_CLAMP` is flat if an adjacent key has the same value, or a value that differs
    // by up to 0.0001. With `KFCURVE_TAN_BREAK`, only the side towards this adjacent key is flat.
    //
    // The key has the value 5. `before` and `after` are the values of the adjacent keys.
    const struct {
        float before, after;
        uint32_t mode;
        bool isLeftFlat, isRightFlat;
    } cases[] = {
        {5.00005f, 9, clamped, true, true},
        {5, 9, clamped | KFCURVE_TAN_BREAK, true, false},
        {5.001f, 9, clamped, false, false},
        {0, 5, clamped, true, true},
        {0, 5, clamped | KFCURVE_TAN_BREAK, false, true},
        {5, 9, KFCURVE_TAN_AUTO, false, false},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        Fill(curve, {c.before, 5, c.after}, KFCURVE_INTERP_CUBIC, c.mode);
        EXPECT_EQ(curve.KeyGetLeftDerivative(1) == 0.0f, c.isLeftFlat) << c.before << ' ' << c.mode;
        EXPECT_EQ(curve.KeyGetRightDerivative(1) == 0.0f, c.isRightFlat) << c.before << ' ' << c.mode;
        // An auto value describes a slope relative to the adjacent keys. All stored auto values are 0. If
        // `applyClamp`, the second argument, is true, the functions return another auto value for a flat
        // side: the one that describes a slope of 0.
        EXPECT_EQ(curve.KeyGetRightAuto(1), 0.0f);
        EXPECT_EQ(curve.KeyGetRightAuto(1, true) != 0.0f, c.isRightFlat);
        EXPECT_EQ(curve.KeyGetLeftAuto(1, true) != 0.0f, c.isLeftFlat);
    }
}

TEST(CurveTangents, SlopesCanBeSetAsDerivativesBezierValuesOrAutoValues)
{
    for (const uint32_t mode :
         {KFCURVE_TAN_AUTO, KFCURVE_TAN_AUTO_BREAK, KFCURVE_TAN_USER, KFCURVE_TAN_USER_BREAK}) {
        KFCurve curve;
        Fill(curve, {0, 10, 40}, KFCURVE_INTERP_CUBIC, mode);
        // Derivatives are slopes in value per second.
        curve.KeySetRightDerivative(1, -7);
        curve.KeySetLeftDerivative(1, 3);
        EXPECT_NEAR(curve.KeyGetLeftDerivative(1), 3, 1e-4) << mode;
        // With `KFCURVE_TAN_USER`, the left slope also becomes the right one.
        EXPECT_NEAR(curve.KeyGetRightDerivative(1), mode == KFCURVE_TAN_USER ? 3 : -7, 1e-4) << mode;
        // Setting the right slope doesn't change the left one.
        curve.KeySetRightDerivative(1, 8);
        EXPECT_NEAR(curve.KeyGetLeftDerivative(1), 3, 1e-4) << mode;

        // Bezier values are the values of the control points 1/3 second before and after the key.
        curve.KeySetLeftBezierTangeant(1, 4);
        curve.KeySetRightBezierTangeant(1, 12);
        // The value rises from 4 to 10 within 1/3 second.
        EXPECT_NEAR(curve.KeyGetLeftDerivative(1), 18, 1e-4) << mode;
        EXPECT_NEAR(curve.KeyGetLeftBezierTangeant(1), 4, 1e-4) << mode;
        EXPECT_NEAR(curve.KeyGetRightBezierTangeant(1), 12, 1e-4) << mode;

        // Auto values are relative to the slopes to the adjacent keys, 10 and 30.
        curve.KeySetLeftAuto(1, 50);
        curve.KeySetRightAuto(1, -50);
        // -50 is halfway from the mean slope of 20 to the slope of the opposite side, 10.
        EXPECT_NEAR(curve.KeyGetRightDerivative(1), 15, 1e-4) << mode;
        EXPECT_NEAR(curve.KeyGetRightAuto(1), -50, 1e-3) << mode;
        EXPECT_NEAR(curve.KeyGetLeftAuto(1), 50, 1e-3) << mode;
    }
}

TEST(CurveTangents, KeyMultDerivativeAndKeyScaleTangeantScaleSlopes)
{
    KFCurve curve;
    Fill(curve, {0, 10, 40}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 4, 4);
    curve.KeyMultDerivative(1, 3);
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 12);
    EXPECT_EQ(curve.KeyGetRightDerivative(1), 12);
    // A TCB key doesn't store the left slope of the next key. So the next key uses its right slope for both
    // sides, and this slope must be multiplied only once.
    curve.KeySetTCB(0, Seconds(1), 0);
    curve.KeyMultDerivative(1, 3);
    EXPECT_EQ(curve.KeyGetRightDerivative(1), 36);

    // `KeyScaleTangeant` also scales the value that `GetValue` returns.
    curve.SetValue(5);
    curve.KeyScaleTangeant(false, 0.5f);
    EXPECT_EQ(curve.KeyGetRightDerivative(1), 18);
    EXPECT_EQ(curve.GetValue(), 2.5f);
}

TEST(CurveTangents, OnlySlopesOfUserTangentsCanBeIncreased)
{
    KFCurve curve;
    Fill(curve, {0, 10, 40}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 4, 4);
    for (const int index : {0, 1, 2}) {
        curve.KeyIncLeftDerivative(index, 2);
        curve.KeyIncRightDerivative(index, 3);
    }
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 6);
    EXPECT_EQ(curve.KeyGetRightDerivative(1), 7);
    EXPECT_EQ(curve.KeyGetLeftDerivative(2), 6);

    Fill(curve, {0, 10, 40}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO);
    curve.KeyIncRightDerivative(1, 3);
    // The automatic slope is still the mean of 10 and 30.
    EXPECT_EQ(curve.KeyGetRightDerivative(1), 20);
}

TEST(CurveTangents, TangentsSetBeforeAddingNextKeyAreKept)
{
    const std::function<void(KFCurve&, int)> setters[] = {
        [](KFCurve& curve, int key) { curve.KeySetRightDerivative(key, 7); },
        [](KFCurve& curve, int key) { curve.KeySetLeftDerivative(key, 7); },
        [](KFCurve& curve, int key) { curve.KeyIncRightDerivative(key, 7); },
        [](KFCurve& curve, int key) { curve.KeySetRightTangeantWeight(key, 0.75f); },
        [](KFCurve& curve, int key) { curve.KeySetRightTangeantVelocity(key, 0.5f); },
        [](KFCurve& curve, int key) {
            curve.KeySetRightDerivativeInfo(key, {7, 0.75f, true, 0.5f, true, 0});
        },
    };
    for (const auto& set : setters) {
        // In `atOnce`, each tangent is set before the next key is added. In `atTheEnd`, the tangents are set
        // after all keys have been added. Both curves must have the same shape.
        KFCurve atOnce, atTheEnd;
        for (KFCurve* curve : {&atOnce, &atTheEnd}) {
            for (int i = 0; i < 4; ++i) {
                KFCurveKey key;
                key.Set(Seconds(i), float(i * i), KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
                curve->KeyAdd(Seconds(i), key);
                if (curve == &atOnce) set(*curve, i);
            }
        }
        for (int i = 0; i < 4; ++i) set(atTheEnd, i);
        for (double t = 0; t < 3; t += 0.125) {
            EXPECT_EQ(atOnce.Evaluate(Seconds(t)), atTheEnd.Evaluate(Seconds(t)))
                << &set - setters << " at " << t;
        }
    }
}

TEST(CurveTangents, LeftAndRightTangentsHaveSeparateWeights)
{
    // The weight of a tangent is its length, as a fraction of the time to the adjacent key.
    KFCurve curve;
    Fill(curve, {0, 10, 40}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    EXPECT_EQ(curve.KeyGetLeftTangeantWeight(0), KFCURVE_DEFAULT_WEIGHT);
    curve.KeySetLeftTangeantWeight(1, 0.5f);
    // The previous key stores the left weight, in steps of 1/9999.
    EXPECT_EQ(curve.KeyGetTangeantWeightMode(0), KFCURVE_WEIGHT_NEXT_LEFT);
    EXPECT_FLOAT_EQ(curve.KeyGetLeftTangeantWeight(1), 4999 / 9999.0f);
    EXPECT_FALSE(curve.KeyIsRightTangeantWeighted(0));
    curve.KeySetRightTangeantWeight(1, 0.25f);
    // A tangent can also have a velocity. It doesn't affect the shape of the curve.
    curve.KeySetRightTangeantVelocity(1, -2);
    const KFCurveTangeantInfo info = curve.KeyGetRightDerivativeInfo(1);
    EXPECT_TRUE(info.mWeighted);
    EXPECT_NEAR(info.mWeight, 0.25, 1e-4);
    EXPECT_TRUE(info.mHasVelocity);
    EXPECT_NEAR(info.mVelocity, -2, 1e-4);
    curve.KeySetRightTangeantWeightedMode(1, false);
    EXPECT_EQ(curve.KeyGetRightTangeantWeight(1), KFCURVE_DEFAULT_WEIGHT);

    // The last key has no right tangent, so it isn't weighted until another key follows.
    curve.KeySetRightTangeantWeight(2, 0.5f);
    EXPECT_FALSE(curve.KeyIsRightTangeantWeighted(2));
    // A TCB key has a bias instead of weights. Setting a weight must not change the bias.
    curve.KeySetTCB(0, Seconds(1), 0, 0, 0, 0.75f);
    curve.KeySetLeftTangeantWeight(1, 0.5f);
    curve.KeySetRightTangeantWeight(0, 0.5f, true);
    curve.KeySetLeftTangeantWeightedMode(1, true);
    EXPECT_EQ(curve.KeyGetDataFloat(0, eTcbBias), 0.75f);
    EXPECT_EQ(curve.KeyGetTangeantWeightMode(0), 0u);
}

TEST(CurveTangents, ChangingTangentModeOrInterpolationKeepsSlopes)
{
    CurveMaker maker(2);
    const uint32_t modes[] = {KFCURVE_TAN_AUTO, KFCURVE_TAN_AUTO_BREAK, KFCURVE_TAN_USER,
                              KFCURVE_TAN_USER_BREAK};
    for (const bool selectedOnly : {false, true}) {
        for (const uint32_t from : modes) {
            for (const uint32_t to : modes) {
                KFCurve curve, old;
                for (int i = 0; i < 6; ++i) maker.AddKey(curve, KFCURVE_INTERP_CUBIC, from);
                // If `selectedOnly` is true, only the keys 1 and 4 get the new mode.
                curve.KeySetSelected(1, true);
                curve.KeySetSelected(4, true);
                old.CopyFrom(curve);
                curve.KeyTangeantSetMode(selectedOnly, to);
                for (int i = 0; i < 6; ++i) {
                    EXPECT_EQ(curve.KeyGetTangeantMode(i), !selectedOnly || i == 1 || i == 4 ? to : from);
                    EXPECT_NEAR(curve.KeyGetLeftDerivative(i), old.KeyGetLeftDerivative(i), 1e-3)
                        << from << ' ' << to << ' ' << i;
                    EXPECT_NEAR(curve.KeyGetRightDerivative(i), old.KeyGetRightDerivative(i), 1e-3)
                        << from << ' ' << to << ' ' << i;
                }
            }
        }
    }

    KFCurve curve;
    Fill(curve, {0, 10, 40}, KFCURVE_INTERP_LINEAR, KFCURVE_TAN_USER);
    curve.KeyTangeantSetInterpolation(false, KFCURVE_INTERP_CUBIC);
    EXPECT_EQ(curve.KeyGetInterpolation(2), KFCURVE_INTERP_CUBIC);
    // The curve still consists of straight lines.
    EXPECT_NEAR(curve.Evaluate(Seconds(1.25)), 2.5, 1e-5);
    EXPECT_NEAR(curve.Evaluate(Seconds(2.75)), 32.5, 1e-5);
}

TEST(CurveTangents, ScalingValuesOrTimesKeepsShapeOfSteepAutomaticCurves)
{
    const auto scaleTimes = [](KFCurve& curve) {
        KFCurveFilterTimeShiftAndScale filter;
        filter.SetScale(4);
        filter.Apply(curve);
    };
    const auto scaleValues = [](KFCurve& curve) {
        KFCurveFilterScale filter;
        filter.SetScale(-3);
        filter.Apply(curve);
    };
    // Different ways to scale a curve, with the factors for its values and its times.
    const struct {
        std::function<void(KFCurve&)> change;
        double values;
        double times;
    } cases[] = {
        {[](KFCurve& curve) { KFCurveScaleValues(curve, 100); }, 100, 1},
        {[](KFCurve& curve) { KFCurveScaleValues(curve, -1); }, -1, 1},
        // Centimeters to miles.
        {[](KFCurve& curve) { KFCurveScaleValues(curve, 6.2e-6); }, 6.2e-6, 1},
        {scaleValues, -3, 1},
        {scaleTimes, 1, 4},
    };
    for (const float middle : {10.0f, 1.5f}) {
        for (const auto& [change, values, times] : cases) {
            KFCurve curve;
            AddKeys(curve, {{0, 0}, {1, middle}, {2, 3}});
            // Automatic keys store their slopes as auto values, which are relative to the adjacent keys.
            // After scaling, steep slopes can need other auto values.
            curve.KeySetRightDerivative(0, -9);
            curve.KeySetLeftDerivative(1, 30);
            curve.KeySetRightDerivative(1, 80);
            curve.KeySetLeftDerivative(2, -9);
            const KFCurve old(curve);
            change(curve);
            for (double t = 0; t < 2; t += 0.1) {
                ASSERT_NEAR(curve.Evaluate(Seconds(t * times)) / values, old.Evaluate(Seconds(t)), 1e-2)
                    << middle << " by " << values;
            }
        }
    }
}

TEST(CurveTangents, ScalingValuesKeepsShapeOfClampedCurves)
{
    // With `KFCURVE_TAN_CLAMP`, a key is flat if its value differs from that of an adjacent key by up to
    // 0.0001. Scaling changes such differences, but must not change which keys are flat.
    for (const uint32_t mode : {KFCURVE_TAN_AUTO, KFCURVE_TAN_AUTO_BREAK}) {
        // Makes large values tiny, and tiny values large.
        for (const auto& [unit, factor] : {std::pair(1.0f, 1e-5), std::pair(1e-5f, 1e5)}) {
            KFCurve curve;
            Fill(curve, {0, 3 * unit, 9 * unit, 9 * unit, 20 * unit}, KFCURVE_INTERP_CUBIC,
                 mode | KFCURVE_TAN_CLAMP);
            const KFCurve old(curve);
            KFCurveScaleValues(curve, factor);
            for (double t = 1; t < 5; t += 0.1) {
                ASSERT_NEAR(curve.Evaluate(Seconds(t)) / factor / unit, old.Evaluate(Seconds(t)) / unit, 1e-4)
                    << mode << " by " << factor << " at " << t;
            }
        }
    }
}
