#include "zemfilesdk/core/connected_objects_p.h"

#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

using ConnectedObjects = ObjectFixture;

TEST_F(ConnectedObjects, AreSelectedByCppClassNotByRuntimeClass)
{
    // `KZemSources<KZemNode>` returns only those sources of an object whose C++ class is `KZemNode` or
    // derived from it. `KZemSources` without a class returns all sources.
    KZemObject* owner = KZemObject::Create(manager, "owner");
    // This object isn't a `KZemNode` in C++, but has its runtime class.
    KZemObject* pretender = KZemObject::Create(owner, "pretender");
    pretender->SetRuntimeClassId(KZemNode::ClassId);
    Node* first = Node::Create(owner, "first");
    KZemObject* other = KZemObject::Create(owner, "other");
    Node* second = Node::Create(owner, "second");

    std::vector<KZemObject*> nodes, objects;
    for (KZemNode* node : KZemSources<KZemNode>(*owner)) nodes.push_back(node);
    for (KZemObject* object : KZemSources(owner->GetRootProperty())) objects.push_back(object);
    EXPECT_EQ(nodes, (std::vector<KZemObject*>{first, second}));
    EXPECT_EQ(objects, (std::vector<KZemObject*>{pretender, first, other, second}));
    EXPECT_EQ(KZemSources<KZemNode>(*owner).GetFirst(), first);
    EXPECT_EQ(KZemDestinations(*first).GetFirst(), owner);
    EXPECT_EQ(KZemDestinations<KZemNode>(*first).GetFirst(), nullptr);
}

TEST_F(ConnectedObjects, CanBeDestroyedInLoopOverKZemListSources)
{
    // `KZemListSources` returns a copy of the list of sources, so the loop can destroy them.
    KZemObject* owner = KZemObject::Create(manager, "owner");
    for (const char* name : {"a", "b", "c"}) Node::Create(owner, name);
    for (KZemNode* node : KZemListSources<KZemNode>(*owner)) node->Destroy();
    EXPECT_EQ(owner->GetSrcObjectCount(), 0);
}
