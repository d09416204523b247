#include "zemfilesdk/attributes/skin.h"

#include <algorithm>
#include <utility>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/clone_manager.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

/// A skin class of a host. It doesn't override `Clone`, so its clones are plain skins.
class HostSkin : public KZemSkin {
    KZEM_DECLARE_OBJECT(HostSkin);
};
KZEM_DEFINE_OBJECT(HostSkin);
HostSkin::HostSkin(KZemSdkManager& manager, const char* name) : KZemSkin(manager, name) {}
HostSkin::~HostSkin() = default;

namespace {

constexpr int kOriginals = KZemCloneManager::eConnectToOriginals;
constexpr int kClones = KZemCloneManager::eConnectToClones;

/// A node with a geometry, and a skin with three bones. Cluster i contains control point i.
struct Rig {
    explicit Rig(KZemDocument* document)
        : node(KZemNode::Create(document, "node")), geometry(KZemGeometry::Create(node, "geometry")),
          skin(KZemSkin::Create(geometry, "skin"))
    {
        for (int i = 0; i < 3; ++i) {
            bones[i] = KZemNode::Create(document, "bone");
            KZemCluster* cluster = KZemCluster::Create(skin, "cluster");
            cluster->SetLink(bones[i]);
            cluster->AddControlPointIndex(i, 1.0);
        }
        skin->GetCluster(0)->SetAssociateModel(bones[2]);
    }

    KZemNode* node;
    KZemGeometry* geometry;
    KZemSkin* skin;
    KZemNode* bones[3];
};

/// Returns the skin of a geometry, or null if the geometry has no skin or several deformers.
KZemSkin* GetOnlySkin(KZemObject* object)
{
    const KZemGeometry* geometry = KZemCheckedCast<KZemGeometry>(object);
    return geometry && geometry->GetDeformerCount() == 1 ? KZemCheckedCast<KZemSkin>(geometry->GetDeformer(0))
                                                         : nullptr;
}

class Skin : public ManagerFixture {
protected:
    KZemDocument* document = KZemDocument::Create(manager, "document");
};

}  // namespace

TEST_F(Skin, SetGeometryMovesSkinToDocumentOfGeometry)
{
    KZemSkin* skin = KZemSkin::Create(manager, "skin");
    KZemCluster* cluster = KZemCluster::Create(skin, "cluster");
    KZemGeometry* first = KZemGeometry::Create(document, "first");
    KZemGeometry* second = KZemGeometry::Create(document, "second");
    // A skin belongs to only one geometry, so it leaves the first one.
    for (KZemGeometry* geometry : {first, first, second}) EXPECT_TRUE(skin->SetGeometry(geometry));
    EXPECT_EQ(first->GetDeformerCount(), 0);
    EXPECT_EQ(GetOnlySkin(second), skin);
    EXPECT_EQ(skin->GetDocument(), document);
    EXPECT_EQ(cluster->GetDocument(), document);
    EXPECT_TRUE(skin->SetGeometry(nullptr));
    EXPECT_EQ(skin->GetGeometry(), nullptr);
}

TEST_F(Skin, RemovedClusterIsNotDestroyedWithTheSkin)
{
    KZemSkin* skin = KZemSkin::Create(manager, "skin");
    KZemCluster* cluster = KZemCluster::Create(manager, "removed");
    EXPECT_FALSE(skin->AddCluster(nullptr));
    EXPECT_TRUE(skin->AddCluster(cluster));
    KZemCluster::Create(skin, "kept");
    EXPECT_EQ(skin->RemoveCluster(cluster), cluster);
    EXPECT_EQ(skin->RemoveCluster(cluster), nullptr);  // Already removed.
    EXPECT_EQ(skin->GetCluster(1), nullptr);
    EXPECT_EQ(skin->GetLastErrorID(), -1);
    skin->Destroy();
    EXPECT_EQ(CountLiving<KZemCluster>(), 1);  // The removed cluster.
}

TEST_F(Skin, DeepCloneHasClustersButReferenceCloneHasNone)
{
    const Rig rig(document);
    rig.skin->SetDeformAccuracy(20);
    rig.skin->SetMultiLayer(true);
    *rig.skin = std::as_const(*rig.skin);  // Self-assignment changes nothing.
    // With `eNoClone`, `Clone` also returns a skin without clusters. All clones have the accuracy of the
    // original, but not its geometry.
    for (const auto type : {KZemObject::eNoClone, KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        const KZemSkin* clone = rig.skin->TypedClone(document, type);
        EXPECT_EQ(clone->GetDocument(), document);
        EXPECT_EQ(clone->GetDeformAccuracy(), 20);
        EXPECT_FALSE(clone->GetMultiLayer());
        EXPECT_EQ(clone->GetGeometry(), nullptr);
        ASSERT_EQ(clone->GetClusterCount(), type == KZemObject::eDeepClone ? 3 : 0);
        for (int i = 0; i < clone->GetClusterCount(); ++i) {
            EXPECT_STREQ(clone->GetCluster(i)->GetName(), "");
            EXPECT_EQ(clone->GetCluster(i)->GetLink(), rig.bones[i]);
        }
    }
}

TEST_F(Skin, SkinClonedWithItsBonesIsLinkedOnlyToNewBones)
{
    const Rig rig(document);
    // If `asSet` is true, the test adds the objects to a `CloneSet` and clones this set. Otherwise, it uses
    // `KCloneZemObject`, which finds the objects itself.
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        for (const bool asSet : {true, false}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", as a set " << asSet);
            KZemDocument* other = KZemDocument::Create(manager, "other");
            KZemObject* clone = nullptr;
            if (asSet) {
                const KZemCloneManager::CloneSetElement element(kOriginals | kClones, 0, type);
                KZemCloneManager::CloneSet set;
                set.Insert(rig.geometry, element);
                KZemCloneManager().AddDependents(set, rig.geometry, element, KZemCriteria(), 9);
                EXPECT_TRUE(KZemCloneManager().Clone(set, other));
                clone = set.Find(rig.geometry)->GetValue().mClone;
            } else {
                clone = KCloneZemObject(rig.geometry, other, kClones, 0, type, KZemCriteria(), 9);
            }
            const KZemSkin* skin = GetOnlySkin(clone);
            ASSERT_NE(skin, nullptr);
            ASSERT_EQ(skin->GetClusterCount(), 3);
            for (int i = 0; i < 3; ++i) {
                const KZemCluster* cluster = skin->GetCluster(i);
                EXPECT_EQ(cluster->GetControlPointIndices()[0], i);
                ASSERT_EQ(cluster->GetSrcObjectCount(), 1);
                EXPECT_EQ(cluster->GetLink()->GetDocument(), other);
                EXPECT_EQ(rig.bones[i]->GetDocument(), document);
            }
            EXPECT_EQ(skin->GetCluster(0)->GetAssociateModel(), skin->GetCluster(2)->GetLink());
            // The geometry, the skin, three clusters and three bones.
            EXPECT_EQ(other->GetSrcObjectCount(), 8);
            EXPECT_EQ(CountLiving<KZemCluster>(), 6);
            other->Destroy();
        }
    }
}

TEST_F(Skin, ClonedSkinKeepsClusterOrderIfOnlyOneClusterIsInCloneSet)
{
    const Rig rig(document);
    // Put a deformer that can't be cloned before the skin.
    rig.geometry->DisconnectSrcObject(rig.skin);
    rig.geometry->AddDeformer(KZemDeformer::Create(manager, "can't be cloned"));
    rig.geometry->AddDeformer(rig.skin);
    // The skin is cloned with all clusters, although the set contains only the second one.
    KZemCloneManager::CloneSet set;
    for (KZemObject* member :
         std::initializer_list<KZemObject*>{rig.geometry, rig.skin, rig.skin->GetCluster(1)}) {
        set.Insert(member, KZemCloneManager::CloneSetElement(kClones, 0, KZemObject::eDeepClone));
    }
    EXPECT_TRUE(KZemCloneManager().Clone(set, document));
    KZemSkin* skin = GetOnlySkin(set.Find(rig.geometry)->GetValue().mClone);
    ASSERT_EQ(skin, set.Find(rig.skin)->GetValue().mClone);
    ASSERT_EQ(skin->GetClusterCount(), 3);
    EXPECT_EQ(skin->GetCluster(1), set.Find(rig.skin->GetCluster(1))->GetValue().mClone);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(skin->GetCluster(i)->GetLink(), rig.bones[i]);
    EXPECT_EQ(CountLiving<KZemCluster>(), 6);
}

TEST_F(Skin, CustomSkinClassIsClonedAndDestroyedWithItsGeometry)
{
    // `HostSkin` is a subclass of `KZemSkin` that a host has written.
    HostSkin::ClassId = manager->Internal_RegisterZemClass("HostSkin", KZemSkin::ClassId,
                                                           &KZemObjectBinding<HostSkin>::CreateFunction);
    KZemGeometry* geometry = KZemGeometry::Create(document, "geometry");
    HostSkin* skin = HostSkin::Create(geometry, "skin");
    KZemCluster::Create(skin, "cluster");
    KZemCloneManager::CloneSet set;
    for (KZemObject* member : std::initializer_list<KZemObject*>{geometry, skin})
        set.Insert(member, KZemCloneManager::CloneSetElement(kClones, 0, KZemObject::eDeepClone));
    EXPECT_TRUE(KZemCloneManager().Clone(set, document));
    KZemObject* clone = set.Find(geometry)->GetValue().mClone;
    EXPECT_EQ(GetOnlySkin(clone), set.Find(skin)->GetValue().mClone);
    EXPECT_EQ(CountLiving<KZemCluster>(), 2);
    for (KZemObject* owner : {static_cast<KZemObject*>(geometry), clone}) owner->Destroy();
    EXPECT_EQ(CountLiving<KZemSkin>() + CountLiving<KZemCluster>(), 0);
}

TEST_F(Skin, PartsCanBeDestroyedInAnyOrderWithoutLeaks)
{
    const int before = CountLiving<KZemObject>();
    int order[] = {0, 1, 2, 3, 4};  // Indices of `parts`.
    do {
        const Rig rig(document);
        KZemObject* clone = rig.geometry->Clone(document, KZemObject::eDeepClone);
        KZemObject* const parts[] = {rig.node, rig.geometry, rig.skin, rig.bones[2], clone};
        for (const int part : order) {
            // Skip the part if it was destroyed together with an earlier part.
            for (int i = 0; i < document->GetSrcObjectCount(); ++i) {
                if (document->GetSrcObject(i) == parts[part]) parts[part]->Destroy();
            }
        }
        for (KZemNode* bone : {rig.bones[0], rig.bones[1]}) {
            EXPECT_EQ(bone->GetDstObjectCount(), 1);  // Only the document.
            bone->Destroy();
        }
        ASSERT_EQ(CountLiving<KZemObject>(), before);
    } while (std::next_permutation(std::begin(order), std::end(order)));
}
