#include "zemfilesdk/animation/key_sync.h"

#include <gtest/gtest.h>

#include <set>

#include "tests/animation/curve_node_helpers.h"
#include "tests/animation/filter_helpers.h"

using namespace zemsdk_vq_infra;
using Filter = KFCurveFilterKeySync;

TEST(KeySync, CreatesSameKeysAsKeyInsert)
{
    // Within its time span, the filter adds keys to the curves until all have keys at the same times. The
    // result must be the same as if `KFCurve::KeyInsert` had added the missing keys.
    CurveMaker maker(1);
    for (int round = 0; round < 600; ++round) {
        KFCurve curves[3];
        AddRandomKeys(maker, curves[0], 12);
        AddRandomKeys(maker, curves[1], 30);
        AddRandomKeys(maker, curves[2], round % 7);
        // The numbers 1 to 4 are the extrapolation modes.
        for (KFCurve& curve : curves) {
            curve.SetValue(3);
            curve.SetPreExtrapolation(maker.GetOneOf({1, 2, 3, 4}));
            curve.SetPreExtrapolationCount(5);
            curve.SetPostExtrapolation(maker.GetOneOf({1, 2, 3, 4}));
            curve.SetPostExtrapolationCount(5);
        }
        Filter filter;
        if (round % 2) {
            const RandomSpan span = MakeRandomSpan(maker, curves[0]);
            filter.SetStartTime(span.start);
            filter.SetStopTime(span.stop);
        }
        std::set<KTime> times;
        for (const KFCurve& curve : curves) {
            for (const int64_t ticks : GetKeyTicks(curve)) {
                if (KTime(ticks) >= filter.GetStartTime() && KTime(ticks) <= filter.GetStopTime())
                    times.insert(KTime(ticks));
            }
        }
        const KFCurve old[] = {curves[0], curves[1], curves[2]};

        KFCurve* group[] = {&curves[0], &curves[1], &curves[2]};
        ASSERT_TRUE(filter.Apply(group, 3));
        for (int i = 0; i < 3; ++i) {
            // Inserts the key times of all curves one by one.
            KFCurve wanted(old[i]);
            for (const KTime time : times) wanted.KeySetValue(wanted.KeyInsert(time), old[i].Evaluate(time));
            ASSERT_TRUE(HaveSameKeys(curves[i], wanted)) << round << ", curve " << i;
        }
        // In these rounds, the filter has no time span. So the curves now have all their keys at the same
        // times.
        if (round % 2 == 0) {
            EXPECT_FALSE(filter.NeedApply(group, 3));
        }
    }
}

TEST(KeySync, KeysOneTickApartStaySeparate)
{
    const int64_t far = int64_t(1) << 60;  // A double can't distinguish such times.
    KFCurve a, b;
    for (const int64_t ticks : {-KTime::kInfiniteTicks, far, far + 2}) a.KeyAdd(KTime(ticks));
    for (const int64_t ticks : {far + 1, KTime::kInfiniteTicks}) b.KeyAdd(KTime(ticks));
    KFCurve* group[] = {&a, &b};
    ASSERT_TRUE(Filter().Apply(group, 2));
    EXPECT_EQ(a.KeyGetCount(), 5);
    EXPECT_EQ(GetKeyTicks(a), GetKeyTicks(b));
}

TEST(KeySync, SynchronizesChildCurvesOfNodeWithSingleEvent)
{
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    node->Get(1)->FCurveSet(nullptr);  // Channels without a curve are skipped.
    KFCurve &x = *node->Get(0)->FCurveGet(), &z = *node->Get(2)->FCurveGet();
    AddKeys(x, {{0, 0}, {10, 4}}, KFCURVE_INTERP_LINEAR);
    AddKeys(z, {{5, 7}});
    std::vector<int> events;
    const KFCurveCallback record = [](KFCurve*, KFCurveEvent* event, void* list) {
        static_cast<std::vector<int>*>(list)->push_back(event->GetType());
    };
    x.CallbackRegister(record, &events);

    Filter filter;
    // The error says why the filter is needed: the curves have different numbers of keys.
    EXPECT_TRUE(filter.NeedApply(*node, true));
    EXPECT_EQ(filter.GetLastErrorID(), Filter::eMultipleKeyCount);
    EXPECT_TRUE(filter.Apply(*node, true));
    x.CallbackUnregister(record, &events);
    EXPECT_EQ(GetKeyValues(x), (std::vector<float>{0, 2, 4}));
    EXPECT_EQ(GetKeyValues(z), (std::vector<float>{7, 7, 7}));
    // The event reports an added key, but no removed ones.
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0] & (KFCURVE_EVENT_KEY_ADD | KFCURVE_EVENT_KEY_REMOVE), KFCURVE_EVENT_KEY_ADD);

    EXPECT_FALSE(filter.NeedApply(*node, true));
    // The curves have the same number of keys, but at different times.
    z.KeyIncTime(1, KTime(1));
    EXPECT_TRUE(filter.NeedApply(*node, true));
    EXPECT_EQ(filter.GetLastErrorID(), Filter::eUnsynchedKeys);
}

TEST(KeySync, AcceptsOnlyTwoToTwentyCurves)
{
    // The number of curves, and the id of the expected error. -1 means success.
    const std::pair<int, int> cases[] = {
        {0, Filter::eLeftUnchanged}, {1, Filter::eLeftUnchanged}, {20, -1}, {21, Filter::eTooManyCurves}};
    for (const auto& [count, error] : cases) {
        KFCurve curves[21];
        std::vector<KFCurve*> group;
        for (KFCurve& curve : curves) {
            curve.KeyAdd(Seconds(double(group.size())));
            group.push_back(&curve);
        }
        Filter filter;
        EXPECT_EQ(filter.Apply(group.data(), count), error == -1) << count;
        EXPECT_EQ(filter.GetLastErrorID(), error) << count;
        // Each curve starts with one key, at a time of its own. If the filter succeeds, it also gets keys at
        // the times of the others.
        EXPECT_EQ(curves[0].KeyGetCount(), error == -1 ? count : 1);
        EXPECT_FALSE(filter.Apply(curves[0]));
    }
}
