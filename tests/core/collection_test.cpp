#include "zemfilesdk/core/collection.h"

#include "zemfilesdk/core/object_metadata.h"

#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

using Collection = ObjectFixture;

TEST_F(Collection, ObjectsCanBelongToSeveralCollections)
{
    KZemCollection* collection = KZemCollection::Create(manager, "first");
    KZemCollection* other = KZemCollection::Create(manager, "second");
    Node* node = Node::Create(manager, "node");
    Attribute* attribute = Attribute::Create(manager, "attribute");
    for (KZemObject* member : {static_cast<KZemObject*>(node), static_cast<KZemObject*>(attribute)}) {
        EXPECT_TRUE(collection->AddMember(member));
    }
    EXPECT_TRUE(other->AddMember(attribute));

    // Criteria select some of the members, here only the nodes.
    KZemQuery* nodes = KZemQueryClassId::Create(Node::ClassId);
    EXPECT_EQ(collection->GetMemberCount(), 2);
    EXPECT_EQ(collection->GetMemberCount(KZemCriteria(nodes)), 1);
    EXPECT_EQ(collection->GetMember(KZemCriteria(nodes)), node);
    EXPECT_EQ(collection->GetMember(KZemCriteria(nodes), 1), nullptr);
    nodes->Unref();

    // An object that is selected in one collection is selected in all.
    collection->SetSelectedAll(true);
    EXPECT_TRUE(other->GetSelected(attribute));
    EXPECT_TRUE(node->GetSelected());
    EXPECT_FALSE(collection->GetSelected(nullptr));
    // Selecting null has no effect.
    collection->SetSelected(nullptr, true);

    // An object that is removed from one collection is kept in the other.
    EXPECT_TRUE(collection->RemoveMember(attribute));
    EXPECT_FALSE(collection->IsMember(attribute));
    EXPECT_TRUE(other->IsMember(attribute));

    // The clone of a collection has no members.
    auto* clone = KZemCheckedCast<KZemCollection>(collection->Clone(other, KZemObject::eDeepClone));
    ASSERT_NE(clone, nullptr);
    EXPECT_STREQ(clone->GetName(), "first");
    EXPECT_EQ(clone->GetMemberCount(), 0);
    EXPECT_TRUE(other->IsMember(clone));

    other->Destroy();
    EXPECT_EQ(Attribute::living, 1);  // A collection doesn't own its members.
}

TEST_F(Collection, ClonesOfMetaDataHaveNamesAndPropertiesOfOriginal)
{
    KZemObjectMetaData* original = KZemObjectMetaData::Create(manager, "notes");
    original->SetInitialName("first notes");
    original->SetName("notes");
    KZemTypedProperty<int> stars = KZemProperty::Create(original, "Stars", DTInteger);
    stars.Set(4);
    KZemObjectMetaData* reference = original->TypedClone(nullptr, KZemObject::eReferenceClone);
    KZemObjectMetaData* copy = original->TypedClone(nullptr, KZemObject::eDeepClone);
    stars.Set(5);

    // A reference clone reads the new value from its original. A deep clone has its own value.
    EXPECT_EQ(KZemGet<int>(reference->FindProperty("Stars")), 5);
    EXPECT_EQ(KZemGet<int>(copy->FindProperty("Stars")), 4);
    for (KZemObjectMetaData* clone : {reference, copy}) {
        EXPECT_STREQ(clone->GetName(), "notes");
        EXPECT_STREQ(clone->GetInitialName(), "first notes");
        EXPECT_EQ(clone->GetTypeName(), "ObjectMetaData");
    }
    EXPECT_EQ(original->TypedClone(nullptr, KZemObject::eNoClone), nullptr);
}
