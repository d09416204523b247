#include "zemfilesdk/property/property_info.h"

#include "tests/property/property_fixture.h"

using namespace zemsdk_vq_infra;

namespace {

using Flags = ZemPropertyFlags;

constexpr Flags::eZemPropertyFlags Bits(int flags)
{
    return static_cast<Flags::eZemPropertyFlags>(flags);
}

/// Holds a reference to an info, so that the info is deleted at the end of the test.
class OwnedInfo {
public:
    explicit OwnedInfo(KZemPropertyInfo* info) : mInfo(info) { mInfo->IncRef(); }
    ~OwnedInfo() { mInfo->DecRef(); }
    OwnedInfo(const OwnedInfo&) = delete;
    KZemPropertyInfo* operator->() const { return mInfo; }

private:
    KZemPropertyInfo* mInfo;
};

using PropertyInfo = PropertyFixture;

TEST(PropertyIdGenerator, AssignmentCopiesNextId)
{
    KZemPropertyIdGenerator original;
    original.GetNextIdAndInc();
    KZemPropertyIdGenerator copy;
    copy = original;
    EXPECT_EQ(copy.GetNextId(), 1);
}

TEST(PropertyFlags, MaskContainsFlagsThatAreNotInherited)
{
    // A property page sets the flags in the mask itself, and inherits the others from another page. Removing
    // a flag from the mask makes it inherited, but keeps its value.
    KZemPropertyFlags word(Bits(0x21));
    word.UnsetMask(Bits(0x20));
    EXPECT_EQ(word.GetFlags(), 0x21);
    EXPECT_EQ(word.GetMask(), 0x01);
    EXPECT_EQ(word.GetFlagsInheritType(Bits(0x20)), eInheritTypeInherit);
    EXPECT_EQ(word.GetFlagsInheritType(Bits(0x21)), eInheritTypeLocal);  // 0x01 is still in the mask.

    KZemPropertyFlags other;
    other.SetFlags(Bits(0x1), Bits(0x3));
    EXPECT_EQ(other.GetMask(), 0x1);
    EXPECT_EQ(other.GetMergedFlags(Bits(0x5)), 0x7);  // Inherits 0x4, and has 0x3 itself.
    // Compares only the given flags.
    EXPECT_TRUE(other.Equal(word, Bits(0x1)));
    EXPECT_FALSE(other.Equal(word, Bits(0x2)));
}

TEST_F(PropertyInfo, LimitsAreConvertedToTypeOfProperty)
{
    OwnedInfo info(KZemPropertyInfo::Create("Size", eZemInteger));
    const double low = 2.75;
    double read = 0;
    EXPECT_FALSE(info->GetMinMax(KZemPropertyInfo::eValueMin, &read, eZemDouble));
    EXPECT_TRUE(info->SetMinMax(KZemPropertyInfo::eValueMin, &low, eZemDouble));
    EXPECT_TRUE(info->GetMinMax(KZemPropertyInfo::eValueMin, &read, eZemDouble));
    EXPECT_EQ(read, 2.0);  // The property is an integer, so 2.75 became 2.
    EXPECT_FALSE(info->HasMinMax(KZemPropertyInfo::eValueMax));
}

TEST_F(PropertyInfo, SetMinMaxRejectsLimitsForStringsBlobsUrisAndLists)
{
    const KString text = "a text that is long enough to own memory";
    const zemBlob blob("bytes", 5);
    const zemURI uri("/a");
    const zemStringList list;
    // The last two cases are strings that can't be converted to the type of the property.
    const struct {
        EZemType property;
        const void* limit;
        EZemType type;
    } cases[] = {
        {eZemString, &text, eZemString}, {eZemBlob, &blob, eZemBlob},
        {eZemURI, &uri, eZemURI},        {eZemStringList, &list, eZemStringList},
        {eZemFloat, &text, eZemString},  {eZemNone, &text, eZemString},
    };
    for (const auto& c : cases) {
        OwnedInfo info(KZemPropertyInfo::Create("x", c.property));
        EXPECT_FALSE(info->SetMinMax(KZemPropertyInfo::eValueMin, c.limit, c.type)) << c.property;
        EXPECT_FALSE(info->HasMinMax(KZemPropertyInfo::eValueMin)) << c.property;
    }
}

TEST_F(PropertyInfo, EnumValuesCanBeEditedForEnumsButNotIntegers)
{
    // `AddEnumValue` returns the index of the new name. It returns -1 if the name already exists, or if the
    // type of the property has no enumeration names.
    OwnedInfo info(KZemPropertyInfo::Create("Order", eZemEnum));
    EXPECT_EQ(info->AddEnumValue("A"), 0);
    EXPECT_EQ(info->AddEnumValue("A"), -1);
    EXPECT_EQ(info->AddEnumValue("B"), 1);
    info->InsertEnumValue(0, "B");  // B, A, B
    info->SetEnumValue(1, "C");     // B, C, B
    info->RemoveEnumValue(0);       // C, B
    ASSERT_EQ(info->GetEnumCount(), 2);
    EXPECT_STREQ(info->GetEnumValue(0), "C");
    EXPECT_STREQ(info->GetEnumValue(1), "B");
    EXPECT_EQ(info->GetEnumValue(2), nullptr);

    OwnedInfo number(KZemPropertyInfo::Create("Count", eZemInteger));
    EXPECT_EQ(number->AddEnumValue("A"), -1);
    EXPECT_EQ(number->GetEnumCount(), 0);
}

TEST_F(PropertyInfo, CloneCopiesOnlyNameAndType)
{
    OwnedInfo info(KZemPropertyInfo::Create("Size", eZemInteger));
    const int limit = 1;
    info->SetLabel("The size");
    info->SetUserTag(7);
    info->SetMinMax(KZemPropertyInfo::eValueMax, &limit, eZemInteger);

    OwnedInfo clone(info->Clone(nullptr));
    EXPECT_STREQ(clone->GetName(), "Size");
    EXPECT_EQ(clone->GetType(), eZemInteger);
    EXPECT_STREQ(clone->GetLabel(), "");
    EXPECT_EQ(clone->GetUserTag(), 0);
    EXPECT_FALSE(clone->HasMinMax(KZemPropertyInfo::eValueMax));
}

}  // namespace
