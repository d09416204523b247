#include "zemfilesdk/core/document.h"

#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/scene/take_info.h"

#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

namespace {

/// Accepts the content of all objects except `refused`.
class Peripheral : public KZemPeripheral {
public:
    bool ResetStorage() override { return true; }
    bool OffloadContent(KZemObject* object) override { return object != refused; }
    bool ReloadContent(KZemObject*) override { return true; }
    bool CanOffloadContent(KZemObject*) override { return true; }
    bool CanReloadContent(KZemObject*) override { return true; }

    const KZemObject* refused = nullptr;
};

class Document : public ObjectFixture {
protected:
    int CountObjects() const { return KZemSdkManagerPrivate::Of(*manager).mLists[0].GetCount(); }

    KZemDocument* document = KZemDocument::Create(manager, "document");
    KZemDocument* other = KZemDocument::Create(manager, "other");
};

}  // namespace

TEST_F(Document, ContainsEachMemberOnlyOnce)
{
    Node* node = Node::Create(document, "node");
    // `Create` has already added the node to the document.
    EXPECT_FALSE(document->AddMember(node));
    EXPECT_FALSE(node->ConnectDstObject(document));
    EXPECT_EQ(document->GetMemberCount(), 1);

    // A root member is also a normal member, and is counted only once.
    document->AddRootMember(node);
    document->AddRootMember(node);
    EXPECT_EQ(document->GetMemberCount(), 1);
    EXPECT_EQ(document->GetRootMemberCount(), 1);
    EXPECT_EQ(document->GetRootMember(), node);
    document->AddRootMember(document);  // Refused: a document can't contain itself.
    EXPECT_EQ(document->GetRootMemberCount(), 1);

    // Adding the node to another document removes it from the old one. In the new document, it isn't a root
    // member.
    other->AddMember(node);
    EXPECT_EQ(document->GetMemberCount() + document->GetRootMemberCount(), 0);
    EXPECT_TRUE(other->IsMember(node));
    EXPECT_FALSE(other->IsRootMember(node));

    // `RootRootRemoveMember` removes the node from the document, not only from its root members.
    other->AddRootMember(node);
    other->RootRootRemoveMember(node);
    EXPECT_EQ(other->GetMemberCount() + other->GetRootMemberCount(), 0);
}

TEST_F(Document, SetDocumentKeepsIndexAndMembersOfNestedDocument)
{
    Node* inner = Node::Create(other, "inner");
    // `other` is the first member of `document`, and is connected with a special type.
    document->ConnectSrcObject(other, eZemConnectionFirst1);
    Node::Create(document, "later");
    other->SetDocument(document);  // Changes nothing, since `document` already contains `other`.
    EXPECT_EQ(document->GetMember(0), other);
    // The type of the connection is kept too.
    KZemQuery* query = KZemQueryConnectionType::Create(eZemConnectionFirst1);
    EXPECT_EQ(document->GetMemberCount(KZemCriteria(query)), 1);
    query->Unref();
    EXPECT_EQ(inner->GetDocument(), other);

    // A nested document can be moved to another document, or out of all documents.
    KZemDocument* third = KZemDocument::Create(manager, "third");
    other->SetDocument(third);
    EXPECT_EQ(document->GetMemberCount(), 1);
    EXPECT_EQ(third->GetMember(), other);
    other->SetDocument(nullptr);
    EXPECT_TRUE(other->IsARootDocument());
}

TEST_F(Document, NestedDocumentDoesNotMoveIfItsMemberRefersToIt)
{
    // `other` is nested in `document`. A new source of a member usually moves to the document of this member.
    // Here, the source is `other` itself. It can't move into itself, and must stay in `document`.
    document->AddMember(other);
    Node* node = Node::Create(manager, "node");
    KZemProperty::Create(node, "Reference", DTReferenceObject).ConnectSrcObject(other);
    other->AddMember(node);
    EXPECT_EQ(other->GetDocument(), document);
    node->ConnectSrcObject(other);
    EXPECT_EQ(other->GetDocument(), document);
}

TEST_F(Document, DestroyDeletesSharedAndNestedMembersOnce)
{
    // Create a scene with a nested document. The nodes in both documents are connected with each other, and
    // share an attribute.
    const int before = CountObjects();
    KZemDocument* scene = KZemDocument::Create(manager, "scene");
    KZemDocument* inner = KZemDocument::Create(scene, "inner");
    scene->AddRootMember(inner);
    Attribute* shared = Attribute::Create(manager, "shared");
    Node* previous = nullptr;
    for (KZemDocument* owner : {scene, inner, scene, inner}) {
        Node* node = Node::Create(owner, "node");
        owner->AddRootMember(node);
        node->ConnectSrcObject(shared);
        if (previous) {
            node->ConnectSrcObject(previous);
            previous->ConnectSrcObject(node);  // Refused, because nodes can't form cycles.
        }
        previous = node;
    }
    KZemProperty reference = KZemProperty::Create(previous, "Reference", DTReferenceObject);
    reference.ConnectSrcObject(scene);
    // Also refused, but files can contain such a connection.
    inner->ConnectSrcObject(scene);

    scene->Destroy();
    EXPECT_EQ(Node::living + Attribute::living, 0);
    EXPECT_EQ(CountObjects(), before);
}

TEST_F(Document, CloneCopiesSettingsButNoMembers)
{
    // Any address will do, because the peripheral isn't used.
    KZemPeripheral* peripheral = reinterpret_cast<KZemPeripheral*>(this);
    document->SetPeripheral(peripheral);
    EXPECT_TRUE(document->SetCurrentTake("Walk"));
    document->GetDocumentInfo()->mTitle = "title";
    Node::Create(document, "node");
    KZemTypedProperty<int> number = KZemProperty::Create(document, "Number", DTInteger);
    number.Set(1);

    // A reference clone reads its properties from the original, and has a copy of the document information.
    KZemDocument* reference = document->TypedClone(other, KZemObject::eReferenceClone);
    number.Set(2);
    EXPECT_EQ(KZemGet<int>(reference->FindProperty("Number")), 2);
    EXPECT_EQ(reference->GetDocumentInfo()->mTitle, "title");

    KZemDocument* copy = document->TypedClone(other, KZemObject::eDeepClone);
    EXPECT_STREQ(copy->GetCurrentTakeName(), "Walk");
    EXPECT_EQ(copy->GetDocumentInfo()->mTitle, "");  // A deep clone has new document information.

    for (KZemDocument* clone : {reference, copy}) {
        EXPECT_STREQ(clone->GetName(), "document");
        EXPECT_EQ(clone->GetPeripheral(), peripheral);
        EXPECT_EQ(clone->GetMemberCount(), 0);
        EXPECT_TRUE(other->IsMember(clone));
    }
    EXPECT_EQ(document->Clone(other, KZemObject::eNoClone), nullptr);
}

TEST_F(Document, HasNoTakesWithoutAnimatedMembers)
{
    // Takes are stored in the animated members of a document. Without such members, `CreateTake` and
    // `RemoveTake` return true, but do nothing.
    KZemObject::Create(document, "not animated");
    EXPECT_TRUE(document->CreateTake("Walk"));
    KArrayTemplate<KString*> names;
    // `FillTakeNameArray` deletes the old names.
    names.Add(new KString("old"));
    document->FillTakeNameArray(names);
    EXPECT_EQ(names.GetCount(), 0);

    KZemTakeInfo info;
    info.mName = "Walk";
    EXPECT_FALSE(document->SetTakeInfo(info));
    EXPECT_EQ(document->GetTakeInfo("Walk"), nullptr);
    EXPECT_TRUE(document->RemoveTake("Walk"));
}

TEST_F(Document, UnloadContentCountsUnloadedMembersAndReportsErrors)
{
    // A document without members needs no peripheral.
    EXPECT_EQ(document->UnloadContent(), 0);
    EXPECT_EQ(document->GetLastErrorID(), KZemDocument::eNoError);
    Node* moved = Node::Create(document, "moved");
    Node* refused = Node::Create(document, "refused");
    EXPECT_EQ(document->UnloadContent(), 0);
    EXPECT_EQ(document->GetLastErrorID(), KZemDocument::eMissingPeripheral);

    // This peripheral stores the content of all objects except `refused`.
    Peripheral peripheral;
    peripheral.refused = refused;
    document->SetPeripheral(&peripheral);
    EXPECT_EQ(document->UnloadContent(), 1);
    EXPECT_EQ(document->GetLastErrorID(), KZemDocument::eOffloadError);
    EXPECT_FALSE(moved->ContentIsLoaded());
    EXPECT_TRUE(refused->ContentIsLoaded());
    document->GetError().ClearLastError();
    EXPECT_EQ(document->LoadContent(), 1);  // The content of `refused` is still in memory.
    EXPECT_EQ(document->GetLastErrorID(), KZemDocument::eNoError);
}

TEST_F(Document, LibrariesOfSdkManagerAreDocuments)
{
    // The root library contains the system libraries and the user libraries.
    auto* root = reinterpret_cast<KZemObject*>(manager->GetRootLibrary());
    KZemDocument* library = KZemCheckedCast<KZemDocument>(root);
    ASSERT_NE(library, nullptr);
    EXPECT_EQ(library->GetMemberCount(), 2);
    EXPECT_EQ(library->GetRuntimeClassId(), manager->FindClass("KZemLibrary"));
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(library->GetMember(i)->GetDocument(), library);
        EXPECT_NE(KZemCheckedCast<KZemDocument>(library->GetMember(i))->GetDocumentInfo(), nullptr);
    }
}
