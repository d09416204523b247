#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <vector>

#include "tests/animation/curve_helpers.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

/// Appends keys with user tangents at the given seconds. The value of each key is its time in seconds. All
/// tangents have the given slope.
void Fill(KFCurve& curve, std::initializer_list<double> seconds, float slope = 0.0f)
{
    for (const double s : seconds) {
        const int index = curve.KeyAppendFast(Seconds(s), float(s));
        curve.KeySetTangeantMode(index, KFCURVE_TAN_USER);
        curve.KeySetDataFloat(index, eRightDerivative, slope);
        curve.KeySetDataFloat(index, eNextLeftDerivative, slope);
    }
}

}  // namespace

TEST(CurveEditing, KeysStaySortedByTimeAfterRandomAdditionsAndRemovals)
{
    // Make the same changes to a curve and to a sorted map. The map contains the value of each key by its
    // time in ticks.
    CurveMaker maker(1);
    const uint32_t memory = KFCurve::GetRecordingMemory();
    KFCurve curve;
    std::map<int64_t, float> expected;
    // Returns the key at a fraction of the map: 0 is the first key, and 0.5 the middle one.
    const auto keyAt = [&](double part) {
        return std::next(expected.begin(), int64_t(part * double(expected.size())));
    };
    for (int i = 0; i < 3000; ++i) {
        const KTime time(int64_t(maker.Get(0, 5000)));
        const float value = float(i);
        // 90% of the changes add or replace a key, 8.5% remove a key, and the others remove the keys between
        // two times.
        const double choice = maker.Get(0, 100);
        if (choice < 90 || expected.empty()) {
            KFCurveKey key;
            key.Set(KTime(), value, KFCURVE_INTERP_LINEAR, 0);
            const int index = curve.KeyAdd(time, key);
            expected[time.Get()] = value;
            ASSERT_EQ(index, std::distance(expected.begin(), expected.find(time.Get())));
        } else if (choice < 98.5) {
            const auto removed = keyAt(maker.Get(0, 1));
            EXPECT_TRUE(curve.KeyRemove(int(std::distance(expected.begin(), removed))));
            expected.erase(removed);
        } else {
            const int64_t stop = time.Get() + int64_t(maker.Get(0, 800));
            EXPECT_TRUE(curve.Delete(time, KTime(stop)));
            expected.erase(expected.upper_bound(time.Get()), expected.lower_bound(stop));
        }
        ASSERT_EQ(curve.KeyGetCount(), int(expected.size()));
    }
    int index = 0;
    for (const auto& [ticks, value] : expected) {
        EXPECT_EQ(curve.KeyGetTime(index), KTime(ticks));
        EXPECT_EQ(curve.KeyGetValue(index++), value);
    }
    // Clearing the curve frees the memory of its keys.
    curve.KeyClear();
    EXPECT_EQ(KFCurve::GetRecordingMemory(), memory);
}

TEST(CurveEditing, KeySetRejectsTimeThatIsNotBetweenAdjacentKeys)
{
    KFCurve curve;
    Fill(curve, {1, 2, 3});
    // The key with the index 1 is at 2 s, between the keys at 1 and 3 s.
    KFCurveKey key = curve.KeyGet(1);
    for (const double time : {1.0, 3.0, 0.5, 4.0}) {
        key.SetTime(Seconds(time));
        EXPECT_FALSE(curve.KeySet(1, key)) << time;
    }
    EXPECT_EQ(curve.KeyGetTime(1), Seconds(2));
    key.SetTime(Seconds(2.9));
    EXPECT_TRUE(curve.KeySet(1, key));
    // `KeyRemove` returns false if there is no key with this index.
    EXPECT_FALSE(curve.KeyRemove(3));
    EXPECT_FALSE(curve.KeyRemove(-1));
}

TEST(CurveEditing, CurveKeepsValueOfFirstKeyAfterAllKeysAreRemoved)
{
    KFCurve curve;
    // There are no keys yet, so there is nothing to delete.
    EXPECT_FALSE(curve.Delete(0, 0));
    Fill(curve, {4, 5, 6});  // Keys at 4, 5 and 6 s. Their values are 4, 5 and 6 too.
    // Delete the keys with the indexes 1 and 2, and then the first key.
    curve.Delete(1, 2);
    EXPECT_TRUE(curve.KeyRemove(0));
    EXPECT_EQ(curve.Evaluate(Seconds(9)), 4.0f);
    // Delete both keys in a single call.
    Fill(curve, {7, 8});
    curve.Delete(KFCURVE_MINUS_INFINITE_TIME, KFCURVE_INFINITE_TIME);
    EXPECT_EQ(curve.KeyGetCount(), 0);
    EXPECT_EQ(curve.Evaluate(Seconds(9)), 7.0f);
}

TEST(CurveEditing, DeleteIgnoresIndexesOutOfRange)
{
    // `Delete` removes the keys from the index `first` to the index `last`, including both.
    const struct {
        int first, last;
        std::vector<float> left;  // The values of the remaining keys.
    } cases[] = {
        {1, 9, {0}}, {0, 9, {}}, {-4, 0, {1, 2}}, {-4, 9, {}}, {3, 9, {0, 1, 2}}, {-4, -1, {0, 1, 2}},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        Fill(curve, {0, 1, 2});  // Three keys with these values.
        curve.Delete(c.first, c.last);
        EXPECT_EQ(GetKeyValues(curve), c.left) << c.first << ' ' << c.last;
    }
}

TEST(CurveEditing, DeleteRemovesKeysBetweenStartAndStopButNotAtTheseTimes)
{
    const struct {
        double start, stop;
        std::vector<float> left;  // The values of the remaining keys.
    } cases[] = {
        {1, 3, {0, 1, 3}},        {0.5, 3.5, {0}},   {-1, 0, {0, 1, 2, 3}},
        {1.2, 1.8, {0, 1, 2, 3}}, {2, 9, {0, 1, 2}},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        Fill(curve, {0, 1, 2, 3});  // The value of each key is its time in seconds.
        EXPECT_TRUE(curve.Delete(Seconds(c.start), Seconds(c.stop)));
        EXPECT_EQ(GetKeyValues(curve), c.left) << c.start << ' ' << c.stop;
    }
}

TEST(CurveEditing, KeysKeepTheirSlopesWhenAnyKeyIsRemovedOrMoved)
{
    // Checks that each key has the same slope on both sides. The first key has no left slope, and the last
    // key has no right slope.
    const auto expectSlopes = [](const KFCurve& curve, std::initializer_list<float> slopes) {
        int index = 0;
        for (const float slope : slopes) {
            if (index > 0) {
                EXPECT_EQ(curve.KeyGetLeftDerivative(index), slope) << index;
            }
            if (index + 1 < curve.KeyGetCount()) {
                EXPECT_EQ(curve.KeyGetRightDerivative(index), slope) << index;
            }
            ++index;
        }
        EXPECT_EQ(index, curve.KeyGetCount());
    };
    // Gives each key its index as the slope on both sides.
    const auto fill = [](KFCurve& curve) {
        Fill(curve, {0, 1, 2, 3, 4, 5});
        for (int i = 0; i < 6; ++i) {
            curve.KeySetDataFloat(i, eRightDerivative, float(i));
            curve.KeySetLeftDerivative(i, float(i));
        }
    };
    // Each key also stores the left slope of the next key. Removing the key must not change this slope.
    KFCurve removed;
    fill(removed);
    removed.KeyRemove(2);
    expectSlopes(removed, {0, 1, 3, 4, 5});
    removed.Delete(1, 2);
    expectSlopes(removed, {0, 4, 5});

    const struct {
        int index;
        double time;  // Where the key is moved, in seconds.
        int newIndex;
        std::initializer_list<float> slopes;  // The slopes of all keys afterwards.
    } moves[] = {
        {2, 2.5, 2, {0, 1, 2, 3, 4, 5}},      {2, 4.5, 4, {0, 1, 3, 4, 2, 5}},
        {4, 0.5, 1, {0, 4, 1, 2, 3, 5}},      {1, 9, 5, {0, 2, 3, 4, 5, 1}},
        {3, 2.000001, 3, {0, 1, 2, 3, 4, 5}},
    };
    for (const auto& c : moves) {
        KFCurve moved;
        fill(moved);
        EXPECT_EQ(moved.KeyMove(c.index, Seconds(c.time)), c.newIndex);
        EXPECT_EQ(moved.KeyGetTime(c.newIndex), Seconds(c.time));
        expectSlopes(moved, c.slopes);
    }
}

TEST(CurveEditing, KeyMoveToTimeOfAnotherKeyUsesNearbyFreeTime)
{
    // Two keys can't have the same time.
    KFCurve curve;
    Fill(curve, {0, 1, 5});  // Keys at 0, 1 and 5 s. Their values are 0, 1 and 5 too.
    EXPECT_EQ(curve.KeyMove(0, Seconds(5)), 2);
    EXPECT_EQ(curve.KeyGetTime(2), Seconds(5) + KTime(461861));  // 1/100,000 second later.
    EXPECT_THAT(GetKeyValues(curve), ElementsAre(1, 5, 0));

    // No time is later than the infinite time, so the key gets an earlier time.
    curve.KeyAppendFast(KFCURVE_INFINITE_TIME, 9);
    EXPECT_EQ(curve.KeyMove(0, KFCURVE_INFINITE_TIME), 2);
    EXPECT_THAT(GetKeyValues(curve), ElementsAre(5, 0, 1, 9));
}

TEST(CurveEditing, KeyMoveOfShiftsAllKeysOrOnlySelectedOnes)
{
    // Only keys 1 and 2 are selected. They move by `delta` seconds, past other keys if necessary, and 10 is
    // added to their values.
    const struct {
        double delta;
        std::vector<float> values;
    } cases[] = {{0.5, {0, 11, 12, 3, 4}}, {2.5, {0, 3, 11, 4, 12}}, {-1.5, {11, 0, 12, 3, 4}}};
    for (const auto& c : cases) {
        KFCurve curve;
        Fill(curve, {0, 1, 2, 3, 4});
        curve.KeySetSelected(1, true);
        curve.KeySetSelected(2, true);
        curve.KeyMoveOf(true, Seconds(c.delta), 10);
        EXPECT_EQ(GetKeyValues(curve), c.values) << c.delta;
        EXPECT_EQ(curve.KeyGetSelectionCount(), 2);
        for (int i = 1; i < 5; ++i) EXPECT_GT(curve.KeyGetTime(i), curve.KeyGetTime(i - 1));
    }

    // If the first argument is false, `KeyMoveOf` moves all keys.
    KFCurve curve;
    Fill(curve, {0, 1, 2});
    curve.KeyMoveOf(false, Seconds(3), 1);
    EXPECT_EQ(curve.KeyGetTime(0), Seconds(3));
    // `KeyMoveValueTo` sets the value of the selected keys.
    curve.KeySelectAll();
    curve.KeySetSelected(0, false);
    curve.KeyMoveValueTo(true, 7);
    EXPECT_THAT(GetKeyValues(curve), ElementsAre(1, 7, 7));
    curve.KeyUnselectAll();
    EXPECT_EQ(curve.KeyGetSelectionCount(), 0);
}

TEST(CurveEditing, KeyMoveOfAndInsertNeverPutTwoKeysAtInfiniteTime)
{
    // Moving all keys by an infinite time keeps them in order, at different times.
    for (const KTime delta : {KFCURVE_INFINITE_TIME, KFCURVE_MINUS_INFINITE_TIME}) {
        KFCurve curve;
        Fill(curve, {-1, 0, 1});
        curve.KeyMoveOf(false, delta, 0);
        EXPECT_LT(curve.KeyGetTime(0), curve.KeyGetTime(1));
        EXPECT_LT(curve.KeyGetTime(1), curve.KeyGetTime(2));
    }

    KFCurve source, curve;
    Fill(source, {0, 1, 2});
    Fill(curve, {5});
    // Copy three keys, the first of them to 1 s before the infinite time. The other two would both get the
    // infinite time, so only the last one is kept.
    curve.Insert(&source, KFCURVE_INFINITE_TIME - Seconds(1), 0.0f);
    EXPECT_THAT(GetKeyValues(curve), ElementsAre(5, 0, 2));
    EXPECT_EQ(curve.KeyGetTime(2), KFCURVE_INFINITE_TIME);
}

TEST(CurveEditing, KeyScaleValueForAllKeysAlsoScalesDefaultValue)
{
    KFCurve curve;
    Fill(curve, {1, 2}, 3);  // Keys with the values 1 and 2, and the slope 3.
    curve.SetValue(5);       // The default value, which the curve has while there are no keys.
    // The first argument is false, so all keys are scaled.
    curve.KeyScaleValue(false, 2);
    EXPECT_EQ(curve.GetValue(), 10);
    EXPECT_THAT(GetKeyValues(curve), ElementsAre(2, 4));
    EXPECT_EQ(curve.KeyGetRightDerivative(0), 3);
    // If only the selected keys are scaled, the default value and the other key don't change.
    curve.KeySetSelected(1, true);
    curve.KeyScaleValueAndTangeant(true, 2);
    EXPECT_THAT(GetKeyValues(curve), ElementsAre(2, 8));
    EXPECT_EQ(curve.KeyGetRightDerivative(0), 3);
    EXPECT_EQ(curve.GetValue(), 10);
}

TEST(CurveEditing, InsertCopiesKeysOfAnotherCurveStartingAtGivenTime)
{
    // `Fill` adds keys whose values are their times in seconds. Its last argument is their slope. The copies
    // keep their values, so these show where each key is afterwards.
    KFCurve source;
    Fill(source, {10, 11, 12}, 2);
    const struct {
        double time;
        std::vector<float> values;
        int firstIndex;  // The index of the first copy.
    } cases[] = {
        {0.5, {0, 10, 1, 11, 2, 12}, 1},
        {1, {0, 10, 11, 12}, 1},  // The copies replace the keys at 1 and 2 s.
        {5, {0, 1, 2, 10, 11, 12}, 3},
        {-9, {10, 11, 12, 0, 1, 2}, 0},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        Fill(curve, {0, 1, 2}, 5);
        curve.Insert(&source, Seconds(c.time), 7.0f);
        EXPECT_EQ(GetKeyValues(curve), c.values) << c.time;
        EXPECT_EQ(curve.KeyGetTime(c.firstIndex), Seconds(c.time));
        for (int i = 1; i < curve.KeyGetCount(); ++i) {
            // The old keys have the slope 5, and the copies 2. The last argument of `Insert`, 7, is the left
            // slope of the first copy.
            const float slope = curve.KeyGetValue(i) < 10 ? 5 : i == c.firstIndex ? 7 : 2;
            EXPECT_EQ(curve.KeyGetLeftDerivative(i), slope) << c.time << ' ' << i;
        }
    }

    // A curve can also be inserted into itself.
    KFCurve curve;
    curve.Insert(&source, Seconds(0), 0.0f);
    curve.Insert(&curve, Seconds(0.5), 0.0f);
    EXPECT_THAT(GetKeyValues(curve), ElementsAre(10, 10, 11, 11, 12, 12));
}

TEST(CurveEditing, CopyIncludesSettingsAndKeysFromStartToStop)
{
    KFCurve source;
    // There is a key each second. Its value is its time.
    for (int i = 0; i < 60; ++i) source.KeyAppendFast(Seconds(i), float(i));
    source.SetValue(3);
    source.SetPostExtrapolation(KFCURVE_EXTRAP_MIRROR);
    source.SetPostExtrapolationCount(4);
    const struct {
        KTime start, stop;
        int count;    // The number of copied keys.
        float first;  // The value of the first copied key.
    } cases[] = {
        {KFCURVE_MINUS_INFINITE_TIME, KFCURVE_INFINITE_TIME, 60, 0},
        {Seconds(10), Seconds(20), 11, 10},
        {Seconds(10.5), KFCURVE_INFINITE_TIME, 49, 11},
        {Seconds(10.1), Seconds(10.9), 0, 0},
    };
    for (const auto& c : cases) {
        const std::unique_ptr<KFCurve> copy(source.Copy(c.start, c.stop));
        ASSERT_EQ(copy->KeyGetCount(), c.count);
        if (c.count > 0) {
            EXPECT_EQ(copy->KeyGetValue(0), c.first);
        }
        EXPECT_EQ(copy->GetValue(), 3);
        EXPECT_EQ(copy->GetPostExtrapolationCount(), 4u);
    }

    KFCurve curve;
    Fill(curve, {1, 2});
    curve.CopyFrom(source, false);  // Copies the settings without the keys.
    EXPECT_EQ(curve.KeyGetCount(), 0);
    EXPECT_EQ(curve.Evaluate(Seconds(1)), 3);
}

TEST(CurveEditing, ReportsKeySpacingTotalKeyCountAndKeysInValueRange)
{
    KFCurve curve;
    // Get the average, shortest and longest time between adjacent keys. Without keys, the average is
    // infinite.
    KTime average, minimum, maximum;
    curve.KeyGetPeriods(average, minimum, maximum);
    EXPECT_EQ(average, KFCURVE_INFINITE_TIME);
    EXPECT_EQ(maximum, KTime(0));

    // These keys are 1 and 3 s apart.
    Fill(curve, {0, 1, 4});
    curve.KeyGetPeriods(average, minimum, maximum);
    EXPECT_EQ(average, Seconds(2));
    EXPECT_EQ(minimum, Seconds(1));
    EXPECT_EQ(maximum, Seconds(3));
    // `KeyGetCountAll` also counts the keys of all repetitions, even if the extrapolation is constant.
    curve.SetPreExtrapolationCount(2);
    curve.SetPostExtrapolationCount(1);
    // Each of the 3 repetitions adds only 2 keys, because adjacent repetitions share a key: 3 + 3 * 2 = 9.
    EXPECT_EQ(curve.KeyGetCountAll(), 9);
    // Find the keys with values from 1 to 4. The first two numbers limit the indexes, and include all keys
    // here.
    KArrayTemplate<int> found;
    curve.ExtractKeysIndex(found, -5, 99, 1, 4);
    ASSERT_EQ(found.GetCount(), 2);
    EXPECT_EQ(found[1], 2);
}

TEST(CurveEditing, GuessWasDataDistinguishesSamplesFromKeysSetByHand)
{
    // The result is 2 for samples at a fixed period, 1 for samples at irregular times, and 0 for keys that
    // were probably set by hand. Without keys, it is 1.
    KFCurve curve;
    const KTime frame(KTime::kSecondTicks / 30);
    EXPECT_EQ(curve.GuessWasData(), 1);
    // Add a key for each frame.
    for (int i = 0; i < 10; ++i) curve.KeyAppendFast(KTime(5) + frame * i, 1);
    KTime start, period;
    EXPECT_EQ(curve.GuessWasData(&start, &period), 2);
    EXPECT_EQ(start, KTime(5));
    EXPECT_EQ(period, frame);
    // This function recognizes samples by their automatic tangents.
    EXPECT_TRUE(curve.NormalsSeemsToComeFromAPlot());
    curve.KeyIncTime(9, KTime(1));
    EXPECT_EQ(curve.GuessWasData(), 2);  // A difference of one tick is ignored.
    curve.KeyIncTime(9, KTime(1));
    EXPECT_EQ(curve.GuessWasData(), 1);
    // All samples of a curve have the same interpolation. If one key differs, the keys were probably set by
    // hand.
    curve.KeySetInterpolation(4, KFCURVE_INTERP_LINEAR);
    EXPECT_EQ(curve.GuessWasData(), 0);
}
