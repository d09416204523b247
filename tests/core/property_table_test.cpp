#include "zemfilesdk/core/property_table.h"

#include <gtest/gtest.h>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/light.h"

using namespace zemsdk_vq_infra;

namespace {

using PropertyTable = ManagerFixture;

TEST_F(PropertyTable, ConstructKeepsExistingValuesUnlessForced)
{
    // Each row contains the name, type, default value, flags and limits of a property, and the labels of an
    // enumeration.
    const KZemPropertyTable table = {
        {nullptr, "Angle", DTDouble, 40.0, KZemPropertyTable::kAnimated, {1, 179}},
        {nullptr, "Kind", DTEnum, 1, {}, {}, {"Point", "Spot"}},
        {nullptr, "Gobo", DTString, "none"},
    };
    KZemObject* object = KZemObject::Create(manager, "");
    KZemTypedProperty<double> angle = KZemProperty::Create(object, "Angle", DTDouble);
    angle.Set(7);

    table.Construct(*object, false);
    // The existing property "Angle" only gets its limits from the table.
    EXPECT_EQ(angle.Get(), 7);
    EXPECT_FALSE(angle.GetFlag(ZemPropertyFlags::eFlagAnimatable));
    EXPECT_EQ(angle.GetMaxLimit(), 179);
    EXPECT_EQ(KZemGet<int>(object->FindProperty("Kind")), 1);
    EXPECT_EQ(KZemGet<KString>(object->FindProperty("Gobo")), "none");

    // With `true`, existing properties also get the default values and flags from the table.
    table.Construct(*object, true);
    EXPECT_EQ(angle.Get(), 40);
    EXPECT_TRUE(angle.GetFlag(ZemPropertyFlags::eFlagAnimatable));
    EXPECT_EQ(object->FindProperty("Kind").GetEnumCount(), 2);  // The labels weren't added again.

    // `Reset` restores the default values.
    angle.Set(7);
    table.Reset(*object);
    EXPECT_EQ(angle.Get(), 40);
}

TEST_F(PropertyTable, ConstructDistinguishesTablesWithSameFirstRow)
{
    const KZemPropertyTable one = {{nullptr, "Intensity", DTDouble}, {nullptr, "Fog", DTDouble}};
    const KZemPropertyTable other = {{nullptr, "Intensity", DTDouble},
                                     {nullptr, "DecayStart", DTDouble, {}, {}, {0, 5}}};
    KZemLight* light = KZemLight::Create(manager, "");
    // `Construct` caches the properties that it finds for a table. The second call must search for
    // "DecayStart", and not use the cached property "Fog".
    one.Construct(*light, false);
    other.Construct(*light, false);
    EXPECT_EQ(light->FindProperty("DecayStart").GetMaxLimit(), 5);
    EXPECT_NE(light->FindProperty("Fog").GetMaxLimit(), 5);
}

}  // namespace
