#include "zemfilesdk/animation/unroll.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/curve_settings.h"
#include "zemfilesdk/animation/euler_curves_p.h"
#include "zemfilesdk/animation/transform.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged", "Need rotation curvenode", "Unexepected"};
constexpr char kNoRotationText[] = "Unroll Filter, Works only on rotation CurveNodes.";

int CountKeys(const KFCurve& curve, KTime start, KTime stop)
{
    return curve.KeyFindPlace(stop).GetFirstKeyAfter() - curve.KeyFindPlace(start).GetFirstKeyFrom();
}

}  // namespace

KFCurveFilterUnroll::KFCurveFilterUnroll() : KFCurveFilter("Unroll Filter", kErrorTexts)
{
    KFCurveFilterUnroll::Reset();
}

bool KFCurveFilterUnroll::Apply(KFCurve&)
{
    return Fail(eNeedRotationNode, kNoRotationText);
}

bool KFCurveFilterUnroll::Apply(KFCurve** curves, int count)
{
    if (count != 3) return Fail(eNeedRotationNode, kNoRotationText);
    return KEulerCurves::ApplyAsNode(*this, curves, mRotationOrder);
}

bool KFCurveFilterUnroll::Apply(KFCurveNode& node, bool)
{
    if (node.GetLayerType() != KFCURVENODE_LAYER_EULER) return Fail(eNeedRotationNode, kNoRotationText);
    for (const char* name : {"X", "Y", "Z"}) {
        const KFCurveNode* channel = node.FindRecursive(name);
        if (channel && !channel->FCurveGet()) return Fail(eNeedRotationNode, kNoRotationText);
    }
    mRotationOrder = node.GetRotationOrder();
    return DoUnroll(&node);
}

bool KFCurveFilterUnroll::DoUnroll(KFCurveNode* node)
{
    if (node->GetCount() != 3) return Fail(eNeedRotationNode, kNoRotationText);
    const KEulerCurves::Sources sources = {node->Get(0)->FCurveGet(), node->Get(1)->FCurveGet(),
                                           node->Get(2)->FCurveGet()};
    if (!sources[0] || !sources[1] || !sources[2]) return Fail(eNeedRotationNode, kNoRotationText);

    KEulerCurves curves(*node, sources);
    curves.Synchronize();
    if (curves[0].KeyGetCount() == 0) return Fail(eNoKey, "Unroll Filter, No key to be filtered.");
    const int first = GetStartKey(curves[0]), last = GetStopKey(curves[0]);
    if (first >= last) return true;

    const KTime start = curves[0].KeyGetTime(first), stop = curves[0].KeyGetTime(last);
    bool isChanged = std::any_of(sources.begin(), sources.end(), [&](const KFCurve* source) {
        return CountKeys(*source, start, stop) != last - first + 1;
    });

    const int middle = KQDRotationOrder(mRotationOrder).GetAxes()[1];
    KgeRVector reference(0.0, 0.0, 0.0);
    bool hasReference = first == 0;
    for (int key = first; key <= last; ++key) {
        KgeRVector angles = curves.GetAngles(key);
        if (!KEulerCurves::AreUsable(angles)) continue;
        if (!hasReference) reference = angles;
        hasReference = true;

        if (KEulerCurves::SelectNearest(angles, reference, mRotationOrder))
            KFCurveScaleSlopes(curves[middle], key, key, -1.0);
        for (int axis = 0; axis < 3; ++axis) {
            isChanged = isChanged || curves[axis].KeyGetValue(key) != float(angles[axis]);
            curves[axis].KeySetValue(key, float(angles[axis]));
        }
        if (!mTestForPath || InterpolationQualityFactor(reference, angles) >= mQualityTolerance)
            reference = angles;
    }
    if (isChanged) curves.WriteBack(start, stop);
    return true;
}

double KFCurveFilterUnroll::InterpolationQualityFactor(const KgeRVector& previous, const KgeRVector& current)
{
    constexpr double kDegreesPerRadian = 57.29577951308232;
    const double squareDistance = KEulerCurves::GetSquareDistance(previous, current);
    if (squareDistance <= DBL_EPSILON) return 100.0;

    KgeRMatrix turn;
    KgeRotationMultTranspose(turn, KgeRMatrix(previous), KgeRMatrix(current));
    double q[4];
    KgeMatrixToQuaternion(q, turn);
    const double angle = 2.0 * std::acos(std::min(q[3], 1.0)) * kDegreesPerRadian;
    return angle * angle / squareDistance;
}

void KFCurveFilterUnroll::Reset()
{
    mQualityTolerance = KFCURVE_GetRotationFilterUnrollQuality();
    mTestForPath = KFCURVE_GetRotationFilterUnrollTestForPath();
    mRotationOrder = 0;
    KFCurveFilter::Reset();
}

}  // namespace zemsdk_vq_infra
