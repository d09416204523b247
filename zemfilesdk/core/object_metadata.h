#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Stores information about other objects in its properties.
class ZEMSDK_API KZemObjectMetaData : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemObjectMetaData);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    KZemObjectMetaData& operator=(const KZemObjectMetaData& other);
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
};

}  // namespace zemsdk_vq_infra
