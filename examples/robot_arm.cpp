// Animates the joints of a robot arm with keys, and prints the position of its hand over time.
//
// Usage: build/examples/bin/robot_arm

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

/// Creates a node at a position relative to its parent.
KZemNode* AddNode(KZemNode* parent, const char* name, const KZemVector4& position)
{
    KZemNode* node = KZemNode::Create(parent, name);
    node->SetDefaultT(position);
    return node;
}

/// Adds a key to the rotation about the Z axis, in the scene's current take.
void AddKey(KZemNode* node, double seconds, float degrees)
{
    node->mLclRotation.GetKFCurveNode(true);  // creates the curves
    KFCurve* curve = node->mLclRotation.GetKFCurve("Z");
    const int key = curve->KeyAdd(Seconds(seconds));
    curve->KeySetValue(key, degrees);
    curve->KeySetInterpolation(key, KFCURVE_INTERP_LINEAR);
}

void PrintMotion(KZemNode* node)
{
    for (double seconds = 0; seconds <= 2; seconds += 0.5) {
        const KZemVector4 position = node->GetGlobalFromCurrentTake(Seconds(seconds)).GetT();
        std::printf("  %.1f s: (%.2f, %.2f, %.2f)\n", seconds, position.x, position.y, position.z);
    }
}

}  // namespace

int main()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* base = AddNode(scene->GetRootNode(), "base", {0, 0, 0});
    KZemNode* shoulder = AddNode(base, "shoulder", {0, 1, 0});
    KZemNode* elbow = AddNode(shoulder, "elbow", {3, 0, 0});
    KZemNode* hand = AddNode(elbow, "hand", {2, 0, 0});

    // A take is a named animation clip.
    scene->CreateTake("Lift");
    scene->SetCurrentTake("Lift");
    AddKey(shoulder, 0, 0);
    AddKey(shoulder, 2, 90);
    AddKey(elbow, 0, 0);
    AddKey(elbow, 2, -120);

    // Limits apply to animation too: the elbow stops at -90 degrees.
    KZemLimits& limits = elbow->GetLimits().mRotationLimits;
    limits.SetLimitMin({0, 0, -90});
    limits.SetLimitMinActive(false, false, true);

    std::printf("Position of the hand while the arm lifts:\n");
    PrintMotion(hand);

    // The whole arm moves with its base.
    base->SetDefaultT({10, 0, 5});
    std::printf("The same animation after moving the base to (10, 0, 5):\n");
    PrintMotion(hand);

    // Animation stacks and their layers are stored in native files, but they don't move nodes. Your program
    // can evaluate their curves and blend them as it likes.
    KZemAnimStack* stack = KZemAnimStack::Create(scene, "Vibration");
    KZemAnimLayer* layer = KZemAnimLayer::Create(stack, "Motor");
    auto* curve = shoulder->mLclRotation.GetCurve<KZemAnimCurveKFCurve>(layer, "Z", true);
    curve->KeySet(0, Seconds(0), 0, KFCURVE_INTERP_LINEAR, KFCURVE_TAN_AUTO);
    curve->KeySet(1, Seconds(2), 4, KFCURVE_INTERP_LINEAR, KFCURVE_TAN_AUTO);
    std::printf("Rotation of the shoulder at 1 s:\n");
    std::printf("  %g degrees in the take, which moves the arm\n",
                shoulder->GetLocalRFromCurrentTake(Seconds(1)).z);
    std::printf("  %g degrees in the animation layer, which is only stored\n", curve->Evaluate(Seconds(1)));

    manager->Destroy();
    return 0;
}
