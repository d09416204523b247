// Converts a scene from centimeters with Y up to meters with Z up, and prints the position of a node before
// and after.
//
// Usage: build/examples/bin/axes_and_units

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

void PrintPosition(KZemNode* node)
{
    const KZemGlobalSettings& settings = node->GetScene()->GetGlobalSettings();
    int sign = 0;
    const char up = "XYZ"[settings.GetAxisSystem().GetUpVector(sign) - KZemAxisSystem::eUpX];
    const KZemVector4 position = node->GetGlobalFromDefaultTake().GetT();
    std::printf("the %s is at (%g, %g, %g), in %s with %c up\n", node->GetName(), position.x, position.y,
                position.z, settings.GetSystemUnit().GetScaleFactorAsString().Buffer(), up);
}

}  // namespace

int main()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* post = KZemNode::Create(scene->GetRootNode(), "post");
    post->SetDefaultT({200, 0, 100});
    KZemNode* lamp = KZemNode::Create(post, "lamp");
    lamp->SetDefaultT({0, 450, 0});

    // The settings only describe the scene, so changing them doesn't convert it. These values are the
    // defaults of new scenes.
    scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviYUp);
    scene->GetGlobalSettings().SetSystemUnit(KZemSystemUnit::cm);
    std::printf("Before the conversion, ");
    PrintPosition(lamp);

    // A conversion changes the settings, and rotates and scales the topmost nodes to match.
    KZemAxisSystem::ToviZUp.ConvertScene(scene);
    KZemSystemUnit::m.ConvertScene(scene);
    std::printf("After the conversion, ");
    PrintPosition(lamp);

    manager->Destroy();
    return 0;
}
