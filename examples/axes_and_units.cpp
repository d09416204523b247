// A lamp post built in centimetres with Y up, as it is and after its scene was converted to metres with Z up.

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

void Print(KZemScene* scene)
{
    const KZemGlobalSettings& settings = scene->GetGlobalSettings();
    int sign = 0;
    const char up = "XYZ"[settings.GetAxisSystem().GetUpVector(sign) - KZemAxisSystem::eUpX];
    const KZemVector4 lamp = scene->FindNodeByName("lamp")->GetGlobalFromDefaultTake().GetT();
    std::printf("%c is up, lengths are in %s: the lamp is at %g %g %g\n", up,
                settings.GetSystemUnit().GetScaleFactorAsString().Buffer(), lamp.x, lamp.y, lamp.z);
}

}  // namespace

int main()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "Street");
    KZemNode* post = KZemNode::Create(scene->GetRootNode(), "post");
    post->SetDefaultT({200, 0, 100});
    KZemNode* lamp = KZemNode::Create(post, "lamp");
    lamp->SetDefaultT({0, 450, 0});

    // The settings only say how the numbers are meant: these are those of a new scene.
    scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviYUp);
    scene->GetGlobalSettings().SetSystemUnit(KZemSystemUnit::cm);
    Print(scene);

    // A conversion changes settings and numbers, so that everything stays where it is in the world.
    KZemAxisSystem::ToviZUp.ConvertScene(scene);
    KZemSystemUnit::m.ConvertScene(scene);
    Print(scene);

    manager->Destroy();
    return 0;
}
