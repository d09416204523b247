#pragma once

// The settings of a scene. The body of "GlobalSettings" is a version and the property block.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemGlobalLightSettings;
class KZemGlobalSettings;
class KZemScene;

namespace native {

void WriteGlobalSettings(KZem& file, KZemGlobalSettings& settings, RecordWriteForm& form);
void ReadGlobalSettings(KZem& file, KZemGlobalSettings& settings, RecordReadForm& form);

/// The record "ShadowPlanes" of "Version5". Without a plane there is none, and so the switch and the
/// intensity of shadows are not kept.
void WriteShadowPlanes(KZem& file, const KZemGlobalLightSettings& settings);
void ReadShadowPlanes(KZem& file, KZemGlobalLightSettings& settings);

/// The whole section "Version5" with its banner: light, time and camera settings. The caller looks at the
/// option "Global_Settings".
void WriteVersion5Settings(KZem& file, KZemScene& scene, RecordWriteForm& form);
void ReadVersion5Settings(KZem& file, KZemScene& scene, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
