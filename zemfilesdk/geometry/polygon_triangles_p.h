#pragma once

#include <vector>

namespace zemsdk_vq_infra {

class KZemVector4;

/// Triangulates a polygon with at least three corners. `triangles` receives the corners of the triangles, as
/// indices into `points`.
///
/// Divides the polygon in the fixed pattern of `KTriangulation`. If some of these triangles would have the
/// opposite winding to the polygon, tries ear clipping instead. This also works for polygons with holes, if a
/// bridge connects each hole to the outline. Keeps the fixed pattern in these cases:
///
/// - The polygon intersects itself, or refers to missing control points.
/// - The polygon has four or five corners that aren't in a plane.
/// - Ear clipping would take too long.
///
/// Each triangle except the last one has a side that is a new diagonal of the polygon. In the first triangle,
/// the diagonal starts at the third corner, `triangles[2]`. In the other triangles, it starts at the second
/// corner: `triangles[4]`, `triangles[7]` and so on.
void KZemTriangulatePolygon(const KZemVector4* positions, int pointCount, const int* points, int size,
                            std::vector<int>& triangles);

}  // namespace zemsdk_vq_infra
