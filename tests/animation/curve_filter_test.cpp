#include "zemfilesdk/animation/curve_filter.h"

#include <gtest/gtest.h>

#include "tests/animation/curve_node_helpers.h"
#include "tests/animation/filter_helpers.h"

using namespace zemsdk_vq_infra;

namespace {

const char* const kTexts[] = {"First", "Second"};

// Fails for every curve, and records which curves were passed to the filter.
struct RefusingFilter : KFCurveFilter {
    RefusingFilter() : KFCurveFilter("Refusing", kTexts) {}

    using KFCurveFilter::Apply;
    using KFCurveFilter::NeedApply;
    bool Apply(KFCurve& curve) override { return NeedApply(curve); }
    bool NeedApply(KFCurve& curve) override
    {
        seen.push_back(&curve);
        return Fail(1);
    }

    std::vector<KFCurve*> seen;
};

}  // namespace

TEST(CurveFilter, ApplyContinuesAfterFailuresAndFiltersChannelsBeforeNode)
{
    const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
    // The node has a curve of its own, in addition to those of its three channels.
    node->FCurveSet(KFCurveCreate());
    std::vector<KFCurve*> curves = {node->Get(0)->FCurveGet(), node->Get(1)->FCurveGet(),
                                    node->Get(2)->FCurveGet(), node->FCurveGet()};
    RefusingFilter filter;  // Fails for every curve.
    EXPECT_EQ(filter.GetLastErrorID(), -1);
    // Checks which curves were filtered. `Apply` and `NeedApply` return true for nodes and arrays, even if
    // the filter fails for their curves.
    const auto expectSeen = [&](bool result, const std::vector<KFCurve*>& wanted) {
        EXPECT_TRUE(result);
        EXPECT_EQ(std::exchange(filter.seen, {}), wanted);
    };
    expectSeen(filter.Apply(*node, true), curves);
    expectSeen(filter.NeedApply(*node, true), curves);
    // If the second argument is false, the channels aren't filtered.
    expectSeen(filter.Apply(*node, false), {curves[3]});
    expectSeen(filter.NeedApply(*node, false), {curves[3]});
    expectSeen(filter.Apply(curves.data(), 4), curves);
    expectSeen(filter.Apply(curves.data(), -1), {});  // A negative number of curves.

    // The filter fails with the error 1, whose text is "Second". A copy of the filter has the same last
    // error.
    const RefusingFilter copy = filter;
    EXPECT_EQ(copy.GetLastErrorID(), 1);
    EXPECT_STREQ(copy.GetLastErrorString(), "Second");
}

TEST(CurveFilter, GetStartKeyAndGetStopKeyReturnLastKeyAtOrBeforeTime)
{
    KFCurve curve;
    RefusingFilter filter;
    // The curve has no keys yet.
    EXPECT_EQ(filter.GetStartKey(curve), -1);
    EXPECT_EQ(filter.GetStopKey(curve), -1);

    AddKeys(curve, {{1, 0}, {2, 0}, {3, 0}});
    // Each case is a time and the index of the expected key. The first time is before all keys, so the result
    // is the first key.
    const std::pair<KTime, int> cases[] = {
        {Seconds(0), 0}, {Seconds(2) - KTime(1), 0}, {Seconds(2), 1}, {Seconds(2.9), 1}, {Seconds(9), 2}};
    for (const auto& [time, key] : cases) {
        filter.SetStartTime(time);
        filter.SetStopTime(time);
        EXPECT_EQ(filter.GetStartKey(curve), key) << time.Get();
        EXPECT_EQ(filter.GetStopKey(curve), key) << time.Get();
        // `Reset` removes the limits of the time span.
        filter.Reset();
        EXPECT_EQ(filter.GetStartKey(curve), 0);
        EXPECT_EQ(filter.GetStopKey(curve), 2);
    }
}
