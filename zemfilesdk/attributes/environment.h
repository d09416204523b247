#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Describes the surroundings of a scene, in the properties that a file or the host gives it.
class ZEMSDK_API KZemEnvironment : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemEnvironment);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Copies the names and all properties.
    KZemEnvironment& operator=(const KZemEnvironment& other);

    /// The value of the property "ProvidesLighting"; false when there is none.
    bool ProvidesLighting() const;
};

}  // namespace zemsdk_vq_infra
