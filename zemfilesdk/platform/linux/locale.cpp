#include "zemfilesdk/platform/locale.h"

#include <clocale>

#include <locale.h>

namespace zemsdk_vq_infra::platform {

void* EnterCLocale()
{
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return uselocale(locale);
}

void LeaveCLocale(void* previous)
{
    uselocale(static_cast<locale_t>(previous));
}

}  // namespace zemsdk_vq_infra::platform
