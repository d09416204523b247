// The section "Version5".

#include "zemfilesdk/zemioplugins/native/settings_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

void KZemWriterZem6Impl::WriteSettingsSection(KZemScene& scene)
{
    native::WriteVersion5Settings(*mFile, scene, *this);
}

}  // namespace zemsdk_vq_infra
