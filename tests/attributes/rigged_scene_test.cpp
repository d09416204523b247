// Clones and destroys parts of scenes in which many kinds of attributes refer to each other.

#include <algorithm>
#include <random>
#include <set>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/boundary.h"
#include "zemfilesdk/attributes/cache.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/attributes/marker.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skeleton.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/trim_nurbs_surface.h"
#include "zemfilesdk/attributes/vertex_cache_deformer.h"
#include "zemfilesdk/core/clone_manager.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

class RiggedScene : public ManagerFixture {
protected:
    KZemNode* AddNode(KZemNode* parent, KZemNodeAttribute* attribute)
    {
        KZemNode* node = KZemNode::Create(scene, "node");
        node->SetNodeAttribute(attribute);
        parent->AddChild(node);
        return node;
    }

    /// Adds a node with children. Two of them share a mesh with a skin for three joints, and two others share
    /// a light. Another child has a camera, which uses the shadow texture of the light.
    KZemNode* BuildRig()
    {
        KZemMarker* marker = KZemMarker::Create(scene, "marker");
        marker->SetType(KZemMarker::eOptical);
        KZemNode* top = AddNode(scene->GetRootNode(), marker);

        KZemMesh* mesh = KZemMesh::Create(scene, "mesh");
        KZemLight* light = KZemLight::Create(scene, "light");
        KZemCamera* camera = KZemCamera::Create(scene, "camera");
        for (KZemNodeAttribute* attribute :
             std::initializer_list<KZemNodeAttribute*>{mesh, mesh, light, light, camera}) {
            AddNode(top, attribute);
        }
        light->SetShadowTexture(KZemTexture::Create(scene, "texture"));
        camera->SetForegroundTexture(light->GetShadowTexture());

        mesh->InitControlPoints(3);
        mesh->AddShape(KZemShape::Create(manager, "shape"), "shape");
        KZemGeometryWeightedMap* map = KZemGeometryWeightedMap::Create(mesh, "map");
        map->SetValues(new KZemWeightedMapping(3, 3));
        map->ConnectSrcObject(KZemMesh::Create(scene, "source"));

        KZemSkin* skin = KZemSkin::Create(mesh, "skin");
        KZemNode* joint = top;
        for (int i = 0; i < 3; ++i) {
            joint = AddNode(joint, KZemSkeleton::Create(scene, "joint"));
            KZemCluster* cluster = KZemCluster::Create(skin, "cluster");
            cluster->SetLink(joint);
            cluster->SetAssociateModel(top);
            cluster->AddControlPointIndex(i, 1.0);
        }
        return top;
    }

    /// Adds a trimmed surface with two regions. Its NURBS surface has a curve and a vertex cache deformer.
    KZemNode* BuildTrimmedSurface()
    {
        KZemNurbsSurface* surface = KZemNurbsSurface::Create(scene, "surface");
        surface->AddCurveOnSurface(AddNode(scene->GetRootNode(), KZemNurbsCurve::Create(scene, "on it")));
        KZemVertexCacheDeformer* deformer = KZemVertexCacheDeformer::Create(surface, "deformer");
        deformer->SetCache(KZemCache::Create(scene, "cache"));
        KZemTrimNurbsSurface* trim = KZemTrimNurbsSurface::Create(scene, "trim");
        trim->SetNurbsSurface(surface);
        for (int i = 0; i < 2; ++i) {
            KZemBoundary* boundary = KZemBoundary::Create(scene, "boundary");
            boundary->AddCurve(KZemNurbsCurve::Create(scene, "curve"));
            trim->BeginTrimRegion();
            trim->AddBoundary(boundary);
        }
        return AddNode(scene->GetRootNode(), trim);
    }

    /// Adds a character with a joint in its slot "Hips". Its input is a plug with the same joint.
    KZemCharacter* BuildCharacter()
    {
        KZemCharacterLink link;
        link.LinkNode = AddNode(scene->GetRootNode(), KZemSkeleton::Create(scene, "joint"));
        link.TOffset = KZemVector4(1, 2, 3);
        KZemControlSetPlug* plug = KZemControlSetPlug::Create(scene, "plug");
        plug->FindProperty("Hips").ConnectSrcObject(link.LinkNode);
        KZemCharacter* character = KZemCharacter::Create(scene, "character");
        character->SetCharacterLink(eCharacterHips, link);
        character->SetInput(eCharacterInputControlSet, plug);
        return character;
    }

    std::set<const KZemObject*> GetLiving() const
    {
        const auto& list = KZemSdkManagerPrivate::Of(*manager).mLists[KZemSdkManagerPrivate::eAllObjects];
        std::set<const KZemObject*> living;
        for (int i = 0; i < list.GetCount(); ++i) living.insert(list.Get(i));
        return living;
    }

    KZemScene* scene = nullptr;
};

/// Whether the objects refer only to each other. If this is false for the set of all existing objects, some
/// of them refer to destroyed objects.
bool IsClosed(const std::set<const KZemObject*>& objects)
{
    bool closed = true;
    const auto check = [&](const KZemObject* other) { closed = closed && (!other || objects.count(other)); };
    for (const KZemObject* object : objects) {
        for (int i = 0; i < object->GetSrcObjectCount(); ++i) check(object->GetSrcObject(i));
        for (int i = 0; i < object->GetDstObjectCount(); ++i) check(object->GetDstObject(i));
        if (auto* attribute = KZemCheckedCast<KZemNodeAttribute>(object)) check(attribute->GetNode());
        if (auto* cluster = KZemCheckedCast<KZemCluster>(object)) check(cluster->GetAssociateModel());
        if (auto* camera = KZemCheckedCast<KZemCamera>(object)) check(camera->GetForegroundTexture());
        if (auto* geometry = KZemCheckedCast<KZemGeometry>(object)) {
            for (int i = 0; i < geometry->GetShapeCount(); ++i) check(geometry->GetShape(i));
        }
    }
    return closed;
}

}  // namespace

TEST_F(RiggedScene, DestroyingPartsInAnyOrderLeavesNoDanglingReferences)
{
    // Each round creates a rig and a clone of it, and destroys some of their parts in random order. Then the
    // scene destroys the remaining parts.
    const size_t before = GetLiving().size();
    std::mt19937 random(7);
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        scene = KZemScene::Create(manager, "scene");
        const std::set<const KZemObject*> ofTheScene = GetLiving();
        const auto type = round % 2 ? KZemObject::eReferenceClone : KZemObject::eDeepClone;
        ASSERT_TRUE(KCloneZemObject(BuildRig(), scene, KZemCloneManager::eConnectToClones, 0, type,
                                    KZemCriteria(), 20));
        ASSERT_EQ(CountLiving<KZemCluster>(), 6);  // Three of the rig, and three of the clone.

        std::vector<KZemObject*> parts;
        for (int i = 0; i < scene->GetSrcObjectCount(); ++i) {
            if (!ofTheScene.count(scene->GetSrcObject(i))) parts.push_back(scene->GetSrcObject(i));
        }
        std::shuffle(parts.begin(), parts.end(), random);
        // Destroy only some of the parts here.
        parts.resize(random() % parts.size());
        std::set<const KZemObject*> living = GetLiving();
        for (KZemObject* part : parts) {
            if (!living.count(part)) continue;
            part->Destroy(random() % 4 == 0);
            living = GetLiving();
            ASSERT_TRUE(IsClosed(living));  // No object refers to a destroyed one.
        }
        scene->Destroy();
        ASSERT_EQ(GetLiving().size(), before);
    }
}

TEST_F(RiggedScene, SourcesOfClonesAreClonesOfTheOriginalSources)
{
    scene = KZemScene::Create(manager, "scene");
    for (KZemObject* top :
         std::initializer_list<KZemObject*>{BuildRig(), BuildTrimmedSurface(), BuildCharacter()}) {
        SCOPED_TRACE(top->GetClassId().GetName());
        const KZemCloneManager::CloneSetElement element(KZemCloneManager::eConnectToClones, 0,
                                                        KZemObject::eDeepClone);
        KZemCloneManager::CloneSet set;
        set.Insert(top, element);
        // Also clone everything that the object depends on.
        KZemCloneManager().AddDependents(set, top, element, KZemCriteria(), 20);
        ASSERT_TRUE(KZemCloneManager().Clone(set, KZemScene::Create(manager, "other")));

        for (auto* record = set.Minimum(); record; record = record->Successor()) {
            const KZemObject* original = record->GetKey();
            EXPECT_EQ(original->GetScene(), scene) << original->GetName();
            // Compare the sources of each connected property with those of the same property of the clone.
            for (KZemPropertyHandle handle = original->GetPropertyHandle(); handle.Valid();
                 handle = handle.GetNextConnected()) {
                const KZemProperty property = handle;
                const KZemObject* clone = record->GetValue().mClone;
                const KZemProperty twin =
                    property.IsRoot() ? clone->GetRootProperty() : clone->FindProperty(property.GetName());
                SCOPED_TRACE(testing::Message() << original->GetName() << " " << property.GetName());
                ASSERT_EQ(twin.GetSrcObjectCount(), property.GetSrcObjectCount());
                for (int i = 0; i < property.GetSrcObjectCount(); ++i) {
                    const auto* source = set.Find(property.GetSrcObject(i));
                    EXPECT_TRUE(twin.IsConnectedSrcObject(source->GetValue().mClone));
                }
            }
        }
        // The slot of a cloned character contains the cloned joint, with the same offset.
        if (const auto* character = KZemCheckedCast<KZemCharacter>(set.Find(top)->GetValue().mClone)) {
            KZemCharacterLink link;
            ASSERT_TRUE(character->GetCharacterLink(eCharacterHips, &link));
            EXPECT_EQ(link.LinkNode, character->FindProperty("HipsLink").GetSrcObject());
            EXPECT_EQ(link.TOffset, KZemVector4(1, 2, 3));
        }
    }
}
