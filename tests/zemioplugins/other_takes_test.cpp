#include "tests/animation/curve_helpers.h"
#include "tests/zemioplugins/export_fixture.h"
#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/animation/curve_node.h"

namespace zemsdk_vq_infra {

namespace {

using OtherTakes = ExportFixture;

void MoveTo(KZemNode& node, const char* take, int axis, float end)
{
    KFCurve* curve = node.mLclTranslation.GetKFCurveNode(true, take)->Get(axis)->FCurveGet();
    curve->KeyClear();
    curve->KeySetValue(curve->KeyAdd(Seconds(0)), 0);
    curve->KeySetValue(curve->KeyAdd(Seconds(1)), end);
}

}  // namespace

TEST_F(OtherTakes, ExportReportsTakesWhoseAnimationDiffersFromCurrentTake)
{
    // `MoveTo` animates the node in a take: within a second, it moves from 0 to the given position on an
    // axis. The axis is 0 for x, and 1 for y.
    KZemNode* node = AddNode("node", MakeQuads(1));
    MoveTo(*node, "Default", 0, 5);
    // The new takes start as copies of "Default".
    for (const char* take : {"Wave", "Idle"}) ASSERT_TRUE(scene->CreateTake(take));
    ASSERT_TRUE(scene->SetCurrentTake("Wave"));
    // This changes the default values of the curves in the current take, but not their keys. So it doesn't
    // count as different animation.
    node->mLclTranslation.Set({7, 8, 9});

    const struct {
        const char* description;
        int axis;
        float end;
        bool isReported;
    } steps[] = {
        {"the same animation", 0, 5, false},
        {"additional keys that don't move the node", 1, 0, false},
        {"additional animation on another axis", 1, 5, true},
    };
    for (const auto& step : steps) {
        MoveTo(*node, "Idle", step.axis, step.end);
        for (const std::string file : {"scene.dae", "scene.wxs", "scene.obj", "scene.hrl"}) {
            // The other formats never contain animation, so their writers don't report takes.
            const bool canAnimate = file == "scene.dae" || file == "scene.wxs";
            ASSERT_TRUE(Export(file)) << error;
            EXPECT_EQ(message.find("take other than the current one") != std::string::npos,
                      step.isReported && canAnimate)
                << file << ", " << step.description << ": " << message;
        }
    }
}

TEST_F(OtherTakes, ExportReportsOtherTakesAsWellAsAnimationStacks)
{
    // Animate a node in a take that isn't the current one.
    MoveTo(*AddNode("node", MakeQuads(1)), "Wave", 0, 5);
    KZemAnimStack::Create(scene, "");
    for (const char* file : {"scene.dae", "scene.wxs"}) {
        ASSERT_TRUE(Export(file)) << error;
        for (const char* kind : {"take other than the current one", "animation stack"})
            EXPECT_THAT(message, testing::HasSubstr(std::string("Object not supported : ") + kind + "\n"))
                << file;
    }
}

}  // namespace zemsdk_vq_infra
