#include <malloc.h>

#include <algorithm>
#include <climits>
#include <memory>
#include <string>

#include "benchmarks/compare.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/fileio/engine.h"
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

enum ESiblings { eOwnNames, eBlankNames, eBetweenTransforms, eInLayer, eReopened, eOneByOne };

/// An ASCII file of a node with that many channels.
std::string MakeSiblings(ESiblings kind, int count)
{
    const auto repeat = [count](const auto& getRecord) {
        std::string records;
        for (int i = 0; i < count; ++i) records += getRecord(std::to_string(i));
        return records;
    };
    const auto channel = [](const std::string& name, const std::string& block = "") {
        return "Channel: \"" + name + "\" {\n" + block + "}\n";
    };
    std::string block = repeat([&](const std::string& i) { return channel(kind == eBlankNames ? " " : i); });
    if (kind == eBetweenTransforms) block += repeat([&](const std::string&) { return channel("T"); });
    if (kind == eInLayer) block += "LayerChannel: \"Root\" {\n" + channel("First") + block + "}\n";
    if (kind == eReopened) block = repeat([&](const std::string& i) { return channel("Group", channel(i)); });
    return "; ZEM 6.1.0 project file\n" + (kind == eOneByOne ? block : channel("Root", block));
}

void ReadSiblings(std::string& text)
{
    KZem file;
    file.ProjectOpen(text.data(), text.size(), nullptr);
    KFCurveNode root("Root", "Root", nullptr);
    while (KFCurveNodeCreate(&file, &root, false, true, false)) {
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

/// Reading twice the channels against reading them once: 2 when it is linear.
static void SiblingChannels(benchmark::State& state)
{
    const auto kind = ESiblings(state.range(0));
    const int count = int(state.range(1));
    std::string many = MakeSiblings(kind, 2 * count), few = MakeSiblings(kind, count);
    // Memory fresh from the system costs more than used one. The allocator gives back only what passes a
    // limit, so the larger run alone might pay for it each time: keep it, and let both use it.
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    ReadSiblings(many);
    Compare(
        state, [&] { ReadSiblings(many); }, [&] { ReadSiblings(few); });
}
BENCHMARK(SiblingChannels)
    ->ArgNames({"kind", "channels"})
    ->ArgsProduct({benchmark::CreateDenseRange(eOwnNames, eOneByOne, 1), {40000}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
