#pragma once

// The settings of a scene. The body of "GlobalSettings" is a version and the property block.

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

// The records of "Version5", each with its block. On reading, light and time settings that have no record
// take their defaults, and camera settings stay.

/// Ambient light, fog and shadow planes.
ZEMSDK_API void WriteGlobalLightSettings(KZem& file, const KZemGlobalLightSettings& settings);
ZEMSDK_API void ReadGlobalLightSettings(KZem& file, KZemGlobalLightSettings& settings);
ZEMSDK_API void WriteAmbientRenderSettings(KZem& file, const KZemGlobalLightSettings& settings);
ZEMSDK_API void ReadAmbientRenderSettings(KZem& file, KZemGlobalLightSettings& settings);
ZEMSDK_API void WriteFogOptions(KZem& file, const KZemGlobalLightSettings& settings);
ZEMSDK_API void ReadFogOptions(KZem& file, KZemGlobalLightSettings& settings);
/// Without a plane there is no record, and so the switch and the intensity of shadows are not kept.
ZEMSDK_API void WriteShadowPlanes(KZem& file, const KZemGlobalLightSettings& settings);
/// What stands in the block of that.
ZEMSDK_API void WriteShadowPlaneContent(KZem& file, const KZemGlobalLightSettings& settings);
ZEMSDK_API void ReadShadowPlanes(KZem& file, KZemGlobalLightSettings& settings);
ZEMSDK_API void WriteGlobalTimeSettings(KZem& file, const KZemGlobalTimeSettings& settings);
ZEMSDK_API void ReadGlobalTimeSettings(KZem& file, KZemGlobalTimeSettings& settings);
/// What stands in the block of those, but for the span of the timeline.
ZEMSDK_API void WriteFramesAndMarkers(KZem& file, const KZemGlobalTimeSettings& settings);
ZEMSDK_API void ReadFramesAndMarkers(KZem& file, KZemGlobalTimeSettings& settings);
ZEMSDK_API void WriteRendererSetting(KZem& file, const KZemGlobalCameraSettings& settings);
ZEMSDK_API void ReadRendererSetting(KZem& file, KZemGlobalCameraSettings& settings);

/// The whole section "Version5" with its banner: light, time and camera settings. The caller looks at the
/// option "Global_Settings".
void WriteVersion5Settings(KZem& file, KZemScene& scene, RecordWriteForm& form);
void ReadVersion5Settings(KZem& file, KZemScene& scene, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
