#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// What descriptions of user interfaces consist of. Its attributes, such as "id" and "label", are string
/// properties of those names.
class ZEMSDK_API KZemUIObject : public KZemObject {
    KZEM_DECLARE_OBJECT_BASE(KZemUIObject);

public:
    /// Copies the names and all properties.
    KZemUIObject& operator=(const KZemUIObject& other);

    /// Empty when there is no such attribute.
    KString GetAttribute(const char* name) const;
    void SetAttribute(const char* name, const char* value);
};

}  // namespace zemsdk_vq_infra
