#include "zemfilesdk/animation/key_sync.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged", "Multiple key count", "Unsynched keys",
                                   "Too many curves"};
constexpr char kUnchangedText[] = "KeySyncFilter, No key were changed by filter.";
constexpr char kTooManyText[] = "KeySyncFilter, Curve count is too mush. No support above 20 curves..";

std::vector<KFCurve*> GetChildCurves(const KFCurveNode& node)
{
    std::vector<KFCurve*> curves;
    for (int i = 0; i < node.GetCount(); ++i) {
        if (KFCurve* curve = node.Get(i)->FCurveGet()) curves.push_back(curve);
    }
    return curves;
}

// Returns the times from `start` to `stop` at which any of the curves has a key, in ascending order.
std::vector<KTime> GetKeyTimes(KFCurve* const* curves, int count, KTime start, KTime stop)
{
    std::vector<KTime> times;
    for (int i = 0; i < count; ++i) {
        const KFCurve& curve = *curves[i];
        const auto known = std::ptrdiff_t(times.size());
        const int end = curve.KeyFindPlace(stop).GetFirstKeyAfter();
        for (int k = curve.KeyFindPlace(start).GetFirstKeyFrom(); k < end; ++k)
            times.push_back(curve.KeyGetTime(k));
        std::inplace_merge(times.begin(), times.begin() + known, times.end());
        times.erase(std::unique(times.begin(), times.end()), times.end());
    }
    return times;
}

// Inserts keys at the times where the curve has none.
//
// Inserting a key moves all later keys in memory, which would be slow for a long curve. So the keys are
// inserted into a copy, to which the old keys are appended only as needed. At each insertion, the copy ends
// two keys after the new key: `KeyInsert` reads no later keys.
void InsertKeys(KFCurve& curve, const std::vector<KTime>& times)
{
    constexpr int kKeysAhead = 2;
    const int count = curve.KeyGetCount();
    KFCurve work;
    work.CopyFrom(curve, false);
    work.ResizeKeyBuffer(std::max(count, int(times.size())));
    int copied = 0;
    const auto copyUpTo = [&](int end) {
        for (; copied < std::min(end, count); ++copied)
            work.KeyAppend(curve.KeyGetTime(copied), &curve, copied);
    };

    int hint = 0, workHint = 0;
    for (const KTime time : times) {
        const KFCurvePlace place = curve.KeyFindPlace(time, &hint);
        if (place.IsOnKey()) continue;
        copyUpTo(place.GetFirstKeyAfter() + kKeysAhead);
        const float value = curve.Evaluate(time, &hint);
        // Before the first key, extrapolation can depend on all keys, but the copy doesn't contain them yet.
        // Set the value as a candidate, so that `KeyInsert` uses it.
        if (count > 0 && time < work.KeyGetTime(0)) work.CandidateSet(time, value);
        work.KeySetValue(work.KeyInsert(time, &workHint), value);
    }
    if (work.KeyGetCount() == copied) return;
    copyUpTo(count);

    // The keys stay sorted while they are overwritten one by one: inserted keys only move others to higher
    // indexes, so the new key at an index is never later than the old one.
    const int firstChanged = std::max(curve.KeyFindPlace(times.front()).GetLastKeyBefore() - 1, 0);
    curve.ResizeKeyBuffer(work.KeyGetCount());
    for (int i = firstChanged; i < work.KeyGetCount(); ++i) curve.KeySet(i, &work, i);
}

}  // namespace

KFCurveFilterKeySync::KFCurveFilterKeySync() : KFCurveFilter("FCurve Key Synchronizer", kErrorTexts) {}

bool KFCurveFilterKeySync::NeedApply(KFCurve&)
{
    return Fail(eLeftUnchanged, kUnchangedText);
}

bool KFCurveFilterKeySync::NeedApply(KFCurve** curves, int count)
{
    for (int i = 1; i < count; ++i) {
        if (curves[i]->KeyGetCount() == curves[0]->KeyGetCount()) continue;
        Fail(eMultipleKeyCount, "KeySyncFilter, Key count is different in the Curves to be filtered.");
        return true;
    }
    for (int i = 1; i < count; ++i) {
        for (int k = 0; k < curves[0]->KeyGetCount(); ++k) {
            if (curves[i]->KeyGetTime(k) == curves[0]->KeyGetTime(k)) continue;
            Fail(eUnsynchedKeys, "KeySyncFilter, keys are not synchronized.");
            return true;
        }
    }
    return false;
}

bool KFCurveFilterKeySync::NeedApply(KFCurveNode& node, bool)
{
    if (node.GetCount() > kMaxCurveCount) return Fail(eTooManyCurves, kTooManyText);
    std::vector<KFCurve*> curves = GetChildCurves(node);
    return NeedApply(curves.data(), int(curves.size()));
}

bool KFCurveFilterKeySync::Apply(KFCurve&)
{
    return Fail(eLeftUnchanged, kUnchangedText);
}

bool KFCurveFilterKeySync::Apply(KFCurve** curves, int count)
{
    if (count < 2) return Fail(eLeftUnchanged, kUnchangedText);
    if (count > kMaxCurveCount) return Fail(eTooManyCurves, kTooManyText);

    // Delay the callbacks until all curves have their new keys.
    std::optional<KFCurveModification> modifications[kMaxCurveCount];
    for (int i = 0; i < count; ++i) modifications[i].emplace(*curves[i]);
    const std::vector<KTime> times = GetKeyTimes(curves, count, GetStartTime(), GetStopTime());
    for (int i = 0; i < count; ++i) InsertKeys(*curves[i], times);
    for (auto& modification : modifications) modification.reset();
    return true;
}

bool KFCurveFilterKeySync::Apply(KFCurveNode& node, bool)
{
    if (node.GetCount() > kMaxCurveCount) return Fail(eTooManyCurves, kTooManyText);
    std::vector<KFCurve*> curves = GetChildCurves(node);
    return Apply(curves.data(), int(curves.size()));
}

}  // namespace zemsdk_vq_infra
