#include "tests/core/registered_object.h"
#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

namespace {

/// Returns the names of the sources of `container`, without separators.
std::string Members(const KZemObject* container)
{
    std::string names;
    for (int i = 0; i < container->GetSrcObjectCount(); ++i) {
        names += container->GetSrcObject(i)->GetName();
    }
    return names;
}

/// If `isRefusing` is true, refuses to be connected or disconnected.
class RefusingObject : public RegisteredObject {
public:
    using RegisteredObject::RegisteredObject;

    bool isRefusing = false;

protected:
    bool ConnecNotify(const KZemConnectEvent& event) override
    {
        const bool isRequest =
            event.GetType() == eZemConnectRequest || event.GetType() == eZemDisconnectRequest;
        return !(isRefusing && isRequest) && RegisteredObject::ConnecNotify(event);
    }
};

class ObjectDocument : public ObjectFixture {
protected:
    KZemDocument* document = KZemDocument::Create(manager, "D");
    KZemDocument* other = KZemDocument::Create(manager, "O");
    Node* a = Node::Create(manager, "a");
};

}  // namespace

TEST_F(ObjectDocument, AddingObjectToDocumentAlsoAddsItsSources)
{
    // `a` has the sources "b" and "e". "b" has the source "c", and its property "Reference" has the source
    // "d".
    Node* b = Node::Create(a, "b");
    Attribute* c = Attribute::Create(b, "c");
    Node* last = Node::Create(a, "e");
    KZemProperty reference = KZemProperty::Create(b, "Reference", DTReferenceObject);
    Node* referenced = Node::Create(manager, "d");
    reference.ConnectSrcObject(referenced);
    // `ConnectDstObject` is an exception: it adds only `a`, but not its sources.
    a->ConnectDstObject(other);
    EXPECT_EQ(b->GetDocument(), nullptr);

    document->ConnectSrcObject(a);
    EXPECT_EQ(Members(document), "abcde");
    for (KZemObject* object : {static_cast<KZemObject*>(a), static_cast<KZemObject*>(c)}) {
        EXPECT_EQ(object->GetDocument(), document);
        EXPECT_EQ(object->GetRootDocument(), document);
    }

    last->SetDocument(nullptr);
    EXPECT_EQ(Members(document), "abcd");
    // An object joins the document when it becomes a source of a member.
    c->ConnectSrcObject(last);
    EXPECT_EQ(Members(document), "abcde");
}

TEST_F(ObjectDocument, SetDocumentMovesObjectWithItsSources)
{
    Node* b = Node::Create(a, "b");
    // `b` is a source of `a`, so it moves with `a`.
    for (KZemDocument* target : {document, other, document, document}) {
        a->SetDocument(target);
        EXPECT_EQ(Members(target), "ab");
        EXPECT_EQ(b->GetDstObjectCount(), 2);  // `a` and the document.
    }
    EXPECT_EQ(Members(other), "");
    other->ConnectSrcObject(a);
    EXPECT_EQ(Members(document), "");
    EXPECT_EQ(Members(other), "ab");
}

TEST_F(ObjectDocument, GetDocumentReturnsInnermostDocument)
{
    // `document` contains `other`, whose name is "O". `other` contains `a`.
    other->ConnectSrcObject(a);
    document->ConnectSrcObject(other);
    EXPECT_EQ(Members(document), "O");
    EXPECT_EQ(a->GetDocument(), other);
    EXPECT_EQ(a->GetRootDocument(), document);
    EXPECT_EQ(document->GetRootDocument(), document);
}

TEST_F(ObjectDocument, DocumentCannotBeNestedInItself)
{
    other->ConnectSrcObject(a);
    document->ConnectSrcObject(other);
    KZemDocument* inner = KZemDocument::Create(other, "I");
    // `document` contains `other`, which contains `inner`. So none of the three can contain `document`.
    for (KZemDocument* holder : {document, other, inner}) {
        EXPECT_FALSE(holder->ConnectSrcObject(document));
        EXPECT_FALSE(document->ConnectDstObject(holder));
        document->SetDocument(holder);
    }
    EXPECT_EQ(a->GetRootDocument(), document);
    EXPECT_EQ(document->GetDstObjectCount(), 0);
}

TEST_F(ObjectDocument, SourcesInOtherDocumentsDoNotMoveWithObject)
{
    // `shared` and `behind` belong to the document `other`, and `loose` to none. `shared` and `loose` are
    // sources of `a`, and `behind` is a source of `loose`.
    Node* shared = Node::Create(other, "s");
    Node* loose = Node::Create(a, "l");
    Node* behind = Node::Create(other, "b");
    a->ConnectSrcObject(shared);
    loose->ConnectSrcObject(behind);
    document->ConnectSrcObject(a);
    // Only `loose` moves with `a`.
    EXPECT_EQ(Members(document), "al");
    EXPECT_EQ(Members(other), "sb");

    // The result is the same if `a` was first removed from its document.
    for (bool isTakenOut : {false, true}) {
        KZemDocument* next = KZemDocument::Create(manager, "N");
        if (isTakenOut) a->GetDocument()->DisconnectSrcObject(a);
        next->ConnectSrcObject(a);
        EXPECT_EQ(Members(next), "al");
    }
    EXPECT_EQ(Members(other), "sb");
}

TEST_F(ObjectDocument, SetDocumentDoesNotMoveConnectedObjectsThatRefuseToMove)
{
    // Two objects are sources of each other, and refuse to move to another document. This must not cause an
    // endless loop. The objects are first in the document `other`, and then in no document.
    for (KZemDocument* home : {other, static_cast<KZemDocument*>(nullptr)}) {
        // If `isRefusing` is true, these objects refuse all changes of their connections.
        RefusingObject* first = RegisteredObject::Create<RefusingObject>(*manager, "KZemObject");
        RefusingObject* second = RegisteredObject::Create<RefusingObject>(*manager, "KZemObject");
        first->ConnectSrcObject(second);
        second->ConnectSrcObject(first);
        first->SetDocument(home);
        first->isRefusing = second->isRefusing = true;
        first->SetDocument(document);
        EXPECT_EQ(second->GetDocument(), home);
        EXPECT_EQ(document->GetMemberCount(), 0);
    }
}

TEST_F(ObjectDocument, GetDocumentReturnsDocumentOnlyWhileObjectIsInIt)
{
    // `a` becomes a child of the first of these nodes. The other connections are refused, because a node has
    // only one parent.
    for (int i = 0; i < 40; ++i) Node::Create(manager, "user")->ConnectSrcObject(a);
    EXPECT_EQ(a->GetDocument(), nullptr);
    document->ConnectSrcObject(a);
    EXPECT_EQ(a->GetDocument(), document);
    a->SetDocument(nullptr);
    EXPECT_EQ(a->GetDocument(), nullptr);
}

TEST_F(ObjectDocument, GetDocumentReturnsNullForNullObject)
{
    const KZemObject* none = a->GetSrcObject();  // Null, because `a` has no sources.
    EXPECT_EQ(none->GetDocument(), nullptr);
    EXPECT_EQ(none->GetRootDocument(), nullptr);
    EXPECT_EQ(none->GetScene(), nullptr);
    EXPECT_EQ(none->GetParentLibrary(), nullptr);
}

TEST_F(ObjectDocument, DocumentWithConnectedPropertiesDestroysAllMembers)
{
    // The document has two properties of `a` as sources, and then its members.
    for (const char* name : {"p", "q"}) {
        document->ConnectSrcProperty(KZemProperty::Create(a, name, DTDouble));
    }
    // Destroying `a` also removes its properties from the start of this list. The document must not skip a
    // member because of this.
    document->AddMember(a);
    for (const char* name : {"b", "c", "d"}) Node::Create(document, name);
    document->Destroy();
    EXPECT_EQ(Node::living, 0);
}

TEST_F(ObjectDocument, RecursiveDestroyKeepsAttributeSharedWithChild)
{
    Attribute* shared = Attribute::Create(a, "shared");
    Node* child = Node::Create(a, "child");
    child->ConnectSrcObject(shared);
    // A recursive `Destroy` also destroys the children of the node.
    a->Destroy(true);
    EXPECT_EQ(Node::living, 0);
    // Neither node destroys the attribute, because the other node is still connected to it.
    ASSERT_EQ(Attribute::living, 1);
    EXPECT_EQ(shared->GetDstObjectCount(), 0);
}

TEST_F(ObjectDocument, ReferenceClonesKeepValuesAfterDocumentIsDestroyed)
{
    Node* original = Node::Create(document, "original");
    original->SetNumber(4);
    KZemProperty::Create(original, "Own", DTDouble, "Label");
    KZemObject* between = original->Clone(document, KZemObject::eReferenceClone);
    between->Clone(document, KZemObject::eReferenceClone);
    // These clones aren't in the document. The second is a clone of a clone.
    KZemObject* survivors[] = {original->Clone(nullptr, KZemObject::eReferenceClone),
                               between->Clone(nullptr, KZemObject::eReferenceClone)};
    // `ofA` is a clone of a clone of `a`. Only the clone in between is in the document.
    KZemObject* ofA =
        a->Clone(document, KZemObject::eReferenceClone)->Clone(nullptr, KZemObject::eReferenceClone);

    document->Destroy();
    for (KZemObject* survivor : survivors) {
        EXPECT_EQ(survivor->GetReferenceTo(), nullptr);
        EXPECT_EQ(KZemGet<double>(survivor->FindProperty("Number")), 4);
        EXPECT_STREQ(survivor->FindProperty("Own").GetLabel().Buffer(), "Label");
        survivor->FindProperty("Own").SetLabel("Its own");
    }
    // `ofA` keeps the default value 1.5. It no longer reads the value of `a`, since the clone in between was
    // destroyed.
    EXPECT_EQ(a->GetReferencedByCount(), 0);
    a->SetNumber(7);
    EXPECT_EQ(KZemGet<double>(ofA->FindProperty("Number")), 1.5);
}
