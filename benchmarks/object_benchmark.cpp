// benchmarks/object_benchmark.cpp
//
// Making named objects in a container, and destroying them with it: "ratio" compares with half as many and is
// at most 2.3.
#include <chrono>
#include <string>

#include <benchmark/benchmark.h>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"

using namespace zemsdk_vq_infra;

namespace {

struct Times {
    double mMake;
    double mDestroy;
};

Times Run(int count)
{
    using Clock = std::chrono::steady_clock;
    KZemSdkManager* manager = KZemSdkManager::Create();
    const kZemClassId nodeClass = manager->FindClass("KZemNode");
    auto* document =
        static_cast<KZemObject*>(manager->CreateClass(manager->FindClass("KZemDocument"), "document"));
    const auto start = Clock::now();
    for (int i = 0; i < count; ++i) {
        manager->CreateClass(document, nodeClass, ("node " + std::to_string(i)).c_str());
    }
    const auto made = Clock::now();
    document->Destroy();
    manager->Destroy();
    const auto end = Clock::now();
    return {std::chrono::duration<double>(made - start).count(),
            std::chrono::duration<double>(end - made).count()};
}

void MeasureGrowth(benchmark::State& state, double Times::*part)
{
    const int count = static_cast<int>(state.range(0));
    double half = 0;
    double whole = 0;
    for (auto _ : state) {
        half += Run(count / 2).*part;
        const double time = Run(count).*part;
        whole += time;
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = whole / half;
}

}  // namespace

BENCHMARK_CAPTURE(MeasureGrowth, make, &Times::mMake)
    ->Arg(200000)
    ->Iterations(5)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MeasureGrowth, destroy, &Times::mDestroy)
    ->Arg(200000)
    ->Iterations(5)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
