#include <algorithm>
#include <memory>

#include "benchmarks/compare.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/property/legacy_data_type.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kFrames = 10000;

/// A translation with that many keys on X, Y and Z, over as many frames.
std::unique_ptr<KFCurveNode> MakeNode(const int (&keyCounts)[3])
{
    std::unique_ptr<KFCurveNode> node(
        FCurveNodeCreateFromDataType(KDataTypeLclTranslation::DataType, "Lcl Translation"));
    node->CreateFCurve();
    for (int i = 0; i < 3; ++i) {
        for (int key = 0; key < keyCounts[i]; ++key) {
            const double value = key % 7;
            node->Get(i)->KeyAppend(KTime(KTime::kSecondTicks / 30 * (kFrames / keyCounts[i]) * key), &value);
        }
    }
    return node;
}

void Play(KFCurveNode& node, int* hint)
{
    double values[3];
    for (int frame = 0; frame < kFrames; ++frame) {
        node.GeneralEvaluate(values, KTime(KTime::kSecondTicks / 30 * frame + 1000), hint);
        benchmark::DoNotOptimize(values);
    }
}

}  // namespace

/// Every frame of a node whose channels have 10,000, 2 and 10,000 keys, against one whose channels have 2.
static void UnevenChannels(benchmark::State& state)
{
    const auto uneven = MakeNode({kFrames, 2, kFrames}), even = MakeNode({2, 2, 2});
    int unevenHint = 0, evenHint = 0;
    const bool hasHint = state.range(0) != 0;
    Compare(
        state, [&] { Play(*uneven, hasHint ? &unevenHint : nullptr); },
        [&] { Play(*even, hasHint ? &evenHint : nullptr); });
}
BENCHMARK(UnevenChannels)->ArgName("hint")->Arg(0)->Arg(1)->UseManualTime();

BENCHMARK_MAIN();
