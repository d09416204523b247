#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/node_attribute.h"

namespace zemsdk_vq_infra {

/// Makes its node the reference of optical markers. It has no data of its own.
class ZEMSDK_API KZemOpticalReference : public KZemNodeAttribute {
    KZEM_DECLARE_OBJECT(KZemOpticalReference);

public:
    /// A deep clone is a new, unnamed reference.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    EAttributeType GetAttributeType() const override;
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

protected:
    /// Copies nothing.
    KZemOpticalReference& operator=(const KZemOpticalReference& other);
};

}  // namespace zemsdk_vq_infra
