#include "zemfilesdk/animation/rotation_filter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>

#include "tests/animation/curve_node_helpers.h"
#include "tests/animation/filter_helpers.h"
#include "zemfilesdk/animation/curve_settings.h"
#include "zemfilesdk/animation/gimbal_killer.h"
#include "zemfilesdk/animation/unroll.h"
#include "zemfilesdk/math/kernel_types.h"

using namespace zemsdk_vq_infra;

namespace {

using Triples = std::vector<std::array<float, 3>>;

KFCurve& GetCurve(const NodePtr& node, int axis)
{
    return *node->Get(axis)->FCurveGet();
}

NodePtr MakeRotation(const Triples& triples, int order = 0, double period = 1,
                     uint32_t tangentMode = KFCURVE_TAN_AUTO)
{
    NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
    node->SetRotationOrder(order);
    for (size_t key = 0; key < triples.size(); ++key) {
        for (int axis = 0; axis < 3; ++axis) {
            AddKeys(GetCurve(node, axis), {{double(key) * period, triples[key][size_t(axis)]}},
                    KFCURVE_INTERP_CUBIC, tangentMode);
        }
    }
    return node;
}

Triples GetTriples(const NodePtr& node)
{
    Triples triples;
    for (int key = 0; key < GetCurve(node, 0).KeyGetCount(); ++key) {
        triples.push_back({GetCurve(node, 0).KeyGetValue(key), GetCurve(node, 1).KeyGetValue(key),
                           GetCurve(node, 2).KeyGetValue(key)});
    }
    return triples;
}

double GetDegreesBetween(const NodePtr& a, const NodePtr& b, KTime time)
{
    const auto getRotation = [time](const NodePtr& node) {
        return ToRotation(Collect([&](double* out) { return node->Evaluate(out, time); }),
                          node->GetRotationOrder());
    };
    return Eigen::AngleAxisd(getRotation(a) * getRotation(b).transpose()).angle() * 180 / EIGEN_PI;
}

// Applies a filter to random rotations. Checks that the rotation stays the same at all old keys and outside
// the time span of the filter, and that a second run changes nothing.
void CheckOnRandomCurves(KFCurveFilter& filter)
{
    CurveMaker maker(6);
    for (int run = 0; run < 540; ++run) {
        const bool hasSpan = run / 6 % 3 != 0;
        const EKeyMix mix = run / 18 % 2 ? eMostlyTCB : eEveryKind;
        const NodePtr old = MakeRotation({}, kEulerOrders[run % 6]);
        for (int axis = 0; axis < 3; ++axis) {
            AddRandomKeys(maker, GetCurve(old, axis), 8, mix);
            GetCurve(old, axis).KeyScaleValue(false, 40);
        }
        const NodePtr node(old->Clone());
        filter.Reset();
        if (hasSpan) {
            const auto [start, stop] = MakeRandomSpan(maker, GetCurve(old, 0));
            filter.SetStartTime(start);
            filter.SetStopTime(stop);
        }
        ASSERT_TRUE(filter.Apply(*node));
        const NodePtr again(node->Clone());
        ASSERT_TRUE(filter.Apply(*again));

        // The filters start and stop at the last keys at or before their times. The keys of all three curves
        // count.
        std::vector<KTime> times;
        for (int axis = 0; axis < 3; ++axis) {
            for (const int64_t ticks : GetKeyTicks(GetCurve(old, axis))) times.emplace_back(ticks);
        }
        std::sort(times.begin(), times.end());
        const auto getKeyTime = [&](KTime time) {
            return *(std::upper_bound(times.begin() + 1, times.end(), time) - 1);
        };
        const KTime first = getKeyTime(filter.GetStartTime()), last = getKeyTime(filter.GetStopTime());
        for (KTime time = times.front(), end = times.back(); time < end; time += Seconds(0.13)) {
            if (time < first || time > last) times.push_back(time);
        }
        for (const KTime time : times) {
            bool isCut = false;
            for (int axis = 0; axis < 3 && (time < first || time > last); ++axis)
                isCut |= IsInCutWeightedSegment(GetCurve(old, axis), time < first ? first : last, time);
            ASSERT_LT(GetDegreesBetween(node, old, time), isCut ? 0.16 : 0.001)
                << run << " " << time.GetSecondDouble();
        }

        for (int axis = 0; axis < 3; ++axis) {
            ASSERT_EQ(GetKeyTicks(GetCurve(again, axis)), GetKeyTicks(GetCurve(node, axis))) << run;
            EXPECT_THAT(GetKeyValues(GetCurve(again, axis)),
                        testing::Pointwise(testing::FloatNear(0.001f), GetKeyValues(GetCurve(node, axis))))
                << run;
        }
    }
}

}  // namespace

TEST(Unroll, SelectsAnglesNearestToPreviousKey)
{
    // `before` and `after` contain the X, Y and Z angles of keys that are one second apart. The filter is
    // applied from `start` to `stop`, in seconds. The first key of the curve gets the angles nearest to 0.
    // The rotation order 0 is XYZ.
    const struct {
        int order;
        double start, stop;
        Triples before, after;
    } cases[] = {
        {0, 0, 9, {{170, 0, 0}, {-170, 0, 0}}, {{170, 0, 0}, {190, 0, 0}}},
        {0, 0, 9, {{0, 0, 361}, {0, 0, 2}}, {{0, 0, 1}, {0, 0, 2}}},
        // Starts at the second key, which stays unchanged.
        {0, 1, 9, {{0, 0, 0}, {0, 0, 361}, {0, 0, 2}}, {{0, 0, 0}, {0, 0, 361}, {0, 0, 362}}},
        // Different angles for the same rotation.
        {0, 0, 9, {{0, 0, 0}, {180, 10, 180}}, {{0, 0, 0}, {0, 170, 0}}},
        // Only one key in the time span.
        {0, 0, 0.5, {{0, 0, 361}, {0, 0, 2}}, {{0, 0, 361}, {0, 0, 2}}},
        // Later keys move by the same angle as the last key in the time span.
        {0, 0, 1, {{170, 0, 0}, {-170, 0, 0}, {500, 0, 0}}, {{170, 0, 0}, {190, 0, 0}, {860, 0, 0}}},
        // In the order XYX (1), only whole turns are removed. Spheric angles (12) stay unchanged.
        {1, 0, 9, {{0, 0, 0}, {170, 370, 170}}, {{0, 0, 0}, {170, 10, 170}}},
        {12, 0, 9, {{170, 0, 0}, {-170, 0, 0}}, {{170, 0, 0}, {-170, 0, 0}}},
    };
    for (const auto& c : cases) {
        for (const bool asNode : {true, false}) {
            const NodePtr node = MakeRotation(c.before, c.order);
            KFCurve* curves[] = {&GetCurve(node, 0), &GetCurve(node, 1), &GetCurve(node, 2)};
            KFCurveFilterUnroll filter;
            filter.SetRotationOrder(asNode ? 4 : c.order);  // Ignored for a node: it has its own order.
            filter.SetStartTime(Seconds(c.start));
            filter.SetStopTime(Seconds(c.stop));
            EXPECT_TRUE(asNode ? filter.Apply(*node) : filter.Apply(curves, 3));
            EXPECT_EQ(GetTriples(node), c.after) << &c - cases;
        }
    }
}

TEST(Unroll, ReplacingAnglesNegatesSlopesOfMiddleAngle)
{
    // (180, 80, 180) becomes (0, 100, 0), which is the same rotation. So the Y angle is subtracted from 180,
    // and its slopes change their sign.
    const NodePtr node = MakeRotation({{0, 60, 0}, {180, 80, 180}, {180, 60, 180}}, 0, 1, KFCURVE_TAN_USER);
    GetCurve(node, 1).KeySetLeftDerivative(1, -20);
    ASSERT_TRUE(KFCurveFilterUnroll().Apply(*node));
    EXPECT_EQ(GetKeyValues(GetCurve(node, 1)), (std::vector<float>{60, 100, 120}));
    EXPECT_EQ(GetCurve(node, 1).KeyGetLeftDerivative(1), 20);
    EXPECT_EQ(GetCurve(node, 1).KeyGetRightDerivative(1), 20);
}

TEST(Unroll, SetTestForPathIgnoresPreviousKeysWithLowQuality)
{
    // `InterpolationQualityFactor` returns about 1 if interpolated angles follow the shortest path between
    // two keys, and less if they take a detour. It returns 100 if the angles are equal.
    EXPECT_EQ(KFCurveFilterUnroll::InterpolationQualityFactor({1, 2, 3}, {1, 2, 3}), 100);
    EXPECT_NEAR(KFCurveFilterUnroll::InterpolationQualityFactor({0, 0, 10}, {0, 0, 70}), 1, 1e-9);
    for (const bool test : {false, true}) {
        // Near gimbal lock, the X and the Z rotation almost cancel each other out. So interpolated angles
        // between the first two keys take a detour, and the second key has a low quality.
        //
        // The third key usually gets the angles nearest to the second key. With `SetTestForPath`, it gets
        // those nearest to the first key.
        const NodePtr node = MakeRotation({{0, 85, 0}, {80, 85, 80}, {130, 85, 130}});
        KFCurveFilterUnroll filter;
        filter.SetTestForPath(test);
        ASSERT_TRUE(filter.Apply(*node));
        EXPECT_EQ(GetCurve(node, 0).KeyGetValue(2), test ? -50 : 130);
    }
}

TEST(Unroll, KeepsRotationsOfRandomCurves)
{
    KFCurveFilterUnroll filter;
    // Filters random rotations. At the old keys, and outside the time span of the filter, the rotation must
    // stay the same. A second run must change nothing.
    CheckOnRandomCurves(filter);
}

TEST(GimbalKiller, KeepsRotationsOfRandomCurves)
{
    KFCurveFilterGimbleKiller filter;
    // Filters random rotations. At the old keys, and outside the time span of the filter, the rotation must
    // stay the same. A second run must change nothing.
    CheckOnRandomCurves(filter);
}

TEST(GimbalKiller, AddsAutomaticKeysBetweenDistantAngles)
{
    // The filter adds keys until the angles of adjacent keys differ by less than 8.7 degrees. All keys after
    // the first get automatic tangents.
    const NodePtr node = MakeRotation({{0, 0, 0}, {0, 0, 90}}, 0, 1, KFCURVE_TAN_USER);
    KFCurve* curves[] = {&GetCurve(node, 0), &GetCurve(node, 1), &GetCurve(node, 2)};
    KFCurve& z = *curves[2];
    // The automatic tangents must not depend on this slope.
    z.KeySetLeftDerivative(1, 900);
    ASSERT_TRUE(KFCurveFilterGimbleKiller().Apply(curves, 3));
    ASSERT_EQ(z.KeyGetCount(), 16);
    // Of the steps 1/2, 1/4, 1/8 and so on, 1/16 is the first with less than 8.7 degrees.
    EXPECT_EQ(z.KeyGetTime(1), Seconds(0.0625));
    EXPECT_NEAR(z.KeyGetValue(1), 5.1552, 1e-4);
    EXPECT_NEAR(z.KeyGetTime(14).GetSecondDouble(), 0.926871, 1e-6);
    EXPECT_NEAR(z.KeyGetValue(14), 83.1315, 1e-4);
    for (int key = 1; key < 16; ++key) EXPECT_TRUE(z.IsKeyInterpolationPureCubicAuto(key)) << key;
}

TEST(GimbalKiller, AddedKeysFollowShortestRotationInAllEulerOrders)
{
    for (const int order : kEulerOrders) {
        const NodePtr old = MakeRotation({{10, 70, -40}, {150, -20, 95}}, order), node(old->Clone());
        ASSERT_TRUE(KFCurveFilterGimbleKiller().Apply(*node));
        const auto get = [order](const std::array<float, 3>& angles) {
            return Eigen::Quaterniond(ToRotation({angles[0], angles[1], angles[2]}, order));
        };
        const Eigen::Quaterniond from = get(GetTriples(old)[0]), to = get(GetTriples(old)[1]);
        EXPECT_GT(node->KeyGetCount(), 30);
        // On the shortest path, the distances to both ends add up to the distance between the ends.
        for (const auto& angles : GetTriples(node)) {
            EXPECT_NEAR(from.angularDistance(get(angles)) + get(angles).angularDistance(to),
                        from.angularDistance(to), 1e-5);
        }
    }
}

TEST(GimbalKiller, AddsNoKeysIfAnglesOrTimesAreClose)
{
    // The keys of the first node are 8 degrees apart, and those of the second 1/1300 second.
    for (const NodePtr& node :
         {MakeRotation({{0, 0, 0}, {0, 0, 8}}), MakeRotation({{0, 0, 0}, {0, 0, 90}}, 0, 1 / 1300.0)}) {
        const Triples before = GetTriples(node);
        ASSERT_TRUE(KFCurveFilterGimbleKiller().Apply(*node));
        EXPECT_EQ(GetTriples(node), before);
    }
}

TEST(RotationFilter, NaNAndInfiniteAnglesDoNotAffectOtherKeys)
{
    KFCurveFilterUnroll unroll;
    KFCurveFilterGimbleKiller killer;
    for (KFCurveFilter* filter : std::initializer_list<KFCurveFilter*>{&unroll, &killer}) {
        for (const float bad : {NAN, INFINITY}) {
            // The third key has an invalid X angle. Only the Z angle of the second key changes, from 362 to 2
            // degrees.
            const NodePtr node = MakeRotation({{0, 0, 0}, {0, 0, 362}, {bad, 5, 0}, {0, 0, 40}, {0, 0, 41}});
            filter->SetStopTime(Seconds(std::isnan(bad) ? 2 : 9));
            ASSERT_TRUE(filter->Apply(*node));
            EXPECT_EQ(GetKeyValues(GetCurve(node, 2)), (std::vector<float>{0, 2, 0, 40, 41}));
            EXPECT_EQ(GetCurve(node, 0).KeyGetValue(3), 0);
        }
    }
}

TEST(RotationFilter, FailsWithoutThreeRotationCurvesWithKeys)
{
    const char* const noRotation = "Unroll Filter, Works only on rotation CurveNodes.";
    // `spoil` deletes a channel, makes the node something other than a rotation, or deletes a curve or all
    // keys.
    const struct {
        void (*spoil)(KFCurveNode&);
        const char *unrollError, *killerError;
    } cases[] = {
        {[](KFCurveNode& n) { n.Delete(2); }, noRotation,
         "Gimble Killer. ioCurveNode does not have 3 childs."},
        {[](KFCurveNode& n) { n.SetLayerType(0); }, noRotation, "Gimble Killer. Not a Rotation node!"},
        {[](KFCurveNode& n) { n.Get(1)->FCurveSet(nullptr); }, noRotation, "Not 3 curve"},
        {[](KFCurveNode& n) { n.Delete(); }, "Unroll Filter, No key to be filtered.", "No key"},
    };
    for (const auto& c : cases) {
        const NodePtr node = MakeRotation({{170, 0, 0}, {-170, 0, 0}});
        c.spoil(*node);
        const KFCurve old(GetCurve(node, 0));
        KFCurveFilterUnroll unroll;
        KFCurveFilterGimbleKiller killer;
        EXPECT_FALSE(unroll.Apply(*node));
        EXPECT_FALSE(killer.Apply(*node));
        EXPECT_STREQ(unroll.GetLastErrorString(), c.unrollError);
        EXPECT_STREQ(killer.GetLastErrorString(), c.killerError);
        EXPECT_TRUE(HaveSameKeys(GetCurve(node, 0), old));
    }

    // Without `KFCurveFilterKeySync`, all curves must have keys at the same times.
    const NodePtr node = MakeRotation({{0, 0, 0}, {90, 0, 0}});
    GetCurve(node, 1).KeyRemove(1);
    KFCurveFilterGimbleKiller killer;
    killer.SetApplyKeySyncFilter(false);
    EXPECT_FALSE(killer.Apply(*node));
    EXPECT_EQ(killer.GetLastErrorID(), KFCurveFilterGimbleKiller::eLeftUnchanged);
}

TEST(RotationFilter, SetRotationFilterToApplySelectsFilter)
{
    const int setting = KFCURVE_GetRotationFilterToApply();
    // No filter, the gimbal killer, the unroll filter, and an unknown value.
    for (const int filter : {0, 1, 2, 3}) {
        const NodePtr node = MakeRotation({{170, 0, 0}, {-170, 0, 0}});
        KFCURVE_SetRotationFilterToApply(filter);
        KFCURVE_ApplyRotationFilter(node.get());
        // Both filters replace -170 degrees with 190, but only the gimbal killer adds keys.
        EXPECT_EQ(GetTriples(node).back()[0], filter == 1 || filter == 2 ? 190 : -170);
        EXPECT_EQ(GetTriples(node).size() > 2, filter == 1);
    }
    KFCURVE_SetRotationFilterToApply(setting);
}
