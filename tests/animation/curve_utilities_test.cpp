#include "zemfilesdk/animation/curve_utilities.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "tests/animation/curve_node_helpers.h"
#include "tests/animation/filter_helpers.h"

using namespace zemsdk_vq_infra;
using Utils = KFCurveUtils;
using Ticks = std::vector<int64_t>;

namespace {

// 1/100,000 of the range of random values, which are between -10 and 10.
constexpr double kTolerance = 2e-4;

KTime GetEnd(const KFCurve& curve)
{
    return curve.KeyGetTime(curve.KeyGetCount() - 1);
}

// Returns a curve with random keys from the start to the end of a span. At both ends, it has the value of
// `base`.
KFCurve MakeInserted(CurveMaker& maker, const KFCurve& base, RandomSpan span, int count, EKeyMix mix)
{
    KFCurve inserted = MakeRandomCurve(maker, count, mix);
    const int last = count - 1;
    for (int i = 0; i < last; ++i)
        inserted.KeySetTime(i, span.start + (span.stop - span.start) / KTime(last) * KTime(i));
    inserted.KeySetTime(last, span.stop);
    for (const int i : {0, last}) inserted.KeySetValue(i, base.Evaluate(inserted.KeyGetTime(i)));
    return inserted;
}

}  // namespace

TEST(CurveUtilities, CompareCurveReturnsFalseIfKeysOrCurveValueDiffer)
{
    KFCurve curve;
    AddKeys(curve, {{0, 1}});
    AddKeys(curve, {{1, 2}}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    AddKeys(curve, {{2, NAN}}, KFCURVE_INTERP_LINEAR);  // NaN counts as equal to NaN.
    curve.KeySetTCB(3, Seconds(3), 0);
    // Changes to a copy of the curve, and whether the copy still counts as equal.
    const std::pair<std::function<void(KFCurve&)>, bool> cases[] = {
        {[](KFCurve&) {}, true},
        {[](KFCurve& c) { c.KeySetDataFloat(0, eRightDerivative, 5); }, true},  // Ignores auto values.
        {[](KFCurve& c) { c.KeySetTangeantMode(2, KFCURVE_TAN_USER); }, true},  // Ignored if linear.
        {[](KFCurve& c) { c.SetValue(1); }, false},
        {[](KFCurve& c) { c.KeyRemove(3); }, false},
        {[](KFCurve& c) { c.KeyIncTime(1, KTime(1)); }, false},
        {[](KFCurve& c) { c.KeySetValue(0, std::nextafter(1.0f, 2.0f)); }, false},
        {[](KFCurve& c) { c.KeySetInterpolation(2, KFCURVE_INTERP_CONSTANT); }, false},
        {[](KFCurve& c) { c.KeySetBreak(0, true); }, false},
        {[](KFCurve& c) { c.KeySetDataFloat(1, eNextLeftDerivative, 5); }, false},
        {[](KFCurve& c) { c.KeySetDataFloat(3, eTcbBias, 0.5f); }, false},
    };
    for (const auto& c : cases) {
        KFCurve other(curve);
        c.first(other);
        EXPECT_EQ(Utils::CompareCurve(&curve, &other), c.second) << &c - cases;
    }
}

TEST(CurveUtilities, MergeChangesBaseOnlyInTimeSpanOfInsertedCurve)
{
    // `Merge` replaces the part of `base` between the first and the last key of `inserted`.
    CurveMaker maker(4);
    for (int round = 0; round < 2000; ++round) {
        const EKeyMix mix = round % 2 ? eEveryKind : eMostlyTCB;
        const KFCurve base = MakeRandomCurve(maker, 9, mix);
        RandomSpan span = MakeRandomSpan(maker, base);
        // In some rounds, the time span is after or before all keys of `base`, or consists of a single time.
        if (round % 11 == 0) span = {GetEnd(base) + Seconds(1), GetEnd(base) + Seconds(4)};
        if (round % 13 == 0) span = {Seconds(-4), Seconds(-1)};
        if (round % 17 == 0) span.start = span.stop;
        const KFCurve inserted =
            MakeInserted(maker, base, span, span.start == span.stop ? 1 : 2 + round % 3, mix);

        KFCurve out;
        Utils::Merge(base, inserted, out);
        ASSERT_LT(GetLargestDifference(out, inserted, span.start, span.stop), kTolerance) << round;
        // Outside the time span, the curve keeps its shape. `GetChangeOutside` returns less than 1 if the
        // difference is small enough.
        ASSERT_LT(GetChangeOutside(out, base, span), 1) << round;

        // The output can also be one of the two curves.
        KFCurve inBase(base), inInserted(inserted);
        Utils::Merge(inBase, inserted, inBase);
        Utils::Merge(base, inInserted, inInserted);
        ASSERT_TRUE(HaveSameKeys(inBase, out) && HaveSameKeys(inInserted, out)) << round;
    }
}

TEST(CurveUtilities, MergeConvertsTCBKeysOnlyIfShapeWouldChange)
{
    KFCurve base;
    base.ResizeKeyBuffer(8);
    for (const float value : {2.f, 1.f, 0.f, 3.f, -2.f, 5.f, 1.f, 4.f})
        base.KeySetTCB(base.KeyGetCount(), Seconds(base.KeyGetCount()), value, 0.2f, -0.3f, 0.4f);
    // Returns the tangent modes of all keys after merging.
    const auto getModes = [&](const KFCurve& inserted) {
        KFCurve out;
        Utils::Merge(base, inserted, out);
        EXPECT_LT(GetChangeOutside(out, base, {inserted.KeyGetTime(0), GetEnd(inserted)}, 7), 1);
        std::vector<uint32_t> modes;
        for (int i = 0; i < out.KeyGetCount(); ++i) modes.push_back(out.KeyGetTangeantMode(i));
        return modes;
    };
    constexpr uint32_t tcb = KFCURVE_TAN_TCB, user = KFCURVE_TAN_USER_BREAK, automatic = KFCURVE_TAN_AUTO;

    // Inserts two samples of the curve, which replace the keys at 4 and 5 seconds. To keep the shape outside
    // the samples, only the two keys before them need user tangents.
    KFCurve samples;
    AddKeys(samples, {{3.5, base.Evaluate(Seconds(3.5))}, {5.5, base.Evaluate(Seconds(5.5))}});
    EXPECT_EQ(getModes(samples),
              (std::vector<uint32_t>{tcb, tcb, user, user, automatic, automatic, tcb, tcb}));
    // Inserting a part of the curve itself changes nothing.
    EXPECT_EQ(getModes(*std::unique_ptr<KFCurve>(base.Copy(Seconds(0), Seconds(4)))),
              std::vector<uint32_t>(8, tcb));
}

TEST(CurveUtilities, MergeReplacesBaseKeysInTimeSpanOfInsertedCurve)
{
    // The time in seconds and the value of each key.
    using Keys = std::vector<std::pair<double, float>>;
    const struct {
        Keys base, inserted;
        std::vector<float> values;
    } cases[] = {
        {{{0, 1}, {10, 2}, {20, 3}, {30, 4}}, {{10, 7}, {20, 8}}, {1, 7, 8, 4}},
        {{{0, 1}, {10, 2}}, {{0, 7}, {20, 8}}, {7, 8}},
        {{}, {{0, 7}}, {7}},
        {{{0, 1}}, {}, {1}},
        {{}, {}, {99}},  // Without keys, the output stays unchanged.
    };
    for (const auto& c : cases) {
        KFCurve base, inserted, out;
        AddKeys(base, c.base);
        AddKeys(inserted, c.inserted);
        AddKeys(out, {{5, 99}});
        Utils::Merge(base, inserted, out);
        EXPECT_EQ(GetKeyValues(out), c.values);
    }
}

TEST(CurveUtilities, ConvertCurveSetsInterpolationOfAllKeysAndKeepsValues)
{
    const std::pair<uint32_t, uint32_t> kinds[] = {
        {KFCURVE_INTERP_CONSTANT, 0},
        {KFCURVE_INTERP_LINEAR, 0},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_TCB},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK},
    };
    CurveMaker maker(5);
    for (int round = 0; round < 240; ++round) {
        const auto [interpolation, mode] = kinds[round % 6];
        const KFCurve source = MakeRandomCurve(maker, 10, round % 4 ? eEveryKind : eUnweighted);
        const bool hasStep = round % 5 != 0;
        KFCurve curve(source);
        Utils::ConvertCurve(curve, curve, interpolation, mode, hasStep ? Seconds(0.15) : KTime(0));
        // With a step, the curve also gets keys between the existing ones.
        EXPECT_EQ(GetKeyTicks(curve) == GetKeyTicks(source), !hasStep);
        for (int i = 0; i < curve.KeyGetCount(); ++i) {
            const KTime time = curve.KeyGetTime(i);
            ASSERT_EQ(curve.KeyGetValue(i), source.Evaluate(time));
            ASSERT_EQ(curve.KeyGetInterpolation(i), interpolation);
            if (interpolation != KFCURVE_INTERP_CUBIC) continue;
            ASSERT_EQ(curve.KeyGetTangeantMode(i), mode);
            // User tangents get the slopes of the source.
            if (!(mode & KFCURVE_TAN_USER)) continue;
            ASSERT_EQ(curve.KeyGetLeftDerivative(i), source.EvaluateLeftDerivative(time)) << round;
            ASSERT_EQ(curve.KeyGetRightDerivative(i), source.EvaluateRightDerivative(time)) << round;
        }
    }
}

TEST(CurveUtilities, ConvertCurveToAutomaticTangentsDiscardsUserSlopes)
{
    KFCurve source, dest;
    AddKeys(source, {{0, 0}});
    AddKeys(source, {{1, 1}, {2, 0}}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    source.KeySetLeftDerivative(1, 2000);
    Utils::ConvertCurve(source, dest, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO, KTime(0));
    // The key has plain automatic tangents, which aren't adjusted to the slope of 2000.
    EXPECT_TRUE(dest.IsKeyInterpolationPureCubicAuto(1));
}

TEST(CurveUtilities, ConvertCurveInterpolationRecursiveConvertsCurvesOfChannels)
{
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    // The curve belongs to "Z", a channel of the node.
    KFCurve& curve = *node->Get(2)->FCurveGet();
    AddKeys(curve, {{0, 1}, {1, 2}}, KFCURVE_INTERP_LINEAR, 0);
    Utils::ConvertCurveInterpolationRecursive(KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, *node);
    EXPECT_TRUE(curve.KeyGet(0).HasUserTangeants() && curve.KeyGet(1).HasUserTangeants());
}

TEST(CurveUtilities, ResampleCreatesKeysAtFixedPeriodUnlessArgumentsAreInvalid)
{
    // All times are in ticks. With `keyOnEnd`, the last key is always at `stop`.
    //
    // In the last three cases, the time span is empty, the period is 0, or there would be too many keys.
    // `dest` then keeps its key at 77.
    const int64_t end = KTime::kInfiniteTicks;
    const struct {
        int64_t start, stop, period;
        bool keyOnEnd;
        Ticks ticks;
    } cases[] = {
        {0, 10, 3, false, {0, 3, 6, 9}}, {0, 10, 3, true, {0, 3, 6, 9, 10}},
        {-3, 3, 3, true, {-3, 0, 3}},    {-end, end, end, true, {-end, 0, end}},
        {5, 5, 3, true, {77}},           {0, 10, 0, true, {77}},
        {-end, end, 1, true, {77}},
    };
    for (const auto& c : cases) {
        KFCurve source, dest;
        dest.KeyAdd(KTime(77));
        Utils::Resample(source, dest, KTime(c.start), KTime(c.stop), KTime(c.period), KFCURVE_INTERP_LINEAR,
                        0, c.keyOnEnd);
        EXPECT_EQ(GetKeyTicks(dest), c.ticks);
    }
}

TEST(CurveUtilities, ResampleWithUserTangentsKeepsShapeOfCubicSegment)
{
    KFCurve source, plain, intelligent;
    source.ResizeKeyBuffer(2);
    source.KeySet(0, Seconds(0), 1, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 20, -7);
    source.KeySet(1, Seconds(2), 5, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    Utils::Resample(source, plain, Seconds(0), Seconds(2), Seconds(0.7), KFCURVE_INTERP_CUBIC,
                    KFCURVE_TAN_USER, true);
    // This overload copies the interpolation and the tangent mode of the source.
    Utils::Resample(source, intelligent, Seconds(0), Seconds(2), Seconds(0.7), true);
    EXPECT_LT(GetLargestDifference(plain, source, Seconds(0), Seconds(2)), 1e-5);
    EXPECT_TRUE(HaveSameKeys(intelligent, plain));
}

TEST(CurveUtilities, ResampledKeysGetInterpolationAndTangentModeOfSource)
{
    KFCurve curve;
    AddKeys(curve, {{1, 0}}, KFCURVE_INTERP_CONSTANT, KFCURVE_CONST_NEXT);
    AddKeys(curve, {{2, 3}}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK);
    curve.KeySetTCB(2, Seconds(3), 1);
    AddKeys(curve, {{4, 9}}, KFCURVE_INTERP_LINEAR, 0);
    Utils::Resample(curve, curve, Seconds(0), Seconds(5), Seconds(1), false);

    // 0x102 is a constant key, 0xC08 a cubic key with user tangents, and 0x4 a linear key. The others are
    // cubic with automatic tangents (0x108): the samples before the first key, after the last key, and at the
    // TCB key.
    std::vector<uint32_t> kinds;
    for (int i = 0; i < curve.KeyGetCount(); ++i)
        kinds.push_back(curve.KeyGetInterpolation(i) | curve.KeyGetTangeantMode(i));
    EXPECT_EQ(kinds, (std::vector<uint32_t>{0x108, 0x102, 0xC08, 0x108, 0x4, 0x108}));
    EXPECT_TRUE(curve.IsKeyInterpolationPureCubicAuto(3));
}

TEST(CurveUtilities, KeysOnFrameMovesFirstSampleToNextFrame)
{
    // A frame lasts one second, which is also the sampling period. The first key is halfway between two
    // frames, at 2.5 seconds.
    for (const bool keysOnFrame : {false, true}) {
        KFCurve curve;
        AddKeys(curve, {{2.5, 0}, {5.5, 3}}, KFCURVE_INTERP_LINEAR, 0);
        Utils::Resample(curve, Seconds(1), KFCURVE_MINUS_INFINITE_TIME, KFCURVE_INFINITE_TIME, keysOnFrame);
        for (double t = keysOnFrame ? 3 : 2.5; t <= 5.5; ++t) {
            EXPECT_TRUE(curve.KeyFindPlace(Seconds(t)).IsOnKey()) << t;
            EXPECT_FLOAT_EQ(curve.Evaluate(Seconds(t)), float(t - 2.5));
        }
    }
    // A curve without keys stays empty.
    KFCurve empty;
    Utils::Resample(empty, Seconds(1));
    EXPECT_EQ(empty.KeyGetCount(), 0);
}

TEST(CurveUtilities, FindTimeOffsetReturnsOffsetToFirstOrLastKey)
{
    // `FindTimeOffsetAfter` returns the offset from a time after the last key to this key.
    // `FindTimeOffsetBefore` does the same for times before the first key. For other times, and without keys,
    // they return 0.
    KFCurve curve;
    EXPECT_EQ(Utils::FindTimeOffsetAfter(curve, KTime(5)).Get(), 0);
    EXPECT_EQ(Utils::FindTimeOffsetBefore(curve, KTime(-5)).Get(), 0);
    curve.KeyAdd(KTime(10));
    curve.KeyAdd(KTime(20));
    EXPECT_EQ(Utils::FindTimeOffsetAfter(curve, KTime(25)).Get(), -5);
    EXPECT_EQ(Utils::FindTimeOffsetAfter(curve, KTime(15)).Get(), 0);  // Between the keys.
    EXPECT_EQ(Utils::FindTimeOffsetBefore(curve, KTime(3)).Get(), 7);
    EXPECT_EQ(Utils::FindTimeOffsetBefore(curve, KTime(15)).Get(), 0);
}

TEST(CurveUtilities, GetGlobalFunctionsCombineFlagsOfAllKeys)
{
    // `GetGlobalInterpolation` and `GetGlobalTangeant` combine the interpolation and the tangent modes of all
    // keys.
    KFCurve curve;
    uint32_t bits = 0;
    // Without keys, `GetGlobalInterpolation` fails.
    EXPECT_FALSE(Utils::GetGlobalInterpolation(bits, curve));
    EXPECT_EQ(Utils::GetLastErrorID(), Utils::eNoKey);

    // All keys have user tangents, but not the same interpolation. `GetGlobalInterpolation` records this as
    // an error, but still returns true.
    AddKeys(curve, {{0, 0}}, KFCURVE_INTERP_LINEAR, KFCURVE_TAN_USER);
    AddKeys(curve, {{1, 0}, {2, 0}}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
    Utils::GetError().ClearLastError();
    EXPECT_TRUE(Utils::GetGlobalTangeant(bits, curve));
    EXPECT_EQ(bits, KFCURVE_TAN_USER);
    EXPECT_EQ(Utils::GetLastErrorID(), -1);
    EXPECT_TRUE(Utils::GetGlobalInterpolation(bits, curve));
    EXPECT_EQ(bits, KFCURVE_INTERP_LINEAR | KFCURVE_INTERP_CUBIC);
    EXPECT_EQ(Utils::GetLastErrorID(), Utils::eMultipleTypes);

    AddKeys(curve, {{3, 0}}, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO_BREAK | KFCURVE_TAN_CLAMP);
    AddKeys(curve, {{4, 0}}, KFCURVE_INTERP_CUBIC, 0);
    std::vector<int> counts(Utils::eKindCount, 9);
    EXPECT_TRUE(Utils::GetInterpolationAndTangeantCount(curve, counts.data()));
    // `GetInterpolationAndTangeantCount` counts the constant, linear, automatic, broken automatic, user,
    // broken user and TCB keys. The last key has no tangent mode, so it isn't counted.
    EXPECT_EQ(counts, (std::vector<int>{0, 1, 0, 1, 2, 0, 0}));
}
