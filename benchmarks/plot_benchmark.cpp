/*
 * Measures how the time to plot a layered rotation curve into a new one grows with its number of
 * keys. Two nodes are built before the measurement, one with twice the keys, and each run plots
 * them into a fresh clone. The benchmark argument selects the kind of plot, which affects both the
 * curves and the options.
 */
#include <cmath>
#include <memory>

#include "benchmarks/compare.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/plot.h"
#include "zemfilesdk/property/legacy_data_type.h"

using namespace zemsdk_vq_infra;

namespace {

// `DenseRange` passes these values as numbers, so they must stay consecutive, with `ePlain` first
// and `eSteps` last.
enum EPlot { ePlain, eSmart, eSteps };

constexpr int64_t kFrame = KTime::kSecondTicks / 30;
// Plotting samples each frame, so there are four steps from one key to the next.
constexpr int64_t kKeyDistance = 4 * kFrame;

/// A rotation with that many keys in each channel of its two layers.
std::unique_ptr<KFCurveNode> MakeNode(EPlot kind, int keyCount)
{
    std::unique_ptr<KFCurveNode> node(FCurveNodeCreateFromDataType(KDataTypeLclRotation::DataType, "R"));
    node->CreateFCurve();
    for (const int id : {0, 1}) {
        KFCurveNode& layer = *node->GetCorrectLayer(id, true);
        for (int key = 0; key < keyCount; ++key) {
            const double angles[] = {30 * std::sin(key + id), 30 * std::sin(2 * key), 30 * std::cos(3 * key)};
            layer.KeyAppend(KTime(kKeyDistance * key), angles);
        }
        // The kind is part of the loop condition, so other kinds skip the loop.
        for (int i = 0; i < 3 && kind == eSteps; ++i)
            layer.Get(i)->FCurveGet()->KeyTangeantSetInterpolation(false, KFCURVE_INTERP_CONSTANT);
    }
    return node;
}

void Plot(EPlot kind, KFCurveNode& node)
{
    const std::unique_ptr<KFCurveNode> result(node.CloneTemplate());
    KSmartPlotOptions options;
    // `eSteps` is a smart plot too; it differs from `eSmart` only in its constant interpolation.
    options.mSmartPlot = kind != ePlain;
    KFCurve_PlotInLayers(&node, nullptr, 0, 0, KTime(0), node.GetLastKeyTime(), KTime(kFrame), result.get(),
                         nullptr, false, &options);
}

}  // namespace

/// 200,000 keys against 100,000: 2 when it is linear.
static void TwiceTheKeys(benchmark::State& state)
{
    const auto kind = EPlot(state.range(0));
    const auto many = MakeNode(kind, 200000), few = MakeNode(kind, 100000);
    Compare(
        state, [&] { Plot(kind, *many); }, [&] { Plot(kind, *few); });
}
BENCHMARK(TwiceTheKeys)
    ->ArgName("kind")
    ->DenseRange(ePlain, eSteps)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
