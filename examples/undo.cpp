// A lamp is moved and loses its bulb, and then stands as before: undo by a copy that waits outside the scene.

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Adds an object and what is its own: children, attributes, skins and shapes. The copy shares all else with
/// its original: materials, the bones of skins, and what a node aims at.
void AddOwn(KZemCloneManager::CloneSet& group, KZemObject* object)
{
    const int policy = KZemCloneManager::eConnectToClones | KZemCloneManager::eConnectToOriginals;
    const bool isNew = group.Insert(object, {policy, 0, KZemObject::eDeepClone}).mSecond;
    for (int i = 0; isNew && i < object->GetSrcObjectCount(); ++i) {
        KZemObject* source = object->GetSrcObject(i);
        const bool isBone = KZemCheckedCast<KZemNode>(source) && !KZemCheckedCast<KZemNode>(object);
        if (!isBone && !KZemCheckedCast<KZemSurfaceMaterial>(source)) AddOwn(group, source);
    }
}

/// Without a container, the copy is in no scene and in no file. A step that is no longer needed ends with
/// `Destroy(true)`.
KZemNode* Keep(KZemNode* node)
{
    KZemCloneManager::CloneSet group;
    AddOwn(group, node);
    KZemCloneManager().Clone(group, nullptr);
    return KZemCheckedCast<KZemNode>(group.Find(node)->GetValue().mClone);
}

/// The copy takes the node's place, as the last child. What aimed at the node, or was moved by it as a bone,
/// has to be told of the copy. Shapes of the old mesh stay in the scene, since no mesh owns them.
void Restore(KZemNode* node, KZemNode* copy)
{
    node->GetParent()->AddChild(copy);
    node->Destroy(true);
}

void Print(KZemScene* scene, const char* title)
{
    std::printf("%s:\n", title);
    for (int i = 1; i < scene->GetNodeCount(); ++i) {
        KZemNode* node = scene->GetNode(i);
        const KZemVector4 place = node->GetGlobalFromDefaultTake().GetT();
        std::printf("  %s at %g %g %g", node->GetName(), place.x, place.y, place.z);
        if (node->GetTarget()) std::printf(", aims at the %s", node->GetTarget()->GetName());
        std::printf("\n");
    }
}

}  // namespace

int main()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "Desk");
    KZemNode* book = KZemNode::Create(scene->GetRootNode(), "book");
    KZemNode* lamp = KZemNode::Create(scene->GetRootNode(), "lamp");
    lamp->SetDefaultT({30, 0, 0});
    lamp->SetTarget(book);
    KZemNode* bulb = KZemNode::Create(lamp, "bulb");
    bulb->SetDefaultT({0, 40, 0});
    bulb->SetNodeAttribute(KZemLight::Create(scene, "bulb"));
    Print(scene, "The desk");

    KZemNode* copy = Keep(lamp);
    lamp->SetDefaultT({80, 0, 0});
    lamp->SetTarget(nullptr);
    bulb->Destroy();
    Print(scene, "Changed");

    Restore(lamp, copy);
    Print(scene, "Taken back");

    manager->Destroy();
    return 0;
}
