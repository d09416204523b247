#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/math/vector.h"
#include "zemfilesdk/property/property.h"
#include "zemfilesdk/scene/limits.h"

namespace zemsdk_vq_infra {

class KZemNode;

/// The slots of a character. The name of a slot is that of its enumerator without "eCharacter", such as
/// "Hips".
enum ECharacterNodeId : int32_t {
    eCharacterNodeIdInvalid = -1,
    eCharacterHips = 0,
    eCharacterLeftUpLeg = 1,
    eCharacterLeftLeg = 2,
    eCharacterLeftFoot = 3,
    eCharacterLeftToeBase = 4,
    eCharacterRightUpLeg = 5,
    eCharacterRightLeg = 6,
    eCharacterRightFoot = 7,
    eCharacterRightToeBase = 8,
    eCharacterSpine = 9,
    eCharacterSpine1 = 10,
    eCharacterLeftShoulder = 11,
    eCharacterLeftArm = 12,
    eCharacterLeftForeArm = 13,
    eCharacterLeftHand = 14,
    eCharacterRightShoulder = 15,
    eCharacterRightArm = 16,
    eCharacterRightForeArm = 17,
    eCharacterRightHand = 18,
    eCharacterNeck = 19,
    eCharacterHead = 20,
    eCharacterLeftUpLegRoll = 21,
    eCharacterLeftLegRoll = 22,
    eCharacterRightUpLegRoll = 23,
    eCharacterRightLegRoll = 24,
    eCharacterLeftArmRoll = 25,
    eCharacterLeftForeArmRoll = 26,
    eCharacterRightArmRoll = 27,
    eCharacterRightForeArmRoll = 28,
    eCharacterSpine2 = 29,
    eCharacterSpine3 = 30,
    eCharacterSpine4 = 31,
    eCharacterSpine5 = 32,
    eCharacterSpine6 = 33,
    eCharacterSpine7 = 34,
    eCharacterSpine8 = 35,
    eCharacterSpine9 = 36,
    eCharacterLeftHandThumb1 = 37,
    eCharacterLeftHandThumb2 = 38,
    eCharacterLeftHandThumb3 = 39,
    eCharacterLeftHandIndex1 = 40,
    eCharacterLeftHandIndex2 = 41,
    eCharacterLeftHandIndex3 = 42,
    eCharacterLeftHandMiddle1 = 43,
    eCharacterLeftHandMiddle2 = 44,
    eCharacterLeftHandMiddle3 = 45,
    eCharacterLeftHandRing1 = 46,
    eCharacterLeftHandRing2 = 47,
    eCharacterLeftHandRing3 = 48,
    eCharacterLeftHandPinky1 = 49,
    eCharacterLeftHandPinky2 = 50,
    eCharacterLeftHandPinky3 = 51,
    eCharacterRightHandThumb1 = 52,
    eCharacterRightHandThumb2 = 53,
    eCharacterRightHandThumb3 = 54,
    eCharacterRightHandIndex1 = 55,
    eCharacterRightHandIndex2 = 56,
    eCharacterRightHandIndex3 = 57,
    eCharacterRightHandMiddle1 = 58,
    eCharacterRightHandMiddle2 = 59,
    eCharacterRightHandMiddle3 = 60,
    eCharacterRightHandRing1 = 61,
    eCharacterRightHandRing2 = 62,
    eCharacterRightHandRing3 = 63,
    eCharacterRightHandPinky1 = 64,
    eCharacterRightHandPinky2 = 65,
    eCharacterRightHandPinky3 = 66,
    eCharacterReference = 67,
    eCharacterLeftFloorContact = 68,
    eCharacterRightFloorContact = 69,
    eCharacterHipsTranslation = 70,
    eCharacterProps0 = 71,
    eCharacterProps1 = 72,
    eCharacterProps2 = 73,
    eCharacterProps3 = 74,
    eCharacterProps4 = 75,
    eCharacterGameModeParentLeftHipRoll = 76,
    eCharacterGameModeParentLeftKnee = 77,
    eCharacterGameModeParentLeftKneeRoll = 78,
    eCharacterGameModeParentRightHipRoll = 79,
    eCharacterGameModeParentRightKnee = 80,
    eCharacterGameModeParentRightKneeRoll = 81,
    eCharacterGameModeParentLeftShoulderRoll = 82,
    eCharacterGameModeParentLeftElbow = 83,
    eCharacterGameModeParentLeftElbowRoll = 84,
    eCharacterGameModeParentRightShoulderRoll = 85,
    eCharacterGameModeParentRightElbow = 86,
    eCharacterGameModeParentRightElbowRoll = 87,
    eCharacterLeftHandFloorContact = 88,
    eCharacterRightHandFloorContact = 89,
    eCharacterLeftFingerBase = 90,
    eCharacterRightFingerBase = 91,
    eCharacterNeck1 = 92,
    eCharacterNeck2 = 93,
    eCharacterNeck3 = 94,
    eCharacterNeck4 = 95,
    eCharacterNeck5 = 96,
    eCharacterNeck6 = 97,
    eCharacterNeck7 = 98,
    eCharacterNeck8 = 99,
    eCharacterNeck9 = 100,
    eCharacterLeftInHandThumb = 101,
    eCharacterLeftHandThumb4 = 102,
    eCharacterLeftInHandIndex = 103,
    eCharacterLeftHandIndex4 = 104,
    eCharacterLeftInHandMiddle = 105,
    eCharacterLeftHandMiddle4 = 106,
    eCharacterLeftInHandRing = 107,
    eCharacterLeftHandRing4 = 108,
    eCharacterLeftInHandPinky = 109,
    eCharacterLeftHandPinky4 = 110,
    eCharacterLeftInHandExtraFinger = 111,
    eCharacterLeftHandExtraFinger1 = 112,
    eCharacterLeftHandExtraFinger2 = 113,
    eCharacterLeftHandExtraFinger3 = 114,
    eCharacterLeftHandExtraFinger4 = 115,
    eCharacterRightInHandThumb = 116,
    eCharacterRightHandThumb4 = 117,
    eCharacterRightInHandIndex = 118,
    eCharacterRightHandIndex4 = 119,
    eCharacterRightInHandMiddle = 120,
    eCharacterRightHandMiddle4 = 121,
    eCharacterRightInHandRing = 122,
    eCharacterRightHandRing4 = 123,
    eCharacterRightInHandPinky = 124,
    eCharacterRightHandPinky4 = 125,
    eCharacterRightInHandExtraFinger = 126,
    eCharacterRightHandExtraFinger1 = 127,
    eCharacterRightHandExtraFinger2 = 128,
    eCharacterRightHandExtraFinger3 = 129,
    eCharacterRightHandExtraFinger4 = 130,
    eCharacterLeftInFootThumb = 131,
    eCharacterLeftFootThumb1 = 132,
    eCharacterLeftFootThumb2 = 133,
    eCharacterLeftFootThumb3 = 134,
    eCharacterLeftFootThumb4 = 135,
    eCharacterLeftInFootIndex = 136,
    eCharacterLeftFootIndex1 = 137,
    eCharacterLeftFootIndex2 = 138,
    eCharacterLeftFootIndex3 = 139,
    eCharacterLeftFootIndex4 = 140,
    eCharacterLeftInFootMiddle = 141,
    eCharacterLeftFootMiddle1 = 142,
    eCharacterLeftFootMiddle2 = 143,
    eCharacterLeftFootMiddle3 = 144,
    eCharacterLeftFootMiddle4 = 145,
    eCharacterLeftInFootRing = 146,
    eCharacterLeftFootRing1 = 147,
    eCharacterLeftFootRing2 = 148,
    eCharacterLeftFootRing3 = 149,
    eCharacterLeftFootRing4 = 150,
    eCharacterLeftInFootPinky = 151,
    eCharacterLeftFootPinky1 = 152,
    eCharacterLeftFootPinky2 = 153,
    eCharacterLeftFootPinky3 = 154,
    eCharacterLeftFootPinky4 = 155,
    eCharacterLeftInFootExtraFinger = 156,
    eCharacterLeftFootExtraFinger1 = 157,
    eCharacterLeftFootExtraFinger2 = 158,
    eCharacterLeftFootExtraFinger3 = 159,
    eCharacterLeftFootExtraFinger4 = 160,
    eCharacterRightInFootThumb = 161,
    eCharacterRightFootThumb1 = 162,
    eCharacterRightFootThumb2 = 163,
    eCharacterRightFootThumb3 = 164,
    eCharacterRightFootThumb4 = 165,
    eCharacterRightInFootIndex = 166,
    eCharacterRightFootIndex1 = 167,
    eCharacterRightFootIndex2 = 168,
    eCharacterRightFootIndex3 = 169,
    eCharacterRightFootIndex4 = 170,
    eCharacterRightInFootMiddle = 171,
    eCharacterRightFootMiddle1 = 172,
    eCharacterRightFootMiddle2 = 173,
    eCharacterRightFootMiddle3 = 174,
    eCharacterRightFootMiddle4 = 175,
    eCharacterRightInFootRing = 176,
    eCharacterRightFootRing1 = 177,
    eCharacterRightFootRing2 = 178,
    eCharacterRightFootRing3 = 179,
    eCharacterRightFootRing4 = 180,
    eCharacterRightInFootPinky = 181,
    eCharacterRightFootPinky1 = 182,
    eCharacterRightFootPinky2 = 183,
    eCharacterRightFootPinky3 = 184,
    eCharacterRightFootPinky4 = 185,
    eCharacterRightInFootExtraFinger = 186,
    eCharacterRightFootExtraFinger1 = 187,
    eCharacterRightFootExtraFinger2 = 188,
    eCharacterRightFootExtraFinger3 = 189,
    eCharacterRightFootExtraFinger4 = 190,
    eCharacterNodeIdCount
};

/// The groups of slots. Files store most slots by group. `eCharacterReference` is the only slot that doesn't
/// belong to a group.
enum ECharacterGroupId : int32_t {
    eCharacterGroup_None = -1,
    eCharacterGroup_Base = 0,
    eCharacterGroup_Auxiliary = 1,
    eCharacterGroup_Spine = 2,
    eCharacterGroup_Roll = 3,
    eCharacterGroup_Special = 4,
    eCharacterGroup_LeftHand = 5,
    eCharacterGroup_RightHand = 6,
    eCharacterGroup_Props = 7,
    eCharacterGroup_GameModeParent = 8,
    eCharacterGroup_Neck = 9,
    eCharacterGroup_LeftFoot = 10,
    eCharacterGroup_RightFoot = 11,
    eCharacterGroup_FloorContacts = 12,
    eCharacterGroupCount
};

/// The user tag of a property for a slot or an effector is this number plus the id of the slot or effector.
inline constexpr int kCharacterFirstUserTag = 1000;

/// The data of one slot of a character: the assigned node, its offsets and its rotation limits.
class ZEMSDK_API KZemCharacterLink {
public:
    KZemCharacterLink() = default;
    /// Copying a link copies all values, but not the properties, which belong to the slot.
    KZemCharacterLink(const KZemCharacterLink& other);
    KZemCharacterLink& operator=(const KZemCharacterLink& other);

    /// Restores the default values, and also removes the references to the properties.
    void Reset();
    bool IsUsed() const { return LinkNode || !TemplateName.IsEmpty(); }

    KZemNode* LinkNode = nullptr;
    KString TemplateName;
    KZemVector4 TOffset{0, 0, 0, 1};
    KZemVector4 ROffset{0, 0, 0, 1};
    KZemVector4 SOffset{1, 1, 1, 1};
    KZemVector4 ParentROffset{0, 0, 0, 1};

    bool HasRotationSpace = false;
    KZemLimits RotationLimits{nullptr, KZemLimits::eRotation};
    KZemVector4 PreRotation{0, 0, 0, 1};
    KZemVector4 PostRotation{0, 0, 0, 1};
    int32_t RotationOrder = 0;
    double AxisLength = 1.0;

    /// The property of the character to which the node is connected.
    KZemProperty LinkProperty;
    // Optional properties that contain the same values as the members above. Readers and writers use them if
    // they are valid. Characters don't set them.
    KZemProperty TOffsetProperty;
    KZemProperty ROffsetProperty;
    KZemProperty SOffsetProperty;
    KZemProperty ParentROffsetProperty;
    KZemProperty TemplateNameProperty;
};

}  // namespace zemsdk_vq_infra
