#include "zemfilesdk/property/legacy_data_type.h"

#include <cstring>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "zemfilesdk/base/time.h"

using namespace zemsdk_vq_infra;

namespace {

TEST(LegacyDataType, TheTableIsSortedAndFindsEveryType)
{
    ASSERT_GE(KDataTypeGetCount(), 47);
    for (int i = 0; i < KDataTypeGetCount(); i++) {
        const char* name = KDataTypeGet(i)->GetName();
        EXPECT_EQ(KDataTypeGet(name), KDataTypeGet(i)) << name;
        EXPECT_TRUE(i == 0 || std::strcmp(KDataTypeGet(i - 1)->GetName(), name) < 0) << name;
    }
    EXPECT_EQ(KDataTypeGet(0), KDataTypeAction::DataType);
    EXPECT_EQ(KDataTypeGet("Trigger"), KDataTypeAction::DataType);
    EXPECT_EQ(KDataTypeGet("number"), nullptr);
}

TEST(LegacyDataType, EachKindHasItsShape)
{
    const struct {
        KDataType* type;
        const char* name;
        KDataType* base;
        int size;
        int members;
        std::vector<std::string> memberNames;
    } cases[] = {
        {KDataTypeWeight::DataType, "Weight", KDataTypeNumber::DataType, 8, 1, {}},
        {KDataTypeVector::DataType, "Vector", KDataTypeVector::DataType, 24, 3, {"x", "y", "z", "?"}},
        {KDataTypeColor::DataType, "Color", KDataTypeVector::DataType, 24, 3, {"r", "g", "b", "?"}},
        {KDataTypeColorHSB::DataType, "HSB", KDataTypeVector::DataType, 24, 3, {"H", "S", "B", "?"}},
        {KDataTypeScalingUV::DataType, "Scaling UV", KDataTypeVector::DataType, 24, 3, {"U", "V", "?"}},
        {KDataTypeColorAndAlpha::DataType,
         "ColorAndAlpha",
         KDataTypeVector4::DataType,
         32,
         4,
         {"r", "g", "b", "a"}},
        {KDataTypeLclQuaternion::DataType,
         "Lcl Quaternion",
         KDataTypeVector4::DataType,
         32,
         4,
         {"x", "y", "z", "w"}},
        {KDataTypeMatrixRotation::DataType, "Matrix Rotation", KDataTypeMatrix::DataType, 128, 16, {}},
        {KDataTypeTime::DataType, "Time", KDataTypeTime::DataType, 8, 0, {"?"}},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(c.type->GetName(), c.name);
        EXPECT_EQ(c.type->GetBaseDataType(), c.base) << c.name;
        EXPECT_EQ(c.type->SizeOf(), c.size) << c.name;
        EXPECT_EQ(c.type->GetMemberCount(), c.members) << c.name;
        for (size_t i = 0; i < c.memberNames.size(); i++)
            EXPECT_EQ(c.type->GetMemberName(int(i)), c.memberNames[i]) << c.name;
        EXPECT_EQ(c.type->GetMemberName(0) == nullptr, c.memberNames.empty()) << c.name;
    }
    EXPECT_TRUE(KDataTypeBool::DataType->IsOrdinal());
    EXPECT_FALSE(KDataTypeReal::DataType->IsOrdinal());
}

TEST(LegacyDataType, VectorsAreReadFromBraces)
{
    const struct {
        const char* text;
        bool read;
        std::vector<double> values;
    } cases[] = {
        {"{1,2,3}", true, {1, 2, 3}},  {"{ 1, 2, 3}", true, {1, 2, 3}}, {"{1,2}", false, {1, 2, 9}},
        {"{1,2,3", false, {1, 2, 3}},  {"{1 ,2,3}", false, {1, 9, 9}},  {"1,2,3}", false, {9, 9, 9}},
        {"{1,x,3}", false, {1, 9, 9}}, {"", false, {9, 9, 9}},          {"{1,2,3,4}", false, {1, 2, 3}},
    };
    for (const auto& c : cases) {
        std::vector<double> values(3, 9.0);
        EXPECT_EQ(KDataTypeColor::DataType->Set(c.text, values.data()), c.read) << c.text;
        EXPECT_EQ(values, c.values) << c.text;
    }
}

TEST(LegacyDataType, ATimeIsTicksNotADouble)
{
    const KTime second(KTime::kSecondTicks);
    KTime read;
    char text[64];
    EXPECT_TRUE(KDataTypeTime::DataType->Get(text, sizeof text, &second));
    EXPECT_TRUE(KDataTypeTime::DataType->Set(text, &read));
    EXPECT_EQ(read, second);
    const KTime next(KTime::kSecondTicks + 1);
    EXPECT_FALSE(KDataTypeTime::DataType->IsEqual(&second, &next, 1e9));
    EXPECT_TRUE(KDataTypeTime::DataType->Init(&read));
    EXPECT_EQ(read, KTime(0));
}

TEST(LegacyDataType, MembersMayDifferByTheTolerance)
{
    const double a[] = {0.5, 0.5, 0.5}, b[] = {0.505, 0.5, 0.5};
    EXPECT_TRUE(KDataTypeColor::DataType->IsEqual(a, b, 0.01));
    EXPECT_FALSE(KDataTypeColor::DataType->IsEqual(a, b, 0.001));
}

TEST(LegacyDataType, AHostsTypeJoinsTheTable)
{
    static KDataTypeNumber type("Charge");
    EXPECT_EQ(KDataTypeGet("Charge"), &type);
    EXPECT_EQ(type.GetBaseDataType(), KDataTypeNumber::DataType);
    EXPECT_EQ(KDataTypeGet("Camera Index"), KDataTypeCameraIndex::DataType);
    EXPECT_EQ(KDataTypeGet("Color"), KDataTypeColor::DataType);
}

}  // namespace
