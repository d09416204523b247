// Converting the axes and the unit of many nodes that a pose holds. "ratio" compares with half as many and is
// at most 2.3; a carrier, which connects every node anew twice, has no such target.
#include <algorithm>
#include <ctime>
#include <limits>
#include <vector>

#include <benchmark/benchmark.h>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/root_node_utility.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kCount = 100000;

/// In seconds of the processor, which other programs of the machine don't lengthen.
double Measure(int count, int children, bool withCarrier)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "scene");
    KZemPose* pose = KZemPose::Create(manager, "pose");
    scene->AddPose(pose);
    std::vector<KZemNode*> nodes = {scene->GetRootNode()};
    for (int i = 0; i < count; ++i) {
        nodes.push_back(KZemNode::Create(nodes[size_t(i / children)], "node"));
        nodes.back()->SetDefaultT({1, 2, 3});
        pose->Add(nodes.back(), KZemMatrix());
    }

    const std::clock_t start = std::clock();
    if (withCarrier) {
        KZemRootNodeUtility::InsertZemRoot(scene, KZemAxisSystem::ToviZUp, KZemSystemUnit::m);
        KZemRootNodeUtility::RemoveAllZemRoots(scene);
    } else {
        KZemAxisSystem::ToviZUp.ConvertScene(scene);
        KZemSystemUnit::m.ConvertScene(scene);
    }
    const double time = double(std::clock() - start) / CLOCKS_PER_SEC;
    manager->Destroy();
    return time;
}

void Convert(benchmark::State& state, int children, bool withCarrier)
{
    // The best of each: what else the machine does only ever adds.
    double half = std::numeric_limits<double>::infinity(), whole = half;
    for (auto _ : state) {
        half = std::min(half, Measure(kCount / 2, children, withCarrier));
        const double time = Measure(kCount, children, withCarrier);
        whole = std::min(whole, time);
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = whole / half;
}

void Configure(benchmark::internal::Benchmark* measured)
{
    measured->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);
}

}  // namespace

BENCHMARK_CAPTURE(Convert, tree, 4, false)->Apply(Configure);
BENCHMARK_CAPTURE(Convert, flat, kCount, false)->Apply(Configure);
BENCHMARK_CAPTURE(Convert, flat_with_carrier, kCount, true)->Apply(Configure);

BENCHMARK_MAIN();
