#include "zemfilesdk/platform/paths.h"

#include "zemfilesdk/platform/paths_p.h"

namespace zemsdk_vq_infra::platform {

EntryType GetEntryType(const std::string& name)
{
    return GetEntryType(ToPath(name));
}

}  // namespace zemsdk_vq_infra::platform
