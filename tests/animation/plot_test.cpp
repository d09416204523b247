#include "zemfilesdk/animation/plot.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/animation/curve_node_helpers.h"
#include "tests/animation/filter_helpers.h"

using namespace zemsdk_vq_infra;
using testing::DoubleNear;
using testing::Pointwise;

namespace {

using Numbers = std::vector<double>;

void AddKeysToTree(KFCurveNode& node, CurveMaker& maker, float scale)
{
    if (KFCurve* curve = node.FCurveGet()) {
        AddRandomKeys(maker, *curve, 6);
        curve->KeyScaleValueAndTangeant(false, scale);
    }
    for (int i = 0; i < node.GetCount(); ++i) AddKeysToTree(*node.Get(i), maker, scale);
}

/// Returns nodes with various layer types and all Euler orders, and nodes with unusual channels. Their layers
/// 0, 2 and 5 have random keys.
std::vector<NodePtr> MakeLayeredNodes(unsigned seed)
{
    std::vector<NodePtr> nodes;
    const auto add = [&nodes](KDataType* type) -> KFCurveNode& {
        return *nodes.emplace_back(MakeNode(type));
    };
    add(KDataTypeNumber::DataType);
    add(KDataTypeMatrix::DataType);
    add(KDataTypeLclTranslation::DataType);
    add(KDataTypeLclScaling::DataType);
    for (const int order : kEulerOrders) add(KDataTypeLclRotation::DataType).SetRotationOrder(order);
    nodes.push_back(MakeQuaternionNode());
    // Damaged files can contain such nodes: a rotation that has a curve itself, a channel without a curve, a
    // channel with channels, and rotations that are a single number.
    add(KDataTypeLclRotation::DataType).FCurveSet(KFCurveCreate());
    add(KDataTypeLclRotation::DataType).Get(1)->FCurveSet(nullptr);
    add(KDataTypeLclRotation::DataType).Get(0)->Add(MakeNode(KDataTypeLclTranslation::DataType).release());
    add(KDataTypeNumber::DataType).SetLayerType(KFCURVENODE_LAYER_EULER);
    add(KDataTypeNumber::DataType).SetLayerType(KFCURVENODE_LAYER_QUATERNION);

    CurveMaker maker(seed);
    for (NodePtr& node : nodes) {
        const int type = node->GetLayerType();
        const bool isRotation = type == KFCURVENODE_LAYER_EULER && node->GetCount() == 3;
        for (const int id : {0, 2, 5})
            AddKeysToTree(*node->GetCorrectLayer(id, true), maker,
                          isRotation && !node->Get(0)->GetCount() ? 9 : 0.2f);
    }
    return nodes;
}

void ExpectSame(const KFCurveNode& node, Numbers got, Numbers expected)
{
    ASSERT_EQ(got.size(), expected.size());
    const bool isRotation = node.GetCount() >= 3 && node.GetLayerType() % 2 == 0 && node.GetLayerType() > 0 &&
                            node.Get(0)->GetValueCount() == 1 && node.Get(1)->FCurveGet();
    if (isRotation) {
        const size_t own = got.size() - 3;
        const int order = node.GetRotationOrder();
        EXPECT_LT((ToRotation(&got[own], order) - ToRotation(&expected[own], order)).norm(), 1e-4);
        got.resize(own);
        expected.resize(own);
    }
    EXPECT_THAT(got, Pointwise(DoubleNear(1e-4), expected));
}

void SetLine(KFCurve& curve, const std::vector<std::pair<double, float>>& keys)
{
    AddKeys(curve, keys, KFCURVE_INTERP_LINEAR, 0);
}

/// Returns a number with three layers, whose values rise from 0 to 10, 100 and 1000 in ten seconds.
NodePtr MakeRamps()
{
    NodePtr node = MakeNode(KDataTypeNumber::DataType);
    float top = 1;
    for (const int id : {0, 1, 2})
        SetLine(*node->GetCorrectLayer(id, true)->FCurveGet(), {{0, 0}, {10, top *= 10}});
    return node;
}

Numbers GetKeySeconds(const KFCurveNode& node)
{
    Numbers seconds;
    for (int i = 0; i < node.FCurveGet()->KeyGetCount(); ++i)
        seconds.push_back(node.FCurveGet()->KeyGetTime(i).GetSecondDouble());
    return seconds;
}

KArrayTemplate<int> MakeIds(const std::vector<int>& ids)
{
    KArrayTemplate<int> list;
    for (const int id : ids) list.Add(id);
    return list;
}

}  // namespace

TEST(Plot, KeepsValuesOfCombinedLayersAtEverySample)
{
    // `KFCurve_PlotInLayers` samples layers and writes the combined values to one layer. Here, it combines
    // the layers 0, 2 and 5 in layer 0. At each sample, the node must have the same value as before. The
    // rounds use different time spans, flags and options.
    KSmartPlotOptions everySample;
    everySample.mSmartPlot = everySample.mKeepEverySample = true;
    for (unsigned seed = 0; seed < 8; ++seed) {
        for (const NodePtr& node : MakeLayeredNodes(seed)) {
            const NodePtr before(node->Copy());
            auto ids = MakeIds({0, 2, 5});
            const double start = seed % 2 ? 0 : 0.625;
            const auto flags = seed & 2 ? KFCURVE_PLOT_REMOVE_LAYERS | KFCURVE_PLOT_REPLACE_TARGET
                                        : KFCURVE_PLOT_ZERO_LAYERS | KFCURVE_PLOT_MERGE_SPAN;
            KFCurve_PlotInLayers(node.get(), &ids, 0, flags, Seconds(start), Seconds(5), Seconds(0.125),
                                 nullptr, nullptr, false, seed & 4 ? &everySample : nullptr);
            for (double time = start; time <= 5; time += 0.125)
                ExpectSame(*node, Evaluate(*node, time), Evaluate(*before, time));
        }
    }
}

TEST(Plot, CombinedLayersHaveValuesOfDesiredNode)
{
    // `KFCurve_PlotInLayers` calculates the values that the layer `target` needs, so that all layers together
    // have the values of the desired node.
    for (const int target : {0, 2, 3, 5}) {
        const auto nodes = MakeLayeredNodes(1), desired = MakeLayeredNodes(2);
        for (size_t i = 0; i < nodes.size(); ++i) {
            KFCurveNode& node = *nodes[i];
            // If a rotation has a curve itself, only the base layer uses this curve.
            if (node.FCurveGet() && node.GetCount() > 0 && target > 0) continue;
            desired[i]->LayerSet(nullptr);
            KFCurve_PlotInLayers(&node, nullptr, target, KFCURVE_PLOT_REPLACE_TARGET, Seconds(0), Seconds(5),
                                 Seconds(0.25), nullptr, desired[i].get());
            for (double time = 0; time <= 5; time += 0.25)
                ExpectSame(node, Evaluate(node, time), Evaluate(*desired[i], time));
        }
    }
}

TEST(Plot, ScalingOfTargetLayerIsOneIfOtherLayersScaleToZero)
{
    // The layers are multiplied. Layer 1 should turn 0, 2 and 4 into 8, which is impossible for 0.
    const NodePtr node = MakeNode(KDataTypeLclScaling::DataType, {0, 2, 4});
    const NodePtr desired = MakeNode(KDataTypeLclScaling::DataType, {8, 8, 8});
    node->CreateLayerAt(1);
    KFCurve_PlotInLayers(node.get(), nullptr, 1, KFCURVE_PLOT_REPLACE_TARGET, Seconds(0), Seconds(1),
                         Seconds(1), nullptr, desired.get());
    EXPECT_EQ(EvaluateLayer(*node, 0, 1), (Numbers{1, 4, 2}));
}

TEST(Plot, CombinedAnglesContinueBeyond360Degrees)
{
    // Two layers rotate the node by 350 degrees each.
    const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
    for (const int id : {0, 1})
        SetLine(*node->GetCorrectLayer(id, true)->Get(1)->FCurveGet(), {{0, 0}, {2, 350}});
    KFCurve_PlotInLayers(node.get(), nullptr, 0, KFCURVE_PLOT_REPLACE_TARGET, Seconds(0), Seconds(2),
                         KTime(0));
    EXPECT_THAT(EvaluateLayer(*node, 2, 0), Pointwise(DoubleNear(1e-3), Numbers{0, 700, 0}));
}

TEST(Plot, LastSampleIsAfterStopUnlessStopIsInfinite)
{
    const KTime end = KFCURVE_INFINITE_TIME;
    const struct {
        KTime start, stop, period;
        int keyCount;
    } cases[] = {
        // Keys at 0, 0.5, 1 and 1.5 seconds.
        {Seconds(0), Seconds(1), Seconds(0.5), 4},
        {Seconds(0), Seconds(1), KTime(-5), 32},      // The default period of 1/30 second.
        {Seconds(1), Seconds(0), Seconds(0.5), 0},    // Starts after the stop.
        {end - Seconds(1.25), end, Seconds(0.5), 4},  // The last sample is at the infinite time.
        // Too many samples, so the node keeps its two keys.
        {Seconds(0), Seconds(1), KTime(1), 2},
        {KFCURVE_MINUS_INFINITE_TIME, end, Seconds(1), 2},
    };
    for (const auto& c : cases) {
        const NodePtr node = MakeRamps();
        KFCurve_PlotInLayers(node.get(), nullptr, 0, KFCURVE_PLOT_REPLACE_TARGET, c.start, c.stop, c.period);
        EXPECT_EQ(node->KeyGetCount(), c.keyCount) << &c - cases;
    }
}

TEST(Plot, CombinesValuesOfLayersWithoutKeys)
{
    // The values of the two layers are added.
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType, {1, 2, 3});
    node->GetCorrectLayer(1, true)->SetValue(Numbers{10, 10, 10}.data());
    KTime start, stop;
    node->GetTimeSpan(start, stop);
    KFCurve_PlotInLayers(node.get(), nullptr, 0, KFCURVE_PLOT_REPLACE_TARGET, start, stop, Seconds(1));
    EXPECT_EQ(EvaluateLayer(*node, 0, 0), (Numbers{11, 12, 13}));
}

TEST(Plot, FlagsSelectWhetherLayersAreZeroedRemovedOrReplaced)
{
    constexpr unsigned kRemove = KFCURVE_PLOT_REMOVE_LAYERS, kZero = KFCURVE_PLOT_ZERO_LAYERS,
                       kMerge = KFCURVE_PLOT_MERGE_SPAN, kReplace = KFCURVE_PLOT_REPLACE_TARGET;
    // Combines the layers `ids`, or all three if there are no ids, from 2 to 4 seconds. `result` is their sum
    // at 3 seconds. The flags specify what happens to the layers:
    // - `kZero` sets the combined layers to 0 in this span.
    // - `kRemove` deletes the combined layers, but layer 0 only loses its keys. With `kMerge`, the layer
    //   `target` is kept.
    // - `kMerge` writes the sum to the layer `target` in this span.
    // - `kReplace` replaces all keys of the layer `target` with the sum. The last key is at 5 seconds.
    const struct {
        std::vector<int> ids;
        int target;
        unsigned flags;
        double result;
        // The values of all layers at 3 seconds, within the plotted span, and at 10 seconds.
        Numbers inside, outside;
    } cases[] = {
        {{}, 0, kRemove, 333, {3, 30, 300}, {10, 100, 1000}},  // Ignored without layer ids.
        {{}, 1, kZero | kMerge, 333, {0, 333, 0}, {10, 100, 1000}},
        {{}, 1, kZero | kRemove | kReplace, 333, {0, 333, 0}, {10, 555, 1000}},
        {{}, 3, kReplace, 333, {3, 30, 300}, {10, 100, 1000}},        // There is no layer 3.
        {{-1, 0, 2, 7}, 0, kZero, 303, {0, 30, 0}, {10, 100, 1000}},  // Ignores unknown ids.
        {{0, 1}, 1, kRemove | kMerge, 33, {0, 33, 300}, {0, 100, 1000}},
        {{1, 2}, 2, kRemove | kReplace, 330, {3, 330}, {10, 550}},
    };
    for (const auto& c : cases) {
        // The layers rise by 1, 10 and 100 per second.
        const NodePtr node = MakeRamps(), result = MakeNode(KDataTypeNumber::DataType);
        auto ids = MakeIds(c.ids);
        KFCurve_PlotInLayers(node.get(), c.ids.empty() ? nullptr : &ids, c.target, c.flags, Seconds(2),
                             Seconds(4), Seconds(1), result.get());
        Numbers inside, outside;
        for (const KFCurveNode* layer = node.get(); layer; layer = layer->LayerGet()) {
            inside.push_back(layer->FCurveGet()->Evaluate(Seconds(3)));
            outside.push_back(layer->FCurveGet()->Evaluate(Seconds(10)));
        }
        EXPECT_NEAR(Evaluate(*result, 3)[0], c.result, 1e-3) << &c - cases;
        EXPECT_THAT(inside, Pointwise(DoubleNear(1e-3), c.inside)) << &c - cases;
        EXPECT_THAT(outside, Pointwise(DoubleNear(1e-3), c.outside)) << &c - cases;
    }
}

TEST(Plot, AppliesTimeWarpIfRequestedAndKeepsColor)
{
    for (const bool useTimeWarp : {false, true}) {
        const NodePtr node = MakeRamps();
        const float color[] = {0.5f, 0, 1};
        node->SetColor(color);
        node->TimeWarpSet(MakeNode(KDataTypeNumber::DataType).release());
        SetLine(*node->TimeWarpGet()->FCurveGet(), {{0, 0}, {5, 10}});  // Doubles the speed.
        KFCurve_PlotInLayers(node.get(), nullptr, 0, KFCURVE_PLOT_REPLACE_TARGET, Seconds(0), Seconds(5),
                             Seconds(1), nullptr, nullptr, useTimeWarp);
        // Together, the layers rise by 111 per second.
        EXPECT_NEAR(EvaluateLayer(*node, 2, 0)[0], useTimeWarp ? 444 : 222, 1e-3);
        EXPECT_EQ(node->GetColor()[0], 0.5f);
    }
}

TEST(SmartPlot, SamplesAtAndAroundKeysOfLayers)
{
    constexpr double kStep = 1.0 / 120;
    // A smart plot also samples the layers at their keys, and 1/120 second before and after them. After the
    // start, the layers have one key, at 0.3 seconds.
    //
    // With `keepEverySample`, the result has a key for each sample, including those at every full second. By
    // default, it has only the keys of the layers.
    const struct {
        bool keepEverySample;
        Numbers seconds;
    } cases[] = {{true, {0, 0.3 - kStep, 0.3, 0.3 + kStep, 1, 2}}, {false, {0, 0.3}}};
    for (const auto& c : cases) {
        // A node with many channels, and with keys before the start.
        const NodePtr node = MakeNode(KDataTypeMatrix::DataType);
        SetLine(*node->Get(9)->FCurveGet(), {{-4, 0}, {-3, 0}, {-2, 0}, {-1, 0}, {0, 1}});
        SetLine(*node->GetCorrectLayer(1, true)->Get(9)->FCurveGet(), {{0.3, 2}});
        KSmartPlotOptions options;
        options.mSmartPlot = true;
        options.mKeepEverySample = c.keepEverySample;
        KFCurve_PlotInLayers(node.get(), nullptr, 0, KFCURVE_PLOT_REPLACE_TARGET, Seconds(0), Seconds(1),
                             Seconds(1), nullptr, nullptr, false, &options);
        EXPECT_THAT(GetKeySeconds(*node->Get(9)), Pointwise(DoubleNear(1e-9), c.seconds));
        // By default, a channel without keys gets only a key at the start.
        EXPECT_EQ(node->Get(0)->KeyGetCount(), c.keepEverySample ? 6 : 1);
    }
}

TEST(SmartPlot, AddsKeysUntilResultMatchesLayers)
{
    // The product of five rising lines is a curve, so keys at both ends aren't enough.
    const NodePtr node = MakeNode(KDataTypeNumber::DataType);
    node->SetLayerType(KFCURVENODE_LAYER_MULTIPLY);
    for (const int id : {0, 1, 2, 3, 4})
        SetLine(*node->GetCorrectLayer(id, true)->FCurveGet(), {{0, 0}, {4, 3}});
    const NodePtr result = MakeNode(KDataTypeNumber::DataType);
    KSmartPlotOptions options;
    options.mSmartPlot = true;
    KFCurve_PlotInLayers(node.get(), nullptr, 0, 0, Seconds(0), Seconds(4), KTime(0), result.get(), nullptr,
                         false, &options);
    EXPECT_LT(result->KeyGetCount(), 20);
    for (double time = 0; time <= 4; time += 0.1)
        EXPECT_NEAR(Evaluate(*result, time)[0], Evaluate(*node, time)[0], 2 * options.mFidelityTolerance)
            << time;
}

TEST(SmartPlot, KeepsConstantInterpolationOfLayers)
{
    // The three layers are 0, and jump to 10, 100 and 1000 at 10 seconds.
    const NodePtr node = MakeRamps();
    for (const int id : {0, 1, 2})
        node->LayerGet(id)->FCurveGet()->KeyTangeantSetInterpolation(false, KFCURVE_INTERP_CONSTANT);
    KSmartPlotOptions options;
    options.mSmartPlot = true;
    KFCurve_PlotInLayers(node.get(), nullptr, 0, KFCURVE_PLOT_REPLACE_TARGET, KFCURVE_MINUS_INFINITE_TIME,
                         KFCURVE_INFINITE_TIME, Seconds(1), nullptr, nullptr, false, &options);
    EXPECT_EQ(GetKeySeconds(*node), (Numbers{0, 10}));
    EXPECT_EQ(EvaluateLayer(*node, 9, 0), Numbers{0});
    EXPECT_EQ(EvaluateLayer(*node, 10, 0), Numbers{1110});  // 10 + 100 + 1000.
}

TEST(SmartPlot, MatchesLayersWithConstantInterpolationInWholeTimeSpan)
{
    // Combines two layers with random constant keys. From start to stop, the node must have the same values
    // as before.
    KSmartPlotOptions options;
    options.mSmartPlot = true;
    CurveMaker maker(4);
    for (int round = 0; round < 1000; ++round) {
        const NodePtr node = MakeNode(KDataTypeNumber::DataType);
        for (const int id : {0, 1}) {
            for (int second = 0; second < 8; ++second) {
                if (maker.Get(0, 1) < 0.3) continue;
                AddKeys(*node->GetCorrectLayer(id, true)->FCurveGet(), {{second, float(maker.Get(-9, 9))}},
                        KFCURVE_INTERP_CONSTANT,
                        maker.Get(0, 1) < 0.5 ? KFCURVE_CONST_HOLD : KFCURVE_CONST_NEXT);
            }
        }
        const NodePtr before(node->Copy());
        const double start = round % 2 ? 2 : 2.5, stop = round % 3 ? 5.5 : 5;
        const auto store = round % 5 < 2 ? KFCURVE_PLOT_REPLACE_TARGET : KFCURVE_PLOT_MERGE_SPAN;
        KFCurve_PlotInLayers(node.get(), nullptr, 0, store | KFCURVE_PLOT_ZERO_LAYERS, Seconds(start),
                             Seconds(stop), Seconds(1), nullptr, nullptr, false, &options);
        for (double time = start; time <= stop; time += 0.25)
            ASSERT_NEAR(Evaluate(*node, time)[0], Evaluate(*before, time)[0], 1e-4) << round << " " << time;
    }
}

TEST(SmartPlot, AddsKeysForChangesBetweenKeysOfLayers)
{
    // The layers have keys only at 0 and 10 seconds, and are combined from 0 to 4 seconds. The result still
    // changes in this span, for one of these reasons: the keys at 10 seconds, a desired node with other
    // values, or a time warp.
    enum ESource { eLaterKeys, eDesiredNode, eTimeWarp };
    const struct {
        ESource source;
        Numbers values;  // At 0, 2 and 4 seconds.
    } cases[] = {{eLaterKeys, {0, 222, 444}}, {eDesiredNode, {0, 7, 0}}, {eTimeWarp, {0, 0, 1110}}};
    for (const auto& c : cases) {
        const NodePtr node = MakeRamps(), desired = MakeNode(KDataTypeNumber::DataType),
                      result = MakeNode(KDataTypeNumber::DataType);
        for (int id = 0; id < 3 && c.source != eLaterKeys; ++id)
            node->LayerGet(id)->FCurveGet()->KeyTangeantSetInterpolation(false, KFCURVE_INTERP_CONSTANT);
        SetLine(*desired->FCurveGet(), {{0, 0}, {2, 7}, {4, 0}});
        node->TimeWarpSet(MakeNode(KDataTypeNumber::DataType).release());
        SetLine(*node->TimeWarpGet()->FCurveGet(), {{0, 0}, {4, 16}});
        KSmartPlotOptions options;
        options.mSmartPlot = true;
        KFCurve_PlotInLayers(node.get(), nullptr, 0, 0, Seconds(0), Seconds(4), KTime(0), result.get(),
                             c.source == eDesiredNode ? desired.get() : nullptr, c.source == eTimeWarp,
                             &options);
        for (size_t i = 0; i < 3; ++i)
            EXPECT_NEAR(Evaluate(*result, 2.0 * double(i))[0], c.values[i], options.mFidelityTolerance)
                << c.source;
    }
}
