#pragma once

// The bodies of nodes and of their attributes.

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

/// The body of a "Model" record, with its property block.
void WriteModel(KZem& file, KZemNode& node, RecordWriteForm& form);
void ReadModel(KZem& file, KZemNode& node, RecordReadForm& form);

/// The same with another way to the property block.
void ReadModelBody(KZem& file, KZemNode& node, const std::function<void()>& readProperties);

// The steps of these. The pivots and limits of a node go into its properties before they are written.

void WriteModelVersion(KZem& file);
void WriteModelProperties(KZemNode& node, RecordWriteForm& form);
void WriteModelMultiLayer(KZem& file, const KZemNode& node);
void WriteModelShading(KZem& file, const KZemNode& node);
void WriteModelCulling(KZem& file, const KZemNode& node);
/// Nothing for a node that doesn't aim.
void WriteModelTargets(KZem& file, const KZemNode& node);
void ReadModelShading(KZem& file, KZemNode& node);
void ReadModelCulling(KZem& file, KZemNode& node);
void ReadModelTargets(KZem& file, KZemNode& node);
void ReadModelMultiLayer(KZem& file, KZemNode& node);

/// The record "TypeFlags" with those of the object.
void WriteTypeFlags(KZem& file, const KZemObject& object);

/// A failure of the write.
void ReportMissingContent(const KZemNodeAttribute& attribute, RecordWriteForm& form);

/// Loads content that isn't in memory for the time of `write`. Content that can't be loaded is an error of
/// the writer, and nothing is written.
void WithLoadedContent(KZemNodeAttribute& attribute, RecordWriteForm& form,
                       const std::function<void()>& write);

/// What follows the property block of an attribute, by its type; a geometry goes on to its own body
/// (`WriteMesh`). It stands within `WithLoadedContent`. Without the export option "Model", geometry goes out
/// as nulls.
void WriteAttributeContent(KZem& file, KZemNodeAttribute& attribute, RecordWriteForm& form);

/// What the record of an attribute that has one of its own is called, and its sub-type.
struct KAttributeRecordNames {
    KString mTypeName;
    KString mSubType;
};
KAttributeRecordNames GetAttributeRecordNames(const KZemNodeAttribute& attribute);

/// Whether the sub-type is that of a class which `ReadNodeAttribute` knows a body for.
bool IsKnownAttribute(const char* subType);

/// Makes the attribute of a "NodeAttribute" record by its sub-type, applies the template and reads the body;
/// null when nothing could be made. The caller reads the property block afterwards.
KZemObject* ReadNodeAttribute(KZem& file, const char* subType, const char* name, KZemObject* reference,
                              RecordReadForm& form);

// The bodies that `ReadNodeAttribute` chooses from.

void ReadCamera(KZem& file, KZemCamera& camera);
void ReadLight(KZem& file, KZemLight& light);
/// The marker has its type.
void ReadMarker(KZem& file, KZemMarker& marker);
/// The records of the open block: that of an attribute, or the section "Switcher".
KCameraCuts ReadCameraSwitcher(KZem& file, KZemCameraSwitcher& switcher);

}  // namespace native
}  // namespace zemsdk_vq_infra
