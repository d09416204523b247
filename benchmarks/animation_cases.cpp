// Benchmarks of animation curves: evaluating, reading, filtering and plotting them.

#include <cmath>
#include <memory>
#include <random>

#include "benchmarks/cases.h"
#include "zemfilesdk/animation/constant_key_reducer.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/gimbal_killer.h"
#include "zemfilesdk/animation/key_reducer.h"
#include "zemfilesdk/animation/key_sync.h"
#include "zemfilesdk/animation/plot.h"
#include "zemfilesdk/animation/unroll.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/property/legacy_data_type.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int64_t kFrame = KTime::kSecondTicks / 30;

/// Evaluates three curves at the same times. The curves share a hint: each curve starts its search for a key
/// at the index that was found in the previous curve. The second curve has `keysBetween` keys, and the others
/// have `keys`. If `evenly` is false, the intervals between the keys are random.
KWork PlayCurves(int keys, int keysBetween, bool evenly)
{
    constexpr int64_t kEnd = 400 * KTime::kSecondTicks;
    auto* curves = new KFCurve[3];
    std::mt19937 random(1);
    for (int i = 0; i < 3; ++i) {
        const int count = i == 1 ? keysBetween : keys;
        KTime time(0);
        for (int k = 0; k < count; ++k) {
            curves[i].KeyAppendFast(time, float(k % 10));
            const int64_t step = kEnd / (count - 1);
            time += KTime(evenly ? step : int64_t(random()) % (2 * step));
        }
    }
    return Repeat(100, [curves] {
        float sum = 0;
        int hint = 0;
        for (int64_t time = 0; time < kEnd; time += kEnd / 3000) {
            for (int i = 0; i < 3; ++i) sum += curves[i].Evaluate(KTime(time), &hint);
        }
        Use(sum);
    });
}

/// Evaluates a translation at every frame. Its curves for X and Z have `keys` keys, and the curve for Y has
/// two.
KWork PlayNode(int keys, bool hasHint)
{
    constexpr int kFrames = 10'000;
    KFCurveNode* node = FCurveNodeCreateFromDataType(KDataTypeLclTranslation::DataType, "Lcl Translation");
    node->CreateFCurve();
    for (const int channel : {0, 1, 2}) {
        const int count = channel == 1 ? 2 : keys;
        for (int key = 0; key < count; ++key) {
            const double value = key % 7;
            node->Get(channel)->KeyAppend(KTime(kFrame * (kFrames / count) * key), &value);
        }
    }
    return Repeat(20, [=] {
        int hint = 0;
        double values[3];
        for (int frame = 0; frame < kFrames; ++frame) {
            node->GeneralEvaluate(values, KTime(kFrame * frame + 1000), hasHint ? &hint : nullptr);
            Use(values);
        }
    });
}

enum ESiblings { eOwnNames, eBlankNames, eBetweenTransforms, eInLayer, eReopened, eOneByOne };

/// Reads `count` channels with the same parent from a text file. `kind` determines their names, and where
/// they are in the file.
KWork ReadSiblings(ESiblings kind, int count)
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
    return [text = "; ZEM 6.1.0 project file\n" + (kind == eOneByOne ? block : channel("Root", block))] {
        KZem file;
        std::string copy = text;
        file.ProjectOpen(copy.data(), copy.size(), nullptr);
        KFCurveNode root("Root", "Root", nullptr);
        while (KFCurveNodeCreate(&file, &root, false, true, false)) {
        }
    };
}

KCase Siblings(const char* name, ESiblings kind)
{
    return Growth(name, 40'000, [=](int count) { return ReadSiblings(kind, count); });
}

/// Creates a case that filters three curves with a key for every frame. `getValue` returns the value for a
/// frame. If `onFirstHalf` is true, the filter is applied only to the first half of the keys.
template <typename Filter>
KCase Filtering(const char* name, float (*getValue)(int), bool onFirstHalf = false)
{
    return Growth(name, 100'000, [=](int count) -> KWork {
        auto* curves = new KFCurve[3];
        for (int i = 0; i < 3; ++i) {
            for (int frame = 0; frame < count; ++frame)
                curves[i].KeyAppendFast(KTime(frame * kFrame), getValue(frame));
        }
        return [=] {
            KFCurve* group[] = {&curves[0], &curves[1], &curves[2]};
            Filter filter;
            if (onFirstHalf) filter.SetStopTime(KTime(count / 2 * kFrame));
            filter.Apply(group, 3);
        };
    });
}

float Rest(int frame)
{
    return float(frame / 10 % 7);
}

float Wave(int frame)
{
    return float(50 * std::sin(frame / 20.0) + 9 * std::sin(frame / 3.1));
}

float Zigzag(int frame)
{
    return float(frame % 2 * 10);
}

float Spin(int frame)
{
    return float(frame * 3 % 360);
}

/// Synchronizes the keys of three curves that have no key times in common.
KWork SyncKeys(int count)
{
    auto* curves = new KFCurve[3];
    for (int k = 0; k < count; ++k) curves[k % 3].KeyAppendFast(KTime(k * kFrame), float(k % 10));
    return [curves] {
        KFCurve* group[] = {&curves[0], &curves[1], &curves[2]};
        KFCurveFilterKeySync().Apply(group, 3);
    };
}

enum EPlot { ePlain, eSmart, eSteps };

/// Plots a rotation: combines its two layers into a single animation. Each layer has `keyCount` keys per
/// channel.
KWork Plot(EPlot kind, int keyCount)
{
    KFCurveNode* node = FCurveNodeCreateFromDataType(KDataTypeLclRotation::DataType, "R");
    node->CreateFCurve();
    for (const int id : {0, 1}) {
        KFCurveNode& layer = *node->GetCorrectLayer(id, true);
        for (int key = 0; key < keyCount; ++key) {
            const double angles[] = {30 * std::sin(key + id), 30 * std::sin(2 * key), 30 * std::cos(3 * key)};
            layer.KeyAppend(KTime(4 * kFrame * key), angles);
        }
        for (int i = 0; i < 3 && kind == eSteps; ++i)
            layer.Get(i)->FCurveGet()->KeyTangeantSetInterpolation(false, KFCURVE_INTERP_CONSTANT);
    }
    return [=] {
        KSmartPlotOptions options;
        options.mSmartPlot = kind != ePlain;
        KFCurve_PlotInLayers(node, nullptr, 0, 0, KTime(0), node->GetLastKeyTime(), KTime(kFrame),
                             node->CloneTemplate(), nullptr, false, &options);
    };
}

KCase Plotting(const char* name, EPlot kind)
{
    return Growth(name, 50'000, [=](int count) { return Plot(kind, count); });
}

const KCases kCases({
    {"curve/10,000 even keys, to 2", 3, [] { return PlayCurves(10'000, 2, true); },
     [] { return PlayCurves(2, 2, true); }},
    {"curve/10,000 uneven keys, to 2", 3, [] { return PlayCurves(10'000, 2, false); },
     [] { return PlayCurves(2, 2, true); }},
    {"curve node/uneven channels, to even ones", 3, [] { return PlayNode(10'000, false); },
     [] { return PlayNode(2, false); }},
    {"curve node/uneven channels with a hint", 3, [] { return PlayNode(10'000, true); },
     [] { return PlayNode(2, true); }},
    Siblings("curve node/read siblings", eOwnNames),
    Siblings("curve node/read siblings without names", eBlankNames),
    Siblings("curve node/read siblings among transforms", eBetweenTransforms),
    Siblings("curve node/read siblings in a layer", eInLayer),
    Siblings("curve node/read a reopened group", eReopened),
    Siblings("curve node/read siblings one by one", eOneByOne),
    Filtering<KFCurveFilterConstantKeyReducer>("filter/constant keys", Rest),
    Filtering<KFCurveFilterKeyReducer>("filter/fit waves", Wave),
    Filtering<KFCurveFilterKeyReducer>("filter/fit rests", Rest),
    Filtering<KFCurveFilterKeyReducer>("filter/fit a zigzag", Zigzag),
    Filtering<KFCurveFilterUnroll>("filter/unroll", Spin),
    Filtering<KFCurveFilterUnroll>("filter/unroll a span", Spin, true),
    Filtering<KFCurveFilterGimbleKiller>("filter/gimbal killer", Spin),
    Filtering<KFCurveFilterGimbleKiller>("filter/gimbal killer on a span", Spin, true),
    Growth("filter/sync keys", 100'000, SyncKeys),
    Plotting("plot/plain", ePlain),
    Plotting("plot/smart", eSmart),
    Plotting("plot/steps", eSteps),
});

}  // namespace
