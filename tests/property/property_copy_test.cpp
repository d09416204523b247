#include <cmath>

#include "tests/property/tree_fixture.h"

using namespace zemsdk_vq_infra;

namespace {

using Vector2 = zemVectorTemplate2<double>;
using Vector3 = zemVectorTemplate3<double>;
using Vector4 = zemVectorTemplate4<double>;

template <typename List, typename T>
List ListOf(std::initializer_list<T> elements)
{
    List list;
    for (const T& element : elements) list.Add(element);
    return list;
}

}  // namespace

class PropertyCopy : public TreeFixture {
protected:
    /// Copies a value from one property to another of the same type. The value must not be 0 or empty, like
    /// that of a new property.
    template <typename T>
    void ExpectCopied(const T& value, EZemType type = KZemTypeOf<T>::value)
    {
        const KZemProperty from = Add("from", GetZemDataType(type), value);
        KZemProperty to = Add("to", GetZemDataType(type));
        EXPECT_FALSE(to.CompareValue(from)) << type;
        EXPECT_TRUE(to.CopyValue(from)) << type;
        EXPECT_TRUE(to.CompareValue(from)) << type;
        EXPECT_TRUE(KZemGet<T>(to) == value) << type;
    }
};

TEST_F(PropertyCopy, CopyValueSupportsNumbersVectorsStringsAndLists)
{
    // `ExpectCopied` creates two properties of the same type, copies the value from one to the other, and
    // compares them.
    ExpectCopied<signed char>(-3);
    ExpectCopied<unsigned char>(200);
    ExpectCopied<short>(-300);
    ExpectCopied<unsigned short>(60000);
    ExpectCopied<unsigned int>(4000000000u);
    ExpectCopied<long long>(-9007199254740993);
    ExpectCopied<unsigned long long>(18446744073709551615u);
    ExpectCopied(zemHalfFloat(1.5f));
    ExpectCopied(true);
    ExpectCopied(-7);
    ExpectCopied(-7, eZemEnum);
    ExpectCopied(0.1f);
    ExpectCopied(0.1);
    ExpectCopied(Vector2(1, 2));
    ExpectCopied(Vector3(1, 2, 3));
    ExpectCopied(Vector4(1, 2, 3, 4));
    ExpectCopied(zemVectorTemplate4<Vector4>(Vector4(1, 2, 3, 4), Vector4(), Vector4(), Vector4(5, 6, 7, 8)));
    ExpectCopied(KString("text"));
    ExpectCopied(KTime(46186158001));
    ExpectCopied(zemBlob("a\0b", 3));
    ExpectCopied(zemDistance(3, "ft"));
    ExpectCopied(zemDateTime(31, 12, 2009, 23, 59, 59, 999));
    ExpectCopied(zemURI("http://host/a.zem"));
    ExpectCopied(ListOf<zemStringList, KString>({"a", "b"}));
    ExpectCopied(ListOf<zemColor3List>({Vector3(1, 2, 3)}));
    ExpectCopied(ListOf<zemColor4List>({Vector4(1, 2, 3, 4)}));
    ExpectCopied(ListOf<zemScalarList>({1.5, 2.5}));
    ExpectCopied(ListOf<zemIntegerList>({1, 2}));
}

TEST_F(PropertyCopy, CopyValueRequiresSameOrCompatibleDataType)
{
    // Both properties need the same data type. There are two exceptions: vectors with three and four
    // components, and copies from `float` to `double`. The values of `DTVisibility` are `double` too.
    // References and events can't be copied at all.
    const struct {
        const KZemDataType& to;
        const KZemDataType& from;
        bool copies;
    } cases[] = {
        {DTDouble4, DTDouble3, true},   {DTDouble3, DTDouble4, true},      {DTDouble, DTFloat, true},
        {DTFloat, DTDouble, false},     {DTDouble, DTInteger, false},      {DTDouble3, DTColor3, false},
        {DTVisibility, DTFloat, true},  {DTReference, DTReference, false}, {DTDouble, DTVisibility, false},
        {DTCompound, DTCompound, true}, {DTEvent, DTEvent, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Add("to", c.to).CopyValue(Add("from", c.from)), c.copies)
            << c.to.GetName() << " from " << c.from.GetName();
    }

    // The fourth component becomes 0 if there are only three.
    KZemProperty to4 = Add("to", DTDouble4, Vector4(9, 9, 9, 9));
    EXPECT_TRUE(to4.CopyValue(Add("from", DTDouble3, Vector3(1, 2, 3))));
    EXPECT_EQ(KZemGet<Vector4>(to4), Vector4(1, 2, 3, 0));
}

TEST_F(PropertyCopy, CopyValueFromFloatToDoubleRoundsToSixDigits)
{
    const struct {
        float from;
        double to;
    } cases[] = {{0.1f, 0.1}, {1.23456789f, 1.23457}, {-1e30f, -1e30}, {INFINITY, INFINITY}};
    KZemProperty to = Add("to", DTDouble);
    for (const auto& c : cases) {
        EXPECT_TRUE(to.CopyValue(Add("from", DTFloat, c.from)));
        EXPECT_EQ(KZemGet<double>(to), c.to);
    }
    EXPECT_TRUE(to.CopyValue(Add("from", DTFloat, NAN)));
    EXPECT_TRUE(std::isnan(KZemGet<double>(to)));
}

TEST_F(PropertyCopy, CompareValueConvertsToTypeOfFirstProperty)
{
    // `CompareValue` returns whether the values are equal. NaN isn't equal to itself, and references and
    // compounds are never equal.
    EXPECT_FALSE(Add("a", DTDouble, double(NAN)).CompareValue(Add("b", DTDouble, double(NAN))));
    EXPECT_TRUE(Add("a", DTDouble, 0.0).CompareValue(Add("b", DTDouble, -0.0)));
    EXPECT_FALSE(Add("a", DTReference).CompareValue(Add("b", DTReference)));
    EXPECT_FALSE(Add("a", DTCompound).CompareValue(Add("b", DTCompound)));

    // Both values are converted to the type of the property on which the function is called.
    const KZemProperty whole = Add("a", DTInteger, 2);
    const KZemProperty real = Add("b", DTDouble, 2.5);
    EXPECT_TRUE(whole.CompareValue(real));   // Converts 2.5 to 2.
    EXPECT_FALSE(real.CompareValue(whole));  // Converts 2 to 2.0.
}

TEST_F(PropertyCopy, CopyValueOfCompoundCopiesValuesOfConnectedProperties)
{
    // A compound has no value of its own. `CopyValue` copies the value of each source of `from` to the
    // destination of `to` with the same index.
    KZemProperty from = Add("from", DTCompound);
    KZemProperty to = Add("to", DTCompound);
    from.ConnectSrcProperty(Add("a", DTInteger, 1));
    from.ConnectSrcProperty(Add("b", DTInteger, 2));
    const KZemProperty toA = Add("toA", DTInteger);
    const KZemProperty toB = Add("toB", DTInteger);
    to.ConnectDstProperty(toA);
    EXPECT_FALSE(to.CopyValue(from));  // There are two sources, but only one destination.
    EXPECT_EQ(KZemGet<int>(toA), 0);

    to.ConnectDstProperty(toB);
    EXPECT_TRUE(to.CopyValue(from));
    EXPECT_EQ(KZemGet<int>(toA), 1);
    EXPECT_EQ(KZemGet<int>(toB), 2);
}

TEST_F(PropertyCopy, CopyValueEndsIfCompoundsAreConnectedInCycle)
{
    // `from` and `innerFrom` are sources of each other, and `to` and `innerTo` are destinations of each
    // other.
    KZemProperty from = Add("from", DTCompound);
    KZemProperty innerFrom = Add("innerFrom", DTCompound);
    from.ConnectSrcProperty(innerFrom);
    innerFrom.ConnectSrcProperty(from);
    innerFrom.ConnectSrcProperty(Add("a", DTInteger, 1));

    KZemProperty to = Add("to", DTCompound);
    KZemProperty innerTo = Add("innerTo", DTCompound);
    const KZemProperty toA = Add("toA", DTInteger);
    to.ConnectDstProperty(innerTo);
    innerTo.ConnectDstProperty(to);
    innerTo.ConnectDstProperty(toA);

    EXPECT_TRUE(to.CopyValue(from));
    EXPECT_EQ(KZemGet<int>(toA), 1);
}

TEST_F(PropertyCopy, CreateFromPropertyCopiesValueLabelLimitsAndFlags)
{
    KZemProperty from = Add("mode", DTEnum, 1);
    from.AddEnumValue("Off");
    from.AddEnumValue("On");
    from.SetLabel("Mode");
    from.SetLimits(0, 1);
    from.SetUserTag(42);
    from.ModifyFlag(ZemPropertyFlags::eFlagAnimatable | ZemPropertyFlags::eFlagNotSaved, true);

    KZemProperty other = Add("other", DTCompound);
    KZemProperty::Create(other, "mode", DTEnum).ModifyFlag(ZemPropertyFlags::eFlagL, true);
    // `Create` first changes the existing property "mode", and then adds another one with this name.
    for (const bool checkForDuplicate : {true, false}) {
        const KZemProperty made = KZemProperty::Create(other, from, checkForDuplicate);
        EXPECT_EQ(made == other.Find("mode"), checkForDuplicate);
        EXPECT_EQ(made.GetPropertyDataType(), DTEnum);
        EXPECT_EQ(made.GetLabel(), "Mode");
        EXPECT_EQ(made.GetMinLimit(), 0);
        EXPECT_EQ(made.GetMaxLimit(), 1);
        EXPECT_EQ(made.GetUserTag(), 42);
        EXPECT_EQ(KZemGet<int>(made), 1);
        ASSERT_EQ(made.GetEnumCount(), 2);
        EXPECT_STREQ(made.GetEnumValue(1), "On");
        EXPECT_TRUE(made.GetFlag(ZemPropertyFlags::eFlagAnimatable));
        // `from` doesn't have the flag L, so an existing property loses it. `eFlagNotSaved` is never copied.
        EXPECT_FALSE(made.GetFlag(ZemPropertyFlags::eFlagL));
        EXPECT_FALSE(made.GetFlag(ZemPropertyFlags::eFlagNotSaved));
    }
    // Copying to the same property again adds no enumeration texts.
    EXPECT_EQ(KZemProperty::Create(other, from), other.Find("mode"));
    EXPECT_EQ(other.Find("mode").GetEnumCount(), 2);

    // An existing property with another type of value isn't changed.
    KZemProperty text = Add("text", DTCompound);
    KZemProperty::Create(text, "mode", DTString, "Text");
    EXPECT_EQ(KZemProperty::Create(text, from).GetLabel(), "Text");
}
