#include "zemfilesdk/zemioplugins/native/settings_records_p.h"

#include <cstring>
#include <string>
#include <string_view>

#include "zemfilesdk/scene/global_camera_settings.h"
#include "zemfilesdk/scene/global_light_settings.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/global_time_settings.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kGlobalSettingsVersion = 1000;
constexpr int kAmbientVersion = 101;
constexpr int kShadowPlanesVersion = 108;
constexpr size_t kRuleLength = 66;
constexpr int64_t kOneSecond = 46186158000;
/// The value of the record "FrameRate" in files without a valid frame rate. Readers then use the older record
/// "TimeMode" instead.
constexpr char kNoFrameRate[] = "0.0";

constexpr std::string_view kModelPrefix = "Model::";
constexpr std::string_view kProducerCameraNames[] = {
    "Producer Perspective", "Producer Top",   "Producer Bottom", "Producer Front",
    "Producer Back",        "Producer Right", "Producer Left",   "Camera Switcher",
};

void WriteColor(KZem& file, const char* name, const KZemColor& color, double alpha)
{
    const double values[] = {color.red, color.green, color.blue, alpha};
    file.FieldWrite4D(name, values);
}

bool ReadColor(KZem& file, const char* name, KZemColor& color)
{
    const KReadRecord record(file, name);
    if (!record) return false;
    double values[4] = {};
    file.FieldRead4D(values);
    color.Set(values[0], values[1], values[2], values[3]);
    return true;
}

}  // namespace

void WriteGlobalSettings(KZem& file, KZemGlobalSettings& settings, RecordWriteForm& form)
{
    file.FieldWriteI("Version", kGlobalSettingsVersion);
    form.WriteProperties(settings);
}

void ReadGlobalSettings(KZem&, KZemGlobalSettings& settings, RecordReadForm& form)
{
    form.ReadProperties(settings);
}

void WriteGlobalLightSettings(KZem& file, const KZemGlobalLightSettings& settings)
{
    WriteAmbientRenderSettings(file, settings);
    WriteFogOptions(file, settings);
    WriteShadowPlanes(file, settings);
}

void ReadGlobalLightSettings(KZem& file, KZemGlobalLightSettings& settings)
{
    settings.RestoreDefaultSettings();
    ReadAmbientRenderSettings(file, settings);
    ReadFogOptions(file, settings);
    ReadShadowPlanes(file, settings);
}

void WriteAmbientRenderSettings(KZem& file, const KZemGlobalLightSettings& settings)
{
    const KWriteBlock block(file, "AmbientRenderSettings");
    const KZemColor color = settings.GetAmbientColor();
    file.FieldWriteI("Version", kAmbientVersion);
    WriteColor(file, "AmbientLightColor", color, color.alpha);
}

void ReadAmbientRenderSettings(KZem& file, KZemGlobalLightSettings& settings)
{
    const KReadBlock block(file, "AmbientRenderSettings");
    KZemColor color;
    if (block && ReadColor(file, "AmbientLightColor", color)) settings.SetAmbientColor(color);
}

void WriteFogOptions(KZem& file, const KZemGlobalLightSettings& settings)
{
    const KWriteBlock block(file, "FogOptions");
    file.FieldWriteI("FlogEnable", settings.GetFogEnable());
    file.FieldWriteI("FogMode", settings.GetFogMode());
    file.FieldWriteD("FogDensity", settings.GetFogDensity());
    file.FieldWriteD("FogStart", settings.GetFogStart());
    file.FieldWriteD("FogEnd", settings.GetFogEnd());
    WriteColor(file, "FogColor", settings.GetFogColor(), 1.0);
}

void ReadFogOptions(KZem& file, KZemGlobalLightSettings& settings)
{
    const KReadBlock block(file, "FogOptions");
    if (!block) return;
    settings.SetFogEnable(file.FieldReadB("FlogEnable", false));
    settings.SetFogMode(KZemGlobalLightSettings::EFogMode(file.FieldReadI("FogMode", 0)));
    settings.SetFogDensity(file.FieldReadD("FogDensity", 0.0));
    // `SetFogEnd` doesn't accept an end before the start, so set the start to 0 temporarily.
    settings.SetFogStart(0.0);
    settings.SetFogEnd(file.FieldReadD("FogEnd", 0.0));
    settings.SetFogStart(file.FieldReadD("FogStart", 0.0));
    if (KZemColor color; ReadColor(file, "FogColor", color)) {
        color.alpha = 1.0;
        settings.SetFogColor(color);
    }
}

void WriteShadowPlanes(KZem& file, const KZemGlobalLightSettings& settings)
{
    if (settings.GetShadowPlaneCount() == 0) return;
    const KWriteBlock block(file, "ShadowPlanes");
    WriteShadowPlaneContent(file, settings);
}

void WriteShadowPlaneContent(KZem& file, const KZemGlobalLightSettings& settings)
{
    const int count = settings.GetShadowPlaneCount();
    file.WriteComments("Shadow Planes Section ");
    file.WriteComments("----------------------------------------------------");
    file.FieldWriteI("Version", kShadowPlanesVersion);
    file.FieldWriteI("Count", count);
    for (int i = 0; i < count; ++i) {
        const KZemGlobalLightSettings::KZemShadowPlane& plane = *settings.GetShadowPlane(i);
        const KWriteRecord record(file, "Plane");
        file.FieldWrite3D(&plane.mOrigin[0]);
        file.FieldWrite3D(&plane.mNormal[0]);
        file.FieldWriteI(plane.mEnable);
    }
    file.FieldWriteI("UseShadow", settings.GetShadowEnable());
    file.FieldWriteD("ShadowIntensity", settings.GetShadowIntensity());
}

void ReadShadowPlanes(KZem& file, KZemGlobalLightSettings& settings)
{
    settings.RemoveAllShadowPlanes();
    const KReadBlock block(file, "ShadowPlanes");
    const int count = block ? file.FieldReadI("Count", 0) : 0;
    if (count < 1) return;
    for (int i = 0; i < count; ++i) {
        const KReadRecord record(file, "Plane");
        if (!record) break;
        KZemGlobalLightSettings::KZemShadowPlane plane;
        file.FieldRead3D(&plane.mOrigin[0]);
        file.FieldRead3D(&plane.mNormal[0]);
        plane.mEnable = file.FieldReadB();
        settings.AddShadowPlane(plane);
    }
    settings.SetShadowEnable(file.FieldReadB("UseShadow", false));
    settings.SetShadowIntensity(file.FieldReadD("ShadowIntensity", 0.0));
}

void WriteGlobalTimeSettings(KZem& file, const KZemGlobalTimeSettings& settings)
{
    const KWriteBlock block(file, "Settings");
    WriteFramesAndMarkers(file, settings);
    KTimeSpan span;
    settings.GetTimelineDefautTimeSpan(span);
    file.FieldWriteLL("TimeLineStartTime", span.GetStart().Get());
    file.FieldWriteLL("TimeLineStopTime", span.GetStop().Get());
}

void WriteFramesAndMarkers(KZem& file, const KZemGlobalTimeSettings& settings)
{
    file.FieldWriteC("FrameRate", settings.GetFrameRateString());
    file.FieldWriteI("TimeFormat", settings.GetTimeProtocol());
    file.FieldWriteI("SnapOnFrames", settings.GetSnapOnFrameMode());
    file.FieldWriteI("ReferenceTimeIndex", settings.GetCurrentTimeMarker());
    for (int i = 0; i < settings.GetTimeMarkerCount(); ++i) {
        const KZemGlobalTimeSettings::KZemTimeMarker& marker = *settings.GetTimeMarker(i);
        const KWriteRecord record(file, "TimeMarker");
        file.FieldWriteS(GuardName(marker.mName));
        const KWriteBlock body(file);
        file.FieldWriteT("Time", marker.mTime);
        file.FieldWriteI("Loop", marker.mLoop);
    }
}

void ReadGlobalTimeSettings(KZem& file, KZemGlobalTimeSettings& settings)
{
    settings.RestoreDefaultSettings();
    const KReadBlock block(file, "Settings");
    if (!block) return;
    ReadFramesAndMarkers(file, settings);
    settings.SetTimelineDefautTimeSpan(KTimeSpan(file.FieldReadLL("TimeLineStartTime", 0),
                                                 file.FieldReadLL("TimeLineStopTime", kOneSecond)));
}

void ReadFramesAndMarkers(KZem& file, KZemGlobalTimeSettings& settings)
{
    const char* frameRate = file.FieldReadC("FrameRate", kNoFrameRate);
    if (std::strcmp(frameRate, kNoFrameRate) == 0)
        settings.SetTimeMode(
            KTime::GetTimeModeFromOldValue(file.FieldReadI("TimeMode", settings.GetTimeMode())));
    else
        settings.SetFrameRateString(frameRate);
    settings.SetTimeProtocol(KTime::ETimeProtocol(file.FieldReadI("TimeFormat", settings.GetTimeProtocol())));
    settings.SetSnapOnFrameMode(KZemGlobalTimeSettings::ESnapOnFrameMode(
        file.FieldReadI("SnapOnFrames", settings.GetSnapOnFrameMode())));

    while (const KReadRecord record{file, "TimeMarker"}) {
        KZemGlobalTimeSettings::KZemTimeMarker marker;
        marker.mName = KZemObject::StripPrefix(file.FieldReadS());
        if (const KReadBlock body{file}) {
            marker.mTime = file.FieldReadT("Time");
            marker.mLoop = file.FieldReadI("Loop", marker.mLoop) != 0;
        }
        settings.AddTimeMarker(marker);
    }
    // Set the current marker last, because its index can refer to any of the markers.
    const int current = file.FieldReadI("ReferenceTimeIndex", settings.GetCurrentTimeMarker());
    if (settings.GetTimeMarkerCount() > 0 && current != settings.GetCurrentTimeMarker()) {
        settings.SetCurrentTimeMarker(current);
    }
}

void WriteRendererSetting(KZem& file, const KZemGlobalCameraSettings& settings)
{
    const KWriteBlock block(file, "RendererSetting");
    file.FieldWriteS("DefaultCamera", GuardName(settings.GetDefaultCamera()));
    file.FieldWriteI("DefaultViewingMode", settings.GetDefaultViewingMode());
}

void ReadRendererSetting(KZem& file, KZemGlobalCameraSettings& settings)
{
    const KReadBlock block(file, "RendererSetting");
    if (!block) return;

    const KString stored =
        KZemObject::StripPrefix(file.FieldReadS("DefaultCamera", settings.GetDefaultCamera()));
    std::string_view name = stored.Buffer();
    // In some files, the names of the producer cameras and of the camera switcher have the prefix "Model::"
    // twice. `StripPrefix` has removed only the first one.
    if (name.substr(0, kModelPrefix.size()) == kModelPrefix &&
        std::count(std::begin(kProducerCameraNames), std::end(kProducerCameraNames),
                   name.substr(kModelPrefix.size()))) {
        name.remove_prefix(kModelPrefix.size());
    }
    if (name != settings.GetDefaultCamera()) settings.SetDefaultCamera(name.data());
    settings.SetDefaultViewingMode(KZemGlobalCameraSettings::EViewingMode(
        file.FieldReadI("DefaultViewingMode", settings.GetDefaultViewingMode())));
}

void WriteVersion5Settings(KZem& file, KZemScene& scene, RecordWriteForm&)
{
    file.WriteComments("Version 5 settings");
    file.WriteComments(std::string(kRuleLength, '-').c_str());
    file.WriteComments("");
    const KWriteBlock section(file, "Version5");
    WriteGlobalLightSettings(file, scene.GetGlobalLightSettings());
    WriteGlobalTimeSettings(file, scene.GetGlobalTimeSettings());
    WriteRendererSetting(file, scene.GetGlobalCameraSettings());
}

void ReadVersion5Settings(KZem& file, KZemScene& scene, RecordReadForm&)
{
    const KReadBlock section(file, "Version5");
    if (!section) return;
    ReadGlobalLightSettings(file, scene.GetGlobalLightSettings());
    ReadGlobalTimeSettings(file, scene.GetGlobalTimeSettings());
    ReadRendererSetting(file, scene.GetGlobalCameraSettings());
}

}  // namespace zemsdk_vq_infra::native
