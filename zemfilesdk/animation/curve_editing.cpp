// Adding, removing, moving, selecting and copying the keys of a curve.

#include <algorithm>
#include <memory>

#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

// If a key is moved to the time of another key, it gets a time that is 1/100,000 second later.
constexpr KTime kMinimumSpacing(KTime::kSecondTicks / 100000);

// Returns the time from `from` to a later time. The result is infinite if it would be too large for a KTime.
KTime GetDistance(KTime from, KTime to)
{
    // Unsigned subtraction gives the right distance even if the signed difference would overflow,
    // for example from a very negative to a very large time. The order matters: if `to` were
    // earlier than `from`, the result would wrap around to a huge number and end up as the
    // infinite time.
    const uint64_t ticks = uint64_t(to.Get()) - uint64_t(from.Get());
    return KTime(int64_t(std::min(ticks, uint64_t(KTime::kInfiniteTicks))));
}

bool IsTooClose(KTime earlier, KTime later)
{
    // The order is tested first, because `GetDistance` would report two times in the wrong order
    // as very far apart.
    return later <= earlier || GetDistance(earlier, later) < kMinimumSpacing;
}

KFCurveTangeantInfo GetLeftSide(const KFCurve& curve, int index)
{
    // Callers may pass the index after the last key. They then get default tangent info instead of
    // a read past the end.
    return index < curve.KeyGetCount() ? curve.KeyGetLeftDerivativeInfo(index) : KFCurveTangeantInfo();
}

// Returns the first time without a key, searching forward from `time` in steps of `kMinimumSpacing`. Searches
// backward if the infinite time is reached.
KTime FindFreeTime(const KFCurve& curve, KTime time)
{
    KTime step = kMinimumSpacing;
    while (curve.KeyFindPlace(time).IsOnKey()) {
        // Once the direction has changed, `step` stays negative, so the search can go back past
        // the time where it began.
        if (time >= KFCURVE_INFINITE_TIME - kMinimumSpacing) step = KTime(0) - kMinimumSpacing;
        time += step;
    }
    return time;
}

}  // namespace

// Adding keys.

int KFCurve::KeyAdd(KTime time, const KFCurveKey& key, int* hint)
{
    // `key` may refer to a key of this curve, which the shifting below would overwrite. Work on a
    // copy.
    KFCurveKey added = key;
    added.SetTime(time);
    // The loop below moves the last key up by one slot, possibly into a new block, so the room
    // must exist first.
    InitBuffers(mKeyCount + 1);
    const KFCurvePlace place = KeyFindPlace(time, hint);
    // A time can hold one key only. The existing key is replaced, and the key count stays the
    // same.
    if (place.IsOnKey()) {
        KeySet(place.mKey, added);
        return place.mKey;
    }

    const int index = place.GetFirstKeyFrom();
    // Makes a gap at `index`, going from the last block down so that no key is overwritten before
    // it has moved. With blocks of 4 and 5 keys, adding at index 2 first moves key 4 to slot 5 and
    // key 3 across the block border to slot 4, then key 2 to slot 3.
    for (int block = mKeyCount / kKeysPerBlock; block >= index / kKeysPerBlock; --block) {
        KFCurveKey* const keys = mKeyBlocks[block];
        const int from = block == index / kKeysPerBlock ? index % kKeysPerBlock : 0;
        // In a full block, the last key is left out: the previous pass has already copied it to
        // the start of the next block.
        const int to = std::min(mKeyCount - block * kKeysPerBlock, kKeysPerBlock - 1);
        std::copy_backward(keys + from, keys + to, keys + to + 1);
        if (from == 0 && block > 0) keys[0] = mKeyBlocks[block - 1][kKeysPerBlock - 1];
    }
    ++mKeyCount;
    *InternalKeyGetPtr(index) = added;
    if (hint) *hint = index;
    CallbackAddEvent(KFCURVE_EVENT_KEYS_ADDED, index);
    return index;
}

int KFCurve::KeyAdd(KTime time, const KFCurve* source, int sourceIndex, int* hint)
{
    return KeyAdd(time, source->KeyGet(sourceIndex), hint);
}

int KFCurve::KeyAdd(KTime time, int* hint)
{
    KFCurveKey key;
    // The key gets the value that the curve already has at this time. It must be evaluated before
    // the key is added.
    key.Set(time, Evaluate(time, hint), KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO);
    return KeyAdd(time, key, hint);
}

int KFCurve::KeyAppend(KTime time, const KFCurve* source, int sourceIndex)
{
    // There is no search and no check of the order: `time` has to be later than the time of the
    // last key. The key is copied before the buffers change, as `source` may be this curve.
    KFCurveKey key = source->KeyGet(sourceIndex);
    key.SetTime(time);
    InitBuffers(mKeyCount + 1);
    const int index = mKeyCount++;
    *InternalKeyGetPtr(index) = key;
    CallbackAddEvent(KFCURVE_EVENT_KEYS_ADDED, index);
    return index;
}

int KFCurve::KeyAppendFast(KTime time, float value)
{
    // Like `KeyAppend`, this relies on the caller for ascending times. It doesn't call
    // `CallbackAddEvent`, but updates the change counters directly.
    KFCurveKey key;
    key.Set(time, value, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO);
    InitBuffers(mKeyCount + 1);
    const int index = mKeyCount++;
    *InternalKeyGetPtr(index) = key;
    ++mUpdateId;
    CountChange();
    return index;
}

bool KFCurve::KeySet(int index, const KFCurveKey& key)
{
    CandidateReset();
    const KFCurveKey written = key;
    if (!HasRoom(index)) MakeRoom(index + 1);
    // Times must be strictly ascending. Between keys at ticks 10 and 20, only 11 to 19 are
    // accepted. If this returns false, the key is unchanged, but the candidate has already been
    // reset.
    if (index > 0 && written.GetTime() <= KeyGetTime(index - 1)) return false;
    if (index < mKeyCount - 1 && written.GetTime() >= KeyGetTime(index + 1)) return false;
    *InternalKeyGetPtr(index) = written;
    KeyWritten(index);
    return true;
}

bool KFCurve::KeySet(int index, const KFCurve* source, int sourceIndex)
{
    return KeySet(index, source->KeyGet(sourceIndex));
}

void KFCurve::Insert(const KFCurve* source, KTime time, KFCurveTangeantInfo leftTangent)
{
    const int count = source->KeyGetCount();
    if (count == 0) return;
    // The loop below would read from a curve that grows and shifts at the same time, so a curve is
    // inserted into itself by way of a copy.
    if (source == this) {
        const KFCurve copy(*source);
        Insert(&copy, time, leftTangent);
        return;
    }

    const KFCurveModification modification(*this);
    const int oldCount = mKeyCount;
    const bool isAppended = oldCount == 0 || time > KeyGetTime(oldCount - 1);
    ResizeKeyBuffer(oldCount + count);
    for (int i = 0; i < count; ++i) {
        // The first key lands on `time` and the others keep their distance from it: source keys at
        // 5, 8 and 12 inserted at 100 get the times 100, 103 and 107.
        const KTime keyTime =
            KFCurveMoveTime(time, GetDistance(source->KeyGetTime(0), source->KeyGetTime(i)));
        if (isAppended) {
            // Several keys can be moved to the infinite time. `KeyAdd` keeps only one of them, unlike
            // `KeyAppend`.
            KeyAdd(keyTime, source, i, &mLastKeyIndex);
            continue;
        }
        // Each key stores the left tangent of the key after it. The new key doesn't have this tangent yet, so
        // save it and restore it afterwards.
        const KFCurveTangeantInfo nextLeft =
            GetLeftSide(*this, KeyFindPlace(keyTime, &mLastKeyIndex).GetFirstKeyAfter());
        const int index = KeyAdd(keyTime, source, i, &mLastKeyIndex);
        KFCurveRestoreLeftSide(*this, index + 1, nextLeft);
        // The key before the new one can be an old key of this curve, which holds a different
        // tangent for its next key. Take the tangent from the source, or from the caller for the
        // first key.
        if (i > 0) {
            KFCurveRestoreLeftSide(*this, index, source->KeyGetLeftDerivativeInfo(i));
        } else {
            KeySetLeftDerivativeInfo(index, leftTangent);
        }
    }
    // Appended keys bring along the tangents of their next keys. Only the tangent of the first new
    // key is missing, since it belongs to the segment that starts at the old last key.
    if (isAppended) KeySetLeftDerivativeInfo(oldCount, leftTangent);
    CandidateClear();
}

void KFCurve::Insert(const KFCurve* source, KTime time, float derivative, bool weighted, float weight)
{
    KFCurveTangeantInfo leftTangent;
    leftTangent.mDerivative = derivative;
    leftTangent.mWeighted = weighted;
    leftTangent.mWeight = weight;
    Insert(source, time, leftTangent);
}

// Removing keys.

bool KFCurve::KeyRemove(int index)
{
    if (index < 0 || index >= mKeyCount) return false;
    const KFCurveModification modification(*this);
    // A curve without keys has the value `mValue`, so keep the value of the last remaining key.
    if (mKeyCount == 1) mValue = KeyGetValue(0);
    // After the removal, the next key has the index `index` and another previous key, which has to
    // take over its left tangent.
    const KFCurveTangeantInfo nextLeft = GetLeftSide(*this, index + 1);
    RemoveKeys(index, index);
    KFCurveRestoreLeftSide(*this, index, nextLeft);
    CallbackAddEvent(KFCURVE_EVENT_KEYS_REMOVED, index);
    return true;
}

bool KFCurve::Delete(int first, int last)
{
    if (mKeyCount == 0) return false;
    first = std::max(first, 0);
    // If `first` is greater than `last` after clamping, no branch below applies: nothing is
    // removed, but the result is still true. With 5 keys, this happens for `Delete(7, 9)`, which
    // becomes 7 and 4.
    last = std::min(last, mKeyCount - 1);
    const KFCurveModification modification(*this);
    CandidateReset();
    if (first == last) {
        KeyRemove(first);
    } else if (first == 0 && last == mKeyCount - 1) {
        mValue = KeyGetValue(0);
        KeyClear();
    } else if (first < last) {
        // Only the key after the range loses the key that stores its left tangent. It has the
        // index `first` afterwards.
        const KFCurveTangeantInfo nextLeft = GetLeftSide(*this, last + 1);
        RemoveKeys(first, last);
        KFCurveRestoreLeftSide(*this, first, nextLeft);
        CallbackAddEvent(KFCURVE_EVENT_KEYS_REMOVED, first);
        CallbackAddEvent(KFCURVE_EVENT_KEYS_REMOVED, last);
    }
    return true;
}

bool KFCurve::Delete(KTime start, KTime stop)
{
    if (mKeyCount == 0) return false;
    int hint = mKeyCount - 1;
    const int first = KeyFindPlace(start).GetFirstKeyAfter();
    // If no key lies between the two times, the first index is greater than the last one, and the
    // other overload removes nothing.
    return Delete(first, KeyFindPlace(stop, &hint).GetLastKeyBefore());
}

// Moving keys and changing their values.

int KFCurve::KeyMove(int index, KTime time)
{
    const KFCurveModification modification(*this);
    const KTime oldTime = KeyGetTime(index);
    // Only the neighbor in the direction of the move matters, and the first and last key have none
    // on their outer side. If the key keeps its place in the order, changing its time is enough.
    const bool staysInPlace = time > oldTime
                                  ? index == mKeyCount - 1 || !IsTooClose(time, KeyGetTime(index + 1))
                              : time < oldTime ? index == 0 || !IsTooClose(KeyGetTime(index - 1), time)
                                               : true;
    if (staysInPlace) {
        KeySetTime(index, time);
        return index;
    }

    // The left tangent of a key is stored in the previous key. The moved key and the key after its new
    // position get another previous key, so save their left tangents and restore them afterwards. `KeyRemove`
    // does this for the key after the old position.
    time = FindFreeTime(*this, time);
    const int follower = KeyFindPlace(time).GetFirstKeyFrom();
    const KFCurveKey key = KeyGet(index);
    const KFCurveTangeantInfo left = GetLeftSide(*this, index);
    // The key to be moved can itself be the first one after its new time. If keys 1 and 2 are at 1
    // s and 2 s and key 2 moves to 1 s, it gets 1.00001 s and `follower` is 2. The key that will
    // really follow is then key 3.
    const KFCurveTangeantInfo followerLeft = GetLeftSide(*this, follower == index ? index + 1 : follower);

    KeyRemove(index);
    // The removal shifts the indexes, so `follower` is no longer valid here. If key 1 of 5 moves
    // between keys 3 and 4, `follower` is 4, but that key also ends up at `newIndex` + 1 = 4 only
    // after the key was added again.
    const int newIndex = KeyAdd(time, key);
    KFCurveRestoreLeftSide(*this, newIndex + 1, followerLeft);
    KFCurveRestoreLeftSide(*this, newIndex, left);
    return newIndex;
}

bool KFCurve::KeyMoveOf(bool selectedOnly, KTime delta, float valueDelta)
{
    const KFCurveModification modification(*this);
    CandidateReset();
    if (mKeyCount == 0 && !selectedOnly) SetValue(mValue + valueDelta);

    // If the keys move to later times, move the last key first. Otherwise a key could reach the time of a key
    // that hasn't been moved yet.
    const bool isLater = delta > KTime(0);
    for (int n = 0; n < mKeyCount; ++n) {
        const int index = isLater ? mKeyCount - 1 - n : n;
        if (selectedOnly && !KeyGetSelected(index)) continue;
        // Change the value before the time, since `KeyMove` can give the key another index.
        KeyIncValue(index, valueDelta);
        KTime time = KFCurveMoveTime(KeyGetTime(index), delta);
        if (selectedOnly) {
            // A selected key can pass unselected ones. This shifts only indexes that the loop has
            // already visited.
            KeyMove(index, time);
            continue;
        }
        // Keep the keys at least one tick apart when they reach an infinite time.
        if (n > 0)
            time = isLater ? std::min(time, KeyGetTime(index + 1) - KTime(1))
                           : std::max(time, KeyGetTime(index - 1) + KTime(1));
        // All keys move by the same amount, so their order stays the same and `KeyMove` isn't
        // needed. Three keys that all reach the infinite time end up there, one tick before it and
        // two ticks before it.
        KeySetTime(index, time);
    }
    return true;
}

bool KFCurve::KeyMoveValueTo(bool selectedOnly, float value)
{
    const KFCurveModification modification(*this);
    CandidateReset();
    if (mKeyCount == 0 && !selectedOnly) SetValue(value);
    for (int i = 0; i < mKeyCount; ++i) {
        if (!selectedOnly || KeyGetSelected(i)) KeySetValue(i, value);
    }
    return true;
}

bool KFCurve::KeyScaleValue(bool selectedOnly, float factor)
{
    const KFCurveModification modification(*this);
    CandidateReset();
    // Unlike in `KeyMoveOf` and `KeyMoveValueTo`, the value of the curve itself changes even if
    // there are keys.
    if (!selectedOnly) SetValue(mValue * factor);
    for (int i = 0; i < mKeyCount; ++i) {
        if (!selectedOnly || KeyGetSelected(i)) KeyMultValue(i, factor);
    }
    return true;
}

bool KFCurve::KeyScaleValueAndTangeant(bool selectedOnly, float factor)
{
    const KFCurveModification modification(*this);
    // Slopes are value per time, so they need the same factor as the values to keep the shape of
    // the curve: with a factor of 2, a slope of 4 becomes 8.
    KeyScaleValue(selectedOnly, factor);
    for (int i = 0; i < mKeyCount; ++i) {
        if (!selectedOnly || KeyGetSelected(i)) KeyMultTangeant(i, factor);
    }
    return true;
}

void KFCurve::KeySelectAll()
{
    const KFCurveModification modification(*this);
    for (int i = mKeyCount; i-- > 0;) {
        if (!KeyGetSelected(i)) KeySetSelected(i, true);
    }
}

void KFCurve::KeyUnselectAll()
{
    const KFCurveModification modification(*this);
    for (int i = mKeyCount; i-- > 0;) {
        if (KeyGetSelected(i)) KeySetSelected(i, false);
    }
}

int KFCurve::KeyGetSelectionCount() const
{
    int count = 0;
    for (int i = 0; i < mKeyCount; ++i) count += KeyGetSelected(i);
    return count;
}

// Copying curves.

void KFCurve::CopyFrom(const KFCurve& source, bool withKeys)
{
    const KFCurveModification modification(*this);
    if (withKeys) {
        const int oldCount = mKeyCount, count = source.mKeyCount;
        InitBuffers(count);
        CallbackAddEvent(KFCURVE_EVENT_KEYS_REMOVED, 0);
        CallbackAddEvent(KFCURVE_EVENT_KEYS_REMOVED, oldCount - 1);
        for (int i = 0; i < count; i += kKeysPerBlock) {
            // Keys are contiguous only within a block, so copy block by block. With blocks of 4,
            // 10 keys are copied as 4, 4 and 2.
            const KFCurveKey* const keys = source.InternalKeyGetPtr(i);
            std::copy(keys, keys + std::min(kKeysPerBlock, count - i), InternalKeyGetPtr(i));
        }
        mKeyCount = count;
        if (count > 0) {
            CallbackAddEvent(KFCURVE_EVENT_KEYS_ADDED, 0);
            CallbackAddEvent(KFCURVE_EVENT_KEYS_ADDED, count - 1);
        }
    } else {
        KeyClear();
    }
    mValue = source.mValue;
    SetColor(source.mColor);
    mWasData = source.mWasData;
    CandidateStore(source.mCandidateTime, source.mCandidateValue, source.mCandidateIsSet);
    mPreExtrapolation = source.mPreExtrapolation;
    mPreExtrapolationCount = source.mPreExtrapolationCount;
    mPostExtrapolation = source.mPostExtrapolation;
    mPostExtrapolationCount = source.mPostExtrapolationCount;
    CallbackAddEvent(KFCURVE_EVENT_KEYS_OTHER, -1);
}

KFCurve* KFCurve::Copy(KTime start, KTime stop) const
{
    const bool isWhole = start <= KFCURVE_MINUS_INFINITE_TIME && stop >= KFCURVE_INFINITE_TIME;
    auto copy = std::make_unique<KFCurve>();
    // For a part of the curve, this copies only the settings. The keys in the range are appended
    // below, in ascending order as `KeyAppend` requires.
    copy->CopyFrom(*this, isWhole);
    if (!isWhole && mKeyCount > 0) {
        int hint = 0;
        const int end = KeyFindPlace(stop, &hint).GetFirstKeyAfter();
        hint = 0;
        for (int i = KeyFindPlace(start, &hint).GetFirstKeyFrom(); i < end; ++i)
            copy->KeyAppend(KeyGetTime(i), this, i);
    }
    // The caller owns the returned curve and has to delete it.
    return copy.release();
}

// Information about all keys.

int KFCurve::KeyGetCountAll() const
{
    // With 4 keys, 2 repetitions before and 3 after the curve, this is 4 + 5 * 3 = 19.
    return int(uint32_t(mKeyCount) +
               (mPreExtrapolationCount + mPostExtrapolationCount) * (uint32_t(mKeyCount) - 1));
}

int KFCurve::MapIndexAll(int indexAll, int& region) const
{
    // Adjacent repetitions share a key, so each repetition adds one key fewer than the curve has.
    const int64_t last = mKeyCount - 1;
    const int64_t first = last * mPreExtrapolationCount;
    const int64_t index = indexAll - first;
    // The regions are 0 before all keys, 1 repetitions before the curve, 2 the curve itself, 3
    // repetitions after it and 4 after all keys. With 4 keys, 2 repetitions before and 3 after,
    // the curve has the indexes 6 to 9 and region 3 has 10 to 18.
    region = indexAll < 0                                                  ? 0
             : index < 0                                                   ? 1
             : index < mKeyCount                                           ? 2
             : index < mKeyCount + last * int64_t(mPostExtrapolationCount) ? 3
                                                                           : 4;
    if (region == 2) return int(index);
    if (region == 0 || region == 4) return region == 0 ? 0 : int(last);

    // Counts keys from the nearest end of the curve. Regions 1 and 3 are empty for fewer than two
    // keys, so `last` is at least 1 and the divisions below can't fail.
    const int64_t steps = region == 1 ? -index : index - last;
    switch (region == 1 ? mPreExtrapolation : mPostExtrapolation) {
        case KFCURVE_EXTRAP_CONSTANT:
            return region == 1 ? 0 : int(last);
        case KFCURVE_EXTRAP_REPETITION:
            // With 4 keys, `last` is 3. One step before the curve gives key 2, one step after it
            // gives key 1. A key shared by two repetitions counts as key 0.
            return int(region == 1 ? (last - steps % last) % last : steps % last);
        case KFCURVE_EXTRAP_MIRROR: {
            // A mirrored curve repeats after going there and back, which takes 2 * `last` steps.
            // With 4 keys, 4 steps are 2 keys away from the end where the counting started: key 2
            // before the curve, key 1 after it.
            const int64_t there = steps % (2 * last), distance = std::min(there, 2 * last - there);
            return int(region == 1 ? distance : last - distance);
        }
        default:
            return indexAll;
    }
}

void KFCurve::KeyGetPeriods(KTime& average, KTime& minimum, KTime& maximum) const
{
    average = minimum = KFCURVE_INFINITE_TIME;
    maximum = KTime(0);
    // With fewer than two keys there is no period: the average and the minimum stay infinite and
    // the maximum stays 0.
    if (mKeyCount < 2) return;
    for (int i = 1; i < mKeyCount; ++i) {
        const KTime period = GetDistance(KeyGetTime(i - 1), KeyGetTime(i));
        minimum = std::min(minimum, period);
        maximum = std::max(maximum, period);
    }
    average = KTime(GetDistance(KeyGetTime(0), KeyGetTime(mKeyCount - 1)).Get() / (mKeyCount - 1));
}

void KFCurve::ExtractKeysIndex(KArrayTemplate<int>& out, int first, int last, double minValue,
                               double maxValue) const
{
    // Both ranges include their limits. Indexes are appended to `out`, which isn't cleared.
    for (int i = std::max(first, 0); i <= std::min(last, mKeyCount - 1); ++i) {
        if (KeyGetValue(i) >= minValue && KeyGetValue(i) <= maxValue) out.Add(i);
    }
}

int KFCurve::GuessWasData(KTime* start, KTime* period) const
{
    // Returns 0 if the interpolation changes between keys or a cubic key has tangents that aren't
    // automatic, 2 if the keys are evenly spaced, and 1 otherwise or for fewer than two keys. Both
    // pointers may be null.
    if (mKeyCount > 0 && start) *start = KeyGetTime(0);
    if (mKeyCount < 2) return 1;

    const KTime firstPeriod = GetDistance(KeyGetTime(0), KeyGetTime(1));
    if (period) *period = firstPeriod;
    int result = 2;
    for (int i = 1; i < mKeyCount; ++i) {
        const KFCurveKey& key = *InternalKeyGetPtr(i);
        const uint32_t interpolation = key.GetInterpolation();
        if (interpolation != 0 && interpolation != KeyGetInterpolation(i - 1)) return 0;
        if (interpolation == KFCURVE_INTERP_CUBIC && !key.HasAutoTangeants()) return 0;
        const KTime difference = GetDistance(KeyGetTime(i - 1), key.GetTime()) - firstPeriod;
        // Each period may differ from the first by one tick: 100, 101 and 99 count as even, 102
        // doesn't. The loop goes on, because a later key can still make the result 0.
        if (difference > KTime(1) || difference < KTime(-1)) result = 1;
    }
    return result;
}

bool KFCurve::NormalsSeemsToComeFromAPlot() const
{
    // One automatic key with both stored slopes exactly 0 is enough for true. The first key isn't
    // examined.
    for (int i = 1; i < mKeyCount; ++i) {
        const KFCurveKey& key = *InternalKeyGetPtr(i);
        if (key.IsCubic() && key.GetTangeantMode() == KFCURVE_TAN_AUTO &&
            key.GetDataFloat(eRightDerivative) == 0.0f && key.GetDataFloat(eNextLeftDerivative) == 0.0f)
            return true;
    }
    return false;
}

}  // namespace zemsdk_vq_infra
