#include "zemfilesdk/base/processor.h"

#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/platform/clock.h"

namespace zemsdk_vq_infra {

struct KMpInfo kMpInfo;

uint64_t kMpGetMicroseconds()
{
    constexpr int64_t kMicrosecondsPerSecond = 1'000'000;
    const int64_t counter = platform::ReadCounter();
    const bool isStarted = kMpInfo.clockDivisor > 0;
    const int64_t multiplier = isStarted ? kMpInfo.clockMultiplier : kMicrosecondsPerSecond;
    const int64_t divisor = isStarted ? kMpInfo.clockDivisor : platform::GetCounterRate();
    // Uses 128 bits, because the product can exceed 64 bits after the machine has run for a few hours.
    const auto time =
        static_cast<KUInt128>(counter) * static_cast<uint64_t>(multiplier) / static_cast<uint64_t>(divisor);
    return static_cast<uint64_t>(time) + static_cast<uint64_t>(kMpInfo.microsecondOffset);
}

uint64_t kMpGetAffinity(const char* text, uint64_t defaultMask)
{
    uint64_t mask = 0;
    if (text == nullptr) {
        mask = defaultMask;
    } else if ((text[0] | 0x20) == 'a' && (text[1] | 0x20) == 'l' && (text[2] | 0x20) == 'l' &&
               text[3] == 0) {
        mask = kMpInfo.affinityMask;
    } else {
        for (uint64_t i = 0; text[i] != 0; ++i) {
            if (text[i] == '1') mask |= uint64_t{1} << (i % 64);
        }
    }
    return mask != 0 ? mask : 1;
}

}  // namespace zemsdk_vq_infra
