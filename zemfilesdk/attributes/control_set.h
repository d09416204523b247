#pragma once

#include <cstdint>

#include "zemfilesdk/attributes/character_link.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCharacter;
class KZemControlSetPlug;

/// The name of each effector is that of its enumerator without the "e".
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
    /// The effector itself; the others are its auxiliary nodes.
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

/// The node that a limb reaches for, and whether it does so in translation and in rotation.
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

/// The control rig of a character: a control for each slot, the effectors and their auxiliary nodes.
///
/// It is no object of the scene, and reaches files only through a plug that the host fills with `ToPlug`.
/// A node that is destroyed leaves its places. An id or a set out of range gives false and changes nothing.
class ZEMSDK_API KZemControlSet {
public:
    enum EType : int32_t { eNode = 0, eFkIk = 1, eIkOnly = 2 };

    /// A copy names the same owner, but the nodes don't know of it: changing it changes nothing else, and it
    /// doesn't learn of a node that is destroyed.
    KZemControlSet(const KZemControlSet& other);
    /// The set of a character keeps its owner, and binds the nodes that it takes. Any other becomes a copy.
    KZemControlSet& operator=(const KZemControlSet& other);

    /// Keeps `UseAxis`, and the template names of links without a node.
    void Reset();

    EType GetType() const { return mType; }
    void SetType(EType type) { mType = type; }
    bool GetUseAxis() const { return UseAxis; }
    void SetUseAxis(bool useAxis) { UseAxis = useAxis; }
    bool GetLockTransform() const { return LockTransform; }
    void SetLockTransform(bool lock) { LockTransform = lock; }
    bool GetLock3DPick() const { return Lock3DPick; }
    void SetLock3DPick(bool lock) { Lock3DPick = lock; }

    // The getters answer false for an empty place; what they fill may be null.
    bool GetControlSetLink(ECharacterNodeId id, KZemControlSetLink* link = nullptr) const;
    bool SetControlSetLink(ECharacterNodeId id, const KZemControlSetLink& link);
    bool GetEffector(EEffectorNodeId id, KZemEffector* effector = nullptr) const;
    /// One without a node leaves the default flags.
    bool SetEffector(EEffectorNodeId id, KZemEffector effector);
    bool GetEffectorAux(EEffectorNodeId id, KZemNode** node = nullptr,
                        EEffectorSetId set = eEffectorSetAux1) const;
    bool SetEffectorAux(EEffectorNodeId id, KZemNode* node, EEffectorSetId set = eEffectorSetAux1);

    /// A plug holds the type, `UseAxis` and the nodes. Those of one effector stand in a row without gaps, so
    /// that they come back moved forward where the effector or one of its sets was empty.
    void ToPlug(KZemControlSetPlug* plug) const;
    void FromPlug(KZemControlSetPlug* plug);

    /// Null out of range.
    static char* GetEffectorNodeName(EEffectorNodeId id);
    /// `eEffectorNodeIdInvalid` for an unknown name.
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

    /// The character whose set this is; null in a copy.
    KZemCharacter* const mCharacter = nullptr;
    EType mType = eNode;
    KZemControlSetLink mLinks[eCharacterNodeIdCount];
    KZemEffector mEffectors[eEffectorNodeIdCount];
    KZemNode* mAuxNodes[eEffectorNodeIdCount][kAuxCount] = {};
};

}  // namespace zemsdk_vq_infra
