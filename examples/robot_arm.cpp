// A small robot arm: keys on its joints, where its hand is over time, and again after its base has moved.
// Then the other kind of animation, which moves nothing by itself.

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

KTime Seconds(double seconds)
{
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

/// Makes a node at a place that is measured from its parent.
KZemNode* AddPart(KZemNode* parent, const char* name, const KZemVector4& place)
{
    KZemNode* part = KZemNode::Create(parent, name);
    part->SetDefaultT(place);
    return part;
}

/// Gives a joint an angle about one of its axes at a time, in the scene's current take.
void KeyAngle(KZemNode* joint, const char* axis, double seconds, float degrees)
{
    joint->mLclRotation.GetKFCurveNode(true);
    KFCurve* curve = joint->mLclRotation.GetKFCurve(axis);
    const int key = curve->KeyAdd(Seconds(seconds));
    curve->KeySetValue(key, degrees);
    curve->KeySetInterpolation(key, KFCURVE_INTERP_LINEAR);
}

void PrintPath(KZemNode* node)
{
    for (double seconds = 0; seconds <= 2; seconds += 0.5) {
        const KZemVector4 place = node->GetGlobalFromCurrentTake(Seconds(seconds)).GetT();
        std::printf("  %.1f s: the %s is at %6.2f %6.2f %6.2f\n", seconds, node->GetName(), place.x, place.y,
                    place.z);
    }
}

}  // namespace

int main()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "Workshop");

    KZemNode* base = AddPart(scene->GetRootNode(), "base", {0, 0, 0});
    KZemNode* shoulder = AddPart(base, "shoulder", {0, 1, 0});
    KZemNode* elbow = AddPart(shoulder, "elbow", {3, 0, 0});
    KZemNode* hand = AddPart(elbow, "hand", {2, 0, 0});

    // A take is a named clip of animation.
    scene->CreateTake("Lift");
    scene->SetCurrentTake("Lift");
    KeyAngle(shoulder, "Z", 0, 0);
    KeyAngle(shoulder, "Z", 2, 90);
    KeyAngle(elbow, "Z", 0, 0);
    KeyAngle(elbow, "Z", 2, -120);

    // Whatever its keys say, the elbow stops at a right angle.
    KZemLimits& limits = elbow->GetLimits().mRotationLimits;
    limits.SetLimitMin({0, 0, -90});
    limits.SetLimitMinActive(false, false, true);

    std::printf("The arm lifts:\n");
    PrintPath(hand);

    // All that hangs below a node follows it.
    base->SetDefaultT({10, 0, 5});
    std::printf("The same with its base at 10 0 5:\n");
    PrintPath(hand);

    // Animation stacks hold layers of curves, for hosts that mix them in their own way. Nodes go by takes
    // alone.
    KZemAnimStack* stack = KZemAnimStack::Create(scene, "Tremble");
    KZemAnimLayer* layer = KZemAnimLayer::Create(stack, "Motor");
    auto* curve = shoulder->mLclRotation.GetCurve<KZemAnimCurveKFCurve>(layer, "Z", true);
    curve->KeySet(0, Seconds(0), 0, KFCURVE_INTERP_LINEAR, KFCURVE_TAN_AUTO);
    curve->KeySet(1, Seconds(2), 4, KFCURVE_INTERP_LINEAR, KFCURVE_TAN_AUTO);
    std::printf("At 1 s, layer %s has %g degrees for the %s, which stands at the %g of its take.\n",
                layer->GetName(), curve->Evaluate(Seconds(1)), shoulder->GetName(),
                shoulder->GetLocalRFromCurrentTake(Seconds(1)).z);

    manager->Destroy();
    return 0;
}
