#include "zemfilesdk/animation/constant_key_reducer.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged"};

// So many keys on either side of a key must be level with it.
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

// Deletes runs of keys from the end of a curve towards its start. Deleting moves all keys behind, so those
// that no longer matter wait aside until `Finish`.
class RunRemover {
public:
    explicit RunRemover(KFCurve& curve) : mCurve(curve), mModification(curve) {}

    void Remove(int first, int last, const Band& band)
    {
        const int end = last + 1 + kKeysThatMatter, count = mCurve.KeyGetCount();
        if (count - end > kKeysWorthMoving) {
            for (int i = count; i-- > end;) mAside.push_back(mCurve.KeyGet(i));
            mCurve.Delete(end, count - 1);
        }
        if (first > 0 && last + 1 < count) mGaps.push_back({mCurve.KeyGetTime(first - 1), band});
        mCurve.Delete(first, last);
    }

    void Finish()
    {
        mCurve.ResizeKeyBuffer(mCurve.KeyGetCount() + int(mAside.size()));
        for (auto key = mAside.rbegin(); key != mAside.rend(); ++key)
            mCurve.KeySet(mCurve.KeyGetCount(), *key);

        // Only now do automatic keys have the neighbours that they take their slopes from.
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

    // A slope that was nothing between two frames adds up over minutes.
    bool BendsOut(int index, const Band& band) const
    {
        if (!mCurve.KeyGet(index).IsCubic()) return false;
        // Weights move the peaks, but never past the control values.
        if (mCurve.KeyGetTangeantWeightMode(index) != 0) {
            const auto getControl = [&](int key, const KFCurveTangeantInfo& side, double seconds) {
                return float(mCurve.KeyGetValue(key) + side.mDerivative * side.mWeight * seconds);
            };
            const double seconds = KFCurveGetSeconds(mCurve.KeyGetTime(index), mCurve.KeyGetTime(index + 1));
            return !band.Holds(getControl(index, mCurve.KeyGetRightDerivativeInfo(index), seconds)) ||
                   !band.Holds(getControl(index + 1, mCurve.KeyGetLeftDerivativeInfo(index + 1), -seconds));
        }
        float peaks[2];
        const int count = mCurve.FindPeaks(index, peaks[0], peaks[1]);
        return std::any_of(peaks, peaks + count, [&](float peak) { return !band.Holds(peak); });
    }

    void Straighten(int index)
    {
        const float left = mCurve.KeyGetLeftDerivative(index);
        mCurve.KeySetInterpolation(index, KFCURVE_INTERP_LINEAR);
        // What the key before holds for this side may have another meaning now.
        if (mCurve.KeyGetLeftDerivative(index) != left) mCurve.KeySetLeftDerivative(index, left);
    }

    KFCurve& mCurve;
    const KFCurveModification mModification;
    std::vector<KFCurveKey> mAside;  // The last key first.
    std::vector<Gap> mGaps;          // The last gap first.
};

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
    // The keys at both ends say how long a repetition is.
    if (curve.GetPreExtrapolation() != KFCURVE_EXTRAP_CONSTANT ||
        curve.GetPostExtrapolation() != KFCURVE_EXTRAP_CONSTANT) {
        lowest = std::max(lowest, 1);
        highest = std::min(highest, count - 2);
    }

    RunRemover remover(curve);
    for (int index = highest; index >= lowest; --index) {
        const int last = index;
        const Band band(curve.KeyGetValue(last), mSettings.mValueTolerance);
        while (index >= lowest && IsFlatAround(curve, index, band, mSettings.mKeepNotPureAutoKeys)) --index;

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
    return true;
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
