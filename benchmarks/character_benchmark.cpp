// Creating, binding and destroying 400 characters of 60 nodes each. "ratio" compares with half as many and is
// at most 2.3.
#include <malloc.h>

#include <algorithm>
#include <ctime>
#include <limits>

#include <benchmark/benchmark.h>

#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kCharacters = 400;
constexpr int kNodes = 60;

/// In seconds of the processor, which other programs of the machine don't lengthen.
double MeasureCrowd(int count)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    const std::clock_t start = std::clock();
    KZemScene* scene = KZemScene::Create(manager, "crowd");
    KZemCharacterLink link;
    for (int i = 0; i < count; ++i) {
        KZemCharacter* character = scene->GetCharacter(scene->CreateCharacter("extra"));
        link.LinkNode = scene->GetRootNode();
        for (int id = 0; id < kNodes; ++id) {
            link.LinkNode = KZemNode::Create(link.LinkNode, "joint");
            character->SetCharacterLink(ECharacterNodeId(id), link, true);
        }
    }
    // Half of them go before their nodes, the others with the scene.
    for (int i = 0; i < count / 2; ++i) scene->DestroyCharacter(i);
    scene->Destroy(true);
    const double time = double(std::clock() - start) / CLOCKS_PER_SEC;
    manager->Destroy();
    return time;
}

void Crowd(benchmark::State& state)
{
    // Giving memory back to the system is no work of the library's.
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
    double half = std::numeric_limits<double>::infinity(), whole = half;
    for (auto _ : state) {
        half = std::min(half, MeasureCrowd(kCharacters / 2));
        const double time = MeasureCrowd(kCharacters);
        whole = std::min(whole, time);
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = whole / half;
}

}  // namespace

BENCHMARK(Crowd)->Iterations(6)->UseManualTime()->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
