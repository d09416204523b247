#include "zemfilesdk/core/clone_manager.h"

#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kOriginals = KZemCloneManager::eConnectToOriginals;
constexpr int kClones = KZemCloneManager::eConnectToClones;

using Texts = std::vector<std::string>;

/// Returns the name of an object, such as "a", or "clone of a" if the object is a clone in `set`.
std::string DescribeObject(const KZemObject* object, const KZemCloneManager::CloneSet& set)
{
    for (const auto* record = set.Minimum(); record; record = record->Successor()) {
        if (record->GetValue().mClone == object) return std::string("clone of ") + object->GetName();
    }
    return object->GetName();
}

class CloneManager : public ObjectFixture {
protected:
    using Element = KZemCloneManager::CloneSetElement;

    KZemObject* Clone(KZemCloneManager::CloneSet& set, KZemObject* object)
    {
        return set.Find(object)->GetValue().mClone;
    }

    Texts ListSources(const KZemProperty& property, const KZemCloneManager::CloneSet& set)
    {
        Texts sources;
        for (int i = 0; i < property.GetSrcObjectCount(); ++i)
            sources.push_back(DescribeObject(property.GetSrcObject(i), set));
        return sources;
    }

    KZemProperty AddProperty(KZemObject* object, const char* name)
    {
        return KZemProperty::Create(object, name, DTDouble);
    }

    // Use attributes, because nodes can't be shared or form cycles.
    Attribute* a = Attribute::Create(manager, "a");
    Attribute* b = Attribute::Create(manager, "b");
    Attribute* c = Attribute::Create(manager, "c");
};

}  // namespace

TEST_F(CloneManager, SourcePolicySelectsOriginalOrClonedSources)
{
    // `b` and `c` are sources of `a`, and also of one of its properties. Only `a` and `b` are cloned.
    KZemProperty child = KZemProperty::Create(AddProperty(a, "Group"), "Reference", DTReferenceObject);
    for (KZemObject* source : {b, c}) {
        a->ConnectSrcObject(source);
        child.ConnectSrcObject(source);
    }
    // `policy` defines whether the clone of `a` is connected to the original sources or to their clones. With
    // both flags, it is connected to `c` itself, because `c` has no clone.
    const struct {
        int policy;
        Texts sources;
    } cases[] = {{0, {}},
                 {kOriginals, {"b", "c"}},
                 {kClones, {"clone of b"}},
                 {kOriginals | kClones, {"clone of b", "c"}}};
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        for (const auto& [policy, sources] : cases) {
            // An `Element` contains the settings for one object: the policy for sources, the policy for
            // destinations, and the type of the clone.
            KZemCloneManager::CloneSet set;
            set.Insert(a, Element(policy, 0, type));
            set.Insert(b, Element(0, 0, type));
            EXPECT_TRUE(KZemCloneManager().Clone(set, nullptr));
            const KZemObject* clone = Clone(set, a);
            EXPECT_EQ(ListSources(clone->GetRootProperty(), set), sources) << policy;
            EXPECT_EQ(ListSources(clone->FindPropertyHierarchical("Group|Reference"), set), sources)
                << policy;
            EXPECT_EQ(clone->IsAReferenceTo(), type == KZemObject::eReferenceClone);
        }
    }
    EXPECT_EQ(a->GetSrcObjectCount(), 2);
}

TEST_F(CloneManager, ClonedPropertyIsConnectedToClonedSourcesIfTheyExist)
{
    // The property "In" of `a` has three sources: one property of `b`, one of `c`, and one of `a` itself.
    AddProperty(a, "In").ConnectSrcProperty(AddProperty(b, "Out"));
    a->FindProperty("In").ConnectSrcProperty(AddProperty(c, "Out"));
    a->FindProperty("In").ConnectSrcProperty(AddProperty(a, "Own"));
    const auto check = [&](const KZemObject* aClone, const KZemObject* bClone) {
        const KZemProperty in = aClone->FindProperty("In");
        ASSERT_EQ(in.GetSrcPropertyCount(), 3);
        EXPECT_EQ(in.GetSrcProperty(0), bClone->FindProperty("Out"));
        EXPECT_EQ(in.GetSrcProperty(1), c->FindProperty("Out"));  // `c` has no clone.
        EXPECT_EQ(in.GetSrcProperty(2), aClone->FindProperty("Own"));
    };

    // Clone `a` and `b`, but not `c`.
    KZemCloneManager::CloneSet set;
    set.Insert(a, Element(kOriginals | kClones, 0, KZemObject::eDeepClone));
    set.Insert(b, Element(kOriginals | kClones, 0, KZemObject::eDeepClone));
    EXPECT_TRUE(KZemCloneManager().Clone(set, nullptr));
    check(Clone(set, a), Clone(set, b));

    // `KCloneZemObject` clones `a` and its source objects. `b` is now such a source, but `c` isn't: only a
    // property of `c` is connected.
    a->ConnectSrcObject(b);
    const KZemObject* clone =
        KCloneZemObject(a, nullptr, kClones, 0, KZemObject::eDeepClone, KZemCriteria(), 2);
    check(clone, clone->GetSrcObject());
}

TEST_F(CloneManager, CloneIsConnectedToDestinationsOfOriginalUnlessTheyAreCloned)
{
    // The destinations of an object are the objects that use it. `a` is used by the document. `b` is used by
    // `a`, and by the property "In" of `c`.
    KZemDocument* document = KZemDocument::Create(manager, "D");
    document->ConnectSrcObject(a);
    a->ConnectSrcObject(b);
    KZemProperty in = AddProperty(c, "In");
    in.ConnectSrcProperty(AddProperty(b, "Out"));

    KZemCloneManager::CloneSet set;
    // The second argument of `Element` connects the clones to the destinations of their originals.
    set.Insert(a, Element(kClones, kOriginals, KZemObject::eDeepClone));
    set.Insert(b, Element(kClones, kOriginals, KZemObject::eDeepClone));
    // The document is the container of the clones, and also a destination of `a`. Still, it must contain the
    // clone of `a` only once.
    EXPECT_TRUE(KZemCloneManager().Clone(set, document));
    // The document now contains `a`, `b` and their clones.
    EXPECT_EQ(document->GetSrcObjectCount(), 4);
    EXPECT_EQ(in.GetSrcPropertyCount(), 2);
    // `a` is a destination that was cloned too. So the clone of `b` becomes a source of the clone of `a`, not
    // of `a` itself.
    EXPECT_EQ(ListSources(a->GetRootProperty(), set), Texts{"b"});
    EXPECT_EQ(ListSources(Clone(set, a)->GetRootProperty(), set), Texts{"clone of b"});

    // `KCloneZemObject` clones `a` and `b` again, and connects these clones to the same destinations.
    KCloneZemObject(a, document, kClones, kOriginals, KZemObject::eDeepClone, KZemCriteria(), 2);
    EXPECT_EQ(document->GetSrcObjectCount(), 6);
    EXPECT_EQ(in.GetSrcPropertyCount(), 3);
    EXPECT_EQ(a->GetSrcObjectCount(), 1);
}

TEST_F(CloneManager, CloneSkipsObjectsThatCannotBeCloned)
{
    // `KZemObject` itself doesn't support `Clone`.
    KZemObject* plain = KZemObject::Create(manager, "p");
    a->ConnectSrcObject(plain);
    a->ConnectSrcObject(b);
    KZemCloneManager::CloneSet set;
    for (KZemObject* object : {static_cast<KZemObject*>(a), static_cast<KZemObject*>(b), plain}) {
        set.Insert(object, Element(kClones, 0, KZemObject::eDeepClone));
    }
    // `Clone` returns false, but still clones `a` and `b`.
    EXPECT_FALSE(KZemCloneManager().Clone(set, nullptr));
    EXPECT_EQ(Clone(set, plain), nullptr);
    EXPECT_EQ(ListSources(Clone(set, a)->GetRootProperty(), set), Texts{"clone of b"});

    const auto clone = [&](KZemObject* object, int depth) {
        return KCloneZemObject(object, nullptr, kClones, 0, KZemObject::eDeepClone, KZemCriteria(), depth);
    };
    EXPECT_EQ(clone(plain, 2), nullptr);
    EXPECT_EQ(clone(nullptr, 2), nullptr);
    // The last argument of `KCloneZemObject` is the depth. It must be from 1 to 255.
    EXPECT_EQ(clone(a, 0), nullptr);
    EXPECT_EQ(clone(a, 256), nullptr);
    EXPECT_EQ(clone(a, 2)->GetSrcObjectCount(), 1);
}

TEST_F(CloneManager, AddDependentsFindsSourcesUpToDepthAndKeepsSettings)
{
    // `b` is a source of `a`, `c` of `b`, `d` of `c`, and `a` of `d`. A property of `c` is also connected to
    // a property of `a`, so `a` depends on `c` directly too.
    Node* d = Node::Create(manager, "d");
    a->ConnectSrcObject(b);
    b->ConnectSrcObject(c);
    AddProperty(a, "In").ConnectSrcProperty(AddProperty(c, "Out"));
    c->ConnectSrcObject(d);
    d->ConnectSrcObject(a);

    KZemQuery* query = KZemQueryClassId::Create(Attribute::ClassId);
    const KZemCriteria attributes(query);
    query->Unref();
    // At depth 1, only the direct sources of `a` are found. A deeper search reaches `c` through `b` first,
    // and doesn't search `c` again as a direct source. So it finds `d` only at depth 3. Depths below 1 and
    // above 255 are invalid.
    const struct {
        KZemCriteria criteria;
        int depth;
        std::set<KZemObject*> dependents;
    } cases[] = {
        {KZemCriteria(), -1, {}},    {KZemCriteria(), 0, {}},        {KZemCriteria(), 1, {b, c}},
        {KZemCriteria(), 2, {b, c}}, {KZemCriteria(), 3, {b, c, d}}, {KZemCriteria(), 255, {a, b, c, d}},
        {KZemCriteria(), 256, {}},   {attributes, 255, {b, c}},  // Stops at `d`, which is a node.
    };
    for (const auto& [criteria, depth, dependents] : cases) {
        KSet2<KZemObject*> found;
        EXPECT_EQ(KZemDependenciesHelper::AddDependents(found, a, criteria, depth), int(dependents.size()));
        for (KZemObject* dependent : dependents) EXPECT_TRUE(found.Find(dependent)) << depth;
    }

    // `b` is already in the set, so it keeps its settings. `c` is added with new settings.
    KZemCloneManager::CloneSet set;
    set.Insert(b, Element(0, 0, KZemObject::eReferenceClone));
    KZemCloneManager().AddDependents(set, a, Element(kClones, 0, KZemObject::eDeepClone), attributes, 255);
    EXPECT_EQ(set.GetSize(), 2);
    EXPECT_EQ(set.Find(b)->GetValue().mSourcePolicy, 0);
    EXPECT_EQ(set.Find(c)->GetValue().mSourcePolicy, kClones);
}

TEST_F(CloneManager, SharedAndCyclicSourcesAreClonedOnce)
{
    // `b` and `c` are sources of `a`, and `c` is also a source of `b`. `a` is a source of `c`, so the objects
    // form a cycle. "far" is a source of `c`, and "too far" is a source of "far".
    a->ConnectSrcObject(b);
    a->ConnectSrcObject(c);
    KZemProperty::Create(a, "Reference", DTReferenceObject).ConnectSrcObject(c);
    b->ConnectSrcObject(c);
    c->ConnectSrcObject(a);
    Attribute::Create(Attribute::Create(c, "far"), "too far");
    const int before = Attribute::living;

    // At depth 2, `a`, `b` and `c` are cloned. Clones at the maximum depth have no sources, even if these
    // sources were cloned too.
    const KZemObject* shallow =
        KCloneZemObject(a, nullptr, kClones, 0, KZemObject::eReferenceClone, KZemCriteria(), 2);
    EXPECT_EQ(Attribute::living, before + 3);
    for (const int i : {0, 1}) EXPECT_EQ(shallow->GetSrcObject(i)->GetSrcObjectCount(), 0);

    // At depth 4, "far" is cloned too, but "too far" isn't. `shared` is the clone of `c`.
    const KZemObject* clone =
        KCloneZemObject(a, nullptr, kClones, 0, KZemObject::eReferenceClone, KZemCriteria(), 4);
    EXPECT_EQ(Attribute::living, before + 7);
    const KZemObject* shared = clone->GetSrcObject(1);
    EXPECT_NE(shared, c);
    EXPECT_EQ(clone->FindProperty("Reference").GetSrcObject(), shared);
    EXPECT_EQ(clone->GetSrcObject(0)->GetSrcObject(), shared);
    EXPECT_EQ(shared->GetSrcObjectCount(), 2);
    EXPECT_EQ(shared->GetSrcObject(1)->GetSrcObjectCount(), 0);
    EXPECT_EQ(shared->GetSrcObject(), clone);

    // With both flags, the sources of the clone are `c` and a clone of `c`.
    const KZemObject* both =
        KCloneZemObject(b, nullptr, kOriginals | kClones, 0, KZemObject::eDeepClone, KZemCriteria(), 2);
    EXPECT_EQ(both->GetSrcObjectCount(), 2);
    EXPECT_TRUE(both->IsConnectedSrcObject(c));
}

TEST_F(CloneManager, CloneKeepsDuplicateConnections)
{
    // `a` has the source `b` twice.
    for (KZemObject* source : {b, b, c}) a->ConnectSrcObject(source);
    KZemCloneManager::CloneSet set;
    set.Insert(a, Element(kOriginals, 0, KZemObject::eDeepClone));
    EXPECT_TRUE(KZemCloneManager().Clone(set, nullptr));
    EXPECT_EQ(ListSources(Clone(set, a)->GetRootProperty(), set), (Texts{"b", "b", "c"}));

    const KZemObject* clone =
        KCloneZemObject(a, nullptr, kClones, 0, KZemObject::eDeepClone, KZemCriteria(), 2);
    // The sources are clones here. But `ListSources` returns only their names, because they aren't in `set`.
    EXPECT_EQ(ListSources(clone->GetRootProperty(), set), (Texts{"b", "b", "c"}));
}

TEST_F(CloneManager, CloneOmitsConnectionsOfPropertiesWhoseParentWasDestroyed)
{
    // The property "Reference" is a child of "Group". It stays connected to `b` when only "Group" is
    // destroyed.
    KZemProperty group = KZemProperty::Create(a, "Group", DTCompound);
    KZemProperty::Create(group, "Reference", DTReferenceObject).ConnectSrcObject(b);
    group.Destroy();
    const KZemObject* clone =
        KCloneZemObject(a, nullptr, kOriginals, 0, KZemObject::eDeepClone, KZemCriteria(), 1);
    ASSERT_NE(clone, nullptr);
    EXPECT_EQ(b->GetRootProperty().GetDstPropertyCount(), 1);  // "Reference" of `a`, but not of the clone.
}

TEST_F(CloneManager, ClonesOfAllClassesKeepAddedProperties)
{
    // Add a property to an object of each class, and clone this object.
    const double number = 7;
    for (kZemClassId classId = manager->GetNextZemClass(kZemClassId()); classId.IsValid();
         classId = manager->GetNextZemClass(classId)) {
        KZemObject* object = KZemCheckedCast<KZemObject>(manager->CreateClass(classId, ""));
        if (!object) continue;
        AddProperty(object, "Note").Set(&number, eZemDouble);
        KZemCloneManager::CloneSet set;
        set.Insert(object, Element(kOriginals | kClones, 0, KZemObject::eDeepClone));
        // Some classes can't be cloned.
        if (!KZemCloneManager().Clone(set, nullptr)) continue;
        const KZemProperty note = Clone(set, object)->FindProperty("Note");
        EXPECT_TRUE(note.IsValid() && KZemGet<double>(note) == number) << classId.GetName();
    }
}

TEST_F(CloneManager, DocumentIsClonedWithItsMembers)
{
    KZemDocument* document = KZemDocument::Create(manager, "D");
    document->AddRootMember(a);
    document->AddMember(c);
    // `b` joins the document, because it is now a source of a member.
    a->ConnectSrcObject(b);
    const auto* clone = static_cast<const KZemDocument*>(
        KCloneZemObject(document, nullptr, kClones, 0, KZemObject::eDeepClone, KZemCriteria(), 255));
    EXPECT_EQ(document->GetMemberCount(), 3);
    ASSERT_EQ(clone->GetMemberCount(), 3);
    ASSERT_EQ(clone->GetRootMemberCount(), 1);
    const KZemObject* root = clone->GetRootMember();
    EXPECT_STREQ(root->GetName(), "a");
    EXPECT_EQ(root->GetDocument(), clone);
    EXPECT_EQ(root->GetSrcObject()->GetDocument(), clone);
}
