#pragma once

#include <vector>

namespace zemsdk_vq_infra {

class KZemVector4;

/// Triangulates a polygon with at least three corners. `triangles` receives the corners of the triangles, as
/// indices into `points`.
///
/// Uses the fixed pattern of `KTriangulation`, unless that would reverse the winding of a triangle in the
/// plane of the polygon. In that case, clips ears, which also works for holes that a bridge connects to the
/// outline. Always uses the pattern for polygons that intersect themselves or refer to missing control
/// points, and for polygons with four or five corners that aren't planar.
///
/// With both methods, each new diagonal starts at one of the entries 2, 4, 7, 10 and so on of `triangles`.
void KZemTriangulatePolygon(const KZemVector4* positions, int pointCount, const int* points, int size,
                            std::vector<int>& triangles);

}  // namespace zemsdk_vq_infra
