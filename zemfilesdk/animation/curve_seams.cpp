// Restores the shape of a curve after keys of another curve were inserted.

#include <algorithm>
#include <cmath>

#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/curve_seams_p.h"

namespace zemsdk_vq_infra {

namespace {

// The largest difference between two slopes that count as equal, because the curve looks the same with both.
// The difference is multiplied by the duration of the segment, and is relative to the range of values around
// the segment.
constexpr double kSlopeTolerance = 4e-6;

// Whether a segment looks the same if the slope at one of its ends is `slope` instead of `wanted`. `segment`
// is the index of the key at its start.
bool LooksAlike(const KFCurve& curve, int segment, float slope, float wanted)
{
    const int last = curve.KeyGetCount() - 1;
    if (segment < 0 || segment >= last || !curve.KeyGet(segment).IsCubic() || slope == wanted) return true;
    // Don't try to restore a slope that is infinite or NaN.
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

// Sets the left slope of a key without changing its right slope. The previous key stores the left slope, so
// the previous key must have user or automatic tangents.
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

// Changes the tangents of a cubic key to `KFCURVE_TAN_USER_BREAK`, with the given slopes. `nextLeft` is the
// left slope that the next key should have.
//
// If the previous key is a TCB key, it can't store the left slope of this key: the slope then results from
// the tension, continuity and bias of the previous key. If this slope is wrong, the previous key is changed
// in the same way, and so on.
void MakeUserKey(KFCurve& curve, KFCurveKeySlopes slopes, float nextLeft)
{
    while (true) {
        const int index = slopes.mIndex;
        if (curve.KeyGet(index).IsTCB()) curve.KeySetDataFloat(index, eNextLeftDerivative, 0.0f);
        curve.KeySetTangeantMode(index, KFCURVE_TAN_USER_BREAK);
        curve.KeySetDataFloat(index, eRightDerivative, slopes.mRight);
        SetLeft(curve, index + 1, nextLeft);
        // If the next key is automatic, its left slope is stored as an auto value, which is relative to the
        // adjacent keys. If no auto value results in `nextLeft`, give the next key user tangents too.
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

// Sets the tension, continuity and bias with which a TCB key has the given slopes. If this is impossible, or
// would change the left slope of the next key, restores the key and returns false.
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
    // Don't change a key that already has these slopes. Because of rounding errors, setting them again could
    // change its automatic tangents slightly.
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
    // Automatic keys can't store very small slopes: they become 0 when they are converted to auto values. So
    // give the key user tangents.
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
