#pragma once

// Reads the property blocks of files in which the record of a node also contains the attribute of the node.
// Such a block contains the properties of both.

#include "zemfilesdk/zemioplugins/native/property_records_p.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra::native {

struct KPropertyBlockForm {
    const char* mName;
    KPropertyLayout mLayout;
};
inline constexpr KPropertyBlockForm kProperties60 = {"Properties60", {"Property", nullptr, true}};
inline constexpr KPropertyBlockForm kProperties70 = {"Properties70", {"Property", KCompareNoCase, true}};

/// Marks properties that belong to the attribute of a node. This letter stands after those of the property's
/// flags.
inline constexpr const char* kAttributeLetter = "N";

/// Reads the next block "Properties70" or "Properties60". Returns false if there is none. If
/// `acceptsAttributeProperties` is false, ignores properties that are marked with `kAttributeLetter`. Doesn't
/// read the record "ObjectFlags", which follows the block.
bool ReadPropertyBlock(KZem& file, KZemObject& object, bool acceptsAttributeProperties, RecordReadForm& form);

/// Whether the open "Model" record belongs to a node without an attribute. If so, its block contains the
/// property "DefaultAttributeIndex", but no properties that are marked with `kAttributeLetter`. Returns false
/// for very old files, which don't contain this index. Resets the read position to the first nested record.
bool IsOfNodeWithoutAttribute(KZem& file);

}  // namespace zemsdk_vq_infra::native
