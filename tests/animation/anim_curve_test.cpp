#include "zemfilesdk/animation/anim_curve.h"

#include "tests/animation/animated_scene.h"
#include "tests/animation/stored_records.h"

using namespace zemsdk_vq_infra;

namespace {

class AnimCurve : public AnimatedScene {
protected:
    KZemAnimCurveKFCurve* curve = KZemAnimCurveKFCurve::Create(scene, "curve");
};

}  // namespace

TEST_F(AnimCurve, KeysCanBeAddedChangedAndClearedThroughBaseClass)
{
    KZemAnimCurveKFCurveKey key;
    key.mKey.Set(KTime(), 4.0f, KFCURVE_INTERP_LINEAR, KFCURVE_TAN_AUTO);
    // `any` is the same curve, used through its base class. `last` is the index where the search for a time
    // starts.
    KZemAnimCurve* any = curve;
    int last = 0;
    EXPECT_EQ(any->KeyAdd(Seconds(1), key, &last), 0);
    key.mKey.SetValue(8.0f);
    EXPECT_EQ(any->KeyAdd(Seconds(3), key, &last), 1);
    // The curve is a straight line from 4 at 1 s to 8 at 3 s. The index 0.25 is a quarter of the way between
    // the two keys.
    EXPECT_EQ(any->Evaluate(Seconds(2), &last), 6.0f);
    EXPECT_EQ(any->EvaluateIndex(0.25), 5.0f);

    KZemAnimCurveKFCurveKey first = curve->KeyGet(0);
    EXPECT_EQ(first.GetTime(), Seconds(1));
    EXPECT_EQ(first.mKey.GetValue(), 4.0f);
    first.SetTime(Seconds(2));
    EXPECT_TRUE(any->KeySet(0, first));
    EXPECT_EQ(any->KeyGetTime(0), Seconds(2));
    first.SetTime(Seconds(4));
    EXPECT_FALSE(any->KeySet(0, first));  // A key can't move past the next one, at 3 s.

    const KZemAnimCurveKey foreign;  // A key of the wrong class for this curve.
    EXPECT_EQ(any->KeyAdd(Seconds(5), foreign), -1);
    EXPECT_FALSE(any->KeySet(0, foreign));
    EXPECT_EQ(any->KeyGetCount(), 2);

    any->KeySetTime(0, Seconds(1));
    KTime start, stop;
    EXPECT_TRUE(any->GetTimeInterval(start, stop));
    EXPECT_EQ(KTimeSpan(start, stop), KTimeSpan(Seconds(1), Seconds(3)));
    // Without keys, `GetTimeInterval` returns false and doesn't change the times.
    any->KeyClear();
    EXPECT_EQ(any->KeyGetCount(), 0);
    EXPECT_FALSE(any->GetTimeInterval(start, stop));
    EXPECT_EQ(start, Seconds(1));
}

TEST_F(AnimCurve, KeySettersAddAndChangeKeysButIgnoreInvalidIndexes)
{
    // Use more than 25 keys, since the curve stores 25 in each block of memory.
    // The slope is 1 after each key, and 2 before the next key.
    for (int i = 0; i < 30; ++i) {
        curve->KeySet(i, Seconds(i), float(i), KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK, 1.0f, 2.0f);
    }
    curve->KeySetTCB(30, Seconds(30), 30.0f);
    ASSERT_EQ(curve->KeyGetCount(), 31);
    EXPECT_EQ(curve->KeyGetValue(29), 29.0f);
    EXPECT_EQ(curve->KeyGetRightDerivative(3), 1.0f);
    EXPECT_EQ(curve->KeyGetLeftDerivative(4), 2.0f);
    EXPECT_EQ(curve->KeyGetTangeantMode(30), uint32_t(KFCURVE_TAN_TCB));
    EXPECT_TRUE(curve->KeyGetBreak(3));
    curve->KeySetLeftTangeantWeight(4, 0.5f);
    EXPECT_TRUE(curve->KeyIsLeftTangeantWeighted(4));
    EXPECT_FALSE(curve->KeyIsRightTangeantWeighted(4));
    EXPECT_TRUE(curve->KeyScaleValue(2.0f));
    EXPECT_EQ(curve->KeyGetValue(29), 58.0f);

    // With an invalid index, getters return defaults and setters do nothing.
    for (int index : {-1, 31, 1000}) {
        EXPECT_EQ(curve->KeyGetValue(index), 0.0f);
        EXPECT_EQ(curve->KeyGetTime(index), KFCURVE_INFINITE_TIME);
        EXPECT_EQ(curve->KeyGetInterpolation(index), uint32_t(KFCURVE_INTERP_CUBIC));
        EXPECT_EQ(curve->KeyGetTangeantMode(index), uint32_t(KFCURVE_TAN_AUTO));
        EXPECT_EQ(curve->KeyGet(index).GetTime(), KTime());
        curve->KeySetValue(index, 1.0f);
        curve->KeySetTime(index, Seconds(1));
    }
    EXPECT_FALSE(curve->KeySet(32, curve->KeyGet(0)));  // Only the index 31 would append a key.
    EXPECT_EQ(curve->KeyGetCount(), 31);
}

TEST_F(AnimCurve, RetrieveReadsKeysAndExtrapolationThatStoreHasWritten)
{
    KZemAnimCurve* any = curve;
    curve->KeySet(0, Seconds(1), 4.0f, KFCURVE_INTERP_LINEAR, 0);
    curve->KeySet(1, Seconds(3), 8.0f, KFCURVE_INTERP_LINEAR, 0);
    any->SetPostExtrapolation(KZemAnimCurve::eExtrapolationRepetition);
    any->SetPostExtrapolationCount(4);
    // Write the curve to a binary file in memory, and read it into another curve.
    const std::string bytes = StoreRecords(true, [&](KZem& file) { EXPECT_TRUE(any->Store(&file)); });
    KZemAnimCurve* again = KZemAnimCurveKFCurve::Create(scene, "again");
    EXPECT_EQ(ReadRecords(bytes, [&](KZem& file) { EXPECT_TRUE(again->Retrieve(&file)); }), "");
    EXPECT_EQ(again->KeyGetCount(), 2);
    EXPECT_EQ(again->Evaluate(Seconds(2)), 6.0f);
    EXPECT_EQ(again->GetPreExtrapolation(), KZemAnimCurve::eExtrapolationConstant);
    EXPECT_EQ(again->GetPostExtrapolation(), KZemAnimCurve::eExtrapolationRepetition);
    EXPECT_EQ(again->GetPostExtrapolationCount(), 4U);
}

TEST_F(AnimCurve, CreateOfAbstractBaseClassReturnsNullAndLeavesNoObject)
{
    // `KZemAnimCurve` is abstract, so only curves of derived classes can be created. `curve` is such a curve.
    const int count = CountObjects();
    EXPECT_EQ(KZemAnimCurve::Create(manager, "curve"), nullptr);
    EXPECT_EQ(KZemAnimCurve::Create(scene, "curve"), nullptr);
    EXPECT_EQ(CountObjects(), count);
    EXPECT_TRUE(curve->Is(KZemAnimCurve::ClassId));
}
