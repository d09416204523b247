// The section "Version5" and its steps.

#include "zemfilesdk/scene/global_camera_settings.h"
#include "zemfilesdk/scene/global_light_settings.h"
#include "zemfilesdk/scene/global_time_settings.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/settings_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

// Writing.

void KZemWriterZem6Impl::WriteSettingsSection(KZemScene& scene)
{
    native::WriteVersion5Settings(*mFile, scene, *this);
}

void KZemWriterZem6Impl::WriteGlobalLightSettings(KZemScene& scene)
{
    native::WriteLightSettings(*mFile, scene.GetGlobalLightSettings());
}

void KZemWriterZem6Impl::WriteAmbientRenderSettings(KZemScene& scene)
{
    native::WriteAmbientLight(*mFile, scene.GetGlobalLightSettings());
}

void KZemWriterZem6Impl::WriteFogOptions(KZemScene& scene)
{
    native::WriteFog(*mFile, scene.GetGlobalLightSettings());
}

void KZemWriterZem6Impl::WriteShadowPlanes(KZemScene& scene)
{
    native::WriteShadowPlanes(*mFile, scene.GetGlobalLightSettings());
}

void KZemWriterZem6Impl::WriteShadowPlaneContent(KZemScene& scene)
{
    native::WriteShadowPlaneContent(*mFile, scene.GetGlobalLightSettings());
}

void KZemWriterZem6Impl::WriteGlobalTimeSettings(KZemScene& scene)
{
    native::WriteTimeSettings(*mFile, scene.GetGlobalTimeSettings());
}

void KZemWriterZem6Impl::WriteRendererSetting(KZemScene& scene)
{
    native::WriteCameraSettings(*mFile, scene.GetGlobalCameraSettings());
}

// Reading.

void KZemReaderZem6Impl::ReadGlobalLightSettings(KZemScene& scene)
{
    native::ReadLightSettings(*mFile, scene.GetGlobalLightSettings());
}

void KZemReaderZem6Impl::ReadAmbientRenderSettings(KZemScene& scene)
{
    native::ReadAmbientLight(*mFile, scene.GetGlobalLightSettings());
}

void KZemReaderZem6Impl::ReadFogOptions(KZemScene& scene)
{
    native::ReadFog(*mFile, scene.GetGlobalLightSettings());
}

void KZemReaderZem6Impl::ReadShadowPlanes(KZemScene& scene)
{
    native::ReadShadowPlanes(*mFile, scene.GetGlobalLightSettings());
}

void KZemReaderZem6Impl::ReadGlobalTimeSettings(KZemScene& scene)
{
    native::ReadTimeSettings(*mFile, scene.GetGlobalTimeSettings());
}

void KZemReaderZem6Impl::ReadRendererSetting(KZemScene& scene)
{
    native::ReadCameraSettings(*mFile, scene.GetGlobalCameraSettings());
}

}  // namespace zemsdk_vq_infra
