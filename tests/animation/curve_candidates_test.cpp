#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/animation/curve_helpers.h"

using namespace zemsdk_vq_infra;

namespace {

/// Evaluates the curve at 200 times, from one second before the first key to one second after the last key.
std::vector<float> Sample(const KFCurve& curve)
{
    const double start = curve.KeyGetTime(0).GetSecondDouble() - 1;
    const double stop = curve.KeyGetTime(curve.KeyGetCount() - 1).GetSecondDouble() + 1;
    std::vector<float> samples;
    for (int i = 0; i < 200; ++i)
        samples.push_back(curve.Evaluate(Seconds(start + (stop - start) * i / 199)));
    return samples;
}

float GetGreatestDifference(const std::vector<float>& a, const std::vector<float>& b)
{
    float difference = 0;
    for (size_t i = 0; i < a.size(); ++i) difference = std::max(difference, std::abs(a[i] - b[i]));
    return difference;
}

}  // namespace

TEST(CurveCandidates, CandidateKeyWithInsertOptionKeepsShapeOfCurve)
{
    // A candidate is a value for a certain time that isn't a key yet. `CandidateKey` turns it into a key.
    // With `KFCURVE_CANDIDATE_INSERT`, the new key doesn't change the shape of the curve.
    CurveMaker maker(1);
    for (int i = 0; i < 4000; ++i) {
        const bool weighted = i % 2 == 0;
        KFCurve curve;
        for (int k = 0; k < 6; ++k) maker.AddAnyKey(curve, weighted);
        // Clamped tangents are flat if an adjacent key has the same value. Include such keys.
        if (i % 3 == 0) curve.KeySetValue(3, curve.KeyGetValue(2));
        const std::vector<float> before = Sample(curve);

        // Choose a time between two keys. The new key is constant if the key before it is constant, otherwise
        // cubic.
        const int segment = int(maker.Get(0, 5));
        const uint32_t interpolation = curve.KeyGetInterpolation(segment) == KFCURVE_INTERP_CONSTANT
                                           ? KFCURVE_INTERP_CONSTANT
                                           : KFCURVE_INTERP_CUBIC;
        const uint32_t mode = interpolation == KFCURVE_INTERP_CONSTANT
                                  ? maker.GetOneOf({KFCURVE_CONST_HOLD, KFCURVE_CONST_NEXT})
                                  : maker.GetOneOf({KFCURVE_TAN_AUTO, KFCURVE_TAN_AUTO_BREAK,
                                                    KFCURVE_TAN_USER, KFCURVE_TAN_USER_BREAK});
        const KTime start = curve.KeyGetTime(segment);
        const KTime time = start + Seconds((curve.KeyGetTime(segment + 1) - start).GetSecondDouble() *
                                           maker.Get(0.02, 0.98));
        // `CandidateEvaluate` stores the value of the curve, which the new key then gets.
        curve.CandidateEvaluate(time);
        int last = 0;
        ASSERT_TRUE(curve.CandidateKey(&last, interpolation, mode, KFCURVE_CANDIDATE_INSERT));
        EXPECT_EQ(last, segment + 1);
        // Weights are stored in steps of 1/9999, so weighted tangents are less precise.
        EXPECT_LT(GetGreatestDifference(Sample(curve), before), weighted ? 0.01 : 2e-4)
            << i << " segment " << segment << " mode " << std::hex << mode;
    }
}

TEST(CurveCandidates, KeyInsertAndCandidateKeyKeepShapeBetweenKeysWithUserTangents)
{
    CurveMaker maker(2);
    for (int i = 0; i < 500; ++i) {
        KFCurve curve;
        for (int k = 0; k < 4; ++k)
            maker.AddKey(curve, KFCURVE_INTERP_CUBIC,
                         maker.GetOneOf({KFCURVE_TAN_USER, KFCURVE_TAN_USER_BREAK}));
        const std::vector<float> before = Sample(curve);
        const KTime time = Seconds(maker.Get(0.01, 0.99) * curve.KeyGetTime(3).GetSecondDouble());
        // Both functions add a key with the value and the slope that the curve has at this time.
        if (i % 2 == 0) {
            EXPECT_EQ(curve.KeyGetTime(curve.KeyInsert(time)), time);
        } else {
            curve.CandidateEvaluate(time);
            EXPECT_TRUE(curve.CandidateKey());
        }
        EXPECT_EQ(curve.KeyGetCount(), 5);
        EXPECT_LT(GetGreatestDifference(Sample(curve), before), 2e-4) << i;
    }
}

TEST(CurveCandidates, KeyInsertUsesCandidateThatWasSetForSameTime)
{
    // A candidate is a value for a certain time that isn't a key yet. `CandidateSet` sets it. Without this
    // call, `CandidateEvaluate` stores the value of the curve as the candidate.
    KFCurve curve;
    curve.KeyAppendFast(Seconds(0), 1.0f);
    EXPECT_EQ(curve.CandidateEvaluate(Seconds(3)), 1.0);
    EXPECT_TRUE(curve.IsCandidate());
    EXPECT_FALSE(curve.IsCandidateSet());
    // Without `CandidateSet`, the next call evaluates the curve again.
    curve.KeySetValue(0, 2.0f);
    EXPECT_EQ(curve.CandidateEvaluate(Seconds(3)), 2.0);

    curve.CandidateSet(Seconds(3), 0.1);
    EXPECT_EQ(curve.CandidateEvaluate(Seconds(3)), double(0.1f));
    // `KeyInsert` creates a key from the candidate, and discards the candidate.
    EXPECT_EQ(curve.KeyInsert(Seconds(3)), 1);
    EXPECT_EQ(curve.KeyGetValue(1), 0.1f);
    EXPECT_FALSE(curve.IsCandidate());

    // After `CandidateClear`, there is no candidate from which `CandidateKey` could create a key.
    curve.CandidateSet(Seconds(4), 5);
    curve.CandidateClear();
    EXPECT_FALSE(curve.CandidateKey());
    EXPECT_EQ(curve.CandidateGet(), 0.0);
    EXPECT_EQ(curve.KeyGetCount(), 2);
}

TEST(CurveCandidates, CandidateKeyMovesKeyWithinToleranceInsteadOfAddingOne)
{
    // The curve has keys at 0, 1, 2 and 3 s. A key at the time of the candidate gets the new value. If there
    // is none, the nearest key is moved to this time if it is within the tolerance. Otherwise a fifth key is
    // added. Before the first key and after the last one, a key is always added.
    const struct {
        double time, tolerance;  // The tolerance is a fraction of the time between two keys.
        int count, index;        // The number of keys afterwards, and the index of the changed or added key.
    } cases[] = {
        {2.05, 0.1, 4, 2}, {1.95, 0.1, 4, 2}, {2.2, 0.1, 5, 3}, {2.5, 0.7, 4, 2},
        {2.9, 0.7, 4, 3},  {3.1, 0.4, 5, 4},  {-1, 0.4, 5, 0},  {2, 0, 4, 2},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        for (int i = 0; i < 4; ++i) curve.KeyAppendFast(Seconds(i), float(i));
        curve.CandidateSet(Seconds(c.time), 9.0);
        int last = -1;
        EXPECT_TRUE(curve.CandidateKey(&last, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO,
                                       KFCURVE_CANDIDATE_DEFAULT, false, KFCURVE_INFINITE_TIME, c.tolerance));
        EXPECT_EQ(curve.KeyGetCount(), c.count) << c.time;
        EXPECT_EQ(last, c.index) << c.time;
        EXPECT_EQ(curve.KeyGetTime(last), Seconds(c.time));
        EXPECT_EQ(curve.KeyGetValue(last), 9.0f);
    }
}

TEST(CurveCandidates, CandidateKeyAtExistingKeyChangesItsValueButNotItsTangents)
{
    for (const uint32_t mode : {KFCURVE_TAN_USER, KFCURVE_TAN_USER_BREAK}) {
        CurveMaker maker(3);
        KFCurve curve;
        for (int i = 0; i < 4; ++i) maker.AddKey(curve, KFCURVE_INTERP_CUBIC, mode, true);
        for (int i = 1; i < 3; ++i) curve.KeySetLeftDerivative(i, float(i));
        std::vector<float> before, after;
        // Collects the slopes and the left tangent weights of all keys.
        const auto getSlopes = [&](std::vector<float>& slopes) {
            for (int i = 0; i < 4; ++i) {
                slopes.push_back(curve.KeyGetLeftDerivative(i));
                slopes.push_back(curve.KeyGetRightDerivative(i));
                slopes.push_back(curve.KeyGetLeftTangeantWeight(i));
            }
        };
        getSlopes(before);
        // The candidate has the time of key 1, so this key gets its value.
        curve.CandidateSet(curve.KeyGetTime(1), 3.0);
        EXPECT_TRUE(curve.CandidateKey(nullptr, KFCURVE_INTERP_CUBIC, mode));
        EXPECT_EQ(curve.KeyGetValue(1), 3.0f);
        getSlopes(after);
        for (size_t i = 0; i < before.size(); ++i) EXPECT_NEAR(after[i], before[i], 2e-4) << i;

        // KFCURVE_CANDIDATE_INSERT doesn't change existing keys.
        curve.CandidateSet(curve.KeyGetTime(1), 4.0);
        EXPECT_FALSE(curve.CandidateKey(nullptr, KFCURVE_INTERP_CUBIC, mode, KFCURVE_CANDIDATE_INSERT));
        EXPECT_EQ(curve.KeyGetValue(1), 3.0f);
    }
}

TEST(CurveCandidates, ContinuityArgumentOfCandidateKeySelectsSlopesOfKey)
{
    // `KFCURVE_CANDIDATE_FLAT` makes user and TCB tangents flat. `KFCURVE_CANDIDATE_CORNER` makes user
    // tangents flat, and lets TCB and automatic tangents point to the adjacent keys. The straight lines from
    // the new key to the adjacent keys have the slopes 10 and -5. With `KFCURVE_CANDIDATE_DEFAULT`, TCB and
    // automatic tangents have the average of these slopes, 2.5.
    const struct {
        uint32_t mode;
        int continuity;
        float left, right;
    } cases[] = {
        {KFCURVE_TAN_USER, KFCURVE_CANDIDATE_FLAT, 0, 0},
        {KFCURVE_TAN_USER, KFCURVE_CANDIDATE_CORNER, 0, 0},
        {KFCURVE_TAN_TCB, KFCURVE_CANDIDATE_FLAT, 0, 0},
        {KFCURVE_TAN_TCB, KFCURVE_CANDIDATE_CORNER, 10, -5},
        {KFCURVE_TAN_TCB, KFCURVE_CANDIDATE_DEFAULT, 2.5, 2.5},
        {KFCURVE_TAN_AUTO, KFCURVE_CANDIDATE_CORNER, 10, -5},
        {KFCURVE_TAN_AUTO, KFCURVE_CANDIDATE_DEFAULT, 2.5, 2.5},
    };
    for (const auto& c : cases) {
        for (const bool isNew : {true, false}) {
            // The key at 1 s is either new or exists already.
            KFCurve curve;
            for (int i = 0; i < 3; ++i) {
                if (i != 1 || !isNew) curve.KeyAppendFast(Seconds(i), i == 2 ? 5.0f : 0.0f);
            }
            curve.CandidateSet(Seconds(1), 10.0);
            int index = 0;
            curve.CandidateKey(&index, KFCURVE_INTERP_CUBIC, c.mode, c.continuity);
            EXPECT_EQ(index, 1);
            EXPECT_FLOAT_EQ(curve.KeyGetLeftDerivative(1), c.left) << c.mode << ' ' << c.continuity;
            EXPECT_FLOAT_EQ(curve.KeyGetRightDerivative(1), c.right) << c.mode << ' ' << c.continuity;
        }
    }
}

TEST(CurveCandidates, FlatContinuityChangesTangentModeOfExistingKey)
{
    // Usually, an existing key keeps its tangent mode if `tangentOverride` is false. But if `continuity` is
    // `KFCURVE_CANDIDATE_FLAT`, the key gets the requested kind of tangents.
    const struct {
        uint32_t from, asked, mode;  // The old, the requested and the resulting tangent mode.
        float left, right;           // The resulting slopes.
    } cases[] = {
        {KFCURVE_TAN_AUTO, KFCURVE_TAN_USER, KFCURVE_TAN_USER, 0, 0},
        {KFCURVE_TAN_TCB, KFCURVE_TAN_USER | KFCURVE_TAN_CLAMP, KFCURVE_TAN_USER, 0, 0},
        // Automatic tangents don't become flat: they point to the adjacent keys.
        {KFCURVE_TAN_USER, KFCURVE_TAN_AUTO, KFCURVE_TAN_AUTO_BREAK, 10, -10},
        {KFCURVE_TAN_USER, KFCURVE_TAN_TCB, KFCURVE_TAN_TCB, 0, 0},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        for (int i = 0; i < 3; ++i) curve.KeyAppendFast(Seconds(i), 0.0f);
        curve.KeySetTangeantMode(1, c.from);
        curve.CandidateSet(Seconds(1), 10.0);
        // The last argument is tangentOverride.
        curve.CandidateKey(nullptr, KFCURVE_INTERP_CUBIC, c.asked, KFCURVE_CANDIDATE_FLAT, false);
        EXPECT_EQ(curve.KeyGetTangeantMode(1, true), c.mode) << c.from;
        EXPECT_EQ(curve.KeyGetLeftDerivative(1), c.left) << c.from;
        EXPECT_EQ(curve.KeyGetRightDerivative(1), c.right) << c.from;
    }
}

TEST(CurveCandidates, CandidateKeyInLinearSegmentMakesNextKeySmooth)
{
    // The key at 2 s is a corner of the curve: the slope is 3 before this key, and -8 after it. A new key at
    // 1 s removes this corner: the slope is then 3 on both sides. `KFCURVE_CANDIDATE_INSERT` keeps the
    // corner.
    for (const int code : {KFCURVE_CANDIDATE_DEFAULT, KFCURVE_CANDIDATE_INSERT}) {
        KFCurve curve;
        curve.ResizeKeyBuffer(3);
        curve.KeySet(0, Seconds(0), 0, KFCURVE_INTERP_LINEAR, 0);
        curve.KeySet(1, Seconds(2), 6, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, -8, 0);
        curve.KeySet(2, Seconds(4), 0, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
        curve.CandidateEvaluate(Seconds(1));
        curve.CandidateKey(nullptr, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, code);
        // The key at 2 s now has the index 2.
        EXPECT_EQ(curve.KeyGetLeftDerivative(2), 3);
        EXPECT_EQ(curve.KeyGetRightDerivative(2), code == KFCURVE_CANDIDATE_INSERT ? -8 : 3);
    }
}

TEST(CurveCandidates, CandidateKeyOutsideCurveMakesFormerFirstOrLastKeySmooth)
{
    // A curve is smooth at a key if the slopes on both sides are equal.
    for (const bool isBefore : {true, false}) {
        for (const uint32_t mode : {KFCURVE_TAN_AUTO, KFCURVE_TAN_USER}) {
            // `data` is the slope of user tangents. For automatic tangents, it is the auto value, which
            // changes the automatic slope unless it is 0.
            for (const float data : {0.0f, 40.0f}) {
                KFCurve curve;
                curve.ResizeKeyBuffer(3);
                for (int i = 0; i < 3; ++i)
                    curve.KeySet(i, Seconds(i), float(i * i), KFCURVE_INTERP_CUBIC, mode, data, data);
                curve.CandidateSet(Seconds(isBefore ? -1 : 3), 7.0);
                int index = 0;
                curve.CandidateKey(&index, KFCURVE_INTERP_CUBIC, mode);
                const int end = isBefore ? 1 : 2;  // The key that was the first or last one.
                EXPECT_EQ(index, isBefore ? 0 : 3);
                EXPECT_NEAR(curve.KeyGetLeftDerivative(end), curve.KeyGetRightDerivative(end), 1e-4)
                    << isBefore << ' ' << mode << ' ' << data;
            }
        }
    }
}

TEST(CurveCandidates, CandidateKeyAddsFirstKeyToEmptyCurve)
{
    KFCurve curve;
    // Without keys, the curve has the value 6. The first key gets the value of the candidate instead.
    curve.SetValue(6.0f);
    curve.CandidateSet(Seconds(2), 3.0);
    EXPECT_TRUE(curve.CandidateKey(nullptr, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO));
    EXPECT_EQ(curve.GetUpdateId(), 1) << "adding the key must be the only event";
    EXPECT_EQ(curve.KeyGetCount(), 1);
    EXPECT_EQ(curve.KeyGetTime(0), Seconds(2));
    EXPECT_EQ(curve.Evaluate(Seconds(0)), 3.0f);
    EXPECT_FALSE(curve.IsCandidate());
    // Without keys, the curve has its value from `SetValue` again. `KeyInsert` uses it for the first key.
    curve.KeyClear();
    EXPECT_EQ(curve.KeyInsert(Seconds(5)), 0);
    EXPECT_EQ(curve.KeyGetValue(0), 6.0f);
}
