#include "zemfilesdk/zemioplugins/native/slot_records_p.h"

#include <array>
#include <iterator>

#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kAxisCount = 3;
using KAxisNames = std::array<const char*, kAxisCount>;

struct KSingleSlot {
    const char* mRecord;
    ECharacterNodeId mId;
    bool mIsOfControlSet = false;
};
constexpr KSingleSlot kSingleSlots[] = {
    {"REFERENCE", eCharacterReference, true},
    {"LEFT_FLOOR", eCharacterLeftFloorContact},
    {"RIGHT_FLOOR", eCharacterRightFloorContact},
    {"LEFT_HANDFLOOR", eCharacterLeftHandFloorContact},
    {"RIGHT_HANDFLOOR", eCharacterRightHandFloorContact},
};

struct KSlotGroup {
    const char* mRecord;
    ECharacterGroupId mId;
    bool mIsOfControlSet = true;
};
constexpr KSlotGroup kGroups[] = {
    {"BASE", eCharacterGroup_Base},          {"AUXILIARY", eCharacterGroup_Auxiliary},
    {"SPINE", eCharacterGroup_Spine},        {"NECK", eCharacterGroup_Neck},
    {"ROLL", eCharacterGroup_Roll},          {"SPECIAL", eCharacterGroup_Special},
    {"LEFTHAND", eCharacterGroup_LeftHand},  {"RIGHTHAND", eCharacterGroup_RightHand},
    {"LEFTFOOT", eCharacterGroup_LeftFoot},  {"RIGHTFOOT", eCharacterGroup_RightFoot},
    {"PROPS", eCharacterGroup_Props, false},
};

using KLink = KZemCharacterLink;

/// The records for the offsets of a slot. The first `kTransformOffsetCount` rows are its translation,
/// rotation and scaling.
constexpr struct {
    KAxisNames mRecords;
    KZemVector4 KLink::*mValue;
    KZemProperty KLink::*mProperty;
    double mDefault;
} kOffsets[] = {
    {{"TOFFSETX", "TOFFSETY", "TOFFSETZ"}, &KLink::TOffset, &KLink::TOffsetProperty, 0},
    {{"ROFFSETX", "ROFFSETY", "ROFFSETZ"}, &KLink::ROffset, &KLink::ROffsetProperty, 0},
    {{"SOFFSETX", "SOFFSETY", "SOFFSETZ"}, &KLink::SOffset, &KLink::SOffsetProperty, 1},
    {{"PARENTROFFSETX", "PARENTROFFSETY", "PARENTROFFSETZ"},
     &KLink::ParentROffset,
     &KLink::ParentROffsetProperty,
     0},
};
constexpr int kTransformOffsetCount = 3;

constexpr KAxisNames kMinimumSwitches = {"XMINENABLE", "YMINENABLE", "ZMINENABLE"};
constexpr KAxisNames kMaximumSwitches = {"XMAXENABLE", "YMAXENABLE", "ZMAXENABLE"};

template <class Row>
bool Has(ESlotOwner owner, const Row& row)
{
    return owner == eCharacterSlots || row.mIsOfControlSet;
}

KZemVector4 ReadVector(KZem& file, const char* name, KZemVector4 absent)
{
    if (const KReadRecord record{file, name}) ReadFixedArray<double>(file, kAxisCount, absent);
    return absent;
}

}  // namespace

bool IsOfScene(const KZemNode& node, const KZemScene& scene)
{
    if (node.GetScene() == &scene) return true;
    KArrayTemplate<KZemDocument*> path;
    if (const KZemDocument* holder = node.GetDocument()) holder->GetDocumentPathToRootDocument(path);
    return path.Find(const_cast<KZemScene*>(&scene)) >= 0;
}

bool IsSlotWritten(const KZemCharacterLink& link, const KZemScene& scene)
{
    return !link.TemplateName.IsEmpty() || (link.LinkNode && IsOfScene(*link.LinkNode, scene));
}

// Writing.

void WriteSlots(KZem& file, ESlotOwner owner, const KSlotFilter& isWritten, const KSlotBody& writeBody)
{
    for (const KSingleSlot& row : kSingleSlots) {
        if (!Has(owner, row)) continue;
        const KWriteBlock block(file, row.mRecord);
        writeBody(row.mId);
    }
    for (const KSlotGroup& row : kGroups) {
        if (!Has(owner, row)) continue;
        const KWriteBlock block(file, row.mRecord);
        WriteSlotGroup(file, row.mId, isWritten, writeBody);
    }
}

void WriteSlotGroup(KZem& file, ECharacterGroupId group, const KSlotFilter& isWritten,
                    const KSlotBody& writeBody)
{
    for (int i = 0, count = KZemCharacter::GetCharacterGroupCount(group); i < count; ++i) {
        const ECharacterNodeId id = KZemCharacter::GetCharacterGroupElementByIndex(group, i);
        if (!isWritten(id)) continue;
        const KWriteRecord record(file, "LINK");
        file.FieldWriteS(KZemCharacter::GetCharacterGroupNameByIndex(group, i));
        const KWriteBlock block(file);
        writeBody(id);
    }
}

void WriteSlotValues(KZem& file, KZemCharacterLink& link, ESlotDetail detail)
{
    if (!link.TemplateName.IsEmpty()) file.FieldWriteS("NAME", link.TemplateName);
    const int count = detail == eSlotTransform ? kTransformOffsetCount : int(std::size(kOffsets));
    for (int i = 0; i < count; ++i) {
        const auto& offset = kOffsets[i];
        double* value = link.*offset.mValue;
        if (const KZemProperty& property = link.*offset.mProperty; property.IsValid())
            property.Get(value, eZemVector3);
        for (int axis = 0; axis < kAxisCount; ++axis) file.FieldWriteD(offset.mRecords[axis], value[axis]);
    }
    if (detail != eSlotTransform && link.HasRotationSpace) WriteCharacterRotationSpace(file, link);
}

void WriteCharacterRotationSpace(KZem& file, const KZemCharacterLink& link)
{
    const KWriteBlock block(file, "ROTATIONSPACE");
    file.FieldWrite3D("PRE", link.PreRotation);
    file.FieldWrite3D("POST", link.PostRotation);
    file.FieldWriteD("AXISLEN", link.AxisLength);
    file.FieldWriteI("ORDER", link.RotationOrder);

    bool on[kAxisCount];
    link.RotationLimits.GetLimitMinActive(on[0], on[1], on[2]);
    for (int axis = 0; axis < kAxisCount; ++axis) file.FieldWriteI(kMinimumSwitches[axis], on[axis]);
    link.RotationLimits.GetLimitMaxActive(on[0], on[1], on[2]);
    for (int axis = 0; axis < kAxisCount; ++axis) file.FieldWriteI(kMaximumSwitches[axis], on[axis]);
    file.FieldWrite3D("MIN", link.RotationLimits.GetLimitMin());
    file.FieldWrite3D("MAX", link.RotationLimits.GetLimitMax());
}

// Reading.

void ReadSlots(KZem& file, ESlotOwner owner, const KSlotBody& readBody)
{
    for (const KSingleSlot& row : kSingleSlots) {
        if (!Has(owner, row)) continue;
        if (const KReadBlock block{file, row.mRecord}) readBody(row.mId);
    }
    for (const KSlotGroup& row : kGroups) {
        if (!Has(owner, row)) continue;
        if (const KReadBlock block{file, row.mRecord}) ReadSlotGroup(file, row.mId, readBody);
    }
}

void ReadSlotGroup(KZem& file, ECharacterGroupId group, const KSlotBody& readBody)
{
    bool isByName = false;
    for (int position = 0; const KReadRecord record{file, "LINK"}; ++position) {
        const KString name = KZemObject::StripPrefix(file.FieldReadGetRemain() > 0 ? file.FieldReadS() : "");
        if (position == 0) isByName = !name.IsEmpty();
        // This call only finds names in `group` and in the groups before it. If it finds the name in an
        // earlier group, it sets `group` to that group. The names of later groups are then no longer found.
        int index = position;
        if (isByName && !KZemCharacter::FindCharacterGroupIndexByName(name, true, group, index)) continue;
        const ECharacterNodeId id = KZemCharacter::GetCharacterGroupElementByIndex(group, index);
        if (id == eCharacterNodeIdInvalid) continue;
        if (const KReadBlock block{file}) readBody(id);
    }
}

void ReadSlotValues(KZem& file, KZemCharacterLink& link)
{
    if (const KString name = file.FieldReadS("NAME", ""); !name.IsEmpty()) {
        link.TemplateName = name;
        if (link.TemplateNameProperty.IsValid()) link.TemplateNameProperty.Set(&name, eZemString);
    }
    for (const auto& offset : kOffsets) {
        double* value = link.*offset.mValue;
        for (int axis = 0; axis < kAxisCount; ++axis)
            value[axis] = file.FieldReadD(offset.mRecords[axis], offset.mDefault);
        if (KZemProperty& property = link.*offset.mProperty; property.IsValid())
            property.Set(value, eZemVector3);
    }
    ReadCharacterRotationSpace(file, link);
}

void ReadCharacterRotationSpace(KZem& file, KZemCharacterLink& link)
{
    const KReadRecord record(file, "ROTATIONSPACE");
    link.HasRotationSpace = bool(record);
    if (!record) return;
    const KReadBlock block(file);
    if (!block) return;

    link.PreRotation = ReadVector(file, "PRE", link.PreRotation);
    link.PostRotation = ReadVector(file, "POST", link.PostRotation);
    link.AxisLength = file.FieldReadD("AXISLEN", 0);
    link.RotationOrder = file.FieldReadI("ORDER", 0);

    const auto isOn = [&file](const KAxisNames& names, int axis) {
        return file.FieldReadI(names[axis], 0) != 0;
    };
    KZemLimits& limits = link.RotationLimits;
    limits.SetLimitMinActive(isOn(kMinimumSwitches, 0), isOn(kMinimumSwitches, 1), isOn(kMinimumSwitches, 2));
    limits.SetLimitMaxActive(isOn(kMaximumSwitches, 0), isOn(kMaximumSwitches, 1), isOn(kMaximumSwitches, 2));
    limits.SetLimitMin(ReadVector(file, "MIN", {0, 0, 0}));
    limits.SetLimitMax(ReadVector(file, "MAX", {0, 0, 0}));
}

}  // namespace zemsdk_vq_infra::native
