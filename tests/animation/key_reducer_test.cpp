#include "zemfilesdk/animation/key_reducer.h"

#include <gtest/gtest.h>

#include "tests/animation/curve_node_helpers.h"
#include "tests/animation/filter_helpers.h"

using namespace zemsdk_vq_infra;

namespace {

// A simple version of the algorithm in `KFCurveFilterKeyReducer`. Adds the key from which `fit` differs most,
// and repeats this for the keys before and after it, until `precision` is reached.
void Subdivide(const KFCurve& source, KFCurve& fit, int from, int to, double precision)
{
    int worst = -1;
    double worstMiss = precision;
    for (int key = from; key < to; ++key) {
        const double miss = std::abs(double(fit.Evaluate(source.KeyGetTime(key))) - source.KeyGetValue(key));
        if (miss > worstMiss) worst = key, worstMiss = miss;
    }
    if (worst < 0) return;
    const float left = source.KeyGetLeftDerivative(worst), right = source.KeyGetRightDerivative(worst);
    const int index = fit.KeyAdd(source.KeyGetTime(worst));
    fit.KeySet(index, source.KeyGetTime(worst), source.KeyGetValue(worst), KFCURVE_INTERP_CUBIC,
               left == right ? KFCURVE_TAN_USER : KFCURVE_TAN_USER_BREAK, right,
               fit.KeyGetDataFloat(index - 1, eNextLeftDerivative));
    fit.KeySetDataFloat(index - 1, eNextLeftDerivative, left);
    Subdivide(source, fit, from, worst, precision);
    Subdivide(source, fit, worst, to, precision);
}

}  // namespace

TEST(KeyReducer, FailsForSingleKeyOrEmptyTimeSpan)
{
    KFCurve curve;
    AddKeys(curve, {{0, 1}});
    KFCurveFilterKeyReducer reducer;
    EXPECT_FALSE(reducer.Apply(curve));
    EXPECT_STREQ(reducer.GetLastErrorString(), "KeyReducer, No key were changed by filter.");

    AddKeys(curve, {{1, 1}, {2, 1}});
    // The time span starts at the last key, so it contains no keys to remove.
    reducer.SetStartTime(Seconds(2));
    EXPECT_FALSE(reducer.Apply(curve));
    EXPECT_STREQ(reducer.GetLastErrorString(),
                 "KeyReducer, Invalid Time Span. No key were changed by filter.");
    EXPECT_EQ(curve.KeyGetCount(), 3);
}

TEST(KeyReducer, ReducesSteepLineToTwoKeys)
{
    KFCurve curve;
    // A straight line that rises by 2000 per second needs only its first and its last key.
    for (int i = 0; i <= 20; ++i) AddKeys(curve, {{i, 2000.0f * float(i)}}, KFCURVE_INTERP_LINEAR);
    ASSERT_TRUE(KFCurveFilterKeyReducer().Apply(curve));
    EXPECT_EQ(curve.KeyGetCount(), 2);
    EXPECT_NEAR(curve.Evaluate(Seconds(19.5)), 39000, 0.1);
}

TEST(KeyReducer, KeepsKeysIfLastValueIsNaN)
{
    KFCurve curve;
    AddKeys(curve, {{0, 0}, {1, 50}, {2, 0}, {3, NAN}}, KFCURVE_INTERP_LINEAR);
    ASSERT_TRUE(KFCurveFilterKeyReducer().Apply(curve));
    EXPECT_EQ(curve.KeyGetCount(), 4);
}

TEST(KeyReducer, KeepsSameKeysAsSimpleReferenceImplementation)
{
    // `Subdivide` is a simple version of the algorithm in `KFCurveFilterKeyReducer`. Both must choose the
    // same keys.
    CurveMaker maker(3);
    for (int run = 0; run < 90; ++run) {
        KFCurve curve;
        if (run % 3 == 0) AddRandomKeys(maker, curve, 300);
        // Steps between three values. The reduced curve often has the same distance to several keys, and both
        // versions must then choose the same one.
        for (int i = 0; run % 3 == 1 && i < 300; ++i)
            AddKeys(curve, {{i, float(maker.GetOneOf({0, 5, 10}))}}, KFCURVE_INTERP_CONSTANT);
        // A smooth wave.
        for (int i = 0; run % 3 == 2 && i < 900; ++i)
            AddKeys(curve, {{i, float(50 * std::sin(i / (run + 1.0)))}});
        // Moves the keys closer together, so that there is about one per frame.
        for (int i = 0; i < curve.KeyGetCount(); ++i)
            curve.KeySetTime(i, Seconds(curve.KeyGetTime(i).GetSecondDouble() / 30));

        const int last = curve.KeyGetCount() - 1;
        const double precision = maker.Get(0.01, 6);
        // Starts with the first and the last key. `Subdivide` adds the other necessary keys.
        KFCurve expected;
        expected.ResizeKeyBuffer(2);
        expected.KeySet(0, curve.KeyGetTime(0), curve.KeyGetValue(0), KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER,
                        curve.KeyGetRightDerivative(0));
        expected.KeySet(1, curve.KeyGetTime(last), curve.KeyGetValue(last), KFCURVE_INTERP_CUBIC,
                        KFCURVE_TAN_AUTO);
        Subdivide(curve, expected, 0, last, precision);

        KFCurveFilterKeyReducer reducer;
        reducer.SetPrecision(precision);
        ASSERT_TRUE(reducer.Apply(curve));
        EXPECT_TRUE(HaveSameKeys(curve, expected)) << run;
    }
}

TEST(KeyReducer, ChangesValuesByAtMostPrecisionWithinTimeSpan)
{
    CurveMaker maker(4);
    for (int run = 0; run < 400; ++run) {
        const KFCurve old = MakeRandomCurve(maker, 20, run % 2 ? eMostlyTCB : eEveryKind);
        const auto [start, stop] = MakeRandomSpan(maker, old);
        KFCurve curve(old);
        KFCurveFilterKeyReducer reducer;
        reducer.SetPrecision(5);
        reducer.SetStartTime(start);
        reducer.SetStopTime(stop);
        ASSERT_TRUE(reducer.Apply(curve));
        for (int i = 0; i < old.KeyGetCount(); ++i)
            EXPECT_NEAR(curve.Evaluate(old.KeyGetTime(i)), old.KeyGetValue(i), 5.0001) << run;
        // Between the keys, the difference can be slightly larger.
        EXPECT_LT(GetLargestDifference(curve, old, old.KeyGetTime(0), old.KeyGetTime(old.KeyGetCount() - 1)),
                  6)
            << run;
        // Outside the time span, the curve keeps its shape. `GetChangeOutside` returns less than 1 if the
        // difference is small enough.
        const KTime first = old.KeyGetTime(reducer.GetStartKey(old));
        const KTime last = old.KeyGetTime(old.KeyFindPlace(stop).GetFirstKeyFrom());
        EXPECT_LT(GetChangeOutside(curve, old, {first, last}), 1) << run;
    }
}

TEST(KeyReducer, ReducedCurveWithLongConstantPartStaysWithinPrecision)
{
    KFCurve old;
    // The keys from 1 to 31 seconds have the value 0.
    AddKeys(old, {{0, -90}, {1, 0}, {1.03, 0}, {30.97, 0}, {31, 0}}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_TCB);
    for (int frame = 1; frame <= 60; ++frame)
        AddKeys(old, {{31 + frame / 30.0, 1.5f * float(frame)}}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_TCB);
    KFCurve curve(old);
    ASSERT_TRUE(KFCurveFilterKeyReducer().Apply(curve));
    // The default precision is 1.
    EXPECT_LT(GetLargestDifference(curve, old, Seconds(0), Seconds(33), 3300), 1.1);
    EXPECT_LT(curve.KeyGetCount(), 12);
}

TEST(KeyReducer, ReducedQuaternionRotationStaysWithinPrecision)
{
    // If a node interpolates its rotation with quaternions, its three angles are reduced together. The
    // precision of 0.2 applies to the angle between the old and the new rotation, in degrees.
    CurveMaker maker(6);
    for (int run = 0; run < 24; ++run) {
        const NodePtr node = MakeNode(KDataTypeLclRotation::DataType);
        const int order = kEulerOrders[run % 6];
        node->SetRotationOrder(order);
        node->SetUseQuaternion(true);
        // In every fourth run, the keys are 20 frames apart. All 91 keys can then be necessary.
        const double framesApart = run % 4 ? 1 : 20;
        for (int i = 0; i < 3; ++i) {
            // In some runs, one of the three angles is constant.
            const double size = run % 5 == i ? 0 : maker.Get(10, 80), speed = maker.Get(0.02, 0.1);
            for (int key = 0; key <= 90; ++key)
                AddKeys(
                    *node->Get(i)->FCurveGet(),
                    {{key * framesApart / 30, float(size * std::sin(key * speed * std::sqrt(framesApart)))}});
        }
        const NodePtr old(node->Clone());
        KFCurveFilterKeyReducer reducer;
        reducer.SetPrecision(0.2);
        ASSERT_TRUE(reducer.Apply(*node));
        EXPECT_EQ(GetKeyTicks(*node->Get(0)->FCurveGet()), GetKeyTicks(*node->Get(2)->FCurveGet()));
        EXPECT_LT(node->Get(0)->FCurveGet()->KeyGetCount(), framesApart > 1 ? 92 : 40) << run;
        // The largest angle between the old and the new rotation.
        double largest = 0;
        for (double seconds = 0; seconds < 3 * framesApart; seconds += 0.013 * framesApart) {
            const Eigen::Quaterniond rotation(ToRotation(Evaluate(*node, seconds), order));
            const Eigen::Quaterniond oldRotation(ToRotation(Evaluate(*old, seconds), order));
            largest = std::max(largest, rotation.angularDistance(oldRotation) * 180 / M_PI);
        }
        EXPECT_LT(largest, 0.25) << run;
    }
}

TEST(KeyReducer, SetKeySyncSynchronizesKeyTimesOfCurves)
{
    // The curves have keys at different times. With `SetKeySync`, the filter adds keys after reducing the
    // curves, so that all curves have keys at the same times.
    CurveMaker maker(5);
    for (const bool asNode : {true, false}) {
        const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
        KFCurve* curves[3];
        for (int i = 0; i < 3; ++i) AddRandomKeys(maker, *(curves[i] = node->Get(i)->FCurveGet()), 9);
        KFCurveFilterKeyReducer reducer;
        reducer.SetKeySync(true);
        EXPECT_TRUE(asNode ? reducer.Apply(*node) : reducer.Apply(curves, 3));
        EXPECT_EQ(GetKeyTicks(*curves[0]), GetKeyTicks(*curves[2]));
        EXPECT_TRUE(reducer.GetKeySync());
    }
}
