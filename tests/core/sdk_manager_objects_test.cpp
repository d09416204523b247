#include <random>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/object_list_p.h"

#include "tests/core/registered_object.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

/// Makes the protected function `Clear` public.
class OpenManager : public KZemSdkManager {
public:
    using KZemSdkManager::Clear;
};

KZemNode* const kNode = nullptr;
KZemScene* const kScene = nullptr;
KZemDocument* const kDocument = nullptr;
KZemTexture* const kTexture = nullptr;

}  // namespace

class ManagerObjects : public RegisteredObjectFixture {
protected:
    template <class T>
    std::vector<std::string> Names(T* tag) const
    {
        std::vector<std::string> names;
        for (int i = 0; i < manager->GetSrcObjectCount(tag); ++i) {
            names.push_back(reinterpret_cast<KZemObject*>(manager->GetSrcObject(tag, i))->GetName());
        }
        return names;
    }
};

TEST_F(ManagerObjects, AreListedForTheirClassAndItsBaseClasses)
{
    // `kScene`, `kDocument` and `kTexture` are null pointers that only select a class. Scenes are documents
    // too, and layered textures are textures.
    const int documents = manager->GetSrcObjectCount(kDocument);
    KZemObject* scene = Make("KZemScene", "scene");
    Make("KZemLayeredTexture", "texture");
    EXPECT_THAT(Names(kScene), ElementsAre("scene"));
    EXPECT_EQ(manager->GetSrcObjectCount(kDocument), documents + 1);
    EXPECT_THAT(Names(kTexture), ElementsAre("texture"));
    EXPECT_EQ(manager->GetSrcObject(kScene, 1), nullptr);
    EXPECT_EQ(manager->GetSrcObject(kScene, -1), nullptr);

    scene->Destroy();
    EXPECT_EQ(manager->GetSrcObjectCount(kScene), 0);
    EXPECT_EQ(manager->GetSrcObjectCount(kDocument), documents);
}

TEST_F(ManagerObjects, AreRemovedFromAllManagersWhenDestroyed)
{
    KZemObject* node = Make("KZemNode", "a");
    Make("KZemNode", "b");
    // `Make` has registered `node` once already. `UnregisterObject` removes the first of its three entries.
    manager->RegisterObject(node);
    manager->RegisterObject(node);
    manager->UnregisterObject(node);
    EXPECT_THAT(Names(kNode), ElementsAre("b", "a", "a"));
    // An object can also be registered with a second manager.
    KZemSdkManager* other = KZemSdkManager::Create();
    other->RegisterObject(node);
    node->Destroy();
    EXPECT_THAT(Names(kNode), ElementsAre("b"));
    ASSERT_EQ(other->GetSrcObjectCount(kNode), 0);
    other->Destroy();
}

TEST_F(ManagerObjects, UnregisteredDocumentCanBeUsedAfterManagerIsDestroyed)
{
    KZemSdkManager* other = KZemSdkManager::Create();
    KZemDocument* document = KZemDocument::Create(other, "old");
    other->UnregisterObject(document);
    other->Destroy();
    document->SetName("new");
    EXPECT_STREQ(document->GetName(), "new");
    document->Clear();
    document->Destroy();
}

TEST_F(ManagerObjects, DestroyAlsoDestroysSourcesThatBelongToObject)
{
    // For example, a node is destroyed together with its mesh, but not with its material. Its children are
    // destroyed only if `Destroy` is recursive.
    const struct {
        const char* object;
        const char* source;
        bool isDestroyed;
        bool isDestroyedRecursively;
    } cases[] = {
        {"KZemNode", "KZemNode", false, true},
        {"KZemNode", "KZemMesh", true, true},
        {"KZemNode", "KZemConstraintAim", true, true},
        {"KZemNode", "KZemSkin", true, true},
        {"KZemNode", "KZemSurfacePhong", false, false},
        {"KZemMesh", "KZemSkin", true, true},
        {"KZemMesh", "KZemGeometryWeightedMap", true, true},
        {"KZemMesh", "KZemCluster", false, false},
        {"KZemLight", "KZemSkin", false, false},
        {"KZemSkin", "KZemCluster", true, true},
        {"KZemSkin", "KZemNode", false, false},
        {"KZemVertexCacheDeformer", "KZemCluster", false, false},
        {"KZemScene", "KZemNode", true, true},
        {"KZemLibrary", "KZemObject", true, true},
        {"KZemCollection", "KZemObject", false, false},
    };
    for (const auto& c : cases) {
        for (const bool recursive : {false, true}) {
            RegisteredObject::deleted.clear();
            KZemObject* object = Make(c.object, "object");
            KZemObject* source = Make(c.source, "source");
            object->ConnectSrcObject(source);
            object->Destroy(recursive);
            const bool isDestroyed = RegisteredObject::deleted.size() == 2;
            EXPECT_EQ(isDestroyed, recursive ? c.isDestroyedRecursively : c.isDestroyed)
                << c.object << " with " << c.source << (recursive ? ", recursively" : "");
            if (!isDestroyed) source->Destroy();
        }
    }
}

TEST_F(ManagerObjects, SharedAttributeIsDestroyedWithItsLastNode)
{
    KZemObject* nodes[] = {Make("KZemNode", "first"), Make("KZemNode", "last")};
    KZemObject* mesh = Make("KZemMesh", "mesh");
    for (KZemObject* node : nodes) node->ConnectSrcObject(mesh);
    // The mesh is destroyed even though a scene still contains it.
    Make("KZemScene", "scene")->ConnectSrcObject(mesh);

    nodes[0]->Destroy();
    EXPECT_THAT(RegisteredObject::deleted, ElementsAre("first"));
    nodes[1]->Destroy();
    EXPECT_THAT(RegisteredObject::deleted, UnorderedElementsAre("first", "last", "mesh"));
}

TEST_F(ManagerObjects, ScenesAreDestroyedFirstWhenManagerIsDestroyed)
{
    Make("KZemObject", "other");
    Make("KZemDocument", "document");
    Make("KZemNode", "node");
    KZemObject* scene = Make("KZemScene", "scene");
    KZemObject* inScene = Make("KZemNode", "node of the scene");
    scene->ConnectSrcObject(inScene);
    // Files can contain such a cycle. The scene must be destroyed only once.
    inScene->ConnectSrcObject(scene);

    manager->Destroy();
    manager = nullptr;
    // The other nodes, documents and objects follow after the scene.
    EXPECT_THAT(RegisteredObject::deleted,
                ElementsAre("node of the scene", "scene", "node", "document", "other"));
}

TEST_F(ManagerObjects, ClearKeepsOnlyGivenClassesAndManagersOwnObjects)
{
    // `OpenManager` gives the test access to the protected function `Clear`. `documents` is the number of the
    // manager's own documents, such as its libraries.
    manager->Destroy();
    OpenManager* open = new OpenManager;
    manager = open;
    const int documents = manager->GetSrcObjectCount(kDocument);

    KZemObject* texture = Make("KZemTexture", "texture");
    Make("KZemLayeredTexture", "derived texture");
    KZemObject* skin = Make("KZemSkin", "skin");
    skin->ConnectSrcObject(Make("KZemCluster", "cluster that goes with the skin"));
    Make("KZemCluster", "cluster");
    Make("KZemDocument", "document");

    // Keep only textures and clusters.
    KArrayTemplate<kZemClassId> classes;
    for (const char* name : {"KZemTexture", "KZemCluster", "KZemTexture"}) {
        classes.Add(manager->FindClass(name));
    }
    // Objects of derived classes aren't kept, nor is a cluster that belongs to a destroyed skin.
    open->Clear(&classes, false);
    EXPECT_THAT(RegisteredObject::deleted, UnorderedElementsAre("derived texture", "skin", "document",
                                                                "cluster that goes with the skin"));
    EXPECT_THAT(Names(kTexture), ElementsAre("texture"));
    EXPECT_EQ(manager->GetSrcObjectCount((KZemCluster*)nullptr), 1);
    EXPECT_EQ(manager->GetSrcObjectCount(kDocument), documents);
    EXPECT_NE(manager->GetRootLibrary(), nullptr);
    texture->Destroy();
    EXPECT_TRUE(Names(kTexture).empty());
}

TEST(ObjectList, BehavesLikeVectorDuringRandomChanges)
{
    // Apply the same changes to a `KZemObjectList` and to the vector `model`. Each object has a number that
    // identifies it in the list.
    std::mt19937 random(1);
    const auto below = [&random](size_t count) { return int(random() % count); };
    KZemObjectList list;
    std::vector<uint64_t> model;
    for (uint64_t number = 1; number <= 20000; ++number) {
        // The list mostly grows for 2000 steps, and then shrinks for 2000 steps.
        if (below(100) < (number / 2000 % 2 ? 35 : 65)) {
            // Any pointer will do, because the list doesn't access its objects.
            list.Add(number, reinterpret_cast<KZemObject*>(number));
            model.push_back(number);
        } else if (!model.empty()) {
            const auto removed = model.begin() + below(model.size());
            list.Remove(*removed);
            list.Remove(*removed);  // Has no effect.
            model.erase(removed);
        }
        ASSERT_EQ(list.GetCount(), int(model.size()));
        if (model.empty()) continue;
        for (const int index : {0, below(model.size()), int(model.size()) - 1}) {
            ASSERT_EQ(list.Get(index), reinterpret_cast<KZemObject*>(model[index]));
        }
    }
    EXPECT_EQ(list.Get(list.GetCount()), nullptr);
}
