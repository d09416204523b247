#include "zemfilesdk/animation/constant_key_reducer.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <string_view>
#include <utility>
#include <vector>

#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged"};

// A key can be removed only if this many keys on each side of it have nearly the same value.
constexpr int kWindow = 2;

struct Band {
    Band(double value, double tolerance) : mLow(float(value - tolerance)), mHigh(float(value + tolerance)) {}
    bool Holds(float value) const { return value >= mLow && value <= mHigh; }

    float mLow, mHigh;
};

bool HasPlainTangents(const KFCurve& curve, int index, bool mustBeAutomatic)
{
    if (curve.KeyGetInterpolation(index) != KFCURVE_INTERP_CUBIC) return true;
    if (mustBeAutomatic) return curve.IsKeyInterpolationPureCubicAuto(index);
    return curve.KeyGetLeftAuto(index) == 0.0f && curve.KeyGetRightAuto(index) == 0.0f;
}

bool IsFlatAround(const KFCurve& curve, int index, const Band& band, bool mustBeAutomatic)
{
    const int last = std::min(index + kWindow, curve.KeyGetCount() - 1);
    for (int i = std::max(index - kWindow, 0); i <= last; ++i) {
        if (!band.Holds(curve.KeyGetValue(i)) || !HasPlainTangents(curve, i, mustBeAutomatic)) return false;
    }
    return true;
}

// A range that contains all values of a curve between the key `index` and the next key. In cubic segments,
// the range can be too large, because it includes the Bezier control points. If `index` is -1, the range
// contains only the value of the first key. If it is the last key, the range contains only the value of this
// key.
struct Hull {
    Hull(const KFCurve& curve, int index)
    {
        const int last = curve.KeyGetCount() - 1;
        mLow = mHigh = last < 0 ? curve.GetValue() : curve.KeyGetValue(std::max(index, 0));
        if (index < 0 || index >= last) return;
        const double start = curve.KeyGetValue(index), end = curve.KeyGetValue(index + 1);
        Add(end);
        if (!curve.KeyGet(index).IsCubic()) return;
        const double seconds = KFCurveGetSeconds(curve.KeyGetTime(index), curve.KeyGetTime(index + 1));
        Add(start + curve.KeyGetRightDerivative(index) * curve.KeyGetRightTangeantWeight(index) * seconds);
        Add(end -
            curve.KeyGetLeftDerivative(index + 1) * curve.KeyGetLeftTangeantWeight(index + 1) * seconds);
    }

    void Add(double value)
    {
        mLow = std::min(mLow, value);
        mHigh = std::max(mHigh, value);
    }

    double mLow, mHigh;
};

// Removes runs of adjacent keys, starting with the last run. Each removal moves all later keys in memory,
// which is slow if there are many. So keys that don't affect the remaining runs are stored separately until
// `Finish` puts them back.
class RunRemover {
public:
    explicit RunRemover(KFCurve& curve) : mCurve(curve) {}

    void Remove(int first, int last, const Band& band)
    {
        const int end = last + 1 + kKeysThatMatter, count = mCurve.KeyGetCount();
        if (count - end > kKeysWorthMoving) {
            for (int i = count; i-- > end;) mLaterKeys.push_back(mCurve.KeyGet(i));
            mCurve.Delete(end, count - 1);
        }
        if (first > 0 && last + 1 < count) mGaps.push_back({mCurve.KeyGetTime(first - 1), band});
        mCurve.Delete(first, last);
    }

    void Finish()
    {
        mCurve.ResizeKeyBuffer(mCurve.KeyGetCount() + int(mLaterKeys.size()));
        for (auto key = mLaterKeys.rbegin(); key != mLaterKeys.rend(); ++key)
            mCurve.KeySet(mCurve.KeyGetCount(), *key);

        // Automatic slopes depend on the adjacent keys, so check them after all keys are back in the curve.
        int hint = 0;
        for (auto gap = mGaps.rbegin(); gap != mGaps.rend(); ++gap) {
            const int index = mCurve.KeyFindPlace(gap->mStart, &hint).mKey;
            if (BendsOut(index, gap->mBand)) Straighten(index);
        }
    }

private:
    static constexpr int kKeysThatMatter = kWindow + 1;
    static constexpr int kKeysWorthMoving = 64;

    struct Gap {
        KTime mStart;
        Band mBand;
    };

    // Whether the curve leaves the permitted range of values (`band`) somewhere between a key and the next
    // one. The removed keys have left a long gap there, in which even a tiny slope can add up to a large
    // change.
    bool BendsOut(int index, const Band& band) const
    {
        if (!mCurve.KeyGet(index).IsCubic()) return false;
        // `FindPeaks` ignores the weights of tangents. So if there are weights, check the values of the
        // Bezier control points instead: the curve never goes beyond them.
        if (mCurve.KeyGetTangeantWeightMode(index) != 0) {
            const Hull hull(mCurve, index);
            return !band.Holds(float(hull.mLow)) || !band.Holds(float(hull.mHigh));
        }
        float peaks[2];
        const int count = mCurve.FindPeaks(index, peaks[0], peaks[1]);
        return std::any_of(peaks, peaks + count, [&](float peak) { return !band.Holds(peak); });
    }

    void Straighten(int index)
    {
        const float left = mCurve.KeyGetLeftDerivative(index);
        mCurve.KeySetInterpolation(index, KFCURVE_INTERP_LINEAR);
        // The previous key stores the left slope of this key, either directly or relative to the adjacent
        // keys. Which of the two depends on the interpolation of this key. So the new interpolation can
        // change the left slope, which has to be restored.
        if (mCurve.KeyGetLeftDerivative(index) != left) mCurve.KeySetLeftDerivative(index, left);
    }

    KFCurve& mCurve;
    std::vector<KFCurveKey> mLaterKeys;  // Stored until `Finish`. The last key comes first.
    std::vector<Gap> mGaps;              // The last gap comes first.
};

// Whether the reduced curve differs by more than `limit` from a segment of the old curve. `hull` contains all
// values that the reduced curve has during this segment.
bool HasDeviation(const KFCurve& old, int segment, const KFCurve& curve, const Hull& hull, double limit)
{
    const Hull oldHull(old, segment);
    const double rounding = 2 * FLT_EPSILON * std::max(std::abs(hull.mLow), std::abs(hull.mHigh));
    if (std::max(oldHull.mHigh - hull.mLow, hull.mHigh - oldHull.mLow) <= limit + rounding) return false;

    // Compare the curves at samples. Between two samples, the difference can be slightly greater, so the
    // limit for the samples is lower.
    constexpr int kSteps = 32;
    constexpr double kMargin = 0.98;
    const KTime start = old.KeyGetTime(segment);
    const uint64_t step = KFCurveGetTicks(start, old.KeyGetTime(segment + 1)) / kSteps;
    KTime time = start;
    for (int i = 1; i < kSteps; ++i) {
        time += KTime(int64_t(step));
        if (std::abs(double(curve.Evaluate(time)) - old.Evaluate(time)) > kMargin * limit + rounding)
            return true;
    }
    return false;
}

// Returns the segments of the old curve from which the reduced curve differs by more than `limit`. Such
// differences can occur even if all removed keys had the same value: if two remaining keys are close together
// but have different values, the curve is steep there. This slope can also bend the long segment next to
// them.
std::vector<int> FindDeviatingSegments(const KFCurve& old, const KFCurve& curve, double limit)
{
    const int last = old.KeyGetCount() - 1;
    std::vector<bool> isKept(size_t(last + 1));
    for (int i = 0, kept = 0; i <= last && kept < curve.KeyGetCount(); ++i) {
        isKept[size_t(i)] = old.KeyGetTime(i) == curve.KeyGetTime(kept);
        kept += isKept[size_t(i)];
    }

    // If the curve continues before its first key with the slope of this key, even a small change of the
    // slope has a large effect at distant times. So report the first segment if the slope has changed.
    std::vector<int> deviatingSegments;
    if (old.GetPreExtrapolation() == KFCURVE_EXTRAP_KEEP_SLOPE &&
        curve.KeyGetRightDerivative(0) != old.KeyGetRightDerivative(0) && !isKept[1])
        deviatingSegments.push_back(0);

    int index = -1;
    Hull hull(curve, index);
    for (int i = 0; i < last; ++i) {
        index += isKept[size_t(i)];
        if (isKept[size_t(i)] && isKept[size_t(i + 1)] &&
            curve.KeyGetRightDerivative(index) == old.KeyGetRightDerivative(i) &&
            curve.KeyGetLeftDerivative(index + 1) == old.KeyGetLeftDerivative(i + 1))
            continue;
        if (isKept[size_t(i)]) hull = Hull(curve, index);
        if (HasDeviation(old, i, curve, hull, limit)) deviatingSegments.push_back(i);
    }

    if (old.GetPostExtrapolation() == KFCURVE_EXTRAP_KEEP_SLOPE &&
        curve.KeyGetLeftDerivative(curve.KeyGetCount() - 1) != old.KeyGetLeftDerivative(last) &&
        !isKept[size_t(last - 1)])
        deviatingSegments.push_back(last - 1);
    return deviatingSegments;
}

}  // namespace

KFCurveFilterConstantKeyReducer::KFCurveFilterConstantKeyReducer()
    : KFCurveFilter("Constant Key Reducer", kErrorTexts)
{
}

bool KFCurveFilterConstantKeyReducer::Apply(KFCurve& curve)
{
    const int count = curve.KeyGetCount();
    if (count == 0) return Fail(eNoKey, "ConstantKeyReducer, No key to be filtered.");
    if (curve.KeyFindPlace(GetStartTime()).GetFirstKeyFrom() > curve.KeyFindPlace(GetStopTime()).mKey)
        return true;

    const int margin = mSettings.mKeepFirstAndLastKeys ? 1 : 0;
    int lowest = GetStartKey(curve) + margin, highest = GetStopKey(curve) - margin;
    // Keep the first and the last key, because the extrapolation depends on them. For example, they determine
    // the duration of a repetition.
    if (curve.GetPreExtrapolation() != KFCURVE_EXTRAP_CONSTANT ||
        curve.GetPostExtrapolation() != KFCURVE_EXTRAP_CONSTANT) {
        lowest = std::max(lowest, 1);
        highest = std::min(highest, count - 2);
    }

    // If the reduced curve differs too much from the old one in some segments, try again and keep the keys
    // around them. Each attempt keeps more keys, so that a few attempts are enough.
    const KFCurveModification modification(curve);
    const KFCurve old(curve);
    std::vector<bool> isSpared(size_t(count), false);
    for (int64_t reach = 1;; reach *= 2) {
        RemoveRuns(curve, lowest, highest, isSpared);
        if (curve.KeyGetCount() == count) return true;
        const std::vector<int> deviatingSegments =
            FindDeviatingSegments(old, curve, 2 * mSettings.mValueTolerance);
        if (deviatingSegments.empty()) return true;

        int64_t key = 0;
        for (const int segment : deviatingSegments) {
            const int64_t end = std::min<int64_t>(segment + 2 + reach, count);
            for (key = std::max(key, segment - reach); key < end; ++key) isSpared[size_t(key)] = true;
        }
        curve.CopyFrom(old, true);
    }
}

void KFCurveFilterConstantKeyReducer::RemoveRuns(KFCurve& curve, int lowest, int highest,
                                                 const std::vector<bool>& isSpared) const
{
    RunRemover remover(curve);
    for (int index = highest; index >= lowest; --index) {
        const int last = index;
        const Band band(curve.KeyGetValue(last), mSettings.mValueTolerance);
        while (index >= lowest && !isSpared[size_t(index)] &&
               IsFlatAround(curve, index, band, mSettings.mKeepNotPureAutoKeys))
            --index;

        if (last - index < curve.KeyGetCount()) {
            if (index < last) remover.Remove(index + 1, last, band);
        } else if (!mSettings.mKeepOneKey) {
            curve.SetValue(curve.KeyGetValue(0));
            curve.KeyClear();
        } else if (last > 0) {
            curve.Delete(1, last);
        }
    }
    remover.Finish();
}

bool KFCurveFilterConstantKeyReducer::Apply(KFCurveNode& node, bool recursive)
{
    if (node.GetUseQuaternion() || KFCURVE_IsAllSameInterpolation(&node, KFCURVE_INTERP_CONSTANT, false))
        return false;

    const struct {
        std::string_view shortName, name;
        double threshold;
    } channels[] = {
        {"R", "Lcl Rotation", mSettings.mRotationThreshold},
        {"S", "Lcl Scaling", mSettings.mScalingThreshold},
        {"T", "Lcl Translation", mSettings.mTranslationThreshold},
    };
    const auto channel = std::find_if(std::begin(channels), std::end(channels), [&](const auto& row) {
        const auto matches = [&](const KFCurveNode* other) {
            return other && (other->GetName() == row.shortName || other->GetName() == row.name);
        };
        return matches(&node) || matches(node.GetParent());
    });
    const double threshold = channel != std::end(channels) ? channel->threshold : mSettings.mDefaultThreshold;

    const double derivativeTolerance = std::exchange(mSettings.mDerivativeTolerance, threshold);
    const double valueTolerance = std::exchange(mSettings.mValueTolerance, threshold);
    const bool result = KFCurveFilter::Apply(node, recursive);
    mSettings.mDerivativeTolerance = derivativeTolerance;
    mSettings.mValueTolerance = valueTolerance;
    return result;
}

void KFCurveFilterConstantKeyReducer::Reset()
{
    mSettings = Settings();
    KFCurveFilter::Reset();
}

}  // namespace zemsdk_vq_infra
