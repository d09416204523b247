#include "zemfilesdk/platform/locale.h"

#include <clocale>
#include <cstring>
#include <memory>
#include <string>

namespace zemsdk_vq_infra::platform {

namespace {

struct PreviousLocale {
    int mode;          ///< Whether the thread had a locale of its own: a result of `_configthreadlocale`.
    std::string name;  ///< The locale that the thread used.
};

}  // namespace

void* EnterCLocale()
{
    // Most hosts never set a locale. Then there is nothing to switch.
    const char* name = std::setlocale(LC_ALL, nullptr);
    if (name == nullptr || std::strcmp(name, "C") == 0) return nullptr;
    auto previous = std::make_unique<PreviousLocale>();
    previous->name = name;
    previous->mode = _configthreadlocale(_ENABLE_PER_THREAD_LOCALE);
    std::setlocale(LC_ALL, "C");
    return previous.release();
}

void LeaveCLocale(void* previous)
{
    const std::unique_ptr<PreviousLocale> locale(static_cast<PreviousLocale*>(previous));
    if (!locale) return;
    std::setlocale(LC_ALL, locale->name.c_str());
    _configthreadlocale(locale->mode);
}

}  // namespace zemsdk_vq_infra::platform
