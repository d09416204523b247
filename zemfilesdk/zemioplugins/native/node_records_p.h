#pragma once

// The bodies of nodes and of their attributes.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemCameraSwitcher;
class KZemNodeAttribute;

namespace native {

/// The body of a "Model" record, with its property block.
void WriteModel(KZem& file, KZemNode& node, RecordWriteForm& form);
void ReadModel(KZem& file, KZemNode& node, RecordReadForm& form);

/// What follows the property block of an attribute, by its type; a geometry goes on to its own body
/// (`WriteMesh`). Loads content that isn't in memory, and unloads only that.
void WriteAttributeContent(KZem& file, KZemNodeAttribute& attribute, RecordWriteForm& form);

/// Makes the attribute of a "NodeAttribute" record by its sub-type, applies the template and reads the body;
/// null when nothing could be made. The caller reads the property block afterwards.
KZemObject* ReadNodeAttribute(KZem& file, const char* subType, const char* name, KZemObject* reference,
                              RecordReadForm& form);

/// The records of the open block: that of an attribute, or the section "Switcher".
void ReadCameraSwitcher(KZem& file, KZemCameraSwitcher& switcher);

}  // namespace native
}  // namespace zemsdk_vq_infra
