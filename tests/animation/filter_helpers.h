#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <initializer_list>
#include <utility>
#include <vector>

#include "tests/animation/curve_helpers.h"

/// The kinds of keys in a random curve.
enum EKeyMix {
    eEveryKind,  ///< All interpolations and tangent modes, with and without weights.
    eMostlyTCB,  ///< Like `eEveryKind`, but mostly TCB keys.
    eUnweighted  ///< Like `eEveryKind`, but without TCB keys and weights.
};

/// Appends random keys, 0.2 to 2 seconds apart, with values between -10 and 10. The first key of a curve is
/// between 0 and 2 seconds, so that different curves have keys at different times.
inline void AddRandomKeys(CurveMaker& maker, zemsdk_vq_infra::KFCurve& curve, int count,
                          EKeyMix mix = eEveryKind)
{
    for (int i = 0; i < count; ++i) {
        const int index = curve.KeyGetCount();
        maker.AddAnyKey(curve, mix != eUnweighted && maker.Get(0, 1) < 0.3);
        if (index == 0) curve.KeySetTime(0, Seconds(maker.Get(0, 2)));
        if (mix != eUnweighted && maker.Get(0, 1) < (mix == eMostlyTCB ? 0.7 : 0.15)) {
            curve.KeySetTCB(index, curve.KeyGetTime(index), curve.KeyGetValue(index),
                            float(maker.Get(-0.8, 0.8)), float(maker.Get(-0.8, 0.8)),
                            float(maker.Get(-0.8, 0.8)));
        }
    }
}

inline zemsdk_vq_infra::KFCurve MakeRandomCurve(CurveMaker& maker, int count, EKeyMix mix = eEveryKind)
{
    zemsdk_vq_infra::KFCurve curve;
    AddRandomKeys(maker, curve, count, mix);
    return curve;
}

/// Appends keys with the same interpolation and tangent mode. `keys` contains their times in seconds and
/// their values.
inline void AddKeys(zemsdk_vq_infra::KFCurve& curve, const std::vector<std::pair<double, float>>& keys,
                    uint32_t interpolation = zemsdk_vq_infra::KFCURVE_INTERP_CUBIC,
                    uint32_t tangentMode = zemsdk_vq_infra::KFCURVE_TAN_AUTO)
{
    curve.ResizeKeyBuffer(curve.KeyGetCount() + int(keys.size()));
    for (const auto& [seconds, value] : keys)
        curve.KeySet(curve.KeyGetCount(), Seconds(seconds), value, interpolation, tangentMode);
}

struct RandomSpan {
    zemsdk_vq_infra::KTime start, stop;
};

/// Returns a random time span within the keys of a curve, which must have at least four keys. The start and
/// the stop can be on a key or between two keys, and there is at least one key between them.
inline RandomSpan MakeRandomSpan(CurveMaker& maker, const zemsdk_vq_infra::KFCurve& curve)
{
    const auto getTime = [&](int index) {
        const zemsdk_vq_infra::KTime time = curve.KeyGetTime(index);
        const double gap = (curve.KeyGetTime(index + 1) - time).GetSecondDouble();
        return maker.Get(0, 1) < 0.5 ? time : time + Seconds(gap * maker.Get(0.1, 0.9));
    };
    const int first = int(maker.Get(0, curve.KeyGetCount() - 3));
    const int last = int(maker.Get(first + 2, curve.KeyGetCount() - 1));
    return {getTime(first), getTime(last)};
}

/// Returns the times of the keys, in ticks.
inline std::vector<int64_t> GetKeyTicks(const zemsdk_vq_infra::KFCurve& curve)
{
    std::vector<int64_t> ticks;
    for (int i = 0; i < curve.KeyGetCount(); ++i) ticks.push_back(curve.KeyGetTime(i).Get());
    return ticks;
}

/// Whether two curves have the same keys. Compares the tangent data bit by bit.
inline bool HaveSameKeys(const zemsdk_vq_infra::KFCurve& a, const zemsdk_vq_infra::KFCurve& b)
{
    if (GetKeyTicks(a) != GetKeyTicks(b) || GetKeyValues(a) != GetKeyValues(b)) return false;
    for (int i = 0; i < a.KeyGetCount(); ++i) {
        if (a.KeyGetInterpolation(i) != b.KeyGetInterpolation(i) ||
            a.KeyGetTangeantMode(i, true) != b.KeyGetTangeantMode(i, true) ||
            a.KeyGetTangeantWeightMode(i) != b.KeyGetTangeantWeightMode(i) ||
            std::memcmp(a.KeyGetDataPtr(i), b.KeyGetDataPtr(i), 4 * sizeof(float)) != 0)
            return false;
    }
    return true;
}

/// Whether two times are between the same two keys, whose tangents have weights. A new key at `cut` changes
/// the curve there slightly, because the new weights are rounded to 16 bits.
inline bool IsInCutWeightedSegment(const zemsdk_vq_infra::KFCurve& curve, zemsdk_vq_infra::KTime cut,
                                   zemsdk_vq_infra::KTime time)
{
    const zemsdk_vq_infra::KFCurvePlace place = curve.KeyFindPlace(cut), other = curve.KeyFindPlace(time);
    return !place.IsOnKey() && !other.IsOnKey() && place.mKey == other.mKey && place.mKey >= 0 &&
           curve.KeyGet(place.mKey).IsCubic() && curve.KeyGetTangeantWeightMode(place.mKey) != 0;
}

/// Returns the largest difference between two curves after `start` and before `stop`. Returns infinity if a
/// difference is NaN.
inline double GetLargestDifference(const zemsdk_vq_infra::KFCurve& a, const zemsdk_vq_infra::KFCurve& b,
                                   zemsdk_vq_infra::KTime start, zemsdk_vq_infra::KTime stop,
                                   int sampleCount = 200)
{
    double largest = 0.0;
    for (int i = 0; start < stop && i < sampleCount; ++i) {
        const auto time = start + Seconds((stop - start).GetSecondDouble() * (i + 0.5) / sampleCount);
        const double difference = std::abs(double(a.Evaluate(time)) - b.Evaluate(time));
        largest = std::isnan(difference) ? INFINITY : std::max(largest, difference);
    }
    return largest;
}

/// Returns how much a curve differs from its old version outside a span, as a fraction of the allowed
/// difference. The allowed difference is 1/100,000 of `range`, the range of the values. If an end of the span
/// is between two keys with weights, the allowed difference between these keys is 20 times as large.
inline double GetChangeOutside(const zemsdk_vq_infra::KFCurve& curve, const zemsdk_vq_infra::KFCurve& old,
                               RandomSpan span, double range = 20)
{
    std::vector<zemsdk_vq_infra::KTime> times{span.start, span.stop};
    for (int i = 0; i < old.KeyGetCount(); ++i) times.push_back(old.KeyGetTime(i));
    std::sort(times.begin(), times.end());
    times.insert(times.begin(), times.front() - Seconds(1));
    times.push_back(times.back() + Seconds(1));

    double largest = 0.0;
    for (size_t i = 0; i + 1 < times.size(); ++i) {
        const auto from = times[i], to = times[i + 1];
        if (from >= span.start && to <= span.stop) continue;
        const bool isCut = IsInCutWeightedSegment(old, from < span.start ? span.start : span.stop,
                                                  from + zemsdk_vq_infra::KTime(1));
        largest = std::max(largest,
                           GetLargestDifference(curve, old, from, to, 12) / (range * (isCut ? 2e-4 : 1e-5)));
    }
    return largest;
}
