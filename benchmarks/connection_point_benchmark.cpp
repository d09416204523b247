// benchmarks/connection_point_benchmark.cpp
//
// Tearing down a point with many sources, as a scene does with its objects. The time is per source: it may
// grow by 15 % at most when the number of sources doubles.
#include <algorithm>
#include <memory>
#include <numeric>
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "zemfilesdk/property/connection_point.h"

using namespace zemsdk_vq_infra;

namespace {

enum EOrder { eFrontFirst, eBackFirst, eRandom };

class EverythingFilter : public KZemConnectionPointFilter {
    bool IsValid(KZemConnectionPoint*) const override { return true; }
};

void Disconnect(benchmark::State& state, EOrder order)
{
    const int count = int(state.range(0));
    std::vector<int> indexes(count);
    std::iota(indexes.begin(), indexes.end(), 0);
    if (order == eBackFirst) std::reverse(indexes.begin(), indexes.end());
    if (order == eRandom) std::shuffle(indexes.begin(), indexes.end(), std::mt19937(1));

    EverythingFilter filter;
    for (auto _ : state) {
        state.PauseTiming();
        {
            KZemConnectionPoint target;
            target.GetSrcCount(&filter);
            auto sources = std::make_unique<KZemConnectionPoint[]>(count);
            for (int i = 0; i < count; ++i) target.ConnectSrc(&sources[i]);
            state.ResumeTiming();
            for (int index : indexes) target.DisconnectSrc(&sources[index]);
            state.PauseTiming();
        }
        state.ResumeTiming();
    }
    state.counters["per source"] = benchmark::Counter(
        double(count), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

}  // namespace

BENCHMARK_CAPTURE(Disconnect, front_first, eFrontFirst)
    ->Arg(100000)
    ->Arg(200000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Disconnect, back_first, eBackFirst)
    ->Arg(100000)
    ->Arg(200000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Disconnect, random, eRandom)->Arg(100000)->Arg(200000)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
