#include "zemfilesdk/property/property_handle.h"

#include "tests/property/property_fixture.h"

using namespace zemsdk_vq_infra;

namespace {

using PropertyHandle = PropertyFixture;

TEST_F(PropertyHandle, HandleWithoutPageReturnsDefaultValuesInsteadOfCrashing)
{
    // A handle usually refers to a property of a page. This one has no page.
    KZemPropertyHandle none;
    double value = 0;
    EXPECT_FALSE(none.Valid());
    EXPECT_FALSE(none.IsRoot());
    EXPECT_STREQ(none.GetName(), "");
    EXPECT_STREQ(none.GetEnumValue(0), "");
    EXPECT_EQ(none.GetFlagsInheritType(ZemPropertyFlags::eFlagAnimatable, false), eInheritTypeInherit);
    EXPECT_EQ(none.GetValueInheritType(false), eInheritTypeLocal);
    EXPECT_FALSE(none.Set(&value, eZemDouble, true));
    EXPECT_FALSE(none.ConnectSrc(none, eZemConnectionUnset));
    EXPECT_EQ(none.GetChild(), none);
    EXPECT_EQ(none.Add("x", none), none);
    EXPECT_EQ(none.GetSrc(nullptr, 0), none);
    EXPECT_FALSE(none.Destroy());
}

TEST_F(PropertyHandle, DestroyDeletesPropertyOrEntirePageIfCalledOnRoot)
{
    KZemPropertyHandle type = KZemPropertyHandle::Create("Vector", eZemVector3);
    EXPECT_STREQ(type.GetName(), "Vector");
    KZemPropertyHandle root = KZemPropertyHandle::Create();
    KZemPropertyHandle instance = KZemPropertyHandle::Create(root);
    KZemPropertyHandle parent = root.Add("Parent", type);
    const KZemPropertyHandle child = parent.Add("Child", type);
    EXPECT_TRUE(child.GetTypeInfo().Is(type));

    // `instance` only inherits this property, so there is nothing to delete.
    KZemPropertyHandle inherited = instance.GetChild();
    inherited.Destroy();
    EXPECT_TRUE(inherited.Valid());

    parent.Destroy();
    EXPECT_FALSE(parent.Valid());
    EXPECT_FALSE(root.GetChild().Valid());
    EXPECT_EQ(root.GetFirstDescendent(), child);  // The child of a destroyed property is kept.

    // Destroying a root property deletes its page.
    for (KZemPropertyHandle* page : {&instance, &root, &type}) {
        page->Destroy();
        EXPECT_FALSE(page->IsRoot());
    }
}

TEST_F(PropertyHandle, GetReferenceToAndGetReferencedByReturnOwnersOfPages)
{
    // The page of `instance` inherits from the page of `root`. The owner of a page is usually an object.
    // Here, it is the address of a variable.
    int owner = 0;
    int instanceOwner = 0;
    KZemPropertyHandle root = KZemPropertyHandle::Create();
    KZemPropertyHandle instance = KZemPropertyHandle::Create(root);
    EXPECT_FALSE(instance.IsAReferenceTo());  // The page of `root` has no owner yet.
    root.SetPageDataPtr(&owner);
    instance.SetPageDataPtr(&instanceOwner);
    EXPECT_EQ(instance.GetReferenceTo(), &owner);
    ASSERT_EQ(root.GetReferencedByCount(), 1);
    EXPECT_EQ(root.GetReferencedBy(0), &instanceOwner);
    EXPECT_EQ(root.GetReferencedBy(1), nullptr);
    EXPECT_TRUE(instance.PushPropertiesToParentInstance());  // Succeeds for root properties.
    instance.Destroy();
    EXPECT_FALSE(root.IsReferencedBy());
    root.Destroy();
}

}  // namespace
