#pragma once

// The orientation of polygons, and the transformation of normals, tangents and binormals.

#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_remap_p.h"
#include "zemfilesdk/math/affine_matrix.h"

namespace zemsdk_vq_infra {

/// Returns the normal of a polygon. It points to the side from which the corners are counter-clockwise, and
/// its length is twice the area of the polygon. All `points` must be valid indices of `positions`.
KZemVector4 KZemComputePolygonNormal(const KZemVector4* positions, const int* points, int size);

/// Whether the matrix reverses the winding of polygons, as a negative scaling does. Returns false if the
/// matrix flattens polygons, as a scaling by 0 does.
ZEMSDK_API bool KZemReversesWinding(const KZemXMatrix& transform);

/// Transforms a normal so that it is perpendicular to the transformed surface. Keeps the length and the w of
/// the normal. A normal that points outwards still points outwards after a negative scaling.
ZEMSDK_API KZemVector4 KZemTransformNormal(const KZemXMatrix& transform, const KZemVector4& normal);

/// Transforms a normal, tangent or binormal, depending on `type`. Normals stay perpendicular to the surface,
/// as in `KZemTransformNormal`. Tangents and binormals are transformed like the difference between two
/// points. Keeps the length and the w of `direction`.
KZemVector4 KZemTransformDirection(KZemLayerElement::ELayerElementType type, const KZemXMatrix& transform,
                                   const KZemVector4& direction);

struct KZemDirections {
    KZemLayerElement::ELayerElementType mType;
    KZemLayerElementArrayTemplate<KZemVector4>* mArray;
};

/// Lists the normals, tangents and binormals of all layers. An element that several layers share is listed
/// once.
std::vector<KZemDirections> KZemListDirections(const KZemLayerContainer& container);

}  // namespace zemsdk_vq_infra
