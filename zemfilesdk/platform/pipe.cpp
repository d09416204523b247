#include "zemfilesdk/platform/pipe.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "zemfilesdk/platform/clock.h"
#include "zemfilesdk/platform/pipe_p.h"

namespace zemsdk_vq_infra::platform {

static constexpr int64_t kMillisecond = kCounterRate / 1000;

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
    : mIsEndless(milliseconds < 0), mEnd(ReadCounter() + milliseconds * kMillisecond)
{
}

int Deadline::GetRest() const
{
    if (mIsEndless) return -1;
    return static_cast<int>(std::max<int64_t>(mEnd - ReadCounter() + kMillisecond - 1, 0) / kMillisecond);
}

}  // namespace zemsdk_vq_infra::platform
