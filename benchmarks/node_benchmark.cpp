// The global matrices of many nodes, and destroying nodes that a pose holds. "ratio" compares with half as
// many and is at most 2.3; "again" is the share that asking once more takes, at most 0.25.
#include <malloc.h>

#include <algorithm>
#include <ctime>
#include <limits>
#include <vector>

#include <benchmark/benchmark.h>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kCount = 200000;
constexpr int kChain = 1;
constexpr int kTree = 4;

/// In seconds of the processor, which other programs of the machine don't lengthen.
template <typename Work>
double Measure(Work work)
{
    const std::clock_t start = std::clock();
    work();
    return double(std::clock() - start) / CLOCKS_PER_SEC;
}

/// Parents come before their children.
std::vector<KZemNode*> MakeNodes(KZemSdkManager* manager, int count, int children)
{
    std::vector<KZemNode*> nodes = {KZemNode::Create(manager, "root")};
    for (int i = 1; i < count; ++i) {
        nodes.push_back(KZemNode::Create(nodes[size_t((i - 1) / children)], "node"));
        nodes.back()->SetDefaultR({1, 2, 3});
    }
    return nodes;
}

void Evaluate(benchmark::State& state, int children, bool childrenFirst)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    std::vector<KZemNode*> half = MakeNodes(manager, kCount / 2, children);
    std::vector<KZemNode*> whole = MakeNodes(manager, kCount, children);
    if (childrenFirst) {
        std::reverse(half.begin(), half.end());
        std::reverse(whole.begin(), whole.end());
    }
    int64_t ticks = 0;
    const auto sweep = [&ticks](const std::vector<KZemNode*>& nodes) {
        return Measure([&] {
            for (KZemNode* node : nodes)
                benchmark::DoNotOptimize(node->GetGlobalFromCurrentTake(KTime(ticks)).Get(3, 0));
        });
    };
    // The best of each: what else the machine does only ever adds.
    double halfTime = std::numeric_limits<double>::infinity(), wholeTime = halfTime, againTime = halfTime;
    for (auto _ : state) {
        ++ticks;
        halfTime = std::min(halfTime, sweep(half));
        const double time = sweep(whole);
        wholeTime = std::min(wholeTime, time);
        againTime = std::min(againTime, sweep(whole));
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = wholeTime / halfTime;
    state.counters["again"] = againTime / wholeTime;
    manager->Destroy();
}

double DestroyPosed(int count)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    const std::vector<KZemNode*> nodes = MakeNodes(manager, count, kTree);
    KZemPose* pose = KZemPose::Create(manager, "pose");
    for (KZemNode* node : nodes) pose->Add(node, KZemMatrix());
    const double time = Measure([&] {
        for (KZemNode* node : nodes) node->Destroy();
    });
    manager->Destroy();
    return time;
}

void Destroy(benchmark::State& state)
{
    // Giving memory back to the system is no work of the library's.
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
    double half = std::numeric_limits<double>::infinity(), whole = half;
    for (auto _ : state) {
        half = std::min(half, DestroyPosed(kCount / 2));
        const double time = DestroyPosed(kCount);
        whole = std::min(whole, time);
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = whole / half;
}

void Configure(benchmark::internal::Benchmark* measured)
{
    measured->Iterations(4)->UseManualTime()->Unit(benchmark::kMillisecond);
}

}  // namespace

BENCHMARK_CAPTURE(Evaluate, tree_parents_first, kTree, false)->Apply(Configure);
BENCHMARK_CAPTURE(Evaluate, tree_children_first, kTree, true)->Apply(Configure);
BENCHMARK_CAPTURE(Evaluate, chain_parents_first, kChain, false)->Apply(Configure);
BENCHMARK_CAPTURE(Evaluate, chain_children_first, kChain, true)->Apply(Configure);
BENCHMARK(Destroy)->Apply(Configure);

BENCHMARK_MAIN();
