// Looking for duplicate names among many nodes. "ratio" compares with half as many and is at most 2.3.
#include <algorithm>
#include <ctime>
#include <limits>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_finder_duplicate_name.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kCount = 100000;

KZemScene* MakeScene(KZemSdkManager* manager, int count, int children)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    std::vector<KZemNode*> nodes = {scene->GetRootNode()};
    for (int i = 0; i < count; ++i)
        nodes.push_back(KZemNode::Create(nodes[size_t(i / children)], ("node" + std::to_string(i)).c_str()));
    return scene;
}

void FindDuplicates(benchmark::State& state, int children, bool againstScene)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* half = MakeScene(manager, kCount / 2, children);
    KZemScene* whole = MakeScene(manager, kCount, children);
    // In seconds of the processor, and the best of each: what else the machine does only ever adds.
    const auto measure = [againstScene](KZemScene* scene) {
        const std::clock_t start = std::clock();
        KZemNodeFinderDuplicateName finder(againstScene ? scene : nullptr);
        benchmark::DoNotOptimize(finder.Apply(*scene->GetRootNode()).GetCount());
        return double(std::clock() - start) / CLOCKS_PER_SEC;
    };
    double halfTime = std::numeric_limits<double>::infinity(), wholeTime = halfTime;
    for (auto _ : state) {
        halfTime = std::min(halfTime, measure(half));
        const double time = measure(whole);
        wholeTime = std::min(wholeTime, time);
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = wholeTime / halfTime;
    manager->Destroy();
}

}  // namespace

BENCHMARK_CAPTURE(FindDuplicates, Chain, 1, false)->UseManualTime()->Iterations(10);
BENCHMARK_CAPTURE(FindDuplicates, Tree, 4, false)->UseManualTime()->Iterations(10);
BENCHMARK_CAPTURE(FindDuplicates, Flat, kCount, false)->UseManualTime()->Iterations(10);
BENCHMARK_CAPTURE(FindDuplicates, TreeAgainstScene, 4, true)->UseManualTime()->Iterations(10);

BENCHMARK_MAIN();
