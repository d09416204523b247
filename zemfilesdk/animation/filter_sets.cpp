/*
 * Holds the descriptions of all filter set parameters and works out the state and value of each
 * parameter in a set. The table kParams is copied once into a shared KFilterSetInfo, and every
 * KFilterSetBase starts from the initial states and defaults found there. A set stores only a
 * state and a value per parameter; mode, type, range and parent are looked up in the shared info
 * under the same index. Parameters in an automatic mode can derive their value from a parent, and
 * AutomaticParamSetup writes these derived values into the set. It has to be called again after a
 * parent changes, since the queries only read.
 */
#include "zemfilesdk/animation/filter_sets.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace zemsdk_vq_infra {

namespace {

using Info = KFilterSetInfo;
// Marks a row without a parent. Other values in the parent column are row indices of this same
// table: 44 is FloorContact, 55 is HandFloorContact, 75 is Damping, 77 is Displacement and 82 is
// Stabilization. Inserting, removing or moving a row shifts the indices after it, so the parent
// column has to be updated as well. Parents must not form a cycle, because IsParamActive and
// GetParamFact follow them recursively.
constexpr uint32_t kNone = Info::kNoParent;

// Percentages are from 0 to 1 in this table. `MakeInfo` multiplies them by 100.
// clang-format off
constexpr Info::Param kParams[] = {
    // parent, mode, type, reserved, minimum, maximum, invert, flag, initial state, default, name
    {kNone, Info::ePlain,       Info::eNumber,     0, 0,     30,    0, 0, 0, 10,   "PullIterationCount"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     2,     0, 1, 0, 0,    "Posture"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 0, 0,    "ForceActorSpace"},
    {kNone, Info::eAutoWhenOn,  Info::eNumber,     0, 1,     1000,  0, 0, 1, 100,  "ScaleCompensation"},
    {kNone, Info::eAutoWhenOn,  Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "HipsHeightCompensation"},
    {kNone, Info::eAutoWhenOn,  Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "AnkleHeightCompensation"},
    {kNone, Info::eAutoWhenOn,  Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "AnkleProximityCompensation"},
    {kNone, Info::eSwitch,      Info::eNumber,     0, 0,     120,   0, 0, 1, 80,   "MassCenterCompensation"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     100,   0, 0, 0, 0,    "ApplyLimits"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ChestReduction"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CollarReduction"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "NeckReduction"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "HeadReduction"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "ReachActorLeftAnkle"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "ReachActorRightAnkle"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLeftKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorRightKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorChest"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorHead"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLeftWrist"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorRightWrist"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLeftElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorRightElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLeftFingerBase"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorRightFingerBase"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLeftToesBase"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorRightToesBase"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLeftFingerBaseRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorRightFingerBaseRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLeftToesBaseRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorRightToesBaseRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "ReachActorLeftAnkleRotationRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "ReachActorRightAnkleRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorHeadRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLeftWristRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorRightWristRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorChestRotation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ReachActorLowerChestRotation"},
    {kNone, Info::ePlain,       Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "HipsTOffsetX"},
    {kNone, Info::ePlain,       Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "HipsTOffsetY"},
    {kNone, Info::ePlain,       Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "HipsTOffsetZ"},
    {kNone, Info::ePlain,       Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "ChestTOffsetX"},
    {kNone, Info::ePlain,       Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "ChestTOffsetY"},
    {kNone, Info::ePlain,       Info::eDistance,   0, -1000, 1000,  0, 0, 1, 0,    "ChestTOffsetZ"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 0, 0,    "FloorContact"},
    {44,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 7.5f, "FootBottomToAnkle"},
    {44,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 4.5f, "FootBackToAnkle"},
    {44,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 13,   "FootMiddleToAnkle"},
    {44,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 7,    "FootFrontToMiddle"},
    {44,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 5,    "FootInToAnkle"},
    {44,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 5,    "FootOutToAnkle"},
    {44,    Info::ePlain,       Info::eNumber,     0, 10,    1000,  0, 1, 1, 100,  "ContactSize"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 0, 0,    "AutomaticToes"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     3,     0, 0, 0, 0,    "FloorPivot"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ParamFootContactStiffness"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 0, 0,    "HandFloorContact"},
    {55,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 7.5f, "HandBottomToWrist"},
    {55,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 4.5f, "HandBackToWrist"},
    {55,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 13,   "HandMiddleToWrist"},
    {55,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 7,    "HandFrontToMiddle"},
    {55,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 5,    "HandInToWrist"},
    {55,    Info::ePlain,       Info::eDistance,   0, 0,     10000, 0, 1, 1, 5,    "HandOutToWrist"},
    {55,    Info::ePlain,       Info::eNumber,     0, 10,    1000,  0, 1, 1, 100,  "HandContactSize"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 0, 0,    "AutomaticFingers"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     3,     0, 0, 0, 0,    "HandFloorPivot"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ParamHandContactStiffness"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     2,     0, 0, 0, 0,    "RollExtractionMode"},
    {kNone, Info::eSwitch,      Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "LeftUpLegRoll"},
    {kNone, Info::eSwitch,      Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "LeftLegRoll"},
    {kNone, Info::eSwitch,      Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "RightUpLegRoll"},
    {kNone, Info::eSwitch,      Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "RightLegRoll"},
    {kNone, Info::eSwitch,      Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "LeftArmRoll"},
    {kNone, Info::eSwitch,      Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "LeftForeArmRoll"},
    {kNone, Info::eSwitch,      Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "RightArmRoll"},
    {kNone, Info::eSwitch,      Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "RightForeArmRoll"},
    {kNone, Info::ePlain,       Info::eNumber,     0, 0,     100,   0, 0, 0, 0,    "Damping"},
    {75,    Info::eAutoWhenOn,  Info::eDuration,   0, 0,     0.25f, 0, 0, 1, 0,    "Orientation"},
    {75,    Info::eAutoWhenOn,  Info::eNumber,     0, 0,     100,   0, 0, 1, 0,    "Displacement"},
    {77,    Info::eAutoWhenOff, Info::eDuration,   0, 0,     0.25f, 0, 0, 0, 0,    "DisplacementMemory"},
    {77,    Info::eAutoWhenOff, Info::eNumber,     0, 0,     100,   0, 0, 0, 0,    "HipsDisplacementDamping"},
    {77,    Info::eAutoWhenOff, Info::eNumber,     0, 0,     100,   0, 0, 0, 0,    "AnkleDisplacementDamping"},
    {77,    Info::eAutoWhenOff, Info::eNumber,     0, 0,     100,   0, 0, 0, 0,    "WristDisplacementDamping"},
    {kNone, Info::ePlain,       Info::eNumber,     0, 0,     100,   0, 0, 0, 0,    "Stabilization"},
    {82,    Info::eAutoWhenOff, Info::eDuration,   0, 0,     1,     1, 0, 0, 0,    "AnkleStabilizationTime"},
    {82,    Info::eAutoWhenOff, Info::eDistance,   0, 0,     15,    0, 0, 0, 0,    "AnkleStabilizationPerimeter"},
    {82,    Info::eAutoWhenOn,  Info::eAngle,      0, 0,     60,    0, 0, 1, 0,    "AnkleStabilizationAngularPerimeter"},
    {82,    Info::eAutoWhenOn,  Info::eDistance,   0, 0,     10,    0, 0, 1, 0,    "AnkleStabilizationFloorProximity"},
    {82,    Info::eAutoWhenOn,  Info::eDuration,   0, 0,     10,    0, 0, 0, 0,    "AnkleStabilizationDamping"},
    {82,    Info::eAutoWhenOn,  Info::eDuration,   0, 0,     1,     0, 0, 1, 0,    "AnkleStabilizationRecoveryTime"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullLeftToeBase"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "CtrlPullLeftFoot"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullLeftKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullRightToeBase"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "CtrlPullRightFoot"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullRightKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullLeftFingerBase"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "CtrlPullLeftHand"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullLeftElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullRightFingerBase"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "CtrlPullRightHand"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullRightElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "CtrlChestPullLeftHand"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 1,    "CtrlChestPullRightHand"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlPullHead"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlResistHipsPosition"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.6f, "CtrlEnforceGravity"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlResistHipsOrientation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlResistChestPosition"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "CtrlResistChestOrientation"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistLeftCollar"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistRightCollar"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistLeftKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistMaximumExtensionLeftKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistCompressionFactorLeftKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistRightKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistMaximumExtensionRightKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistCompressionFactorRightKnee"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistLeftElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistMaximumExtensionLeftElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistCompressionFactorLeftElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistRightElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistMaximumExtensionRightElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0.5f, "CtrlResistCompressionFactorRightElbow"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ParamCtrlSpineStiffness"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ParamCtrlNeckStiffness"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     100,   0, 0, 0, 0,    "Mirror"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     100,   0, 0, 0, 0,    "GameMode"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ShoulderCorrection"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     100,   0, 0, 0, 0,    "LeftKneeKillPitch"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     100,   0, 0, 0, 0,    "RightKneeKillPitch"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     100,   0, 0, 0, 0,    "LeftElbowKillPitch"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     100,   0, 0, 0, 0,    "RightElbowKillPitch"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     2,     0, 1, 0, 0,    "HipsTranslationMode"},
    {kNone, Info::ePlain,       Info::eAngle,      0, 0,     180,   0, 1, 0, 150,  "LeftShoulderFrontAngle"},
    {kNone, Info::ePlain,       Info::eAngle,      0, 0,     180,   0, 1, 0, 150,  "LeftShoulderBackAngle"},
    {kNone, Info::ePlain,       Info::eAngle,      0, 0,     180,   0, 1, 0, 150,  "LeftShoulderUpAngle"},
    {kNone, Info::ePlain,       Info::eAngle,      0, 0,     180,   0, 1, 0, 150,  "LeftShoulderDownAngle"},
    {kNone, Info::ePlain,       Info::eAngle,      0, 0,     180,   0, 1, 0, 150,  "RightShoulderFrontAngle"},
    {kNone, Info::ePlain,       Info::eAngle,      0, 0,     180,   0, 1, 0, 150,  "RightShoulderBackAngle"},
    {kNone, Info::ePlain,       Info::eAngle,      0, 0,     180,   0, 1, 0, 150,  "RightShoulderUpAngle"},
    {kNone, Info::ePlain,       Info::eAngle,      0, 0,     180,   0, 1, 0, 150,  "RightShoulderDownAngle"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftHandThumbTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftHandIndexTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftHandMiddleTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftHandRingTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftHandPinkyTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftHandExtraFingerTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightHandThumbTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightHandIndexTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightHandMiddleTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightHandRingTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightHandPinkyTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightHandExtraFingerTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftFootThumbTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftFootIndexTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftFootMiddleTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftFootRingTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftFootPinkyTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "LeftFootExtraFingerTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightFootThumbTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightFootIndexTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightFootMiddleTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightFootRingTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightFootPinkyTip"},
    {kNone, Info::ePlain,       Info::eDistance,   0, 0,     1000,  0, 1, 0, 0.5f, "RightFootExtraFingerTip"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 1, 0,    "FingerSolving"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     4,     0, 1, 0, 0,    "HandContactType"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 0, 0,    "HandFingerContact"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     3,     0, 0, 0, 1,    "HandFingerContactMode"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ParamHandFingerContactRollStiffness"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     4,     0, 1, 0, 0,    "FootContactType"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 0, 0,    "FootFingerContact"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     3,     0, 0, 0, 1,    "FootFingerContactMode"},
    {kNone, Info::ePlain,       Info::ePercentage, 0, 0,     1,     0, 0, 0, 0,    "ParamFootFingerContactRollStiffness"},
    {kNone, Info::ePlain,       Info::eChoice,     0, 0,     3,     0, 1, 0, 0,    "ContactBehaviour"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 0, 0,    "WriteReference"},
    {kNone, Info::eSwitch,      Info::eNoValue,    0, 0,     0,     0, 0, 1, 0,    "SyncMode"},
};
// clang-format on
static_assert(std::size(kParams) == Info::kParamCount);

// Result of GetParamFact when there is no factor to scale by. It is negative so that
// AutomaticParamSetup can tell it from a real factor with a test for factor >= 0.
constexpr double kNoFactor = -1.0;

// Builds the shared info from kParams and brings percentages to the scale from 0 to 100 that
// GetParamFact expects when it divides by 100. The constant table itself keeps the scale from 0 to
// 1.
Info MakeInfo()
{
    Info info;
    // The destination has room for exactly this many rows, because the static_assert above ties
    // the size of kParams to kParamCount.
    std::copy(std::begin(kParams), std::end(kParams), info.mParams);
    for (Info::Param& param : info.mParams) {
        // Other types are already in their final units. An eNumber such as ContactSize has its
        // default of 100 written out in the table.
        if (param.mType != Info::ePercentage) continue;
        // The minimum is left alone because it is 0 in every percentage row. A percentage row with
        // another minimum would need the same scaling.
        param.mMaximum *= 100.0f;
        // For example, CtrlResistLeftCollar has 0.5 in the table and starts at 50 in a set.
        param.mDefault *= 100.0f;
    }
    return info;
}

// Guards each lookup by index. It also ends the walk up the parents, since kNoParent converted to
// int has to fall outside the table.
bool IsParam(int index)
{
    return index >= 0 && index < Info::kParamCount;
}

}  // namespace

// Searches the rows from the start and returns the index of the first one with this name. The
// comparison is exact and depends on case. For example, "FloorContact" gives 44, while
// "floorcontact" gives -1.
int KFilterSetInfo::ParamIndexByName(const char* name) const
{
    // The test of name is part of the loop condition, so a null name skips the loop and ends in -1
    // without reaching strcmp.
    for (int i = 0; name && i < kParamCount; ++i) {
        if (std::strcmp(mParams[i].mName, name) == 0) return i;
    }
    // The functions of KFilterSetBase below accept this -1: it counts as active, not automatic and
    // without a factor.
    return -1;
}

// Returns the one info object that all sets share. The reference is not const, so a change made
// through it affects every set: existing sets see a new mode, range or parent at once, but keep
// the states and values they copied when they were constructed.
KFilterSetInfo& GetFilterSetInfo()
{
    // Built on the first call, so that it is ready even if a set is constructed during static
    // initialization in another source file.
    static KFilterSetInfo info = MakeInfo();
    return info;
}

// Gives each parameter its initial state and default from the shared info. Automatic values are
// not derived here, so they stay at their defaults until AutomaticParamSetup runs.
KFilterSetBase::KFilterSetBase()
{
    const Info& info = GetFilterSetInfo();
    for (int i = 0; i < Info::kParamCount; ++i) mParams[i] = {info[i].mInitialState, info[i].mDefault};
}

// Tells whether the value of a parameter is derived instead of set by hand. The state that means
// automatic depends on the mode: 1 for eAutoWhenOn, 0 for eAutoWhenOff. For example, Displacement
// starts in state 1 and DisplacementMemory in state 0, and both are automatic.
// AnkleStabilizationDamping is eAutoWhenOn but starts in state 0, so it is not.
bool KFilterSetBase::IsParamAuto(int index) const
{
    if (!IsParam(index)) return false;
    const Info::EMode mode = GetFilterSetInfo()[index].mMode;
    const int state = mParams[index].mState;
    // With eAutoWhenOn, a state other than 0 and 1 means that the parameter is on but keeps its
    // own value. With eAutoWhenOff, every state except 0 does that.
    return (mode == Info::eAutoWhenOn && state == 1) || (mode == Info::eAutoWhenOff && state == 0);
}

// Tells whether a parameter is in effect, given its own state and the parents above it. For
// example, if Displacement has state 0, DisplacementMemory and the three displacement damping rows
// below it are inactive too, whatever their own states are.
bool KFilterSetBase::IsParamActive(int index) const
{
    // This is also the end of the recursion. A row without a parent passes kNoParent, which must
    // not be an index of the table, and the missing parent then counts as active.
    if (!IsParam(index)) return true;
    const Info::Param& info = GetFilterSetInfo()[index];
    switch (info.mMode) {
        case Info::eSwitch:
        case Info::eAutoWhenOn:
            // State 0 means off in both of these modes. The own state is tested first, so the
            // parents are only visited for a parameter that is on.
            return mParams[index].mState != 0 && IsParamActive(int(info.mParent));
        case Info::eAutoWhenOff:
            // State 0 means automatic in this mode and not off, so the own state has no say and
            // only the parent can make the parameter inactive.
            return IsParamActive(int(info.mParent));
        default:
            // Plain parameters have no off state. The parent is not consulted either, so
            // FootBottomToAnkle is active even while FloorContact is off.
            return true;
    }
}

// Returns the factor by which a parameter scales the parameters derived from it, or kNoFactor. A
// value set by hand gives its own factor, while an automatic one passes on the factor of its
// parent. With Damping at 40, Displacement in state 1 and DisplacementMemory in state 0, the call
// for DisplacementMemory goes up to Displacement and then to Damping, and returns 0.4.
double KFilterSetBase::GetParamFact(int index) const
{
    if (!IsParam(index)) return kNoFactor;
    const Info::Param& info = GetFilterSetInfo()[index];
    // Only a value that is not automatic can be the source of a factor. The stored value of an
    // automatic parameter may be out of date, so it is not read here.
    if (!IsParamAuto(index)) {
        const bool isFactor = info.mType == Info::ePercentage || info.mType == Info::eNumber;
        // Percentages and numbers count as parts of 100, so a value of 40 gives 0.4. Distances,
        // angles, durations, choices and switches without a value have no such scale and give
        // kNoFactor.
        return isFactor ? mParams[index].mValue / 100.0 : kNoFactor;
    }
    // An automatic parameter without a parent, such as ScaleCompensation, has nothing to derive
    // from. AutomaticParamSetup then uses its default.
    if (info.mParent == kNone) return kNoFactor;
    // Not the value but the factor of the parent is used, so a chain of automatic parameters leads
    // back to the first one that is set by hand.
    const double factor = GetParamFact(int(info.mParent));
    // Inverted parameters shrink as the parent grows. AnkleStabilizationTime is the inverted row
    // of the table: with Stabilization at 30 it gets 1 - 0.3 = 0.7. An inverted row needs a parent
    // that has a factor, because kNoFactor would turn into 2 here and pass for a real one.
    return info.mInvert ? 1.0 - factor : factor;
}

// Recalculates the values of all automatic parameters and leaves the others as they are. The order
// of the rows does not matter, because GetParamFact takes its factor from a value that is not
// automatic, and this loop does not write such values. States are not changed, so the function can
// be called repeatedly.
void KFilterSetBase::AutomaticParamSetup()
{
    for (int i = 0; i < Info::kParamCount; ++i) {
        const Info::Param& info = GetFilterSetInfo()[i];
        // Values set by hand have to survive this call, and rows of type eNoValue have only a
        // state. Whether the parameter is active plays no part, so the value of an inactive one is
        // updated as well.
        if (info.mType == Info::eNoValue || !IsParamAuto(i)) continue;
        // Negative if there is no parent or if the chain of parents ends at a type without a
        // factor.
        const double factor = GetParamFact(i);
        // Maps the factor linearly to the range of the parameter: 0 gives the minimum and 1 the
        // maximum. With Damping at 40, Orientation becomes 0.25 * 0.4 + 0 = 0.1 and Displacement
        // becomes 100 * 0.4 + 0 = 40. Without a factor the default is restored, which is 100 for
        // ScaleCompensation and replaces whatever value was stored before.
        mParams[i].mValue =
            factor >= 0.0 ? (info.mMaximum - info.mMinimum) * factor + info.mMinimum : info.mDefault;
    }
}

}  // namespace zemsdk_vq_infra
