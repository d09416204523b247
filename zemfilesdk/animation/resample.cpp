#include "zemfilesdk/animation/resample.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "zemfilesdk/animation/curve_node_p.h"
#include "zemfilesdk/animation/curve_utilities.h"
#include "zemfilesdk/animation/frame_times_p.h"
#include "zemfilesdk/animation/transform.h"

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

    const KTime frame = KFCurveGetFrameAt(start, mPeriod);
    if (mKeysOnFrame && frame != start && frame > KTime(0)) start = KFCurveGetNextFrame(frame, mPeriod);
    if (stop <= start) return Fail(eBadInterval);

    KFCurve samples;
    samples.CopyFrom(curve, false);
    if (mIntelligentMode) {
        KFCurveUtils::Resample(curve, samples, start, stop, mPeriod, true);
    } else {
        KFCurveUtils::Resample(curve, samples, start, stop, mPeriod, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO,
                               true);
    }
    // `KFCurveUtils::Resample` creates no samples if there would be too many.
    if (samples.KeyGetCount() == 0) return Fail(eBadPeriod);
    KFCurveUtils::Merge(curve, samples, curve);
    return true;
}

bool KFCurveFilterResample::Apply(KFCurveNode& node, bool recursive)
{
    KFCurve* angles[3];
    if (!recursive || !KFCurveGetQuaternionAngles(node, angles)) return KFCurveFilter::Apply(node, recursive);
    SampleRotation(node, angles);
    if (KFCurve* curve = node.FCurveGet()) Apply(*curve);
    return true;
}

void KFCurveFilterResample::SampleRotation(KFCurveNode& node, KFCurve* const* curves)
{
    const std::unique_ptr<KFCurveNode> shown(node.Clone());
    const KTime start = GetStartTime(), stop = GetStopTime();
    if (start <= KFCURVE_MINUS_INFINITE_TIME) SetStartTime(node.GetFirstKeyTime());
    if (stop >= KFCURVE_INFINITE_TIME) SetStopTime(node.GetLastKeyTime());
    const KTime first = GetStartTime(), last = GetStopTime();
    bool isSampled = true;
    for (int axis = 0; axis < 3; ++axis) isSampled = Apply(*curves[axis]) && isSampled;
    SetStartTime(start);
    SetStopTime(stop);
    if (!isSampled) return;

    // The samples are at the right times, but each angle was interpolated on its own. Replace their values
    // with the angles of the interpolated rotation.
    const KFCurveModification x(*curves[0]), y(*curves[1]), z(*curves[2]);
    const KQDRotationOrder order(node.GetRotationOrder());
    int hint = 0;
    KgeRVector previous;
    bool isFirst = true;
    for (int key = 0; key < curves[0]->KeyGetCount(); ++key) {
        const KTime time = curves[0]->KeyGetTime(key);
        const KFCurvePlace places[] = {curves[0]->KeyFindPlace(time), curves[1]->KeyFindPlace(time),
                                       curves[2]->KeyFindPlace(time)};
        const auto isOnKey = [](const KFCurvePlace& place) { return place.IsOnKey(); };
        if (time < first || time > last || !std::all_of(places, places + 3, isOnKey)) continue;

        double values[4];
        const KgeRVector angles(shown->GeneralEvaluate(values, time, &hint) - 3);
        KgeRVector turned = angles;
        if (!std::exchange(isFirst, false)) order.V2VRef(turned, angles, previous);
        for (int axis = 0; axis < 3; ++axis) {
            KFCurve& curve = *curves[axis];
            const int index = places[axis].mKey;
            curve.KeySetValue(index, float(turned[axis]));
            // The old slopes also come from the separate interpolation of each angle, so make the tangents
            // automatic.
            if (curve.KeyGetInterpolation(index) == KFCURVE_INTERP_CUBIC)
                curve.KeySetTangeantMode(index, KFCURVE_TAN_AUTO);
        }
        previous = turned;
    }
}

void KFCurveFilterResample::Reset()
{
    mKeysOnFrame = false;
    mPeriod.SetTime(0, 0, 0, 1, 0, 0, 0.0);
    mIntelligentMode = false;
    KFCurveFilter::Reset();
}

}  // namespace zemsdk_vq_infra
