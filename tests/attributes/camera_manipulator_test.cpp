#include "zemfilesdk/attributes/camera_manipulator.h"

#include <cmath>
#include <functional>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/marker.h"
#include "zemfilesdk/attributes/skeleton.h"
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
        ResetCamera();
        manipulator->Initialize(*camera);
    }

    void ResetCamera()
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

    KZemXMatrix GetTransform() const
    {
        return {node->mLclTranslation.Get(), node->mLclRotation.Get(), {1, 1, 1}};
    }

    bool LooksAtInterest() const
    {
        const KZemVector4 interest = camera->InterestPosition.Get();
        return GetTransform().MultT({interest.Distance(node->mLclTranslation.Get()), 0, 0}) == interest;
    }

    /// Returns the global matrix of the camera's node, with axes of length 1.
    KZemXMatrix GetView() const
    {
        KZemXMatrix view = node->GetGlobalFromDefaultTake(KZemNode::eSourceSet, true);
        for (int row = 0; row < 3; ++row) {
            const double length = view.GetRow(row).Length();
            for (int i = 0; i < 3; ++i) view[row][i] /= length;
        }
        return view;
    }

    void Drag(Manipulator::eAction action, int dx, int dy)
    {
        EXPECT_TRUE(manipulator->ManipBegin(action, 100, 100));
        EXPECT_TRUE(manipulator->ManipNotify(100 + dx, 100 + dy));
        manipulator->ManipEnd();
    }

    KZemScene* scene = KZemScene::Create(manager, "scene");
    KZemNode* node = KZemNode::Create(scene, "camera");
    KZemNode* target = KZemNode::Create(scene, "target");
    KZemCamera* camera = KZemCamera::Create(scene, "camera");
    Manipulator* manipulator = Manipulator::Create(manager, "manipulator");
};

}  // namespace

TEST_F(CameraManipulator, OrbitDollyAndPanDependOnMouseDistanceFromStartOfDrag)
{
    // An orbit rotates the camera by half a degree for each pixel. A dolly or a pan moves it by one unit for
    // each pixel, since the interest is 400 units away.
    //
    // `dx` and `dy` are the distance of the mouse from the start of the drag, in pixels. `eye` is the
    // expected position of the camera, and `interest` that of the point around which it orbits. They start at
    // (0, 0, 400) and (0, 0, 0).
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
        // `TurnTable` adds a rotation by 90 degrees around the interest, about the tilted up axis.
        {Manipulator::eOrbit, 0, 20, 0, 90, {400, 0, 0}, {}},
        {Manipulator::eDolly, 40, 0, 0, 0, {0, 0, 360}, {}},
        // The camera stops when the interest is at its near plane.
        {Manipulator::eDolly, 0, -900, 0, 0, {0, 0, camera->GetNearPlane()}, {}},
        {Manipulator::ePan, 10, 20, 0, 0, {-10, 20, 400}, {-10, 20, 0}},
        // `Roll` rotates the horizontal part of the pan by 90 degrees.
        {Manipulator::ePan, 10, 20, 90, 0, {0, 30, 400}, {0, 30, 0}},
    };
    for (const auto& drag : cases) {
        SCOPED_TRACE(&drag - cases);
        ResetCamera();
        camera->Roll.Set(drag.roll);
        camera->TurnTable.Set(drag.turnTable);
        ASSERT_TRUE(manipulator->ManipBegin(drag.action, 100, 200));
        EXPECT_TRUE(manipulator->ManipNotify(77, 133));  // Has no effect on the final position.
        EXPECT_TRUE(manipulator->ManipNotify(100 + drag.dx, 200 + drag.dy));
        manipulator->ManipEnd();
        EXPECT_TRUE(manipulator->ManipNotify(5, 5));  // Does nothing after the end of the drag.
        ExpectView(drag.eye, drag.interest);
        EXPECT_TRUE(drag.action != Manipulator::eOrbit || LooksAtInterest());
    }
}

TEST_F(CameraManipulator, NodeTransformsDoNotAffectViewsAfterDrags)
{
    KZemNode* parent = KZemNode::Create(scene, "parent");
    // However the node of the camera and its parent are transformed, the same drags must result in the same
    // views. The first function changes no transforms, and provides the expected views. Each of the others
    // adds its changes to the previous ones.
    const std::function<void()> rigs[] = {
        [] {},
        [&] {
            parent->SetDefaultT({10, -200, 30}), parent->SetDefaultR({20, 130, -40});
        },
        [&] {
            parent->SetDefaultS({0.01, 0.01, 0.01});
        },
        [&] {
            parent->SetDefaultS({3, -1, 0.5}), node->SetDefaultS({2, 1, 1});
        },
        [&] { node->SetTransformationInheritType(eInheritRSrs); },
        [&] { node->SetTransformationInheritType(eInheritRrs); },
        [&] {
            node->SetRotationActive(true);
            node->SetRotationOrder(KZemNode::eSourceSet, eEulerZXY);
            node->SetPreRotation(KZemNode::eSourceSet, {0, 90, 15});
            node->SetPostRotation(KZemNode::eSourceSet, {0, -90, 0});
        },
        [&] {
            node->SetRotationPivot(KZemNode::eSourceSet, {5, 6, 7});
        },
    };
    node->SetTarget(nullptr);
    parent->AddChild(node);
    std::vector<KZemXMatrix> expected;
    for (const auto& addToRig : rigs) {
        SCOPED_TRACE(&addToRig - rigs);
        addToRig();
        camera->InterestPosition.Set({100, 50, 0});
        manipulator->Initialize(*camera, Manipulator::eTurnCameraToInterest);
        // Some of the changes move the camera, so move it to (100, 250, 300) before the drags.
        const KZemVector4 eye = GetView().GetT(), movement = KZemVector4(100, 250, 300) - eye;
        const KZemXMatrix inverse = parent->GetGlobalFromDefaultTake().Inverse();
        const KZemVector4 local = inverse.MultT(movement) - inverse.GetT();
        const KZemVector4 old = node->mLclTranslation.Get();
        node->SetDefaultT(old + local);

        // The view before the drags, and the view after each drag.
        std::vector<KZemXMatrix> views;
        manipulator->Initialize(*camera, Manipulator::eTurnCameraToInterest);
        views.push_back(GetView());
        for (const auto action : {Manipulator::eOrbit, Manipulator::eDolly, Manipulator::ePan}) {
            Drag(action, 30, -20);
            views.push_back(GetView());
        }
        if (expected.empty()) expected = views;
        for (size_t i = 0; i < views.size(); ++i) {
            // Row 0 is the viewing direction, row 1 the up axis and row 2 the right axis.
            const KZemVector4 up = views[i].GetRow(1);
            EXPECT_LT(views[i].GetT().Distance(expected[i].GetT()), 1e-6) << i;
            EXPECT_LT(views[i].GetRow(0).Distance(expected[i].GetRow(0)), 1e-9) << i;
            // Non-uniform scaling can tilt the up axis forward or backward, but not sideways.
            EXPECT_GT(up.DotProduct(expected[i].GetRow(1)), 0) << i;
            EXPECT_NEAR(up.DotProduct(expected[i].GetRow(2)), 0, 1e-9) << i;
        }
    }
}

TEST_F(CameraManipulator, OrbitContinuesFromCurrentViewAfterAxisConversion)
{
    using Axes = KZemAxisSystem;
    node->SetTarget(nullptr);
    scene->GetRootNode()->AddChild(node);
    for (const Axes& axes : {Axes(Axes::ToviZUp), Axes(Axes::eUpX, Axes::eFrontSecond, Axes::eRightHanded)}) {
        node->mLclTranslation.Set({300, 180, 400});
        manipulator->Initialize(*camera, Manipulator::eTurnCameraToInterest);
        axes.ConvertScene(scene);
        const KZemXMatrix before = GetView();
        // An orbit over one pixel rotates the camera by half a degree, so the axes of the view hardly change.
        Drag(Manipulator::eOrbit, 1, 0);
        for (int row = 0; row < 3; ++row)
            EXPECT_GT(before.GetRow(row).DotProduct(GetView().GetRow(row)), 0.999) << row;
    }
}

TEST_F(CameraManipulator, DragsResultInSameViewsInRightHandedAndLeftHandedScenes)
{
    scene->GetRootNode()->AddChild(node);
    scene->GetRootNode()->AddChild(target);
    camera->Roll.Set(20);
    camera->TurnTable.Set(10);
    for (const auto action : {Manipulator::eOrbit, Manipulator::eDolly, Manipulator::ePan}) {
        KZemXMatrix views[2];
        for (const bool isMirrored : {false, true}) {
            ResetCamera();
            // `DirectX` is a left-handed axis system. After the drag, convert the scene back to compare the
            // views.
            if (isMirrored) KZemAxisSystem::DirectX.ConvertScene(scene);
            Drag(action, 30, -20);
            if (isMirrored) KZemAxisSystem::ToviYUp.ConvertScene(scene);
            views[isMirrored] = GetView();
        }
        for (int row = 0; row < 4; ++row)
            EXPECT_LT(views[0].GetRow(row).Distance(views[1].GetRow(row)), 1e-6) << action << ' ' << row;
    }
}

TEST_F(CameraManipulator, PanMovesTargetInProportionToItsGlobalDistanceFromCamera)
{
    KZemNode* parent = KZemNode::Create(scene, "parent");
    parent->SetDefaultT({0, 100, 0});
    parent->AddChild(target);
    target->SetDefaultT({30, 0, 0});
    Drag(Manipulator::ePan, 0, 1);
    // The camera is at (0, 0, 400), and the global position of the target is (30, 100, 0). A pan over 400
    // pixels would move the target by the distance between them, so a pan over one pixel moves it by 1/400 of
    // this.
    const double distance = KZemVector4(30, 100, -400).Length();
    EXPECT_NEAR(KZemVector4(target->mLclTranslation.Get()).Distance({30, 0, 0}), distance / 400, 1e-9);
}

TEST_F(CameraManipulator, PanAndOrbitContinueFromCurrentViewWhenCameraLooksStraightDown)
{
    node->SetTarget(nullptr);
    node->mLclTranslation.Set({0, 400, 0});
    manipulator->Initialize(*camera, Manipulator::eTurnCameraToInterest);
    const KZemXMatrix above = GetView();
    // Row 0 is the viewing direction.
    EXPECT_LT(above.GetRow(0).Distance({0, -1, 0}), 1e-9);
    // A pan moves the camera along its right axis (row 2) and its up axis (row 1).
    Drag(Manipulator::ePan, 10, 20);
    EXPECT_LT(GetView().GetT().Distance(above.GetT() - above.GetRow(2) * 10 + above.GetRow(1) * 20), 1e-6);

    // An orbit over one pixel hardly changes the view. If the up axis of the node flips, the roll of the
    // camera changes by 180 degrees to compensate for this.
    for (const auto& [dx, dy] : {std::pair(1, 0), {0, 1}, {0, -1}, {0, -1}}) {
        const KZemXMatrix before = GetView();
        const double roll = camera->Roll.Get();
        Drag(Manipulator::eOrbit, dx, dy);
        const double sign = roll == camera->Roll.Get() ? 1 : -1;
        EXPECT_GT(before.GetRow(1).DotProduct(GetView().GetRow(1)) * sign, 0.999) << dx << ' ' << dy;
    }
}

TEST_F(CameraManipulator, OrbitDoesNotFlipMirroredCameraThatLooksStraightDown)
{
    // The negative scaling of the parent mirrors the axes of the camera.
    KZemNode* parent = KZemNode::Create(scene, "parent");
    parent->SetDefaultS({-1, 1, 1});
    parent->AddChild(node);
    node->SetTarget(nullptr);
    node->mLclTranslation.Set({0, 400, 0});
    manipulator->Initialize(*camera, Manipulator::eTurnCameraToInterest);
    const KZemXMatrix above = GetView();
    // The orbit rotates the camera by half a degree, so its up axis hardly changes.
    Drag(Manipulator::eOrbit, 1, 0);
    EXPECT_GT(above.GetRow(1).DotProduct(GetView().GetRow(1)), 0.999);
}

TEST_F(CameraManipulator, OnlyPanMovesTargetIfCameraIsItsParentOrChild)
{
    // A node moves together with its parent. The drags have to compensate for this.
    for (const auto& [upper, lower] : {std::pair(node, target), {target, node}}) {
        scene->GetRootNode()->AddChild(upper);
        upper->AddChild(lower);
        upper->SetDefaultT({0, 30, 40});
        lower->SetDefaultT({100, 200, 300});
        const auto getTarget = [&] { return target->GetGlobalFromDefaultTake().GetT(); };
        const KZemVector4 interest = getTarget();
        manipulator->Initialize(*camera, Manipulator::eTurnCameraToInterest);
        Drag(Manipulator::eOrbit, 20, 10);
        Drag(Manipulator::eDolly, 20, 0);
        // An orbit and a dolly don't move the target.
        EXPECT_LT(interest.Distance(getTarget()), 1e-9);

        // A pan over 40 pixels moves the camera and the target by a tenth of the distance between them.
        const KZemXMatrix before = GetView();
        Drag(Manipulator::ePan, 40, 0);
        const KZemVector4 movement = getTarget() - interest;
        EXPECT_NEAR(movement.Length(), before.GetT().Distance(interest) / 10, 1e-9);
        EXPECT_LT((GetView().GetT() - before.GetT()).Distance(movement), 1e-9);
    }
}

TEST_F(CameraManipulator, OrbitOverThePoleChangesRollBy180Degrees)
{
    camera->Roll.Set(15);
    // The camera looks down at 45 degrees, so an orbit over 90 pixels reaches the pole above the interest.
    node->mLclTranslation.Set({0, 400, 400});
    manipulator->ManipBegin(Manipulator::eOrbit, 0, 0);
    for (const auto& [y, roll] : {std::pair(80, 15), {100, 195}, {110, 195}, {80, 15}}) {
        manipulator->ManipNotify(0, y);
        EXPECT_EQ(camera->Roll.Get(), roll) << y;
    }
    // A horizontal orbit by 180 degrees doesn't pass the pole.
    manipulator->ManipNotify(360, 0);
    EXPECT_EQ(camera->Roll.Get(), 15);
    // Passing the pole twice restores the roll.
    for (const double roll : {195, 15}) {
        Drag(Manipulator::eOrbit, 0, 180);
        EXPECT_EQ(camera->Roll.Get(), roll);
    }
}

TEST_F(CameraManipulator, InitializeWithAnotherCameraEndsTheDrag)
{
    KZemCamera* other = KZemCamera::Create(scene, "other");
    KZemNode* otherNode = KZemNode::Create(scene, "other");
    otherNode->SetNodeAttribute(other);
    otherNode->SetDefaultT({100, 0, 0});
    manipulator->ManipBegin(Manipulator::eOrbit, 0, 0);
    // Initializing the same camera again doesn't end the drag.
    manipulator->Initialize(*camera);
    EXPECT_EQ(manipulator->GetCurrentAction(), Manipulator::eOrbit);
    manipulator->Initialize(*other);
    EXPECT_EQ(manipulator->GetCurrentAction(), Manipulator::eNoAction);
}

TEST_F(CameraManipulator, DragContinuesFromNewViewAfterFrameAll)
{
    KZemNode* holder = KZemNode::Create(scene, "");
    holder->SetNodeAttribute(KZemMesh::Create(scene, ""));
    holder->SetDefaultT({100, 0, 0});
    manipulator->ManipBegin(Manipulator::eOrbit, 0, 0);
    manipulator->ManipNotify(60, 0);
    const KZemVector4 eye = GetView().GetT();
    // Initializing the same camera again doesn't affect the drag.
    manipulator->Initialize(*camera);
    manipulator->ManipNotify(60, 0);
    EXPECT_LT(eye.Distance(GetView().GetT()), 1e-9);

    // `FrameAll` rotates the camera toward the mesh at (100, 0, 0). The orbit continues around the mesh:
    // another pixel rotates the camera by half a degree, and doesn't change its distance from the mesh.
    manipulator->FrameAll();
    const KZemXMatrix framed = GetView();
    manipulator->ManipNotify(61, 0);
    EXPECT_GT(framed.GetRow(0).DotProduct(GetView().GetRow(0)), 0.999);
    EXPECT_NEAR(GetView().GetT().Distance({100, 0, 0}), eye.Distance({100, 0, 0}), 1e-9);
}

TEST_F(CameraManipulator, InitializeAlignsCameraAndInterestInZUpScene)
{
    scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviZUp);
    node->mLclTranslation.Set({0, -50, 0});
    manipulator->Initialize(*camera, Manipulator::eTurnCameraToInterest);
    // The camera has been rotated toward the interest, which is 50 units away at the origin. It looks along
    // its X axis, and its Y axis points up. So (50, 1, 0) in the coordinates of the camera is one unit above
    // the interest.
    EXPECT_TRUE(GetTransform().MultT({50, 1, 0}) == KZemVector4(0, 0, 1));

    // Rotate the camera, so that it looks along -X. Then move the interest in front of the camera, at the
    // same distance.
    node->mLclRotation.Set({0, 0, 180});
    manipulator->Initialize(*camera, Manipulator::eMoveInterestInFront);
    ExpectView({0, -50, 0}, {-50, -50, 0});  // The positions of the camera and of the interest.
}

TEST_F(CameraManipulator, FramingRotatesCameraTowardMeshesButKeepsItsPosition)
{
    // `ExpectView` expects the position of the camera, and that of the point that it looks at. Without
    // meshes, framing changes neither of them.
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
    // The centers of the meshes are (50, 2, 0) and (150, 2, 0). Only the first mesh is selected.
    manipulator->FrameAll();
    ExpectView({0, 0, 400}, {100, 2, 0});
    manipulator->FrameSelected();
    ExpectView({0, 0, 400}, {50, 2, 0});
    EXPECT_TRUE(LooksAtInterest());
}

TEST_F(CameraManipulator, FrameAllIncludesEveryMeshOfANode)
{
    KZemNode* holder = KZemNode::Create(scene, "");
    for (double x : {50, 150}) {
        KZemMesh* mesh = KZemMesh::Create(scene, "");
        mesh->SetControlPointAt({x, 2, 0}, 0);
        holder->AddNodeAttribute(mesh);
    }
    manipulator->FrameAll();
    // The interest moves to the center of both meshes.
    ExpectView({0, 0, 400}, {100, 2, 0});
}

TEST_F(CameraManipulator, FramingMovesTargetOnlyIfItHasNoMeshBoneOrChildren)
{
    KZemNode* box = KZemNode::Create(scene, "box");
    KZemMesh* mesh = KZemMesh::Create(scene, "");
    mesh->SetControlPointAt({50, 0, 0}, 0);
    box->SetNodeAttribute(mesh);
    // `isFree` says whether a target with this attribute can be moved if it has no children.
    const struct {
        KZemNodeAttribute* attribute;
        bool isFree;
    } cases[] = {
        {nullptr, true},
        {KZemMarker::Create(scene, ""), true},
        {mesh, false},
        {KZemSkeleton::Create(scene, ""), false},
    };
    for (const auto& c : cases) {
        target->SetNodeAttribute(c.attribute);
        for (const bool hasChild : {false, true}) {
            SCOPED_TRACE(testing::Message() << &c - cases << ' ' << hasChild);
            if (hasChild) target->AddChild(box);
            // The target starts at the origin. If it is moved, its X coordinate changes.
            ResetCamera();
            manipulator->FrameAll();
            EXPECT_EQ(target->mLclTranslation.Get()[0] != 0, c.isFree && !hasChild);
            // `eMoveInterestInFront` follows the same rule.
            ResetCamera();
            manipulator->Initialize(*camera, Manipulator::eMoveInterestInFront);
            EXPECT_EQ(target->mLclTranslation.Get()[0] != 0, c.isFree && !hasChild);
            if (hasChild) target->RemoveChild(box);
        }
    }
}

TEST_F(CameraManipulator, FrameAllIsPreciseForMeshesFarFromTheOrigin)
{
    // So far from the origin, single precision would round positions to multiples of 64.
    KZemNode* parent = KZemNode::Create(scene, "");
    parent->SetDefaultS({2, 2, 2});
    parent->SetDefaultT({-541193200, 0, 0});
    KZemMesh* mesh = KZemMesh::Create(scene, "");
    mesh->SetControlPointAt({1, 5, 1}, 1);
    for (int i = 0; i < 100; ++i) {
        KZemNode* holder = KZemNode::Create(scene, "");
        holder->SetNodeAttribute(mesh);
        holder->SetGeometricTranslation(KZemNode::eSourceSet, {0, 0, 7.5});
        holder->SetDefaultT({double(i), 0, 0});
        parent->AddChild(holder);
    }
    manipulator->FrameAll();
    // Relative to the parent, which has a scaling of 2, the center of the meshes is (50, 2.5, 8).
    EXPECT_LT(KZemVector4(camera->InterestPosition.Get()).Distance({-541193100, 5, 16}), 1e-4);
}

TEST_F(CameraManipulator, DeepCloneContinuesTheDragButReferenceCloneDoesNot)
{
    manipulator->ManipBegin(Manipulator::ePan, 0, 0);
    Manipulator* copy = manipulator->TypedClone(nullptr, KZemObject::eDeepClone);
    // A reference clone has no camera until `Initialize` is called.
    EXPECT_FALSE(manipulator->TypedClone(nullptr, KZemObject::eReferenceClone)->ManipNotify(10, 0));
    manipulator->Destroy();
    EXPECT_TRUE(copy->ManipNotify(10, 0));
    // The mouse moved 10 pixels to the right, so the camera and the interest moved 10 units to the left.
    ExpectView({-10, 0, 400}, {-10, 0, 0});
}

TEST_F(CameraManipulator, DragFunctionsReturnFalseIfActionIsNotPossible)
{
    // The camera becomes orthogonal during an orbit. Orthogonal cameras can pan, but not orbit.
    manipulator->ManipBegin(Manipulator::eOrbit, 0, 0);
    camera->CameraProjectionType.Set(KZemCamera::eOrthogonal);
    EXPECT_FALSE(manipulator->ManipNotify(1, 1));
    EXPECT_TRUE(manipulator->ManipBegin(Manipulator::ePan, 0, 0));
    EXPECT_FALSE(manipulator->ManipBegin(Manipulator::eOrbit, 0, 0));
    EXPECT_EQ(manipulator->GetCurrentAction(), Manipulator::ePan);

    camera->Destroy();
    EXPECT_FALSE(manipulator->ManipNotify(1, 1));
    // Cameras without a node or a scene can't be moved.
    for (const KZemCamera* loose :
         {KZemCamera::Create(scene, "no node"), KZemCamera::Create(manager, "no scene")}) {
        manipulator->Initialize(*loose, Manipulator::eMoveInterestInFront);
        manipulator->FrameAll();
        EXPECT_FALSE(manipulator->ManipBegin(Manipulator::eDolly, 0, 0));
    }
}
