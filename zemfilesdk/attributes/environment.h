#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Describes the surroundings of a scene. The class defines no properties: hosts and files add them.
class ZEMSDK_API KZemEnvironment : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemEnvironment);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Copies the names and all properties.
    KZemEnvironment& operator=(const KZemEnvironment& other);

    /// Returns the value of the property "ProvidesLighting", or false if there is no such property.
    bool ProvidesLighting() const;
};

}  // namespace zemsdk_vq_infra
