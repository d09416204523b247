#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/attributes/camera.h"

#include <string>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

using Cam = KZemCamera;

class Camera : public ManagerFixture {
protected:
    Cam* camera = Cam::Create(manager, "camera");
};

using CameraSwitcher = ManagerFixture;

std::vector<std::string> GetNames(const KZemCameraSwitcher& switcher)
{
    std::vector<std::string> names;
    for (unsigned int i = 0; i < switcher.GetCameraNameCount(); ++i)
        names.push_back(switcher.GetCameraName(i));
    return names;
}

}  // namespace

TEST_F(Camera, NewAndResetCamerasHaveTheSameDefaults)
{
    Cam* reset = Cam::Create(manager, "reset");
    reset->FieldOfView.Set(90);
    reset->SetApertureFormat(Cam::e35mmAnamorphic);
    reset->SetApertureMode(Cam::eHorizontal);
    reset->SetColor(KZemColor(0, 0, 1, 1));
    reset->Reset();
    for (Cam* c : {camera, Cam::Create(manager, "later"), reset}) {
        SCOPED_TRACE(c->GetName());
        EXPECT_EQ(c->FieldOfView.Get(), 25.114999771118164);
        EXPECT_EQ(c->FieldOfViewX.Get(), 40);
        EXPECT_EQ(c->FocalLength.Get(), 34.89327621672628);
        EXPECT_EQ(c->FilmAspectRatio.Get(), 1.3333333333333333);
        EXPECT_EQ(c->GetColor(), KZemColor(0.8, 0.8, 0.8, 1));
        EXPECT_EQ(c->GetBackgroundPlacementOptions(), Cam::eCenter | Cam::eKeepRatio);
        EXPECT_EQ(c->GetBackgroundFileName(), nullptr);
        EXPECT_EQ(c->CameraFormat.GetEnumCount(), 11);
        // The order of the properties is the same, too.
        EXPECT_EQ(c->GetFirstProperty(), c->Position);
        EXPECT_EQ(c->FrameSamplingType.GetSibling(), c->mColor);
    }
}

TEST_F(Camera, NewCamerasUseOrthoZoomOfTheirClassIfItExists)
{
    // New cameras get the value of `OrthoZoom` from the property of their class. If this property is missing,
    // the value is 1.
    Cam::Create(manager, "second");
    KZemProperty defaults = camera->GetClassRootProperty();
    defaults.Find("OrthoZoom").Destroy();
    EXPECT_EQ(Cam::Create(manager, "makes its own")->OrthoZoom.Get(), 1);

    // Create the property of the class again, with a different value.
    KZemTypedProperty<double>(KZemProperty::Create(defaults, "OrthoZoom", DTDouble)).Set(3);
    EXPECT_EQ(Cam::Create(manager, "finds the new one")->OrthoZoom.Get(), 3);

    // With a new SDK manager, `OrthoZoom` still refers to the property of its own camera.
    manager->Destroy();
    manager = KZemSdkManager::Create();
    Cam::Create(manager, "first again");
    const Cam* later = Cam::Create(manager, "second again");
    EXPECT_EQ(later->OrthoZoom, later->FindProperty("OrthoZoom"));
}

TEST_F(Camera, ClippingPlanesStayInOrderAndWithinTheirLimits)
{
    // Each case sets one plane. `near` and `far` are the planes afterwards. By default, they are 10 and 4000.
    // Setting one plane moves the other one if the near plane would be behind the far plane.
    const struct {
        void (Cam::*set)(double);
        double value, near, far;
    } cases[] = {
        {&Cam::SetNearPlane, 0, 0.001, 4000},      {&Cam::SetNearPlane, 5000, 5000, 5000},
        {&Cam::SetNearPlane, 1e9, 600000, 600000}, {&Cam::SetFarPlane, 5, 5, 5},
        {&Cam::SetFarPlane, -1, 0.001, 0.001},     {&Cam::SetFarPlane, 1e9, 10, 600000},
    };
    for (const auto& c : cases) {
        camera->Reset();
        (camera->*c.set)(c.value);
        EXPECT_EQ(camera->GetNearPlane(), c.near) << c.value;
        EXPECT_EQ(camera->GetFarPlane(), c.far) << c.value;
    }
}

TEST_F(Camera, SetFormatSetsWidthAndHeightForEachAspectRatioMode)
{
    // `before` and `after` are the modes before and after `SetFormat`. If `after` is `eFixedResolution`, the
    // width and the height are in pixels. Otherwise, one of them is an aspect ratio.
    const struct {
        Cam::ECameraAspectRatioMode before;
        Cam::ECameraFormat format;
        Cam::ECameraAspectRatioMode after;
        double width, height, pixelRatio;
    } cases[] = {
        {Cam::eWindowSize, Cam::eNTSC, Cam::eFixedResolution, 640, 480, 0.999999999975},
        {Cam::eFixedResolution, Cam::ePAL, Cam::eFixedResolution, 570, 486, 1.1368421052347366},
        {Cam::eFixedRatio, Cam::eD1NTSC, Cam::eFixedRatio, 720.0 / 486 * 0.8999999999775, 1, 0.8999999999775},
        {Cam::eFixedWidth, Cam::eHD, Cam::eFixedWidth, 1920, 0.5625, 0.99999999995625},
        {Cam::eFixedHeight, Cam::e320x200, Cam::eFixedHeight, 1.6, 200, 0.8333333333124999},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.format);
        camera->SetAspect(c.before, 7, 7);
        camera->SetFormat(c.format);
        EXPECT_EQ(camera->GetFormat(), c.format);
        EXPECT_EQ(camera->GetAspectRatioMode(), c.after);
        EXPECT_EQ(camera->AspectWidth.Get(), c.width);
        EXPECT_EQ(camera->AspectHeight.Get(), c.height);
        EXPECT_EQ(camera->GetPixelRatio(), c.pixelRatio);
    }
}

TEST_F(Camera, FormatBecomesCustomIfItHasNoPresetOrPixelRatioChanges)
{
    // None of these formats has a preset, so the camera keeps the width of the previous format.
    for (const int format : {0, 9, 11, -1}) {
        camera->SetFormat(Cam::eHD);
        camera->SetFormat(Cam::ECameraFormat(format));
        EXPECT_EQ(camera->GetFormat(), Cam::eCustomFormat) << format;
        EXPECT_EQ(camera->AspectWidth.Get(), 1920) << format;
    }
    camera->SetFormat(Cam::eHD);
    camera->SetPixelRatio(camera->GetPixelRatio());
    EXPECT_EQ(camera->GetFormat(), Cam::eHD);
    camera->SetPixelRatio(100);
    EXPECT_EQ(camera->GetFormat(), Cam::eCustomFormat);
    EXPECT_EQ(camera->GetPixelRatio(), 20);  // The maximum.
}

TEST_F(Camera, SetAspectEnforcesMinimumSizesOfEachMode)
{
    const struct {
        int mode;
        double width, height;
    } cases[] = {
        // The modes from `eWindowSize` to `eFixedHeight`, with the size after setting it to 0 × 0.
        // `eWindowSize` has no minimum. The last mode is unknown, and doesn't change the size.
        {0, 0, 0}, {1, 0.001, 1}, {2, 1, 1}, {3, 1, 0.001}, {4, 0.001, 1}, {7, 640, 480},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        camera->Reset();
        camera->SetFormat(Cam::eNTSC);
        camera->SetAspect(Cam::ECameraAspectRatioMode(c.mode), 0, 0);
        EXPECT_EQ(camera->AspectWidth.Get(), c.width);
        EXPECT_EQ(camera->AspectHeight.Get(), c.height);
        EXPECT_EQ(camera->GetAspectRatioMode(), c.mode);
        EXPECT_EQ(camera->GetFormat(), Cam::eCustomFormat);
    }
}

TEST_F(Camera, ChangingTheFilmBackMakesApertureFormatCustom)
{
    // A film of 0.864 × 0.732 inches.
    camera->SetApertureFormat(Cam::e35mmAnamorphic);
    camera->SetSqueezeRatio(2);  // The format already has this ratio.
    EXPECT_EQ(camera->GetApertureFormat(), Cam::e35mmAnamorphic);
    EXPECT_EQ(camera->FilmAspectRatio.Get(), 0.864 / 0.732);

    camera->SetApertureHeight(0);
    EXPECT_EQ(camera->GetApertureFormat(), Cam::eCustomApertureFormat);
    EXPECT_EQ(camera->FilmAspectRatio.Get(), 0.864 / 0.0001);  // 0.0001 is the minimum height.

    // After setting an unknown format, the film still has the width of the previous format.
    camera->SetApertureFormat(Cam::eIMax);
    camera->SetApertureFormat(Cam::ECameraApertureFormat(12));
    EXPECT_EQ(camera->GetApertureFormat(), Cam::eCustomApertureFormat);
    EXPECT_EQ(camera->GetApertureWidth(), 2.772);
}

TEST_F(Camera, ApertureModeSelectsWidthOrHeightOfFilmForFieldOfView)
{
    camera->SetSqueezeRatio(2);
    const struct {
        Cam::ECameraApertureMode mode;
        double inches;
    } cases[] = {
        {Cam::eVertical, 0.612},    // The height of the film.
        {Cam::eHorizontal, 1.632},  // The width of the film, multiplied by the squeeze ratio.
        {Cam::eHorizontalAndVertical, 1.632},
        {Cam::eFocalLength, 1.632},
    };
    for (const auto& c : cases) {
        camera->SetApertureMode(c.mode);
        // At 90 degrees, the focal length is half the size of the film. Half an inch is 12.7 mm.
        EXPECT_NEAR(camera->ComputeFocalLength(90), c.inches * 12.7, 1e-12) << c.mode;
        EXPECT_NEAR(camera->ComputeFieldOfView(c.inches * 12.7), 90, 1e-12) << c.mode;
    }
    EXPECT_EQ(camera->ComputeFocalLength(0), 0);
    EXPECT_EQ(camera->ComputeFieldOfView(0), 0);
}

TEST_F(Camera, DeepCloneKeepsValuesAndReferenceCloneFollowsOriginal)
{
    camera->SetFormat(Cam::eHD);
    camera->SetNearPlane(2);
    camera->FieldOfView.Set(90);
    camera->CreateTakeNode("Zoom");
    camera->SetCurrentTakeNode("Zoom");
    camera->FieldOfView.CreateKFCurveNode("Zoom");
    camera->FieldOfView.GetKFCurve(nullptr, "Zoom")->KeyAdd(KTime(0));
    camera->FocalLength.CreateKFCurveNode("Zoom");
    camera->FocalLength.GetKFCurve(nullptr, "Zoom")->SetValue(17);
    camera->SetBackgroundFileName("plate.tif");
    KZemObject* container = KZemObject::Create(manager, "container");
    Cam* deep = camera->TypedClone(container, KZemObject::eDeepClone);
    Cam* reference = camera->TypedClone(container, KZemObject::eReferenceClone);
    EXPECT_EQ(camera->TypedClone(container, KZemObject::eNoClone), nullptr);
    EXPECT_EQ(container->GetSrcObjectCount(), 2);
    camera->SetNearPlane(3);  // Only the reference clone gets this value.

    EXPECT_STREQ(deep->GetName(), "camera");
    EXPECT_EQ(deep->GetFormat(), Cam::eHD);
    EXPECT_EQ(deep->GetNearPlane(), 2);
    EXPECT_EQ(deep->FieldOfView.Get(), 90);
    EXPECT_STREQ(deep->GetCurrentTakeNodeName(), "Zoom");
    EXPECT_EQ(deep->FieldOfView.GetKFCurve(nullptr, "Zoom")->KeyGetCount(), 1);
    EXPECT_EQ(deep->FocalLength.GetKFCurve(nullptr, "Zoom")->GetValue(), 17);
    EXPECT_STREQ(deep->GetBackgroundFileName(), "plate.tif");
    EXPECT_EQ(reference->GetNearPlane(), 3);
    // The reference clone keeps the values when its original is destroyed.
    camera->Destroy();
    EXPECT_EQ(reference->FieldOfView.Get(), 90);
    EXPECT_EQ(reference->NearPlane.GetMinLimit(), 0.001);
}

TEST_F(Camera, SetBackgroundFileNameUpdatesTextureThatShowsOldBackground)
{
    // `former` is the old background and `name` the new one. `shown` is the image of the texture before the
    // change, and `shownThen` its image afterwards, or null if the texture is disconnected from the camera.
    const struct {
        const char *former, *shown, *name, *shownThen;
    } cases[] = {
        // After reading a file, only the texture contains the name.
        {"", "sea.png", "sky.png", "sky.png"},
        {"", "sea.png", "", "sea.png"},
        {"sea.png", "sea.png", "sky.png", "sky.png"},
        {"maps/sea.png", "maps/sea.png", "sky.png", "sky.png"},
        {"sea.png", "sea.png", "", nullptr},
        // The texture shows another image, so it keeps that image.
        {"sea.png", "own.png", "sky.png", "own.png"},
        {"sea.png", "own.png", "", "own.png"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.former) + ", " + c.shown + ", " + c.name);
        Cam* eye = Cam::Create(manager, "eye");
        eye->SetBackgroundFileName(c.former);
        KZemTexture* texture = KZemTexture::Create(manager, "plate");
        texture->SetFileName(c.shown);
        eye->BackgroundTexture.ConnectSrcObject(texture);
        eye->SetBackgroundFileName(c.name);
        EXPECT_EQ(eye->BackgroundTexture.GetSrcObject(), c.shownThen ? texture : nullptr);
        EXPECT_STREQ(texture->GetFileName(), c.shownThen ? c.shownThen : c.shown);
    }
}

TEST_F(Camera, SetBackgroundFileNameDoesNotAffectOtherCameras)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    // If `isVideoAlone` is true, the cameras have separate textures that share a video. Otherwise, they share
    // the texture as well.
    for (const bool isVideoAlone : {false, true}) {
        SCOPED_TRACE(isVideoAlone);
        KZemVideo* video = KZemVideo::Create(scene, "sea");
        video->SetFileName("sea.png");
        Cam* cameras[2];
        KZemTexture* texture = nullptr;
        for (Cam*& each : cameras) {
            each = Cam::Create(scene, "eye");
            if (!texture || isVideoAlone) texture = KZemTexture::Create(scene, "plate");
            texture->SetFileName("sea.png");
            texture->ConnectSrcObject(video);
            each->BackgroundTexture.ConnectSrcObject(texture);
        }
        cameras[0]->SetBackgroundFileName("sky.png");
        // The first camera disconnects its texture, and the shared image stays the same.
        EXPECT_FALSE(cameras[0]->BackgroundTexture.GetSrcObject());
        EXPECT_EQ(cameras[1]->BackgroundTexture.GetSrcObject(), texture);
        EXPECT_STREQ(texture->GetFileName(), "sea.png");
    }
}

TEST_F(Camera, GetForegroundTextureReturnsFirstConnectedTexture)
{
    KZemTexture* first = KZemTexture::Create(manager, "first");
    KZemTexture* second = KZemTexture::Create(manager, "second");
    camera->SetForegroundTexture(nullptr);
    EXPECT_EQ(camera->GetForegroundTexture(), nullptr);
    camera->SetForegroundTexture(first);
    camera->SetForegroundTexture(second);  // Doesn't disconnect the first texture.
    EXPECT_EQ(camera->GetForegroundTexture(), first);
    first->Destroy();
    EXPECT_EQ(camera->GetForegroundTexture(), second);
}

TEST_F(CameraSwitcher, StoresCopiesOfCameraNames)
{
    KZemCameraSwitcher* switcher = KZemCameraSwitcher::Create(manager, "switcher");
    // The switcher has to copy each name, because the next one overwrites it in `name`.
    char name[] = "A";
    for (const char letter : {'A', 'B', 'A'}) {
        name[0] = letter;
        switcher->AddCameraName(name);
    }
    const KZemCameraSwitcher& same = *switcher;
    *switcher = same;  // Self-assignment changes nothing.
    EXPECT_EQ(GetNames(*switcher), (std::vector<std::string>{"A", "B", "A"}));
    EXPECT_EQ(switcher->GetCameraName(3), nullptr);
    EXPECT_EQ(switcher->GetCameraName(~0u), nullptr);
    switcher->ClearCameraNames();
    switcher->AddCameraName("C");
    EXPECT_EQ(GetNames(*switcher), std::vector<std::string>{"C"});
}

TEST_F(CameraSwitcher, ClonesHaveCameraNamesButAreNotConnectedToContainer)
{
    KZemCameraSwitcher* switcher = KZemCameraSwitcher::Create(manager, "switcher");
    switcher->AddCameraName("A");
    switcher->SetDefaultCameraIndex(3);
    KZemObject* container = KZemObject::Create(manager, "container");
    // Reference clones have the camera index of the original. Deep clones have the default index, 1.
    const struct {
        KZemObject::ECloneType type;
        int index;
    } cases[] = {{KZemObject::eReferenceClone, 3}, {KZemObject::eDeepClone, 1}};
    for (const auto& c : cases) {
        const KZemCameraSwitcher* clone = switcher->TypedClone(container, c.type);
        EXPECT_EQ(GetNames(*clone), std::vector<std::string>{"A"});
        EXPECT_EQ(clone->GetDefaultCameraIndex(), c.index);
    }
    EXPECT_EQ(container->GetSrcObjectCount(), 0);
}
