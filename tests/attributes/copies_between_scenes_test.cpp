// Copies of objects to another scene. The originals, and the objects that they use, stay in the first scene.

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/attributes/cache.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/constraint_parent.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/attributes/marker.h"
#include "zemfilesdk/attributes/skeleton.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/trim_nurbs_surface.h"
#include "zemfilesdk/attributes/vertex_cache_deformer.h"
#include "zemfilesdk/core/clone_manager.h"
#include "zemfilesdk/geometry/layer.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/surface_lambert.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

// Each test starts with two scenes in one manager. The first holds a bone, a material and a
// texture, and the helpers build objects that refer to these. The second receives the copies, so a
// changed member count in the first scene shows that a copy has moved something.
class CopiesBetweenScenes : public ManagerFixture {
protected:
    // Creates the node below the root node of the first scene. Without an attribute, the node
    // stays a plain one, like `bone`.
    KZemNode* AddNode(const char* name, KZemNodeAttribute* attribute = nullptr)
    {
        KZemNode* node = KZemNode::Create(scene->GetRootNode(), name);
        if (attribute) node->SetNodeAttribute(attribute);
        return node;
    }

    /// Adds a triangle with a material and a texture, and a skin that is linked to `bone`.
    KZemMesh* AddMesh()
    {
        KZemMesh* mesh = KZemMesh::Create(scene, "mesh");
        // The three points must exist before the polygon refers to them by the indices 0, 1 and 2.
        // Their positions aren't set, because no test here reads them.
        mesh->InitControlPoints(3);
        mesh->BeginPolygon();
        for (int i = 0; i < 3; ++i) mesh->AddPolygon(i);
        mesh->EndPolygon();
        AddNode("skin", mesh);
        // Has to come before the next line, which uses layer 0 and its material element without
        // checking for null.
        mesh->InitMaterialIndices(KZemLayerElement::eAllSame);
        // The material goes into the array of the layer and isn't added to the node. One test
        // relies on this when it counts the materials of the cloned node.
        mesh->GetLayer(0)->GetMaterials()->GetDirectArray().Add(material);
        mesh->AT(texture, 0, KZemLayerElement::eDiffuseTextures);
        KZemSkin* skin = KZemSkin::Create(scene, "");
        KZemCluster* cluster = KZemCluster::Create(scene, "");
        // The mesh reaches the bone only through a chain: mesh, skin, cluster, link. A copy of the
        // mesh that followed this chain carelessly could take the bone along.
        cluster->SetLink(bone);
        skin->AddCluster(cluster);
        mesh->AddDeformer(skin);
        return mesh;
    }

    // The character refers to `bone` in three places: as the link of the hips, as the hips
    // effector and as an auxiliary hips effector in the set `eEffectorSetAux2`. Tests that read
    // these references back must use the same IDs.
    KZemCharacter* AddCharacter()
    {
        KZemCharacter* character = KZemCharacter::Create(scene, "character");
        KZemCharacterLink link;
        link.LinkNode = bone;
        character->SetCharacterLink(eCharacterHips, link);
        KZemEffector effector;
        effector.EffectorNode = bone;
        character->GetControlSet().SetEffector(eHipsEffector, effector);
        character->GetControlSet().SetEffectorAux(eHipsEffector, bone, eEffectorSetAux2);
        return character;
    }

    // Members are initialized in the order of their declaration. `scene` must stay above `bone`,
    // `material` and `texture`, because their initializers create them in it.
    KZemScene* scene = KZemScene::Create(manager, "first");
    KZemScene* other = KZemScene::Create(manager, "second");
    KZemNode* bone = AddNode("bone");
    KZemSurfaceLambert* material = KZemSurfaceLambert::Create(scene, "material");
    KZemTexture* texture = KZemTexture::Create(scene, "texture");
};

}  // namespace

// Copies five originals in three ways each. After each of the 15 copies, the first scene must have
// as many members as before, and the bone must still be a child of its root node.
TEST_F(CopiesBetweenScenes, CloningKeepsAllObjectsInOriginalScene)
{
    // The originals refer to other objects of their scene, such as the bone. Cloning must not move these
    // objects to the scene of the clones.
    KZemControlSetPlug* plug = KZemControlSetPlug::Create(scene, "plug");
    // The pointer to the character isn't kept. `scene->GetCharacter(0)` finds it again below,
    // because it is the only character in the scene.
    AddCharacter()->GetControlSet().ToPlug(plug);
    KZemVertexCacheDeformer* deformer = KZemVertexCacheDeformer::Create(scene, "deformer");
    deformer->SetCache(KZemCache::Create(scene, "cache"));
    KZemNode* aimed = AddNode("aimed");
    aimed->SetTarget(bone);
    KZemObject* const originals[] = {AddMesh(), scene->GetCharacter(0), plug, deformer, aimed};
    // Must come after the array above, whose initializer calls `AddMesh`. A count taken earlier
    // would miss the mesh, its node, the skin and the cluster, and each comparison would fail.
    const int memberCount = scene->GetMemberCount();

    using Copy = KZemObject* (*)(KZemObject*, KZemScene*);
    // Three ways to copy an object to another scene.
    const Copy copies[] = {
        [](KZemObject* original, KZemScene* target) {
            // The clone is created in the target scene right away.
            return original->Clone(target, KZemObject::eDeepClone);
        },
        [](KZemObject* original, KZemScene* target) {
            // The clone gets no container at first and comes to the target scene only when it is
            // connected to a node there. Objects that the clone refers to must not follow it in
            // this step.
            KZemObject* clone = original->Clone(nullptr, KZemObject::eDeepClone);
            KZemNode* node = KZemNode::Create(target->GetRootNode(), "node");
            node->ConnectSrcObject(clone);
            return clone;
        },
        [](KZemObject* original, KZemScene* target) {
            // The clone is connected to the objects that the original uses, not to clones of them,
            // so these connections lead from one scene to the other.
            return KCloneZemObject(original, target, KZemCloneManager::eConnectToOriginals, 0,
                                   KZemObject::eDeepClone, KZemCriteria(), 10);
        },
    };
    for (KZemObject* original : originals) {
        for (const Copy copy : copies) {
            // `copy` must be a reference to the array element. Only then is `&copy - copies` its
            // index, from 0 to 2, which tells in a failure message which way of copying was used.
            SCOPED_TRACE(testing::Message() << original->GetName() << " " << &copy - copies);
            EXPECT_NE(copy(original, other), nullptr);
            EXPECT_EQ(scene->GetMemberCount(), memberCount);
            // The count alone wouldn't show that the bone had lost its place in the hierarchy
            // while remaining a member of the scene.
            EXPECT_EQ(bone->GetParent(), scene->GetRootNode());
        }
    }
    // Destroying the copies doesn't destroy any originals.
    other->Destroy();
    EXPECT_EQ(scene->GetMemberCount(), memberCount);
}

TEST_F(CopiesBetweenScenes, AssignmentKeepsAllObjectsInOriginalScene)
{
    KZemMesh* mesh = AddMesh();
    KZemCharacter* character = AddCharacter();
    // Taken after both helpers have added their objects, so that only the assignments below could
    // change the count.
    const int memberCount = scene->GetMemberCount();

    // The operator `=` copies the references to other objects, but must not move these objects.
    KZemMesh* meshCopy = KZemMesh::Create(other, "copy");
    // The target is already attached to a node of the second scene when it is assigned to, so the
    // assignment works on a mesh that is in use there.
    KZemNode::Create(other->GetRootNode(), "node")->SetNodeAttribute(meshCopy);
    *meshCopy = *mesh;
    *KZemCharacter::Create(other, "copy") = *character;
    *KZemCluster::Create(other, "copy") = *static_cast<KZemSkin*>(mesh->GetDeformer(0))->GetCluster(0);
    EXPECT_EQ(scene->GetMemberCount(), memberCount);
}

TEST_F(CopiesBetweenScenes, DestroyingCloneOfSceneKeepsMembersOfOriginalScene)
{
    // Includes at least the bone, the material and the texture, which the fixture creates. The
    // test needs no further objects.
    const int memberCount = scene->GetMemberCount();
    // `eConnectToOriginals` clones only the scene, not its members.
    KZemObject* clone = KCloneZemObject(scene, nullptr, KZemCloneManager::eConnectToOriginals, 0,
                                        KZemObject::eDeepClone, KZemCriteria(), 1);
    ASSERT_NE(clone, nullptr);
    // The clone is a scene too, and destroying a scene can destroy its members. Those of the
    // original must survive this.
    clone->Destroy();
    EXPECT_EQ(scene->GetMemberCount(), memberCount);
    // Besides existing, the bone must still name the first scene as its own, not the destroyed
    // clone or none.
    EXPECT_EQ(bone->GetScene(), scene);
}

TEST_F(CopiesBetweenScenes, TrimmedSurfaceCopiedToOtherSceneHasItsOwnNurbsSurface)
{
    KZemNurbsSurface* surface = KZemNurbsSurface::Create(scene, "surface");
    // Gives the surface four control points. The copies are compared with this number below, so a
    // new but empty surface in the second scene wouldn't pass.
    surface->InitControlPoints(4);
    KZemTrimNurbsSurface* trim = KZemTrimNurbsSurface::Create(scene, "trim");
    trim->SetNurbsSurface(surface);
    // A clone in the same scene shares the surface.
    EXPECT_EQ(trim->TypedClone(scene, KZemObject::eDeepClone)->GetNurbsSurface(), surface);

    // Three ways to copy the trimmed surface to another scene: add a clone to a node there, assign it to an
    // object there, or clone it directly into the scene.
    KZemTrimNurbsSurface* added = trim->TypedClone(nullptr, KZemObject::eDeepClone);
    // `added` was cloned without a container and comes to the second scene only here. From then on
    // it needs a surface that belongs to this scene.
    KZemNode::Create(other->GetRootNode(), "node")->SetNodeAttribute(added);
    KZemTrimNurbsSurface* assigned = KZemTrimNurbsSurface::Create(other, "");
    *assigned = *trim;
    for (const KZemTrimNurbsSurface* copy :
         {trim->TypedClone(other, KZemObject::eDeepClone), added, assigned}) {
        // Stops the test on null, since the next lines dereference the surface.
        ASSERT_NE(copy->GetNurbsSurface(), nullptr);
        EXPECT_EQ(copy->GetNurbsSurface()->GetScene(), other);
        EXPECT_EQ(copy->GetControlPointsCount(), surface->GetControlPointsCount());
    }
    // The copies must have received new surfaces. If the original surface had been moved instead,
    // the checks in the loop could still pass for a copy.
    EXPECT_EQ(surface->GetScene(), scene);
}

TEST_F(CopiesBetweenScenes, ClonesCreatedTogetherReferToEachOther)
{
    // If an original refers to another original, its clone must refer to the clone of that object.
    KZemMesh* mesh = AddMesh();
    // This is the node named "skin" that `AddMesh` attaches the mesh to, not the deformer of type
    // `KZemSkin`.
    KZemNode* skin = mesh->GetNode();
    skin->mLclTranslation.Set({0, 5, 0});
    KZemProperty::Create(skin, "Costume", DTInteger);
    KZemCharacter* character = AddCharacter();
    KZemConstraintParent* constraint = KZemConstraintParent::Create(scene, "constraint");
    constraint->AddConstraintSource(bone, 30);
    constraint->SetTranslationOffset(bone, {1, 2, 3});
    KZemPose* pose = KZemPose::Create(scene, "pose");
    pose->Add(bone, KZemMatrix());
    KZemControlSetPlug* plug = KZemControlSetPlug::Create(scene, "plug");
    character->GetControlSet().ToPlug(plug);
    // Links two originals of the group directly to each other, in addition to the bone that they
    // have in common.
    character->SetInput(eCharacterInputControlSet, plug);

    // Each original is inserted with the same settings. Its own entry in the group later holds its
    // clone.
    const KZemCloneManager::CloneSetElement element(KZemCloneManager::eConnectToClones, 0,
                                                    KZemObject::eDeepClone);
    KZemCloneManager::CloneSet group;
    // The group must contain each object whose clone is looked up below, and also the node `skin`,
    // which the cloned mesh is expected to have a clone of.
    for (KZemObject* object : std::initializer_list<KZemObject*>{bone, skin, mesh, character, constraint,
                                                                 pose, plug, material, texture}) {
        group.Insert(object, element);
    }
    // Fills in `mClone` of the entries, so it must run after all insertions and before the first
    // use of the lambda below.
    ASSERT_TRUE(KZemCloneManager().Clone(group, other));
    // Takes an original and returns its clone. It may be called only with objects in the group,
    // because the result of `Find` is dereferenced unchecked.
    const auto clone = [&](KZemObject* object) { return group.Find(object)->GetValue().mClone; };

    const auto* newConstraint = static_cast<KZemConstraintParent*>(clone(constraint));
    // The weight is looked up by node. The constraint can return the 30 set for `bone` only if its
    // source is now the clone of the bone.
    EXPECT_EQ(newConstraint->GetSourceWeight(clone(bone)), 30);
    EXPECT_EQ(newConstraint->GetTranslationOffset(clone(bone)).y, 2);

    const KZemControlSet& controls = static_cast<KZemCharacter*>(clone(character))->GetControlSet();
    KZemEffector effector;
    KZemNode* auxiliary = nullptr;
    controls.GetEffector(eHipsEffector, &effector);
    controls.GetEffectorAux(eHipsEffector, &auxiliary, eEffectorSetAux2);
    EXPECT_EQ(effector.EffectorNode, clone(bone));
    EXPECT_EQ(auxiliary, clone(bone));

    EXPECT_EQ(static_cast<KZemPose*>(clone(pose))->GetNode(0), clone(bone));

    KZemMesh* newMesh = static_cast<KZemMesh*>(clone(mesh));
    EXPECT_EQ(newMesh->GT(0, 0, KZemLayerElement::eDiffuseTextures), clone(texture));
    EXPECT_EQ(newMesh->GetLayer(0)->GetMaterials()->GetDirectArray().GetAt(0), clone(material));
    // The material was put only into the layer of the mesh, but the cloned node must count it as
    // well.
    EXPECT_EQ(newMesh->GetNode()->GetMaterialCount(), 1);
    EXPECT_EQ(newMesh->GetNode()->GetMesh(), newMesh);
    // Index 1 is y, which was set to 5 above.
    EXPECT_EQ(newMesh->GetNode()->mLclTranslation.Get()[1], 5);
    EXPECT_TRUE(newMesh->GetNode()->FindProperty("Costume").IsValid());  // A custom property.
}

TEST_F(CopiesBetweenScenes, ClonedAttributesKeepAnimationOfTheirProperties)
{
    KZemNode* eye = AddNode("eye", KZemCamera::Create(scene, ""));
    KZemCameraSwitcher* switcher = KZemCameraSwitcher::Create(scene, "");
    switcher->AddCamera("eye", eye);
    switcher->SetDefaultCameraIndex(7);
    KZemMarker* marker = KZemMarker::Create(scene, "");
    // Set before the loop below calls `GetIKReachRotation` and dereferences the result.
    marker->SetType(KZemMarker::eIKEffector);
    // Hides the member `bone` of the fixture. This one is a skeleton attribute, not a node.
    KZemSkeleton* bone = KZemSkeleton::Create(scene, "");
    KZemProperty stretch = KZemProperty::Create(bone, "Stretch", DTDouble);
    // A custom property has to be animatable before the loop below can create a curve node for it.
    stretch.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, true);
    // In the take "cut", animate a property of the switcher, of the marker and of the bone.
    scene->CreateTake("cut");
    for (KZemProperty property :
         {KZemProperty(switcher->CameraIndex), *marker->GetIKReachRotation(), stretch})
        property.GetKFCurveNode(true, "cut")->FCurveGet()->KeyAdd(KTime(0));

    const KZemCloneManager::CloneSetElement element(KZemCloneManager::eConnectToClones, 0,
                                                    KZemObject::eDeepClone);
    KZemCloneManager::CloneSet group;
    for (KZemObject* object :
         std::initializer_list<KZemObject*>{eye, eye->GetCamera(), switcher, marker, bone})
        group.Insert(object, element);
    // Without a target scene, the clones belong to none at first. The cloned camera node is added
    // to the second scene further down.
    ASSERT_TRUE(KZemCloneManager().Clone(group, nullptr));
    auto* cuts = KZemCheckedCast<KZemCameraSwitcher>(group.Find(switcher)->GetValue().mClone);
    auto* effector = KZemCheckedCast<KZemMarker>(group.Find(marker)->GetValue().mClone);
    EXPECT_EQ(cuts->GetDefaultCameraIndex(), 7);
    for (KZemProperty property : {KZemProperty(cuts->CameraIndex), *effector->GetIKReachRotation(),
                                  group.Find(bone)->GetValue().mClone->FindProperty("Stretch")}) {
        const KFCurve* curve = property.GetKFCurve(nullptr, "cut");
        // The count is 1 because the loop above added a single key, at time 0. A clone with an
        // empty curve would fail here.
        EXPECT_TRUE(curve && curve->KeyGetCount() == 1) << property.GetName().Buffer();
    }
    // The cloned switcher finds the cloned camera.
    KZemNode* newEye = KZemCheckedCast<KZemNode>(group.Find(eye)->GetValue().mClone);
    // `FindCameras` searches the given scene, so the cloned node has to be added to it first. The
    // original camera is in the first scene and can't be found by mistake.
    other->GetRootNode()->AddChild(newEye);
    EXPECT_EQ(cuts->FindCameras(*other), std::vector<KZemNode*>{newEye});
}
