#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>

#include <malloc.h>

#include "tests/shading/ui/recording_host.h"

using namespace zemsdk_vq_infra;

namespace {

/// The processor time to build an interface of check boxes, each with a widget that depends on it, or to
/// destroy it.
double Measure(int widgets, bool destruction)
{
    // Every round finds the same heap: what the round before left would slow down the larger interface alone.
    malloc_trim(0);
    KZemSdkManager* manager = KZemSdkManager::Create();
    double seconds = 0;
    {
        RecordingHost host(manager);
        for (int i = 0; i < widgets / 2; ++i) {
            const std::string box = "Box" + std::to_string(i);
            host.Set(box, i % 2 == 0);
            host.Widget(host.page, "Boolean", {{"id", box}});
            KZemObject* switched = host.Widget(host.page, "Float", {{"id", "Size" + std::to_string(i)}});
            host.Widget(switched, "Dependency", {{"on", box}, {"requires", "true"}, {"else", "disable"}});
        }
        const std::clock_t start = std::clock();
        host.Build();
        const std::clock_t middle = std::clock();
        host.builder.Destroy(host.ui);
        seconds = double(destruction ? std::clock() - middle : middle - start) / CLOCKS_PER_SEC;
    }
    manager->Destroy();
    return seconds;
}

/// The target is a ratio of at most 2.3.
void TwiceAsManyWidgets(benchmark::State& state, bool destruction)
{
    double best[2] = {1e9, 1e9};
    for (auto _ : state) {
        for (int size = 0; size < 2; ++size)
            best[size] = std::min(best[size], Measure(int(state.range(0)) << size, destruction));
    }
    state.counters["seconds"] = best[0];
    state.counters["ratio"] = best[1] / best[0];
}
BENCHMARK_CAPTURE(TwiceAsManyWidgets, Build, false)->Arg(10'000)->Iterations(5);
BENCHMARK_CAPTURE(TwiceAsManyWidgets, Destroy, true)->Arg(10'000)->Iterations(5);

}  // namespace

BENCHMARK_MAIN();
