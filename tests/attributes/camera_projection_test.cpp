#include <array>
#include <random>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/camera.h"

using namespace zemsdk_vq_infra;

namespace {

class CameraProjection : public ManagerFixture {
protected:
    static std::array<KZemVector4, 8> MakeBox(const KZemVector4& low, const KZemVector4& high)
    {
        std::array<KZemVector4, 8> corners;
        for (int i = 0; i < 8; ++i) {
            corners[i] = KZemVector4(i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z);
        }
        return corners;
    }

    KZemCamera* camera = KZemCamera::Create(manager, "camera");
    const KZemXMatrix cameraToWorld{{3, -4, 5}, {20, 30, 40}, {1, 1, 1}};
    const KZemXMatrix worldToCamera = cameraToWorld.Inverse();
};

}  // namespace

TEST_F(CameraProjection, ComputeWorldToScreenProjectsPointsLikePinholeCamera)
{
    // Both in centimeters.
    const double focalLength = camera->FocalLength.Get() / 10;
    const double filmWidth = camera->FilmWidth.Get() * 2.54;
    // In the coordinate system of the camera, X is the depth, Y points up and Z points to the right. So a
    // point appears on the film at (z, y) * focalLength / depth. The visible part of the film covers the
    // screen, which extends from -1 to 1.
    const KZemMatrix toScreen = camera->ComputeWorldToScreen(640, 480, worldToCamera);
    for (const auto& [depth, screenDepth] :
         {std::pair(camera->GetNearPlane(), -1), {camera->GetFarPlane(), 1}}) {
        const KZemVector4 screen = toScreen.MultNormalize(cameraToWorld.MultT({depth, 2, 3}));
        EXPECT_NEAR(screen.x, 2 * 3 * focalLength / (depth * filmWidth), 1e-9);
        EXPECT_NEAR(screen.y, 2 * 2 * focalLength / (depth * filmWidth * 480 / 640), 1e-9);
        EXPECT_NEAR(screen.z, screenDepth, 1e-9);
    }
    // The horizontal scale doesn't depend on the width of the viewport.
    EXPECT_NEAR(camera->ComputePerspective(0, 480, false).Get(0, 0), 2 * focalLength / filmWidth, 1e-9);
}

TEST_F(CameraProjection, ShiftByFilmOffsetDoesNotDependOnOrthoZoom)
{
    // The film offset is a quarter of the film's width, and half its height. It shifts the image by the same
    // parts of the screen, whatever the zoom.
    camera->FilmOffset.Set({camera->FilmWidth.Get() / 4, -camera->FilmHeight.Get() / 2});
    camera->OrthoZoom.Set(2);
    for (int type : {KZemCamera::ePerspective, KZemCamera::eOrthogonal}) {
        camera->CameraProjectionType.Set(type);
        const KZemVector4 point(1, 2, -50);
        // With `true`, the projection includes the film offset.
        const KZemVector4 shift = camera->ComputePerspective(640, 480, true).MultNormalize(point) -
                                  camera->ComputePerspective(640, 480, false).MultNormalize(point);
        // The screen is 2 units wide and 2 units high.
        EXPECT_TRUE(shift == KZemVector4(-0.5, 1, 0)) << type;
    }
    // With a zoom of 2, the view of an orthogonal camera is twice as large as the film.
    const KZemVector4 corner(camera->FilmWidth.Get() * 2.54, camera->FilmHeight.Get() * 2.54,
                             -camera->GetFarPlane());
    EXPECT_TRUE(camera->ComputePerspective(640, 480, false).MultNormalize(corner) == KZemVector4(1, 1, 1));
}

TEST_F(CameraProjection, ProjectionDoesNotStretchImageInWideViewport)
{
    for (int type : {KZemCamera::ePerspective, KZemCamera::eOrthogonal}) {
        camera->CameraProjectionType.Set(type);
        // The viewport is three times as wide as high, so the vertical scale is three times the horizontal
        // one.
        const KZemMatrix projection = camera->ComputePerspective(900, 300, false);
        EXPECT_NEAR(projection.Get(1, 1), 3 * projection.Get(0, 0), 1e-12) << type;
    }
}

TEST_F(CameraProjection, InvalidCameraSettingsOrViewportHeightResultInIdentityMatrix)
{
    const struct {
        int type;
        const char* property;
        double value;
    } cases[] = {
        {KZemCamera::ePerspective, "NearPlane", camera->GetFarPlane()},
        {KZemCamera::ePerspective, "NearPlane", 0},
        {KZemCamera::ePerspective, "FocalLength", 0},
        {KZemCamera::ePerspective, "FilmWidth", 0},
        {KZemCamera::ePerspective, "FilmHeight", 0},
        {KZemCamera::eOrthogonal, "FilmHeight", 0},
        {KZemCamera::eOrthogonal, "OrthoZoom", 0},
        {2, "Roll", 0},  // Unknown projection type.
    };
    for (const auto& c : cases) {
        camera->Reset();
        camera->CameraProjectionType.Set(c.type);
        KZemTypedProperty<double>(camera->FindProperty(c.property)).Set(c.value);
        EXPECT_TRUE(camera->ComputeWorldToScreen(640, 480, worldToCamera) == KZemMatrix()) << c.property;
    }
    // The settings are valid again, but the viewport has no height.
    camera->Reset();
    EXPECT_TRUE(camera->ComputePerspective(640, 0, false) == KZemMatrix());
}

TEST_F(CameraProjection, PointOnScreenEdgeIsInViewButBoxThatOnlyTouchesEdgeIsNot)
{
    // Each case checks the point `low`, and the box from `low` to `high`. X is the depth, and Z and Y are the
    // horizontal and vertical screen coordinates, from -1 to 1.
    KZemMatrix toScreen;
    toScreen.SetRow(0, {0, 0, 1, 0});
    toScreen.SetRow(2, {1, 0, 0, 0});
    const double n = camera->GetNearPlane();
    const double f = camera->GetFarPlane();
    const struct {
        KZemVector4 low, high;
        bool isLowInView, isBoxInView;
    } cases[] = {
        {{n, 0, 1}, {f, 9, 9}, true, false},           // Touches the right edge.
        {{n, 1, 0}, {f, 9, 9}, true, false},           // Touches the top edge.
        {{n, 0, -9}, {f, 9, -1}, false, false},        // Touches the left edge.
        {{n, -9, 0}, {f, -1, 9}, false, false},        // Touches the bottom edge.
        {{0, 0, 0}, {n - 1, 1, 1}, false, false},      // Closer than the near plane.
        {{f + 1, 0, 0}, {f + 2, 1, 1}, false, false},  // Farther than the far plane.
        {{0, -9, -9}, {f + 1, 9, 9}, false, true},     // Contains the whole view.
        {{f, 0, 0}, {f + 1, 1, 1}, true, true},        // Touches the far plane, which is enough.
    };
    for (const auto& c : cases) {
        EXPECT_EQ(camera->IsPointInView(toScreen, {}, c.low), c.isLowInView) << &c - cases;
        EXPECT_EQ(camera->IsBoundingBoxInView(toScreen, {}, MakeBox(c.low, c.high).data()), c.isBoxInView)
            << &c - cases;
    }
}

TEST_F(CameraProjection, IsBoundingBoxInViewReturnsTrueForBoxesWithVisiblePoints)
{
    const KZemMatrix toScreen = camera->ComputeWorldToScreen(640, 480, worldToCamera);
    std::mt19937 random(1);
    const auto draw = [&](double from, double to) {
        std::uniform_real_distribution<double> range(from, to);
        return KZemVector4{range(random), range(random), range(random)};
    };
    int culled = 0;
    for (int round = 0; round < 500; ++round) {
        const KZemVector4 low = draw(-60, 30);
        const KZemVector4 size = draw(0, 90);
        if (camera->IsBoundingBoxInView(toScreen, worldToCamera, MakeBox(low, low + size).data())) continue;
        // The box is reported as outside the view, so none of its points may be visible.
        ++culled;
        for (int i = 0; i < 1000; ++i) {
            ASSERT_FALSE(camera->IsPointInView(toScreen, worldToCamera, low + size * draw(0, 1))) << round;
        }
    }
    EXPECT_GT(culled, 100);  // Enough boxes were outside the view.
}
