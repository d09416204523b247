// Tearing down a point with many sources, as a scene does with its objects: "ratio" compares with half as
// many and is at most 2.3.
#include <algorithm>
#include <ctime>
#include <limits>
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

/// In seconds of the processor, which other programs of the machine don't lengthen.
double TimeToDisconnect(int count, EOrder order, int connectionsEach)
{
    std::vector<int> indexes(count);
    std::iota(indexes.begin(), indexes.end(), 0);
    if (order == eBackFirst) std::reverse(indexes.begin(), indexes.end());
    if (order == eRandom) std::shuffle(indexes.begin(), indexes.end(), std::mt19937(1));

    EverythingFilter filter;
    KZemConnectionPoint target;
    target.GetSrcCount(&filter);
    const auto sources = std::make_unique<KZemConnectionPoint[]>(count);
    for (int round = 0; round < connectionsEach; ++round)
        for (int i = 0; i < count; ++i) target.ConnectSrc(&sources[i]);

    const std::clock_t start = std::clock();
    for (int round = 0; round < connectionsEach; ++round)
        for (int index : indexes) target.DisconnectSrc(&sources[index]);
    return double(std::clock() - start) / CLOCKS_PER_SEC;
}

void Disconnect(benchmark::State& state, EOrder order, int connectionsEach)
{
    const int count = int(state.range(0));
    // The best of each: what else the machine does only ever adds.
    double half = std::numeric_limits<double>::infinity();
    double whole = half;
    for (auto _ : state) {
        half = std::min(half, TimeToDisconnect(count / 2, order, connectionsEach));
        const double time = TimeToDisconnect(count, order, connectionsEach);
        whole = std::min(whole, time);
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = whole / half;
}

void Measure(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(200000)->Iterations(10)->UseManualTime()->Unit(benchmark::kMillisecond);
}

}  // namespace

BENCHMARK_CAPTURE(Disconnect, front_first, eFrontFirst, 1)->Apply(Measure);
BENCHMARK_CAPTURE(Disconnect, back_first, eBackFirst, 1)->Apply(Measure);
BENCHMARK_CAPTURE(Disconnect, random, eRandom, 1)->Apply(Measure);
BENCHMARK_CAPTURE(Disconnect, connected_twice, eBackFirst, 2)->Apply(Measure);

BENCHMARK_MAIN();
