// What a manager answers while the classes of its services are still to come: nothing can be registered with
// it until then.

#include "zemfilesdk/core/sdk_manager.h"

namespace zemsdk_vq_infra {

// WAITS FOR `KZemLocalizationManager`: asking the managers that the host added.

bool KZemSdkManager::SetLocale(const char*)
{
    return false;
}

KString KZemSdkManager::Localize(const char* id, const char* defaultText) const
{
    return defaultText ? defaultText : id;
}

}  // namespace zemsdk_vq_infra
