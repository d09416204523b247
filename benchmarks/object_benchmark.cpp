// Making named objects in a container, and destroying them with it; cloning an object of many properties:
// "ratio" compares with half as many and is at most 2.3.
#include <malloc.h>

#include <algorithm>
#include <ctime>
#include <limits>
#include <string>

#include <benchmark/benchmark.h>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/object_metadata.h"
#include "zemfilesdk/core/sdk_manager.h"

using namespace zemsdk_vq_infra;

namespace {

/// In seconds of the processor, which other programs of the machine don't lengthen.
struct Times {
    double mMake;
    double mDestroy;
};

Times Run(int count)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    const kZemClassId nodeClass = manager->FindClass("KZemNode");
    auto* document =
        static_cast<KZemObject*>(manager->CreateClass(manager->FindClass("KZemDocument"), "document"));
    const std::clock_t start = std::clock();
    for (int i = 0; i < count; ++i) {
        manager->CreateClass(document, nodeClass, ("node " + std::to_string(i)).c_str());
    }
    const std::clock_t made = std::clock();
    document->Destroy();
    manager->Destroy();
    const std::clock_t end = std::clock();
    return {double(made - start) / CLOCKS_PER_SEC, double(end - made) / CLOCKS_PER_SEC};
}

Times RunClone(int count)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemObject* original = KZemObjectMetaData::Create(manager, "original");
    for (int i = 0; i < count; ++i) {
        KZemProperty::Create(original, ("property " + std::to_string(i)).c_str(), DTDouble);
    }
    const std::clock_t start = std::clock();
    original->Clone(nullptr, KZemObject::eDeepClone);
    const std::clock_t made = std::clock();
    manager->Destroy();
    const std::clock_t end = std::clock();
    return {double(made - start) / CLOCKS_PER_SEC, double(end - made) / CLOCKS_PER_SEC};
}

void MeasureGrowth(benchmark::State& state, Times (*run)(int), double Times::*part)
{
    const int count = static_cast<int>(state.range(0));
    // Memory fresh from the system costs more than used one: keep it, and let both use it.
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
    run(count);
    // The best of each: what else the machine does only ever adds.
    double half = std::numeric_limits<double>::infinity();
    double whole = half;
    for (auto _ : state) {
        half = std::min(half, run(count / 2).*part);
        const double time = run(count).*part;
        whole = std::min(whole, time);
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = whole / half;
}

}  // namespace

BENCHMARK_CAPTURE(MeasureGrowth, make, Run, &Times::mMake)
    ->Arg(200000)
    ->Iterations(10)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MeasureGrowth, destroy, Run, &Times::mDestroy)
    ->Arg(200000)
    ->Iterations(10)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MeasureGrowth, clone, RunClone, &Times::mMake)
    ->Arg(40000)
    ->Iterations(5)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
