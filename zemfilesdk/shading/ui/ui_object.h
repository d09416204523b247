#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The base class of pages and widgets in descriptions of user interfaces. Their attributes, such as "id" and
/// "label", are string properties with the same names.
class ZEMSDK_API KZemUIObject : public KZemObject {
    KZEM_DECLARE_OBJECT_BASE(KZemUIObject);

public:
    /// Copies the name and all properties.
    KZemUIObject& operator=(const KZemUIObject& other);

    /// Returns the value of an attribute, or an empty string if the attribute doesn't exist.
    KString GetAttribute(const char* name) const;
    void SetAttribute(const char* name, const char* value);
};

}  // namespace zemsdk_vq_infra
