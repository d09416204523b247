#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>
#include <cmath>

#include "tests/animation/curve_node_helpers.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

/// Creates a translation with keys at 1 and 2 s for X, at 1 and 3 s for Y, and at 5 s for Z. The value of
/// each key is its time in seconds.
NodePtr MakeTranslation()
{
    NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    const std::vector<std::vector<double>> times = {{1, 2}, {1, 3}, {5}};
    for (int i = 0; i < 3; ++i) {
        for (const double time : times[size_t(i)]) node->Get(i)->KeyAdd(Seconds(time), &time);
    }
    return node;
}

/// Creates a rotation with a linear key each second. Its random angles can be larger than a full turn.
NodePtr MakeRotation(CurveMaker& maker, int order, int keyCount, double start)
{
    NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
    node->SetRotationOrder(order);
    for (int i = 0; i < 3; ++i) {
        KFCurve& curve = *node->Get(i)->FCurveGet();
        curve.ResizeKeyBuffer(keyCount);
        for (int key = 0; key < keyCount; ++key)
            curve.KeySet(key, Seconds(start + key), float(maker.Get(-900, 900)), KFCURVE_INTERP_LINEAR, 0);
    }
    return node;
}

}  // namespace

TEST(CurveNodeKeys, IsKeyReturnsWhetherNoneSomeOrAllChannelsInMaskHaveKeys)
{
    // X has keys at 1 and 2 s, Y at 1 and 3 s, and Z at 5 s. Their values are the seconds.
    const NodePtr node = MakeTranslation();
    const bool xy[] = {true, true, false, false};
    const bool y[] = {false, true, false, false};
    // Without a mask, all channels are searched. `tolerance` is the permitted distance from a key, as a
    // fraction of the time between two keys. Keys with values below `minValue` are ignored.
    const struct {
        double time;
        const bool* mask;
        double tolerance, minValue;
        int result;
    } cases[] = {
        {1, nullptr, 0, 0, KFCurveNode::eSomeKeys}, {1, xy, 0, 0, KFCurveNode::eAllKeys},
        {1, nullptr, 0, 1.5, KFCurveNode::eNoKey},  {2, y, 0, 0, KFCurveNode::eNoKey},
        {0.5, xy, 0, 0, KFCurveNode::eNoKey},       {1.95, xy, 0.1, 0, KFCurveNode::eSomeKeys},
        {2.95, y, 0.1, 2, KFCurveNode::eAllKeys},   {9, xy, 0.4, 0, KFCurveNode::eNoKey},
    };
    for (const auto& c : cases)
        EXPECT_EQ(node->IsKey(Seconds(c.time), nullptr, c.mask, c.tolerance, c.minValue), c.result) << c.time;
    // Without a tolerance, one tick is too far away.
    EXPECT_EQ(node->IsKey(Seconds(1) + KTime(1), nullptr, xy), KFCurveNode::eNoKey);
}

TEST(CurveNodeKeys, FindsNextPreviousFirstAndLastKeyTimes)
{
    // X has keys at 1 and 2 s, Y at 1 and 3 s, and Z at 5 s.
    const NodePtr node = MakeTranslation();
    // In layer 1, X has another key, at 4 s.
    node->CreateLayerAt(1);
    const double value = 0;
    node->LayerGet()->Get(0)->KeyAdd(Seconds(4), &value);

    // Collects the times of all keys: starts at 0 s, and asks for the next key until there is none.
    const auto walk = [&](bool layers) {
        std::vector<double> times;
        KTime time = Seconds(0);
        for (KTime next; (next = node->GetNextKeyTime(time, nullptr, layers)) != time; time = next)
            times.push_back(next.GetSecondDouble());
        return times;
    };
    EXPECT_THAT(walk(false), ElementsAre(1, 2, 3, 5));
    EXPECT_THAT(walk(true), ElementsAre(1, 2, 3, 4, 5));
    EXPECT_EQ(node->GetPrevKeyTime(Seconds(9)), Seconds(5));
    EXPECT_EQ(node->GetPrevKeyTime(Seconds(5)), Seconds(3));
    EXPECT_EQ(node->GetPrevKeyTime(Seconds(1)), Seconds(1));  // There is no earlier key.

    EXPECT_EQ(node->GetFirstKeyTime(), Seconds(1));
    EXPECT_EQ(node->GetLastKeyTime(), Seconds(5));
    const bool xOnly[] = {true, false, false, false};
    EXPECT_EQ(node->GetLastKeyTime(xOnly), Seconds(2));
    EXPECT_EQ(node->GetLastKeyTime(xOnly, true), Seconds(4));

    // GetAnimationInterval extends a time span to all keys.
    KTime start = Seconds(2), stop = Seconds(3);
    EXPECT_TRUE(node->GetAnimationInterval(start, stop));
    EXPECT_EQ(start, Seconds(1));
    EXPECT_EQ(stop, Seconds(5));
}

TEST(CurveNodeKeys, KeyGetCountReturnsNumberOfKeysAndCurves)
{
    // X and Y have 2 keys each, and Z has 1. The layer has 1 key for each channel.
    const NodePtr node = MakeTranslation();
    node->CreateLayerAt(1);
    const double values[3] = {};
    node->LayerGet()->KeyAdd(Seconds(4), values);
    EXPECT_EQ(node->KeyGetCount(), 5);
    // With `true`, the result includes layers.
    EXPECT_EQ(node->KeyGetCount(true), 8);
    EXPECT_EQ(node->KeyGetCountOnChild(0), 3);  // The keys of X, including the layer.

    // `smallest` and `largest` are the smallest and the largest number of keys in a curve.
    int curves, total, smallest, largest;
    node->KeyGetCount(curves, total, smallest, largest);
    EXPECT_THAT((std::vector{curves, total, smallest, largest}), ElementsAre(3, 5, 1, 2));

    // A node without curves.
    KFCurveNode empty("empty", "", nullptr);
    empty.KeyGetCount(curves, total, smallest, largest);
    EXPECT_THAT((std::vector{curves, total, smallest, largest}), ElementsAre(0, 0, INT_MAX, INT_MIN));
}

TEST(CurveNodeKeys, NodeWithoutCurvesHasNoTimeSpanAndNoNextKey)
{
    KFCurveNode empty("empty", "", nullptr);
    KTime start, stop;
    empty.GetTimeSpan(start, stop);
    EXPECT_EQ(start, KFCURVE_INFINITE_TIME);
    EXPECT_EQ(stop, KFCURVE_MINUS_INFINITE_TIME);
    EXPECT_EQ(empty.GetNextKeyTime(Seconds(3)), Seconds(3));
}

TEST(CurveNodeKeys, DeleteKeyRemovesKeysAtTimeAndDeleteRemovesKeysBetweenTimes)
{
    // X has keys at 1 and 2 s, Y at 1 and 3 s, and Z at 5 s.
    const NodePtr node = MakeTranslation();
    // There is no key one tick after 1 s.
    EXPECT_FALSE(node->DeleteKey(Seconds(1) + KTime(1)));
    EXPECT_TRUE(node->DeleteKey(Seconds(1)));
    EXPECT_EQ(node->KeyGetCount(), 3);
    node->Delete(Seconds(2), Seconds(5));  // Keeps the keys at 2 and 5 s.
    EXPECT_EQ(node->KeyGetCount(), 2);
}

TEST(CurveNodeKeys, UserLockPreventsChangesOfExtrapolationUnlessIgnoredOrRemoved)
{
    const NodePtr node = MakeNode(KDataTypeNumber::DataType);
    node->UserLockAdd();
    EXPECT_FALSE(node->SetPreExtrapolation(KFCURVE_EXTRAP_MIRROR));
    EXPECT_EQ(node->FCurveGet()->GetPreExtrapolation(), uint32_t(KFCURVE_EXTRAP_CONSTANT));
    // If the second argument is false, the lock is ignored.
    EXPECT_TRUE(node->SetPreExtrapolation(KFCURVE_EXTRAP_MIRROR, false));
    node->UserLockRemove();
    EXPECT_TRUE(node->SetPostExtrapolationCount(3));
    EXPECT_EQ(node->FCurveGet()->GetPostExtrapolationCount(), 3u);
}

TEST(CurveNodeKeys, KeyAppendWithContinuousRotationAvoidsJumpsOfAngles)
{
    for (const int order : kEulerOrders) {
        CurveMaker maker(unsigned(order) + 1);
        const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
        node->SetRotationOrder(order);
        // A steady rotation. Its angles jump by 180 or 360 degrees from time to time.
        for (int i = 0; i < 40; ++i) {
            double matrix[16], angles[3];
            KgeSetIdentity(matrix);
            KgeEulerXYZToMatrix(matrix, i * 20, i * 7, 0);
            KgeMatrixToAngles(angles, matrix, order);
            // The last argument requests a continuous rotation. The key gets other angles if necessary, but
            // the same rotation.
            EXPECT_EQ(node->KeyAppend(Seconds(i), angles, true), angles + 3);
            EXPECT_TRUE(ToRotation(Evaluate(*node, i), order).isApprox(ToRotation(angles, order), 1e-4));
            for (int c = 0; i > 0 && c < 3; ++c) {
                const KFCurve& curve = *node->Get(c)->FCurveGet();
                EXPECT_LT(std::abs(curve.KeyGetValue(i) - curve.KeyGetValue(i - 1)), 100)
                    << order << " " << i;
            }
        }
    }
}

TEST(CurveNodeKeys, GetContinuousOffsetBringsAnglesNearReference)
{
    // With the offsets, each angle is at most 180 degrees from its reference. The rotation stays the same.
    CurveMaker maker(3);
    int others = 0;  // How often the function returns true.
    for (const int order : kEulerOrders) {
        const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
        node->SetRotationOrder(order);
        const int middle = KmEulerAxis[order][1];
        for (int i = 0; i < 200; ++i) {
            double angles[3], reference[3], offset[3];
            for (int c = 0; c < 3; ++c) {
                angles[c] = maker.Get(-900, 900);
                reference[c] = maker.Get(-900, 900);
            }
            const bool isOther = node->GetContinuousOffset(offset, angles, reference);
            others += isOther;
            double moved[3];
            for (int c = 0; c < 3; ++c) {
                // If the function returns true, the middle angle is negated before its offset is added.
                moved[c] = isOther && c == middle ? offset[c] - angles[c] : offset[c] + angles[c];
                EXPECT_LE(std::abs(moved[c] - reference[c]), 180 + 1e-6);
            }
            EXPECT_TRUE(ToRotation(moved, order).isApprox(ToRotation(angles, order), 1e-6)) << order;
        }
    }
    EXPECT_GT(others, 100);

    // For spheric angles, the function only adds full turns, and returns false.
    const NodePtr spheric = MakeNode(KDataTypeLclRotation::DataType);
    spheric->SetRotationOrder(eKgeSphericXYZ);
    const double angles[] = {10, 170, -170}, reference[] = {700, -170, 170};
    double offset[3];
    EXPECT_FALSE(spheric->GetContinuousOffset(offset, angles, reference));
    EXPECT_THAT(offset, testing::ElementsAre(720, -360, 360));
}

TEST(CurveNodeKeys, ReplaceCopiesRotationsOfTimeSpanInEveryEulerOrder)
{
    CurveMaker maker(4);
    for (const int order : kEulerOrders) {
        for (int i = 0; i < 50; ++i) {
            const NodePtr node = MakeRotation(maker, order, 10, 0);
            const NodePtr old(node->Copy());
            const NodePtr source = MakeRotation(maker, order, 4, 20);
            // Replace the keys from 3 to 6 s with those of the source from 20 to 23 s, moved by -17 s.
            node->Replace(source.get(), Seconds(20), Seconds(23), true, true, Seconds(-17));

            const auto isSame = [&](double time, KFCurveNode& other, double otherTime) {
                return ToRotation(Evaluate(*node, time), order)
                    .isApprox(ToRotation(Evaluate(other, otherTime), order), 1e-3);
            };
            // The rotation changes from 3 to 6 s, and can also change up to the adjacent keys at 2 and 7 s.
            for (double time = 0; time < 9; time += 0.23) {
                if (time >= 3 && time <= 6) {
                    EXPECT_TRUE(isSame(time, *source, time + 17)) << order << " " << time;
                } else if (time <= 2 || time >= 7) {
                    EXPECT_TRUE(isSame(time, *old, time)) << order << " " << time;
                }
            }
            // At the start of the span, no angle jumps by more than half a turn.
            const std::vector<double> before = Evaluate(*old, 3), after = Evaluate(*node, 3);
            for (size_t c = 0; c < 3; ++c) EXPECT_LE(std::abs(before[c] - after[c]), 180 + 1e-3);
        }
    }
}

TEST(CurveNodeKeys, ReplaceAddsFullTurnsOnlyToTwistOfSphericAngles)
{
    // Spheric angles are a twist and two angles of a swing. Full turns would change the swing, but not the
    // twist.
    const NodePtr node = MakeNode(KDataTypeLclRotation::DataType), source(node->Clone());
    node->SetRotationOrder(eKgeSphericXYZ);
    const double own[] = {700, -170, 170}, copied[] = {10, 170, -170};
    for (const double time : {0.0, 3.0}) node->KeyAdd(Seconds(time), own);
    for (const double time : {1.0, 2.0}) source->KeyAdd(Seconds(time), copied);
    node->Replace(source.get(), Seconds(1), Seconds(2));
    // The twist is the first angle. It changes from 10 to 730, which is near the old 700.
    EXPECT_THAT(Evaluate(*node, 1), ElementsAre(730, 170, -170));
    EXPECT_THAT(Evaluate(*node, 3), ElementsAre(700, -170, 170));
}

TEST(CurveNodeKeys, ReplaceScalesCopiedQuaternionsToOldLength)
{
    for (const double length : {2.0, 0.0}) {
        const NodePtr node = MakeQuaternionNode(), source = MakeQuaternionNode();
        const double own[] = {0, 0, 0, length}, copied[] = {0.5, 0.5, 0.5, 0.5};
        node->SetValue(own);
        for (const double time : {1.0, 2.0}) source->KeyAdd(Seconds(time), copied);
        node->Replace(source.get());
        // The copied quaternion has the length 1. With the length 2, its components are 1 instead of 0.5. If
        // the old length is 0, the copy isn't scaled.
        EXPECT_THAT(EvaluateLayer(*node, 2, 0), testing::Each(length > 0 ? 1 : 0.5));
    }
}

TEST(CurveNodeKeys, BreakTangentsCopiesCornersOfReferenceCurve)
{
    // Both curves have the values 0, 10 and 0. The reference is linear, so it has a corner at 1 s, where the
    // other curve is smooth.
    const NodePtr node = MakeNode(KDataTypeNumber::DataType), reference = MakeNode(KDataTypeNumber::DataType);
    for (const double time : {0.0, 1.0, 2.0}) {
        const double value = time == 1 ? 10 : 0;
        node->KeyAdd(Seconds(time), &value);
        reference->KeyAdd(Seconds(time), &value);
        reference->FCurveGet()->KeySetInterpolation(int(time), KFCURVE_INTERP_LINEAR);
    }
    KFCurve& curve = *node->FCurveGet();
    // These calls have no effect: the first has no time step, the second no reference, and the reference of
    // the third has other channels.
    KFCURVE_BreakTangents(node.get(), reference.get(), KTime(0), 1);
    KFCURVE_BreakTangents(node.get(), nullptr, Seconds(0.01), 1);
    KFCURVE_BreakTangents(node.get(), MakeTranslation().get(), Seconds(0.01), 1);
    EXPECT_EQ(curve.KeyGetTangeantMode(1), uint32_t(KFCURVE_TAN_AUTO));

    KFCURVE_BreakTangents(node.get(), reference.get(), Seconds(0.01), 1);
    EXPECT_EQ(curve.KeyGetTangeantMode(1), uint32_t(KFCURVE_TAN_USER_BREAK));
    EXPECT_NEAR(curve.KeyGetLeftDerivative(1), 10, 0.01);
    EXPECT_NEAR(curve.KeyGetRightDerivative(1), -10, 0.01);
}

TEST(CurveNodeKeys, IsAllSameInterpolationChecksAllKeysOfNode)
{
    const NodePtr node = MakeTranslation();
    // All keys are cubic.
    EXPECT_TRUE(KFCURVE_IsAllSameInterpolation(node.get(), KFCURVE_INTERP_CUBIC));
    EXPECT_FALSE(KFCURVE_IsAllSameInterpolation(node.get(), KFCURVE_INTERP_CONSTANT));
    // Add a layer with a linear key.
    node->CreateLayerAt(1);
    const double values[3] = {};
    node->LayerGet()->KeyAdd(Seconds(4), values);
    node->LayerGet()->Get(2)->FCurveGet()->KeySetInterpolation(0, KFCURVE_INTERP_LINEAR);
    EXPECT_TRUE(KFCURVE_IsAllSameInterpolation(node.get(), KFCURVE_INTERP_CUBIC));
    EXPECT_FALSE(KFCURVE_IsAllSameInterpolation(node.get(), KFCURVE_INTERP_CUBIC, true));  // With layers.
    // A node without keys. 0xE includes every interpolation.
    EXPECT_FALSE(KFCURVE_IsAllSameInterpolation(MakeNode(KDataTypeNumber::DataType).get(), 0xE));
}

TEST(CurveNodeKeys, LookLikeSampledDataRequiresEvenlySpacedKeys)
{
    const NodePtr node = MakeNode(KDataTypeNumber::DataType);
    // There is a key each 0.1 s.
    for (int i = 0; i < 5; ++i) {
        const double value = i;
        node->KeyAppend(Seconds(i * 0.1), &value);
    }
    // The argument is the longest permitted time between keys.
    EXPECT_TRUE(node->LookLikeSampledData(Seconds(0.2)));
    EXPECT_FALSE(node->LookLikeSampledData(Seconds(0.05)));
    // Move a key, so that the keys aren't evenly spaced anymore.
    node->FCurveGet()->KeyIncTime(2, Seconds(0.01));
    EXPECT_FALSE(node->LookLikeSampledData(Seconds(0.2)));
}
