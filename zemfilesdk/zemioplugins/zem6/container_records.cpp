// Containers, with the templates that describe them.

#include "zemfilesdk/attributes/container.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

bool KZemWriterZem6Impl::WriteContainers(KZemScene& scene)
{
    ForMembersByDepth<KZemContainer>(scene, [&](KZemContainer& container) {
        WriteRecord(container, "Container", [&] { WriteVersionedPropertiesAndFlags(container); });
    });
    return true;
}

bool KZemReaderZem6Impl::ReadContainer(KZemContainer& container)
{
    return ReadPropertiesAndFlags(container, true);
}

}  // namespace zemsdk_vq_infra
