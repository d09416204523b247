#include "zemfilesdk/base/start_up.h"

#include <bitset>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <string>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/base/thread.h"
#include "zemfilesdk/platform/clock.h"
#include "zemfilesdk/platform/machine.h"
#include "zemfilesdk/platform/registry.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kEverything = 7;
constexpr int64_t kMicrosecondsPerSecond = 1'000'000;

constexpr char kCacheKey[] = "SOFTWARE\\Morvena\\System\\CentralProcessor\\0";
constexpr char kReferenceKey[] = "HARDWARE\\DESCRIPTION\\System\\CentralProcessor\\0";
constexpr char kRateValue[] = "~MHz";

uint32_t gStartCount = 0;

/// Returns the number in the value "~MHz" of the registry key `path`. Returns 0 if the value is missing, or
/// if it doesn't have the size of `Number`.
template <class Number>
Number ReadMachineNumber(const char* path)
{
    platform::RegistryKey key;
    uint32_t type = 0;
    std::string data;
    Number number = 0;
    if (key.Open(platform::RegistryRoot::kLocalMachine, path, platform::kRegistryRead) ==
            platform::kRegistrySuccess &&
        key.Read(kRateValue, type, data) == platform::kRegistrySuccess && data.size() == sizeof number) {
        std::memcpy(&number, data.data(), sizeof number);
    }
    return number;
}

/// Stores the timer rate in the registry, for the next time that the library starts. Ignores failures, since
/// the library can then determine the rate again.
void WriteCachedRate(uint64_t rate)
{
    platform::RegistryKey key;
    if (key.Create(platform::RegistryRoot::kLocalMachine, kCacheKey, "", platform::kRegistryAllAccess) ==
        platform::kRegistrySuccess) {
        key.Write(kRateValue, platform::kRegistryBinary,
                  std::string(reinterpret_cast<const char*>(&rate), sizeof rate));
    }
}

/// Returns the rate of the timer in counts per second. The registry can contain the rate from an earlier
/// start of the library. If this stored rate differs from the processor's clock rate by at most 5%, returns
/// it. Otherwise, determines the rate again and stores it.
uint64_t FindTimerRate()
{
    constexpr float kTolerance = 0.05F;
    const auto cached = ReadMachineNumber<uint64_t>(kCacheKey);
    if (cached != 0 && cached <= static_cast<uint64_t>(INT64_MAX)) {
        const uint64_t reference =
            uint64_t{ReadMachineNumber<uint32_t>(kReferenceKey)} * kMicrosecondsPerSecond;
        const double difference = std::fabs(static_cast<double>(reference) - static_cast<double>(cached));
        if (difference <= static_cast<double>(static_cast<float>(cached) * kTolerance)) return cached;
    }
    auto rate = static_cast<uint64_t>(platform::GetCounterRate());
    if (const char* text = std::getenv("K_SPEED_OVERRIDE")) {
        const int64_t chosen = ParseInt64(text);
        if (chosen > 0) rate = static_cast<uint64_t>(chosen);
    }
    if (rate != cached) WriteCachedRate(rate);
    return rate;
}

void StartTimer()
{
    const auto rate = static_cast<int64_t>(FindTimerRate());
    const int64_t divisor = std::gcd(kMicrosecondsPerSecond, rate);
    kMpInfo.clockMultiplier = kMicrosecondsPerSecond / divisor;
    kMpInfo.clockDivisor = rate / divisor;
    kMpInfo.startTime = platform::GetUtcFileTime();
    kMpInfo.startCounter = platform::ReadCounter();
    kMpInfo.state |= kMpTimer;
}

void StartProcessors()
{
    kMpInfo.affinityMask = platform::GetProcessMask();
    kMpInfo.processorCount = static_cast<uint32_t>(std::bitset<64>(kMpInfo.affinityMask).count());
    if (kMpInfo.processorCount == 0) return;
    kMpInfo.mainThread = new KMpThread();
    kMpInfo.state |= kMpProcessors;
}

}  // namespace

bool KBaseLib_Init()
{
    if (gStartCount == 0) kMpInit(kEverything);
    ++gStartCount;
    return true;
}

void KBaseLib_Terminate()
{
    if (gStartCount == 0) return;
    --gStartCount;
    if (gStartCount == 0) kMpUnInit(kEverything);
}

int kMpInit(int flags)
{
    const uint32_t missing = static_cast<uint32_t>(flags) & ~kMpInfo.state;
    if ((missing & kMpTimer) != 0) StartTimer();
    if ((missing & kMpProcessors) != 0) StartProcessors();
    return static_cast<int>(kMpInfo.state);
}

int kMpUnInit(int flags)
{
    const uint32_t started = static_cast<uint32_t>(flags) & kMpInfo.state;
    if ((started & kMpProcessors) != 0) {
        delete kMpInfo.mainThread;
        kMpInfo.mainThread = nullptr;
        kMpInfo.state &= ~uint32_t{kMpProcessors};
    }
    if ((started & kMpTimer) != 0) kMpInfo.state &= ~uint32_t{kMpTimer};
    return static_cast<int>(kMpInfo.state);
}

}  // namespace zemsdk_vq_infra
