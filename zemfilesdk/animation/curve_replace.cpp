// Replacing a span of a curve by the keys of another.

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

/// The keys of a curve between two times, both included.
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

// The left side of the first key behind a time. The key before holds it, and is about to change or to go.
KFCurveTangeantInfo GetNextLeft(const KFCurve& curve, KTime time)
{
    const int next = curve.KeyFindPlace(time).GetFirstKeyAfter();
    return next < curve.KeyGetCount() ? curve.KeyGetLeftDerivativeInfo(next) : KFCurveTangeantInfo();
}

/// What a curve is like beside a span whose keys are about to be replaced.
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

/// A span of time of a curve with keys, and where those keys are going. Open ends are its first and last key.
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

/// How the values of an angle change so that it means the same rotation as before. Nearly no offset means no
/// change.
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
        // What the last key of all keeps for one to come turns along.
        if (first <= last && last == curve.KeyGetCount() - 1 && curve.KeyGet(last).HasUserTangeants())
            curve.KeySetDataFloat(last, eNextLeftDerivative,
                                  -curve.KeyGetDataFloat(last, eNextLeftDerivative));
    }

    float mOffset;
    bool mIsMirrored;
};

// Sees to a key, before a span or behind it, that keeps the curve as it is on the side away from the span.
void Pin(KFCurve& curve, KTime time, bool isBeforeSpan)
{
    const KFCurvePlace place = curve.KeyFindPlace(time);
    const float value = curve.Evaluate(time);
    if (place.IsOnKey()) {
        // Slopes that go by the neighbours would follow the new one, and so may the left slope of a line or a
        // step.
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

    // Beyond its keys a curve is a line, and the key at its end keeps its other side.
    const bool isBehind = place.mKey >= 0;
    const int end = isBehind ? last : 0;
    const float slope = last < 0   ? 0
                        : isBehind ? curve.KeyGetLeftDerivative(end)
                                   : curve.KeyGetRightDerivative(end);
    KFCurveKey key;
    key.Set(time, value, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    const int added = curve.KeyAdd(time, key);
    if (last < 0) return;
    const int neighbour = isBehind ? added - 1 : added + 1;
    const float line = KFCurveGetSlope(curve, std::min(added, neighbour));
    // A clamp would flatten it beside its equal.
    curve.KeySetTangeantMode(neighbour, curve.KeyGetTangeantMode(neighbour));
    KFCurveSetSlopes(curve, neighbour, isBehind ? slope : line, isBehind ? line : slope);
    KFCurveSetSlopes(curve, added, line, line);
}

// Holds a value over a span, whose ends may be open, and leaves the rest of the curve as it is.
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
        // At the ends of time, several keys may come to one.
        if (!keys.empty() && keys.back().GetTime() == key.GetTime()) keys.pop_back();
        keys.push_back(key);
    }
    const int start = KeyAdd(keys[0].GetTime(), keys[0]);
    KFCurveRestoreLeftSide(*this, start, source.KeyGetLeftDerivativeInfo(first));

    // The keys behind move once for all the others.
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

    // The slopes at both seams stay. An open end is a seam only when the span counts from its first to its
    // last key.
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
    // A key at the start stays unless a copied one takes its place.
    if (source->KeyGetCount() == 0) {
        DeleteRange(*this, KeyRange(*this, KFCurveMoveTime(start, KTime(1)), stop));
        return;
    }

    const Span span(*source, start, stop, timeOffset);
    const Seams seams(*this, span.mNewStart, span.mNewStop);
    DeleteRange(*this, KeyRange(*this, KFCurveMoveTime(span.mNewStart, KTime(1)), span.mNewStop));
    if (span.mKeys.IsEmpty()) return;

    // A span that isn't exact reaches from the first key at most a tick before its start to the first key at
    // or behind its stop.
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
