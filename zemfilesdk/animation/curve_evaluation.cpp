// Evaluates curves: finds the keys at a time, and calculates values and slopes between keys.

#include <algorithm>
#include <cmath>
#include <utility>

#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/base/compiler_p.h"

namespace zemsdk_vq_infra {

namespace {

// Returns for how many seconds a curve continues with the slope of its first or last key, up to the evaluated
// time. `distance` is the time between this key and the evaluated time, and `span` the time between the first
// and the last key, both in ticks. The slope ends after `count` times `span`.
double GetKeptSeconds(uint64_t distance, uint64_t span, uint32_t count)
{
    uint64_t reach;
    if (count == KFCURVE_EXTRAP_ENDLESS || KMultiplyOverflows(span, count, reach)) {
        reach = distance;
    }
    return double(std::min(reach, distance)) / double(KTime::kSecondTicks);
}

// Interpolates linearly. Keep the rounding to `float`: without it, existing animations would change slightly.
float Blend(float a, float b, double at)
{
    return float(a + (double(b) - a) * at);
}

float GetBezier(float p0, float p1, float p2, float p3, double at)
{
    const float a = Blend(p0, p1, at), b = Blend(p1, p2, at), c = Blend(p2, p3, at);
    return Blend(Blend(a, b, at), Blend(b, c, at), at);
}

// Returns a third of the derivative of a cubic Bezier curve. `d0`, `d1` and `d2` are the differences between
// consecutive control points.
double GetBezierRate(double d0, double d1, double d2, double at)
{
    const double a = d0 + (d1 - d0) * at, b = d1 + (d2 - d1) * at;
    return a + (b - a) * at;
}

// The cubic segment between a key and the next one.
struct CubicSegment {
    CubicSegment(const KFCurve& curve, int index)
        : mStart(curve.KeyGetValue(index)), mEnd(curve.KeyGetValue(index + 1)),
          mSeconds(float(KFCurveGetSeconds(curve.KeyGetTime(index), curve.KeyGetTime(index + 1)))),
          mIsWeighted(curve.KeyGetTangeantWeightMode(index) != 0)
    {
        if (mIsWeighted) {
            mRightWeight = curve.KeyGetRightTangeantWeight(index);
            mNextLeftWeight = curve.KeyGetLeftTangeantWeight(index + 1);
        }
        mStartReach = curve.KeyGetRightDerivative(index) * mSeconds * mRightWeight;
        mEndReach = curve.KeyGetLeftDerivative(index + 1) * mSeconds * mNextLeftWeight;
    }

    double GetParameter(double fraction) const
    {
        return mIsWeighted
                   ? KFCurveFindParameter(float(fraction), float(mRightWeight), float(mNextLeftWeight))
                   : fraction;
    }

    float GetValue(double fraction) const
    {
        return GetBezier(mStart, float(mStart + mStartReach), float(mEnd - mEndReach), mEnd,
                         GetParameter(fraction));
    }

    float GetSlope(double fraction) const
    {
        const double at = GetParameter(fraction);
        const double middle = double(mEnd) - mStart - mStartReach - mEndReach;
        const double valueRate = GetBezierRate(mStartReach, middle, mEndReach, at);
        const double timeRate =
            GetBezierRate(mRightWeight, 1.0 - mRightWeight - mNextLeftWeight, mNextLeftWeight, at);
        return float(valueRate / (timeRate * mSeconds));
    }

    float mStart, mEnd;
    float mSeconds;
    bool mIsWeighted;
    double mRightWeight = 1.0 / 3.0, mNextLeftWeight = 1.0 / 3.0;
    double mStartReach, mEndReach;  // Value differences between the ends and their control points.
};

float GetSlopeOffKeys(const KFCurve& curve, const KFCurvePlace& place)
{
    if (place.mKey < 0 || place.mKey == curve.KeyGetCount() - 1) return 0.0f;
    switch (curve.KeyGetInterpolation(place.mKey)) {
        case KFCURVE_INTERP_LINEAR:
            return KFCurveGetSlope(curve, place.mKey);
        case KFCURVE_INTERP_CUBIC:
            return CubicSegment(curve, place.mKey).GetSlope(place.mFraction);
        default:
            return 0.0f;
    }
}

}  // namespace

double KFCurveFindParameter(float fraction, float rightWeight, float nextLeftWeight)
{
    const auto getMiss = [&](double at) {
        return GetBezier(0.0f, rightWeight, 1.0f - nextLeftWeight, 1.0f, at) - fraction;
    };

    double current = 0.0, previous = 1.0;
    float miss = getMiss(current), previousMiss = getMiss(previous);
    if (std::abs(previousMiss) < std::abs(miss)) {
        std::swap(current, previous);
        std::swap(miss, previousMiss);
    }
    for (int i = 0; i < 15 && miss != previousMiss; ++i) {
        const double step = (previous - current) * miss / (double(miss) - previousMiss);
        previous = current;
        previousMiss = miss;
        current += step;
        miss = getMiss(current);
        if (std::abs(step) < 1e-6 || miss == 0.0f) return current;
    }

    // The secant method above can fail if the time hardly changes with the parameter. Bisection always works.
    double low = 0.0, high = 1.0;
    for (int i = 0; i < 50; ++i) {
        const double middle = (low + high) / 2.0;
        (getMiss(middle) < 0.0f ? low : high) = middle;
    }
    return high;
}

KFCurvePlace KFCurve::KeyFindPlace(KTime time, int* hint) const
{
    const int count = mKeyCount;
    if (count == 0) return {};
    if (!hint) hint = &mLastKeyIndex;

    // Start at the hint, and double the step until the time is between `low` and `high`. Then bisect this
    // range.
    const int start = std::clamp(*hint, 0, count - 1);
    int low = start, high = start;
    if (time > KeyGetTime(start)) {
        for (int step = 1;; step *= 2) {
            high = step < count - low ? low + step : count;
            if (high == count || KeyGetTime(high) >= time) break;
            low = high;
        }
        while (high - low > 1) {
            const int middle = low + (high - low) / 2;
            (KeyGetTime(middle) < time ? low : high) = middle;
        }
        *hint = high;
        if (high == count) return {count - 1, 0.5};
        if (KeyGetTime(high) == time) return {high, 0.0};
    } else {
        if (time < KeyGetTime(start)) {
            for (int step = 1;; step *= 2) {
                low = step <= high ? high - step : -1;
                if (low < 0 || KeyGetTime(low) <= time) break;
                high = low;
            }
            while (high - low > 1) {
                const int middle = low + (high - low) / 2;
                (KeyGetTime(middle) > time ? high : low) = middle;
            }
        }
        *hint = std::max(low, 0);
        if (low < 0) return {-1, 0.5};
        if (KeyGetTime(low) == time) return {low, 0.0};
    }
    const KTime before = KeyGetTime(low);
    return {low,
            double(KFCurveGetTicks(before, time)) / double(KFCurveGetTicks(before, KeyGetTime(low + 1)))};
}

KFCurvePlace KFCurve::KeyFindAllPlace(KTime time, int* hint) const
{
    if (mKeyCount == 0) return {};
    const KTime first = KeyGetTime(0), last = KeyGetTime(mKeyCount - 1);
    if (time >= first && time <= last) return KeyFindPlace(time, hint);

    const bool isBefore = time < first;
    const uint32_t mode = isBefore ? mPreExtrapolation : mPostExtrapolation;
    const uint32_t count = isBefore ? mPreExtrapolationCount : mPostExtrapolationCount;
    const uint64_t span = KFCurveGetTicks(first, last);
    const uint64_t distance = isBefore ? KFCurveGetTicks(time, first) : KFCurveGetTicks(last, time);
    const bool isInfinite = time <= KFCURVE_MINUS_INFINITE_TIME || time >= KFCURVE_INFINITE_TIME;
    const bool hasMode = mode >= KFCURVE_EXTRAP_REPETITION && mode <= KFCURVE_EXTRAP_KEEP_SLOPE;
    if (!hasMode || isInfinite || span == 0 || distance / span >= count) {
        const int end = isBefore ? 0 : mKeyCount - 1;
        (hint ? *hint : mLastKeyIndex) = end;
        return {end, 0.0};
    }
    if (mode != KFCURVE_EXTRAP_KEEP_SLOPE) {
        // After the last key, `KFCURVE_EXTRAP_REPETITION` continues from the first key. Before the first key,
        // it continues from the last one. `KFCURVE_EXTRAP_MIRROR` does this only every second time, and
        // otherwise runs back through the keys.
        const KTime rest(int64_t(distance % span));
        const bool fromOtherEnd = mode == KFCURVE_EXTRAP_REPETITION || distance / span % 2 == 1;
        time = isBefore == fromOtherEnd ? last - rest : first + rest;
    }
    return KeyFindPlace(time, hint);
}

float KFCurve::Evaluate(KTime time, int* hint) const
{
    if (mKeyCount == 0) return mValue;
    if (mKeyCount > 1) {
        const int end = mKeyCount - 1;
        const KTime first = KeyGetTime(0), last = KeyGetTime(end);
        if (time < first && mPreExtrapolation == KFCURVE_EXTRAP_KEEP_SLOPE) {
            const double seconds = GetKeptSeconds(KFCurveGetTicks(time, first), KFCurveGetTicks(first, last),
                                                  mPreExtrapolationCount);
            return KeyGetValue(0) - float(seconds * KeyGetRightDerivative(0));
        }
        if (time > last && mPostExtrapolation == KFCURVE_EXTRAP_KEEP_SLOPE) {
            const double seconds = GetKeptSeconds(KFCurveGetTicks(last, time), KFCurveGetTicks(first, last),
                                                  mPostExtrapolationCount);
            return KeyGetValue(end) + float(seconds * KeyGetLeftDerivative(end));
        }
    }
    return EvaluatePlace(KeyFindAllPlace(time, hint));
}

float KFCurve::EvaluateIndex(double index) const
{
    // Limit the index, so that positions outside the keys have the value of the first or last key. If the
    // index is NaN, use 0.
    const double inside = index > 0.0 ? std::min(index, double(mKeyCount)) : 0.0;
    const int key = int(inside);
    return EvaluatePlace({key, inside - key});
}

float KFCurve::EvaluatePlace(const KFCurvePlace& place) const
{
    if (mKeyCount == 0) return mValue;
    if (place.mKey < 0) return KeyGetValue(0);
    if (place.mKey >= mKeyCount - 1) return KeyGetValue(mKeyCount - 1);

    const KFCurveKey& key = *InternalKeyGetPtr(place.mKey);
    if (place.mFraction == 0.0) return key.GetValue();
    switch (key.GetInterpolation()) {
        case KFCURVE_INTERP_CONSTANT:
            return key.GetConstantMode() == KFCURVE_CONST_NEXT ? KeyGetValue(place.mKey + 1) : key.GetValue();
        case KFCURVE_INTERP_LINEAR:
            return float(key.GetValue() + (KeyGetValue(place.mKey + 1) - key.GetValue()) * place.mFraction);
        case KFCURVE_INTERP_CUBIC:
            return CubicSegment(*this, place.mKey).GetValue(place.mFraction);
        default:
            return 0.0f;
    }
}

float KFCurve::EvaluateLeftDerivative(KTime time, int* hint) const
{
    if (mKeyCount < 2) return 0.0f;
    const KFCurvePlace place = KeyFindPlace(time, hint);
    return place.IsOnKey() ? KeyGetLeftDerivative(place.mKey) : GetSlopeOffKeys(*this, place);
}

float KFCurve::EvaluateRightDerivative(KTime time, int* hint) const
{
    if (mKeyCount < 2) return 0.0f;
    const KFCurvePlace place = KeyFindPlace(time, hint);
    return place.IsOnKey() ? KeyGetRightDerivative(place.mKey) : GetSlopeOffKeys(*this, place);
}

}  // namespace zemsdk_vq_infra
