#include <cstdio>

#include "tests/scene/random_scene.h"
#include "tests/zemioplugins/travel/studio.h"
#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/animation/anim_layer.h"
#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/system_unit.h"

using namespace zemsdk_vq_infra;

namespace {

TEST(TravelConversion, InchesWithZUpMoveAsBeforeInCentimetresWithYUp)
{
    const std::string file =
        testing::TempDir() + "converted_" + std::to_string(std::random_device()()) + ".zem";
    Studio maker, host, reader;
    RandomScene random(maker.mManager.get(), 5, true);
    maker.mScene = random.scene;
    for (size_t i = 0; i < random.nodes.size(); ++i) random.nodes[i]->SetName(std::to_string(i).c_str());
    random.scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviZUp);
    random.scene->GetGlobalSettings().SetSystemUnit(KZemSystemUnit::Inch);
    KZemAnimLayer* base = KZemAnimLayer::Create(KZemAnimStack::Create(random.scene, "jump"), "base");
    random.nodes[0]
        ->mLclTranslation.GetCurve<KZemAnimCurveKFCurve>(base, "Z", true)
        ->KeySetTCB(0, KTime(0), 10);
    ASSERT_EQ(maker.Save(file, eBinary), "");
    ASSERT_EQ(host.Load(file), "");

    const auto play = [&](KZemScene& scene) {
        std::vector<KZemNode*> nodes;
        for (KZemNode* node : random.nodes) nodes.push_back(scene.GetRootNode()->FindChild(node->GetName()));
        return RandomScene::Sample(scene, nodes);
    };
    const std::vector<KZemXMatrix> before = play(*host.mScene);
    KZemAxisSystem::ToviYUp.ConvertScene(host.mScene);
    KZemSystemUnit::cm.ConvertScene(host.mScene);
    ASSERT_EQ(host.Save(file, eBinary), "");
    ASSERT_EQ(reader.Load(file), "");
    std::remove(file.c_str());

    const KZemXMatrix change({}, {-90, 0, 0}, {2.54, 2.54, 2.54});
    for (KZemScene* scene : {host.mScene, reader.mScene}) {
        EXPECT_TRUE(scene->GetGlobalSettings().GetAxisSystem() == KZemAxisSystem::ToviYUp);
        EXPECT_TRUE(scene->GetGlobalSettings().GetSystemUnit() == KZemSystemUnit::cm);
        const std::vector<KZemXMatrix> after = play(*scene);
        for (size_t i = 0; i < before.size(); ++i)
            ASSERT_TRUE(AreNear(after[i], change * before[i], 2e-5)) << i;
    }
    // The default take comes last. WAITS FOR `KZemWriterZem6`: the curves of the takes, and so all samples.
    const std::vector<KZemXMatrix> made = random.Sample();
    for (size_t i = made.size() - random.nodes.size(); i < made.size(); ++i)
        ASSERT_TRUE(AreNear(before[i], made[i], 2e-5)) << i;

    KZemAnimLayer* layer =
        KZemCheckedCast<KZemAnimLayer>(reader.mScene->GetSrcObject(KZemAnimLayer::ClassId));
    KZemProperty& translation = reader.mScene->GetRootNode()->FindChild("0")->mLclTranslation;
    const auto* height = translation.GetCurve<KZemAnimCurveKFCurve>(layer, "Y");
    ASSERT_NE(height, nullptr);
    EXPECT_FLOAT_EQ(height->Evaluate(KTime(0)), 25.4f);
    EXPECT_EQ(translation.GetCurve<KZemAnimCurveKFCurve>(layer, "Z"), nullptr);
}

}  // namespace
