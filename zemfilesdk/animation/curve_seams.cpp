// Keeping the shape of a curve where keys of different origin meet.

#include <algorithm>
#include <cmath>

#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/curve_seams_p.h"

namespace zemsdk_vq_infra {

namespace {

// How far a wrong slope may lead over a whole segment, in parts of the range of the values around it. The
// curve moves by less than half of that.
constexpr double kSlopeTolerance = 4e-6;

// Whether the segment that a key starts looks the same with either slope at one of its ends.
bool LooksAlike(const KFCurve& curve, int segment, float slope, float wanted)
{
    const int last = curve.KeyGetCount() - 1;
    if (segment < 0 || segment >= last || !curve.KeyGet(segment).IsCubic() || slope == wanted) return true;
    // Nothing is gained by passing on what is no number.
    if (!std::isfinite(wanted)) return true;

    float low = INFINITY, high = -INFINITY;
    for (int i = std::max(segment - 1, 0); i <= std::min(segment + 2, last); ++i) {
        if (!std::isfinite(curve.KeyGetValue(i))) continue;
        low = std::min(low, curve.KeyGetValue(i));
        high = std::max(high, curve.KeyGetValue(i));
    }
    const double seconds = KFCurveGetSeconds(curve.KeyGetTime(segment), curve.KeyGetTime(segment + 1));
    const double range = std::max(double(high) - low, std::abs(wanted) * seconds / 3);
    return std::abs(double(slope) - wanted) * seconds <= kSlopeTolerance * range;
}

bool HasLeft(const KFCurve& curve, int index, float slope)
{
    return index >= curve.KeyGetCount() ||
           LooksAlike(curve, index - 1, curve.KeyGetLeftDerivative(index), slope);
}

bool HasSlopes(const KFCurve& curve, const KFCurveKeySlopes& slopes)
{
    return HasLeft(curve, slopes.mIndex, slopes.mLeft) &&
           LooksAlike(curve, slopes.mIndex, curve.KeyGetRightDerivative(slopes.mIndex), slopes.mRight);
}

KFCurveKeySlopes GetSlopes(const KFCurve& curve, int index)
{
    if (index >= curve.KeyGetCount()) return {index, 0.0f, 0.0f};
    return {index, curve.KeyGetLeftDerivative(index), curve.KeyGetRightDerivative(index)};
}

// The key before must be the user's or automatic. The right side stays, also that of an unbroken key.
void SetLeft(KFCurve& curve, int index, float slope)
{
    if (HasLeft(curve, index, slope)) return;
    if (KFCurveStoresLeftDerivative(curve.KeyGet(index - 1), curve.KeyGet(index))) {
        curve.KeySetDataFloat(index - 1, eNextLeftDerivative, slope);
    } else {
        curve.KeySetLeftDerivative(index, slope);
    }
}

bool StoresNextLeft(const KFCurveKey& key)
{
    return key.HasUserTangeants() || key.HasAutoTangeants();
}

// Makes a broken user key of a cubic one. Such a key takes its left slope from the numbers of a TCB key
// before it; where that gives another one, the TCB key goes the same way.
void MakeUserKey(KFCurve& curve, KFCurveKeySlopes slopes, float nextLeft)
{
    while (true) {
        const int index = slopes.mIndex;
        if (curve.KeyGet(index).IsTCB()) curve.KeySetDataFloat(index, eNextLeftDerivative, 0.0f);
        curve.KeySetTangeantMode(index, KFCURVE_TAN_USER_BREAK);
        curve.KeySetDataFloat(index, eRightDerivative, slopes.mRight);
        SetLeft(curve, index + 1, nextLeft);
        // An automatic key that had its left slope from a TCB key may find no auto value for it.
        if (!HasLeft(curve, index + 1, nextLeft) && curve.KeyGet(index + 1).HasAutoTangeants()) {
            MakeUserKey(curve, {index + 1, nextLeft, curve.KeyGetRightDerivative(index + 1)},
                        GetSlopes(curve, index + 2).mLeft);
        }
        if (HasLeft(curve, index, slopes.mLeft)) return;
        if (StoresNextLeft(curve.KeyGet(index - 1))) return SetLeft(curve, index, slopes.mLeft);
        nextLeft = slopes.mLeft;
        slopes = GetSlopes(curve, index - 1);
    }
}

// New TCB numbers stay only when they give the slopes, and leave the next key its own.
bool RefitTCB(KFCurve& curve, const KFCurveKeySlopes& slopes, float nextLeft)
{
    const KFCurveKey key = curve.KeyGet(slopes.mIndex);
    KFCurveSetSlopes(curve, slopes.mIndex, slopes.mLeft, slopes.mRight);
    if (HasSlopes(curve, slopes) && HasLeft(curve, slopes.mIndex + 1, nextLeft)) return true;
    curve.KeySet(slopes.mIndex, key);
    return false;
}

}  // namespace

void KFCurveRestoreSlopes(KFCurve& curve, const KFCurveKeySlopes& slopes)
{
    // A key that has its slopes already is left alone: it would no longer be purely automatic.
    if (HasSlopes(curve, slopes)) return;
    const int index = slopes.mIndex;
    const KFCurveKey key = curve.KeyGet(index);
    const float nextLeft = GetSlopes(curve, index + 1).mLeft;
    if (key.IsCubic() && key.IsTCB()) {
        if (!RefitTCB(curve, slopes, nextLeft)) MakeUserKey(curve, slopes, nextLeft);
        return;
    }

    KFCurveSetSlopes(curve, index, slopes.mLeft, slopes.mRight);
    if (!HasLeft(curve, index, slopes.mLeft) &&
        (!key.IsCubic() || !StoresNextLeft(curve.KeyGet(index - 1)))) {
        MakeUserKey(curve, GetSlopes(curve, index - 1), slopes.mLeft);
        KFCurveSetSlopes(curve, index, slopes.mLeft, slopes.mRight);
    }
    // Auto values can't tell very small slopes apart.
    if (key.IsCubic() && !HasSlopes(curve, slopes)) MakeUserKey(curve, slopes, nextLeft);
}

void KFCurveSetWeights(KFCurveKey& key, const KFCurveTangeantInfo& start, const KFCurveTangeantInfo& end)
{
    if (!key.IsCubic()) return;
    if (key.IsTCB() && (start.mWeighted || end.mWeighted)) key.SetTangeantMode(KFCURVE_TAN_USER_BREAK);
    key.SetTangeantWeightMode((start.mWeighted ? KFCURVE_WEIGHT_RIGHT : 0u) |
                              (end.mWeighted ? KFCURVE_WEIGHT_NEXT_LEFT : 0u));
    if (start.mWeighted) key.SetDataDouble(eRightWeight, start.mWeight);
    if (end.mWeighted) key.SetDataDouble(eNextLeftWeight, end.mWeight);
}

}  // namespace zemsdk_vq_infra
