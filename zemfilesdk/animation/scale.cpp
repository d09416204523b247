/*
 * Multiplies the value of a curve and then its keys in the filter's span. The slopes are captured
 * before the key values change, and written back multiplied by the same factor.
 */
#include "zemfilesdk/animation/scale.h"

#include "zemfilesdk/animation/curve_p.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged"};

}  // namespace

KFCurveFilterScale::KFCurveFilterScale() : KFCurveFilter("Filter Scale", kErrorTexts) {}

bool KFCurveFilterScale::Apply(KFCurve& curve)
{
    if (mScale == 0.0 || mScale == 1.0)
        return Fail(eLeftUnchanged, "FilterScale, No key were changed by filter.");

    curve.SetValue(float(curve.GetValue() * mScale));
    if (curve.KeyGetCount() == 0) return true;

    const KFCurveModification modification(curve);
    const int first = GetStartKey(curve), last = GetStopKey(curve);
    const KFCurveSlopes slopes(curve, first, last);
    for (int i = first; i <= last; ++i) curve.KeyMultValue(i, float(mScale));
    slopes.Restore(mScale);
    return true;
}

void KFCurveFilterScale::Reset()
{
    // After this, `Apply` fails until `SetScale` sets a factor other than 0 and 1.
    mScale = 0.0;
    KFCurveFilter::Reset();
}

}  // namespace zemsdk_vq_infra
