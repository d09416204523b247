#include "zemfilesdk/animation/key_reducer.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>
#include <vector>

#include "zemfilesdk/animation/curve_node_p.h"
#include "zemfilesdk/animation/curve_utilities.h"
#include "zemfilesdk/animation/key_sync.h"
#include "zemfilesdk/animation/rotation_key_reducer_p.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged"};

// No progress is reported for segments at this depth of the subdivision or deeper, because they are too
// short.
constexpr int kProgressDepth = 10;

// Whether the next key is so far away that the shape of the curve between the keys matters. Keys on
// consecutive frames are closer.
bool IsNextDistant(const KFCurve& curve, int key)
{
    constexpr uint64_t kDistance = KTime::kSecondTicks / 10;
    return KFCurveGetTicks(curve.KeyGetTime(key), curve.KeyGetTime(key + 1)) > kDistance;
}

struct ValueRange {
    double low, high;
};

ValueRange Join(const ValueRange& a, const ValueRange& b)
{
    return {std::min(a.low, b.low), std::max(a.high, b.high)};
}

// When a single cubic segment replaces several keys, finds the key from which the segment differs most.
// Between keys that are far apart, the search also compares points on the curve. If the segment differs most
// from such a point, the result is a key next to it.
//
// The caller divides the segment at this key, and repeats the search for both parts. In steps and zigzags,
// one part is often very short, so comparing all keys each time would take quadratic time. To avoid this, a
// tree stores the range of values for groups of points, and the search skips groups that can't contain the
// result.
class WorstKeySearch {
public:
    WorstKeySearch(const KFCurve& source, int first, int last) : mOrigin(first)
    {
        AddPoints(source, first, last);
        const int lastPoint = int(mPoints.size()) - 1;
        std::vector<ValueRange> level(size_t(lastPoint >> kLeafShift) + 1, {INFINITY, -INFINITY});
        for (int i = 0; i <= lastPoint; ++i) {
            const double value = mPoints[size_t(i)].value;
            ValueRange& group = level[size_t(i >> kLeafShift)];
            group =
                Join(group, std::isnan(value) ? ValueRange{-INFINITY, INFINITY} : ValueRange{value, value});
        }
        for (mLevels.push_back(level); level.size() > 1; mLevels.push_back(level)) {
            for (size_t i = 0; i < level.size(); i += 2)
                level[i / 2] = Join(level[i], level[std::min(i + 1, level.size() - 1)]);
            level.resize((level.size() + 1) / 2);
        }
    }

    // Returns the index of the key between `from` and `to` that is farthest from `segment`, or -1 if no key
    // is farther away than `precision`. `segment` has two keys, at the times of `from` and `to`.
    int FindMaxError(const KFCurve& segment, int from, int to, double precision)
    {
        mSegment = &segment;
        mFirst = mPointsOfKeys[size_t(from - mOrigin)] + 1;
        mLast = mPointsOfKeys[size_t(to - mOrigin)] - 1;
        mWorstPoint = -1;
        mWorstMiss = std::abs(precision);
        mControls[0] = segment.KeyGetValue(0);
        mControls[1] = segment.KeyGetRightBezierTangeant(0);
        mControls[2] = segment.KeyGetLeftBezierTangeant(1);
        mControls[3] = segment.KeyGetValue(1);

        int level = 0;
        while (mFirst >> (kLeafShift + level) != mLast >> (kLeafShift + level)) ++level;
        Search(level, mFirst >> (kLeafShift + level));
        return mWorstPoint < 0 ? -1 : std::clamp(mPoints[size_t(mWorstPoint)].key, from + 1, to - 1);
    }

private:
    static constexpr int kLeafShift = 4;

    struct Point {
        KTime time;
        double value;
        int key;
    };

    struct Group {
        int index;
        int first, last;  // The range of points to search.
    };

    void AddPoints(const KFCurve& source, int first, int last)
    {
        constexpr int kParts = 8;
        mPoints.reserve(size_t(last - first + 1));
        mPointsOfKeys.reserve(size_t(last - first + 1));
        for (int key = first; key <= last; ++key) {
            const KTime time = source.KeyGetTime(key);
            mPointsOfKeys.push_back(int(mPoints.size()));
            mPoints.push_back({time, source.KeyGetValue(key), key});
            if (key == last || !IsNextDistant(source, key)) continue;
            const uint64_t part = KFCurveGetTicks(time, source.KeyGetTime(key + 1)) / kParts;
            int hint = key;
            for (int i = 1; i < kParts; ++i) {
                const KTime between(int64_t(uint64_t(time.Get()) + part * uint64_t(i)));
                mPoints.push_back({between, source.Evaluate(between, &hint), 2 * i < kParts ? key : key + 1});
            }
        }
    }

    Group GetGroup(int level, int index) const
    {
        const int shift = kLeafShift + level;
        const int last = int(std::min<int64_t>((int64_t(index + 1) << shift) - 1, mLast));
        return {index, std::max(index << shift, mFirst), last};
    }

    void Search(int level, int index)
    {
        if (level == 0) return Scan(GetGroup(0, index));

        // Start with the half that can contain the larger distance. The other half can then often be skipped.
        std::pair<double, Group> halves[2];
        for (int i = 0; i < 2; ++i) {
            const Group half = GetGroup(level - 1, 2 * index + i);
            halves[i] = {half.first <= half.last ? GetLargestMiss(level - 1, half) : -1.0, half};
        }
        if (halves[1].first > halves[0].first) std::swap(halves[0], halves[1]);
        for (const auto& [miss, half] : halves) {
            if (IsWorse(miss, half.first)) Search(level - 1, half.index);
        }
    }

    void Scan(const Group& group)
    {
        for (int i = group.first; i <= group.last; ++i) {
            const Point& point = mPoints[size_t(i)];
            double miss = std::abs(double(mSegment->Evaluate(point.time)) - point.value);
            // If the distance isn't a number, keep the key.
            if (std::isnan(miss)) miss = INFINITY;
            if (!IsWorse(miss, i)) continue;
            mWorstMiss = miss;
            mWorstPoint = i;
        }
    }

    bool IsWorse(double miss, int point) const
    {
        return miss > mWorstMiss || (miss == mWorstMiss && point < mWorstPoint);
    }

    // Returns an upper limit for the distances between the segment and the points of a group. To find it,
    // calculates the Bezier control values for the part of the segment that contains these points. This part
    // stays between its smallest and its largest control value.
    double GetLargestMiss(int level, const Group& group) const
    {
        if (!std::isfinite(mControls[0] + mControls[1] + mControls[2] + mControls[3])) return INFINITY;
        const double from = GetFraction(group.first), to = GetFraction(group.last);
        const auto [low, high] = std::minmax({GetBlossom(from, from, from), GetBlossom(from, from, to),
                                              GetBlossom(from, to, to), GetBlossom(to, to, to)});
        // `Evaluate` rounds to floats at every step, so extend the range by the possible errors. But don't
        // extend it beyond the control values of the whole segment, because the results of `Evaluate` stay
        // between them.
        const auto [lowest, highest] = std::minmax({mControls[0], mControls[1], mControls[2], mControls[3]});
        const double rounding = 4 * FLT_EPSILON * std::max(std::abs(lowest), std::abs(highest));
        const ValueRange& values = mLevels[size_t(level)][size_t(group.index)];
        return std::max(std::min(high + rounding, highest) - values.low,
                        values.high - std::max(low - rounding, lowest));
    }

    double GetFraction(int point) const
    {
        const KTime start = mSegment->KeyGetTime(0);
        return KFCurveGetSeconds(start, mPoints[size_t(point)].time) /
               KFCurveGetSeconds(start, mSegment->KeyGetTime(1));
    }

    double GetBlossom(double u, double v, double w) const
    {
        const auto blend = [](double a, double b, double at) { return a + (b - a) * at; };
        const double a = blend(mControls[0], mControls[1], u), b = blend(mControls[1], mControls[2], u),
                     c = blend(mControls[2], mControls[3], u);
        return blend(blend(a, b, v), blend(b, c, v), w);
    }

    const int mOrigin;
    std::vector<Point> mPoints;
    std::vector<int> mPointsOfKeys;
    std::vector<std::vector<ValueRange>> mLevels;  // The size of the groups doubles with each level.

    const KFCurve* mSegment = nullptr;
    double mControls[4] = {};
    int mFirst = 0, mLast = 0;
    int mWorstPoint = -1;
    double mWorstMiss = 0.0;
};

// Writes the keys of the reduced curve, based on the keys of the source.
class KeyWriter {
public:
    KeyWriter(const KFCurve& source, int first, int last)
        : mSource(source), mFirst(first), mLast(last), mEndsAutomatic(!IsNextDistant(source, last - 1))
    {
    }

    // Sets the key `index` of `curve`, based on the source key `from`. `next` is the index of the source key
    // that follows in the reduced curve.
    void operator()(KFCurve& curve, int index, int from, int next) const
    {
        const bool isAutomatic = from == mLast && mEndsAutomatic;
        const float right = isAutomatic     ? 0.0f
                            : from == mLast ? mSource.KeyGetLeftDerivative(from)
                                            : mSource.KeyGetRightDerivative(from);
        // If the last key has automatic tangents, it would interpret a left derivative as an adjustment of
        // its automatic slope, so use 0.
        const float nextLeft = next == mLast && mEndsAutomatic ? 0.0f : mSource.KeyGetLeftDerivative(next);
        const bool isSmooth = from == mFirst || mSource.KeyGetLeftDerivative(from) == right;
        const uint32_t mode = isAutomatic ? KFCURVE_TAN_AUTO
                              : isSmooth  ? KFCURVE_TAN_USER
                                          : KFCURVE_TAN_USER_BREAK;
        const KTime time = mSource.KeyGetTime(from);
        const float value = mSource.KeyGetValue(from);
        if (next != from + 1 || !IsNextDistant(mSource, from)) {
            curve.KeySet(index, time, value, KFCURVE_INTERP_CUBIC, mode, right, nextLeft);
        } else if (mSource.KeyGetInterpolation(from) == KFCURVE_INTERP_CONSTANT) {
            // No key was removed between this key and the next. Keep the constant interpolation or the
            // tangent weights, because a plain cubic segment has another shape.
            curve.KeySet(index, time, value, KFCURVE_INTERP_CONSTANT, mSource.KeyGetConstantMode(from));
        } else {
            curve.KeySet(index, time, value, KFCURVE_INTERP_CUBIC, mode, right, nextLeft,
                         mSource.KeyGetTangeantWeightMode(from), mSource.KeyGetRightTangeantWeight(from),
                         mSource.KeyGetLeftTangeantWeight(next));
        }
    }

private:
    const KFCurve& mSource;
    const int mFirst, mLast;
    // Whether the last key gets automatic tangents. After a long segment, the key keeps its slope instead,
    // because the slope affects the shape of the whole segment.
    const bool mEndsAutomatic;
};

template <typename... Curves>
void Synchronize(const KFCurveFilter& filter, Curves&&... curves)
{
    KFCurveFilterKeySync sync;
    sync.SetStartTime(filter.GetStartTime());
    sync.SetStopTime(filter.GetStopTime());
    sync.Apply(curves...);
}

}  // namespace

KFCurveFilterKeyReducer::KFCurveFilterKeyReducer() : KFCurveFilter("Bezier Fit/Key Reducer", kErrorTexts) {}

bool KFCurveFilterKeyReducer::Apply(KFCurve& curve)
{
    const int count = curve.KeyGetCount();
    if (count < 2) return Fail(eLeftUnchanged, "KeyReducer, No key were changed by filter.");
    const KTime start = std::max(GetStartTime(), curve.KeyGetTime(0));
    const KTime stop = std::min(GetStopTime(), curve.KeyGetTime(count - 1));
    if (stop <= start)
        return Fail(eLeftUnchanged, "KeyReducer, Invalid Time Span. No key were changed by filter.");

    KFCurve fit;
    fit.CopyFrom(curve, false);
    Subdivise(curve, curve.KeyFindPlace(start).mKey, curve.KeyFindPlace(stop).GetFirstKeyFrom(), fit);
    KFCurveUtils::Merge(curve, fit, curve);
    return true;
}

void KFCurveFilterKeyReducer::Subdivise(const KFCurve& source, int first, int last, KFCurve& fit)
{
    struct Stretch {
        int from, to;
        int depth;
        bool isDone;
    };
    std::vector<Stretch> stack{{first, last, 0, false}};
    std::vector<int> kept;
    const KeyWriter write(source, first, last);
    WorstKeySearch search(source, first, last);
    KFCurve segment;
    segment.ResizeKeyBuffer(2);
    while (!stack.empty()) {
        const auto [from, to, depth, isDone] = stack.back();
        stack.pop_back();
        if (isDone) {
            UpdateProgressInformation(source.KeyGetTime(from), source.KeyGetTime(to));
            continue;
        }
        int worst = -1;
        if (to - from > 1) {
            if (depth > 0 && depth < kProgressDepth) stack.push_back({from, to, depth, true});
            write(segment, 0, from, to);
            write(segment, 1, to, last);
            worst = search.FindMaxError(segment, from, to, mPrecision);
        }
        if (worst < 0) {
            kept.push_back(from);
        } else {
            stack.push_back({worst, to, depth + 1, false});
            stack.push_back({from, worst, depth + 1, false});
        }
    }
    kept.push_back(last);

    fit.ResizeKeyBuffer(int(kept.size()));
    for (size_t i = 0; i < kept.size(); ++i)
        write(fit, int(i), kept[i], kept[std::min(i + 1, kept.size() - 1)]);
}

bool KFCurveFilterKeyReducer::Apply(KFCurve** curves, int count)
{
    const bool result = KFCurveFilter::Apply(curves, count);
    if (mKeySync && count >= 2) Synchronize(*this, curves, count);
    return result;
}

bool KFCurveFilterKeyReducer::Apply(KFCurveNode& node, bool recursive)
{
    // Recursive calls must not synchronize keys: this is done only for the direct children of `node`.
    const bool keySync = std::exchange(mKeySync, false);
    bool result = true;
    KFCurve* angles[3];
    if (recursive && KFCurveGetQuaternionAngles(node, angles) && angles[0]->KeyGetCount() > 1) {
        if (!KFCurveReduceRotation(node, angles, GetStartTime(), GetStopTime(), mPrecision))
            Fail(eLeftUnchanged, "KeyReducer, No key were changed by filter.");
        if (KFCurve* curve = node.FCurveGet()) Apply(*curve);
    } else {
        result = KFCurveFilter::Apply(node, recursive);
    }
    mKeySync = keySync;
    if (keySync && node.GetCount() >= 2) Synchronize(*this, node, recursive);
    return result;
}

void KFCurveFilterKeyReducer::Reset()
{
    mPrecision = 1.0;
    mKeySync = false;
    KFCurveFilter::Reset();
}

}  // namespace zemsdk_vq_infra
