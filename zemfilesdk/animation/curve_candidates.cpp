// Handles the candidate of a curve: a value for a certain time that isn't a key yet. Creates keys from the
// candidate or from the curve itself.

#include <algorithm>

#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/curve_settings.h"

namespace zemsdk_vq_infra {

namespace {

// The auto value (`KFCurveTangeantInfo::mAuto`) of a tangent that points to the adjacent key.
constexpr float kCornerAuto = 100.0f;

// The time, value and tangents that a key should get.
struct Request {
    KTime time;
    float value;
    uint32_t interpolation;
    uint32_t tangentMode;
    int continuity = KFCURVE_CANDIDATE_DEFAULT;

    bool IsFlat() const
    {
        return continuity == KFCURVE_CANDIDATE_FLAT || continuity == KFCURVE_CANDIDATE_CORNER;
    }
    bool IsTCB() const
    {
        return interpolation == KFCURVE_INTERP_CUBIC &&
               (tangentMode & KFCURVE_TAN_MODE_MASK) == KFCURVE_TAN_TCB;
    }
    float GetTension() const { return continuity == KFCURVE_CANDIDATE_FLAT ? 1.0f : 0.0f; }
    float GetTCBContinuity() const { return continuity == KFCURVE_CANDIDATE_CORNER ? -1.0f : 0.0f; }
};

void Flatten(KFCurveTangeantInfo& side)
{
    side.mDerivative = 0.0f;
    side.mAuto = kCornerAuto;
}

// Sets the tangent mode and the TCB parameters for `KFCURVE_CANDIDATE_FLAT` and `KFCURVE_CANDIDATE_CORNER`.
// The caller has to set the slopes afterwards.
void MakeFlat(KFCurve& curve, int index, const Request& request)
{
    if (request.interpolation != KFCURVE_INTERP_CUBIC || !curve.KeyGet(index).IsCubic()) return;
    switch (request.tangentMode & KFCURVE_TAN_MODE_MASK) {
        case KFCURVE_TAN_AUTO:
            curve.KeySetTangeantMode(index, request.tangentMode | KFCURVE_TAN_BREAK);
            break;
        case KFCURVE_TAN_USER:
            curve.KeySetTangeantMode(index, KFCURVE_TAN_USER);
            break;
        case KFCURVE_TAN_TCB:
            curve.KeySetTangeantMode(index, KFCURVE_TAN_TCB);
            curve.KeySetDataFloat(index, eTcbTension, request.GetTension());
            curve.KeySetDataFloat(index, eTcbContinuity, request.GetTCBContinuity());
            curve.KeySetDataFloat(index, eTcbBias, 0.0f);
            break;
    }
}

KFCurveKey GetNewKey(const Request& request)
{
    KFCurveKey key;
    if (request.IsTCB()) {
        key.SetTCB(request.time, request.value, request.GetTension(), request.GetTCBContinuity());
        return key;
    }
    key.Set(request.time, request.value, request.interpolation, request.tangentMode);
    if (request.IsFlat() && key.IsCubic() && key.GetTangeantMode() == KFCURVE_TAN_AUTO) {
        key.SetBreak(true);
        key.SetDataFloat(eRightDerivative, kCornerAuto);
    }
    return key;
}

// Returns the index of the key at a position, or of the nearest key within the tolerance. The tolerance is a
// fraction of the time between two keys. Returns -1 if there is no such key.
int FindKey(const KFCurve& curve, const KFCurvePlace& place, double tolerance)
{
    if (place.IsOnKey()) return place.mKey;
    if (tolerance <= 0.0 || place.mKey < 0 || place.mKey == curve.KeyGetCount() - 1) return -1;
    const bool isNextNearer = place.mFraction > 0.5;
    const double distance = isNextNearer ? 1.0 - place.mFraction : place.mFraction;
    return distance > tolerance ? -1 : isNextNearer ? place.mKey + 1 : place.mKey;
}

// Sets the right tangent of a key. If the key is the last one, changes only automatic tangents: a fixed slope
// might already have been set there for the next key, which is appended later.
void SetRightSide(KFCurve& curve, int index, const KFCurveTangeantInfo& info, bool forceDerivative = false)
{
    if (index < curve.KeyGetCount() - 1) {
        curve.KeySetRightDerivativeInfo(index, info, forceDerivative);
    } else if (curve.KeyGet(index).HasAutoTangeants()) {
        curve.KeySetRightAuto(index, info.mAuto);
    }
}

void ChangeKey(KFCurve& curve, int index, const Request& request, bool tangentOverride)
{
    const bool hasNext = index + 1 < curve.KeyGetCount();
    KFCurveTangeantInfo left = curve.KeyGetLeftDerivativeInfo(index);
    KFCurveTangeantInfo right = curve.KeyGetRightDerivativeInfo(index);
    const KFCurveTangeantInfo nextLeft =
        hasNext ? curve.KeyGetLeftDerivativeInfo(index + 1) : KFCurveTangeantInfo();
    const bool wasTCB = curve.KeyGet(index).IsTCB();

    if (!tangentOverride) {
        curve.KeySetValue(index, request.value);
        curve.KeySetTime(index, request.time);
    } else if (request.IsTCB()) {
        curve.KeySetTCB(index, request.time, request.value);
    } else {
        curve.KeySet(index, request.time, request.value, request.interpolation, request.tangentMode);
    }
    if (request.IsFlat()) {
        Flatten(left);
        Flatten(right);
        MakeFlat(curve, index, request);
    }
    curve.KeySetLeftDerivativeInfo(index, left);
    SetRightSide(curve, index, right);
    // This key stores the left tangent of the next key. Restore this tangent if this key was replaced, or
    // changed to or from TCB tangents: TCB keys have no memory for the tangent of the next key.
    if (tangentOverride || wasTCB != curve.KeyGet(index).IsTCB())
        KFCurveRestoreLeftSide(curve, index + 1, nextLeft);
}

// Makes the curve smooth at a key that was the first or last one until another key was added. The new side of
// the key gets the slope of its old side.
void SmoothPreviousEnd(KFCurve& curve, int index, const KFCurveTangeantInfo& oldSide, bool wasFirst)
{
    const uint32_t mode = curve.KeyGetTangeantMode(index);
    const float autoValue = wasFirst ? curve.KeyGetRightAuto(index) : curve.KeyGetLeftAuto(index);
    const bool isOwnSlope = (mode & KFCURVE_TAN_USER) || ((mode & KFCURVE_TAN_AUTO) && autoValue != 0.0f);
    const bool isBrokenAuto = (mode & KFCURVE_TAN_AUTO_BREAK) == KFCURVE_TAN_AUTO_BREAK;
    const bool goesTogether = isOwnSlope && !(mode & KFCURVE_TAN_BREAK);
    if (wasFirst) {
        curve.KeySetLeftDerivativeInfo(index, oldSide, isOwnSlope);
        if (isBrokenAuto) curve.KeySetLeftAuto(index, kCornerAuto);
        if (goesTogether) SetRightSide(curve, index, oldSide, true);
    } else {
        SetRightSide(curve, index, oldSide, isOwnSlope);
        if (isBrokenAuto) curve.KeySetRightAuto(index, kCornerAuto);
        if (goesTogether) curve.KeySetLeftDerivativeInfo(index, oldSide, true);
    }
}

void AddKey(KFCurve& curve, const KFCurvePlace& place, const Request& request, int* last)
{
    const int previous = place.GetLastKeyBefore(), next = place.GetFirstKeyFrom();
    const bool hasPrevious = previous >= 0, hasNext = next < curve.KeyGetCount();

    // The tangents of the adjacent keys and of the new key. The first and the last key of the curve have a
    // tangent on one side only, which is used for both sides.
    KFCurveTangeantInfo previousLeft, previousRight, nextLeft, nextRight;
    if (hasPrevious) {
        previousLeft = curve.KeyGetLeftDerivativeInfo(previous);
        previousRight = hasNext ? curve.KeyGetRightDerivativeInfo(previous) : previousLeft;
    }
    if (hasNext) {
        nextRight = curve.KeyGetRightDerivativeInfo(next);
        nextLeft = hasPrevious ? curve.KeyGetLeftDerivativeInfo(next) : nextRight;
    }
    KFCurveTangeantInfo left;
    left.mDerivative = curve.EvaluateLeftDerivative(request.time);
    if (request.IsFlat()) Flatten(left);
    KFCurveTangeantInfo right = left;

    const KFCurveKey key = GetNewKey(request);
    const int index = curve.KeyAdd(request.time, key, last);
    if (!hasPrevious && !hasNext) return;

    if (request.IsFlat()) MakeFlat(curve, index, request);
    curve.KeySetLeftDerivativeInfo(index, left);
    SetRightSide(curve, index, right);
    if (hasPrevious && curve.KeyGet(previous).IsCubic()) {
        KFCurveRestoreLeftSide(curve, index + 1, nextLeft);
    } else {
        // Unlike `KFCurveRestoreLeftSide`, this also sets the right slope of a key with `KFCURVE_TAN_USER`,
        // which makes the curve smooth there.
        curve.KeySetLeftDerivativeInfo(index + 1, nextLeft);
    }
    if (!hasPrevious) SmoothPreviousEnd(curve, index + 1, nextLeft, true);
    if (!hasNext) SmoothPreviousEnd(curve, index - 1, previousRight, false);
    if (request.continuity != KFCURVE_CANDIDATE_INSERT) return;

    if (hasPrevious && hasNext && (previousRight.mWeighted || nextLeft.mWeighted) &&
        curve.KeyGet(previous).IsCubic() && key.IsCubic() && !key.IsTCB()) {
        KFCurveSplitWeights(place.mFraction, previousRight, left, right, nextLeft);
        SetRightSide(curve, previous, previousRight, true);
        curve.KeySetLeftDerivativeInfo(index, left, true);
        SetRightSide(curve, index, right, true);
        curve.KeySetLeftDerivativeInfo(index + 1, nextLeft);
    }
    if (hasPrevious && curve.KeyGetInterpolation(previous) == KFCURVE_INTERP_CONSTANT &&
        request.interpolation == KFCURVE_INTERP_CONSTANT)
        curve.KeySetConstantMode(index, curve.KeyGetConstantMode(previous));

    // The slopes of automatic and TCB keys depend on the adjacent keys, which have changed. Set the old
    // slopes again.
    if (hasPrevious) KFCurveSetSlopes(curve, previous, previousLeft.mDerivative, previousRight.mDerivative);
    KFCurveSetSlopes(curve, index, left.mDerivative, right.mDerivative);
    if (hasNext) KFCurveSetSlopes(curve, index + 1, nextLeft.mDerivative, nextRight.mDerivative);
}

bool MakeKey(KFCurve& curve, const Request& request, bool tangentOverride, double tolerance, int* last)
{
    const KFCurveModification modification(curve);
    const KFCurvePlace place = curve.KeyFindPlace(request.time);
    const int index = FindKey(curve, place, tolerance);
    if (index < 0) {
        AddKey(curve, place, request, last);
        return true;
    }
    if (request.continuity == KFCURVE_CANDIDATE_INSERT) return false;
    ChangeKey(curve, index, request, tangentOverride);
    if (last) *last = index;
    return true;
}

}  // namespace

void KFCurveSplitWeights(double fraction, KFCurveTangeantInfo& start, KFCurveTangeantInfo& left,
                         KFCurveTangeantInfo& right, KFCurveTangeantInfo& end)
{
    // If tangents have weights, not only the value but also the time is a cubic Bezier curve. Split the curve
    // of the time with De Casteljau's algorithm.
    const double at = KFCurveFindParameter(float(fraction), start.mWeight, end.mWeight);
    const double first = start.mWeight, second = 1.0 - end.mWeight;
    const double q0 = at * first;
    const double q1 = first + at * (second - first);
    const double q2 = second + at * (1.0 - second);
    const double r0 = q0 + at * (q1 - q0);
    const double r1 = q1 + at * (q2 - q1);
    const double middle = r0 + at * (r1 - r0);

    const auto setWeight = [](KFCurveTangeantInfo& side, double weight) {
        // Keys truncate weights to steps of 1/9999. Add half a step to round them instead.
        side.mWeight = float(weight + 0.5 / 9999.0);
        side.mWeighted = true;
    };
    setWeight(start, q0 / fraction);
    setWeight(left, (middle - r0) / fraction);
    setWeight(right, (r1 - middle) / (1.0 - fraction));
    setWeight(end, (1.0 - q2) / (1.0 - fraction));
}

void KFCurveSetSlopes(KFCurve& curve, int index, float left, float right)
{
    if (curve.KeyGetInterpolation(index) == KFCURVE_INTERP_CUBIC &&
        curve.KeyGetTangeantMode(index) == KFCURVE_TAN_TCB) {
        double tension = curve.KeyGetDataFloat(index, eTcbTension), continuity, bias;
        KFCURVE_ComputeTCBFromBezierForKey(tension, continuity, bias, left, right, &curve, index);
        curve.KeySetDataFloat(index, eTcbTension, float(tension));
        curve.KeySetDataFloat(index, eTcbContinuity, float(continuity));
        curve.KeySetDataFloat(index, eTcbBias, float(bias));
        return;
    }
    // Set the left slope first: `KeySetLeftDerivative` can change the right slope too.
    curve.KeySetLeftDerivative(index, left);
    curve.KeySetRightDerivative(index, right);

    // `KFCURVE_TAN_CLAMP` sets the slope to 0 if an adjacent key has the same value. If another slope was
    // requested, remove this flag.
    if (!(curve.KeyGetTangeantMode(index, true) & KFCURVE_TAN_CLAMP)) return;
    if ((left != 0.0f && curve.KeyGetLeftDerivative(index) == 0.0f) ||
        (right != 0.0f && curve.KeyGetRightDerivative(index) == 0.0f))
        curve.KeySetTangeantMode(index, curve.KeyGetTangeantMode(index));
}

bool KFCurve::CandidateClear()
{
    CandidateReset();
    mCandidateValue = 0.0f;
    return true;
}

bool KFCurve::CandidateSet(KTime time, double value)
{
    CandidateStore(time, value, true);
    CountChange();
    return true;
}

double KFCurve::CandidateEvaluate(KTime time, int* hint)
{
    if (!IsCandidateSet() || time != mCandidateTime) CandidateStore(time, Evaluate(time, hint), false);
    return mCandidateValue;
}

bool KFCurve::CandidateKey(int* last, uint32_t interpolation, uint32_t tangentMode, int continuity,
                           bool tangentOverride, KTime time, double tolerance)
{
    if (time == KFCURVE_INFINITE_TIME) time = mCandidateTime;
    if (time == KFCURVE_INFINITE_TIME) return false;
    return MakeKey(*this, {time, mCandidateValue, interpolation, tangentMode, continuity}, tangentOverride,
                   tolerance, last);
}

int KFCurve::KeyInsert(KTime time, int* hint)
{
    const KFCurvePlace place = KeyFindPlace(time, hint);
    if (mKeyCount == 0) return KeyAdd(time, hint);
    if (place.IsOnKey()) return place.mKey;

    const int index = place.GetFirstKeyFrom();
    const int model = std::max(std::min(index, mKeyCount - 1) - 1, 0);
    const float value = float(CandidateEvaluate(time, hint));
    MakeKey(*this, {time, value, KeyGetInterpolation(model), KeyGetTangeantMode(model)}, true, 0.0, hint);
    return index;
}

}  // namespace zemsdk_vq_infra
