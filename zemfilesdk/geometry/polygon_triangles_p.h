#pragma once

#include <vector>

namespace zemsdk_vq_infra {

class KZemVector4;

/// Triangulates a polygon with at least three corners. `triangles` receives the corners of the triangles, as
/// indices into `points`.
///
/// Uses the fixed pattern of `KTriangulation`, unless that would reverse the winding of a triangle in the
/// plane of the polygon. In that case, uses ear clipping, which also works for holes that a bridge connects
/// to the outline.
///
/// Keeps the fixed pattern if the polygon intersects itself or refers to missing control points, and if it
/// has four or five corners that aren't in a plane. Also keeps the pattern if ear clipping takes too long.
///
/// With both methods, each triangle except the last one adds a diagonal. The diagonals are the sides that
/// start at the entries 2, 4, 7, 10 and so on of `triangles`.
void KZemTriangulatePolygon(const KZemVector4* positions, int pointCount, const int* points, int size,
                            std::vector<int>& triangles);

}  // namespace zemsdk_vq_infra
