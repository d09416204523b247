// Replaces the keys in a time span of a curve with keys of another curve.

#include <algorithm>
#include <cmath>
#include <vector>

#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

bool HasSlopes(const KFCurve& curve, int index)
{
    return (curve.KeyGetTangeantMode(index) & (KFCURVE_TAN_USER | KFCURVE_TAN_AUTO)) != 0;
}

/// The indexes of the first and the last key in a time span, including keys exactly at its ends.
struct KeyRange {
    KeyRange(const KFCurve& curve, KTime start, KTime stop)
        : mFirst(curve.KeyFindPlace(start).GetFirstKeyFrom()), mLast(curve.KeyFindPlace(stop).mKey)
    {
    }
    bool IsEmpty() const { return mFirst > mLast; }

    int mFirst;
    int mLast;
};

void DeleteRange(KFCurve& curve, const KeyRange& keys)
{
    if (!keys.IsEmpty()) curve.Delete(keys.mFirst, keys.mLast);
}

// Returns the left tangent of the first key after a time. The previous key stores this tangent, so call the
// function before the previous key is changed or removed.
KFCurveTangeantInfo GetNextLeft(const KFCurve& curve, KTime time)
{
    const int next = curve.KeyFindPlace(time).GetFirstKeyAfter();
    return next < curve.KeyGetCount() ? curve.KeyGetLeftDerivativeInfo(next) : KFCurveTangeantInfo();
}

/// Stores the slopes next to a time span, to restore them after the keys in the span have been replaced.
struct Seams {
    Seams(const KFCurve& curve, KTime start, KTime stop)
        : mLeftSlope(curve.EvaluateLeftDerivative(start)), mRightSlope(curve.EvaluateRightDerivative(stop)),
          mNextLeft(GetNextLeft(curve, stop))
    {
    }

    float mLeftSlope;
    float mRightSlope;
    KFCurveTangeantInfo mNextLeft;
};

/// A time span of the source curve, and the times to which it is copied. If the start or the stop is
/// infinite, it becomes the time of the first or the last key of the source.
struct Span {
    Span(const KFCurve& source, KTime start, KTime stop, KTime offset)
        : mIsStartOpen(start <= KFCURVE_MINUS_INFINITE_TIME), mIsStopOpen(stop >= KFCURVE_INFINITE_TIME),
          mStart(mIsStartOpen ? source.KeyGetTime(0) : start),
          mStop(mIsStopOpen ? source.KeyGetTime(source.KeyGetCount() - 1) : stop),
          mNewStart(KFCurveMoveTime(mStart, offset)), mNewStop(KFCurveMoveTime(mStop, offset)),
          mKeys(source, mStart, mStop), mOffset(offset)
    {
    }

    KTime GetNewTime(const KFCurve& source, int index) const
    {
        return KFCurveMoveTime(source.KeyGetTime(index), mOffset);
    }

    bool mIsStartOpen, mIsStopOpen;
    KTime mStart, mStop;
    KTime mNewStart, mNewStop;
    KeyRange mKeys;
    KTime mOffset;
};

/// Changes the values of one Euler angle so that they describe the same rotation with other numbers, such as
/// 370 degrees instead of 10. Adds `mOffset` to each value, or subtracts the value from `mOffset` if
/// `mIsMirrored` is true. Does nothing if `mOffset` is practically 0.
struct AngleChange {
    bool IsNone() const { return std::abs(mOffset) <= 1e-7f; }
    float Apply(float value) const { return mIsMirrored ? mOffset - value : value + mOffset; }

    void Apply(KFCurve& curve, int first, int last) const
    {
        if (IsNone()) return;
        const KFCurveSlopes slopes(curve, first, last);
        for (int i = first; i <= last; ++i) curve.KeySetValue(i, Apply(curve.KeyGetValue(i)));
        if (!mIsMirrored) return;
        slopes.Restore(-1.0);
        // The last key of a curve also stores a slope for the left side of a key that might be appended
        // later. Negate this slope too.
        if (first <= last && last == curve.KeyGetCount() - 1 && curve.KeyGet(last).HasUserTangeants())
            curve.KeySetDataFloat(last, eNextLeftDerivative,
                                  -curve.KeyGetDataFloat(last, eNextLeftDerivative));
    }

    float mOffset;
    bool mIsMirrored;
};

// Adds a key right before or after a time span, or changes the existing key there, so that the curve outside
// the span keeps its shape.
void Pin(KFCurve& curve, KTime time, bool isBeforeSpan)
{
    const KFCurvePlace place = curve.KeyFindPlace(time);
    const float value = curve.Evaluate(time);
    if (place.IsOnKey()) {
        // The adjacent keys are about to change, and the slopes of automatic and TCB tangents depend on them.
        // So give this key user tangents, whose slopes are fixed. Before the span, do this for linear and
        // constant keys too, because their left slopes can also depend on the adjacent keys.
        const KFCurveKey key = curve.KeyGet(place.mKey);
        if (key.HasUserTangeants() || (!key.IsCubic() && !isBeforeSpan)) return;
        curve.CandidateSet(time, value);
        curve.CandidateKey(nullptr, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
        return;
    }
    const int last = curve.KeyGetCount() - 1;
    if (place.mKey >= 0 && place.mKey < last) {
        const bool isConstant = curve.KeyGetInterpolation(place.mKey) == KFCURVE_INTERP_CONSTANT;
        curve.CandidateSet(time, value);
        curve.CandidateKey(nullptr, isConstant ? KFCURVE_INTERP_CONSTANT : KFCURVE_INTERP_CUBIC,
                           KFCURVE_TAN_USER, KFCURVE_CANDIDATE_INSERT);
        return;
    }

    // The time is before the first key or after the last one. Connect the new key to the nearest existing key
    // with a straight line, and keep the slope on the other side of the existing key.
    const bool isAfterLastKey = place.mKey >= 0;
    const int end = isAfterLastKey ? last : 0;
    const float slope = last < 0         ? 0
                        : isAfterLastKey ? curve.KeyGetLeftDerivative(end)
                                         : curve.KeyGetRightDerivative(end);
    KFCurveKey key;
    key.Set(time, value, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    const int added = curve.KeyAdd(time, key);
    if (last < 0) return;
    const int existing = isAfterLastKey ? added - 1 : added + 1;
    const float line = KFCurveGetSlope(curve, std::min(added, existing));
    // Remove `KFCURVE_TAN_CLAMP` from the existing key. If the new key has the same value, this flag could
    // set the slopes on both sides to 0.
    curve.KeySetTangeantMode(existing, curve.KeyGetTangeantMode(existing));
    KFCurveSetSlopes(curve, existing, isAfterLastKey ? slope : line, isAfterLastKey ? line : slope);
    KFCurveSetSlopes(curve, added, line, line);
}

// Makes the curve constant in a time span, and keeps its shape outside the span. Either end of the span can
// be infinite.
void Hold(KFCurve& curve, KTime start, KTime stop, float value)
{
    if (start > KFCURVE_MINUS_INFINITE_TIME) Pin(curve, start - KTime(1), true);
    if (stop < KFCURVE_INFINITE_TIME) Pin(curve, stop + KTime(1), false);
    const KFCurveTangeantInfo nextLeft = GetNextLeft(curve, stop);
    DeleteRange(curve, KeyRange(curve, start, stop));

    KFCurveKey key;
    key.Set(start, value, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    int last = curve.KeyAdd(start, key);
    curve.KeySetLeftDerivative(last, 0.0f);
    if (stop < KFCURVE_INFINITE_TIME) last = curve.KeyAdd(stop, key);
    KFCurveRestoreLeftSide(curve, last + 1, nextLeft);
}

}  // namespace

int KFCurve::CopyKeys(const KFCurve& source, int first, int last, KTime offset,
                      const KFCurveTangeantInfo& nextLeft)
{
    std::vector<KFCurveKey> keys;
    keys.reserve(size_t(last - first + 1));
    for (int i = first; i <= last; ++i) {
        KFCurveKey key = source.KeyGet(i);
        key.SetTime(KFCurveMoveTime(key.GetTime(), offset));
        // `KFCurveMoveTime` limits the results to the range between the two infinite times, so several keys
        // can get the same time. Keep the last of them.
        if (!keys.empty() && keys.back().GetTime() == key.GetTime()) keys.pop_back();
        keys.push_back(key);
    }
    const int start = KeyAdd(keys[0].GetTime(), keys[0]);
    KFCurveRestoreLeftSide(*this, start, source.KeyGetLeftDerivativeInfo(first));

    // Make room for all remaining copies at once, so that the later keys of this curve are moved only once.
    const int others = int(keys.size()) - 1;
    InitBuffers(mKeyCount + others);
    for (int i = mKeyCount - 1; i > start; --i) *InternalKeyGetPtr(i + others) = *InternalKeyGetPtr(i);
    mKeyCount += others;
    for (int i = 1; i <= others; ++i) {
        *InternalKeyGetPtr(start + i) = keys[size_t(i)];
        CallbackAddEvent(KFCURVE_EVENT_KEYS_ADDED, start + i);
    }
    KFCurveRestoreLeftSide(*this, start + others + 1, nextLeft);
    return start + others;
}

void KFCurve::Replace(const KFCurve* source, KTime start, KTime stop, bool useExactGivenSpan,
                      bool keyStartEndOnNoKey, KTime timeOffset)
{
    ReplaceForEulerXYZ(source, start, stop, 0.0f, 0.0f, false, false, useExactGivenSpan, keyStartEndOnNoKey,
                       timeOffset);
}

void KFCurve::ReplaceForEulerXYZ(const KFCurve* source, KTime start, KTime stop, float spanValueOffset,
                                 float afterValueOffset, bool spanMirror, bool afterMirror,
                                 bool useExactGivenSpan, bool keyStartEndOnNoKey, KTime timeOffset)
{
    if (source == this) {
        const KFCurve copy(*this);
        ReplaceForEulerXYZ(&copy, start, stop, spanValueOffset, afterValueOffset, spanMirror, afterMirror,
                           useExactGivenSpan, keyStartEndOnNoKey, timeOffset);
        return;
    }

    const KFCurveModification modification(*this);
    if (source->KeyGetCount() == 0) {
        if (keyStartEndOnNoKey) {
            Hold(*this, std::max(start, KFCURVE_MINUS_INFINITE_TIME), stop, source->GetValue());
        } else {
            DeleteRange(*this, KeyRange(*this, start, stop));
        }
        return;
    }

    const Span span(*source, start, stop, timeOffset);
    const Seams seams(*this, span.mNewStart, span.mNewStop);
    const KeyRange old(*this, span.mNewStart, span.mNewStop);
    DeleteRange(*this, old);
    if (span.mKeys.IsEmpty()) return;
    const int first = old.mFirst;
    const int last = CopyKeys(*source, span.mKeys.mFirst, span.mKeys.mLast, timeOffset, seams.mNextLeft);
    AngleChange{spanValueOffset, spanMirror}.Apply(*this, first, last);

    // Restore the old slopes at both ends of the span. But if `start` or `stop` is infinite and
    // `useExactGivenSpan` is true, keep the slope of the source there.
    if (!(useExactGivenSpan && span.mIsStartOpen) && HasSlopes(*this, first))
        KeySetLeftDerivative(first, seams.mLeftSlope);
    if (!(useExactGivenSpan && span.mIsStopOpen) && last < mKeyCount - 1 && HasSlopes(*this, last))
        KeySetRightDerivative(last, seams.mRightSlope);
    AngleChange{afterValueOffset, afterMirror}.Apply(*this, last + 1, mKeyCount - 1);
}

void KFCurve::ReplaceForQuaternion(const KFCurve* source, KTime start, KTime stop, float startScale,
                                   float stopScale, bool useExactGivenSpan, bool keyStartEndOnNoKey,
                                   KTime timeOffset)
{
    if (source == this) {
        const KFCurve copy(*this);
        ReplaceForQuaternion(&copy, start, stop, startScale, stopScale, useExactGivenSpan, keyStartEndOnNoKey,
                             timeOffset);
        return;
    }

    const KFCurveModification modification(*this);
    // Delete only the keys after the start of the span. A key at the start is kept, unless a copied key
    // replaces it.
    if (source->KeyGetCount() == 0) {
        DeleteRange(*this, KeyRange(*this, KFCurveMoveTime(start, KTime(1)), stop));
        return;
    }

    const Span span(*source, start, stop, timeOffset);
    const Seams seams(*this, span.mNewStart, span.mNewStop);
    DeleteRange(*this, KeyRange(*this, KFCurveMoveTime(span.mNewStart, KTime(1)), span.mNewStop));
    if (span.mKeys.IsEmpty()) return;

    // Without `useExactGivenSpan`, also copy the previous key of the source if it is exactly one tick before
    // the span. If the source has no key at the end of the span, copy its next key too.
    KeyRange keys = span.mKeys;
    int last = CopyKeys(*source, keys.mFirst, keys.mLast, timeOffset, seams.mNextLeft);
    const auto copyOne = [&](int index) {
        return CopyKeys(*source, index, index, timeOffset,
                        GetNextLeft(*this, span.GetNewTime(*source, index)));
    };
    if (!useExactGivenSpan) {
        if (keys.mFirst > 0 && source->KeyGetTime(keys.mFirst - 1) + KTime(1) == span.mStart) {
            copyOne(--keys.mFirst);
            last = KeyFindPlace(span.GetNewTime(*source, keys.mLast)).mKey;
        }
        if (keys.mLast + 1 < source->KeyGetCount() && source->KeyGetTime(keys.mLast) < span.mStop)
            last = copyOne(++keys.mLast);
    }

    const KTime from = useExactGivenSpan ? span.mStart : source->KeyGetTime(keys.mFirst);
    const KTime to = useExactGivenSpan ? span.mStop : source->KeyGetTime(keys.mLast);
    const double seconds = KFCurveGetSeconds(from, to);
    for (int i = keys.mFirst; i <= keys.mLast; ++i) {
        const double at = seconds > 0 ? KFCurveGetSeconds(from, source->KeyGetTime(i)) / seconds : 0;
        KeySetValue(KeyFindPlace(span.GetNewTime(*source, i)).mKey,
                    source->KeyGetValue(i) * float((1 - at) * startScale + at * stopScale));
    }

    if (!(useExactGivenSpan && span.mIsStartOpen))
        KeySetLeftDerivative(KeyFindPlace(span.mNewStart).GetFirstKeyFrom(), seams.mLeftSlope);
    if (!(useExactGivenSpan && span.mIsStopOpen) && last < mKeyCount - 1 && HasSlopes(*this, last))
        KeySetRightDerivative(last, seams.mRightSlope);
}

}  // namespace zemsdk_vq_infra
