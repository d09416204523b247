#include "zemfilesdk/platform/pipe.h"

#include <algorithm>
#include <chrono>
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

Deadline::Deadline(int milliseconds)
    : mIsEndless(milliseconds < 0),
      mEnd(std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds))
{
}

int Deadline::GetRest() const
{
    if (mIsEndless) return -1;
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(mEnd - std::chrono::steady_clock::now());
    return std::max(static_cast<int>(rest.count()), 0);
}

}  // namespace zemsdk_vq_infra::platform
