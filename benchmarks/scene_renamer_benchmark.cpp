#include "zemfilesdk/io/scene_renamer.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <vector>

#include <benchmark/benchmark.h>
#include <malloc.h>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

/// Chains of 100 joints. Names come twice and in two spellings, and two chains share each name space.
struct Crowd {
    Crowd(KZemSdkManager* manager, int count) : scene(KZemScene::Create(manager, ""))
    {
        for (int i = 0; i < count; ++i) {
            const KString name = KString("rig") + i / 200 + (i % 2 ? ":Joint " : ":joint ") + i % 200 / 4;
            KZemNode* parent = i % 100 ? nodes.back() : scene->GetRootNode();
            nodes.push_back(KZemNode::Create(scene, name));
            parent->AddChild(nodes.back());
        }
    }

    double Rename()
    {
        for (KZemNode* node : nodes) node->SetName(node->GetInitialName());
        const std::clock_t start = std::clock();
        KZemSceneRenamer(scene).RenameFor(KZemSceneRenamer::eEncodeForExchange);
        return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    }

    KZemScene* scene;
    std::vector<KZemNode*> nodes;
};

}  // namespace

/// "ratio" is how many times as long twice as many nodes take; the best run of each counts.
static void RenameGrowth(benchmark::State& state)
{
    // Else one of the runs alone may pay for fresh pages, or for merging the blocks that the other freed.
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_MMAP_MAX, 0);
    mallopt(M_MXFAST, 0);
    KZemSdkManager* manager = KZemSdkManager::Create();
    Crowd small(manager, static_cast<int>(state.range(0) / 2));
    Crowd large(manager, static_cast<int>(state.range(0)));

    double half = std::numeric_limits<double>::infinity();
    double whole = half;
    for (auto _ : state) {
        half = std::min(half, small.Rename());
        const double time = large.Rename();
        whole = std::min(whole, time);
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = whole / half;
    manager->Destroy();
}
BENCHMARK(RenameGrowth)->Arg(100'000)->Iterations(15)->UseManualTime()->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
