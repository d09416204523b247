#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// An object whose properties contain information about other objects.
class ZEMSDK_API KZemObjectMetaData : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemObjectMetaData);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    KZemObjectMetaData& operator=(const KZemObjectMetaData& other);
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
};

}  // namespace zemsdk_vq_infra
