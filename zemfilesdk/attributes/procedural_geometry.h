#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

/// A geometry that has its own class in native files. Its functions and data are those of `KZemGeometry`.
class ZEMSDK_API KZemProceduralGeometry : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemProceduralGeometry);

public:
    /// Reference clones and deep clones get copies of the control points, layers, deformers and shapes.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

protected:
    KZemProceduralGeometry& operator=(const KZemProceduralGeometry& other) = default;
};

}  // namespace zemsdk_vq_infra
