// Undoes changes to a node: copies the node and its children before the changes, and replaces the changed
// node with the copy afterwards.
//
// Usage: build/examples/bin/undo

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Adds an object to the set of objects to clone, with its children, attributes, skins and morph targets.
/// Materials and the bones of skins aren't added: the clones use those of the originals.
void AddWithParts(KZemCloneManager::CloneSet& objects, KZemObject* object)
{
    const int policy = KZemCloneManager::eConnectToClones | KZemCloneManager::eConnectToOriginals;
    const bool isNew = objects.Insert(object, {policy, 0, KZemObject::eDeepClone}).mSecond;
    for (int i = 0; isNew && i < object->GetSrcObjectCount(); ++i) {
        KZemObject* source = object->GetSrcObject(i);
        const bool isBone = KZemCheckedCast<KZemNode>(source) && !KZemCheckedCast<KZemNode>(object);
        if (!isBone && !KZemCheckedCast<KZemSurfaceMaterial>(source)) AddWithParts(objects, source);
    }
}

/// Returns a copy of a node and its children. The copy isn't part of the scene, so it isn't saved. To delete
/// the copy and its children, call `copy->Destroy(true)`.
KZemNode* CopyNode(KZemNode* node)
{
    KZemCloneManager::CloneSet objects;
    AddWithParts(objects, node);
    KZemCloneManager().Clone(objects, nullptr);
    return KZemCheckedCast<KZemNode>(objects.Find(node)->GetValue().mClone);
}

/// Destroys a node and adds its copy to the same parent, as the last child.
///
/// If other nodes aim at the node, or a skin uses it as a bone, connect them to the copy yourself. The morph
/// targets of a destroyed mesh stay in the scene.
void ReplaceNode(KZemNode* node, KZemNode* copy)
{
    node->GetParent()->AddChild(copy);
    node->Destroy(true);
}

void Print(KZemScene* scene, const char* title)
{
    std::printf("%s:\n", title);
    for (int i = 1; i < scene->GetNodeCount(); ++i) {  // 0 is the root node
        KZemNode* node = scene->GetNode(i);
        const KZemVector4 position = node->GetGlobalFromDefaultTake().GetT();
        std::printf("  %s at (%g, %g, %g)", node->GetName(), position.x, position.y, position.z);
        if (node->GetTarget()) std::printf(", aimed at the %s", node->GetTarget()->GetName());
        std::printf("\n");
    }
}

}  // namespace

int main()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* book = KZemNode::Create(scene->GetRootNode(), "book");
    KZemNode* lamp = KZemNode::Create(scene->GetRootNode(), "lamp");
    lamp->SetDefaultT({30, 0, 0});
    lamp->SetTarget(book);
    KZemNode* bulb = KZemNode::Create(lamp, "bulb");
    bulb->SetDefaultT({0, 40, 0});
    bulb->SetNodeAttribute(KZemLight::Create(scene, "bulb"));
    Print(scene, "Original scene");

    KZemNode* copy = CopyNode(lamp);
    lamp->SetDefaultT({80, 0, 0});
    lamp->SetTarget(nullptr);
    bulb->Destroy();
    Print(scene, "After moving the lamp, and removing its target and its bulb");

    ReplaceNode(lamp, copy);
    Print(scene, "After undoing these changes");

    manager->Destroy();
    return 0;
}
