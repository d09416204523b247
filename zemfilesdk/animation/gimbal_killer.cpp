#include "zemfilesdk/animation/gimbal_killer.h"

#include <vector>

#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/euler_curves_p.h"
#include "zemfilesdk/animation/transform.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[] = {"No key", "Left unchanged", "Not 3 curve", "Not rotation node"};

// No keys are added between two keys if the squared distance of their angles, or the time between them, is
// below these limits.
constexpr double kNearSquareDegrees = 75.0;
constexpr double kNearSeconds = 1.0 / 1200.0;

struct Pose {
    KTime time;
    double seconds;
    KgeRVector angles;
};

Pose GetPose(KEulerCurves& curves, int index)
{
    const KTime time = curves[0].KeyGetTime(index);
    return {time, time.GetSecondDouble(), curves.GetAngles(index)};
}

bool AreNear(const Pose& from, const Pose& to)
{
    return KEulerCurves::GetSquareDistance(from.angles, to.angles) < kNearSquareDegrees ||
           to.seconds - from.seconds < kNearSeconds;
}

// Returns a pose on the shortest rotation from `from` to `to`. Tries half of the way, then a quarter and so
// on, until the pose is near `from`.
Pose GetStep(const Pose& from, const Pose& to, const KgeRMatrix& target, const KQDRotationOrder& order)
{
    KgeRMatrix start, back, turn;
    order.V2M(start, from.angles);
    KgeRotationMultTranspose(back, start, KgeRMatrix());
    KgeRotationMult(turn, target, back);
    double q[4];
    KgeMatrixToQuaternion(q, turn);

    for (double part = 0.5;; part /= 2) {
        const double partOfTurn[] = {part * q[0], part * q[1], part * q[2], part * q[3] + (1 - part)};
        KgeQuaternionToMatrix(turn, partOfTurn);
        KgeRMatrix rotation;
        KgeRotationMult(rotation, turn, start);

        Pose step;
        step.seconds = (1 - part) * from.seconds + part * to.seconds;
        step.time.SetSecondDouble(step.seconds);
        order.M2V(step.angles, rotation);
        KEulerCurves::SelectNearest(step.angles, from.angles, order.GetOrder());
        if (AreNear(from, step)) return step;
    }
}

// Returns the poses of the keys after `first`, up to `last`, with additional poses on the shortest path
// between them.
std::vector<Pose> FollowKeys(KEulerCurves& curves, int first, int last, const KQDRotationOrder& order)
{
    std::vector<Pose> poses;
    poses.reserve(size_t(last - first));
    Pose previous = GetPose(curves, first);
    KgeRVector reference = previous.angles;
    for (int key = first + 1; key <= last; ++key) {
        Pose pose = GetPose(curves, key);
        if (KEulerCurves::AreUsable(pose.angles)) {
            KgeRMatrix target;
            order.V2M(target, pose.angles);
            if (KEulerCurves::AreUsable(reference))
                KEulerCurves::SelectNearest(pose.angles, reference, order.GetOrder());
            while (KEulerCurves::AreUsable(previous.angles) && !AreNear(previous, pose)) {
                previous = poses.emplace_back(GetStep(previous, pose, target, order));
                KEulerCurves::SelectNearest(pose.angles, previous.angles, order.GetOrder());
            }
            reference = pose.angles;
        }
        previous = poses.emplace_back(pose);
    }
    return poses;
}

// Replaces all keys after `index` with one key for each pose. The new keys have automatic tangents.
void ReplaceKeysAfter(KFCurve& curve, int index, const std::vector<Pose>& poses, int axis)
{
    if (poses.empty()) return;
    // The key at `index` also stores the left derivative of the next key. The next key becomes automatic, and
    // would interpret this derivative as an adjustment of its automatic slope. So set the stored value to 0.
    if (KFCurveStoresLeftDerivative(curve.KeyGet(index), curve.KeyGet(index + 1)))
        curve.KeySetDataFloat(index, eNextLeftDerivative, 0.0f);
    curve.Delete(index + 1, curve.KeyGetCount() - 1);
    curve.ResizeKeyBuffer(index + 1 + int(poses.size()));
    for (const Pose& pose : poses) curve.KeyAppendFast(pose.time, float(pose.angles[axis]));
}

}  // namespace

KFCurveFilterGimbleKiller::KFCurveFilterGimbleKiller() : KFCurveFilter("Gimble Killer", kErrorTexts) {}

bool KFCurveFilterGimbleKiller::Apply(KFCurve&)
{
    return Fail(eNotThreeCurves);
}

bool KFCurveFilterGimbleKiller::Apply(KFCurve** curves, int count)
{
    if (count != 3) return Fail(eNotThreeCurves, "Need 3 KFCurve to apply a gimble killer filter.");
    return KEulerCurves::ApplyAsNode(*this, curves, eKgeXYZ);
}

bool KFCurveFilterGimbleKiller::Apply(KFCurveNode& node, bool)
{
    if (node.GetCount() != 3)
        return Fail(eNotThreeCurves, "Gimble Killer. ioCurveNode does not have 3 childs.");
    if (node.GetLayerType() != KFCURVENODE_LAYER_EULER)
        return Fail(eNotRotationNode, "Gimble Killer. Not a Rotation node!");

    const auto findCurve = [&node](const char* name) {
        const KFCurveNode* channel = node.FindRecursive(name);
        return channel ? channel->FCurveGet() : nullptr;
    };
    const KEulerCurves::Sources sources = {findCurve("X"), findCurve("Y"), findCurve("Z")};
    if (!sources[0] || !sources[1] || !sources[2]) return Fail(eNotThreeCurves);
    if (sources[0]->KeyGetCount() == 0) return Fail(eNoKey);

    KEulerCurves curves(node, sources);
    if (mApplyKeySyncFilter) {
        curves.Synchronize();
    } else if (!curves.AreInSync()) {
        return Fail(eLeftUnchanged);
    }
    const int first = GetStartKey(curves[0]), last = GetStopKey(curves[0]);
    if (first > last) return true;

    const KTime start = curves[0].KeyGetTime(first), stop = curves[0].KeyGetTime(last);
    if (first == last && (start < GetStartTime() || start > GetStopTime())) return true;
    const std::vector<Pose> poses =
        FollowKeys(curves, first, last, KQDRotationOrder(node.GetRotationOrder()));
    for (int axis = 0; axis < 3; ++axis) ReplaceKeysAfter(curves[axis], first, poses, axis);
    curves.WriteBack(start, stop);
    return true;
}

void KFCurveFilterGimbleKiller::Reset()
{
    mApplyKeySyncFilter = true;
    KFCurveFilter::Reset();
}

}  // namespace zemsdk_vq_infra
