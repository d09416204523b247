#include <cstdio>

#include "tests/scene/random_scene.h"
#include "tests/zemioplugins/round_trip/test_scene.h"
#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/animation/anim_layer.h"
#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/system_unit.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr const char* kChannels[] = {"X", "Y", "Z"};
constexpr decltype(KZemNode::mLclTranslation) KZemNode::*kLocals[] = {
    &KZemNode::mLclTranslation, &KZemNode::mLclRotation, &KZemNode::mLclScaling};

/// Converts positions from Z up to Y up, and from inches to centimeters.
const KZemXMatrix kChange({}, {-90, 0, 0}, {2.54, 2.54, 2.54});

KZemAnimLayer* GetLayer(KZemScene& scene)
{
    return KZemCheckedCast<KZemAnimLayer>(scene.GetSrcObject(KZemAnimLayer::ClassId));
}

/// Returns the global matrices of all nodes at several times of the animation stack. The library doesn't
/// evaluate nodes from stacks. So this function sets the properties to the values of the curves, as hosts do.
std::vector<KZemXMatrix> PlayStack(KZemScene& scene)
{
    const std::vector<KZemNode*> nodes = RandomScene::FindNodes(scene);
    std::vector<zemVectorTemplate3<double>> defaults;
    for (KZemNode* node : nodes) {
        for (const auto local : kLocals) defaults.push_back((node->*local).Get());
    }
    std::vector<KZemXMatrix> matrices;
    for (int sample = 0; sample < RandomScene::kSamples; ++sample) {
        for (size_t i = 0; i < defaults.size(); ++i) {
            KZemProperty& property = nodes[i / 3]->*kLocals[i % 3];
            zemVectorTemplate3<double> value = defaults[i];
            for (int axis = 0; axis < 3; ++axis) {
                if (auto* curve = property.GetCurve<KZemAnimCurveKFCurve>(GetLayer(scene), kChannels[axis]))
                    value[axis] = curve->Evaluate(RandomScene::GetTime(sample));
            }
            property.Set(&value, eZemVector3, false);
        }
        for (KZemNode* node : nodes) matrices.push_back(node->GetGlobalFromDefaultTake());
    }
    return matrices;
}

/// Adds an animation stack, which animates about half of all channels. The keys have different tangents.
void AnimateInStack(const RandomScene& random)
{
    KZemAnimLayer* layer = KZemAnimLayer::Create(KZemAnimStack::Create(random.scene, "jump"), "base");
    std::mt19937 pick;
    for (KZemNode* node : random.nodes) {
        for (const auto local : kLocals) {
            const float size = local == &KZemNode::mLclScaling ? 1.0f : 10.0f;
            for (const char* channel : kChannels) {
                if (pick() % 2) continue;
                auto* curve = (node->*local).GetCurve<KZemAnimCurveKFCurve>(layer, channel, true);
                for (int key = 0; key < 3; ++key) {
                    curve->KeySet(key, KTime(key * 37'000'000'000), size * (1 + float(pick() % 100) / 100),
                                  KFCURVE_INTERP_CUBIC, pick() % 2 ? KFCURVE_TAN_USER : KFCURVE_TAN_AUTO,
                                  0.3f, -0.2f);
                }
            }
        }
    }
}

TEST(SceneConversion, ConvertingAxesAndUnitPreservesAnimationOfNodes)
{
    // Converts an animated scene from Z up to Y up, and from inches to centimeters. `kChange` is the matrix
    // of this conversion. Afterwards, the global matrix of each node at each time must be the previous one,
    // multiplied by `kChange`.
    const std::string file =
        testing::TempDir() + "converted_" + std::to_string(std::random_device()()) + ".zem";
    TestScene maker, host, reader;
    RandomScene random(maker.mManager.get(), 5, true);
    maker.mScene = random.scene;
    random.NumberNodes();
    random.scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviZUp);
    random.scene->GetGlobalSettings().SetSystemUnit(KZemSystemUnit::Inch);
    AnimateInStack(random);
    ASSERT_EQ(maker.Save(file, eBinary), "");
    ASSERT_EQ(host.Load(file), "");

    // Returns the global matrices of all nodes at several times of each take, and without animation.
    const auto play = [](KZemScene& scene) {
        return RandomScene::Sample(scene, RandomScene::FindNodes(scene));
    };
    const std::vector<KZemXMatrix> before = play(*host.mScene);
    KZemAxisSystem::ToviYUp.ConvertScene(host.mScene);
    KZemSystemUnit::cm.ConvertScene(host.mScene);
    ASSERT_EQ(host.Save(file, eBinary), "");
    ASSERT_EQ(reader.Load(file), "");
    std::remove(file.c_str());

    // Check the converted scene, and its copy that was saved and opened again.
    for (KZemScene* scene : {host.mScene, reader.mScene}) {
        EXPECT_TRUE(scene->GetGlobalSettings().GetAxisSystem() == KZemAxisSystem::ToviYUp);
        EXPECT_TRUE(scene->GetGlobalSettings().GetSystemUnit() == KZemSystemUnit::cm);
        const std::vector<KZemXMatrix> after = play(*scene);
        ASSERT_EQ(after.size(), before.size());
        for (size_t i = 0; i < before.size(); ++i)
            ASSERT_TRUE(AreNear(after[i], kChange * before[i], 2e-5)) << i;
    }
    // `before` comes from a saved file. Saving and opening it hasn't changed the animation either.
    const std::vector<KZemXMatrix> made = random.Sample();
    ASSERT_EQ(before.size(), made.size());
    for (size_t i = 0; i < made.size(); ++i) ASSERT_TRUE(AreNear(before[i], made[i], 2e-5)) << i;

    // The scene also contains an animation stack, which is converted like the takes.
    const std::vector<KZemXMatrix> motion = PlayStack(*maker.mScene);
    for (KZemScene* scene : {host.mScene, reader.mScene}) {
        const std::vector<KZemXMatrix> after = PlayStack(*scene);
        ASSERT_EQ(after.size(), motion.size());
        for (size_t i = 0; i < motion.size(); ++i)
            ASSERT_TRUE(AreNear(after[i], kChange * motion[i], 2e-5)) << i;
    }
}

}  // namespace
