#pragma once

// The property block of files that keep an attribute in the record of its node: it holds the properties of
// both.

#include "zemfilesdk/zemioplugins/native/property_records_p.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra::native {

struct KPropertyBlockForm {
    const char* mName;
    KPropertyLayout mLayout;
};
inline constexpr KPropertyBlockForm kProperties60 = {"Properties60", {"Property", nullptr, true}};
inline constexpr KPropertyBlockForm kProperties70 = {"Properties70", {"Property", KCompareNoCase, true}};

/// Among the letters of a property that belongs to the attribute.
inline constexpr const char* kAttributeLetter = "N";

/// The next such block in either form, without "ObjectFlags". False when there is none.
bool ReadPropertyBlock(KZem& file, KZemObject& object, bool acceptsAttributeProperties, RecordReadForm& form);

/// Whether the open node tells the index of its attribute, as all but the oldest do, and no property of one.
/// The position is then the first again.
bool IsOfNodeWithoutAttribute(KZem& file);

}  // namespace zemsdk_vq_infra::native
