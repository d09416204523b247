/*
 * Retimes the keys in order, because each new time depends on the previous key's, and corrects the
 * slopes after scaling.
 */
#include "zemfilesdk/animation/time_shift_and_scale.h"

#include <algorithm>

#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged"};

}  // namespace

KFCurveFilterTimeShiftAndScale::KFCurveFilterTimeShiftAndScale()
    : KFCurveFilter("TimeShiftAndScaleFilter", kErrorTexts)
{
}

bool KFCurveFilterTimeShiftAndScale::Apply(KFCurve& curve)
{
    const bool isScaled = mScale > 0.0 && mScale != 1.0;
    if (!isScaled && mShift == KTime(0))
        return Fail(eLeftUnchanged, "TimeShiftAndScaleFilter, No key were changed by filter.");
    const int count = curve.KeyGetCount();
    if (count == 0) return Fail(eNoKey, "TimeShiftAndScaleFilter, No key to be filtered.");

    const KFCurveModification modification(curve);
    const KFCurveSlopes slopes(curve, 0, count - 1);
    for (int i = 0; i < count; ++i) {
        KTime time = KFCurveMoveTime(curve.KeyGetTime(i), mShift);
        // The shift is scaled too: with 1 s and a factor of 0.5, a key at 2 s moves to 1.5 s.
        if (isScaled) time.SetSecondDouble(time.GetSecondDouble() * mScale);
        // Keep the keys at least one tick apart, even at the largest possible time.
        if (i > 0) time = std::max(time, curve.KeyGetTime(i - 1) + KTime(1));
        // Leaves one tick for each later key: of three keys, the first stays at least two ticks
        // below the limit.
        curve.KeySetTime(i, std::min(time, KFCURVE_INFINITE_TIME - KTime(count - 1 - i)));
    }
    // Slopes are value per time, so doubling the times halves them.
    if (isScaled) slopes.Restore(1.0 / mScale);
    return true;
}

}  // namespace zemsdk_vq_infra
