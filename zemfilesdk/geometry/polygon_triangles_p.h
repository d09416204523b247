#pragma once

#include <vector>

namespace zemsdk_vq_infra {

class KZemVector4;

/// Triangulates a polygon with at least three corners. `triangles` receives the corners of the triangles, as
/// indices into `points`.
///
/// Uses the fixed pattern of `KTriangulation` if all of its triangles then have the same winding as the
/// polygon. Otherwise, uses ear clipping. This also works for polygons with holes, if a bridge connects each
/// hole to the outline.
///
/// Uses the fixed pattern anyway if the polygon intersects itself or refers to missing control points, if it
/// has four or five corners that aren't in a plane, or if ear clipping takes too long.
///
/// Each triangle except the last one has a side that is a new diagonal of the polygon. With both methods,
/// these diagonals are the sides that start at the entries 2, 4, 7, 10 and so on of `triangles`.
void KZemTriangulatePolygon(const KZemVector4* positions, int pointCount, const int* points, int size,
                            std::vector<int>& triangles);

}  // namespace zemsdk_vq_infra
