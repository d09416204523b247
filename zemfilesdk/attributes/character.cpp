#include "zemfilesdk/attributes/character.h"

#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemCharacter);

namespace {

constexpr const char* kErrorTexts[] = {"internal error"};
constexpr const char* kInputName = "SourceObject";

bool IsInRange(ECharacterNodeId id)
{
    return id >= 0 && id < eCharacterNodeIdCount;
}

ECharacterInputType GetTypeAsInput(const KZemObject* object)
{
    if (KZemCheckedCast<KZemCharacter>(object)) return eCharacterInputCharacter;
    return KZemCheckedCast<KZemControlSetPlug>(object) ? eCharacterInputControlSet : eCharacterInputNone;
}

void CopyControlSet(KZemControlSet& to, const KZemControlSet& from)
{
    to.SetType(from.GetType());
    for (int i = 0; i < eCharacterNodeIdCount; ++i) {
        const auto id = ECharacterNodeId(i);
        if (KZemControlSetLink link; from.GetControlSetLink(id, &link)) to.SetControlSetLink(id, link);
    }
    for (int i = 0; i < eEffectorNodeIdCount; ++i) {
        const auto id = EEffectorNodeId(i);
        if (KZemEffector effector; from.GetEffector(id, &effector)) to.SetEffector(id, effector);
        if (KZemNode* node = nullptr; from.GetEffectorAux(id, &node)) to.SetEffectorAux(id, node);
    }
}

}  // namespace

// Creation, copying and destruction.

KZemCharacter::KZemCharacter(KZemSdkManager& manager, const char* name)
    : KZemConstraint(manager, name), mOwnControlSet(new KZemControlSet(this))
{
    GetError() = KError(kErrorTexts, eErrorCount);
    // Set the function pointer only once, because nodes in other threads could be reading it.
    [[maybe_unused]] static const auto release = KZemNode::sReleaseCharacterLink = &ReleaseNode;
}

KZemCharacter::~KZemCharacter() = default;

void KZemCharacter::Construct(const KZemObject* from)
{
    Construct(KZemCheckedCast<KZemCharacter>(from));
}

void KZemCharacter::Construct(const KZemCharacter* from)
{
    if (!GetRootProperty().IsValid()) KZemConstraint::Construct(from);

    GetRootProperty().BeginCreateOrFindProperty();
    for (int id = 0; id < eCharacterNodeIdCount; ++id) {
        char* name = nullptr;
        GetCharacterNodeNameFromNodeId(ECharacterNodeId(id), name);
        KZemProperty& property = mLinks[id].LinkProperty;
        property = KZemProperty::Create(this, (KString(name) + "Link").Buffer(), DTReferenceObject);
        property.SetUserTag(kCharacterFirstUserTag + id);
    }
    ConstructSettings();
    GetRootProperty().EndCreateOrFindProperty();
}

void KZemCharacter::Reset()
{
    SetInitialName("");
    const KZemCharacterLink empty;
    for (int id = 0; id < eCharacterNodeIdCount; ++id) SetCharacterLink(ECharacterNodeId(id), empty, true);
    mOwnControlSet->Reset();
}

void KZemCharacter::Destruct(bool recursive, bool dependents)
{
    Reset();
    KZemConstraint::Destruct(recursive, dependents);
}

KZemObject* KZemCharacter::Clone(KZemObject* container, ECloneType type) const
{
    return type == eDeepClone ? KZemObjectBinding<KZemCharacter>::Clone(*this, container, type) : nullptr;
}

KZemCharacter& KZemCharacter::operator=(const KZemCharacter& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    const KZemMembershipHold hold;
    KZemObject::operator=(other);
    SetInput(other.GetInputType(), other.GetInputObject());
    for (int id = 0; id < eCharacterNodeIdCount; ++id) {
        if (other.mLinks[id].IsUsed()) SetCharacterLink(ECharacterNodeId(id), other.mLinks[id], true);
    }
    CopyControlSet(GetControlSet(), other.GetControlSet());
    return *this;
}

void KZemCharacter::JoinClones(const KZemObject& original, const KZemFindClone& findClone)
{
    const KZemCharacter* other = KZemCheckedCast<KZemCharacter>(&original);
    if (!other) return;
    KZemObject::JoinClones(original, findClone);
    const auto exchange = [&](KZemNode*& node) {
        if (KZemNode* clone = node ? KZemCheckedCast<KZemNode>(findClone(node)) : nullptr) node = clone;
    };
    KZemControlSet& set = *mOwnControlSet;
    set = *other->mOwnControlSet;
    for (int i = 0; i < eCharacterNodeIdCount; ++i) {
        const auto id = ECharacterNodeId(i);
        if (KZemControlSetLink link; set.GetControlSetLink(id, &link)) {
            exchange(link.LinkNode);
            set.SetControlSetLink(id, link);
        }
        // Nodes that are connected to the property of their slot are replaced later, when the connections are
        // copied. Replace only the other nodes here.
        KZemCharacterLink link = mLinks[i];
        if (!link.LinkNode || mLinks[i].LinkProperty.IsConnectedSrcObject(link.LinkNode)) continue;
        exchange(link.LinkNode);
        SetCharacterLink(id, link, false);
    }
    for (int i = 0; i < eEffectorNodeIdCount; ++i) {
        const auto id = EEffectorNodeId(i);
        if (KZemEffector effector; set.GetEffector(id, &effector)) {
            exchange(effector.EffectorNode);
            set.SetEffector(id, effector);
        }
        for (int aux = eEffectorSetAux1; aux < eEffectorSetIdCount; ++aux) {
            KZemNode* node = nullptr;
            if (!set.GetEffectorAux(id, &node, EEffectorSetId(aux))) continue;
            exchange(node);
            set.SetEffectorAux(id, node, EEffectorSetId(aux));
        }
    }
}

KString KZemCharacter::GetTypeName() const
{
    return "Character";
}

KStringList KZemCharacter::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("Character");
    return flags;
}

KZemConstraint::EConstraintType KZemCharacter::GetConstraintType() const
{
    return eCharacter;
}

// Slots.

void KZemCharacter::PlaceNode(KZemCharacter* owner, KZemNode*& place, KZemNode* node, int linkType, int id,
                              int subId)
{
    if (place) place->RemoveCharacterLink(owner, linkType, id, subId);
    place = node;
    if (node) node->AddCharacterLink(owner, linkType, id, subId);
}

void KZemCharacter::ReleaseNode(KZemCharacter* owner, int linkType, int id, int subId)
{
    KZemControlSet& set = owner->GetControlSet();
    switch (linkType) {
        case KZemNode::eCharacterLink:
            owner->mLinks[id].LinkNode = nullptr;
            break;
        case KZemNode::eControlSetLink:
            set.mLinks[id].LinkNode = nullptr;
            break;
        case KZemNode::eControlSetEffector:
            set.mEffectors[id].EffectorNode = nullptr;
            break;
        case KZemNode::eControlSetEffectorAux:
            set.mAuxNodes[id][subId] = nullptr;
            break;
    }
}

bool KZemCharacter::GetCharacterLink(ECharacterNodeId id, KZemCharacterLink* link) const
{
    if (!IsInRange(id) || !mLinks[id].IsUsed()) return false;
    if (link) *link = mLinks[id];
    return true;
}

bool KZemCharacter::SetCharacterLink(ECharacterNodeId id, const KZemCharacterLink& link, bool updateProperty)
{
    if (!IsInRange(id)) return false;
    KZemCharacterLink& slot = mLinks[id];
    // Store the node first: if `link` is the slot itself, disconnecting the previous sources sets
    // `link.LinkNode` to null.
    KZemNode* const node = link.LinkNode;
    PlaceNode(this, slot.LinkNode, node, KZemNode::eCharacterLink, id);
    slot = link;
    if (updateProperty && slot.LinkProperty.IsValid()) {
        slot.LinkProperty.DisconnectAllSrcObject();
        slot.LinkProperty.ConnectSrcObject(node);
    }
    return true;
}

KZemCharacterLink* KZemCharacter::GetCharacterLinkPtr(ECharacterNodeId id)
{
    return IsInRange(id) ? &mLinks[id] : nullptr;
}

void KZemCharacter::PropertyRemoved(KZemProperty* property)
{
    KZemConstraint::PropertyRemoved(property);
    if (!property) return;
    const KZemProperty removed = *property;
    for (KZemCharacterLink& slot : mLinks) {
        if (slot.LinkProperty == removed) slot.LinkProperty = KZemProperty();
    }
}

// Input.

void KZemCharacter::SetInput(ECharacterInputType type, KZemObject* object)
{
    ConnectInput(type, object, true);
}

void KZemCharacter::ConnectInput(ECharacterInputType type, KZemObject* object, bool join)
{
    if (type == eCharacterInputNone || type != GetTypeAsInput(object)) return;
    for (const char* name : {kInputName, type == eCharacterInputCharacter ? "Character" : "ControlSet"}) {
        KZemProperty property = FindProperty(name);
        if (!property.IsValid()) continue;
        property.DisconnectAllSrcObject();
        if (join) {
            property.ConnectSrcObject(object);
        } else {
            object->ConnectDstProperty(property);
        }
    }
}

ECharacterInputType KZemCharacter::GetInputType() const
{
    return GetTypeAsInput(GetInputObject());
}

KZemObject* KZemCharacter::GetInputObject() const
{
    return FindProperty(kInputName).GetSrcObject();
}

bool KZemCharacter::ConnecNotify(const KZemConnectEvent& event)
{
    const KZemProperty& source = event.GetSrc();
    const KZemProperty& destination = event.GetDst();
    // Ignore connections in which the character is only the source.
    if (event.GetDirection() != eZemConnectDirectionSrc || destination.GetZemObject() != this) {
        return KZemObject::ConnecNotify(event);
    }

    const eZemConnectEventType type = event.GetType();
    KZemObject* object = source.IsRoot() ? source.GetZemObject() : nullptr;
    if (destination.IsRoot()) {
        if (type == eZemConnectRequest && source.IsConnectedDstObject(this)) return false;
        if (type == eZemConnectAfter) {
            // While objects are being copied, don't read the control set from the plug. It has already been
            // copied from the original character, and the plug can be a copy that is still empty.
            if (!KZemMembershipHold::Stands())
                mOwnControlSet->FromPlug(KZemCheckedCast<KZemControlSetPlug>(object));
            SetInput(GetTypeAsInput(object), object);
        }
    } else if (KZemNode* node = KZemCheckedCast<KZemNode>(object)) {
        const int tag = destination.GetUserTag();
        const bool isLink =
            tag >= kCharacterFirstUserTag && tag < kCharacterFirstUserTag + eCharacterNodeIdCount;
        if (isLink && (type == eZemConnectAfter || type == eZemDisconnectBefore)) {
            const int id = tag - kCharacterFirstUserTag;
            PlaceNode(this, mLinks[id].LinkNode, type == eZemConnectAfter ? node : nullptr,
                      KZemNode::eCharacterLink, id);
        }
    }
    return KZemObject::ConnecNotify(event);
}

}  // namespace zemsdk_vq_infra
