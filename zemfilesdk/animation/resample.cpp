#include "zemfilesdk/animation/resample.h"

#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/curve_utilities.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"Bad Period", "Bad Interval"};

}  // namespace

KFCurveFilterResample::KFCurveFilterResample() : KFCurveFilter("FCurve Resample", kErrorTexts)
{
    KFCurveFilterResample::Reset();
}

bool KFCurveFilterResample::Apply(KFCurve& curve)
{
    if (mPeriod <= KTime(0)) return Fail(eBadPeriod);

    KTime start = GetStartTime(), stop = GetStopTime();
    if (const int count = curve.KeyGetCount(); count > 0) {
        if (start <= KFCURVE_MINUS_INFINITE_TIME) start = curve.KeyGetTime(0);
        if (stop >= KFCURVE_INFINITE_TIME) stop = curve.KeyGetTime(count - 1);
    }
    if (start <= KFCURVE_MINUS_INFINITE_TIME || stop >= KFCURVE_INFINITE_TIME) return Fail(eBadInterval);

    const KTime rest(start.Get() % mPeriod.Get());
    if (mKeysOnFrame && rest != KTime(0) && start - rest > KTime(0))
        start = KFCurveMoveTime(start - rest, mPeriod);
    if (stop <= start) return Fail(eBadInterval);

    KFCurve samples;
    samples.CopyFrom(curve, false);
    if (mIntelligentMode) {
        KFCurveUtils::Resample(curve, samples, start, stop, mPeriod, true);
    } else {
        KFCurveUtils::Resample(curve, samples, start, stop, mPeriod, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO,
                               true);
    }
    // There would have been too many.
    if (samples.KeyGetCount() == 0) return Fail(eBadPeriod);
    KFCurveUtils::Merge(curve, samples, curve);
    return true;
}

void KFCurveFilterResample::Reset()
{
    mKeysOnFrame = false;
    mPeriod.SetTime(0, 0, 0, 1, 0, 0, 0.0);
    mIntelligentMode = false;
    KFCurveFilter::Reset();
}

}  // namespace zemsdk_vq_infra
