#pragma once

#include "zemfilesdk/attributes/constraint.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A constraint of a type that the host defines. The host adds the properties that it needs.
class ZEMSDK_API KZemConstraintCustom : public KZemConstraint {
    KZEM_DECLARE_OBJECT(KZemConstraintCustom);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    KZemConstraintCustom& operator=(const KZemConstraintCustom& other) = default;

    KString GetTypeName() const override;
    EConstraintType GetConstraintType() const override;
};

}  // namespace zemsdk_vq_infra
