#include "zemfilesdk/attributes/camera_manipulator.h"

#include <cmath>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

using Manipulator = KZemCameraManipulator;

class CameraManipulator : public ManagerFixture {
protected:
    CameraManipulator()
    {
        node->SetNodeAttribute(camera);
        node->SetTarget(target);
        Place();
        manipulator->Initialize(*camera);
    }

    void Place()
    {
        node->mLclTranslation.Set({0, 0, 400});
        target->mLclTranslation.Set({0, 0, 0});
        camera->InterestPosition.Set({0, 0, 0});
    }

    void ExpectView(const KZemVector4& eye, const KZemVector4& interest) const
    {
        EXPECT_LT(eye.Distance(node->mLclTranslation.Get()), 1e-6);
        EXPECT_LT(interest.Distance(camera->InterestPosition.Get()), 1e-6);
        EXPECT_LT(interest.Distance(target->mLclTranslation.Get()), 1e-6);
    }

    KZemXMatrix GetPlace() const
    {
        return {node->mLclTranslation.Get(), node->mLclRotation.Get(), {1, 1, 1}};
    }

    bool LooksAtInterest() const
    {
        const KZemVector4 interest = camera->InterestPosition.Get();
        return GetPlace().MultT({interest.Distance(node->mLclTranslation.Get()), 0, 0}) == interest;
    }

    KZemScene* scene = KZemScene::Create(manager, "scene");
    KZemNode* node = KZemNode::Create(scene, "camera");
    KZemNode* target = KZemNode::Create(scene, "target");
    KZemCamera* camera = KZemCamera::Create(scene, "camera");
    Manipulator* manipulator = Manipulator::Create(manager, "manipulator");
};

}  // namespace

TEST_F(CameraManipulator, DragsCountFromTheirStart)
{
    const double s = 400 * std::sin(M_PI / 18);
    const double c = 400 * std::cos(M_PI / 18);
    const struct {
        Manipulator::eAction action;
        int dx, dy;
        double roll, turnTable;
        KZemVector4 eye, interest;
    } cases[] = {
        {Manipulator::eOrbit, 20, 0, 0, 0, {-s, 0, c}, {}},
        {Manipulator::eOrbit, 180, 20, 0, 0, {-c, s, 0}, {}},
        {Manipulator::eOrbit, 0, 20, 0, 90, {400, 0, 0}, {}},
        {Manipulator::eDolly, 40, 0, 0, 0, {0, 0, 360}, {}},
        {Manipulator::eDolly, 0, -900, 0, 0, {0, 0, camera->GetNearPlane()}, {}},
        {Manipulator::ePan, 10, 20, 0, 0, {-10, 20, 400}, {-10, 20, 0}},
        {Manipulator::ePan, 10, 20, 90, 0, {0, 30, 400}, {0, 30, 0}},
    };
    for (const auto& drag : cases) {
        SCOPED_TRACE(&drag - cases);
        Place();
        camera->Roll.Set(drag.roll);
        camera->TurnTable.Set(drag.turnTable);
        ASSERT_TRUE(manipulator->ManipBegin(drag.action, 100, 200));
        EXPECT_TRUE(manipulator->ManipNotify(77, 133));
        EXPECT_TRUE(manipulator->ManipNotify(100 + drag.dx, 200 + drag.dy));
        manipulator->ManipEnd();
        EXPECT_TRUE(manipulator->ManipNotify(5, 5));
        ExpectView(drag.eye, drag.interest);
        EXPECT_TRUE(drag.action != Manipulator::eOrbit || LooksAtInterest());
    }
}

TEST_F(CameraManipulator, RollIsTurnedOnceWhilePastThePole)
{
    camera->Roll.Set(15);
    node->mLclTranslation.Set({0, 400, 400});
    manipulator->ManipBegin(Manipulator::eOrbit, 0, 0);
    for (const auto& [y, roll] : {std::pair(80, 15), {100, 195}, {110, 195}, {80, 15}}) {
        manipulator->ManipNotify(0, y);
        EXPECT_EQ(camera->Roll.Get(), roll) << y;
    }
}

TEST_F(CameraManipulator, AlignsWithTheUpOfTheScene)
{
    scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviZUp);
    node->mLclTranslation.Set({0, -50, 0});
    manipulator->Initialize(*camera, Manipulator::eTurnCameraToInterest);
    EXPECT_TRUE(GetPlace().MultT({50, 1, 0}) == KZemVector4(0, 0, 1));

    node->mLclRotation.Set({0, 0, 180});
    manipulator->Initialize(*camera, Manipulator::eMoveInterestInFront);
    ExpectView({0, -50, 0}, {-50, -50, 0});
}

TEST_F(CameraManipulator, FramesTheMeshesWithoutMoving)
{
    manipulator->FrameAll();
    ExpectView({0, 0, 400}, {});
    for (double x : {50, 150}) {
        KZemMesh* mesh = KZemMesh::Create(scene, "");
        mesh->SetControlPointAt({-1, -1, -1}, 0);
        mesh->SetControlPointAt({1, 5, 1}, 1);
        KZemNode* holder = KZemNode::Create(scene, "");
        holder->SetNodeAttribute(mesh);
        holder->SetDefaultT({x, 0, 0});
        holder->SetSelected(x == 50);
    }
    manipulator->FrameAll();
    ExpectView({0, 0, 400}, {100, 2, 0});
    manipulator->FrameSelected();
    ExpectView({0, 0, 400}, {50, 2, 0});
    EXPECT_TRUE(LooksAtInterest());
}

TEST_F(CameraManipulator, OnlyADeepCloneGoesOnWithTheDrag)
{
    manipulator->ManipBegin(Manipulator::ePan, 0, 0);
    Manipulator* copy = manipulator->TypedClone(nullptr, KZemObject::eDeepClone);
    EXPECT_FALSE(manipulator->TypedClone(nullptr, KZemObject::eReferenceClone)->ManipNotify(10, 0));
    manipulator->Destroy();
    EXPECT_TRUE(copy->ManipNotify(10, 0));
    ExpectView({-10, 0, 400}, {-10, 0, 0});
}

TEST_F(CameraManipulator, RefusesCamerasThatItCannotMove)
{
    manipulator->ManipBegin(Manipulator::eOrbit, 0, 0);
    camera->CameraProjectionType.Set(KZemCamera::eOrthogonal);
    EXPECT_FALSE(manipulator->ManipNotify(1, 1));
    EXPECT_TRUE(manipulator->ManipBegin(Manipulator::ePan, 0, 0));
    EXPECT_FALSE(manipulator->ManipBegin(Manipulator::eOrbit, 0, 0));
    EXPECT_EQ(manipulator->GetCurrentAction(), Manipulator::ePan);

    camera->Destroy();
    EXPECT_FALSE(manipulator->ManipNotify(1, 1));
    for (const KZemCamera* loose :
         {KZemCamera::Create(scene, "no node"), KZemCamera::Create(manager, "no scene")}) {
        manipulator->Initialize(*loose, Manipulator::eMoveInterestInFront);
        manipulator->FrameAll();
        EXPECT_FALSE(manipulator->ManipBegin(Manipulator::eDolly, 0, 0));
    }
}
