#include "zemfilesdk/animation/key_reducer.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>
#include <vector>

#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/curve_utilities.h"
#include "zemfilesdk/animation/key_sync.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged"};

// Stretches nested deeper than this are too small to tell of.
constexpr int kProgressDepth = 10;

struct ValueRange {
    double low, high;
};

ValueRange Join(const ValueRange& a, const ValueRange& b)
{
    return {std::min(a.low, b.low), std::max(a.high, b.high)};
}

// Finds the key that a cubic segment misses most.
//
// On steps and zigzags that key lies next to an end, time after time, and a look at every key would make the
// fit quadratic. So the keys are grouped in a tree that knows the values of each group, and groups that can't
// hold the worst key are passed over.
class WorstKeySearch {
public:
    WorstKeySearch(const KFCurve& source, int first, int last) : mSource(source), mOrigin(first)
    {
        std::vector<ValueRange> level(size_t((last - first) >> kLeafShift) + 1, {INFINITY, -INFINITY});
        for (int i = first; i <= last; ++i) {
            const double value = source.KeyGetValue(i);
            ValueRange& group = level[size_t((i - first) >> kLeafShift)];
            group =
                Join(group, std::isnan(value) ? ValueRange{-INFINITY, INFINITY} : ValueRange{value, value});
        }
        for (mLevels.push_back(level); level.size() > 1; mLevels.push_back(level)) {
            for (size_t i = 0; i < level.size(); i += 2)
                level[i / 2] = Join(level[i], level[std::min(i + 1, level.size() - 1)]);
            level.resize((level.size() + 1) / 2);
        }
    }

    // The first of the keys between two others that `segment`, a curve of two keys at their times, misses
    // most; -1 when it misses none by more than the precision.
    int FindMaxError(const KFCurve& segment, int from, int to, double precision)
    {
        mSegment = &segment;
        mFirst = from + 1 - mOrigin;
        mLast = to - 1 - mOrigin;
        mWorstKey = -1;
        mWorstMiss = std::abs(precision);
        mPoints[0] = segment.KeyGetValue(0);
        mPoints[1] = segment.KeyGetRightBezierTangeant(0);
        mPoints[2] = segment.KeyGetLeftBezierTangeant(1);
        mPoints[3] = segment.KeyGetValue(1);

        int level = 0;
        while (mFirst >> (kLeafShift + level) != mLast >> (kLeafShift + level)) ++level;
        Search(level, mFirst >> (kLeafShift + level));
        return mWorstKey;
    }

private:
    static constexpr int kLeafShift = 4;

    struct Group {
        int index;
        int firstKey, lastKey;  // Of the source, as far as they are searched.
    };

    Group GetGroup(int level, int index) const
    {
        const int shift = kLeafShift + level;
        const int last = int(std::min<int64_t>((int64_t(index + 1) << shift) - 1, mLast));
        return {index, mOrigin + std::max(index << shift, mFirst), mOrigin + last};
    }

    void Search(int level, int index)
    {
        if (level == 0) return Scan(GetGroup(0, index));

        // The likelier half first: what it finds may rule out the other one.
        std::pair<double, Group> halves[2];
        for (int i = 0; i < 2; ++i) {
            const Group half = GetGroup(level - 1, 2 * index + i);
            halves[i] = {half.firstKey <= half.lastKey ? GetLargestMiss(level - 1, half) : -1.0, half};
        }
        if (halves[1].first > halves[0].first) std::swap(halves[0], halves[1]);
        for (const auto& [miss, half] : halves) {
            if (IsWorse(miss, half.firstKey)) Search(level - 1, half.index);
        }
    }

    void Scan(const Group& group)
    {
        for (int key = group.firstKey; key <= group.lastKey; ++key) {
            double miss =
                std::abs(double(mSegment->Evaluate(mSource.KeyGetTime(key))) - mSource.KeyGetValue(key));
            // What can't be measured isn't thrown away.
            if (std::isnan(miss)) miss = INFINITY;
            if (!IsWorse(miss, key)) continue;
            mWorstMiss = miss;
            mWorstKey = key;
        }
    }

    bool IsWorse(double miss, int key) const
    {
        return miss > mWorstMiss || (miss == mWorstMiss && key < mWorstKey);
    }

    // No key of the group is missed by more. A piece of a Bezier curve stays between its own control values.
    double GetLargestMiss(int level, const Group& group) const
    {
        if (!std::isfinite(mPoints[0] + mPoints[1] + mPoints[2] + mPoints[3])) return INFINITY;
        const double from = GetFraction(group.firstKey), to = GetFraction(group.lastKey);
        const auto [low, high] = std::minmax({GetBlossom(from, from, from), GetBlossom(from, from, to),
                                              GetBlossom(from, to, to), GetBlossom(to, to, to)});
        // Evaluation rounds to floats at every step, but never past the control values of the whole.
        const auto [lowest, highest] = std::minmax({mPoints[0], mPoints[1], mPoints[2], mPoints[3]});
        const double rounding = 4 * FLT_EPSILON * std::max(std::abs(lowest), std::abs(highest));
        const ValueRange& values = mLevels[size_t(level)][size_t(group.index)];
        return std::max(std::min(high + rounding, highest) - values.low,
                        values.high - std::max(low - rounding, lowest));
    }

    double GetFraction(int key) const
    {
        const KTime start = mSegment->KeyGetTime(0);
        return KFCurveGetSeconds(start, mSource.KeyGetTime(key)) /
               KFCurveGetSeconds(start, mSegment->KeyGetTime(1));
    }

    double GetBlossom(double u, double v, double w) const
    {
        const auto blend = [](double a, double b, double at) { return a + (b - a) * at; };
        const double a = blend(mPoints[0], mPoints[1], u), b = blend(mPoints[1], mPoints[2], u),
                     c = blend(mPoints[2], mPoints[3], u);
        return blend(blend(a, b, v), blend(b, c, v), w);
    }

    const KFCurve& mSource;
    const int mOrigin;
    std::vector<std::vector<ValueRange>> mLevels;  // Each with groups twice as large as the one before.

    const KFCurve* mSegment = nullptr;
    double mPoints[4] = {};
    int mFirst = 0, mLast = 0;  // Counted from the origin.
    int mWorstKey = -1;
    double mWorstMiss = 0.0;
};

// Makes keys of a fit from those of its source.
struct KeyWriter {
    // The key `from` becomes one that leads to the key `next`.
    void operator()(KFCurve& curve, int index, int from, int next) const
    {
        const float right = from == mLast ? 0.0f : mSource.KeyGetRightDerivative(from);
        // The last key is automatic, and would read a slope stored for it as an auto value.
        const float nextLeft = next == mLast ? 0.0f : mSource.KeyGetLeftDerivative(next);
        const bool isSmooth = from == mFirst || mSource.KeyGetLeftDerivative(from) == right;
        const uint32_t mode = from == mLast ? KFCURVE_TAN_AUTO
                              : isSmooth    ? KFCURVE_TAN_USER
                                            : KFCURVE_TAN_USER_BREAK;
        curve.KeySet(index, mSource.KeyGetTime(from), mSource.KeyGetValue(from), KFCURVE_INTERP_CUBIC, mode,
                     right, nextLeft);
    }

    const KFCurve& mSource;
    int mFirst, mLast;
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
    const KeyWriter write{source, first, last};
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
    // The nodes below don't synchronise on their own.
    const bool keySync = std::exchange(mKeySync, false);
    const bool result = KFCurveFilter::Apply(node, recursive);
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
