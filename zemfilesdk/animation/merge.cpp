#include "zemfilesdk/animation/merge.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>

#include "zemfilesdk/animation/curve_node_p.h"
#include "zemfilesdk/animation/layer_values_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr uint64_t kMergeStep = KTime::kSecondTicks / 120;

/// If a single constant key can represent all layers at `time`, returns the constant mode of this key.
/// Returns nothing if two keys are necessary.
std::optional<uint32_t> FindCommonMode(KFCurveLayerKeys& keys, KTime time)
{
    bool isOnKeys = true, hasHold = false, hasNext = false;
    for (KFCurveLayerKeys::Curve& entry : keys.GetCurves()) {
        const KFCurvePlace place = entry.mCurve->KeyFindPlace(time, &entry.mHint);
        if (place.IsOnKey()) {
            (entry.mCurve->KeyGetConstantMode(place.mKey) == KFCURVE_CONST_NEXT ? hasNext : hasHold) = true;
        } else {
            isOnKeys = false;
        }
    }
    if (hasNext && !hasHold && isOnKeys) return KFCURVE_CONST_NEXT;
    if (hasHold && !hasNext) return KFCURVE_CONST_HOLD;
    return std::nullopt;
}

/// A curve to which keys are added in the order of their times.
///
/// An insertion moves all later keys, which would be slow for a long curve. So the keys of a long curve are
/// inserted into a copy, which always ends a few keys after the current time. `Finish` copies the result to
/// the original, with a single event.
class GrowingCurve {
public:
    explicit GrowingCurve(KFCurve& curve) : mCurve(curve), mOldCount(curve.KeyGetCount())
    {
        if (mOldCount > kLongCurve) mCopy.emplace().CopyFrom(curve, false);
    }

    /// Returns the curve to which keys can be added at `time`. For a long curve, this is the copy, which gets
    /// all keys that can affect its shape at `time`.
    KFCurve& Reach(KTime time)
    {
        if (!mCopy) return mCurve;
        while (mCopied < mOldCount &&
               (mCopied < kKeysAhead || mCurve.KeyGetTime(mCopied - kKeysAhead) <= time)) {
            KFCurveReserveAhead(*mCopy).KeyAppend(mCurve.KeyGetTime(mCopied), &mCurve, mCopied);
            ++mCopied;
        }
        return KFCurveReserveAhead(*mCopy);
    }

    /// Replaces the keys of a long curve with those of its copy.
    void Finish()
    {
        if (!mCopy) return;
        const KFCurveModification modification(mCurve);
        mCurve.CopyFrom(Reach(KFCURVE_INFINITE_TIME));
        mCurve.CallbackAddEvent(KFCURVE_EVENT_KEYS_VALUE, -1);
    }

private:
    static constexpr int kLongCurve = 500;
    // The number of keys that the copy contains after the current time. This is more than enough, because
    // only the next two keys affect an insertion.
    static constexpr int kKeysAhead = 4;

    KFCurve& mCurve;
    const int mOldCount;
    std::optional<KFCurve> mCopy;
    int mCopied = 0;
};

struct FidelitySettings {
    double mTolerance;
    int mSubdivisions;
    bool mBreakTangents;
    KTime mStep;
    double mBreakTolerance;
};

/// Adds keys to the first curve where it differs from its reference, and to the other curves at the same
/// times.
class Refinement {
public:
    explicit Refinement(const FidelitySettings& settings) : mSettings(settings) {}

    void Add(KFCurve& curve, const KFCurve& reference) { mChannels.emplace_back(curve, reference); }

    void Run()
    {
        GrowingCurve& growing = mChannels.front().mCurve;
        const KFCurve& curve = growing.Reach(KFCURVE_MINUS_INFINITE_TIME);
        for (int key = 1; key < curve.KeyGetCount(); ++key) {
            growing.Reach(curve.KeyGetTime(key));
            Refine(curve.KeyGetTime(key - 1), curve.KeyGetTime(key));
        }
        if (!mHasInserted) return;
        for (Channel& channel : mChannels) channel.mCurve.Finish();
    }

private:
    struct Channel {
        Channel(KFCurve& curve, const KFCurve& reference) : mCurve(curve), mReference(reference) {}

        GrowingCurve mCurve;
        const KFCurve& mReference;
    };

    void Refine(KTime start, KTime stop)
    {
        if (start >= stop) return;
        const uint64_t ticks = KFCurveGetTicks(start, stop) / uint64_t(mSettings.mSubdivisions);
        if (ticks <= kMergeStep) return;
        const KTime part{int64_t(ticks)};
        Channel& first = mChannels.front();
        KTime from = start;
        for (int i = 1; i < mSettings.mSubdivisions; ++i, from += part) {
            const KTime time = from + part;
            const double value = first.mCurve.Reach(time).Evaluate(time);
            if (!(std::abs(value - first.mReference.Evaluate(time)) > mSettings.mTolerance)) continue;
            for (Channel& channel : mChannels) Insert(channel, time);
            Refine(from, time);
            if (i == mSettings.mSubdivisions - 1) Refine(time, time + part);
        }
    }

    void Insert(Channel& channel, KTime time)
    {
        KFCurve& curve = channel.mCurve.Reach(time);
        const int key = curve.KeyInsert(time);
        curve.KeySetValue(key, channel.mReference.Evaluate(time));
        if (mSettings.mBreakTangents && mSettings.mStep > KTime(0))
            KFCurveBreakTangent(curve, key, channel.mReference, mSettings.mStep, mSettings.mBreakTolerance);
        mHasInserted = true;
    }

    const FidelitySettings mSettings;
    std::deque<Channel> mChannels;
    bool mHasInserted = false;
};

}  // namespace

void KFCURVE_ConstantCurveMerge(KFCurveNode* destination, KFCurveNode* source, KTime start, KTime stop)
{
    if (!destination || !source) return;
    KFCurveLayerValues layers(*source, KFCurveListLayers(*source));
    KFCurveLayerKeys keys(*source);
    const std::vector<KFCurveNode*> channels = KFCurveMatchChannels(*source, *destination);
    const auto addKeys = [&](KTime time, uint32_t mode) {
        const std::vector<double>& values = layers.Combine(time);
        for (size_t i = 0; i < channels.size(); ++i) {
            KFCurve* curve = channels[i] ? channels[i]->FCurveGet() : nullptr;
            if (!curve) continue;
            KFCurveKey key;
            key.Set(time, float(values[i]), KFCURVE_INTERP_CONSTANT, mode);
            curve->KeyAdd(time, key);
        }
    };

    // If no layer has a key at or after `start`, add a key just before `start`, so that the span gets the
    // last values of the layers.
    std::optional<KTime> time = keys.FindFrom(start).value_or(KFCurveMoveTime(start, KTime(-1)));
    while (time && *time <= stop) {
        const std::optional<uint32_t> mode = FindCommonMode(keys, *time);
        const std::optional<KTime> next = keys.FindAfter(*time);
        addKeys(*time, mode.value_or(KFCURVE_CONST_HOLD));
        if (!mode) {
            const uint64_t room = KFCurveGetTicks(*time, next.value_or(KFCURVE_INFINITE_TIME)) / 2;
            if (room > 0) addKeys(*time + KTime(int64_t(std::min(room, kMergeStep))), KFCURVE_CONST_HOLD);
        }
        time = next;
    }
}

void KFCURVE_IncreaseFidelity(KFCurveNode* node, KFCurveNode* reference, double tolerance, int subdivisions,
                              bool breakTangents, KTime step, double breakTolerance, bool syncChannels,
                              KArrayTemplate<KFCurve*>* otherCurves,
                              KArrayTemplate<KFCurve*>* otherReferences)
{
    if (!node || !reference || node->GetCount() != reference->GetCount() || subdivisions < 2) return;
    if (KFCurve* curve = node->FCurveGet()) {
        if (!reference->FCurveGet()) return;
        Refinement refinement({tolerance, subdivisions, breakTangents, step, breakTolerance});
        refinement.Add(*curve, *reference->FCurveGet());
        if (syncChannels && otherCurves && otherReferences) {
            for (int i = 0; i < std::min(otherCurves->GetCount(), otherReferences->GetCount()); ++i) {
                KFCurve *other = (*otherCurves)[i], *otherReference = (*otherReferences)[i];
                if (other && otherReference) refinement.Add(*other, *otherReference);
            }
        }
        refinement.Run();
        return;
    }
    for (int i = 0, count = node->GetCount(); i < count; ++i) {
        KArrayTemplate<KFCurve*> curves, references;
        for (int j = 0; syncChannels && j < count; ++j) {
            if (j == i) continue;
            curves.Add(node->Get(j)->FCurveGet());
            references.Add(reference->Get(j)->FCurveGet());
        }
        KFCURVE_IncreaseFidelity(node->Get(i), reference->Get(i), tolerance, subdivisions, breakTangents,
                                 step, breakTolerance, syncChannels, &curves, &references);
    }
}

}  // namespace zemsdk_vq_infra
