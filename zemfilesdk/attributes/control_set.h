#pragma once

#include <cstdint>

#include "zemfilesdk/attributes/character_link.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCharacter;
class KZemControlSetPlug;

/// The effectors of a character. The name of each effector is its enumerator without the "e", such as
/// "HipsEffector".
enum EEffectorNodeId : int32_t {
    eEffectorNodeIdInvalid = -1,
    eHipsEffector = 0,
    eLeftAnkleEffector = 1,
    eRightAnkleEffector = 2,
    eLeftWristEffector = 3,
    eRightWristEffector = 4,
    eLeftKneeEffector = 5,
    eRightKneeEffector = 6,
    eLeftElbowEffector = 7,
    eRightElbowEffector = 8,
    eChestOriginEffector = 9,
    eChestEndEffector = 10,
    eLeftFootEffector = 11,
    eRightFootEffector = 12,
    eLeftShoulderEffector = 13,
    eRightShoulderEffector = 14,
    eHeadEffector = 15,
    eLeftHipEffector = 16,
    eRightHipEffector = 17,
    eLeftHandEffector = 18,
    eRightHandEffector = 19,
    eLeftHandThumbEffector = 20,
    eLeftHandIndexEffector = 21,
    eLeftHandMiddleEffector = 22,
    eLeftHandRingEffector = 23,
    eLeftHandPinkyEffector = 24,
    eLeftHandExtraFingerEffector = 25,
    eRightHandThumbEffector = 26,
    eRightHandIndexEffector = 27,
    eRightHandMiddleEffector = 28,
    eRightHandRingEffector = 29,
    eRightHandPinkyEffector = 30,
    eRightHandExtraFingerEffector = 31,
    eLeftFootThumbEffector = 32,
    eLeftFootIndexEffector = 33,
    eLeftFootMiddleEffector = 34,
    eLeftFootRingEffector = 35,
    eLeftFootPinkyEffector = 36,
    eLeftFootExtraFingerEffector = 37,
    eRightFootThumbEffector = 38,
    eRightFootIndexEffector = 39,
    eRightFootMiddleEffector = 40,
    eRightFootRingEffector = 41,
    eRightFootPinkyEffector = 42,
    eRightFootExtraFingerEffector = 43,
    eEffectorNodeIdCount
};

enum EEffectorSetId : int32_t {
    /// The effector's own node, which only `GetEffector` and `SetEffector` access. The other values select
    /// its auxiliary nodes.
    eEffectorSetDefault = 0,
    eEffectorSetAux1 = 1,
    eEffectorSetAux2 = 2,
    eEffectorSetAux3 = 3,
    eEffectorSetAux4 = 4,
    eEffectorSetAux5 = 5,
    eEffectorSetAux6 = 6,
    eEffectorSetAux7 = 7,
    eEffectorSetAux8 = 8,
    eEffectorSetAux9 = 9,
    eEffectorSetAux10 = 10,
    eEffectorSetAux11 = 11,
    eEffectorSetAux12 = 12,
    eEffectorSetAux13 = 13,
    eEffectorSetAux14 = 14,
    eEffectorSetIdCount
};

/// The node that controls one slot of a character.
class ZEMSDK_API KZemControlSetLink {
public:
    void Reset() { *this = KZemControlSetLink(); }
    bool IsUsed() const { return LinkNode || !TemplateName.IsEmpty(); }

    KZemNode* LinkNode = nullptr;
    KString TemplateName;
};

/// An effector: a node that pulls a part of the body. It controls the translation of this part if `TActive`
/// is true, and the rotation if `RActive` is true.
class ZEMSDK_API KZemEffector {
public:
    void Reset() { *this = KZemEffector(); }

    KZemNode* EffectorNode = nullptr;
    bool Show = true;
    bool TActive = false;
    bool RActive = false;
    bool CandidateTActive = false;
    bool CandidateRActive = false;
};

/// The control rig of a character. It consists of a node for each slot, and of effectors with their auxiliary
/// nodes.
///
/// A control set isn't a `KZemObject`, so native files of versions 6 and 7 don't contain it. To save a
/// control set in these versions, copy it to a `KZemControlSetPlug` with `ToPlug`.
///
/// If a node is destroyed, the control set of the character no longer refers to it. Functions return false
/// and change nothing if an id or a set is out of range.
class ZEMSDK_API KZemControlSet {
public:
    enum EType : int32_t { eNode = 0, eFkIk = 1, eIkOnly = 2 };

    /// Creates a copy that is independent of the character: changes to the copy don't affect the character,
    /// although `Owner` points to it. The copy isn't updated when nodes are destroyed, so its pointers to
    /// nodes can become invalid.
    KZemControlSet(const KZemControlSet& other);
    /// Copies the settings and the nodes of `other`. Doesn't change `Owner` if this is the control set of a
    /// character.
    KZemControlSet& operator=(const KZemControlSet& other);

    /// Removes all nodes and resets the settings, except `UseAxis`. Keeps the template names of links without
    /// a node.
    void Reset();

    EType GetType() const { return mType; }
    void SetType(EType type) { mType = type; }
    bool GetUseAxis() const { return UseAxis; }
    void SetUseAxis(bool useAxis) { UseAxis = useAxis; }
    bool GetLockTransform() const { return LockTransform; }
    void SetLockTransform(bool lock) { LockTransform = lock; }
    bool GetLock3DPick() const { return Lock3DPick; }
    void SetLock3DPick(bool lock) { Lock3DPick = lock; }

    // Links, effectors and auxiliary nodes. The getters return false if nothing is assigned to the id. Their
    // output parameters can be null.
    bool GetControlSetLink(ECharacterNodeId id, KZemControlSetLink* link = nullptr) const;
    bool SetControlSetLink(ECharacterNodeId id, const KZemControlSetLink& link);
    bool GetEffector(EEffectorNodeId id, KZemEffector* effector = nullptr) const;
    /// Assigns an effector. If `effector` has no node, its flags are replaced with the defaults.
    bool SetEffector(EEffectorNodeId id, KZemEffector effector);
    bool GetEffectorAux(EEffectorNodeId id, KZemNode** node = nullptr,
                        EEffectorSetId set = eEffectorSetAux1) const;
    bool SetEffectorAux(EEffectorNodeId id, KZemNode* node, EEffectorSetId set = eEffectorSetAux1);

    /// Copies the type, `UseAxis` and the nodes to a plug. For each effector, the plug has a list with the
    /// node of the effector, followed by its auxiliary nodes. If one of these nodes is missing, the nodes
    /// after it move forward in the list.
    void ToPlug(KZemControlSetPlug* plug) const;
    /// Resets this control set and copies the content of a plug to it. Nodes that `ToPlug` has moved forward
    /// get a different `EEffectorSetId` than before.
    void FromPlug(KZemControlSetPlug* plug);

    /// Returns null if the id is out of range.
    static char* GetEffectorNodeName(EEffectorNodeId id);
    /// Returns `eEffectorNodeIdInvalid` if there is no effector with this name.
    static EEffectorNodeId GetEffectorNodeId(const char* name);

    KZemCharacter* Owner = nullptr;
    bool UseAxis = true;
    bool LockTransform = false;
    bool Lock3DPick = false;

private:
    friend class KZemCharacter;

    static constexpr int kAuxCount = eEffectorSetIdCount - eEffectorSetAux1;

    explicit KZemControlSet(KZemCharacter* character) : Owner(character), mCharacter(character) {}

    void Place(KZemNode*& place, KZemNode* node, int linkType, int id, int subId = 0);

    /// The character that this control set belongs to. Null in copies.
    KZemCharacter* const mCharacter = nullptr;
    EType mType = eNode;
    KZemControlSetLink mLinks[eCharacterNodeIdCount];
    KZemEffector mEffectors[eEffectorNodeIdCount];
    KZemNode* mAuxNodes[eEffectorNodeIdCount][kAuxCount] = {};
};

}  // namespace zemsdk_vq_infra
