#include "zemfilesdk/base/start_up.h"

#include <numeric>

#include "tests/own_registry.h"
#include "tests/system/environment.h"
#include "zemfilesdk/base/thread.h"
#include "zemfilesdk/platform/clock.h"
#include "zemfilesdk/platform/registry.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr char kCacheKey[] = "SOFTWARE\\Morvena\\System\\CentralProcessor\\0";
constexpr char kReferenceKey[] = "HARDWARE\\DESCRIPTION\\System\\CentralProcessor\\0";

template <class Number>
void WriteMachineNumber(const char* path, Number number)
{
    platform::RegistryKey key;
    key.Create(platform::RegistryRoot::kLocalMachine, path, "", platform::kRegistryAllAccess);
    key.Write("~MHz", platform::kRegistryBinary,
              std::string(reinterpret_cast<char*>(&number), sizeof number));
}

uint64_t ReadCachedRate()
{
    platform::RegistryKey key;
    uint32_t type = 0;
    std::string data;
    uint64_t rate = 0;
    key.Open(platform::RegistryRoot::kLocalMachine, kCacheKey, platform::kRegistryRead);
    key.Read("~MHz", type, data);
    if (data.size() == sizeof rate) data.copy(reinterpret_cast<char*>(&rate), sizeof rate);
    return rate;
}

/// Provides an empty registry and an uninitialized library, and restores the previous state afterwards.
class StartUpTest : public testing::Test {
protected:
    StartUpTest() : mBefore(kMpInfo) { kMpInfo = {}; }
    ~StartUpTest() override { kMpInfo = mBefore; }

    const OwnRegistry mRegistry;
    const EnvironmentVariable mNoSetting{"K_SPEED_OVERRIDE", ""};
    struct KMpInfo mBefore;
};

}  // namespace

TEST_F(StartUpTest, TimerRateComesFromRegistryEnvironmentOrDefault)
{
    // The timer rate is the number of counts per second. It is the first of these values that is valid:
    // - `cached`, the rate in the registry. It must be within 5% of `megahertz`, the processor's clock rate.
    // - `setting`, the value of the environment variable `K_SPEED_OVERRIDE`
    // - `rate`, by which the system's timer counts
    // `multiplier` / `divisor` converts counts to microseconds.
    const auto rate = static_cast<uint64_t>(platform::GetCounterRate());
    const int64_t multiplier = 1'000'000 / std::gcd(1'000'000, platform::GetCounterRate());
    const int64_t divisor = platform::GetCounterRate() * multiplier / 1'000'000;
    const struct {
        uint64_t cached;
        uint32_t megahertz;
        const char* setting;
        int64_t multiplier;
        int64_t divisor;
        uint64_t cachedAfterwards;
    } cases[] = {
        {0, 0, "", multiplier, divisor, rate},
        {0, 0, "10000000", 1, 10, 10'000'000},
        {0, 0, "fast", multiplier, divisor, rate},
        {0, 0, "0", multiplier, divisor, rate},
        {2'090'000'000, 2000, "10000000", 1, 2090, 2'090'000'000},
        {2'200'000'000, 2000, "1500000", 2, 3, 1'500'000},
        {~uint64_t{0}, 2000, "", multiplier, divisor, rate},
    };
    for (const auto& c : cases) {
        WriteMachineNumber(kCacheKey, c.cached);
        WriteMachineNumber(kReferenceKey, c.megahertz);
        const EnvironmentVariable setting("K_SPEED_OVERRIDE", c.setting);
        EXPECT_EQ(kMpInit(kMpTimer), kMpTimer);
        EXPECT_EQ(kMpInfo.clockMultiplier, c.multiplier) << c.cached;
        EXPECT_EQ(kMpInfo.clockDivisor, c.divisor) << c.cached;
        EXPECT_EQ(ReadCachedRate(), c.cachedAfterwards);
        EXPECT_EQ(kMpUnInit(kMpTimer), 0);
    }
}

TEST_F(StartUpTest, LibraryStaysInitializedUntilLastTerminate)
{
    // Each call of `KBaseLib_Init` needs its own call of `KBaseLib_Terminate`.
    EXPECT_TRUE(KBaseLib_Init());
    EXPECT_TRUE(KBaseLib_Init());
    KBaseLib_Terminate();
    EXPECT_EQ(kMpInfo.state, kMpTimer | kMpProcessors);
    EXPECT_GT(kMpInfo.processorCount, 0u);
    EXPECT_EQ(kMpSelf(), kMpInfo.mainThread);
    KBaseLib_Terminate();
    EXPECT_EQ(kMpInfo.state, 0u);
    KBaseLib_Terminate();  // Ignored, because the library isn't initialized.
    EXPECT_EQ(kMpInfo.state, 0u);
}

TEST_F(StartUpTest, ClockDoesNotOverflowWithLargeMultiplier)
{
    // To convert counts of the timer to microseconds, the clock multiplies them by `clockMultiplier`, and
    // divides the product by `clockDivisor`. This product exceeds 64 bits.
    const int64_t rate = platform::GetCounterRate();
    kMpInfo.clockMultiplier = 1'000'000'000'000'000;
    kMpInfo.clockDivisor = rate * 1'000'000'000;
    const auto readMicroseconds = [rate] {
        const int64_t counter = platform::ReadCounter();
        return counter / rate * 1'000'000 + counter % rate * 1'000'000 / rate;
    };
    const int64_t before = readMicroseconds();
    const auto time = static_cast<int64_t>(kMpGetMicroseconds());
    EXPECT_GE(time, before);
    EXPECT_LE(time, readMicroseconds());
}

TEST_F(StartUpTest, GetAffinityConvertsStringToProcessorMask)
{
    kMpInfo.affinityMask = 0xF0;
    // Each "1" selects a processor, starting with the lowest bit: "0101" sets the bits 1 and 3. Character 65
    // represents the lowest bit again. "All" selects the processors in `affinityMask`, and null selects those
    // in `defaultMask`. If no processor is selected, the result is 1.
    const std::string long_text = std::string(64, '0') + "01";
    const struct {
        const char* text;
        uint64_t defaultMask;
        uint64_t mask;
    } cases[] = {
        {"0101", 0, 10}, {"000", 5, 1}, {nullptr, 0, 1},           {nullptr, 6, 6},
        {"all", 0, 240}, {"", 5, 1},    {long_text.c_str(), 0, 2}, {"Al1", 0, 4},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(kMpGetAffinity(c.text, c.defaultMask), c.mask) << (c.text != nullptr ? c.text : "null");
    }
}
