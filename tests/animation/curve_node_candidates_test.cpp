#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "tests/animation/curve_node_helpers.h"
#include "zemfilesdk/animation/curve_node_candidate_state.h"
#include "zemfilesdk/math/kernel_types.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

/// Creates a curve node of a certain type, and compares its values. Evaluating such a node writes three
/// values.
struct Kind {
    const char* name;
    KDataType* dataType;
    int order;
    bool isQuaternion;

    bool IsRotation() const { return dataType == KDataTypeLclRotation::DataType; }

    /// Creates a node with the layers 0, 1 and 4. All their channels have random keys at 0, 1, 2 and 3 s.
    NodePtr Make(CurveMaker& maker) const
    {
        NodePtr node = isQuaternion ? MakeQuaternionNode() : MakeNode(dataType);
        node->SetRotationOrder(order);
        for (const int id : {0, 1, 4}) {
            KFCurveNode* layer = node->GetCorrectLayer(id, true);
            for (int key = 0; key < 4; ++key) {
                std::vector<double> values;
                for (int i = 0; i < 4; ++i)
                    values.push_back(isQuaternion   ? maker.Get(0.1, 1)
                                     : IsRotation() ? maker.Get(-70, 70)
                                                    : maker.Get(0.5, 3));
                layer->KeyAdd(Seconds(key), values.data());
            }
        }
        return node;
    }

    void ExpectSame(const std::vector<double>& a, const std::vector<double>& b,
                    const std::string& where) const
    {
        ASSERT_EQ(a.size(), b.size());
        if (IsRotation()) {
            EXPECT_TRUE(ToRotation(a, order).isApprox(ToRotation(b, order), 3e-3)) << name << " " << where;
            return;
        }
        for (size_t i = 0; i < a.size(); ++i) EXPECT_NEAR(a[i], b[i], 1e-4) << name << " " << where;
    }
};

std::vector<Kind> GetKinds()
{
    std::vector<Kind> kinds = {{"translation", KDataTypeLclTranslation::DataType, 0, false},
                               {"scaling", KDataTypeLclScaling::DataType, 0, false},
                               {"quaternion", KDataTypeLclRotation::DataType, 0, true}};
    for (const int order : kEulerOrders)
        kinds.push_back({"rotation", KDataTypeLclRotation::DataType, order, false});
    return kinds;
}

}  // namespace

TEST(CurveNodeCandidates, EvaluateReturnsCandidatesUntilNodeIsEvaluatedAtAnotherTime)
{
    // Candidates are values that are shown, but aren't keys yet. `GetKinds` lists translations, scalings and
    // rotations.
    CurveMaker maker(1);
    for (const Kind& kind : GetKinds()) {
        const NodePtr node = kind.Make(maker);
        const std::vector<double> before = Evaluate(*node, 1.5), elsewhere = Evaluate(*node, 2);
        const std::vector<double> wanted = {10, 20, 30};
        node->CandidateSet(Seconds(1.5), wanted.data());
        // If the last argument of `Evaluate` is true, the result includes candidates.
        kind.ExpectSame(Evaluate(*node, 1.5), before, "without candidates");
        EXPECT_EQ(Evaluate(*node, 1.5, true), wanted);
        EXPECT_EQ(Collect([&](double* out) { return node->CandidateGet(out); }), wanted);
        // Evaluating the node with candidates at another time discards those for 1.5 s.
        kind.ExpectSame(Evaluate(*node, 2, true), elsewhere, "elsewhere");
        kind.ExpectSame(Evaluate(*node, 1.5, true), before, "later");
    }
}

TEST(CurveNodeCandidates, EvaluationWithCandidatesIncludesKeysChangedSinceLastEvaluation)
{
    CurveMaker maker(2);
    for (const Kind& kind : GetKinds()) {
        const NodePtr node = kind.Make(maker);
        node->SetUseQuaternion(true);
        // This also stores the evaluated values. They must not be returned after the keys have changed.
        Evaluate(*node, 1, true);
        const double values[4] = {2, 2, 2, 1};
        node->KeyAdd(Seconds(1), values);
        node->LayerGet()->KeyAdd(Seconds(1), values);
        kind.ExpectSame(Evaluate(*node, 1, true), Evaluate(*node, 1), "after an edit");
    }
}

TEST(CurveNodeCandidates, CandidateKeyMakesCombinedLayersMatchTheCandidate)
{
    // The candidate contains the values of all layers combined. `CandidateKey` adds keys to a single layer,
    // with the values that this layer needs.
    CurveMaker maker(3);
    for (const Kind& kind : GetKinds()) {
        for (const int layerId : {0, 1, 2, 4, 9}) {
            for (const double time : {0.0, 1.3, 5.0}) {
                const NodePtr node = kind.Make(maker);
                const std::string where = "layer " + std::to_string(layerId) + " at " + std::to_string(time);
                const int keyCount = node->KeyGetCount(true);
                std::vector<double> wanted;
                for (int i = 0; i < 3; ++i) wanted.push_back(maker.Get(10, 70));
                node->CandidateSet(Seconds(time), wanted.data(), layerId);
                EXPECT_TRUE(node->CandidateKey(nullptr, layerId));
                EXPECT_FALSE(node->IsCandidate());
                kind.ExpectSame(Evaluate(*node, time), wanted, where);
                // Only the layers 0, 1 and 4 have keys, and none at 1.3 s or 5 s. If there is no key yet,
                // each channel gets a new key.
                const bool hadKeys = time == 0 && layerId != 2 && layerId != 9;
                EXPECT_EQ(node->KeyGetCount(true) - keyCount, hadKeys ? 0 : node->GetCount()) << where;
            }
        }
    }
}

TEST(CurveNodeCandidates, CandidateKeyWithoutCandidateAddsKeysThatKeepCurrentValues)
{
    CurveMaker maker(4);
    for (const Kind& kind : GetKinds()) {
        // The node has no layer 7 yet, so `CandidateKey` creates it.
        for (const int layerId : {0, 1, 7}) {
            const NodePtr node = kind.Make(maker);
            const std::vector<double> before = Evaluate(*node, 1.5);
            // The last argument is the time of the new keys.
            node->CandidateKey(nullptr, layerId, nullptr, false, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 0,
                               true, Seconds(1.5));
            kind.ExpectSame(Evaluate(*node, 1.5), before, "layer " + std::to_string(layerId));
            EXPECT_NE(node->LayerGet(layerId)->IsKey(Seconds(1.5)), KFCurveNode::eNoKey);
        }
    }
}

TEST(CurveNodeCandidates, CandidateSetSpecificLayerSetsCandidateOfSingleLayer)
{
    // `CandidateSet` sets the values of all layers combined, the total. `CandidateSetSpecificLayer` sets
    // those of a single layer instead. The node has the layers 0, 1 and 4.
    CurveMaker maker(5);
    const Kind kind = GetKinds()[0];
    const NodePtr node = kind.Make(maker);
    node->SetUseQuaternion(true);
    const std::vector<double> total = {9, 9, 9}, own = {100, 200, 300};
    node->CandidateSet(Seconds(1.5), total.data());
    node->CandidateSetSpecificLayer(Seconds(1.5), own.data(), 1);
    const std::vector<double> base = EvaluateLayer(*node, 1.5, 0), last = EvaluateLayer(*node, 1.5, 4);
    // The combined layers with the candidate of layer 1.
    const std::vector<double> shown = Evaluate(*node, 1.5, true);
    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(shown[i], base[i] + own[i] + last[i], 1e-4);

    std::vector<double> values(4);
    KTime time;
    EXPECT_EQ(node->CandidateGetSpecificLayer(values.data(), time, 1), values.data());
    EXPECT_EQ(time, Seconds(1.5));
    EXPECT_THAT(values, ElementsAre(100, 200, 300, 0));

    // If only the total is set, `CandidateGetSpecificLayer` returns the values that layer 4 needs, so that
    // all layers add up to the total.
    node->CandidateSet(Seconds(1.5), total.data());
    node->CandidateGetSpecificLayer(values.data(), time, 4);
    const std::vector<double> middle = EvaluateLayer(*node, 1.5, 1);
    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(values[i], 9 - base[i] - middle[i], 1e-4);
    EXPECT_EQ(Evaluate(*node, 1.5, true), total);
    // There is no layer 3, so the function returns null, and writes values that have no effect.
    EXPECT_EQ(node->CandidateGetSpecificLayer(values.data(), time, 3), nullptr);
    EXPECT_THAT(values, ElementsAre(0, 0, 0, 0));
}

TEST(CurveNodeCandidates, FromTotalCandidateToSpecificCandidateSetsCandidateOfLayer)
{
    // The total candidate is the value of all layers combined. A specific candidate is the value of a single
    // layer.
    const NodePtr node = MakeNode(KDataTypeNumber::DataType);
    const double key = 2, total = 8;
    node->KeyAdd(Seconds(0), &key);
    node->CreateLayerAt(1);
    node->CandidateSet(Seconds(1), &total);

    // `CandidateGetSpecificLayer` only calculates the value of layer 1, and doesn't change the node.
    double part = 0;
    KTime time;
    node->CandidateGetSpecificLayer(&part, time, 1);
    EXPECT_EQ(part, 6);  // The base layer has the value 2, and the total is 8.
    EXPECT_EQ(time, Seconds(1));
    EXPECT_EQ(node->GetCandidateSpecificMethod(), KFCurveNode::eCandidateTotal);
    EXPECT_THAT(Evaluate(*node, 1), ElementsAre(2));

    // This creates layer 3 and sets its candidate.
    node->FromTotalCandidateToSpecificCandidate(3);
    EXPECT_EQ(node->GetCandidateSpecificMethod(), KFCurveNode::eCandidateDerived);
    ASSERT_NE(node->LayerGet(3), nullptr);
    EXPECT_EQ(node->LayerGet(3)->FCurveGet()->CandidateGet(), 6);
}

TEST(CurveNodeCandidates, LayerIdIsIgnoredIfNodeIsNotMultiLayer)
{
    // Layers can't be added to such a node, so all functions use the node itself instead of layer 5.
    const NodePtr node = MakeNode(KDataTypeNumber::DataType, {2});
    node->SetMultiLayer(false);
    const double total = 8;
    double part = 0;
    node->ComputeCandidateForLayer(&part, &total, Seconds(1), 5);
    node->CandidateSetSpecificLayer(Seconds(1), &part, 5);
    node->CandidateKeySpecificLayer(nullptr, 5, nullptr, KFCURVE_INTERP_LINEAR, 0, 0, true, Seconds(1), 0);
    EXPECT_EQ(node->KeyGetCount(), 1);
    EXPECT_THAT(Evaluate(*node, 1), ElementsAre(8));
}

TEST(CurveNodeCandidates, CandidateKeyMaskExcludesChannelAndItsDescendants)
{
    // The object has two channels. Each of them is a vector with the channels X, Y and Z.
    KFCurveNode object("object", "", nullptr);
    for (int i = 0; i < 2; ++i) object.Add(MakeNode(KDataTypeVector::DataType).release());
    // `mask[0]` excludes the first channel with its X, Y and Z. `mask[1]` includes the second channel and
    // also its X. The other two values include its Y and Z.
    const bool mask[] = {false, true, true, true};
    object.CandidateKey(nullptr, 0, mask, false, KFCURVE_INTERP_LINEAR, 0, 0, true, Seconds(1));
    EXPECT_EQ(object.Get(0)->KeyGetCount(), 0);
    EXPECT_EQ(object.Get(1)->KeyGetCount(), 3);
}

TEST(CurveNodeCandidates, CandidateKeyChoosesAnglesNearestToThoseOfExistingLayer)
{
    // Different angles can describe the same rotation. If the layer exists already, the new key gets those
    // that are nearest to the current angles of the layer.
    for (const bool hasLayer : {false, true}) {
        const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
        const double zeros[3] = {}, wanted[] = {170, 80, 170};
        node->KeyAdd(Seconds(0), zeros);
        if (hasLayer) node->CreateLayerAt(1);
        node->CandidateSet(Seconds(1), wanted);
        node->CandidateKey(nullptr, 1);
        // (-10, 100, -10) is the same rotation as (170, 80, 170), but nearer to (0, 0, 0), the angles of
        // the existing layer.
        EXPECT_NEAR(EvaluateLayer(*node, 1, 1)[1], hasLayer ? 100 : 80, 1e-3);
    }
}

TEST(CurveNodeCandidates, ComputeCandidateForLayerUsesConjugateOfBaseQuaternion)
{
    // The total is no rotation at all, so the new layer has to undo the rotation of the base layer.
    const NodePtr node = MakeQuaternionNode();
    const double base[] = {0.5, 0, 0, 0.5}, total[] = {0, 0, 0, 1};
    node->SetValue(base);
    double part[4];
    node->ComputeCandidateForLayer(part, total, KTime(0), 1);
    EXPECT_THAT(part, ElementsAre(-0.5, 0, 0, 0.5));  // The conjugate negates X, Y and Z.
}

TEST(CurveNodeCandidates, CandidateOfSingleAngleOverridesQuaternionInterpolation)
{
    CurveMaker maker(6);
    const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
    for (const double time : {0.0, 2.0}) {
        const double angles[] = {time * 10, 0, time * 20};
        node->KeyAdd(Seconds(time), angles);
    }
    // Quaternions are interpolated from all three angles, but only Y gets a candidate.
    node->SetUseQuaternion(true);
    node->Get(1)->FCurveGet()->CandidateSet(Seconds(1), 30);
    // Evaluation keeps the candidate, so the second result is the same.
    for (int i = 0; i < 2; ++i) EXPECT_NEAR(Evaluate(*node, 1, true)[1], 30, 1e-4);
}

TEST(CurveNodeCandidates, CandidateSetPermanentlyChangesChannelsWithoutKeys)
{
    // If a channel has no keys, `CandidateSet` also changes its constant value. Evaluation then returns this
    // value even without candidates.
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType, {1, 2, 3});
    const double key = 5;
    node->Get(0)->KeyAdd(Seconds(0), &key);
    const double wanted[] = {10, 20, 30};
    node->CandidateSet(Seconds(1), wanted, 1);
    EXPECT_TRUE(node->IsCandidate());
    // Only X has a key, so it keeps its value. In layer 1, Y and Z get the difference between the candidates
    // (20 and 30) and the base layer (2 and 3).
    EXPECT_THAT(Evaluate(*node, 0), ElementsAre(5, 20, 30));
    EXPECT_THAT(EvaluateLayer(*node, 0, 1), ElementsAre(0, 18, 27));

    // By default, CandidateSet changes the base layer.
    const NodePtr single = MakeNode(KDataTypeNumber::DataType);
    single->CandidateSet(Seconds(1), wanted);
    EXPECT_THAT(Evaluate(*single, 0), ElementsAre(10));
}

TEST(CurveNodeCandidates, CandidateKeyAddsKeyWithNeutralValueOnlyToChannelInMask)
{
    CurveMaker maker(7);
    for (const Kind& kind : GetKinds()) {
        const NodePtr node = kind.Make(maker);
        const bool yOnly[] = {false, true, false, false};
        // Values with which a layer has no effect.
        const std::vector<double> neutral = Collect([&](double* out) { return node->GetZeroValues(out); });
        // The third argument of `CandidateKey` selects the channels. The fourth requests neutral values.
        int last = 0;
        node->CandidateKey(&last, 1, yOnly, true, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 0, true,
                           Seconds(1.5));
        const KFCurveNode* layer = node->LayerGet(1);
        // Each channel already has keys at 0, 1, 2 and 3 s. Y gets a new key at 1.5 s.
        EXPECT_EQ(last, 2);
        EXPECT_EQ(layer->KeyGetCount(), node->GetCount() * 4 + 1);
        EXPECT_NEAR(layer->Get(1)->FCurveGet()->Evaluate(Seconds(1.5)), neutral[1], 1e-6);
    }
}

TEST(CurveNodeCandidates, CandidateKeyAppliesTimeWarpToTimeOfKey)
{
    // A time warp changes the time at which a node is evaluated. Here it changes the time `t` to `1 + t / 2`.
    CurveMaker maker(8);
    for (const bool withTime : {false, true}) {
        const NodePtr node = GetKinds()[0].Make(maker);
        KFCurveNode* warp = KFCurveNodeCreate("warp", KDataTypeTimeWarp::DataType);
        for (const double time : {0.0, 10.0}) {
            const double seconds = 1 + time / 2;
            warp->FindOrCreate("value");
            warp->KeyAdd(Seconds(time), &seconds);
        }
        warp->Get(0)->FCurveGet()->KeySetInterpolation(0, KFCURVE_INTERP_LINEAR);
        node->TimeWarpSet(warp);

        const std::vector<double> wanted = {10, 20, 30};
        node->CandidateSet(Seconds(3), wanted.data());
        EXPECT_EQ(Evaluate(*node, 3, true), wanted);
        // Without a time in the last argument, the key gets the time of the candidate.
        node->CandidateKey(nullptr, 0, nullptr, false, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 0, true,
                           withTime ? Seconds(3) : KFCURVE_INFINITE_TIME);
        // The time warp changes 3 s to 2.5 s.
        EXPECT_NE(node->IsKey(Seconds(2.5), nullptr, nullptr, 1e-4), KFCurveNode::eNoKey);
        const std::vector<double> shown = Evaluate(*node, 3);
        for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(shown[i], wanted[i], 1e-3);
    }
}

TEST(CurveNodeCandidates, CandidateOfMatrixIsEvaluatedAndBecomesKeyOfLayer)
{
    const NodePtr node = MakeNode(KDataTypeMatrix::DataType);
    std::vector<double> wanted(16);
    // Add keys to the base layer and to layer 1.
    for (int id : {0, 1}) {
        for (int key = 0; key < 3; ++key) {
            std::vector<double> values(16, key + id * 10.0);
            node->GetCorrectLayer(id, true)->KeyAdd(Seconds(key), values.data());
        }
    }
    for (size_t i = 0; i < 16; ++i) wanted[i] = double(i) * 3;
    node->CandidateSet(Seconds(1.5), wanted.data());
    // Evaluate twice: the first evaluation must not change the candidate.
    EXPECT_EQ(Evaluate(*node, 1.5, true), wanted);
    EXPECT_EQ(Evaluate(*node, 1.5, true), wanted);
    node->CandidateKey(nullptr, 1);
    EXPECT_EQ(Evaluate(*node, 1.5), wanted);
}

TEST(CurveNodeCandidates, SetCandidateStateRestoresCandidatesAndDeletesNewLayers)
{
    CurveMaker maker(9);
    for (const Kind& kind : GetKinds()) {
        const NodePtr node = kind.Make(maker);
        const std::vector<double> wanted = {10, 20, 30}, other = {1, 2, 3};
        node->CandidateSet(Seconds(1.5), wanted.data());
        KFCurveNodeCandidateState state;
        node->GetCandidateState(state);

        // Set other candidates, add layer 2 and remove layer 1. Then restore the stored candidates.
        node->CandidateSet(Seconds(1.5), other.data());
        node->CreateLayerAt(2);
        node->RemoveLayer(1);
        const double value = node->LayerGet(4)->Get(0)->FCurveGet()->GetValue();
        // With `true`, layers that the state doesn't contain are deleted.
        node->SetCandidateState(state, true);
        EXPECT_EQ(Evaluate(*node, 1.5, true), wanted) << kind.name;
        EXPECT_EQ(node->LayerGet(2), nullptr);
        EXPECT_EQ(node->LayerGet(4)->Get(0)->FCurveGet()->GetValue(), value);
    }
}

TEST(CurveNodeCandidates, ComputeCandidateForLayerKeepsValueIfOtherLayersScaleByZero)
{
    const NodePtr node = MakeNode(KDataTypeLclScaling::DataType, {0, 1, 2});
    node->CreateLayerAt(1);
    const std::vector<double> own = {5, 6, 7}, total = {3, 3, 3};
    node->LayerGet()->SetValue(own.data());
    std::vector<double> needed(3);
    node->ComputeCandidateForLayer(needed.data(), total.data(), KTime(0), 1);
    // Scalings are multiplied: 1 * 3 and 2 * 1.5 result in 3. The base layer scales X by 0, so no value of
    // layer 1 can result in 3, and X keeps the value 5.
    EXPECT_THAT(needed, ElementsAre(5, 3, 1.5));
}
