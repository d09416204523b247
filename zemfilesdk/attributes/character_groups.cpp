// Names and groups of the slots of characters.

#include <cstring>
#include <iterator>

#include "zemfilesdk/attributes/character.h"

namespace zemsdk_vq_infra {

namespace {

/// The slots, indexed by `ECharacterNodeId`. The index of a slot in its group follows from this order, too.
constexpr struct {
    const char* mName;
    ECharacterGroupId mGroup;
} kSlots[] = {
    {"Hips", eCharacterGroup_Base},
    {"LeftUpLeg", eCharacterGroup_Base},
    {"LeftLeg", eCharacterGroup_Base},
    {"LeftFoot", eCharacterGroup_Base},
    {"LeftToeBase", eCharacterGroup_Auxiliary},
    {"RightUpLeg", eCharacterGroup_Base},
    {"RightLeg", eCharacterGroup_Base},
    {"RightFoot", eCharacterGroup_Base},
    {"RightToeBase", eCharacterGroup_Auxiliary},
    {"Spine", eCharacterGroup_Base},
    {"Spine1", eCharacterGroup_Spine},
    {"LeftShoulder", eCharacterGroup_Auxiliary},
    {"LeftArm", eCharacterGroup_Base},
    {"LeftForeArm", eCharacterGroup_Base},
    {"LeftHand", eCharacterGroup_Base},
    {"RightShoulder", eCharacterGroup_Auxiliary},
    {"RightArm", eCharacterGroup_Base},
    {"RightForeArm", eCharacterGroup_Base},
    {"RightHand", eCharacterGroup_Base},
    {"Neck", eCharacterGroup_Auxiliary},
    {"Head", eCharacterGroup_Base},
    {"LeftUpLegRoll", eCharacterGroup_Roll},
    {"LeftLegRoll", eCharacterGroup_Roll},
    {"RightUpLegRoll", eCharacterGroup_Roll},
    {"RightLegRoll", eCharacterGroup_Roll},
    {"LeftArmRoll", eCharacterGroup_Roll},
    {"LeftForeArmRoll", eCharacterGroup_Roll},
    {"RightArmRoll", eCharacterGroup_Roll},
    {"RightForeArmRoll", eCharacterGroup_Roll},
    {"Spine2", eCharacterGroup_Spine},
    {"Spine3", eCharacterGroup_Spine},
    {"Spine4", eCharacterGroup_Spine},
    {"Spine5", eCharacterGroup_Spine},
    {"Spine6", eCharacterGroup_Spine},
    {"Spine7", eCharacterGroup_Spine},
    {"Spine8", eCharacterGroup_Spine},
    {"Spine9", eCharacterGroup_Spine},
    {"LeftHandThumb1", eCharacterGroup_LeftHand},
    {"LeftHandThumb2", eCharacterGroup_LeftHand},
    {"LeftHandThumb3", eCharacterGroup_LeftHand},
    {"LeftHandIndex1", eCharacterGroup_LeftHand},
    {"LeftHandIndex2", eCharacterGroup_LeftHand},
    {"LeftHandIndex3", eCharacterGroup_LeftHand},
    {"LeftHandMiddle1", eCharacterGroup_LeftHand},
    {"LeftHandMiddle2", eCharacterGroup_LeftHand},
    {"LeftHandMiddle3", eCharacterGroup_LeftHand},
    {"LeftHandRing1", eCharacterGroup_LeftHand},
    {"LeftHandRing2", eCharacterGroup_LeftHand},
    {"LeftHandRing3", eCharacterGroup_LeftHand},
    {"LeftHandPinky1", eCharacterGroup_LeftHand},
    {"LeftHandPinky2", eCharacterGroup_LeftHand},
    {"LeftHandPinky3", eCharacterGroup_LeftHand},
    {"RightHandThumb1", eCharacterGroup_RightHand},
    {"RightHandThumb2", eCharacterGroup_RightHand},
    {"RightHandThumb3", eCharacterGroup_RightHand},
    {"RightHandIndex1", eCharacterGroup_RightHand},
    {"RightHandIndex2", eCharacterGroup_RightHand},
    {"RightHandIndex3", eCharacterGroup_RightHand},
    {"RightHandMiddle1", eCharacterGroup_RightHand},
    {"RightHandMiddle2", eCharacterGroup_RightHand},
    {"RightHandMiddle3", eCharacterGroup_RightHand},
    {"RightHandRing1", eCharacterGroup_RightHand},
    {"RightHandRing2", eCharacterGroup_RightHand},
    {"RightHandRing3", eCharacterGroup_RightHand},
    {"RightHandPinky1", eCharacterGroup_RightHand},
    {"RightHandPinky2", eCharacterGroup_RightHand},
    {"RightHandPinky3", eCharacterGroup_RightHand},
    {"Reference", eCharacterGroup_None},
    {"LeftFloorContact", eCharacterGroup_FloorContacts},
    {"RightFloorContact", eCharacterGroup_FloorContacts},
    {"HipsTranslation", eCharacterGroup_Special},
    {"Props0", eCharacterGroup_Props},
    {"Props1", eCharacterGroup_Props},
    {"Props2", eCharacterGroup_Props},
    {"Props3", eCharacterGroup_Props},
    {"Props4", eCharacterGroup_Props},
    {"GameModeParentLeftHipRoll", eCharacterGroup_GameModeParent},
    {"GameModeParentLeftKnee", eCharacterGroup_GameModeParent},
    {"GameModeParentLeftKneeRoll", eCharacterGroup_GameModeParent},
    {"GameModeParentRightHipRoll", eCharacterGroup_GameModeParent},
    {"GameModeParentRightKnee", eCharacterGroup_GameModeParent},
    {"GameModeParentRightKneeRoll", eCharacterGroup_GameModeParent},
    {"GameModeParentLeftShoulderRoll", eCharacterGroup_GameModeParent},
    {"GameModeParentLeftElbow", eCharacterGroup_GameModeParent},
    {"GameModeParentLeftElbowRoll", eCharacterGroup_GameModeParent},
    {"GameModeParentRightShoulderRoll", eCharacterGroup_GameModeParent},
    {"GameModeParentRightElbow", eCharacterGroup_GameModeParent},
    {"GameModeParentRightElbowRoll", eCharacterGroup_GameModeParent},
    {"LeftHandFloorContact", eCharacterGroup_FloorContacts},
    {"RightHandFloorContact", eCharacterGroup_FloorContacts},
    {"LeftFingerBase", eCharacterGroup_Auxiliary},
    {"RightFingerBase", eCharacterGroup_Auxiliary},
    {"Neck1", eCharacterGroup_Neck},
    {"Neck2", eCharacterGroup_Neck},
    {"Neck3", eCharacterGroup_Neck},
    {"Neck4", eCharacterGroup_Neck},
    {"Neck5", eCharacterGroup_Neck},
    {"Neck6", eCharacterGroup_Neck},
    {"Neck7", eCharacterGroup_Neck},
    {"Neck8", eCharacterGroup_Neck},
    {"Neck9", eCharacterGroup_Neck},
    {"LeftInHandThumb", eCharacterGroup_LeftHand},
    {"LeftHandThumb4", eCharacterGroup_LeftHand},
    {"LeftInHandIndex", eCharacterGroup_LeftHand},
    {"LeftHandIndex4", eCharacterGroup_LeftHand},
    {"LeftInHandMiddle", eCharacterGroup_LeftHand},
    {"LeftHandMiddle4", eCharacterGroup_LeftHand},
    {"LeftInHandRing", eCharacterGroup_LeftHand},
    {"LeftHandRing4", eCharacterGroup_LeftHand},
    {"LeftInHandPinky", eCharacterGroup_LeftHand},
    {"LeftHandPinky4", eCharacterGroup_LeftHand},
    {"LeftInHandExtraFinger", eCharacterGroup_LeftHand},
    {"LeftHandExtraFinger1", eCharacterGroup_LeftHand},
    {"LeftHandExtraFinger2", eCharacterGroup_LeftHand},
    {"LeftHandExtraFinger3", eCharacterGroup_LeftHand},
    {"LeftHandExtraFinger4", eCharacterGroup_LeftHand},
    {"RightInHandThumb", eCharacterGroup_RightHand},
    {"RightHandThumb4", eCharacterGroup_RightHand},
    {"RightInHandIndex", eCharacterGroup_RightHand},
    {"RightHandIndex4", eCharacterGroup_RightHand},
    {"RightInHandMiddle", eCharacterGroup_RightHand},
    {"RightHandMiddle4", eCharacterGroup_RightHand},
    {"RightInHandRing", eCharacterGroup_RightHand},
    {"RightHandRing4", eCharacterGroup_RightHand},
    {"RightInHandPinky", eCharacterGroup_RightHand},
    {"RightHandPinky4", eCharacterGroup_RightHand},
    {"RightInHandExtraFinger", eCharacterGroup_RightHand},
    {"RightHandExtraFinger1", eCharacterGroup_RightHand},
    {"RightHandExtraFinger2", eCharacterGroup_RightHand},
    {"RightHandExtraFinger3", eCharacterGroup_RightHand},
    {"RightHandExtraFinger4", eCharacterGroup_RightHand},
    {"LeftInFootThumb", eCharacterGroup_LeftFoot},
    {"LeftFootThumb1", eCharacterGroup_LeftFoot},
    {"LeftFootThumb2", eCharacterGroup_LeftFoot},
    {"LeftFootThumb3", eCharacterGroup_LeftFoot},
    {"LeftFootThumb4", eCharacterGroup_LeftFoot},
    {"LeftInFootIndex", eCharacterGroup_LeftFoot},
    {"LeftFootIndex1", eCharacterGroup_LeftFoot},
    {"LeftFootIndex2", eCharacterGroup_LeftFoot},
    {"LeftFootIndex3", eCharacterGroup_LeftFoot},
    {"LeftFootIndex4", eCharacterGroup_LeftFoot},
    {"LeftInFootMiddle", eCharacterGroup_LeftFoot},
    {"LeftFootMiddle1", eCharacterGroup_LeftFoot},
    {"LeftFootMiddle2", eCharacterGroup_LeftFoot},
    {"LeftFootMiddle3", eCharacterGroup_LeftFoot},
    {"LeftFootMiddle4", eCharacterGroup_LeftFoot},
    {"LeftInFootRing", eCharacterGroup_LeftFoot},
    {"LeftFootRing1", eCharacterGroup_LeftFoot},
    {"LeftFootRing2", eCharacterGroup_LeftFoot},
    {"LeftFootRing3", eCharacterGroup_LeftFoot},
    {"LeftFootRing4", eCharacterGroup_LeftFoot},
    {"LeftInFootPinky", eCharacterGroup_LeftFoot},
    {"LeftFootPinky1", eCharacterGroup_LeftFoot},
    {"LeftFootPinky2", eCharacterGroup_LeftFoot},
    {"LeftFootPinky3", eCharacterGroup_LeftFoot},
    {"LeftFootPinky4", eCharacterGroup_LeftFoot},
    {"LeftInFootExtraFinger", eCharacterGroup_LeftFoot},
    {"LeftFootExtraFinger1", eCharacterGroup_LeftFoot},
    {"LeftFootExtraFinger2", eCharacterGroup_LeftFoot},
    {"LeftFootExtraFinger3", eCharacterGroup_LeftFoot},
    {"LeftFootExtraFinger4", eCharacterGroup_LeftFoot},
    {"RightInFootThumb", eCharacterGroup_RightFoot},
    {"RightFootThumb1", eCharacterGroup_RightFoot},
    {"RightFootThumb2", eCharacterGroup_RightFoot},
    {"RightFootThumb3", eCharacterGroup_RightFoot},
    {"RightFootThumb4", eCharacterGroup_RightFoot},
    {"RightInFootIndex", eCharacterGroup_RightFoot},
    {"RightFootIndex1", eCharacterGroup_RightFoot},
    {"RightFootIndex2", eCharacterGroup_RightFoot},
    {"RightFootIndex3", eCharacterGroup_RightFoot},
    {"RightFootIndex4", eCharacterGroup_RightFoot},
    {"RightInFootMiddle", eCharacterGroup_RightFoot},
    {"RightFootMiddle1", eCharacterGroup_RightFoot},
    {"RightFootMiddle2", eCharacterGroup_RightFoot},
    {"RightFootMiddle3", eCharacterGroup_RightFoot},
    {"RightFootMiddle4", eCharacterGroup_RightFoot},
    {"RightInFootRing", eCharacterGroup_RightFoot},
    {"RightFootRing1", eCharacterGroup_RightFoot},
    {"RightFootRing2", eCharacterGroup_RightFoot},
    {"RightFootRing3", eCharacterGroup_RightFoot},
    {"RightFootRing4", eCharacterGroup_RightFoot},
    {"RightInFootPinky", eCharacterGroup_RightFoot},
    {"RightFootPinky1", eCharacterGroup_RightFoot},
    {"RightFootPinky2", eCharacterGroup_RightFoot},
    {"RightFootPinky3", eCharacterGroup_RightFoot},
    {"RightFootPinky4", eCharacterGroup_RightFoot},
    {"RightInFootExtraFinger", eCharacterGroup_RightFoot},
    {"RightFootExtraFinger1", eCharacterGroup_RightFoot},
    {"RightFootExtraFinger2", eCharacterGroup_RightFoot},
    {"RightFootExtraFinger3", eCharacterGroup_RightFoot},
    {"RightFootExtraFinger4", eCharacterGroup_RightFoot},
};
static_assert(std::size(kSlots) == eCharacterNodeIdCount);

constexpr int kFirstVersion = 4000;
constexpr int kSecondVersion = 4500;
constexpr ECharacterNodeId kFirstOfSecondVersion = eCharacterLeftFingerBase;

bool IsInRange(ECharacterNodeId id)
{
    return id >= 0 && id < eCharacterNodeIdCount;
}

/// Returns the number of slots in the group whose ids are less than `end`.
int CountInGroup(ECharacterGroupId group, ECharacterNodeId end)
{
    int count = 0;
    for (int id = 0; id < end; ++id) count += kSlots[id].mGroup == group;
    return count;
}

}  // namespace

int KZemCharacter::GetCharacterGroupCount(ECharacterGroupId group)
{
    return group == eCharacterGroup_None ? 0 : CountInGroup(group, eCharacterNodeIdCount);
}

ECharacterNodeId KZemCharacter::GetCharacterGroupElementByIndex(ECharacterGroupId group, int index)
{
    if (group == eCharacterGroup_None) return eCharacterNodeIdInvalid;
    for (int id = 0, found = 0; id < eCharacterNodeIdCount; ++id) {
        if (kSlots[id].mGroup == group && found++ == index) return ECharacterNodeId(id);
    }
    return eCharacterNodeIdInvalid;
}

char* KZemCharacter::GetCharacterGroupNameByIndex(ECharacterGroupId group, int index)
{
    char* name = nullptr;
    GetCharacterNodeNameFromNodeId(GetCharacterGroupElementByIndex(group, index), name);
    return name;
}

int KZemCharacter::GetCharacterGroupVersionByIndex(ECharacterGroupId group, int index)
{
    int version = 0;
    GetCharacterGroupVersionByElement(GetCharacterGroupElementByIndex(group, index), version);
    return version;
}

bool KZemCharacter::GetCharacterGroupIndexByElement(ECharacterNodeId id, ECharacterGroupId& group, int& index)
{
    if (!IsInRange(id) || kSlots[id].mGroup == eCharacterGroup_None) return false;
    group = kSlots[id].mGroup;
    index = CountInGroup(group, id);
    return true;
}

bool KZemCharacter::GetCharacterGroupVersionByElement(ECharacterNodeId id, int& version)
{
    if (!IsInRange(id)) return false;
    version = id < kFirstOfSecondVersion ? kFirstVersion : kSecondVersion;
    return true;
}

bool KZemCharacter::GetCharacterNodeNameFromNodeId(ECharacterNodeId id, char*& name)
{
    if (!IsInRange(id)) return false;
    name = const_cast<char*>(kSlots[id].mName);
    return true;
}

bool KZemCharacter::GetCharacterNodeIdFromNodeName(const char* name, ECharacterNodeId& id)
{
    for (int i = 0; name && i < eCharacterNodeIdCount; ++i) {
        if (std::strcmp(kSlots[i].mName, name) != 0) continue;
        id = ECharacterNodeId(i);
        return true;
    }
    return false;
}

bool KZemCharacter::FindCharacterGroupIndexByName(const char* name, bool forceGroupId,
                                                  ECharacterGroupId& group, int& index)
{
    ECharacterNodeId id = eCharacterNodeIdInvalid;
    if (!GetCharacterNodeIdFromNodeName(name, id) || (forceGroupId && kSlots[id].mGroup > group))
        return false;
    return GetCharacterGroupIndexByElement(id, group, index);
}

}  // namespace zemsdk_vq_infra
