#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/node_attribute.h"

namespace zemsdk_vq_infra {

/// Makes its node the reference for optical markers. It has only the properties of every node attribute.
class ZEMSDK_API KZemOpticalReference : public KZemNodeAttribute {
    KZEM_DECLARE_OBJECT(KZemOpticalReference);

public:
    /// Deep clones have no name, and don't get any values of the original.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    EAttributeType GetAttributeType() const override;
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

protected:
    /// Copies nothing.
    KZemOpticalReference& operator=(const KZemOpticalReference& other);
};

}  // namespace zemsdk_vq_infra
