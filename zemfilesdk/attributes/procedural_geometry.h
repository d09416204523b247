#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

/// A geometry that files carry as an object type of its own. It adds nothing but its class.
class ZEMSDK_API KZemProceduralGeometry : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemProceduralGeometry);

public:
    /// Both types get copies of the control points, layers, deformers and shapes.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

protected:
    KZemProceduralGeometry& operator=(const KZemProceduralGeometry& other) = default;
};

}  // namespace zemsdk_vq_infra
