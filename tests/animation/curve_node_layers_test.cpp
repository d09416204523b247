#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/animation/curve_node_helpers.h"
#include "zemfilesdk/base/set.h"

using namespace zemsdk_vq_infra;
using testing::DoubleEq;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

std::vector<int> GetLayerIds(const KFCurveNode& node)
{
    std::vector<int> ids;
    for (const KFCurveNode* layer = &node; layer; layer = layer->LayerGet())
        ids.push_back(layer->GetLayerID());
    return ids;
}

struct Listener {
    int events = 0;
    static void OnEvent(KFCurveNode*, KFCurveNodeEvent* event, void* object)
    {
        if (event->GetType() == KFCURVENODE_EVENT_LAYER) ++static_cast<Listener*>(object)->events;
    }
};

void SetLayerValues(KFCurveNode& node, int layerId, const std::vector<double>& values)
{
    node.GetCorrectLayer(layerId, true)->SetValue(values.data());
}

/// Creates a node and a layer with the given numbers of channels. All channels have the value 1.
NodePtr MakeLayeredNode(int type, int baseCount, int layerCount)
{
    const auto make = [type](int count, int layerId) {
        auto* node = new KFCurveNode("node", "node", nullptr, type, layerId);
        for (int i = 0; i < count; ++i) node->Add(new KFCurveNode(" ", " ", nullptr, 0, layerId));
        node->CreateFCurve();
        node->SetValue(std::vector<double>(size_t(count), 1).data());
        return node;
    };
    NodePtr node(make(baseCount, 0));
    node->LayerSet(make(layerCount, 1));
    return node;
}

}  // namespace

TEST(CurveNodeLayers, CreateLayerAtAndRemoveLayerKeepLayersSortedById)
{
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    Listener listener;
    node->CallbackRegister(Listener::OnEvent, &listener);
    // Creating a layer that exists has no effect. The node itself is the base layer, with the id 0.
    for (const int id : {3, 1, 2, 1, 0}) node->CreateLayerAt(id);
    EXPECT_THAT(GetLayerIds(*node), ElementsAre(0, 1, 2, 3));
    EXPECT_EQ(listener.events, 3);  // One for each new layer.

    // `ObjectLayerGet` returns the corresponding node in the base layer.
    KFCurveNode* second = node->LayerGet(2);
    EXPECT_EQ(second->ObjectLayerGet(), node.get());
    EXPECT_EQ(second->Get(1)->ObjectLayerGet(), node->Get(1));
    EXPECT_EQ(second->Get(1)->GetLayerID(), 2);
    EXPECT_EQ(node->GetPreviousLayer(2), node->LayerGet(1));
    EXPECT_EQ(node->GetPreviousLayer(0), nullptr);

    // The base layer can't be removed, and there is no layer 7.
    EXPECT_EQ(node->RemoveLayer(0), nullptr);
    EXPECT_EQ(node->RemoveLayer(7), nullptr);
    // If the second argument is false, `RemoveLayer` returns the layer instead of deleting it.
    const NodePtr removed(node->RemoveLayer(2, false));
    EXPECT_EQ(removed.get(), second);
    EXPECT_EQ(removed->ObjectLayerGet(), node.get());
    EXPECT_EQ(removed->Get(1)->ObjectLayerGet(), node->Get(1));
    EXPECT_EQ(removed->LayerGet(), nullptr);
    // By default, `RemoveLayer` deletes the layer and returns null.
    EXPECT_EQ(node->RemoveLayer(3), nullptr);
    EXPECT_THAT(GetLayerIds(*node), ElementsAre(0, 1));
    EXPECT_EQ(listener.events, 5);  // Two more, for the removed layers.
}

TEST(CurveNodeLayers, CreateLayerAtNeverCreatesLayerWithIdOfBaseLayer)
{
    // The id 0 is reserved for the base layer, the node itself.
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    node->SetLayerID(-1);  // Now there is no layer with the id 0.
    node->CreateLayerAt(0);
    EXPECT_THAT(GetLayerIds(*node), ElementsAre(-1));
}

TEST(CurveNodeLayers, ObjectLayerGetReturnsNodeItselfAfterNodeInBaseLayerIsDeleted)
{
    // `ObjectLayerGet` returns the corresponding node in the base layer, as long as it exists.
    NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    node->CreateLayerAt(1);
    KFCurveNode* channel = node->LayerGet()->Get(2);
    node->Delete(2);
    EXPECT_EQ(channel->ObjectLayerGet(), channel);
    const NodePtr copy(node->LayerGet()->Clone());
    EXPECT_EQ(copy->ObjectLayerGet(), node.get());
    node.reset();
    EXPECT_EQ(copy->ObjectLayerGet(), copy.get());
}

TEST(CurveNodeLayers, LayerSetWithLaterLayerRemovesLayersBetween)
{
    // `LayerSet` sets the layer after a node. If this is layer 3, the layers 1 and 2 are removed.
    for (const bool deleteOld : {true, false}) {
        const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
        for (const int id : {1, 2, 3, 4}) node->CreateLayerAt(id);
        KFCurveNode* first = node->LayerGet();
        node->LayerSet(node->LayerGet(3), deleteOld);
        EXPECT_THAT(GetLayerIds(*node), ElementsAre(0, 3, 4));
        // If `deleteOld` is false, the removed layers still exist.
        if (deleteOld) continue;
        EXPECT_THAT(GetLayerIds(*first), ElementsAre(1, 2));
        first->Destroy();
    }
}

TEST(CurveNodeLayers, LayersCannotBeCreatedIfNodeIsNotMultiLayer)
{
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    node->SetMultiLayer(false);
    // None of these functions creates layer 5. `GetCorrectLayer` returns the node itself instead.
    EXPECT_EQ(node->GetCorrectLayer(5, true), node.get());
    EXPECT_EQ(node->LayerCreate(5), nullptr);
    EXPECT_EQ(node->InsertOrCopyLayer(5, node.get()), nullptr);
    EXPECT_FALSE(node->Get(0)->IsMultiLayer());
}

TEST(CurveNodeLayers, NewLayerDoesNotChangeEvaluatedValues)
{
    const std::vector<double> values = {10, 20, 30};
    for (KDataType* type : {KDataTypeLclTranslation::DataType, KDataTypeLclRotation::DataType,
                            KDataTypeLclScaling::DataType, KDataTypeColor::DataType}) {
        const NodePtr node = MakeNode(type, values);
        const float color[] = {0.1f, 0.2f, 0.3f};
        node->Get(1)->SetColor(color);
        node->CreateLayerAt(4);
        const std::vector<double> shown = Evaluate(*node, 0);
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(shown[size_t(i)], values[size_t(i)], 1e-9) << type->GetName();
        // The new layer has the same colors.
        EXPECT_EQ(node->LayerGet()->Get(1)->GetColor()[2], 0.3f);
    }
    const NodePtr node = MakeQuaternionNode();
    node->CreateLayerAt(1);
    EXPECT_THAT(EvaluateLayer(*node, 0, 1), ElementsAre(0, 0, 0, 1));  // This quaternion has no effect.
}

TEST(CurveNodeLayers, TranslationLayersAreAddedAndScalingLayersAreMultiplied)
{
    const NodePtr moved = MakeNode(KDataTypeLclTranslation::DataType, {1, 2, 3});
    SetLayerValues(*moved, 1, {10, 20, 30});
    SetLayerValues(*moved, 2, {100, 200, 300});
    EXPECT_THAT(Evaluate(*moved, 0), ElementsAre(111, 222, 333));
    EXPECT_THAT(EvaluateLayer(*moved, 0, 1), ElementsAre(10, 20, 30));
    EXPECT_TRUE(EvaluateLayer(*moved, 0, 3).empty());  // There is no layer 3.

    const NodePtr scaled = MakeNode(KDataTypeLclScaling::DataType, {1, 2, 3});
    SetLayerValues(*scaled, 1, {2, 3, 4});
    EXPECT_THAT(Evaluate(*scaled, 0), ElementsAre(2, 6, 12));
}

TEST(CurveNodeLayers, RotationLayersAreMultipliedAsMatricesInEveryEulerOrder)
{
    CurveMaker maker(1);
    for (const int order : kEulerOrders) {
        for (int i = 0; i < 50; ++i) {
            const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
            node->SetRotationOrder(order);
            Eigen::Matrix3d expected = Eigen::Matrix3d::Identity();
            for (const int id : {0, 1, 5}) {
                const std::vector<double> angles = {maker.Get(-180, 180), maker.Get(-80, 80),
                                                    maker.Get(-180, 180)};
                SetLayerValues(*node, id, angles);
                expected = expected * ToRotation(angles, order);
            }
            EXPECT_TRUE(ToRotation(Evaluate(*node, 0), order).isApprox(expected, 1e-6)) << order;
        }
    }
}

TEST(CurveNodeLayers, QuaternionLayersAreMultipliedAndEvaluatedAsEulerAngles)
{
    CurveMaker maker(2);
    for (int i = 0; i < 50; ++i) {
        const NodePtr node = MakeQuaternionNode();
        Eigen::Quaterniond expected = Eigen::Quaterniond::Identity();
        for (const int id : {0, 1, 5}) {
            std::vector<double> q;
            for (int c = 0; c < 4; ++c) q.push_back(maker.Get(-1, 1));
            SetLayerValues(*node, id, q);
            expected = expected * ToQuaternion(q);
        }
        const std::vector<double> angles = Evaluate(*node, 0);
        ASSERT_EQ(angles.size(), 3u);
        EXPECT_TRUE(ToRotation(angles).isApprox(expected.toRotationMatrix(), 2e-3));
    }
}

TEST(CurveNodeLayers, RotationLayersAreAddedIfNodeHasInvalidNumberOfChannels)
{
    // A node with rotations needs three channels, and a node with quaternions four. Otherwise the values of
    // its layers are simply added.
    for (const int type : {KFCURVENODE_LAYER_EULER, KFCURVENODE_LAYER_QUATERNION}) {
        for (const int baseCount : {1, 2, 5, 40}) {
            for (const int layerCount : {1, 3, 4, 40}) {
                // `MakeLayeredNode` creates a node and a layer with these numbers of channels, as in damaged
                // files. All channels have the value 1.
                const NodePtr node = MakeLayeredNode(type, baseCount, layerCount);
                const std::vector<double> shown = Evaluate(*node, 0);
                ASSERT_EQ(shown.size(), size_t(baseCount));
                for (int i = 0; i < baseCount; ++i) EXPECT_EQ(shown[size_t(i)], i < layerCount ? 2 : 1);
            }
        }
    }
}

TEST(CurveNodeLayers, EvaluationAndCandidatesNeverWriteMoreValuesThanGetValueCount)
{
    for (const int type : {KFCURVENODE_LAYER_ADD, KFCURVENODE_LAYER_EULER, KFCURVENODE_LAYER_MULTIPLY,
                           KFCURVENODE_LAYER_QUATERNION}) {
        for (const int baseCount : {1, 3, 4, 40}) {
            for (const int layerCount : {1, 3, 4, 40}) {
                // Create a node and a layer with these numbers of channels. In damaged files, they can
                // differ.
                const NodePtr node = MakeLayeredNode(type, baseCount, layerCount);
                // The address sanitizer reports writes beyond the end of this array.
                std::vector<double> values(size_t(node->GetValueCount()));
                KTime time;
                for (const int id : {0, 1, 2}) {
                    node->GeneralEvaluate(values.data(), time, nullptr, true);
                    node->EvaluateSpecificLayer(values.data(), time, id);
                    node->CandidateSetSpecificLayer(time, values.data(), id);
                    node->CandidateGetSpecificLayer(values.data(), time, id);
                    node->CandidateSet(time, values.data());
                    node->CandidateGetSpecificLayer(values.data(), time, id);
                    node->CandidateKey(nullptr, id);
                }
                EXPECT_GT(node->KeyGetCount(true), 0);
            }
        }
    }
}

TEST(CurveNodeLayers, SetLayerTypeAddsChannelWForQuaternionAndDeletesItForAngles)
{
    const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
    node->SetLayerType(KFCURVENODE_LAYER_QUATERNION);
    ASSERT_EQ(node->GetCount(), 4);
    EXPECT_STREQ(node->Get(3)->GetName(), "W");
    EXPECT_NE(node->Get(3)->FCurveGet(), nullptr);
    node->SetLayerType(KFCURVENODE_LAYER_EULER);
    EXPECT_EQ(node->GetCount(), 3);

    // A node without channels doesn't get any.
    KFCurveNode leaf("leaf", "", nullptr);
    leaf.SetLayerType(KFCURVENODE_LAYER_QUATERNION);
    EXPECT_EQ(leaf.GetCount(), 0);
    EXPECT_EQ(leaf.GetLayerType(), KFCURVENODE_LAYER_QUATERNION);
}

TEST(CurveNodeLayers, CopyFromReplacesAllLayersOfTarget)
{
    const struct {
        std::vector<int> source, target;  // The ids of their layers.
    } cases[] = {{{}, {1, 2}}, {{1, 3}, {}}, {{1, 3, 5}, {2, 3, 4, 7}}, {{4}, {1, 2, 3, 4, 5}}};
    for (const auto& c : cases) {
        for (const bool transfer : {false, true}) {
            const NodePtr source = MakeNode(KDataTypeLclTranslation::DataType, {1, 2, 3});
            const NodePtr target = MakeNode(KDataTypeLclTranslation::DataType);
            for (const int id : c.source) SetLayerValues(*source, id, {id * 10.0, 0, 1});
            for (const int id : c.target) SetLayerValues(*target, id, {-1, -1, -1});
            const std::vector<int> ids = GetLayerIds(*source);
            const std::vector<double> shown = Evaluate(*source, 0);
            target->CopyFrom(source.get(), transfer);
            EXPECT_EQ(GetLayerIds(*target), ids);
            EXPECT_EQ(Evaluate(*target, 0), shown);
            // If the second argument is true, the curves are moved instead of copied.
            EXPECT_EQ(source->FCurveCreated(), !transfer);
        }
    }
}

TEST(CurveNodeLayers, CopyIncludesLayersButCloneDoesNot)
{
    const NodePtr node = MakeNode(KDataTypeLclRotation::DataType, {10, 20, 30});
    node->SetRotationOrder(10);  // ZYX.
    SetLayerValues(*node, 2, {40, 50, 60});
    const NodePtr copy(node->Copy());
    EXPECT_EQ(GetLayerIds(*copy), GetLayerIds(*node));
    EXPECT_EQ(Evaluate(*copy, 0), Evaluate(*node, 0));
    // The copied layer refers to the copied node, not to the original.
    EXPECT_EQ(copy->LayerGet()->Get(0)->ObjectLayerGet(), copy->Get(0));

    const NodePtr clone(node->Clone());
    EXPECT_EQ(GetLayerIds(*clone), std::vector<int>{0});
    EXPECT_THAT(Evaluate(*clone, 0), ElementsAre(DoubleEq(10), DoubleEq(20), DoubleEq(30)));
}

TEST(CurveNodeTimeWarp, NodeIsEvaluatedAtValueOfTimeWarpInSeconds)
{
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    // In both layers, the value is the time in seconds. All layers combined have twice this value.
    node->CreateLayerAt(1);
    for (KFCurveNode* layer : {node.get(), node->LayerGet()}) {
        for (const double seconds : {0.0, 10.0}) {
            const std::vector<double> values(3, seconds);
            layer->KeyAdd(Seconds(seconds), values.data());
        }
        for (int i = 0; i < 3; ++i) layer->Get(i)->FCurveGet()->KeySetInterpolation(0, KFCURVE_INTERP_LINEAR);
    }

    KFCurveNode* warp = KFCurveNodeCreate("warp", KDataTypeTimeWarp::DataType);
    EXPECT_STREQ(warp->GetTimeWarpName(), "");
    node->TimeWarpSet(warp);
    EXPECT_THAT(Evaluate(*node, 5), ElementsAre(10, 10, 10));  // A time warp without a curve has no effect.
    warp->CreateFCurve();
    warp->FCurveGet()->SetValue(2);  // Both layers have the value 2 at 2 s.
    EXPECT_THAT(Evaluate(*node, 5), ElementsAre(4, 4, 4));
    EXPECT_THAT(Evaluate(*node, 5, true), ElementsAre(4, 4, 4));
}

TEST(CurveNodeTimeWarp, TimeWarpIsKeptWhileAnotherNodeUsesIt)
{
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    const NodePtr other = MakeNode(KDataTypeLclTranslation::DataType);
    KFCurveNode* warp = KFCurveNodeCreate("warp", KDataTypeTimeWarp::DataType);
    node->TimeWarpSet(warp);
    other->TimeWarpSet(warp);
    node->TimeWarpSet(nullptr);
    EXPECT_EQ(warp->GetReferenceCount(), 1);
}

TEST(CurveNodeTimeWarp, TimeWarpSetRejectsCyclicDependencies)
{
    // Evaluating a time warp that depends on itself would never end.
    KFCurveNode* warp = KFCurveNodeCreate("warp", KDataTypeTimeWarp::DataType);
    KFCurveNode* other = KFCurveNodeCreate("other", KDataTypeTimeWarp::DataType);
    KFCurveNode* channel = warp->FindOrCreate("channel");
    warp->CreateLayerAt(1);
    warp->TimeWarpSet(other);
    // The time warp depends on all these nodes, so none of them can use it.
    for (KFCurveNode* node : {warp, other, channel, warp->LayerGet()}) {
        node->TimeWarpSet(warp);
        EXPECT_NE(node->TimeWarpGet(), warp);
    }
    Evaluate(*warp, 0);
    warp->Destroy();
}

TEST(CurveNodeTimeWarp, SetTWSetAssignsNumbersToTimeWarps)
{
    // Files refer to time warps (TW) by number, which the functions call a "nick number". `KFCurve_SetTWSet`
    // sets the table of these numbers.
    KFCurveNode a("a", "", nullptr), b("b", "", nullptr);
    int number = -1;
    EXPECT_FALSE(KFCurve_FindNickNumberFromTW(number, &a));
    EXPECT_EQ(KFCurve_FindTWFromNickNumber(7), nullptr);

    // The node `a` gets the number 7.
    KSet set;
    set.Add(7, size_t(&a));
    KFCurve_SetTWSet(&set);
    EXPECT_TRUE(KFCurve_FindNickNumberFromTW(number, &a));
    EXPECT_EQ(number, 7);
    EXPECT_FALSE(KFCurve_FindNickNumberFromTW(number, &b));
    EXPECT_FALSE(KFCurve_FindNickNumberFromTW(number, nullptr));
    EXPECT_EQ(KFCurve_FindTWFromNickNumber(7), &a);
    EXPECT_EQ(KFCurve_FindTWFromNickNumber(8), nullptr);
    KFCurve_SetTWSet(nullptr);
    EXPECT_EQ(KFCurve_FindTWFromNickNumber(7), nullptr);
}
