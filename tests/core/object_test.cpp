#include "zemfilesdk/core/object.h"

#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

using Object = ObjectFixture;

TEST_F(Object, CreateInitializesNameIdAndFlags)
{
    // The first object of a class has another update id, because it stores the defaults of the class.
    Attribute::Create(manager, "first");
    Attribute* a = Attribute::Create(manager, nullptr);
    Attribute* b = Attribute::Create(manager, "b");
    EXPECT_STREQ(a->GetName(), "");
    EXPECT_STREQ(b->GetInitialName(), "b");
    EXPECT_EQ(b->GetUniqueID(), a->GetUniqueID() + 1);
    EXPECT_EQ(a->GetObjectFlags(), 0x100000u);  // `eObjectContentLoaded`.
    EXPECT_EQ(a->GetUpdateId(), -1);
    EXPECT_FALSE(a->GetSelected());
    EXPECT_EQ(a->GetZemSdkManager(), manager);
    EXPECT_EQ(a->GetDocument(), nullptr);
    EXPECT_EQ(a->GetRootDocument(), nullptr);
    // Without a container, there is no manager that could create the object.
    EXPECT_EQ(Node::Create(static_cast<KZemObject*>(nullptr), "x"), nullptr);
}

TEST_F(Object, ObjectsInheritDefaultsOfTheirClass)
{
    // The default value of "Number" is 1.5.
    Node* first = Node::Create(manager, "first");
    Node* second = Node::Create(manager, "second");
    const KZemPropertyHandle defaults = *Node::ClassId.GetRootClassDefaultPropertyHandle();
    EXPECT_STREQ(defaults.GetName(), "KZemNode");
    for (Node* node : {first, second}) {
        EXPECT_EQ(node->GetNumber(), 1.5);
        EXPECT_EQ(node->mNumber.GetValueInheritType(), eInheritTypeInherit);
    }

    // A new value of one object affects neither the other objects nor the defaults.
    first->SetNumber(3);
    EXPECT_EQ(second->GetNumber(), 1.5);
    Node* third = Node::Create(manager, "third");
    EXPECT_EQ(third->GetNumber(), 1.5);
    EXPECT_EQ(KZemGet<double>(defaults.Find("Number", true)), 1.5);

    // The defaults are destroyed with the last object of the class, and created again with the next.
    for (Node* node : {first, second, third}) node->Destroy();
    EXPECT_FALSE(Node::ClassId.GetRootClassDefaultPropertyHandle()->Valid());
    EXPECT_EQ(Node::Create(manager, "again")->GetNumber(), 1.5);
}

TEST_F(Object, ReferenceCloneReadsValuesFromOriginal)
{
    Node* container = Node::Create(manager, "container");
    Node* original = Node::Create(manager, "original");
    original->SetObjectFlags(KZemObject::eObjectNotSaved, true);
    original->SetNumber(2);
    auto* clone = static_cast<Node*>(original->Clone(container, KZemObject::eReferenceClone));
    EXPECT_STREQ(clone->GetName(), "original");
    EXPECT_EQ(clone->GetObjectFlags(), original->GetObjectFlags());
    EXPECT_TRUE(container->IsConnectedSrcObject(clone));
    EXPECT_EQ(clone->GetReferenceTo(), original);
    EXPECT_FALSE(original->IsAReferenceTo());
    EXPECT_EQ(original->GetReferencedByCount(), 1);
    EXPECT_EQ(original->GetReferencedBy(0), clone);

    // The clone reads the value of the original until it gets a value of its own.
    original->SetNumber(3);
    EXPECT_EQ(clone->GetNumber(), 3);
    clone->SetNumber(4);
    EXPECT_EQ(original->GetNumber(), 3);
    // After the original is destroyed, the clone keeps its value, but no longer refers to an original.
    original->Destroy();
    EXPECT_EQ(clone->GetNumber(), 4);
    EXPECT_FALSE(clone->IsAReferenceTo());
}

TEST_F(Object, DeepCloneIsIndependentOfOriginal)
{
    Node* original = Node::Create(manager, "original");
    original->SetNumber(2);
    const KZemProperty group = KZemProperty::Create(original, "Group", DTCompound);
    KZemProperty value = KZemProperty::Create(group, "Value", DTInteger);
    const int seven = 7;
    value.Set(&seven, eZemInteger);

    auto* clone = static_cast<Node*>(original->Clone(nullptr, KZemObject::eDeepClone));
    // The clone has its own copies of all properties.
    original->Destroy();
    EXPECT_STREQ(clone->GetName(), "original");
    EXPECT_EQ(clone->GetNumber(), 2);
    EXPECT_EQ(KZemGet<int>(clone->FindPropertyHierarchical("Group|Value")), 7);
    EXPECT_EQ(clone->GetDstObjectCount(), 0);
    EXPECT_EQ(clone->Clone(nullptr, KZemObject::eNoClone), nullptr);
}

TEST_F(Object, TypedCloneReturnsNullForObjectOfAnotherClass)
{
    Node* node = Node::Create(manager, "node");
    EXPECT_EQ(node->TypedClone(nullptr, KZemObject::eDeepClone)->GetClassId(), Node::ClassId);
    EXPECT_EQ(Node::living, 2);
    // The node is cast to an attribute. Its clone is a node, and so is destroyed again.
    using AttributeBinding = KZemObjectBinding<Attribute>;
    EXPECT_EQ(
        AttributeBinding::TypedClone(reinterpret_cast<Attribute*>(node), nullptr, KZemObject::eDeepClone),
        nullptr);
    EXPECT_EQ(Node::living, 2);
}

TEST_F(Object, SetUserDataPtrStoresOnePointerPerKey)
{
    Node* node = Node::Create(manager, "node");
    int a = 0;
    int b = 0;
    // Without a key, the pointer is stored under the object's unique ID.
    const uint64_t key = node->GetUniqueID() + 1;
    EXPECT_EQ(node->GetUserDataPtr(), nullptr);
    node->SetUserDataPtr(key, &a);
    node->SetUserDataPtr(&a);
    node->SetUserDataPtr(key, &b);
    EXPECT_EQ(node->GetUserDataPtr(key), &b);
    EXPECT_EQ(node->GetUserDataPtr(), &a);
    EXPECT_EQ(node->GetUserDataPtr(key + 1), nullptr);
}

// Destruction.

TEST_F(Object, DestroyKeepsChildrenAndSharedAttributes)
{
    Node* parent = Node::Create(manager, "parent");
    Node* child = Node::Create(parent, "child");
    Attribute* own = Attribute::Create(parent, "own");
    Attribute* shared = Attribute::Create(parent, "shared");
    child->ConnectSrcObject(shared);
    EXPECT_EQ(own->GetDstObject(), parent);
    parent->Destroy();
    // `child` and `shared` are left. `own` was destroyed, because no other node used it.
    EXPECT_EQ(Node::living, 1);
    EXPECT_EQ(Attribute::living, 1);
    EXPECT_EQ(shared->GetDstObjectCount(), 1);
    EXPECT_EQ(child->GetDstObjectCount(), 0);
    // `shared` is destroyed with the last node that uses it.
    child->Destroy();
    EXPECT_EQ(Attribute::living, 0);
}

TEST_F(Object, RecursiveDestroyDestroysAllNodesAfterCycleWasRefused)
{
    Node* a = Node::Create(manager, "a");
    Node* b = Node::Create(a, "b");
    // Nodes refuse both connections, because they would form cycles.
    b->ConnectSrcObject(a);
    b->ConnectSrcObject(b);
    a->Destroy(true);
    EXPECT_EQ(Node::living, 0);
}

TEST_F(Object, DeeplyNestedNodesCanBeMovedAndDestroyed)
{
    // Functions that visit 100,000 nested nodes must not overflow the stack.
    constexpr int kLevels = 100000;
    KZemDocument* document = KZemDocument::Create(manager, "document");
    KZemDocument* other = KZemDocument::Create(manager, "other");
    Node* top = Node::Create(manager, "top");
    Node* bottom = top;
    for (int i = 0; i < kLevels; ++i) bottom = Node::Create(bottom, "node");

    document->ConnectSrcObject(top);
    EXPECT_EQ(bottom->GetDocument(), document);
    EXPECT_EQ(document->GetSrcObjectCount(), kLevels + 1);
    top->SetDocument(other);
    EXPECT_EQ(document->GetSrcObjectCount(), 0);
    EXPECT_EQ(other->GetSrcObjectCount(), kLevels + 1);

    top->Destroy(true);
    EXPECT_EQ(Node::living, 0);
    EXPECT_EQ(other->GetSrcObjectCount(), 0);
}
