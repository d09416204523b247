#include "zemfilesdk/property/legacy_data_type.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/base/application.h"
#include "zemfilesdk/base/config_file.h"
#include "zemfilesdk/base/time.h"

using namespace zemsdk_vq_infra;

namespace {

TEST(LegacyDataType, TypesAreSortedAndFoundByName)
{
    ASSERT_GE(KDataTypeGetCount(), 47);  // At least the predefined types.
    for (int i = 0; i < KDataTypeGetCount(); i++) {
        const char* name = KDataTypeGet(i)->GetName();
        EXPECT_EQ(KDataTypeGet(name), KDataTypeGet(i)) << name;
        EXPECT_TRUE(i == 0 || std::strcmp(KDataTypeGet(i - 1)->GetName(), name) < 0) << name;
    }
    EXPECT_EQ(KDataTypeGet(0), KDataTypeAction::DataType);
    EXPECT_EQ(KDataTypeGet("Trigger"), KDataTypeAction::DataType);  // Another name for "Action".
    EXPECT_EQ(KDataTypeGet("number"), nullptr);                     // The name is "Number".
}

TEST(LegacyDataType, TypesReportSizeBaseTypeAndMemberNames)
{
    // The members are the components of a value, and `size` is its size in bytes. `GetMemberName` returns "?"
    // for an index without a name. If `memberNames` is empty, the type has no names at all.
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

TEST(LegacyDataType, SetParsesVectorsInBraces)
{
    // `read` is whether `Set` succeeds. If it fails, it can already have changed some components.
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
        std::vector<double> values(3, 9.0);  // A 9 in the result is a component that Set hasn't changed.
        EXPECT_EQ(KDataTypeColor::DataType->Set(c.text, values.data()), c.read) << c.text;
        EXPECT_EQ(values, c.values) << c.text;
    }
}

TEST(LegacyDataType, MatrixCanBeConvertedToStringAndBack)
{
    double written[16], read[16];
    for (int i = 0; i < 16; i++) written[i] = i % 2 ? 1e30 : -2.0 * i;
    char text[1024];
    ASSERT_TRUE(KDataTypeMatrix::DataType->Get(text, sizeof text, written));
    ASSERT_TRUE(KDataTypeMatrix::DataType->Set(text, read));
    EXPECT_TRUE(KDataTypeMatrix::DataType->IsEqual(written, read, 0.0));
}

TEST(LegacyDataType, GetTruncatesStringToBufferSize)
{
    const double values[] = {1, 2, 3};
    char text[8] = "#######";
    // There is space for two characters and the terminating null.
    EXPECT_TRUE(KDataTypeVector::DataType->Get(text, 3, values));
    EXPECT_EQ(std::string(text, 8), std::string("{1\0####\0", 8));
    EXPECT_FALSE(KDataTypeVector::DataType->Get(text, 0, values));
}

TEST(LegacyDataTypeDeathTest, GetUsesNumberOfDecimalsFromUserSettings)
{
    const struct {
        const char* setting;
        const char* text;
    } cases[] = {
        {nullptr, "{1.00,2.00,3.25}"},
        {"1", "{1.0,2.0,3.2}"},  // 3.25 is halfway, and is rounded to the even digit.
        {"-4", "{1,2,3}"},       // The minimum is 0.
        // The maximum is 17.
        {"4000", "{1.00000000000000000,2.00000000000000000,3.25000000000000000}"},
    };
    for (const auto& c : cases) {
        const TemporaryFolder folder;
        KLib_SetConfigDirectory(folder.Path().c_str());
        if (c.setting) KConfigFile("@Application.txt", false).Set("NumericField", "Decimal", c.setting);
        const auto printVector = [] {
            const double values[] = {1, 2, 3.25};
            char text[128];
            KDataTypeVector::DataType->Get(text, sizeof text, values);
            std::fputs(text, stderr);
            std::_Exit(0);
        };
        // Each case needs its own process, since the setting is read only once.
        EXPECT_EXIT(printVector(), testing::ExitedWithCode(0), testing::StrEq(c.text)) << c.text;
    }
    KLib_SetConfigDirectory(nullptr);
}

TEST(LegacyDataType, WholeFramesAreConvertedExactlyAndTimesAreComparedExactly)
{
    // A tick is the smallest unit of time. The string contains the frame instead of the ticks, so only times
    // of whole frames are converted back exactly. But comparisons don't ignore a single tick.
    const KTime second(KTime::kSecondTicks);
    KTime read;
    char text[64];
    EXPECT_TRUE(KDataTypeTime::DataType->Get(text, sizeof text, &second));
    EXPECT_TRUE(KDataTypeTime::DataType->Set(text, &read));
    EXPECT_EQ(read, second);
    const KTime next(KTime::kSecondTicks + 1);
    EXPECT_FALSE(KDataTypeTime::DataType->IsEqual(&second, &next, 1e9));  // Ignores the tolerance.
    EXPECT_TRUE(KDataTypeTime::DataType->Init(&read));
    EXPECT_EQ(read, KTime(0));
}

TEST(LegacyDataType, IsEqualAllowsDifferencesUpToTolerance)
{
    const double a[] = {0.5, 0.5, 0.5}, b[] = {0.505, 0.5, 0.5};
    EXPECT_TRUE(KDataTypeColor::DataType->IsEqual(a, b, 0.01));
    EXPECT_FALSE(KDataTypeColor::DataType->IsEqual(a, b, 0.001));
}

TEST(LegacyDataType, TypeCreatedByHostCanBeFoundByName)
{
    static KDataTypeNumber type("Charge");  // Adds itself to the table of types.
    EXPECT_EQ(KDataTypeGet("Charge"), &type);
    EXPECT_EQ(type.GetBaseDataType(), KDataTypeNumber::DataType);
    // The library's own types are still found.
    EXPECT_EQ(KDataTypeGet("Camera Index"), KDataTypeCameraIndex::DataType);
    EXPECT_EQ(KDataTypeGet("Color"), KDataTypeColor::DataType);
}

}  // namespace
