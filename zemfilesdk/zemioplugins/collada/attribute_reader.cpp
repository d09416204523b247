// Reads the cameras and lights of Collada files.

#include <cmath>

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/scene/global_light_settings.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/collada/reader_collada_p.h"

namespace zemsdk_vq_infra {

namespace {

double ReadNumber(xmlNode* element)
{
    const KString text = DaeGetContent(element);
    const char* cursor = text;
    return DaeParseDouble(cursor);
}

/// Reads the width or height of the film back, and converts it from centimeters to inches. Rounds the result
/// to five decimals. The number in the file is rounded down, so the film back would otherwise become smaller
/// each time a scene is saved and loaded.
double ReadAperture(xmlNode* element)
{
    constexpr double kCentimetersInInch = 2.54F;
    constexpr double kDecimals = 100000;
    return std::round(ReadNumber(element) / kCentimetersInInch * kDecimals) / kDecimals;
}

/// Makes the element available as a target of animation channels, which refer to it by its `sid`.
void AddTarget(KZemReaderColladaPrivate& document, const KString& id, xmlNode* element)
{
    const KString sid = DaeGetAttribute(element, "sid");
    if (!sid.IsEmpty()) document.mAnimationTargets.Add(id + "/" + sid, {DaeGetName(element), 0});
}

/// Parameters of a projection that are applied together, after all of them have been read.
struct KView {
    double xfov = -1;
    double yfov = -1;
    double xmag = 0;
    double ymag = 0;
    double width = 0;
    double height = 0;
    double aspectRatio = 0;
};

/// Sets a parameter of the camera, or stores it in `view`. Returns false if the parameter is unknown.
bool ReadCameraParameter(xmlNode* element, KZemCamera& camera, KView& view)
{
    const KString name = DaeGetName(element);
    const double value = ReadNumber(element);
    if (name == "xfov") {
        view.xfov = value;
    } else if (name == "yfov") {
        view.yfov = value;
    } else if (name == "znear") {
        camera.SetNearPlane(value);
    } else if (name == "zfar") {
        camera.SetFarPlane(value);
    } else if (name == "xmag") {
        view.xmag = value;
    } else if (name == "ymag") {
        view.ymag = value;
    } else if (name == "aspect_ratio") {
        const double width = camera.AspectWidth.Get();
        if (value > 0) camera.SetAspect(KZemCamera::eWindowSize, width, width / value);
        view.aspectRatio = value;
    } else if (name == "LEFT") {
        view.width -= value;
    } else if (name == "RIGHT") {
        view.width += value;
    } else if (name == "TOP") {
        view.height -= value;
    } else if (name == "BOTTOM") {
        view.height += value;
    } else {
        return false;
    }
    return true;
}

/// Sets the zoom of an orthographic camera, and the size of its film.
///
/// The camera shows an area that is `OrthoZoom` times as wide as its film, measured in centimeters. Collada
/// files contain half the width or height of this area. So this function sets the film to a width or height
/// of 2 centimeters: `OrthoZoom` then equals the number in the file.
void ApplyMagnification(const KView& view, KZemCamera& camera)
{
    constexpr double kFilm = 2 / 2.54;
    const bool hasWidth = view.xmag > 0;
    if (!hasWidth && !(view.ymag > 0)) {
        // A camera with a negative magnification shows nothing. Keep the value anyway.
        camera.OrthoZoom.Set(view.xmag != 0 ? view.xmag : view.ymag);
        return;
    }
    const bool hasBoth = hasWidth && view.ymag > 0;
    const double aspectRatio = hasBoth ? view.xmag / view.ymag
                               : view.aspectRatio > 0
                                   ? view.aspectRatio
                                   : camera.GetApertureWidth() / camera.GetApertureHeight();
    camera.OrthoZoom.Set(hasWidth ? view.xmag : view.ymag);
    camera.SetApertureWidth(hasWidth ? kFilm : kFilm * aspectRatio);
    camera.SetApertureHeight(hasWidth ? kFilm / aspectRatio : kFilm);
    if (hasBoth && !(view.aspectRatio > 0)) {
        const double width = camera.AspectWidth.Get();
        camera.SetAspect(KZemCamera::eWindowSize, width, width / aspectRatio);
    }
}

double GetTangent(double fieldOfView)
{
    return std::tan(fieldOfView * 0.5 * kKgeRadians);
}

/// Sets the field of view or the magnification of the camera, and the aspect ratio of its film. If the file
/// contains only one angle, the camera calculates the other one from this ratio.
void ApplyView(const KView& view, KZemCamera& camera)
{
    if (view.width != 0 && view.height != 0) {
        camera.SetAspect(KZemCamera::eWindowSize, view.width, view.height);
    }
    if (view.xmag != 0 || view.ymag != 0) ApplyMagnification(view, camera);
    if (view.xfov >= 0 && view.yfov >= 0) {
        camera.FieldOfViewX.Set(view.xfov);
        camera.FieldOfViewY.Set(view.yfov);
        camera.SetApertureMode(KZemCamera::eHorizontalAndVertical);
        const double width = GetTangent(view.xfov), height = GetTangent(view.yfov);
        if (width > 0 && height > 0) camera.SetApertureHeight(camera.GetApertureWidth() * height / width);
    } else if (view.xfov >= 0) {
        camera.FieldOfView.Set(view.xfov);
        camera.SetApertureMode(KZemCamera::eHorizontal);
        if (view.aspectRatio > 0) camera.SetApertureHeight(camera.GetApertureWidth() / view.aspectRatio);
    } else if (view.yfov >= 0) {
        camera.FieldOfView.Set(view.yfov);
        camera.SetApertureMode(KZemCamera::eVertical);
        if (view.aspectRatio > 0) camera.SetApertureWidth(camera.GetApertureHeight() * view.aspectRatio);
    }
}

/// Calculates the focal length from the field of view. Collada files don't contain the focal length, but the
/// projection of the camera depends on it.
void SetLens(KZemCamera& camera)
{
    const bool hasBoth = camera.GetApertureMode() == KZemCamera::eHorizontalAndVertical;
    const double lens =
        camera.ComputeFocalLength(hasBoth ? camera.FieldOfViewX.Get() : camera.FieldOfView.Get());
    if (lens > 0) camera.FocalLength.Set(lens);
}

}  // namespace

bool KZemReaderColladaPrivate::ImportCamera(xmlNode* element)
{
    const KString id = DaeGetAttribute(element, "id");
    xmlNode* optics = DaeFindChild(element, "optics");
    if (!optics) {
        mReader.AddNotificationError("Camera node " + id + " has no <optics> node.");
        return false;
    }
    xmlNode* common = DaeGetTechniqueCommon(optics);
    if (!common) {
        mReader.AddNotificationError("no <technique> node found for camera node " + id);
        return false;
    }

    KZemCamera* camera = KZemCamera::Create(&mManager, "");
    AddTemporary(camera);
    bool hasAngle = false;
    for (xmlNode* projection : DaeChildren(common)) {
        const bool isOrthographic = DaeIsNamed(projection, "orthographic");
        if (!isOrthographic && !DaeIsNamed(projection, "perspective")) {
            mReader.AddNotificationWarning(KString("unknown camera type: ") + DaeGetName(projection) +
                                           ". Camera type will be set to Perspective.");
        }
        camera->CameraProjectionType.Set(isOrthographic ? KZemCamera::eOrthogonal : KZemCamera::ePerspective);
        KView view;
        for (xmlNode* parameter : DaeChildren(projection)) {
            const char* name = DaeGetName(parameter);
            if (!ReadCameraParameter(parameter, *camera, view)) {
                WarnOnce(name, KString("Unrecognized camera parameter: ") + name);
            }
            AddTarget(*this, id, parameter);
        }
        ApplyView(view, *camera);
        hasAngle |= view.xfov >= 0 || view.yfov >= 0;
    }

    if (xmlNode* technique = DaeGetTechniqueByProfile(optics, kDaeOwnProfile)) {
        camera->InterestPosition.Set({0.0, 0.0, -1.0});
        camera->FocusDistance.Set(5.0);
        // Keep the field of view that was read above, whatever the size of the film.
        const double fieldOfView = camera->FieldOfView.Get();
        for (xmlNode* parameter : DaeChildren(technique)) {
            const KString name = DaeGetName(parameter);
            if (name == "vertical_aperture") {
                camera->SetApertureHeight(ReadAperture(parameter));
            } else if (name == "horizontal_aperture") {
                camera->SetApertureWidth(ReadAperture(parameter));
            } else if (name == "lens_squeeze") {
                camera->SetSqueezeRatio(ReadNumber(parameter));
            } else if (name == "ortho_zoom") {
                camera->OrthoZoom.Set(ReadNumber(parameter));
            } else {
                WarnOnce(name, KString("Unrecognized ") + kDaeOwnProfile + " camera parameter: " + name);
            }
            AddTarget(*this, id, parameter);
        }
        camera->FieldOfView.Set(fieldOfView);
    }
    if (hasAngle) SetLens(*camera);
    mAttributeList.Add(id, camera);
    return true;
}

bool KZemReaderColladaPrivate::ImportLight(KZemScene* scene, xmlNode* element)
{
    const KString id = DaeGetAttribute(element, "id");
    const auto warnOfUnsupported = [this](const KString& name, bool isLoss = true) {
        WarnOnce(name, "light parameter not supported by ZEM: <" + name + ">", isLoss);
    };
    KZemLight* light = nullptr;
    const auto createLight = [&](KZemLight::ELightType type) {
        light = KZemLight::Create(&mManager, "");
        AddTemporary(light);
        light->SetLightType(type);
    };

    for (xmlNode* kind : DaeChildren(DaeGetTechniqueCommon(element))) {
        if (DaeIsNamed(kind, "ambient")) {
            light = nullptr;
            if (DaeGetAttribute(element, "name") == kDaeAmbientName) mAmbientLight = id;
        } else if (DaeIsNamed(kind, "directional")) {
            createLight(KZemLight::eInfiniteLight);
        } else if (DaeIsNamed(kind, "point")) {
            createLight(KZemLight::ePointLight);
        } else if (DaeIsNamed(kind, "spot")) {
            createLight(KZemLight::eSpotLight);
        } else {
            mReader.AddNotificationWarning(KString("Unknown light type: ") + DaeGetName(kind));
        }
        for (xmlNode* parameter : DaeChildren(kind)) {
            const KString name = DaeGetName(parameter);
            if (name == "color") {
                const KZemVector4 color = DaeParseDouble3(DaeGetContent(parameter));
                if (light) {
                    light->Color.Set({color.x, color.y, color.z});
                } else {
                    KZemGlobalLightSettings& settings = scene->GetGlobalLightSettings();
                    const KZemColor added(color.x, color.y, color.z, 1), old = settings.GetAmbientColor();
                    settings.SetAmbientColor(
                        {old.red + added.red, old.green + added.green, old.blue + added.blue, 1});
                }
            } else if (name == "falloff_angle") {
                if (light) light->ConeAngle.Set(ReadNumber(parameter));
            } else if (name == "constant_attenuation" || name == "linear_attenuation" ||
                       name == "quadratic_attenuation" || name == "falloff_exponent") {
                // Many programs write these parameters for all lights, with values that have no effect.
                const double neutral = name == "constant_attenuation" ? 1 : 0;
                warnOfUnsupported(name, ReadNumber(parameter) != neutral);
            } else {
                mReader.AddNotificationWarning("Unknown light parameter <" + name + "> on light \"" + id +
                                               "\"");
            }
            AddTarget(*this, id, parameter);
        }
    }

    for (xmlNode* parameter : DaeChildren(DaeGetTechniqueByProfile(element, kDaeOwnProfile))) {
        constexpr double kPercent = 100;
        if (!DaeIsNamed(parameter, "intensity")) {
            warnOfUnsupported(DaeGetName(parameter));
        } else if (light) {
            light->Intensity.Set(ReadNumber(parameter) * kPercent);
        }
        AddTarget(*this, id, parameter);
    }
    mAttributeList.Add(id, light);
    return true;
}

}  // namespace zemsdk_vq_infra
