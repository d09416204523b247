#include "zemfilesdk/platform/pipe.h"

#include <cinttypes>
#include <cstdio>

#include "zemfilesdk/platform/pipe_p.h"

namespace zemsdk_vq_infra::platform {

std::string GetShortPipeName(const std::string& name)
{
    // Calculate an FNV-1a hash. `std::hash` could return different values in the client and in the server.
    uint64_t hash = 0xcbf29ce484222325;
    for (const char c : name) hash = (hash ^ static_cast<unsigned char>(c)) * 0x100000001b3;
    char text[20];
    std::snprintf(text, sizeof text, "%%%%%016" PRIx64, hash);
    return text;
}

}  // namespace zemsdk_vq_infra::platform
