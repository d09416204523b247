#include "zemfilesdk/shading/ui/localizer.h"

#include "zemfilesdk/core/sdk_manager.h"

namespace zemsdk_vq_infra {

KString KZemLocalizer::Translate(const KString& text) const
{
    return mManager.Localize(text);
}

}  // namespace zemsdk_vq_infra
