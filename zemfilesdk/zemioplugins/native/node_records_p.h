#pragma once

// Reads and writes the records of nodes and node attributes.

#include <functional>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemCamera;
class KZemCameraSwitcher;
class KZemLight;
class KZemMarker;
class KZemNodeAttribute;

namespace native {

/// `WriteModel` and `ReadModel` write and read the content of a "Model" record, including the properties of
/// the node.
void WriteModel(KZem& file, KZemNode& node, RecordWriteForm& form);
void ReadModel(KZem& file, KZemNode& node, RecordReadForm& form);

/// Does the same as `ReadModel`, but calls `readProperties` to read the properties of the node.
void ReadModelBody(KZem& file, KZemNode& node, const std::function<void()>& readProperties);

// The steps of `WriteModel` and `ReadModelBody`.

void WriteModelVersion(KZem& file);
/// Copies the pivots and limits of the node into its properties, and writes the properties.
void WriteModelProperties(KZemNode& node, RecordWriteForm& form);
void WriteModelMultiLayer(KZem& file, const KZemNode& node);
void WriteModelShading(KZem& file, const KZemNode& node);
void WriteModelCulling(KZem& file, const KZemNode& node);
/// Writes the post-target rotation and the target up vector. Does nothing if the node has no target.
void WriteModelTargets(KZem& file, const KZemNode& node);
void ReadModelShading(KZem& file, KZemNode& node);
void ReadModelCulling(KZem& file, KZemNode& node);
void ReadModelTargets(KZem& file, KZemNode& node);
void ReadModelMultiLayer(KZem& file, KZemNode& node);

/// Writes the record "TypeFlags" with the type flags of the object.
void WriteTypeFlags(KZem& file, const KZemObject& object);

/// Reports that the attribute can't be written, because its content can't be loaded.
void ReportMissingContent(const KZemNodeAttribute& attribute, RecordWriteForm& form);

/// Loads the content of the attribute into memory, calls `write`, and unloads the content again if it wasn't
/// loaded before. If the content can't be loaded, calls `ReportMissingContent` instead of `write`.
void WithLoadedContent(KZemNodeAttribute& attribute, RecordWriteForm& form,
                       const std::function<void()>& write);

/// Writes the content of an attribute's record, except for the properties. Loads the content of the attribute
/// into memory temporarily if necessary. If the export option "Model" is off, replaces geometries and camera
/// switchers with the content of a `KZemNull`.
void WriteAttributeContent(KZem& file, KZemNodeAttribute& attribute, RecordWriteForm& form);

/// The type name and the sub-type in the header of an attribute's record.
struct KAttributeRecordNames {
    KString mTypeName;
    KString mSubType;
};
KAttributeRecordNames GetAttributeRecordNames(const KZemNodeAttribute& attribute);

/// Whether `ReadNodeAttribute` uses a fixed class for the sub-type, such as `KZemCamera` for "Camera". For
/// other sub-types, `ReadNodeAttribute` calls `ResolveClassId` to find or register a class.
bool IsKnownAttribute(const char* subType);

/// Creates the attribute of a "NodeAttribute" record, and reads everything except for the properties. The
/// caller must read the properties afterwards. The sub-type determines the class.
///
/// If `reference` isn't null, tries to create the attribute as a reference clone of `reference`. Returns null
/// if the attribute can't be created.
KZemObject* ReadNodeAttribute(KZem& file, const char* subType, const char* name, KZemObject* reference,
                              RecordReadForm& form);

// `ReadNodeAttribute` calls these functions for cameras, lights, markers and camera switchers.

void ReadCamera(KZem& file, KZemCamera& camera);
void ReadLight(KZem& file, KZemLight& light);
/// Reads the content of a marker. Call `KZemMarker::SetType` first: IK effectors have additional records,
/// which are ignored for other types.
void ReadMarker(KZem& file, KZemMarker& marker);
/// Reads a camera switcher from the open block, which belongs to the attribute's record or to the section
/// "Switcher". Returns the names and numbers of the cameras. Readers use them to find the cameras after the
/// whole scene has been read.
KCameraCuts ReadCameraSwitcher(KZem& file, KZemCameraSwitcher& switcher);

}  // namespace native
}  // namespace zemsdk_vq_infra
