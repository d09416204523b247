// Cameras and lights as the objects of a WXS scene. What they are aimed at, and how they move, is in their
// tracks.

#include <algorithm>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr double kPercent = 100;

fcolorwxs ToColor(const zemVectorTemplate3<double>& color)
{
    return {float(color[0]), float(color[1]), float(color[2])};
}

/// Of the take, where that has keys.
double GetIntensity(KZemLight& light, const KZemWriterWXSPrivate& state)
{
    KFCurve* curve = state.options.animation ? light.Intensity.GetKFCurve() : nullptr;
    return curve && curve->KeyGetCount() > 0 ? curve->Evaluate(state.GetTime(0)) : light.Intensity.Get();
}

lightwxs* ConvertLight(const KZemWriterWXSPrivate& state, void (*init)(lightwxs**), KZemLight* light,
                       const KZemVector4& position, const char* name)
{
    if (!light) return nullptr;
    lightwxs* record = nullptr;
    init(&record);
    if (!record) return nullptr;
    wxs::SetText(record->name, name);
    record->pos = wxs::PointToFile(position);
    record->color = ToColor(light->Color.Get());
    record->multiplier = float(GetIntensity(*light, state) / kPercent);
    return record;
}

}  // namespace

camerawxs* KZemWriterWXS::ConvCameraZMtoWXS(KZemCamera* camera, KZemVector4 position, const char* name)
{
    if (!camera) return nullptr;
    camerawxs* record = nullptr;
    InitCamerawxs(&record);
    if (!record) return nullptr;
    wxs::SetText(record->name, name);
    record->position = wxs::PointToFile(position);
    // Cameras see as close as that in every unit, and as far, or further where the unit is large: a scene in
    // metres is mostly one of houses. Files without a scale, which count in inches, have the ranges as they
    // are.
    if (const double unit = mPrivate->GetCentimetres(); float(mPrivate->scale) != 1 && unit > 0) {
        record->nearrange = float(record->nearrange / unit);
        record->farrange = std::max(record->farrange, float(record->farrange / unit));
    }

    // A scene has one background: that of its last camera stays.
    if (mPrivate->keepsBackground) return record;
    backgroundwxs* newBackground = nullptr;
    InitBackgroundwxs(&newBackground);
    if (const wxs::KBackgroundRecord background{newBackground}) {
        background->solid = ToColor(camera->BackgroundColor.Get());
        if (mPrivate->database) PutBackgroundwxs(mPrivate->database.get(), background.get());
    }
    return record;
}

lightwxs* KZemWriterWXS::ConvOmnilightZMtoWXS(KZemLight* light, KZemVector4 position, const char* name)
{
    return ConvertLight(*mPrivate, InitLightwxs, light, position, name);
}

lightwxs* KZemWriterWXS::ConvSpotlightZMtoWXS(KZemLight* light, KZemVector4 position, KZemVector4,
                                              const char* name)
{
    lightwxs* record = ConvertLight(*mPrivate, InitSpotlightwxs, light, position, name);
    if (record && record->spot) record->spot->hotspot = float(light->ConeAngle.Get());
    return record;
}

}  // namespace zemsdk_vq_infra
