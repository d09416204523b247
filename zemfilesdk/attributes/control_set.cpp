#include "zemfilesdk/attributes/control_set.h"

#include <cstring>
#include <iterator>

#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

namespace {

constexpr const char* kEffectorNames[] = {
    "HipsEffector",
    "LeftAnkleEffector",
    "RightAnkleEffector",
    "LeftWristEffector",
    "RightWristEffector",
    "LeftKneeEffector",
    "RightKneeEffector",
    "LeftElbowEffector",
    "RightElbowEffector",
    "ChestOriginEffector",
    "ChestEndEffector",
    "LeftFootEffector",
    "RightFootEffector",
    "LeftShoulderEffector",
    "RightShoulderEffector",
    "HeadEffector",
    "LeftHipEffector",
    "RightHipEffector",
    "LeftHandEffector",
    "RightHandEffector",
    "LeftHandThumbEffector",
    "LeftHandIndexEffector",
    "LeftHandMiddleEffector",
    "LeftHandRingEffector",
    "LeftHandPinkyEffector",
    "LeftHandExtraFingerEffector",
    "RightHandThumbEffector",
    "RightHandIndexEffector",
    "RightHandMiddleEffector",
    "RightHandRingEffector",
    "RightHandPinkyEffector",
    "RightHandExtraFingerEffector",
    "LeftFootThumbEffector",
    "LeftFootIndexEffector",
    "LeftFootMiddleEffector",
    "LeftFootRingEffector",
    "LeftFootPinkyEffector",
    "LeftFootExtraFingerEffector",
    "RightFootThumbEffector",
    "RightFootIndexEffector",
    "RightFootMiddleEffector",
    "RightFootRingEffector",
    "RightFootPinkyEffector",
    "RightFootExtraFingerEffector",
};
static_assert(std::size(kEffectorNames) == eEffectorNodeIdCount);

bool IsInRange(ECharacterNodeId id)
{
    return id >= 0 && id < eCharacterNodeIdCount;
}

bool IsInRange(EEffectorNodeId id)
{
    return id >= 0 && id < eEffectorNodeIdCount;
}

bool IsAuxiliary(EEffectorSetId set)
{
    return set >= eEffectorSetAux1 && set < eEffectorSetIdCount;
}

/// Returns the id of a slot or an effector from the user tag of its property. Hosts can change the tags, so
/// callers must check that the id is in range.
template <class Id>
Id GetId(const KZemProperty& property)
{
    const int tag = property.GetUserTag();
    return Id(tag >= kCharacterFirstUserTag ? tag - kCharacterFirstUserTag : -1);
}

KZemNode* GetNode(const KZemProperty& property, int index)
{
    if (index >= property.GetSrcObjectCount()) return nullptr;
    return KZemCheckedCast<KZemNode>(property.GetSrcObject(KZemNode::ClassId, index));
}

}  // namespace

KZemControlSet::KZemControlSet(const KZemControlSet& other)
{
    *this = other;
}

KZemControlSet& KZemControlSet::operator=(const KZemControlSet& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    if (!mCharacter) Owner = other.Owner;
    mType = other.mType;
    UseAxis = other.UseAxis;
    LockTransform = other.LockTransform;
    Lock3DPick = other.Lock3DPick;
    for (int id = 0; id < eCharacterNodeIdCount; ++id)
        SetControlSetLink(ECharacterNodeId(id), other.mLinks[id]);
    for (int id = 0; id < eEffectorNodeIdCount; ++id) {
        SetEffector(EEffectorNodeId(id), other.mEffectors[id]);
        for (int i = 0; i < kAuxCount; ++i) {
            SetEffectorAux(EEffectorNodeId(id), other.mAuxNodes[id][i], EEffectorSetId(eEffectorSetAux1 + i));
        }
    }
    return *this;
}

void KZemControlSet::Reset()
{
    mType = eNode;
    LockTransform = false;
    Lock3DPick = false;
    for (int id = 0; id < eCharacterNodeIdCount; ++id) {
        if (mLinks[id].LinkNode) SetControlSetLink(ECharacterNodeId(id), KZemControlSetLink());
    }
    for (int id = 0; id < eEffectorNodeIdCount; ++id) {
        SetEffector(EEffectorNodeId(id), KZemEffector());
        for (int set = eEffectorSetAux1; set < eEffectorSetIdCount; ++set) {
            SetEffectorAux(EEffectorNodeId(id), nullptr, EEffectorSetId(set));
        }
    }
}

// Links, effectors and auxiliary nodes.

void KZemControlSet::Place(KZemNode*& place, KZemNode* node, int linkType, int id, int subId)
{
    if (mCharacter) {
        KZemCharacter::PlaceNode(mCharacter, place, node, linkType, id, subId);
    } else {
        place = node;
    }
}

bool KZemControlSet::GetControlSetLink(ECharacterNodeId id, KZemControlSetLink* link) const
{
    if (!IsInRange(id) || !mLinks[id].IsUsed()) return false;
    if (link) *link = mLinks[id];
    return true;
}

bool KZemControlSet::SetControlSetLink(ECharacterNodeId id, const KZemControlSetLink& link)
{
    if (!IsInRange(id)) return false;
    Place(mLinks[id].LinkNode, link.LinkNode, KZemNode::eControlSetLink, id);
    mLinks[id] = link;
    return true;
}

bool KZemControlSet::GetEffector(EEffectorNodeId id, KZemEffector* effector) const
{
    if (!IsInRange(id) || !mEffectors[id].EffectorNode) return false;
    if (effector) *effector = mEffectors[id];
    return true;
}

bool KZemControlSet::SetEffector(EEffectorNodeId id, KZemEffector effector)
{
    if (!IsInRange(id)) return false;
    Place(mEffectors[id].EffectorNode, effector.EffectorNode, KZemNode::eControlSetEffector, id);
    mEffectors[id] = effector.EffectorNode ? effector : KZemEffector();
    return true;
}

bool KZemControlSet::GetEffectorAux(EEffectorNodeId id, KZemNode** node, EEffectorSetId set) const
{
    KZemNode* found = IsInRange(id) && IsAuxiliary(set) ? mAuxNodes[id][set - eEffectorSetAux1] : nullptr;
    if (found && node) *node = found;
    return found != nullptr;
}

bool KZemControlSet::SetEffectorAux(EEffectorNodeId id, KZemNode* node, EEffectorSetId set)
{
    if (!IsInRange(id) || !IsAuxiliary(set)) return false;
    const int index = set - eEffectorSetAux1;
    Place(mAuxNodes[id][index], node, KZemNode::eControlSetEffectorAux, id, index);
    return true;
}

// Copying to and from plugs.

void KZemControlSet::ToPlug(KZemControlSetPlug* plug) const
{
    if (!plug) return;
    plug->mControlSetType.Set(mType);
    plug->mUseAxis.Set(UseAxis);
    for (KZemProperty& property : plug->mLinks) {
        property.DisconnectAllSrcObject();
        const auto id = GetId<ECharacterNodeId>(property);
        if (IsInRange(id)) property.ConnectSrcObject(mLinks[id].LinkNode);
    }
    for (KZemProperty& property : plug->mEffectors) {
        property.DisconnectAllSrcObject();
        const auto id = GetId<EEffectorNodeId>(property);
        if (!IsInRange(id)) continue;
        property.ConnectSrcObject(mEffectors[id].EffectorNode);
        for (KZemNode* node : mAuxNodes[id]) property.ConnectSrcObject(node);
    }
}

void KZemControlSet::FromPlug(KZemControlSetPlug* plug)
{
    if (!plug) return;
    Reset();
    mType = plug->mControlSetType.Get();
    UseAxis = plug->mUseAxis.Get();
    for (const KZemProperty& property : plug->mLinks) {
        KZemControlSetLink link;
        link.LinkNode = GetNode(property, 0);
        SetControlSetLink(GetId<ECharacterNodeId>(property), link);
    }
    for (const KZemProperty& property : plug->mEffectors) {
        const auto id = GetId<EEffectorNodeId>(property);
        const int count = property.GetSrcObjectCount();
        if (count > 0) SetEffector(id, {GetNode(property, 0)});
        for (int set = eEffectorSetAux1; set < count && set < eEffectorSetIdCount; ++set) {
            SetEffectorAux(id, GetNode(property, set), EEffectorSetId(set));
        }
    }
}

// Names of effectors.

char* KZemControlSet::GetEffectorNodeName(EEffectorNodeId id)
{
    return IsInRange(id) ? const_cast<char*>(kEffectorNames[id]) : nullptr;
}

EEffectorNodeId KZemControlSet::GetEffectorNodeId(const char* name)
{
    for (int id = 0; name && id < eEffectorNodeIdCount; ++id) {
        if (std::strcmp(kEffectorNames[id], name) == 0) return EEffectorNodeId(id);
    }
    return eEffectorNodeIdInvalid;
}

}  // namespace zemsdk_vq_infra
