// Keeps this library in memory when a host unloads it. Some of its objects are never destroyed, so their
// memory would leak each time that a host unloads the library.

#include "zemfilesdk/platform/windows/api_p.h"

namespace {

bool PinLibrary()
{
    static const char address = 0;
    HMODULE library = nullptr;
    return GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                              reinterpret_cast<const wchar_t*>(&address), &library) != 0;
}

[[maybe_unused]] const bool gIsPinned = PinLibrary();

}  // namespace
