#include "zemfilesdk/attributes/character_pose.h"

#include <unordered_map>
#include <utility>
#include <vector>

#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemCharacterPose);

namespace {

/// Returns the data of a slot, or null if the slot isn't used.
const KZemCharacterLink* FindLink(KZemCharacter* character, ECharacterNodeId id)
{
    return character && character->GetCharacterLink(id) ? character->GetCharacterLinkPtr(id) : nullptr;
}

KZemNode* FindNode(KZemCharacter* character, ECharacterNodeId id)
{
    const KZemCharacterLink* link = FindLink(character, id);
    return link ? link->LinkNode : nullptr;
}

KZemNode* FindNamesake(KZemNode& root, const KZemNode* node)
{
    return node ? root.FindChild(node->GetName(), true, false) : nullptr;
}

void CopyChildren(KZemNode& root, const KZemNode& fromRoot)
{
    std::unordered_map<const KZemNode*, KZemNode*> copies = {{&fromRoot, &root}};
    std::vector<std::pair<KZemNode*, const KZemNode*>> aims;
    KZemNodeWalk walk(&fromRoot);
    walk.Next();
    while (const KZemNode* node = walk.Next()) {
        const auto parent = copies.find(node->GetParent());
        KZemNode* copy = node->TypedClone(nullptr, KZemObject::eDeepClone);
        if (!copy) {
            walk.SkipChildren();
            continue;
        }
        KZemCopyPropertyValues(copy->GetRootProperty(), node->GetRootProperty());
        // Remove the original target from the copy. Otherwise, the target would move to the scene of the
        // copy, and be destroyed with this scene. The copies get copies of the targets below.
        copy->SetTarget(nullptr);
        if (const KZemNode* target = node->GetTarget()) aims.emplace_back(copy, target);
        (parent == copies.end() ? &root : parent->second)->AddChild(copy);
        copies[node] = copy;
    }
    for (const auto& [copy, target] : aims) {
        if (const auto found = copies.find(target); found != copies.end()) copy->SetTarget(found->second);
    }
}

void CopyLinks(KZemCharacter& to, const KZemCharacter& from, KZemNode& root)
{
    KZemCharacterLink link;
    for (int i = 0; i < eCharacterNodeIdCount; ++i) {
        if (!from.GetCharacterLink(ECharacterNodeId(i), &link)) continue;
        link.LinkNode = FindNamesake(root, link.LinkNode);
        link.TemplateName = "";
        if (link.LinkNode) to.SetCharacterLink(ECharacterNodeId(i), link, true);
    }
}

void CopySettings(KZemCharacter& to, const KZemCharacter& from)
{
    for (int row = 0; row < from.GetPropertyInfoCount(); ++row) {
        char *valueName = nullptr, *modeName = nullptr, *solverName = nullptr;
        kCharacterPropertyUnit unit = eCharacterUnitNone;
        int index = 0;
        from.GetPropertyInfo(valueName, modeName, unit, index, solverName, row);
        for (const char* name : {valueName, modeName}) {
            if (name) to.FindProperty(name).CopyValue(from.FindProperty(name));
        }
    }
}

void CopyControlSet(KZemControlSet& to, const KZemControlSet& from, KZemNode& root)
{
    to.SetType(from.GetType());
    to.SetLockTransform(from.GetLockTransform());
    to.SetLock3DPick(from.GetLock3DPick());
    for (int i = 0; i < eCharacterNodeIdCount; ++i) {
        KZemControlSetLink link;
        if (!from.GetControlSetLink(ECharacterNodeId(i), &link)) continue;
        link.LinkNode = FindNamesake(root, link.LinkNode);
        to.SetControlSetLink(ECharacterNodeId(i), link);
    }
    for (int i = 0; i < eEffectorNodeIdCount; ++i) {
        const auto id = EEffectorNodeId(i);
        KZemEffector effector;
        from.GetEffector(id, &effector);
        effector.EffectorNode = FindNamesake(root, effector.EffectorNode);
        if (effector.EffectorNode) to.SetEffector(id, effector);

        KZemNode* auxiliary = nullptr;
        from.GetEffectorAux(id, &auxiliary, eEffectorSetAux1);
        if (KZemNode* node = FindNamesake(root, auxiliary)) to.SetEffectorAux(id, node, eEffectorSetAux1);
    }
}

}  // namespace

KZemCharacterPose::KZemCharacterPose(KZemSdkManager& manager, const char* name) : KZemObject(manager, name)
{
    Reset();
}

KZemCharacterPose::~KZemCharacterPose() = default;

void KZemCharacterPose::Reset()
{
    if (!mScene.Get()) mScene = KZemScene::Create(GetZemSdkManager(), "");
    if (KZemScene* scene = mScene.Get()) {
        scene->Clear();
        scene->CreateCharacter("PoseCharacter");
    }
}

void KZemCharacterPose::Destruct(bool recursive, bool dependents)
{
    if (KZemScene* scene = mScene.Get()) scene->Destroy(true, true);
    KZemObject::Destruct(recursive, dependents);
}

KZemObject* KZemCharacterPose::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemCharacterPose>::Clone(*this, container, type) : nullptr;
}

KZemCharacterPose& KZemCharacterPose::operator=(const KZemCharacterPose& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    KZemObject::operator=(other);

    KZemNode* root = GetRootNode();
    const KZemNode* otherRoot = other.GetRootNode();
    if (!root || !otherRoot) return *this;
    CopyChildren(*root, *otherRoot);

    KZemCharacter* character = GetCharacter();
    const KZemCharacter* otherCharacter = other.GetCharacter();
    if (!character || !otherCharacter) return *this;
    // Leave the input in its own scene. If it moved to this scene, the nodes of `other` would move with it,
    // and be destroyed with this pose.
    character->ConnectInput(otherCharacter->GetInputType(), otherCharacter->GetInputObject(), false);
    CopyLinks(*character, *otherCharacter, *root);
    CopySettings(*character, *otherCharacter);
    CopyControlSet(character->GetControlSet(), otherCharacter->GetControlSet(), *root);
    return *this;
}

KString KZemCharacterPose::GetTypeName() const
{
    return "CharacterPose";
}

KZemScene* KZemCharacterPose::GetPoseScene() const
{
    return mScene.Get();
}

KZemNode* KZemCharacterPose::GetRootNode() const
{
    return mScene.Get() ? mScene.Get()->GetRootNode() : nullptr;
}

KZemCharacter* KZemCharacterPose::GetCharacter() const
{
    return mScene.Get() ? mScene.Get()->GetCharacter(0) : nullptr;
}

bool KZemCharacterPose::GetOffset(ECharacterNodeId id, KZemXMatrix& offset) const
{
    const KZemCharacterLink* link = FindLink(GetCharacter(), id);
    if (link) offset.SetTRS(link->TOffset, link->ROffset, link->SOffset);
    return link != nullptr;
}

bool KZemCharacterPose::GetLocalPosition(ECharacterNodeId id, KZemVector4& t, KZemVector4& r,
                                         KZemVector4& s) const
{
    KZemNode* node = FindNode(GetCharacter(), id);
    if (!node) return false;
    t = node->GetLocalTFromDefaultTake(false);
    r = node->GetLocalRFromDefaultTake(false);
    s = node->GetLocalSFromDefaultTake(false);
    return true;
}

bool KZemCharacterPose::GetGlobalPosition(ECharacterNodeId id, KZemXMatrix& global) const
{
    KZemNode* node = FindNode(GetCharacter(), id);
    if (node) global = node->GetGlobalFromDefaultTake(KZemNode::eSourceSet, false);
    return node != nullptr;
}

}  // namespace zemsdk_vq_infra
