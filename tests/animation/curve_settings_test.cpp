#include "zemfilesdk/animation/curve_settings.h"

#include <gtest/gtest.h>

#include <cmath>

#include "zemfilesdk/animation/curve.h"

using namespace zemsdk_vq_infra;

TEST(CurveSettings, SettingsHaveDefaultsAndPlotPeriodCanBeNegative)
{
    EXPECT_EQ(KFCURVE_GetPlotPeriod(), KTime(1539538600));  // 1/30 second.
    EXPECT_EQ(KFCURVE_GetRotationFilterToApply(), KFCURVE_ROTATION_FILTER_UNROLL);
    EXPECT_EQ(KFCURVE_GetRotationFilterUnrollQuality(), 0.25);
    EXPECT_TRUE(KFCURVE_GetUseConstantKeyReducer());
    EXPECT_FALSE(KFCURVE_GetTCB4051EvalMode());

    // `KFCURVE_SetPlotPeriod` doesn't check the period, so it stores even a negative one.
    KFCURVE_SetPlotPeriod(KTime(-5));
    EXPECT_EQ(KFCURVE_GetPlotPeriod(), KTime(-5));
    KFCURVE_SetPlotPeriod(KTime(1539538600));
}

TEST(CurveSettings, ComputeBezierFromAutoConvertsAutoValuesToSlopes)
{
    // An auto value describes the slope on one side of a key. It is relative to the straight lines from the
    // key to the previous key, with the slope `toLeft`, and to the next key, with the slope `toRight`. 100
    // means the slope of the line on the same side, -100 that of the other line, and 0 their mean.
    //
    // Below -500 and above 500, the slopes change faster.
    const struct {
        double autoValue, toLeft, toRight, left, right;
    } cases[] = {
        {0, 2, 4, 3, 3},       {100, 2, 4, 2, 4},    {-100, 2, 4, 4, 2},       {600, 2, 4, -43, 49},
        {-600, 2, 4, 49, -43}, {600, 4, 2, 49, -43}, {1000, 3, 3, -997, 1003}, {-1000, 3, 3, 1003, -997},
    };
    for (const auto& c : cases) {
        double left, right;
        KFCURVE_ComputeBezierFromAuto(left, right, c.autoValue, c.autoValue, c.toLeft, c.toRight);
        EXPECT_NEAR(left, c.left, 1e-9) << c.autoValue;
        EXPECT_NEAR(right, c.right, 1e-9) << c.autoValue;
    }
}

TEST(CurveSettings, ComputeAutoFromBezierInvertsComputeBezierFromAuto)
{
    // Converts auto values to slopes and back. `toLeft` and `toRight` are the slopes of the lines to the
    // adjacent keys.
    const double slopes[][2] = {{2, 4}, {4, 2}, {-30, 5}, {0, 0.5}, {700, -700}};
    for (const auto& [toLeft, toRight] : slopes) {
        for (const double autoValue :
             {-900.0, -501.0, -499.0, -100.0, -3.0, 0.0, 42.0, 100.0, 499.0, 520.0, 2000.0}) {
            double left, right, leftAuto, rightAuto;
            KFCURVE_ComputeBezierFromAuto(left, right, autoValue, autoValue, toLeft, toRight);
            KFCURVE_ComputeAutoFromBezier(leftAuto, rightAuto, left, right, toLeft, toRight);
            EXPECT_NEAR(leftAuto, autoValue, 1e-4) << toLeft << ' ' << toRight;
            EXPECT_NEAR(rightAuto, autoValue, 1e-4) << toLeft << ' ' << toRight;
        }
    }
}

TEST(CurveSettings, ComputeTCBFromBezierForKeyFindsParametersForGivenSlopes)
{
    // The function calculates the tension `t`, continuity `c` and bias `b` that give a key the slopes `left`
    // and `right`. `t` is also an input: the function tries to keep this tension. So each call starts with 0.
    const auto seconds = [](int s) { return KTime(s * KTime::kSecondTicks); };
    const float values[][3] = {{0, 10, 30}, {0, 10, 20}, {5, 0, 5}};
    const double derivatives[][2] = {{15, 15}, {3, 40}, {-8, 12}, {10, 10}};
    for (const auto& value : values) {
        KFCurve curve;
        curve.ResizeKeyBuffer(3);
        for (int i = 0; i < 3; ++i) curve.KeySetTCB(i, seconds(i), value[i]);
        // The slopes of the straight lines to the previous and the next key, which are one second away.
        const double in = value[1] - value[0], out = value[2] - value[1];

        for (const auto& [left, right] : derivatives) {
            double t = 0.0, c = 0.0, b = 0.0;
            KFCURVE_ComputeTCBFromBezierForKey(t, c, b, left, right, &curve, 1);
            // With these parameters, the usual formula for TCB tangents must result in the given slopes.
            EXPECT_NEAR((1 - t) / 2 * ((1 - c) * (1 + b) * in + (1 + c) * (1 - b) * out), left, 1e-9);
            EXPECT_NEAR((1 - t) / 2 * ((1 + c) * (1 + b) * in + (1 - c) * (1 - b) * out), right, 1e-9);

            // The first and the last key have a slope on one side only.
            KFCURVE_ComputeTCBFromBezierForKey(t = 0.0, c, b, left, right, &curve, 0);
            EXPECT_NEAR((1 - t) * (1 - c) * (1 - b) * in, right, 1e-9);
            KFCURVE_ComputeTCBFromBezierForKey(t = 0.0, c, b, left, right, &curve, 2);
            EXPECT_NEAR((1 - t) * (1 - c) * (1 + b) * out, left, 1e-9);
        }
    }
}

TEST(CurveSettings, ComputeTCBFromBezierForKeyReturnsZerosForConstantCurve)
{
    // All keys have the value 7, so TCB keys are always flat. No parameters can give them the requested
    // slopes, 1 and -1.
    KFCurve curve;
    curve.ResizeKeyBuffer(3);
    for (int i = 0; i < 3; ++i) curve.KeySetTCB(i, KTime(i * KTime::kSecondTicks), 7.0f);
    for (int i = 0; i < 3; ++i) {
        double t = 0.5, c = 1.0, b = 1.0;
        KFCURVE_ComputeTCBFromBezierForKey(t, c, b, 1.0, -1.0, &curve, i);
        EXPECT_EQ(t, 0.0);
        EXPECT_EQ(c, 0.0);
        EXPECT_EQ(b, 0.0);
    }
}

TEST(CurveSettings, ComputeToLeftAndToRightReturnsSlopesToNeighbors)
{
    KFCurve curve;
    double toLeft = 9.0, toRight = 9.0;
    // A function that uses these slopes returns 0 if there are no keys.
    KFCURVE_ComputeLeftBezierFromAutoForKey(toLeft, 0.0, &curve, 0);
    EXPECT_EQ(toLeft, 0.0);

    curve.ResizeKeyBuffer(3);
    for (int i = 0; i < 3; ++i) {
        curve.KeySet(i, KTime(i * KTime::kSecondTicks), float(i * i), KFCURVE_INTERP_LINEAR, 0);
        // A single key has no neighbors, so both slopes are 0.
        if (i == 0) {
            KFCURVE_ComputeToLeftAndToRight(toLeft, toRight, &curve, 0);
            EXPECT_EQ(toLeft, 0.0);
            EXPECT_EQ(toRight, 0.0);
        }
    }
    // The values are 0, 1 and 4, so the lines between the keys have the slopes 1 and 3. The first and the
    // last key have only one neighbor, so both results are the slope to this neighbor.
    const double expected[3][2] = {{1, 1}, {1, 3}, {3, 3}};
    for (int i = 0; i < 3; ++i) {
        KFCURVE_ComputeToLeftAndToRight(toLeft, toRight, &curve, i);
        EXPECT_EQ(toLeft, expected[i][0]);
        EXPECT_EQ(toRight, expected[i][1]);
    }
}
