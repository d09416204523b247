// Creates the node attributes for the meshes, cameras and lights of WXS files.

#include <cmath>

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/attributes/marker.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/reader_wxs_p.h"

namespace zemsdk_vq_infra {

namespace {

/// WXS files store the field of view of a camera as a focal length, which is this value divided by the angle
/// in degrees.
constexpr double kLensTimesFieldOfView = 2400;
constexpr double kFarPlaneFactor = 10;
constexpr double kHalfTurn = 180;

}  // namespace

void wxs::FitFilmToView(KZemCamera& camera)
{
    const double angle = camera.FieldOfView.Get();
    if (!(angle > 0 && angle < kHalfTurn)) return;
    const double scale = camera.FocalLength.Get() / camera.ComputeFocalLength(angle);
    camera.SetApertureWidth(camera.GetApertureWidth() * scale);
    camera.SetApertureHeight(camera.GetApertureHeight() * scale);
}

bool KZemReaderWXS::ImportAllObjects()
{
    using KState = KZemReaderWXSPrivate;
    KState& state = *mPrivate;
    bool areComplete = true;
    for (KState::KMesh& row : state.meshes) {
        row.mesh = KZemMesh::Create(&mManager, "");
        if (row.record->nfaces > 0) areComplete &= ConvertMeshWXStoZM(row.record.get(), row.mesh);
    }
    if (!areComplete)
        GetMessage() +=
            "Some meshes are incomplete, because the file is damaged: a face refers to a missing vertex. "
            "Export the file again from the program that created it\n";
    for (KState::KLight& row : state.omnilights) {
        row.light = KZemLight::Create(&mManager, "");
        ConvertOmnilightWXStoZM(row.record.get(), row.light);
    }
    for (KState::KLight& row : state.spotlights) {
        row.light = KZemLight::Create(&mManager, "");
        row.target = KZemMarker::Create(&mManager, "");
        ConvertSpotlightWXStoZM(row.record.get(), row.light);
    }
    for (KState::KCamera& row : state.cameras) {
        row.camera = KZemCamera::Create(&mManager, "");
        row.target = KZemMarker::Create(&mManager, "");
        ConvertCameraWXStoZM(row.record.get(), row.camera);
    }
    return true;
}

bool KZemReaderWXS::ConvertCameraWXStoZM(const camerawxs* record, KZemCamera* camera)
{
    if (!record || !camera) return true;
    const KZemReaderWXSPrivate& state = *mPrivate;
    camera->SetNearPlane(record->nearrange * state.scale);
    camera->SetFarPlane(record->farrange * state.scale * kFarPlaneFactor);
    camera->SetApertureMode(KZemCamera::eHorizontal);
    // If the focal length in the file is 0, the field of view in the record is infinite. The camera then
    // keeps its default field of view.
    if (record->fov > 0 && std::isfinite(record->fov)) {
        camera->FocalLength.Set(kLensTimesFieldOfView / record->fov);
        camera->FieldOfView.Set(record->fov);
        wxs::FitFilmToView(*camera);
    }
    camera->BackgroundColor.Set({state.background.r, state.background.g, state.background.b});
    return true;
}

bool KZemReaderWXS::ConvertOmnilightWXStoZM(const lightwxs* record, KZemLight* light)
{
    if (record && light) light->SetLightType(KZemLight::ePointLight);
    return true;
}

bool KZemReaderWXS::ConvertSpotlightWXStoZM(const lightwxs* record, KZemLight* light)
{
    if (!record || !light) return true;
    light->SetLightType(KZemLight::eSpotLight);
    const spotlightwxs* spot = record->spot;
    if (!spot || !spot->projector || !spot->projectorname) return true;
    const std::string image = mPrivate->longNames.Expand(spot->projectorname);
    const KString found = mPrivate->textureFiles.FindMissing(mManager, GetFolder(), image.c_str());
    light->FileName.Set(found.IsEmpty() ? KString(image.c_str()) : found);
    return true;
}

}  // namespace zemsdk_vq_infra
