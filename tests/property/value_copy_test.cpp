#include "zemfilesdk/property/value_copy.h"

#include <cmath>
#include <set>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "zemfilesdk/property/typed_property.h"

using namespace zemsdk_vq_infra;

namespace {

template <class T>
EZemType TypeOf(const T&)
{
    return KZemTypeOf<T>::value;
}

/// Converts `from` to the type `To`. `before` is the old value of the target.
template <class To, class From>
To Convert(const From& from, To before = To())
{
    EXPECT_TRUE(zemCopy(&before, TypeOf(before), &from, TypeOf(from)));
    return before;
}

using Vector3 = zemVectorTemplate3<double>;
using Vector4 = zemVectorTemplate4<double>;

TEST(ValueCopy, ConvertsOnlyBetweenListedTypes)
{
    // The types to which most numbers can be converted, as values of `EZemType`: 1 is `eZemByte`.
    const std::set<int> number = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 17, 18, 21};
    // Returns the types in `number`, except for the given ones.
    const auto without = [&](std::set<int> types) {
        std::set<int> rest = number;
        for (int type : types) rest.erase(type);
        return rest;
    };
    // For each type, the types to which it can be converted. The index of a row is the value of its type.
    const std::set<int> expected[] = {
        {},                                                        // eZemNone
        number,                                                    // eZemByte
        number,                                                    // eZemUByte
        without({1, 2}),                                           // eZemShort
        without({1, 2, 3}),                                        // eZemUShort
        without({1, 2, 3, 4}),                                     // eZemUInteger
        without({1, 2, 3, 4, 11}),                                 // eZemLongLong
        without({1, 2, 3, 4, 11}),                                 // eZemULongLong
        {8, 11, 12, 13, 14, 18, 21},                               // eZemHalfFloat
        number,                                                    // eZemBool
        number,                                                    // eZemInteger
        number,                                                    // eZemFloat
        number,                                                    // eZemDouble
        {12, 13, 18, 21},                                          // eZemVector2
        {12, 14, 15, 18, 21},                                      // eZemVector3
        {12, 14, 15, 18, 21},                                      // eZemVector4
        {12, 16, 18, 21},                                          // eZemMatrix
        number,                                                    // eZemEnum
        {1, 2, 3, 4, 5, 6, 7, 9, 10, 12, 17, 18, 21, 23, 24, 25},  // eZemString
        {12, 18, 19, 21},                                          // eZemTime
        {},                                                        // eZemReference
        {18, 21},                                                  // eZemBlob
        {8, 11, 12, 18, 22},                                       // eZemDistance
        {18, 23},                                                  // eZemDateTime
        {18, 24, 25},                                              // eZemURI
        {18, 25},                                                  // eZemStringList
        {18, 26},                                                  // eZemColor3List
        {18, 27},                                                  // eZemColor4List
        {18, 28},                                                  // eZemScalarList
        {18, 29},                                                  // eZemIntegerList
        {},                                                        // eZemTypeCount
    };
    for (int from = 0; from <= eZemTypeCount; from++) {
        std::set<int> supported;
        for (int to = 0; to <= eZemTypeCount; to++) {
            void* src = zemCreate(EZemType(from));
            void* dst = zemCreate(EZemType(to));
            // An empty string can't be converted to a date.
            if (from == eZemString && to == eZemDateTime)
                *static_cast<KString*>(src) = "01/01/2000 00:00:00.000";
            if (zemCopy(dst, EZemType(to), src, EZemType(from))) supported.insert(to);
            zemDestroy(EZemType(from), src);
            zemDestroy(EZemType(to), dst);
        }
        EXPECT_EQ(supported, expected[from]) << from;
    }
}

TEST(ValueCopy, IntegersKeepAllBitsThatFitTheNewType)
{
    const int64_t big = (int64_t(1) << 53) + 1;  // A double can't represent this number.
    EXPECT_EQ(Convert<uint64_t>(big), uint64_t(big));
    EXPECT_EQ(Convert<KString>(big), "9007199254740993");
    EXPECT_EQ(Convert<int64_t>(KString("9007199254740993")), big);
    EXPECT_EQ(Convert<KString>(UINT64_MAX), "18446744073709551615");
    EXPECT_EQ(Convert<KString>(int64_t(-5000000000)), "-5000000000");
    EXPECT_EQ(Convert<KString>(4294967295u), "4294967295");
    EXPECT_EQ(Convert<int>(big), 1);  // The lowest 32 bits.

    // All bits of -1 are set, so it becomes the largest unsigned number.
    EXPECT_EQ(Convert<uint64_t>(-1), UINT64_MAX);
    EXPECT_EQ(Convert<uint64_t>(4294967295u), 4294967295u);
    EXPECT_EQ(Convert<int>((unsigned char)255), 255);
    EXPECT_EQ(Convert<int>((signed char)-1), -1);
    EXPECT_EQ(Convert<unsigned char>(300), 44);      // 300 modulo 256.
    EXPECT_EQ(Convert<double>(UINT64_MAX), 0x1p64);  // Rounded to the nearest `double`.
    // All components of a vector get the number.
    EXPECT_EQ(Convert<Vector3>(-2), Vector3(-2));
}

TEST(ValueCopy, FloatingPointNumbersAreTruncatedToIntegers)
{
    EXPECT_EQ(Convert<int>(3.9), 3);
    EXPECT_EQ(Convert<int>(-3.9), -3);
    EXPECT_EQ(Convert<unsigned char>(300.0), 44);  // 300 modulo 256.
    EXPECT_EQ(Convert<unsigned int>(4294967295.5), 4294967295u);
    // This number is too large for a signed integer.
    EXPECT_EQ(Convert<uint64_t>(0x1.8p63), uint64_t(3) << 62);
    // Every number except 0 is true.
    EXPECT_TRUE(Convert<bool>(std::nan("")));
    EXPECT_TRUE(Convert<bool>(0.25f));
    EXPECT_EQ(Convert<float>(0.1), 0.1f);
    // The results of these conversions don't matter, but they must not crash.
    for (double value : {1e300, -1e300, double(NAN), double(INFINITY)}) {
        Convert<int>(value);
        Convert<int64_t>(value);
        Convert<uint64_t>(value);
    }
}

TEST(ValueCopy, ValuesAreConvertedToStrings)
{
    EXPECT_EQ(Convert<KString>(true), "true");
    EXPECT_EQ(Convert<KString>(2.5), "2.500000");
    EXPECT_EQ(Convert<KString>(zemHalfFloat(0.5f)), "0.500000");
    EXPECT_EQ(Convert<KString>(Vector3(1, 2, 3)), "1.000000,2.000000,3.000000");
    // The string doesn't contain the bytes of a blob.
    EXPECT_EQ(Convert<KString>(zemBlob("abc", 3)), "<blob>");
    EXPECT_EQ(Convert<KString>(zemDistance(2.0, "ft")), "2.000000 ft");
    EXPECT_EQ(Convert<KString>(zemURI("C:\\a|b")), "C:\\a|b");
    EXPECT_EQ(Convert<KString>(KTime(KTime::kSecondTicks)), "30");  // One second has 30 frames.
}

TEST(ValueCopy, ConversionsBetweenStringsAndListsAppendToTheOldValue)
{
    zemStringList ab;
    ab.Add("a");
    ab.Add("b");
    // The second argument of `Convert` is the old value. In a string, each item follows a colon.
    EXPECT_EQ(Convert<KString>(ab, KString("x")), "x:a:b");
    EXPECT_EQ(Convert<zemStringList>(KString(":a:b")), ab);
    // The old items "a" and "b", and the new items "c" and "d".
    EXPECT_EQ(Convert<zemStringList>(KString("c::d"), ab).Size(), 4u);
    EXPECT_EQ(Convert<zemStringList>(zemURI("rel\\c"), ab).Get(2), "rel/c");
    // An empty list appends nothing.
    EXPECT_EQ(Convert<KString>(zemStringList(), KString("x")), "x");

    zemIntegerList integers;
    integers.Add(-7);
    integers.Add(8);
    EXPECT_EQ(Convert<KString>(integers), ":-7:8");
    zemColor3List colors;
    colors.Add(Vector3(1, 0, 0.5));
    colors.Add(Vector3());
    EXPECT_EQ(Convert<KString>(colors), ":1.000000,0.000000,0.500000:0.000000,0.000000,0.000000");
}

TEST(ValueCopy, VectorsOfDifferentSizesCopyCommonComponents)
{
    // The fourth component keeps its old value, 9.
    EXPECT_EQ(Convert<Vector4>(Vector3(1, 2, 3), Vector4(9)), Vector4(1, 2, 3, 9));
    EXPECT_EQ(Convert<Vector3>(Vector4(1, 2, 3, 4)), Vector3(1, 2, 3));
    // A number gets only the first component.
    EXPECT_EQ(Convert<double>(Vector4(5, 6, 7, 8)), 5.0);
    // Other types can also be converted to a number: distances to inches, and times to seconds.
    EXPECT_DOUBLE_EQ(Convert<double>(zemDistance(2.0, "ft")), 24.0);
    EXPECT_EQ(Convert<double>(KTime(KTime::kSecondTicks / 2)), 0.5);
}

TEST(ValueCopy, BlobsContainTheBytesOfTheConvertedValue)
{
    // The blob doesn't include the terminating null character.
    EXPECT_EQ(Convert<zemBlob>(KString("abc")), zemBlob("abc", 3));
    EXPECT_EQ(Convert<zemBlob>(KString()), zemBlob());
    const double number = 1.5;
    EXPECT_EQ(Convert<zemBlob>(number), zemBlob(&number, sizeof number));
}

TEST(ValueCopy, InvalidDateStringLeavesDateUnchanged)
{
    const KString text("yesterday");
    zemDateTime date(1, 2, 2003, 4, 5, 6, 7);
    EXPECT_FALSE(zemCopy(&date, eZemDateTime, &text, eZemString));
    EXPECT_EQ(date, zemDateTime(1, 2, 2003, 4, 5, 6, 7));
}

TEST(ValueCopy, IsEqualComparesNumbersOrBitsDependingOnType)
{
    // Doubles are compared as numbers: a NaN isn't equal to itself, and 0 is equal to -0.
    const double nan = NAN, zero = 0.0, minusZero = -0.0;
    EXPECT_FALSE(zemIsEqual(&nan, &nan, eZemDouble));
    EXPECT_TRUE(zemIsEqual(&zero, &minusZero, eZemDouble));
    // Integers and half floats are compared bit by bit. So the doubles 0 and -0 differ if they are read as
    // integers, and a half float NaN is equal to itself.
    EXPECT_FALSE(zemIsEqual(&zero, &minusZero, eZemLongLong));
    const zemHalfFloat halfNan{NAN};
    EXPECT_TRUE(zemIsEqual(&halfNan, &halfNan, eZemHalfFloat));
    // Matrices are compared element by element.
    zemVectorTemplate4<Vector4> a, b;
    EXPECT_TRUE(zemIsEqual(&a, &b, eZemMatrix));
    b[3][3] = 1;
    EXPECT_FALSE(zemIsEqual(&a, &b, eZemMatrix));
    // These types have no values that could be equal.
    for (EZemType type : {eZemNone, eZemReference, eZemTypeCount})
        EXPECT_FALSE(zemIsEqual(&a, &a, type)) << type;
}

}  // namespace
