#include <array>
#include <string>
#include <string_view>
#include <unordered_set>

#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/source_names_p.h"
#include "zemfilesdk/zemioplugins/native/constraint_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kAxisCount = 3;
/// The version of parent constraints that repeats the offsets of the first source in a record.
constexpr int kParentVersionWithOffset = 101;

constexpr const char* kTranslationSuffix = ".Offset T";
constexpr const char* kRotationSuffix = ".Offset R";
constexpr const char* kSourceSuffixes[] = {".Weight", kTranslationSuffix, kRotationSuffix};

using KAxisNames = std::array<const char*, kAxisCount>;

constexpr struct {
    const char* mRecord;
    const char* mProperty;
} kSwitches[] = {{"CHARACTERIZE", "Characterize"}, {"LOCK_XFORM", "LockXForm"}, {"LOCK_PICK", "LockPick"}};

constexpr struct {
    const char* mRecord;
    ECharacterNodeId mId;
} kSingleLinks[] = {
    {"REFERENCE", eCharacterReference},
    {"LEFT_FLOOR", eCharacterLeftFloorContact},
    {"RIGHT_FLOOR", eCharacterRightFloorContact},
    {"LEFT_HANDFLOOR", eCharacterLeftHandFloorContact},
    {"RIGHT_HANDFLOOR", eCharacterRightHandFloorContact},
};

/// The slots of the game mode have no record: only their nodes travel.
constexpr struct {
    const char* mRecord;
    ECharacterGroupId mId;
} kGroups[] = {
    {"BASE", eCharacterGroup_Base},         {"AUXILIARY", eCharacterGroup_Auxiliary},
    {"SPINE", eCharacterGroup_Spine},       {"NECK", eCharacterGroup_Neck},
    {"ROLL", eCharacterGroup_Roll},         {"SPECIAL", eCharacterGroup_Special},
    {"LEFTHAND", eCharacterGroup_LeftHand}, {"RIGHTHAND", eCharacterGroup_RightHand},
    {"LEFTFOOT", eCharacterGroup_LeftFoot}, {"RIGHTFOOT", eCharacterGroup_RightFoot},
    {"PROPS", eCharacterGroup_Props},
};

using KLink = KZemCharacterLink;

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

constexpr KAxisNames kMinimumSwitches = {"XMINENABLE", "YMINENABLE", "ZMINENABLE"};
constexpr KAxisNames kMaximumSwitches = {"XMAXENABLE", "YMAXENABLE", "ZMAXENABLE"};

bool EndsWith(std::string_view text, std::string_view suffix)
{
    return text.size() >= suffix.size() && text.substr(text.size() - suffix.size()) == suffix;
}

// Writing.

void WriteTypeAndProperties(KZem& file, KZemObject& object, RecordWriteForm& form)
{
    file.FieldWriteS("Type", object.GetTypeName());
    file.FieldWriteI("MultiLayer", 0);
    form.WriteProperties(object);
}

/// Or of a document within it.
bool IsOfScene(const KZemNode& node, const KZemScene& scene)
{
    if (node.GetScene() == &scene) return true;
    KArrayTemplate<KZemDocument*> path;
    if (const KZemDocument* holder = node.GetDocument()) holder->GetDocumentPathToRootDocument(path);
    return path.Find(const_cast<KZemScene*>(&scene)) >= 0;
}

bool IsWritten(const KLink& link, const KZemScene& scene)
{
    return !link.TemplateName.IsEmpty() || (link.LinkNode && IsOfScene(*link.LinkNode, scene));
}

void WriteLink(KZem& file, KLink& link)
{
    if (!link.TemplateName.IsEmpty()) file.FieldWriteS("NAME", link.TemplateName);
    for (const auto& offset : kOffsets) {
        double* value = link.*offset.mValue;
        if (const KZemProperty& property = link.*offset.mProperty; property.IsValid())
            property.Get(value, eZemVector3);
        for (int axis = 0; axis < kAxisCount; ++axis) file.FieldWriteD(offset.mRecords[axis], value[axis]);
    }
    if (link.HasRotationSpace) WriteCharacterRotationSpace(file, link);
}

void WriteCharacterContent(KZem& file, KZemCharacter& character, const KZemScene& scene)
{
    for (const auto& row : kSwitches) {
        const KZemProperty property = character.FindProperty(row.mProperty);
        file.FieldWriteB(row.mRecord, property.IsValid() && KZemGet<bool>(property));
    }
    for (const auto& row : kSingleLinks) {
        const KWriteBlock block(file, row.mRecord);
        WriteCharacterLink(file, character, row.mId, scene);
    }
    for (const auto& row : kGroups) {
        const KWriteBlock block(file, row.mRecord);
        WriteCharacterGroup(file, character, row.mId, scene);
    }
}

// Reading.

KZemVector4 ReadVector(KZem& file, const char* name, KZemVector4 absent)
{
    if (const KReadRecord record{file, name}) ReadFixedArray<double>(file, kAxisCount, absent);
    return absent;
}

// The record "Offset" holds the rotation offset of the first source, then its translation offset.

struct KParentOffsets {
    KZemProperty mRotation;
    KZemProperty mTranslation;
};

/// Readers take the first that they find, whatever the order of the sources is: so do writers.
KParentOffsets FindFirstParentOffsets(const KZemConstraint& constraint)
{
    for (KZemProperty rotation = constraint.GetFirstProperty(); rotation.IsValid();
         rotation = constraint.GetNextProperty(rotation)) {
        const std::string name = rotation.GetName().Buffer();
        if (!EndsWith(name, kRotationSuffix)) continue;
        const std::string source = name.substr(0, name.rfind(kRotationSuffix));
        return {rotation, constraint.FindProperty((source + kTranslationSuffix).c_str())};
    }
    return {};
}

void WriteFirstParentOffsets(KZem& file, const KZemConstraint& constraint)
{
    const auto [rotation, translation] = FindFirstParentOffsets(constraint);
    if (!rotation.IsValid() || !translation.IsValid() || !constraint.GetConstraintSource(0)) return;
    file.FieldWriteI("Version", kParentVersionWithOffset);
    const KWriteRecord record(file, "Offset");
    for (const KZemProperty& property : {rotation, translation}) {
        double offset[4] = {};
        property.Get(offset, eZemVector3);
        file.FieldWrite3D(offset);
    }
    const double unused[kAxisCount] = {};
    file.FieldWrite3D(unused);
}

void ReadFirstParentOffsets(KZem& file, const KZemConstraint& constraint)
{
    const KReadRecord record(file, "Offset");
    if (!record) return;
    double offsets[2 * kAxisCount];
    ReadFixedArray(file, 2 * kAxisCount, offsets);
    auto [rotation, translation] = FindFirstParentOffsets(constraint);
    if (rotation.IsValid()) rotation.Set(offsets, eZemVector3);
    const double value[] = {offsets[3], offsets[4], offsets[5], 0};
    if (translation.IsValid()) translation.Set(value, eZemVector4);
}

}  // namespace

std::vector<KSourceAlias> FindSourceAliases(const KZemObject& object)
{
    std::vector<KSourceAlias> aliases;
    if (!object.Is(KZemConstraint::ClassId)) return aliases;
    std::unordered_set<std::string> taken;
    for (KZemProperty list = object.GetFirstProperty(); list.IsValid(); list = object.GetNextProperty(list)) {
        for (int i = 0; const KZemObject* source = list.GetSrcObject(i); ++i) {
            for (const char* suffix : kSourceSuffixes) {
                const auto [current, initial] = KZemGetSourceNames(*source, suffix);
                if (current == initial || object.FindProperty(current).IsValid()) continue;
                const KZemProperty property = object.FindProperty(initial);
                if (property.IsValid() && taken.insert(current.Buffer()).second)
                    aliases.push_back({property, current});
            }
        }
    }
    return aliases;
}

bool IsSourcePropertyName(const KZemObject& object, std::string_view name)
{
    return object.Is(KZemConstraint::ClassId) &&
           std::any_of(std::begin(kSourceSuffixes), std::end(kSourceSuffixes),
                       [name](const char* suffix) { return EndsWith(name, suffix); });
}

void WriteConstraint(KZem& file, KZemConstraint& constraint, const KZemScene& scene, RecordWriteForm& form)
{
    WriteTypeAndProperties(file, constraint, form);
    if (auto* character = KZemCheckedCast<KZemCharacter>(&constraint))
        WriteCharacterContent(file, *character, scene);
    else if (constraint.GetConstraintType() == KZemConstraint::eParent && form.RepeatsParentOffsets())
        WriteFirstParentOffsets(file, constraint);
}

void WriteCharacterGroup(KZem& file, KZemCharacter& character, ECharacterGroupId group,
                         const KZemScene& scene)
{
    for (int i = 0, count = KZemCharacter::GetCharacterGroupCount(group); i < count; ++i) {
        KLink& link =
            *character.GetCharacterLinkPtr(KZemCharacter::GetCharacterGroupElementByIndex(group, i));
        if (!IsWritten(link, scene)) continue;
        const KWriteRecord record(file, "LINK");
        file.FieldWriteS(KZemCharacter::GetCharacterGroupNameByIndex(group, i));
        const KWriteBlock block(file);
        WriteLink(file, link);
    }
}

void WriteCharacterLink(KZem& file, KZemCharacter& character, ECharacterNodeId id, const KZemScene& scene)
{
    KLink* link = character.GetCharacterLinkPtr(id);
    if (link && IsWritten(*link, scene)) WriteLink(file, *link);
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

bool ReadConstraint(KZem& file, KZemConstraint& constraint, RecordReadForm& form)
{
    if (!KZemIOSettings::IOSettingsRef().GetBoolProp("Import|AdvOptGrp|FileFormat|Zem|Constraint", true))
        return false;
    form.ReadProperties(constraint);
    if (constraint.GetConstraintType() == KZemConstraint::eParent &&
        file.FieldReadI("Version", 0) == kParentVersionWithOffset) {
        ReadFirstParentOffsets(file, constraint);
    }
    return true;
}

void ReadCharacter(KZem& file, KZemCharacter& character, RecordReadForm& form)
{
    form.ReadProperties(character);
    for (const auto& row : kSwitches) {
        const bool on = file.FieldReadB(row.mRecord, false);
        KZemProperty property = character.FindProperty(row.mProperty);
        if (property.IsValid() && KZemGet<bool>(property) != on) property.Set(&on, eZemBool);
    }
    for (const auto& row : kSingleLinks) {
        if (const KReadBlock block{file, row.mRecord}) ReadCharacterLink(file, character, row.mId);
    }
    for (const auto& row : kGroups) {
        if (const KReadBlock block{file, row.mRecord}) ReadCharacterGroup(file, character, row.mId);
    }
}

void ReadCharacterGroup(KZem& file, KZemCharacter& character, ECharacterGroupId group)
{
    bool isByName = false;
    for (int position = 0; const KReadRecord record{file, "LINK"}; ++position) {
        const KString name = KZemObject::StripPrefix(file.FieldReadGetRemain() > 0 ? file.FieldReadS() : "");
        if (position == 0) isByName = !name.IsEmpty();
        // A name that is found in an earlier group narrows the search for those that follow.
        int index = position;
        if (isByName && !KZemCharacter::FindCharacterGroupIndexByName(name, true, group, index)) continue;
        if (const KReadBlock block{file})
            ReadCharacterLink(file, character, KZemCharacter::GetCharacterGroupElementByIndex(group, index));
    }
}

void ReadCharacterLink(KZem& file, KZemCharacter& character, ECharacterNodeId id)
{
    KLink* link = character.GetCharacterLinkPtr(id);
    if (!link) return;
    if (const KString name = file.FieldReadS("NAME", ""); !name.IsEmpty()) {
        link->TemplateName = name;
        if (link->TemplateNameProperty.IsValid()) link->TemplateNameProperty.Set(&name, eZemString);
    }
    for (const auto& offset : kOffsets) {
        double* value = link->*offset.mValue;
        for (int axis = 0; axis < kAxisCount; ++axis)
            value[axis] = file.FieldReadD(offset.mRecords[axis], offset.mDefault);
        if (KZemProperty& property = link->*offset.mProperty; property.IsValid())
            property.Set(value, eZemVector3);
    }
    ReadCharacterRotationSpace(file, *link);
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

void WriteControlSetPlug(KZem& file, KZemControlSetPlug& plug, RecordWriteForm& form)
{
    WriteTypeAndProperties(file, plug, form);
}

}  // namespace zemsdk_vq_infra::native
