// Compiles the recipes in docs/editing.md, and tests some of them.

#include <algorithm>
#include <array>
#include <cstdio>
#include <map>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

// The headers that the guide includes are already included above. So this namespace contains only its
// functions.
namespace guide {
#include "guide_code.h"
}

/// The variables that the recipes use but don't declare.
struct Variables {
    KZemSdkManager* manager = nullptr;
    KZemScene *scene = nullptr, *other = nullptr;
    KZemNode *node = nullptr, *parent = nullptr, *cameraNode = nullptr;
    KZemNode *firstNode = nullptr, *secondNode = nullptr;
    KZemMesh* mesh = nullptr;
    KZemCamera* camera = nullptr;
    KZemSurfaceMaterial* material = nullptr;
    KZemTexture* texture = nullptr;
    KZemImporter* importer = nullptr;
    KFCurve *curve = nullptr, *weight = nullptr, *zoom = nullptr;
    KZemCorner corner{};
    KTime time;
    const char* fileName = "";
    double width = 0, fieldOfView = 0;
    int key = 0;
};

/// The recipe for plug-ins uses this function of examples/own_format.cpp.
static void RegisterStars(KZemSdkManager&) {}

#ifdef __GNUC__
// Some recipes don't use their results.
#pragma GCC diagnostic ignored "-Wunused-variable"
#pragma GCC diagnostic ignored "-Wunused-but-set-variable"
#endif
#include "editing_code.h"

namespace {

class Editing : public ManagerFixture, protected Recipes {
protected:
    Editing()
    {
        scene = KZemScene::Create(ManagerFixture::manager, "");
        node = guide::AddSquare(scene);
    }
};

TEST_F(Editing, CreateASkinMakesSquareFollowItsBones)
{
    const std::vector<guide::Vertex> before = guide::ReadTriangles(*node);
    CreateASkin();
    scene->FindNodeByName("hip")->SetDefaultT({100, 0, 1});
    scene->FindNodeByName("knee")->SetDefaultT({5, 0, 4});
    const std::vector<guide::Vertex> after = guide::ReadTriangles(*node);
    ASSERT_EQ(after.size(), 6u);
    for (size_t i = 0; i < after.size(); ++i) {
        // The hip moves by 1, and the knee, its child, by 4 more. The weight of the knee is 1 at the upper
        // right corner of the square, 0.5 at the lower right one, and 0 at the others.
        const KZemVector2 uv = after[i].mUV;
        const double kneeWeight = uv.x * (uv.y + 1) / 2;
        EXPECT_NEAR(after[i].mPosition.z, before[i].mPosition.z + 1 + 4 * kneeWeight, 1e-5);
    }
}

TEST_F(Editing, RemoveUnnecessaryKeysKeepsOnlyKeysWhereSpeedChanges)
{
    for (int frame = 0; frame <= 60; ++frame) guide::AddKey(node, frame / 30.0, float(std::min(frame, 30)));
    RemoveUnnecessaryKeys();
    const KFCurve& angle = *node->mLclRotation.GetKFCurve("Z");
    EXPECT_EQ(angle.KeyGetCount(), 3);
    KTime halfway;
    halfway.SetSecondDouble(0.5);
    EXPECT_NEAR(angle.Evaluate(halfway), 15, 0.01);
}

}  // namespace
