/*
 * Writes and reads the records of nodes and of their attributes; the content of meshes and other
 * surfaces goes to writers elsewhere. `WriteModel` and `ReadModelBody` handle a node in small
 * steps, one for each group of records. An attribute's content is loaded before it is written, and
 * its type then selects the writer. For reading, a table turns the sub-type word into a class, the
 * object is created or cloned, and the reader for that class fills it. Camera cuts pass through
 * the form in both directions.
 */
#include "zemfilesdk/zemioplugins/native/node_records_p.h"

#include <cmath>
#include <cstring>
#include <iterator>
#include <string_view>

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/attributes/marker.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/attributes/optical_reference.h"
#include "zemfilesdk/attributes/skeleton.h"
#include "zemfilesdk/base/string_list.h"
#include "zemfilesdk/core/loaded_content_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/writer.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/zemioplugins/native/io_settings_p.h"
#include "zemfilesdk/zemioplugins/native/mesh_records_p.h"
#include "zemfilesdk/zemioplugins/native/object_creation_p.h"
#include "zemfilesdk/zemioplugins/native/object_groups_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/surface_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

using KTriple = zemVectorTemplate3<double>;

/// The current version of "Model" records. In files with an older version, the topmost joints can have a
/// wrong inherit type, which `KZemScene::FixInheritType` corrects.
constexpr int kModelVersion = 232;
// Stands in for a missing "Version" record when a model is read, so such a model is treated as an
// old one.
constexpr int kOldestModelVersion = 100;
constexpr int kGeometryVersion = 124;
constexpr int kSwitcherVersion = 101;
constexpr int kSwitcherNameVersion = 100;
// Also the default when the "Name" record is missing on reading, so a switcher without a name
// record counts as the scene's own.
constexpr const char* kSceneSwitcher = "Model::Camera Switcher";
/// Light records up to this version don't contain the color, intensity, cone angle and fog.
constexpr int kLastPlainLightVersion = 201;
/// Converts the size of joints in very old files, where the default size is 1 instead of 100.
constexpr double kOldJointSizeFactor = 100.0;

/// The letters of the shading modes from `eWireFrame` to `eLightTextureShading`, in this order.
/// `eHardShading` has no letter: nodes with this mode get no "Shading" record.
constexpr std::string_view kShadingLetters = "WFYTU";
/// The names of the culling modes in files, in the order of `KZemNode::ECullingMode`.
constexpr std::string_view kCullingWords[] = {"CullingOff", "CullingOnCCW", "CullingOnCW"};

// The `Read` functions read the value of a property from a single record. If the record is missing, they keep
// the current value, which can come from a template or from the original of a clone.

bool ReadTriple(KZem& file, const char* name, KTriple& value)
{
    // If the record is missing, `value` stays untouched and the result is false. Callers that
    // declare an uninitialized triple must therefore check the result before they use it.
    const KReadRecord record(file, name);
    if (record) file.FieldRead3D(value);
    return bool(record);
}

void Read(KZem& file, const char* name, KZemTypedProperty<KTriple>& property)
{
    if (KTriple value; ReadTriple(file, name, value)) property.Set(value);
}

// The stored number is multiplied by `factor` before it is set. The default of 1.0 leaves it as it
// is in the file.
void Read(KZem& file, const char* name, KZemTypedProperty<double>& property, double factor = 1.0)
{
    if (const KReadRecord record{file, name}) property.Set(file.FieldReadD() * factor);
}

void Read(KZem& file, const char* name, KZemTypedProperty<int>& property)
{
    if (const KReadRecord record{file, name}) property.Set(file.FieldReadI());
}

void Read(KZem& file, const char* name, KZemTypedProperty<bool>& property)
{
    if (const KReadRecord record{file, name}) property.Set(file.FieldReadB());
}

// Vectors of nodes that aim at a target.

void WriteAimVector(KZem& file, const char* name, const KZemVector4& vector)
{
    // A vector gets no record if all three components are within the tolerance of 0. For example,
    // (0, 1e-7, 0) is left out, but (0, 0.5, 0) is written with all its components.
    // `ReadAimVector` turns the missing record back into a default vector.
    constexpr double kTolerance = 1e-6;
    const double values[] = {vector.x, vector.y, vector.z};
    const auto counts = [](double value) { return std::abs(value) > kTolerance; };
    if (std::any_of(std::begin(values), std::end(values), counts)) file.FieldWrite3D(name, values);
}

KZemVector4 ReadAimVector(KZem& file, const char* name)
{
    // Unlike the `Read` functions, this doesn't keep the current value. Because the writer leaves
    // out zero vectors, a missing record must reset the vector, or a clone would keep the one of
    // its original.
    KTriple value;
    return ReadTriple(file, name, value) ? KZemVector4(value) : KZemVector4();
}

// Writing attributes.

void WriteFlagList(KZem& file, const KStringList& flags)
{
    // All flags become values of a single record, rather than one record for each flag.
    const KWriteRecord record(file, "TypeFlags");
    for (int i = 0; i < flags.GetCount(); ++i) file.FieldWriteC(flags.GetStringAt(i));
}

void WriteCamera(KZem& file, const KZemCamera& camera)
{
    // The type flags come from the node, so a camera without a node gets no records at all.
    if (!camera.GetNode()) return;
    WriteTypeFlags(file, *camera.GetNode());
    file.FieldWriteI("GeometryVersion", kGeometryVersion);
    file.FieldWrite3D("Position", camera.Position.Get());
    file.FieldWrite3D("Up", camera.UpVector.Get());
    file.FieldWrite3D("LookAt", camera.InterestPosition.Get());
    file.FieldWriteB("ShowInfoOnMoving", camera.ShowInfoOnMoving.Get());
    file.FieldWriteB("ShowAudio", camera.ShowAudio.Get());
    file.FieldWrite3D("AudioColor", camera.AudioColor.Get());
    file.FieldWriteD("CameraOrthoZoom", camera.OrthoZoom.Get());
}

void WriteCameraSwitcher(KZem& file, const KZemCameraSwitcher& switcher, RecordWriteForm& form)
{
    // The names and the numbers below are both written from this list in the same order.
    // `ReadCameraSwitcher` pairs them by position alone, so neither loop may skip or reorder a
    // camera.
    const KCameraCuts cuts = form.GetCuts(switcher);
    file.FieldWriteI("Version", kSwitcherVersion);
    // A file can contain several camera switchers. Readers recognize the scene's own switcher by this name,
    // so the others get an empty name.
    file.FieldWriteC("Name", cuts.mIsOfScene ? kSceneSwitcher : "");
    file.FieldWriteI("CameraId", switcher.GetDefaultCameraIndex());
    // Despite its name, this record holds a version number. The names of the cameras follow in
    // "CameraIndexName".
    file.FieldWriteI("CameraName", kSwitcherNameVersion);
    {
        const KWriteRecord names(file, "CameraIndexName");
        for (const KCameraCuts::KCamera& camera : cuts.mCameras) file.FieldWriteS(GuardName(camera.mName));
    }
    // Without cameras, the file has a "CameraIndexName" record but no "CameraIndexNumber" record.
    // The reader accepts this, because it looks up each of them separately.
    if (cuts.mCameras.empty()) return;
    const KWriteRecord numbers(file, "CameraIndexNumber");
    for (const KCameraCuts::KCamera& camera : cuts.mCameras) file.FieldWriteI(camera.mNumber);
}

bool HasKnownType(const KZemSkeleton* skeleton)
{
    // Relies on the order of the enum: the types from `eRoot` to `eEffector` must stay contiguous.
    // Null gives false, which covers an attribute that isn't a `KZemSkeleton`.
    return skeleton && skeleton->GetSkeletonType() >= KZemSkeleton::eRoot &&
           skeleton->GetSkeletonType() <= KZemSkeleton::eEffector;
}

void WriteLoadedContent(KZem& file, KZemNodeAttribute& attribute, RecordWriteForm& form)
{
    const KZemNode* node = attribute.GetNode();
    const KZemNodeAttribute::EAttributeType type = attribute.GetAttributeType();
    // The types handled in this switch return before the settings are checked, so they are written
    // the same way whether or not `mAttributes` is on. Geometries and camera switchers fall
    // through to the code below.
    switch (type) {
        case KZemNodeAttribute::eUnidentified:
            return;
        case KZemNodeAttribute::eNull:
            WriteFlagList(file, attribute.GetTypeFlags());
            return;
        case KZemNodeAttribute::eMarker:
            if (node) WriteTypeFlags(file, *node);
            return;
        case KZemNodeAttribute::eSkeleton:
            if (node && HasKnownType(KZemCheckedCast<KZemSkeleton>(&attribute))) WriteTypeFlags(file, *node);
            return;
        case KZemNodeAttribute::eCamera:
            if (const auto* camera = KZemCheckedCast<KZemCamera>(&attribute)) WriteCamera(file, *camera);
            return;
        case KZemNodeAttribute::eLight:
            file.FieldWriteC("TypeFlags", "Light");
            file.FieldWriteI("GeometryVersion", kGeometryVersion);
            return;
        default:
            break;
    }

    // With attributes turned off, what remains here is reduced to the type flag of a null. The
    // content of a mesh or surface is then left out of the file.
    if (!form.GetSettings().mAttributes) {
        file.FieldWriteC("TypeFlags", "Null");
    } else if (const auto* switcher = KZemCheckedCast<KZemCameraSwitcher>(&attribute)) {
        WriteCameraSwitcher(file, *switcher, form);
    } else if (auto* mesh = KZemCheckedCast<KZemMesh>(&attribute)) {
        WriteMesh(file, *mesh, form);
    } else {
        WriteSurface(file, attribute, form);
    }
}

// Reading attributes. Most of these records exist only in older files, which have no property blocks.

void ReadNull(KZem& file, KZemNull& null)
{
    if (const KReadBlock block{file, "Properties"}) Read(file, "Size", null.Size);
}

void ReadSkeleton(KZem& file, KZemSkeleton& skeleton)
{
    // `ReadNodeAttribute` sets the type from the sub-type word before it calls this function. The
    // type decides which records are looked up, and an effector has none.
    const KZemSkeleton::ESkeletonType type = skeleton.GetSkeletonType();
    if (type == KZemSkeleton::eEffector) return;
    if (type == KZemSkeleton::eLimb) Read(file, "LimbLength", skeleton.LimbLength);

    // The outer test separates files with a "Properties" record from very old ones without it. If
    // the record exists but has no block, return instead of falling back to the old layout, whose
    // size has another unit.
    if (const KReadRecord properties{file, "Properties"}) {
        const KReadBlock block(file);
        if (!block) return;
        Read(file, "Size", skeleton.Size);
        if (KTriple color; type != KZemSkeleton::eRoot && ReadTriple(file, "Color", color)) {
            skeleton.SetLimbNodeColor(KZemColor(color[0], color[1], color[2], 1.0));
        }
    } else if (type == KZemSkeleton::eLimbNode) {
        // For example, a size of 1 in the file becomes 1 * 100 = 100.
        Read(file, "Size", skeleton.Size, kOldJointSizeFactor);
    }
}

/// Reads the color of a marker from very old files, which store it as the default values of three animation
/// channels.
void ReadColorChannels(KZem& file, KZemMarker& marker)
{
    constexpr std::string_view kComponents[] = {"X", "Y", "Z"};
    // Each pass takes the next "Channel" record, and the loop skips those whose name isn't
    // "Color". The first color channel that has a block ends the search.
    while (const KReadRecord channel{file, "Channel"}) {
        if (KZemObject::StripPrefix(file.FieldReadS()) != "Color") continue;
        const KReadBlock block(file);
        if (!block) return;
        // Start from the current color, so that a component without a channel or a "Default" value
        // keeps its value.
        KTriple color = marker.mColor.Get();
        while (const KReadRecord component{file, "Channel"}) {
            const KString name = KZemObject::StripPrefix(file.FieldReadS());
            const auto* found = std::find(std::begin(kComponents), std::end(kComponents), name.Buffer());
            if (found == std::end(kComponents)) continue;
            // The position of the name in `kComponents` is the index of the color component: "Y"
            // is at position 1, so its default value goes to `color[1]`.
            double& value = color[int(found - kComponents)];
            if (const KReadBlock body{file}) value = file.FieldReadD("Default", value);
        }
        marker.mColor.Set(color);
        return;
    }
}

void ProvideReachProperty(KZemMarker& marker, const char* name, const KZemDataType& type)
{
    // `Create` returns an existing property of this name if there is one. Only a new property is
    // made animatable; an existing one, such as that of a clone, keeps its flags.
    bool wasFound = false;
    KZemProperty property = KZemProperty::Create(&marker, name, type, "", true, &wasFound);
    if (!wasFound) property.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, true);
}

/// A sub-type of "NodeAttribute" records, and the class that `ReadNodeAttribute` creates for it.
struct KSubType {
    std::string_view mWord;
    const kZemClassId* mClassId;
    /// A `KZemMarker::EType` or a `KZemSkeleton::ESkeletonType`. Unused for other classes.
    int mType = 0;
    // Passed on to `CreateOrCloneObject`. Only the row for lights sets it.
    const char* mClassHint = "";
};

// The markers and skeletons share a class across several rows and differ only in `mType`. A new
// class in this table also needs a branch in `ReadNodeAttribute` if it has records to read.
const KSubType kSubTypes[] = {
    {"Null", &KZemNull::ClassId},
    {"Light", &KZemLight::ClassId, 0, "QMARLightDefinition"},
    {"Camera", &KZemCamera::ClassId},
    {"CameraSwitcher", &KZemCameraSwitcher::ClassId},
    {"Optical", &KZemOpticalReference::ClassId},
    {"Marker", &KZemMarker::ClassId, KZemMarker::eStandard},
    {"OpticalMarker", &KZemMarker::ClassId, KZemMarker::eOptical},
    {"FKEffector", &KZemMarker::ClassId, KZemMarker::eFKEffector},
    {"IKEffector", &KZemMarker::ClassId, KZemMarker::eIKEffector},
    {"Root", &KZemSkeleton::ClassId, KZemSkeleton::eRoot},
    {"Limb", &KZemSkeleton::ClassId, KZemSkeleton::eLimb},
    {"LimbNode", &KZemSkeleton::ClassId, KZemSkeleton::eLimbNode},
    {"Effector", &KZemSkeleton::ClassId, KZemSkeleton::eEffector},
};

const KSubType* FindSubType(const char* subType)
{
    // The comparison is exact, including upper and lower case. `subType` must not be null, because
    // it is compared as a string view.
    const KSubType* row = std::find_if(std::begin(kSubTypes), std::end(kSubTypes),
                                       [subType](const KSubType& known) { return known.mWord == subType; });
    return row != std::end(kSubTypes) ? row : nullptr;
}

KZemObject* CreateOtherAttribute(const char* subType, const char* name, KZemObject* reference,
                                 RecordReadForm& form)
{
    const kZemClassId classId =
        Zem7ResolveClassId<KZemNodeAttribute>("NodeAttribute", subType, form.GetManager());
    KZemObject* made = classId ? Zem7CreateOrCloneByClassId(classId, name, reference, form) : nullptr;
    if (!made || KZemCheckedCast<KZemNodeAttribute>(made)) return made;
    // The class found for the sub-type may turn out not to be a node attribute. Destroy such an
    // object, unless it is the reference itself, which existed before this call.
    if (made != reference) made->Destroy();
    return nullptr;
}

}  // namespace

void WriteModelVersion(KZem& file)
{
    file.FieldWriteI("Version", kModelVersion);
}

void WriteModelProperties(KZemNode& node, RecordWriteForm& form)
{
    // Update first, because `WriteProperties` stores the properties as they are at that moment.
    KZemUpdatePropertiesForSave(node);
    form.WriteProperties(node);
}

void WriteModelMultiLayer(KZem& file, const KZemNode& node)
{
    file.FieldWriteB("MultiLayer", node.GetMultiLayer());
    file.FieldWriteI("MultiTake", node.GetMultiTakeMode());
}

void WriteModelShading(KZem& file, const KZemNode& node)
{
    // Only hidden nodes get this record. `ReadModelShading` takes a missing one as visible.
    if (!node.GetVisibility()) file.FieldWriteC("Hidden", "True");
    // The subtraction is unsigned, so a mode below `eWireFrame` wraps to a huge number and fails
    // the range check, just like a mode after the last letter. The second letter, F, stands for
    // `eWireFrame` + 1.
    const size_t letter = size_t(node.GetShadingMode()) - KZemNode::eWireFrame;
    if (letter < kShadingLetters.size()) file.FieldWriteCH("Shading", kShadingLetters[letter]);
}

void WriteModelCulling(KZem& file, const KZemNode& node)
{
    const auto word = size_t(node.mCullingType);
    // A value outside the table falls back to the first word, "CullingOff". `data()` can be used
    // as a C string because the table is made of literals.
    file.FieldWriteC("Culling", kCullingWords[word < std::size(kCullingWords) ? word : 0].data());
}

void WriteModelTargets(KZem& file, const KZemNode& node)
{
    if (!node.GetTarget()) return;
    WriteAimVector(file, "PostTargetRotation", node.GetPostTargetRotation());
    WriteAimVector(file, "UpTargetRotation", node.GetTargetUpVector());
}

void WriteModel(KZem& file, KZemNode& node, RecordWriteForm& form)
{
    WriteModelVersion(file);
    WriteModelProperties(node, form);
    WriteModelMultiLayer(file, node);
    WriteModelShading(file, node);
    WriteModelCulling(file, node);
    WriteModelTargets(file, node);
}

void ReadModelShading(KZem& file, KZemNode& node)
{
    // Don't set the visibility if it is already correct. `SetVisibility` would replace an inherited value
    // such as 0.5 with 1.
    const bool visible = KCompareNoCase(file.FieldReadC("Hidden", ""), "True") != 0;
    if (node.GetVisibility() != visible) node.SetVisibility(visible);

    // A missing record gives the character 0, which isn't among the letters, so `find` returns
    // `npos` and the mode becomes `eHardShading`. This matches the writer, which leaves out that
    // mode. The letter Y is at index 2 and gives `eWireFrame` + 2.
    const size_t letter = kShadingLetters.find(file.FieldReadCH("Shading", 0));
    node.SetShadingMode(letter < kShadingLetters.size()
                            ? KZemNode::EShadingMode(KZemNode::eWireFrame + letter)
                            : KZemNode::eHardShading);
}

void ReadModelCulling(KZem& file, KZemNode& node)
{
    const auto* word =
        std::find(std::begin(kCullingWords), std::end(kCullingWords), file.FieldReadC("Culling", ""));
    // The index of the word is the enum value: "CullingOnCW" gives 2. A missing or unknown word
    // turns culling off, even if a clone had another mode from its original.
    node.mCullingType = word != std::end(kCullingWords) ? KZemNode::ECullingMode(word - kCullingWords)
                                                        : KZemNode::eCullingOff;
}

void ReadModelTargets(KZem& file, KZemNode& node)
{
    // Both vectors are set even if the node had other values before, so those from a template or
    // an original don't survive.
    node.SetPostTargetRotation(ReadAimVector(file, "PostTargetRotation"));
    node.SetTargetUpVector(ReadAimVector(file, "UpTargetRotation"));
}

void ReadModelMultiLayer(KZem& file, KZemNode& node)
{
    node.SetMultiLayer(file.FieldReadB("MultiLayer", true));
    node.SetMultiTakeMode(KZemNode::EMultiTakeMode(file.FieldReadI("MultiTake", KZemNode::eOldMultiTake)));
}

void ReadModelBody(KZem& file, KZemNode& node, const std::function<void()>& readProperties)
{
    // A record without a version counts as version 100, which is below 232, so its node is marked
    // too. The flag is never cleared here.
    if (file.FieldReadI("Version", kOldestModelVersion) < kModelVersion) node.CorrectInheritType = true;
    ReadModelShading(file, node);
    ReadModelCulling(file, node);
    ReadModelTargets(file, node);
    // The callback lets a caller supply its own way to read the properties. It must run before the
    // next step, which derives the pivots and limits from them.
    readProperties();
    node.UpdatePivotsAndLimitsFromProperties();
    ReadModelMultiLayer(file, node);
}

void ReadModel(KZem& file, KZemNode& node, RecordReadForm& form)
{
    ReadModelBody(file, node, [&] { form.ReadProperties(node); });
}

void WriteTypeFlags(KZem& file, const KZemObject& object)
{
    WriteFlagList(file, object.GetTypeFlags());
}

void ReportMissingContent(const KZemNodeAttribute& attribute, RecordWriteForm& form)
{
    // This only stores the error in the form. It is up to the caller to check it and stop the
    // write.
    form.GetError().SetLastError(KZemWriter::eUnidentifiedError,
                                 KString("Unable to load the content of ") + attribute.GetName());
}

void WithLoadedContent(KZemNodeAttribute& attribute, RecordWriteForm& form,
                       const std::function<void()>& write)
{
    // `content` must stay in scope until `write` returns, since the callback uses the loaded data.
    // If loading fails, the callback isn't run, and the error in the form is the only sign of it.
    const KZemLoadedContent content(attribute);
    if (!content.IsLoaded()) return ReportMissingContent(attribute, form);
    write();
}

void WriteAttributeContent(KZem& file, KZemNodeAttribute& attribute, RecordWriteForm& form)
{
    WithLoadedContent(attribute, form, [&] { WriteLoadedContent(file, attribute, form); });
}

KAttributeRecordNames GetAttributeRecordNames(const KZemNodeAttribute& attribute)
{
    // Identified attributes use fixed record names. For `eUnidentified`, the names come from the
    // runtime class, and the class name replaces an empty sub-type so that the record still tells
    // which class it had.
    if (attribute.GetAttributeType() != KZemNodeAttribute::eUnidentified)
        return {attribute.Is(KZemGeometryBase::ClassId) ? "Geometry" : "NodeAttribute",
                attribute.GetTypeName()};
    const kZemClassId classId = attribute.GetRuntimeClassId();
    const char* subType = classId.GetZemFileSubTypeName();
    return {classId.GetZemFileTypeName(true), *subType ? subType : classId.GetName()};
}

bool IsKnownAttribute(const char* subType)
{
    return FindSubType(subType) != nullptr;
}

KZemObject* ReadNodeAttribute(KZem& file, const char* subType, const char* name, KZemObject* reference,
                              RecordReadForm& form)
{
    const KSubType* row = FindSubType(subType);
    if (!row) return CreateOtherAttribute(subType, name, reference, form);

    // With a reference, this gives a clone that already holds values. The readers below then
    // replace just the values that the file contains, apart from those that they reset to fixed
    // defaults.
    KZemObject* made = CreateOrCloneObject(*row->mClassId, name, reference, form, row->mClassHint);
    if (auto* null = KZemCheckedCast<KZemNull>(made)) {
        ReadNull(file, *null);
    } else if (auto* light = KZemCheckedCast<KZemLight>(made)) {
        ReadLight(file, *light);
    } else if (auto* camera = KZemCheckedCast<KZemCamera>(made)) {
        ReadCamera(file, *camera);
    } else if (auto* switcher = KZemCheckedCast<KZemCameraSwitcher>(made)) {
        // The cameras in the switcher are still null at this point. The form keeps the names and
        // numbers, which would otherwise be lost when this function returns.
        form.NoteCuts(*switcher, ReadCameraSwitcher(file, *switcher));
    } else if (auto* marker = KZemCheckedCast<KZemMarker>(made)) {
        // Set the type before the call below, because `ReadMarker` reads the reach values only for
        // an IK effector.
        if (marker->GetType() != row->mType) marker->SetType(KZemMarker::EType(row->mType));
        ReadMarker(file, *marker);
    } else if (auto* skeleton = KZemCheckedCast<KZemSkeleton>(made)) {
        skeleton->SetSkeletonType(KZemSkeleton::ESkeletonType(row->mType));
        ReadSkeleton(file, *skeleton);
    }
    return made;
}

void ReadCamera(KZem& file, KZemCamera& camera)
{
    Read(file, "Position", camera.Position);
    Read(file, "Up", camera.UpVector);
    Read(file, "LookAt", camera.InterestPosition);
    Read(file, "ShowInfoOnMoving", camera.ShowInfoOnMoving);
    Read(file, "ShowAudio", camera.ShowAudio);
    Read(file, "AudioColor", camera.AudioColor);
    Read(file, "CameraOrthoZoom", camera.OrthoZoom);
}

KCameraCuts ReadCameraSwitcher(KZem& file, KZemCameraSwitcher& switcher)
{
    KCameraCuts cuts;
    // Only an empty name marks a switcher that isn't the scene's own. Any other name counts as the
    // scene's, whatever it says.
    cuts.mIsOfScene = !KString(file.FieldReadC("Name", kSceneSwitcher)).IsEmpty();
    switcher.SetDefaultCameraIndex(file.FieldReadI("CameraId", 0));
    // Remove the names that a clone may have from its original. The names in the file would
    // otherwise be added after them, and no longer match the positions in `cuts`.
    switcher.ClearCameraNames();
    if (const KReadRecord names{file, "CameraIndexName"}) {
        for (int left = file.FieldReadGetRemain(); left > 0; --left) {
            cuts.mCameras.push_back({KZemObject::StripPrefix(file.FieldReadS()), 0});
            // Don't call `AddCameraName`: it would search the scene for a camera with this name. The right
            // camera may not have been read yet, so the search could find another one.
            switcher.AddCamera(cuts.mCameras.back().mName, nullptr);
        }
    }
    if (const KReadRecord numbers{file, "CameraIndexNumber"}) {
        for (KCameraCuts::KCamera& camera : cuts.mCameras) {
            // If there are fewer numbers than names, the remaining cameras keep the number 0. With
            // three names and two numbers, the third camera gets 0; surplus numbers are ignored.
            if (file.FieldReadGetRemain() > 0) camera.mNumber = file.FieldReadI();
        }
    }
    return cuts;
}

void ReadLight(KZem& file, KZemLight& light)
{
    // A missing version counts as 0, so these values are skipped for it as they are for version
    // 201. From 202 on, a missing intensity, cone angle or fog is set to 0, while a missing color
    // keeps its value.
    if (file.FieldReadI("LightTypeVersion", 0) > kLastPlainLightVersion) {
        Read(file, "Color", light.mColor);
        light.Intensity.Set(file.FieldReadD("Intensity", 0.0));
        light.ConeAngle.Set(file.FieldReadD("ConeAngle", 0.0));
        light.Fog.Set(file.FieldReadD("Fog", 0.0));
    }
    Read(file, "LightType", light.LightType);
    Read(file, "CastLight", light.CastLightOnObject);
}

void ReadMarker(KZem& file, KZemMarker& marker)
{
    bool hasProperties = false;
    if (const KReadBlock block{file, "Properties"}) {
        hasProperties = true;
        Read(file, "Look", marker.Look);
        Read(file, "Size", marker.Size);
        Read(file, "Color", marker.mColor);
        Read(file, "IKPivot", marker.IKPivot);
        // The record holds an integer, and any value other than 0 shows the label.
        if (const KReadRecord record{file, "ShowLabel"}) marker.ShowLabel.Set(file.FieldReadI() != 0);
    }
    if (!hasProperties) {
        ReadColorChannels(file, marker);
        // The search for channels has moved the read position. Reset it before the records below
        // are looked up.
        file.FieldReadResetPosition();
    }

    if (marker.GetType() != KZemMarker::eIKEffector) return;
    // An IK effector gets both reach properties even if the file has no reach records. In that
    // case they keep the values they have.
    ProvideReachProperty(marker, "IK Reach Translation", DTIKReachTranslation);
    ProvideReachProperty(marker, "IK Reach Rotation", DTIKReachRotation);
    if (const KReadRecord record{file, "IKReachTranslation"}) {
        marker.SetDefaultIKReachTranslation(file.FieldReadD());
    }
    if (const KReadRecord record{file, "IKReachRotation"})
        marker.SetDefaultIKReachRotation(file.FieldReadD());
}

}  // namespace zemsdk_vq_infra::native
