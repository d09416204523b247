#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Describes the exposure of rendered images. The class defines no properties: hosts and files add them.
class ZEMSDK_API KZemExposureControl : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemExposureControl);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Copies the names, but not the properties.
    KZemExposureControl& operator=(const KZemExposureControl& other) = default;
};

}  // namespace zemsdk_vq_infra
