// Writes the cameras and lights of WXS files. Their targets and their animation are written by
// writer_tracks.cpp.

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

/// Returns the intensity of a light at the first frame of the file.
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
    // The new record contains a default clipping range in centimeters. Convert the range to the unit of the
    // file, unless the file has the default scale of 1. Never reduce the far range: scenes with a large unit,
    // such as meters, often contain buildings.
    if (const double unit = mPrivate->GetCentimetersPerUnit(); float(mPrivate->scale) != 1 && unit > 0) {
        record->nearrange = float(record->nearrange / unit);
        record->farrange = std::max(record->farrange, float(record->farrange / unit));
    }

    // The file has only one background color. Each camera replaces it, unless `keepsBackground` is set.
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
