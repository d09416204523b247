#include <gmock/gmock.h>

#include "tests/zemioplugins/collada/reader_steps.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/light.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class ColladaAttributes : public ColladaSteps {
protected:
    /// Imports a library with a single element. Returns its camera or light, or null if there is none.
    template <class T>
    T* Read(const std::string& library, const std::string& element, const std::string& content)
    {
        const std::string text = "<" + library + "><" + element + " id='" + std::to_string(++count) + "'>" +
                                 content + "</" + element + "></" + library + ">";
        if (!steps.ImportLibrary(Parse(text))) return nullptr;
        return KZemCheckedCast<T>(*steps.mAttributeList.Find(std::to_string(count).c_str()));
    }

    KZemCamera* ReadCamera(const std::string& common, const std::string& own = "")
    {
        return Read<KZemCamera>("library_cameras", "camera",
                                "<optics><technique_common>" + common + "</technique_common>" + own +
                                    "</optics>");
    }

    KZemLight* ReadLight(const std::string& common, const std::string& own = "")
    {
        return Read<KZemLight>("library_lights", "light",
                               "<technique_common>" + common + "</technique_common>" + own);
    }

    int count = 0;
};

TEST_F(ColladaAttributes, ReadsFieldOfViewAndApertureModeOfCamera)
{
    const struct {
        const char* content;
        KZemCamera::ECameraApertureMode mode;
        /// The properties "FieldOfViewX", "FieldOfViewY" and "FieldOfView". Properties that the aperture mode
        /// doesn't use keep their defaults: 40, 40 and 25.115.
        double x, y, one;
    } cases[] = {
        {"<xfov>30</xfov>", KZemCamera::eHorizontal, 40, 40, 30},
        {"<yfov>45</yfov>", KZemCamera::eVertical, 40, 40, 45},
        {"<xfov>0</xfov>", KZemCamera::eHorizontal, 40, 40, 0},
        {"<xfov>30</xfov><yfov>20</yfov>", KZemCamera::eHorizontalAndVertical, 30, 20, 25.115F},
    };
    for (const auto& c : cases) {
        const KZemCamera* camera = ReadCamera(std::string("<perspective>") + c.content + "</perspective>");
        ASSERT_TRUE(camera);
        EXPECT_EQ(camera->GetApertureMode(), c.mode) << c.content;
        EXPECT_EQ(camera->FieldOfViewX.Get(), c.x) << c.content;
        EXPECT_EQ(camera->FieldOfViewY.Get(), c.y) << c.content;
        EXPECT_NEAR(camera->FieldOfView.Get(), c.one, 1e-9) << c.content;
    }
}

TEST_F(ColladaAttributes, ReadsCameraParametersAndWarnsAboutUnknownOnes)
{
    const KZemCamera* camera =
        ReadCamera("<orthographic><xmag sid='zoom'>3</xmag><aspect_ratio>2</aspect_ratio><znear>0.5</znear>"
                   "<zfar>70</zfar></orthographic>",
                   "<technique profile='TOVI'><horizontal_aperture>3.6</horizontal_aperture>"
                   "<lens_squeeze>2</lens_squeeze></technique>");
    ASSERT_TRUE(camera);
    EXPECT_EQ(camera->CameraProjectionType.Get(), KZemCamera::eOrthogonal);
    EXPECT_EQ(camera->OrthoZoom.Get(), 3);
    EXPECT_EQ(camera->AspectWidth.Get(), 2 * camera->AspectHeight.Get());
    EXPECT_EQ(camera->GetNearPlane(), 0.5);
    EXPECT_EQ(camera->GetFarPlane(), 70);
    // 3.6 centimeters in inches.
    EXPECT_NEAR(camera->GetApertureWidth(), 1.41732, 1e-9);
    EXPECT_EQ(camera->GetSqueezeRatio(), 2);
    // Not in the file: the reader sets this distance if there is a technique "TOVI".
    EXPECT_EQ(camera->FocusDistance.Get(), 5);
    // Animation refers to the element by the id of the camera, "1", and the `sid` of the element.
    EXPECT_EQ(steps.mAnimationTargets.Find("1/zoom")->kind, "xmag");

    // Two unknown parameters with the same name cause only one warning.
    EXPECT_TRUE(
        ReadCamera("<perspective><aspect_ratio>0</aspect_ratio><joke/></perspective><perspective><joke/>"
                   "</perspective>"));
    EXPECT_THAT(TakeMessages(), ElementsAre("Warning: Unrecognized camera parameter: joke"));
    // Without `optics` or `technique_common`, there is no camera.
    EXPECT_FALSE(Read<KZemCamera>("library_cameras", "camera", ""));
    EXPECT_FALSE(Read<KZemCamera>("library_cameras", "camera", "<optics/>"));
}

TEST_F(ColladaAttributes, ProjectionMatrixOfImportedCameraMatchesFieldOfViewInFile)
{
    const std::string film = "<technique profile='TOVI'><vertical_aperture>2</vertical_aperture>"
                             "<horizontal_aperture>4</horizontal_aperture></technique>";
    // The image is twice as wide as it is high. Either its width or its height covers 90 degrees, so the
    // projection matrix scales this direction by 1.
    const struct {
        const char* view;
        std::string film;
        /// Whether the height covers 90 degrees, instead of the width.
        bool isVertical;
    } cases[] = {{"<xfov>90</xfov>", "", false},
                 {"<xfov>90</xfov>", film, false},
                 {"<xfov>90</xfov><yfov>53.13</yfov>", "", false},
                 {"<yfov>90</yfov><aspect_ratio>2</aspect_ratio>", "", true},
                 {"<yfov>90</yfov>", film, true}};
    for (const auto& c : cases) {
        KZemCamera* camera =
            ReadCamera("<perspective>" + std::string(c.view) + "<znear>1</znear></perspective>", c.film);
        ASSERT_TRUE(camera) << c.view;
        KZemCamera* copy = KZemCamera::Create(manager, "");
        steps.CopyCameraProperties(copy, camera);
        // A copy of the camera has the same matrix. Element (0, 0) scales the width, and element (1, 1) the
        // height.
        for (KZemCamera* each : {camera, copy})
            EXPECT_NEAR(each->ComputePerspective(200, 100, false).Get(c.isVertical, c.isVertical), 1, 1e-4)
                << c.view;
    }
}

TEST_F(ColladaAttributes, ApertureOfImportedCameraHasAspectRatioFromFile)
{
    const struct {
        const char* view;
        double ratio;
    } cases[] = {
        {"<perspective><xfov>40</xfov><aspect_ratio>2</aspect_ratio></perspective>", 2},
        {"<perspective><yfov>40</yfov><aspect_ratio>2</aspect_ratio></perspective>", 2},
        // A view of 90 by 53.13 degrees is twice as wide as it is high.
        {"<perspective><xfov>90</xfov><yfov>53.130102</yfov></perspective>", 2},
        {"<orthographic><xmag>50</xmag><aspect_ratio>2</aspect_ratio></orthographic>", 2},
        // The default aspect ratio.
        {"<orthographic><ymag>50</ymag></orthographic>", 4 / 3.0},
        // The two magnifications have priority over `aspect_ratio`.
        {"<orthographic><xmag>50</xmag><ymag>50</ymag><aspect_ratio>2</aspect_ratio></orthographic>", 1},
    };
    for (const auto& c : cases) {
        const KZemCamera* camera = ReadCamera(c.view);
        ASSERT_TRUE(camera) << c.view;
        EXPECT_NEAR(camera->GetApertureWidth() / camera->GetApertureHeight(), c.ratio, 1e-6) << c.view;
    }
}

TEST_F(ColladaAttributes, OrthographicMagnificationIsHalfOfVisibleSize)
{
    const KZemCamera* camera =
        ReadCamera("<orthographic><xmag>50</xmag><ymag>40</ymag><znear>1</znear></orthographic>");
    ASSERT_TRUE(camera);
    // The projection matrix scales half of the visible width and height to 1.
    const KZemMatrix projection = camera->ComputePerspective(500, 400, false);
    EXPECT_NEAR(projection.Get(0, 0), 1 / 50.0, 1e-9);
    EXPECT_NEAR(projection.Get(1, 1), 1 / 40.0, 1e-9);
}

TEST_F(ColladaAttributes, ReadsTypeColorAndIntensityOfLight)
{
    const struct {
        const char* kind;
        KZemLight::ELightType type;
    } cases[] = {{"directional", KZemLight::eInfiniteLight},
                 {"point", KZemLight::ePointLight},
                 {"spot", KZemLight::eSpotLight}};
    for (const auto& c : cases) {
        const std::string kind = c.kind;
        const KZemLight* light =
            ReadLight("<" + kind +
                          "><color>2 0.5 0</color><falloff_angle>30</falloff_angle>"
                          "<constant_attenuation>1</constant_attenuation></" +
                          kind + ">",
                      "<technique profile='TOVI'><intensity>1.5</intensity></technique>");
        ASSERT_TRUE(light) << kind;
        EXPECT_EQ(light->GetLightType(), c.type);
        EXPECT_EQ(light->Color.Get(), zemVectorTemplate3<double>(2, 0.5, 0));
        EXPECT_EQ(light->ConeAngle.Get(), 30);
        // 1.5 in percent.
        EXPECT_EQ(light->Intensity.Get(), 150);
    }
    // The attenuation isn't supported. There is only one warning for all three lights.
    EXPECT_THAT(TakeMessages(),
                ElementsAre("Warning: light parameter not supported by ZEM: <constant_attenuation>"));
    // An ambient light only changes the ambient color of the scene.
    EXPECT_FALSE(ReadLight("<ambient/>"));
    EXPECT_THAT(TakeMessages(), IsEmpty());
}

}  // namespace
