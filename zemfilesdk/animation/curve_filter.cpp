#include "zemfilesdk/animation/curve_filter.h"

#include <algorithm>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/animation/curve_node.h"

namespace zemsdk_vq_infra {

namespace {

int GetKeyAtOrBefore(const KFCurve& curve, KTime time)
{
    return curve.KeyGetCount() == 0 ? -1 : std::max(curve.KeyFindPlace(time).mKey, 0);
}

}  // namespace

KFCurveFilter::KFCurveFilter(const char* name, const char* const* errorTexts, int errorCount)
    : mName(name), mError(errorTexts, errorCount)
{
}

bool KFCurveFilter::NeedApply(KFCurve&)
{
    return true;
}

bool KFCurveFilter::NeedApply(KFCurve** curves, int count)
{
    for (int i = 0; i < count; ++i) NeedApply(*curves[i]);
    return true;
}

bool KFCurveFilter::NeedApply(KFCurveNode& node, bool recursive)
{
    for (int i = 0; recursive && i < node.GetCount(); ++i) NeedApply(*node.Get(i), true);
    if (KFCurve* curve = node.FCurveGet()) NeedApply(&curve, 1);
    return true;
}

bool KFCurveFilter::Apply(KFCurve** curves, int count)
{
    for (int i = 0; i < count; ++i) Apply(*curves[i]);
    return true;
}

bool KFCurveFilter::Apply(KFCurveNode& node, bool recursive)
{
    for (int i = 0; recursive && i < node.GetCount(); ++i) Apply(*node.Get(i), true);
    if (KFCurve* curve = node.FCurveGet()) Apply(*curve);
    return true;
}

void KFCurveFilter::Reset()
{
    mStart = KFCURVE_MINUS_INFINITE_TIME;
    mStop = KFCURVE_INFINITE_TIME;
}

int KFCurveFilter::GetStartKey(const KFCurve& curve) const
{
    return GetKeyAtOrBefore(curve, mStart);
}

int KFCurveFilter::GetStopKey(const KFCurve& curve) const
{
    return GetKeyAtOrBefore(curve, mStop);
}

void KFCurveFilter::UpdateProgressInformation(KTime, KTime) {}

bool KFCurveFilter::Fail(int id, const char* text)
{
    mError.SetLastErrorID(id);
    if (text) mError.SetLastErrorString(text);
    return false;
}

}  // namespace zemsdk_vq_infra
