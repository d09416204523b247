#pragma once

// Reads and writes the settings of a scene: the records "GlobalSettings" and "Version5".

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemGlobalCameraSettings;
class KZemGlobalLightSettings;
class KZemGlobalSettings;
class KZemGlobalTimeSettings;
class KZemScene;

namespace native {

ZEMSDK_API void WriteGlobalSettings(KZem& file, KZemGlobalSettings& settings, RecordWriteForm& form);
ZEMSDK_API void ReadGlobalSettings(KZem& file, KZemGlobalSettings& settings, RecordReadForm& form);

// The records in the section "Version5". `ReadGlobalLightSettings` and `ReadGlobalTimeSettings` set
// everything to its default value first, so missing records reset the settings. `ReadRendererSetting` only
// changes the settings that the file contains.

/// Writes the records for ambient light, fog and shadow planes.
ZEMSDK_API void WriteGlobalLightSettings(KZem& file, const KZemGlobalLightSettings& settings);
ZEMSDK_API void ReadGlobalLightSettings(KZem& file, KZemGlobalLightSettings& settings);
ZEMSDK_API void WriteAmbientRenderSettings(KZem& file, const KZemGlobalLightSettings& settings);
ZEMSDK_API void ReadAmbientRenderSettings(KZem& file, KZemGlobalLightSettings& settings);
ZEMSDK_API void WriteFogOptions(KZem& file, const KZemGlobalLightSettings& settings);
ZEMSDK_API void ReadFogOptions(KZem& file, KZemGlobalLightSettings& settings);
/// Writes the record "ShadowPlanes", which contains all shadow settings. Writes nothing if the scene has no
/// shadow planes, so the file then lacks the other shadow settings too.
ZEMSDK_API void WriteShadowPlanes(KZem& file, const KZemGlobalLightSettings& settings);
/// Writes all shadow settings to the open block of the record "ShadowPlanes".
ZEMSDK_API void WriteShadowPlaneContent(KZem& file, const KZemGlobalLightSettings& settings);
ZEMSDK_API void ReadShadowPlanes(KZem& file, KZemGlobalLightSettings& settings);
ZEMSDK_API void WriteGlobalTimeSettings(KZem& file, const KZemGlobalTimeSettings& settings);
ZEMSDK_API void ReadGlobalTimeSettings(KZem& file, KZemGlobalTimeSettings& settings);
/// Writes the time settings to the open block, except for the time span of the timeline.
ZEMSDK_API void WriteFramesAndMarkers(KZem& file, const KZemGlobalTimeSettings& settings);
ZEMSDK_API void ReadFramesAndMarkers(KZem& file, KZemGlobalTimeSettings& settings);
ZEMSDK_API void WriteRendererSetting(KZem& file, const KZemGlobalCameraSettings& settings);
ZEMSDK_API void ReadRendererSetting(KZem& file, KZemGlobalCameraSettings& settings);

/// Writes the section "Version5", which contains the light, time and camera settings. The caller has to check
/// the export option "Global_Settings" first.
void WriteVersion5Settings(KZem& file, KZemScene& scene, RecordWriteForm& form);
void ReadVersion5Settings(KZem& file, KZemScene& scene, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
