#pragma once

// Which way polygons face, and what becomes of normals, tangents and binormals when their points move.

#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_remap_p.h"
#include "zemfilesdk/math/affine_matrix.h"

namespace zemsdk_vq_infra {

/// Twice as long as the polygon is large, on the side from which its corners run counter-clockwise. Each of
/// `points` must be there.
KZemVector4 KZemComputePolygonNormal(const KZemVector4* positions, const int* points, int size);

/// Whether polygons face the other way once their points have gone through it. What it flattens doesn't.
ZEMSDK_API bool KZemReversesWinding(const KZemXMatrix& transform);

/// The normal of what the transform makes of the surface, with its length and w kept. A mirror keeps the
/// outside outside.
ZEMSDK_API KZemVector4 KZemTransformNormal(const KZemXMatrix& transform, const KZemVector4& normal);

/// The same for a direction of any kind: tangents and binormals follow the points that they lead to.
KZemVector4 KZemTransformDirection(KZemLayerElement::ELayerElementType type, const KZemXMatrix& transform,
                                   const KZemVector4& direction);

struct KZemDirections {
    KZemLayerElement::ELayerElementType mType;
    KZemLayerElementArrayTemplate<KZemVector4>* mArray;
};

/// The normals, tangents and binormals of all layers, those of each element once.
std::vector<KZemDirections> KZemListDirections(const KZemLayerContainer& container);

}  // namespace zemsdk_vq_infra
