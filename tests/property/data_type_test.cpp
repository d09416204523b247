#include "zemfilesdk/property/data_type.h"

#include "tests/property/tree_fixture.h"

using namespace zemsdk_vq_infra;

using DataType = TreeFixture;

TEST_F(DataType, EveryValueTypeHasABasicDataType)
{
    EXPECT_EQ(KZemDataTypeTable::GetCount(), 109);  // The predefined data types.
    for (int type = 1; type < eZemTypeCount; ++type) {
        EXPECT_EQ(GetZemDataType(EZemType(type)).GetType(), type);
    }
    EXPECT_STREQ(GetZemDataType(eZemVector3).GetName(), "Vector");
    EXPECT_FALSE(GetZemDataType(eZemNone).Valid());
}

TEST_F(DataType, FindReturnsFirstTypeWithTheName)
{
    // `DTNone` means that no data type has this name. The case of letters matters.
    const struct {
        const char* name;
        const KZemDataType& type;
    } cases[] = {
        {"Byte", DTByte},
        {"Warning", DTWarning},
        {"Lcl Translation", DTLocalTranslation},
        {"lcl translation", DTNone},
        {"Visibility", DTLayerElementVisibility},  // DTVisibility has the same name.
        {"Reference", DTReference},                // DTReferenceProperty has the same name.
        {"Url", DTUri},                            // Another name for "Uri".
        {"XRefUrl", DTXRefUri},
        {"", DTNone},
        {nullptr, DTNone},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(KZemDataTypeTable::Find(c.name), c.type) << (c.name ? c.name : "null");
    }
}

TEST_F(DataType, TypeNamesInNativeFilesPreserveTheValueType)
{
    // `word` is the name that native files use for a data type. Several data types can share a name. Reading
    // the name can then result in another data type, but with the same type of value.
    const struct {
        const KZemDataType& type;
        const char* word;
    } cases[] = {
        {DTDouble3, "Vector3D"},  // A name of its own.
        // Types without a name of their own use the first name for the same type of value.
        {DTLocalTranslation, "ColorRGB"},
        {DTVisibility, "double"},
        {DTLayerElementVisibility, "Action"},
        // Types with a name of their own.
        {DTString, "KString"},
        {DTCharPtr, "charptr"},
        {DTStatistics, "Statistics"},
        {DTReferenceProperty, "Reference"},
        // Has no name of its own, but the same type of value as events: none.
        {DTNone, "event"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(ZemDataTypeToFormatPropertyType(c.type), c.word) << c.type.GetName();
    }

    for (int i = 0; i < KZemDataTypeTable::GetCount(); ++i) {
        const KZemDataType& type = KZemDataTypeTable::Get(i);
        const char* word = ZemDataTypeToFormatPropertyType(type);
        EXPECT_EQ(FormatPropertyTypeToZemDataType(word).GetType(), type.GetType()) << type.GetName();
    }
    EXPECT_EQ(FormatPropertyTypeToZemDataType("Reference"), DTReferenceProperty);
    EXPECT_EQ(FormatPropertyTypeToZemDataType("reference"), DTNone);
}

TEST_F(DataType, CreateFromParentCopiesValueTypeAndChildProperties)
{
    KZemDataType parent = KZemDataType::Create("Pair", eZemVector3);
    KZemProperty(parent.GetTypeInfoHandle()).Create(parent.GetTypeInfoHandle(), "First", DTInteger);
    KZemDataType type = KZemDataType::Create("Own", parent);
    EXPECT_STREQ(type.GetName(), "Own");
    EXPECT_EQ(type.GetType(), eZemVector3);
    EXPECT_NE(type, parent);
    // A property with the new type has the child "First" too.
    EXPECT_EQ(Add("p", type).Find("First").GetPropertyDataType(), DTInteger);

    // Destroy the properties before their data type.
    handle.Destroy();
    type.Destroy();
    EXPECT_EQ(type, DTNone);
    parent.Destroy();
}

TEST_F(DataType, ReferencesToTypesStayValidUntilKZemTypesRelease)
{
    const KZemDataType& first = KZemDataTypeTable::Find("Byte");
    for (int i = 0; i < 1000; ++i) {
        KZemDataTypeTable::Create("Own", eZemDouble);
    }
    EXPECT_EQ(first, DTByte);
    // There are 109 predefined types, so the first new type has the index 109.
    EXPECT_EQ(KZemDataTypeTable::Get(109), KZemDataTypeTable::Find("Own"));

    handle.Destroy();
    KZemTypesRelease(nullptr);
    EXPECT_EQ(KZemDataTypeTable::GetCount(), 0);
    EXPECT_EQ(KZemDataTypeTable::Find("Byte"), DTNone);
    EXPECT_FALSE(DTByte.Valid());
    EXPECT_FALSE(DTWarning.Valid());

    // Create the predefined types again.
    KZemTypesInit(nullptr);
    EXPECT_EQ(KZemDataTypeTable::GetCount(), 109);
    EXPECT_STREQ(DTWarning.GetName(), "Warning");
}
