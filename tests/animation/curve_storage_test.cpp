#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/animation/curve_helpers.h"
#include "tests/animation/stored_records.h"
#include "zemfilesdk/animation/curve_p.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr char kDamage[] = "Corrupted animation data found and ignored.";
constexpr int64_t kSecond = KTime::kSecondTicks;

std::string Store(KFCurve& curve, bool binary, bool legacy = false, bool withColor = false)
{
    return StoreRecords(binary, [&](KZem& file) { curve.ZemStore(&file, false, withColor, legacy); });
}

std::string Retrieve(KFCurve& curve, const std::string& bytes, bool withColor = false)
{
    return ReadRecords(bytes, [&](KZem& file) { EXPECT_TRUE(curve.ZemRetrieve(&file, false, withColor)); });
}

/// Reads a curve from a file with these keys, and returns the error text. `values` has the form that
/// `WriteValues` expects, with times in ticks.
std::string ReadKeys(KFCurve& curve, bool binary, int version, int count, const std::string& values)
{
    if (!binary) {
        return Retrieve(curve,
                        MakeAsciiFile("Default: 7.0\nKeyVer: " + std::to_string(version) +
                                      "\nKeyCount: " + std::to_string(count) + "\nKey: " + values + "\n"));
    }
    return Retrieve(curve, StoreRecords(true, [&](KZem& file) {
                        file.FieldWriteD("Default", 7.0);
                        file.FieldWriteI("KeyVer", version);
                        file.FieldWriteI("KeyCount", count);
                        file.FieldWriteBegin("Key");
                        WriteValues(file, values);
                        file.FieldWriteEnd();
                    }));
}

/// Returns the first line of values in the "Key" record of an ASCII file.
std::string GetKeyValues(const std::string& ascii)
{
    const size_t start = ascii.find("Key: ") + 5;
    return ascii.substr(start, ascii.find('\n', start) - start);
}

std::string At(double seconds)
{
    return std::to_string(int64_t(seconds * double(kSecond)));
}

void ExpectSameSamples(const KFCurve& actual, const KFCurve& expected, const std::string& trace)
{
    SCOPED_TRACE(trace);
    ASSERT_EQ(actual.KeyGetCount(), expected.KeyGetCount());
    const double end = expected.KeyGetTime(expected.KeyGetCount() - 1).GetSecondDouble();
    for (int i = -5; i <= 205; ++i) {
        const KTime time = Seconds(end * i / 200);
        ASSERT_EQ(actual.Evaluate(time), expected.Evaluate(time))
            << "at " << time.GetSecondDouble() << " of " << end;
    }
}

/// Appends random keys of all kinds. Some have the same value as the previous key, so that
/// `KFCURVE_TAN_CLAMP` has an effect. Some automatic keys have auto values of 0.
void FillWithAllKinds(KFCurve& curve, CurveMaker& maker, int count)
{
    const auto isOneIn = [&](double times) { return maker.Get(0, times) < 1; };
    for (int i = 0; i < count; ++i) {
        maker.AddAnyKey(curve, isOneIn(2));
        if (isOneIn(3) && i > 0) curve.KeySetValue(i, curve.KeyGetValue(i - 1));
        if (isOneIn(6)) {
            curve.KeySetTCB(i, curve.KeyGetTime(i), curve.KeyGetValue(i), float(maker.Get(-1, 1)),
                            float(maker.Get(-1, 1)), float(maker.Get(-1, 1)));
        }
        // Makes some linear and constant keys cubic, which can leave them without a tangent mode.
        if (isOneIn(6)) curve.KeySetInterpolation(i, KFCURVE_INTERP_CUBIC);
        if (!curve.KeyGet(i).HasAutoTangeants()) continue;
        if (isOneIn(3)) curve.KeySetTangeantMode(i, curve.KeyGetTangeantMode(i) | KFCURVE_TAN_CLAMP);
        if (isOneIn(2)) {
            curve.KeySetDataFloat(i, eRightDerivative, 0.0f);
            curve.KeySetDataFloat(i, eNextLeftDerivative, 0.0f);
        }
    }
}

class CurveStorage : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Form, CurveStorage, testing::Bool(),
                         [](const auto& info) { return info.param ? "Binary" : "Ascii"; });

}  // namespace

TEST_P(CurveStorage, CurveHasSameValuesAfterStoringAndReading)
{
    // If `GetParam` returns true, the file is binary, otherwise ASCII. `legacy` selects the key format of
    // files before version 6.
    CurveMaker maker(11);
    for (int i = 0; i < 1500; ++i) {
        KFCurve curve;
        FillWithAllKinds(curve, maker, 1 + i % 7);
        for (const bool legacy : {false, true}) {
            KFCurve again;
            const std::string bytes = Store(curve, GetParam(), legacy);
            EXPECT_EQ(Retrieve(again, bytes), "");
            ExpectSameSamples(again, curve, GetKeyValues(Store(curve, false, legacy)));
            if (HasFatalFailure()) return;
        }
    }
}

TEST_P(CurveStorage, StoresValueColorExtrapolationAndInfiniteKeyTimes)
{
    KFCurve curve;
    const float color[] = {0.25f, 0.5f, 0.75f};
    curve.SetValue(2.5f);
    curve.SetColor(color);

    KFCurve again;
    again.KeyAppendFast(KTime(0), 1.0f);
    again.SetPostExtrapolation(KFCURVE_EXTRAP_MIRROR);
    // The last argument of `Store` and `Retrieve` includes the color. The stored curve has no keys and the
    // default extrapolation. Reading it replaces the key and the extrapolation of `again`.
    EXPECT_EQ(Retrieve(again, Store(curve, GetParam(), false, true), true), "");
    EXPECT_EQ(again.KeyGetCount(), 0);
    EXPECT_EQ(again.GetValue(), 2.5f);
    EXPECT_THAT(std::vector<float>(again.GetColor(), again.GetColor() + 3), testing::ElementsAreArray(color));
    EXPECT_EQ(again.GetPostExtrapolation(), uint32_t(KFCURVE_EXTRAP_CONSTANT));

    // Keys at infinite times are kept, and so are all kinds of extrapolation.
    curve.KeyAppendFast(KFCURVE_MINUS_INFINITE_TIME, 1.0f);
    curve.KeyAppendFast(KFCURVE_INFINITE_TIME, 2.0f);
    for (const uint32_t mode : {KFCURVE_EXTRAP_CONSTANT, KFCURVE_EXTRAP_REPETITION, KFCURVE_EXTRAP_MIRROR,
                                KFCURVE_EXTRAP_KEEP_SLOPE}) {
        curve.SetPreExtrapolation(mode);
        curve.SetPreExtrapolationCount(3);
        curve.SetPostExtrapolation(mode);
        curve.SetPostExtrapolationCount(KFCURVE_EXTRAP_ENDLESS);
        EXPECT_EQ(Retrieve(again, Store(curve, GetParam())), "");
        EXPECT_EQ(again.KeyGetTime(0), KFCURVE_MINUS_INFINITE_TIME);
        EXPECT_EQ(again.KeyGetTime(1), KFCURVE_INFINITE_TIME);
        EXPECT_EQ(again.GetPreExtrapolation(), mode);
        EXPECT_EQ(again.GetPreExtrapolationCount(), 3u);
        EXPECT_EQ(again.GetPostExtrapolation(), mode);
        EXPECT_EQ(again.GetPostExtrapolationCount(), KFCURVE_EXTRAP_ENDLESS);
    }
}

TEST(CurveStorageForm, WritesKeysInCurrentAndLegacyFormat)
{
    const auto setRightWeight = [](KFCurve& curve, uint32_t mode) {
        curve.KeySetTangeantWeightMode(0, mode);
        curve.KeySetDataDouble(0, eRightWeight, 0.5);  // Stored as 4999/9999.
    };
    const struct {
        uint32_t interpolation, mode;
        float right, nextLeft;
        uint32_t weights;
        // What the file contains after the time and the value of the first key. `legacy` is the key format of
        // files before version 6. The letters mean:
        // - "C,s": a constant key with its own value. "C,n": one with the value of the next key.
        // - "L": a linear key.
        // - "U,a", "U,p" and "U,q": a cubic key with automatic tangents.
        // - "U,s" and "U,b": a cubic key with user tangents.
        //
        // The next two numbers are for the right tangent of this key and the left tangent of the next key.
        // Then, "r" and a number mean a weight, and "n" means no weights. In the current format, the data of
        // automatic tangents ends with "c" if they are clamped, otherwise with "n".
        //
        // The legacy format stores clamped and weighted automatic tangents as user tangents. A slope of 10 is
        // that of the line between the two keys.
        const char *current, *legacy;
    } cases[] = {
        {KFCURVE_INTERP_CONSTANT, KFCURVE_CONST_NEXT, 0, 0, 0, "C,n", "C,n"},
        {KFCURVE_INTERP_CONSTANT, KFCURVE_CONST_HOLD, 0, 0, 0, "C,s", "C,s"},
        {KFCURVE_INTERP_LINEAR, 0, 0, 0, 0, "L", "L"},
        // A key without an interpolation is written as a linear one.
        {0, 0, 0, 0, 0, "L", "L"},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO, 0, 0, 0, "U,a,n", "U,a"},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO | KFCURVE_TAN_CLAMP, 0, 0, 0, "U,a,c", "U,s,10,0,n"},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO_BREAK, 0, 0, 0, "U,q,0,0,n,n", "U,a"},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO, 0, 0, KFCURVE_WEIGHT_RIGHT, "U,p,0,0,r,0.499949991703033,n",
         "U,s,10,0,r,0.499949991703033"},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 4, 5, 0, "U,s,4,5,n", "U,s,4,10,n"},
        {KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER_BREAK, 4, 5, KFCURVE_WEIGHT_RIGHT,
         "U,b,4,5,r,0.499949991703033", "U,b,4,10,r,0.499949991703033"},
    };
    for (const auto& c : cases) {
        KFCurve curve;
        curve.ResizeKeyBuffer(2);
        curve.KeySet(0, KTime(0), 1.5f, c.interpolation, c.mode, c.right, c.nextLeft);
        if (c.weights) setRightWeight(curve, c.weights);
        curve.KeyAppendFast(Seconds(1), 11.5f);
        if (c.interpolation == KFCURVE_INTERP_CONSTANT) curve.KeySetConstantMode(0, c.mode);
        for (const bool legacy : {false, true}) {
            const std::string ascii = Store(curve, false, legacy);
            const std::string expected =
                std::string("0,1.5,") + (legacy ? c.legacy : c.current) + "," + At(1) + ",11.5,U,";
            EXPECT_THAT(GetKeyValues(ascii), testing::StartsWith(expected)) << legacy;
            EXPECT_THAT(ascii, testing::HasSubstr(legacy ? "KeyVer: 4004" : "KeyVer: 4005"));
        }
    }
}

TEST_P(CurveStorage, ReadingSkipsOnlyDamagedKeys)
{
    // Each key in `values` consists of a time, a value, and letters for its interpolation and tangents: "L"
    // is a linear key, and "U" a cubic one. `count` is the number of keys according to the file, and
    // `expected` contains the values of the keys that are read.
    const std::string at[] = {At(0), At(1), At(2), At(3), At(4)};
    const struct {
        std::string values;
        int count;
        std::vector<float> expected;
        bool binaryOnly;  // ASCII files don't contain the types of values, so readers can't notice the fault.
    } cases[] = {
        {at[0] + ",1.0,L," + at[1] + ",2.0,L," + at[2] + ",3.0,L", 3, {1, 2, 3}, false},
        // A time that is too early, too late, duplicate, missing or invalid.
        {at[1] + ",1.0,L," + at[2] + ",2.0,L," + at[0] + ",3.0,L," + at[3] + ",4.0,L", 4, {1, 2, 4}, false},
        {at[0] + ",1.0,L," + at[4] + ",2.0,L," + at[1] + ",3.0,L," + at[2] + ",4.0,L", 4, {1, 3, 4}, false},
        {at[0] + ",1.0,L," + at[1] + ",2.0,L," + at[1] + ",3.0,L," + at[3] + ",4.0,L", 4, {1, 2, 4}, false},
        {at[0] + ",1.0,L,2.0,L," + at[2] + ",3.0,L", 3, {1, 3}, true},
        {"-9223372036854775808,1.0,L," + at[1] + ",2.0,L", 2, {2}, false},
        // An unknown interpolation, an unknown tangent mode, and a letter instead of a value.
        {at[0] + ",1.0,x," + at[1] + ",2.0,L," + at[2] + ",3.0,L", 3, {2, 3}, false},
        {at[0] + ",1.0,L," + at[1] + ",2.0,U,x," + at[2] + ",3.0,L", 3, {1, 3}, false},
        {at[0] + ",1.0,L," + at[1] + ",x,L," + at[2] + ",3.0,L", 3, {1, 3}, true},
        // The count is too large, negative, or 1 although there is no key. If it is negative, no keys are
        // read.
        {at[0] + ",1.0,L," + at[1] + ",2.0,L", 2000000000, {1, 2}, false},
        {at[0] + ",1.0,L," + at[1] + ",2.0,L", -1, {}, false},
        {"", 1, {}, false},
    };
    for (const auto& c : cases) {
        if (c.binaryOnly && !GetParam()) continue;
        KFCurve curve;
        const std::string error = ReadKeys(curve, GetParam(), 4005, c.count, c.values);
        EXPECT_EQ(error, int(c.expected.size()) == c.count ? "" : kDamage) << c.values;
        std::vector<float> values;
        for (int i = 0; i < curve.KeyGetCount(); ++i) values.push_back(curve.KeyGetValue(i));
        EXPECT_EQ(values, c.expected) << c.values;
        // The value that the curve would have without keys is stored separately, and is always read.
        // `ReadKeys` writes 7.
        EXPECT_EQ(curve.GetValue(), 7.0f);
    }
}

TEST_P(CurveStorage, KeyAfterDamagedKeyKeepsLeftTangent)
{
    // Each key stores the left tangent of the next key. Here, the second key is damaged, because its time is
    // before that of the first key. But it contains the left tangent of the third key, with the slope 6 and
    // the weight 0.25. The third key must keep this tangent.
    KFCurve curve;
    ReadKeys(curve, GetParam(), 4005, 3,
             At(1) + ",1.0,U,s,2.0,3.0,n," + At(0) + ",5.0,U,s,4.0,6.0,l,0.25," + At(2) +
                 ",1.0,U,b,7.0,8.0,n");
    ASSERT_EQ(curve.KeyGetCount(), 2);
    EXPECT_EQ(curve.KeyGetRightDerivative(0), 2.0f);
    EXPECT_EQ(curve.KeyGetLeftDerivative(1), 6.0f);
    EXPECT_NEAR(curve.KeyGetLeftTangeantWeight(1), 0.25, 1e-4);
}

TEST_P(CurveStorage, ReadsTangentsOfOldKeyVersions)
{
    // Each file contains keys at 0, 2 and 4 seconds. The straight lines between them have the slopes 3 and 1.
    //
    // After the value of a key, letters specify its interpolation and tangents. "C" is a constant key, and
    // "L" a linear one. "U,s" and "U,b" are cubic keys with user tangents: their right slope follows, and
    // then the left slope of the next key. "U,a" and "U,d" are cubic keys with automatic tangents. A final
    // "n" means no weights.
    const std::string first = At(0) + ",0.0,", second = At(2) + ",6.0,", third = At(4) + ",8.0,";
    constexpr uint32_t autoMode = KFCURVE_TAN_AUTO, user = KFCURVE_TAN_USER, broken = KFCURVE_TAN_USER_BREAK;
    const struct {
        int version;
        std::string values;
        // The tangent mode and the slopes of the middle key after reading.
        uint32_t mode;
        float left, right;
    } cases[] = {
        // Before version 4004, constant keys always hold their value.
        {4003, first + "C," + second + "C," + third + "L", KFCURVE_CONST_HOLD, 0, 0},
        // Before version 4002, tangents have no weights.
        {4001, first + "U,s,1.0,2.0," + second + "U,b,3.0,4.0," + third + "L", broken, 2, 3},
        // Before version 4005, tangents can't be clamped. The middle key is automatic. So the 2.0 of the
        // first key isn't a slope, but an auto value, which slightly changes the automatic slope of 2.
        {4004, first + "U,s,1.0,2.0,n," + second + "U,d,0.0,n," + third + "L", autoMode, 2.02f, 2},
        // Before version 4004, the previous key affects an automatic key. After a linear key, it continues
        // the line with the slope 3. After a user key, it has the mean slope of both lines, 2, and ignores
        // the 2.0 of the user key.
        {4003, first + "L," + second + "U,a," + third + "L", autoMode, 3, 3},
        {4003, first + "U,s,1.0,2.0,n," + second + "U,a," + third + "L", autoMode, 2, 2},
        // In version 4000, each automatic key contains an auto value for the next key.
        {4000, first + "U,a,0.0," + second + "U,a,50.0," + third + "L", autoMode, 2, 2},
        // Old files have more letters for cubic keys. "B" keys contain Bezier control values instead of
        // slopes. Here, the slopes are 3 * (6 - 5) / 2 and 3 * (7 - 6) / 2.
        {0, first + "B,b,0.0,2.0," + second + "B,b,5.0,7.0," + third + "L", broken, 1.5f, 1.5f},
        // "H", "I" and "O" keys contain slopes: with "b" one for each side, and with "s" one for both sides.
        {0, first + "H,b,0.0,2.0," + second + "H,b,5.0,7.0," + third + "L", broken, 5, 7},
        {0, first + "I,s,2.0," + second + "O,s,5.0," + third + "L", user, 5, 5},
        // "T" keys contain tension, continuity and bias.
        {0, first + "T,0.0,0.0,0.0," + second + "T,0.0,0.0,0.0," + third + "L", KFCURVE_TAN_TCB, 2, 2},
        // After a TCB key, a linear key becomes cubic. Its right slope keeps the line after it straight.
        {0, first + "T,0.0,0.0,0.0," + second + "L," + third + "L", broken, 2, 1},
        // After a user key, an automatic key becomes a user key with slopes of 0. After an automatic key, it
        // stays automatic.
        {3000, first + "U,s,1.0,2.5," + second + "U,a," + third + "L", user, 0, 0},
        {3000, first + "U,a," + second + "U,a," + third + "U,a", autoMode, 2, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.version) + ": " + c.values);
        KFCurve curve;
        EXPECT_EQ(ReadKeys(curve, GetParam(), c.version, 3, c.values), "");
        ASSERT_EQ(curve.KeyGetCount(), 3);
        EXPECT_EQ(curve.KeyGetTangeantMode(1), c.mode);
        EXPECT_NEAR(curve.KeyGetLeftDerivative(1), c.left, 1e-5);
        EXPECT_NEAR(curve.KeyGetRightDerivative(1), c.right, 1e-5);
        EXPECT_EQ(curve.KeyGetValue(2), 8.0f);
    }
}

TEST_P(CurveStorage, AutomaticKeysOfOldestVersionCanBecomeUserKeys)
{
    // An automatic key gets user tangents if it follows a constant key or precedes a linear key. In the file,
    // "U,a" is a cubic key with automatic tangents, "C" a constant key and "L" a linear key.
    KFCurve curve;
    // The second key is automatic, and follows a constant key.
    ReadKeys(curve, GetParam(), 0, 3, At(0) + ",0.0,C," + At(2) + ",6.0,U,a," + At(4) + ",8.0,U,a");
    EXPECT_EQ(curve.KeyGetTangeantMode(1), KFCURVE_TAN_USER);
    EXPECT_EQ(curve.KeyGetDataFloat(1, eRightDerivative), 0.0f);
    EXPECT_EQ(curve.KeyGetDataFloat(1, eNextLeftDerivative), 1.0f);

    // The second key is automatic, and precedes a linear key. The data of the first key stays unchanged.
    ReadKeys(curve, GetParam(), 0, 4,
             At(0) + ",0.0,U,a," + At(2) + ",6.0,U,a," + At(4) + ",8.0,L," + At(6) + ",2.0,L");
    EXPECT_EQ(curve.KeyGetDataFloat(0, eNextLeftDerivative), 0.0f);
    EXPECT_EQ(curve.KeyGetTangeantMode(1), KFCURVE_TAN_USER);
    EXPECT_EQ(curve.KeyGetRightDerivative(1), 2.0f);
    EXPECT_EQ(curve.KeyGetLeftDerivative(2), -3.0f);
}

TEST_P(CurveStorage, KeysReadFromRandomDataHaveAscendingTimes)
{
    // The files contain random numbers and letters, and some of the key times are random too.
    CurveMaker maker(5);
    const std::string letters = "CALUZBHIORTabdpqstnrlcx";
    const auto getLetter = [&] {
        return std::string(1, letters[size_t(maker.Get(0, double(letters.size())))]);
    };
    const int versions[] = {0, 3999, 4000, 4001, 4002, 4003, 4004, 4005};
    for (int i = 0; i < 8000; ++i) {
        std::string values;
        for (int key = 0; key < 10; ++key) {
            values += At(maker.Get(0, 1) < 0.1 ? maker.Get(-1e8, 1e8) : key) + ",1.5," + getLetter() + ',';
            for (int more = int(maker.Get(0, 7)); more > 0; --more)
                values += (maker.Get(0, 1) < 0.5 ? getLetter() : std::to_string(maker.Get(-9, 9))) + ',';
        }
        KFCurve curve;
        ReadKeys(curve, GetParam(), versions[i % 8], int(maker.Get(-2, 20)), values);
        for (int k = 1; k < curve.KeyGetCount(); ++k) ASSERT_LT(curve.KeyGetTime(k - 1), curve.KeyGetTime(k));
        // Evaluating and storing the curve must not crash.
        for (double at = -1; at < 11; at += 0.25) curve.Evaluate(Seconds(at));
        Store(curve, GetParam(), i % 2 == 0);
    }
}
