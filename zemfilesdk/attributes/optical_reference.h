#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/node_attribute.h"

namespace zemsdk_vq_infra {

/// Makes its node the reference for optical markers. The class adds no properties to those of
/// `KZemNodeAttribute`.
class ZEMSDK_API KZemOpticalReference : public KZemNodeAttribute {
    KZEM_DECLARE_OBJECT(KZemOpticalReference);

public:
    /// Deep clones have no name, and their properties have the default values.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    EAttributeType GetAttributeType() const override;
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

protected:
    /// Copies nothing.
    KZemOpticalReference& operator=(const KZemOpticalReference& other);
};

}  // namespace zemsdk_vq_infra
