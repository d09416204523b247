#include "zemfilesdk/io/user_notification.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <vector>

#include <benchmark/benchmark.h>
#include <malloc.h>

#include "zemfilesdk/core/sdk_manager.h"

using namespace zemsdk_vq_infra;

/// "ratio" is how many times as long twice as many different details take; the best run of each counts.
static void AddDetailGrowth(benchmark::State& state)
{
    // Else one of the runs alone may pay for fresh pages, or for merging the blocks that the other freed.
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_MMAP_MAX, 0);
    mallopt(M_MXFAST, 0);
    std::vector<KString> details;
    for (int i = 0; i < state.range(0); ++i) details.push_back(KString("Skeleton:joint") + i);
    KZemSdkManager* manager = KZemSdkManager::Create();
    const auto run = [&](size_t count) {
        KZemUserNotification* notification = KZemUserNotification::Create(manager, "", "");
        const std::clock_t start = std::clock();
        for (size_t i = 0; i < count; ++i) {
            notification->AddDetail(KZemUserNotification::eReadingOrWritingFile, details[i]);
        }
        const double time = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
        KZemUserNotification::Destroy(manager);
        return time;
    };

    double half = std::numeric_limits<double>::infinity();
    double whole = half;
    for (auto _ : state) {
        half = std::min(half, run(details.size() / 2));
        const double time = run(details.size());
        whole = std::min(whole, time);
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = whole / half;
    manager->Destroy();
}
BENCHMARK(AddDetailGrowth)->Arg(100'000)->Iterations(30)->UseManualTime()->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
