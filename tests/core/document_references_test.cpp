#include "zemfilesdk/core/document.h"

#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

namespace {

template <class T>
std::string Names(const KArrayTemplate<T*>& objects)
{
    std::string names;
    for (int i = 0; i < objects.GetCount(); ++i) names += std::string(i ? " " : "") + objects[i]->GetName();
    return names;
}

class DocumentReferences : public ObjectFixture {
protected:
    static Node* AddReference(KZemObject* container, Node* original, const char* name)
    {
        KZemObject* clone = original->Clone(container, KZemObject::eReferenceClone);
        clone->SetName(name);
        return static_cast<Node*>(clone);
    }

    // "Top" contains "Mid", which contains "Leaf".
    KZemDocument* top = KZemDocument::Create(manager, "Top");
    KZemDocument* mid = KZemDocument::Create(top, "Mid");
    KZemDocument* leaf = KZemDocument::Create(mid, "Leaf");
    KZemDocument* source = KZemDocument::Create(manager, "Source");
    KArrayTemplate<KZemDocument*> documents;
    KArrayTemplate<KZemObject*> objects;
};

}  // namespace

TEST_F(DocumentReferences, PathToRootDocumentStartsAtRoot)
{
    // "Top" contains "Mid", which contains "Leaf".
    EXPECT_EQ(top->GetPathToRootDocument(), "Top");
    // The path contains names without their namespaces.
    leaf->SetNameSpace("space");
    leaf->SetName("space:Leaf");
    EXPECT_EQ(leaf->GetPathToRootDocument(), "Top::Mid::Leaf");
    leaf->SetName("Leaf");

    // With `false`, the path is inserted before the existing documents. By default, it replaces them.
    documents.Add(source);
    leaf->GetDocumentPathToRootDocument(documents, false);
    EXPECT_EQ(Names(documents), "Top Mid Leaf Source");
    mid->GetDocumentPathToRootDocument(documents);
    EXPECT_EQ(Names(documents), "Top Mid");
}

TEST_F(DocumentReferences, AreFoundInNestedDocumentsWithoutDuplicates)
{
    // "Leaf" is nested in "Top". `AddReference` adds a reference clone of an object in "Source" to another
    // document, and names it. "a1" and "a2" are clones of `a`, and "b1" is a clone of `b`.
    Node* a = Node::Create(source, "a");
    Node* b = Node::Create(source, "b");
    AddReference(top, a, "a1");
    AddReference(leaf, a, "a2");
    AddReference(leaf, b, "b1");
    // The manager's first document is the library "Zem Libraries".
    AddReference(manager->GetSrcObject((KZemDocument*)nullptr), b, "b of another document");

    // Find the originals of the clones in "Top", and their documents.
    EXPECT_EQ(top->GetReferencedDocuments(documents), 1);
    EXPECT_EQ(Names(documents), "Source");
    EXPECT_EQ(top->GetReferencedObjects(source, objects), 2);
    EXPECT_EQ(Names(objects), "a b");
    EXPECT_EQ(top->GetReferencedObjects(leaf, objects), 0);
    EXPECT_EQ(mid->GetReferencingDocuments(documents), 0);

    // Find the clones of the objects in "Source", and their documents.
    EXPECT_EQ(source->GetReferencingDocuments(documents), 3);
    EXPECT_EQ(Names(documents), "Top Leaf Zem Libraries");
    EXPECT_EQ(source->GetReferencingObjects(top, objects), 3);
    EXPECT_EQ(Names(objects), "a2 b1 a1");

    // If the first argument is null, the array is cleared.
    objects.Add(a);
    EXPECT_EQ(top->GetReferencedObjects(nullptr, objects), 0);
    EXPECT_EQ(objects.GetCount(), 0);
}

TEST_F(DocumentReferences, IncludeReferenceClonesOfDocuments)
{
    // `outside` is a reference clone of the document "Source" itself, not of an object in it.
    KZemDocument* outside = source->TypedClone(top, KZemObject::eReferenceClone);
    source->TypedClone(source, KZemObject::eReferenceClone);  // Ignored, because it is in the same document.
    outside->SetName("clone");
    source->GetReferencingDocuments(documents);
    EXPECT_EQ(Names(documents), "Top");
    AddReference(top, Node::Create(source, "a"), "member");
    source->GetReferencingObjects(top, objects);
    EXPECT_EQ(Names(objects), "member clone");
}

TEST_F(DocumentReferences, AreFoundInDeeplyNestedDocuments)
{
    // Functions that visit 20,000 nested documents must not overflow the stack.
    constexpr int kLevels = 20000;
    KZemDocument* bottom = leaf;
    for (int i = 0; i < kLevels; ++i) bottom = KZemDocument::Create(bottom, "d");
    AddReference(bottom, Node::Create(source, "a"), "a1");
    EXPECT_EQ(top->GetReferencedObjects(source, objects), 1);
    EXPECT_EQ(bottom->GetPathToRootDocument().GetLen(), strlen("Top::Mid::Leaf") + kLevels * strlen("::d"));
    EXPECT_EQ(bottom->GetRootDocument(), top);
    top->Destroy();
    EXPECT_EQ(Node::living, 1);  // The original in "Source".
}
