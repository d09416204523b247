/*
 * Holds the process-wide curve settings, and converts the slope on a side of a key between a
 * derivative, an auto value and the tension, continuity and bias of a TCB key. Auto values are
 * relative to the slopes of the lines to the neighboring keys, which
 * `KFCURVE_ComputeToLeftAndToRight` finds. `FromLeft` and `FromRight` arrange these two slopes as
 * seen from one side, so that both sides share `BezierFromAuto` and its inverse, `AutoFromBezier`.
 * The `ForKey` functions look up the slopes and then call the plain versions. The TCB conversion
 * has its own formulas. No conversion here reads a setting or changes the curve.
 */
#include "zemfilesdk/animation/curve_settings.h"

#include <algorithm>
#include <cmath>

#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

// The type, name and default value of each setting.
#define ZEMSDK_CURVE_SETTINGS(SETTING)                                                                       \
    SETTING(KTime, PlotPeriod, KTime(KTime::kSecondTicks / 30))                                              \
    SETTING(bool, PlotOnFrame, true)                                                                         \
    SETTING(bool, PlotTranslationOnRootOnly, false)                                                          \
    SETTING(int, RotationFilterToApply, KFCURVE_ROTATION_FILTER_UNROLL)                                      \
    SETTING(double, RotationFilterUnrollQuality, 0.25)                                                       \
    SETTING(bool, RotationFilterUnrollTestForPath, false)                                                    \
    SETTING(bool, UseConstantKeyReducer, true)                                                               \
    SETTING(bool, UseConstantKeyReducerOnDevices, true)                                                      \
    SETTING(bool, ConstantKeyReducerKeepOneKey, true)                                                        \
    SETTING(double, UseConstantKeyReducerTranslationThreshold, 5e-13)                                        \
    SETTING(double, UseConstantKeyReducerRotationThreshold, 0.0005)                                          \
    SETTING(double, UseConstantKeyReducerScalingThreshold, 5e-13)                                            \
    SETTING(double, UseConstantKeyReducerDefaultThreshold, 5e-13)                                            \
    SETTING(bool, TCB4051EvalMode, false)                                                                    \
    SETTING(bool, PreciseTimeDiscontinuities, false)

// Turns each row of the table into a static variable and the only two functions that access it:
// `PlotOnFrame` becomes `gPlotOnFrame`, `KFCURVE_GetPlotOnFrame` and `KFCURVE_SetPlotOnFrame`. A
// new row also needs its two declarations in the header.
#define ZEMSDK_DEFINE(Type, Name, initial)                                                                   \
    static Type g##Name = initial;                                                                           \
    Type KFCURVE_Get##Name()                                                                                 \
    {                                                                                                        \
        return g##Name;                                                                                      \
    }                                                                                                        \
    void KFCURVE_Set##Name(Type value)                                                                       \
    {                                                                                                        \
        g##Name = value;                                                                                     \
    }
ZEMSDK_CURVE_SETTINGS(ZEMSDK_DEFINE)
#undef ZEMSDK_DEFINE
#undef ZEMSDK_CURVE_SETTINGS

namespace {

// Derivatives closer to 0 than this become 0. It is also how close an auto value must be to 100 or
// -100 to count as equal to it.
constexpr double kTolerance = 1e-5;

// Derivatives depend linearly on auto values from `-kLinearRange` to `kLinearRange`, and quadratically on
// auto values outside this range.
constexpr double kLinearRange = kFCurveProportionalAuto;

// The slopes from a key to its neighbors, for one side of the key. `own` is the slope to the neighbor on this
// side, and `other` the slope to the opposite neighbor. `excess` is what an auto value of 1000 adds to the
// linear result.
struct Slopes {
    double own;
    double other;
    // Its sign also tells whether the derivative rises or falls as the auto value grows.
    double excess;
};

Slopes FromLeft(double toLeft, double toRight)
{
    // The excess has the sign of `toLeft - toRight`, so that the quadratic term continues in the
    // direction of the linear part. Equal slopes have no direction: larger auto values then lower
    // the derivative on the left side, but raise it on the right side.
    return {toLeft, toRight, toLeft > toRight ? 1000.0 : -1000.0};
}

Slopes FromRight(double toLeft, double toRight)
{
    return {toRight, toLeft, toRight >= toLeft ? 1000.0 : -1000.0};
}

double BezierFromAuto(const Slopes& slopes, double autoValue)
{
    // With slopes 4 (own) and 2 (other), an auto value of 100 gives 4, -100 gives 2, 0 gives 3 and
    // 200 gives 5.
    const double line =
        ((autoValue + 100.0) / 100.0 * slopes.own + (100.0 - autoValue) / 100.0 * slopes.other) * 0.5;
    if (std::abs(autoValue) <= kLinearRange) return line;
    const double beyond = (std::abs(autoValue) - kLinearRange) / kLinearRange;
    // The term is 0 at the limit of the linear range, so the curve has no jump there. For negative
    // auto values the excess is subtracted. With slopes 4 and 2, an auto value of 1000 gives 13
    // from the line plus 1000, so 1013.
    return line + std::copysign(slopes.excess, slopes.excess * autoValue) * beyond * beyond;
}

double ZeroIfSmall(double value, double tolerance)
{
    // The comparison is strict, so a tolerance of 0 leaves every value unchanged.
    return std::abs(value) < tolerance ? 0.0 : value;
}

// Inverts `BezierFromAuto`: finds out which of its three ranges the derivative belongs to, then
// solves the linear or the quadratic equation. `bezier` is also an output, because small values
// are replaced by 0.
double AutoFromBezier(const Slopes& slopes, double& bezier, double tolerance = kTolerance)
{
    bezier = ZeroIfSmall(bezier, tolerance);
    // These are the derivatives at the two ends of the linear range. They are named after the auto
    // value: if the derivative falls as the auto value grows, `highest` is the smaller number.
    // Both are rounded like `bezier`, so that the comparisons stay consistent near 0.
    const double highest = ZeroIfSmall(BezierFromAuto(slopes, kLinearRange), tolerance);
    const double lowest = ZeroIfSmall(BezierFromAuto(slopes, -kLinearRange), tolerance);
    const bool rising = slopes.excess > 0.0;
    const bool above = rising ? bezier > highest : bezier < highest;
    const bool below = !above && (rising ? bezier < lowest : bezier > lowest);

    const double difference = slopes.own - slopes.other;
    if (!above && !below) {
        // If both slopes are equal, all auto values in the linear range give the same derivative.
        // Return the middle one instead of dividing by 0.
        if (std::abs(difference) <= tolerance) return 0.0;
        // With slopes 4 and 2, a derivative of 5 gives (1000 - 400 - 200) / 2 = 200.
        return (200.0 * bezier - 100.0 * slopes.own - 100.0 * slopes.other) / difference;
    }

    // The auto value x is a solution of a * x^2 + b * x + c = 0.
    const double k = above ? slopes.excess : -slopes.excess;
    // The coefficients result from expanding the square in `BezierFromAuto`. With slopes 4 and 2
    // and a derivative of 1013, a is 0.004, b is -3.99 and c is -10. The solutions are 1000 and
    // -2.5, and 1000 is the one above the linear range.
    const double a = k / (kLinearRange * kLinearRange);
    const double b = difference / 200.0 + (above ? -2.0 : 2.0) * k / kLinearRange;
    const double c = (slopes.own + slopes.other) / 2.0 + k - bezier;
    // Rounding can make the discriminant slightly negative where the two solutions meet. Without
    // the limit, the result would then be NaN.
    const double root = std::sqrt(std::max(0.0, b * b - 4.0 * a * c));
    const double first = (root - b) / (2.0 * a);
    const double second = (-b - root) / (2.0 * a);
    // The outer solution is the one beyond the linear range. `a` can be negative, which swaps the
    // order of `first` and `second`, so compare them instead of choosing one by name.
    return above ? std::max(first, second) : std::min(first, second);
}

}  // namespace

void KFCURVE_ComputeToLeftAndToRight(double& toLeft, double& toRight, const KFCurve* curve, int index)
{
    const int last = curve->KeyGetCount() - 1;
    toLeft = index > 0 ? KFCurveGetSlope(*curve, index - 1) : 0.0;
    toRight = index < last ? KFCurveGetSlope(*curve, index) : 0.0;
    // Using the same slope twice means that every auto value in the linear range gives this slope
    // on an end key. Only values beyond the range change it.
    if (index == 0) {
        toLeft = toRight;
    } else if (index == last) {
        toRight = toLeft;
    }
}

void KFCURVE_ComputeLeftBezierFromAuto(double& bezier, const double& autoValue, const double& toLeft,
                                       const double& toRight)
{
    // Auto values that are almost 100 or -100 give exactly the slope of a line. This also keeps
    // the opposite slope out of the calculation: if it were infinite, multiplying it by 0 would
    // give NaN.
    bezier = std::abs(autoValue - 100.0) < kTolerance ? toLeft
             : std::abs(autoValue + 100.0) < kTolerance
                 ? toRight
                 : BezierFromAuto(FromLeft(toLeft, toRight), autoValue);
}

void KFCURVE_ComputeRightBezierFromAuto(double& bezier, const double& autoValue, const double& toLeft,
                                        const double& toRight)
{
    bezier = BezierFromAuto(FromRight(toLeft, toRight), autoValue);
}

void KFCURVE_ComputeBezierFromAuto(double& leftBezier, double& rightBezier, const double& leftAuto,
                                   const double& rightAuto, const double& toLeft, const double& toRight)
{
    KFCURVE_ComputeLeftBezierFromAuto(leftBezier, leftAuto, toLeft, toRight);
    KFCURVE_ComputeRightBezierFromAuto(rightBezier, rightAuto, toLeft, toRight);
}

void KFCURVE_ComputeLeftAutoFromBezier(double& autoValue, double& bezier, const double& toLeft,
                                       const double& toRight)
{
    autoValue = AutoFromBezier(FromLeft(toLeft, toRight), bezier);
}

void KFCURVE_ComputeRightAutoFromBezier(double& autoValue, double& bezier, const double& toLeft,
                                        const double& toRight)
{
    autoValue = AutoFromBezier(FromRight(toLeft, toRight), bezier);
}

void KFCURVE_ComputeAutoFromBezier(double& leftAuto, double& rightAuto, double& leftBezier,
                                   double& rightBezier, const double& toLeft, const double& toRight)
{
    KFCURVE_ComputeLeftAutoFromBezier(leftAuto, leftBezier, toLeft, toRight);
    KFCURVE_ComputeRightAutoFromBezier(rightAuto, rightBezier, toLeft, toRight);
}

double KFCurveGetAutoOfSlope(const KFCurve& curve, int index, EKeySide side, double slope)
{
    double toLeft, toRight;
    KFCURVE_ComputeToLeftAndToRight(toLeft, toRight, &curve, index);
    // The tolerance of 0 keeps slopes below 1e-5, which the `KFCURVE_Compute...AutoFromBezier`
    // functions replace by 0.
    return AutoFromBezier(side == eLeftSide ? FromLeft(toLeft, toRight) : FromRight(toLeft, toRight), slope,
                          0);
}

// Calls a conversion with the slopes from a key to its neighbors. Sets the result to 0 if the curve has no
// keys.
template <typename Conversion, typename Source>
static void ConvertForKey(Conversion convert, double& result, Source& source, const KFCurve* curve, int index)
{
    // `source` keeps its value in this case. Otherwise it is passed on by reference, so that a
    // derivative that is rounded to 0 also changes for the caller.
    if (curve->KeyGetCount() == 0) {
        result = 0.0;
        return;
    }
    double toLeft, toRight;
    KFCURVE_ComputeToLeftAndToRight(toLeft, toRight, curve, index);
    convert(result, source, toLeft, toRight);
}

void KFCURVE_ComputeLeftBezierFromAutoForKey(double& bezier, const double& autoValue, const KFCurve* curve,
                                             int index)
{
    ConvertForKey(KFCURVE_ComputeLeftBezierFromAuto, bezier, autoValue, curve, index);
}

void KFCURVE_ComputeRightBezierFromAutoForKey(double& bezier, const double& autoValue, const KFCurve* curve,
                                              int index)
{
    ConvertForKey(KFCURVE_ComputeRightBezierFromAuto, bezier, autoValue, curve, index);
}

void KFCURVE_ComputeLeftAutoFromBezierForKey(double& autoValue, double& bezier, const KFCurve* curve,
                                             int index)
{
    ConvertForKey(KFCURVE_ComputeLeftAutoFromBezier, autoValue, bezier, curve, index);
}

void KFCURVE_ComputeRightAutoFromBezierForKey(double& autoValue, double& bezier, const KFCurve* curve,
                                              int index)
{
    ConvertForKey(KFCURVE_ComputeRightAutoFromBezier, autoValue, bezier, curve, index);
}

void KFCURVE_ComputeBezierFromAutoForKey(double& leftBezier, double& rightBezier, const double& leftAuto,
                                         const double& rightAuto, const KFCurve* curve, int index)
{
    KFCURVE_ComputeLeftBezierFromAutoForKey(leftBezier, leftAuto, curve, index);
    KFCURVE_ComputeRightBezierFromAutoForKey(rightBezier, rightAuto, curve, index);
}

void KFCURVE_ComputeAutoFromBezierForKey(double& leftAuto, double& rightAuto, double& leftBezier,
                                         double& rightBezier, const KFCurve* curve, int index)
{
    // Without this check, the two calls below would set the auto values to 0 and leave the
    // derivatives unchanged.
    if (curve->KeyGetCount() == 0) {
        leftBezier = rightBezier = 0.0;
        return;
    }
    KFCURVE_ComputeLeftAutoFromBezierForKey(leftAuto, leftBezier, curve, index);
    KFCURVE_ComputeRightAutoFromBezierForKey(rightAuto, rightBezier, curve, index);
}

void KFCURVE_ComputeTCBFromBezierForKey(double& tension, double& continuity, double& bias,
                                        double leftDerivative, double rightDerivative, const KFCurve* curve,
                                        int index)
{
    const auto slope = [curve](int left) {
        // Subtract in double precision, so that close values don't lose digits.
        return (double(curve->KeyGetValue(left + 1)) - curve->KeyGetValue(left)) /
               KFCurveGetSeconds(curve->KeyGetTime(left), curve->KeyGetTime(left + 1));
    };

    // The formulas below are for keys with two neighbors. With the same tension, continuity and bias, the
    // first and the last key have twice the derivative, so halve it here.
    double toLeft = 0.0, toRight = 0.0;
    // The missing side counts as 0, both as slope and as derivative. For a first key with
    // `toRight` 2, a right derivative of 2 becomes 1. With tension 0, this results in bias 0.5 and
    // continuity -1.
    if (index < 1) {
        leftDerivative = 0.0;
        rightDerivative *= 0.5;
    } else {
        toLeft = slope(index - 1);
    }
    if (index >= curve->KeyGetCount() - 1) {
        rightDerivative = 0.0;
        leftDerivative *= 0.5;
    } else {
        toRight = slope(index);
    }

    const double slopes = toLeft + toRight;
    const double derivatives = leftDerivative + rightDerivative;
    // With equal slopes, the bias can't change the sum of the derivatives, and the general formula
    // would divide by almost 0. So the tension has to produce the sum, and its initial value is
    // ignored.
    if (std::abs(toRight - toLeft) < 1e-10) {
        // Avoids divisions by 0. The zeros don't always reproduce the derivatives: between two
        // flat lines, a TCB key is flat whatever its values are. A single key also ends here.
        if (slopes == 0.0 || derivatives == 0.0) {
            tension = continuity = bias = 0.0;
            return;
        }
        // With both slopes 2 and derivatives 1 and 3, the tension is 0, the continuity 0.5 and the
        // bias 1. The continuity only has an effect here if the bias isn't 0.
        tension = 1.0 - derivatives / slopes;
        continuity = (rightDerivative - leftDerivative) / derivatives;
        bias = leftDerivative == rightDerivative ? 0.0 : 1.0;
        return;
    }

    // A tension of 1 makes both derivatives 0, so no bias or continuity could produce others, and
    // the formulas would divide by 0.
    if (std::abs(1.0 - tension) < 0.01) tension = 0.0;
    const double difference = toLeft - toRight;
    // The sum of the derivatives is (1 - tension) * (slopes + bias * difference), whatever the
    // continuity is. So the bias follows from the sum, and the continuity then from the right
    // derivative. With slopes 1 and 3, derivatives 1 and 3 and tension 0, the bias is 0 and the
    // continuity 2 / -2 = -1. Neither result is limited to the range from -1 to 1.
    bias = (derivatives / (1.0 - tension) - slopes) / difference;
    continuity = 2.0 * rightDerivative / (1.0 - tension) - slopes - bias * difference;
    // This is still the numerator. If it is almost 0, the continuity is practically 0 and needs no
    // division.
    if (std::abs(continuity) > 1e-10) {
        const double divisor = slopes * bias + difference;
        continuity = divisor == 0.0 ? 0.0 : continuity / divisor;
    }
}

}  // namespace zemsdk_vq_infra
