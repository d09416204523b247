#pragma once

#include <vector>

namespace zemsdk_vq_infra {

class KZemVector4;

/// Cuts a polygon of three or more corners into triangles, and gives the numbers of their corners.
///
/// They follow the pattern of `KTriangulation`, unless that turns a triangle over, seen from the polygon's
/// own plane. Then ears are cut, also around holes that a bridge joins to the outline. These keep the pattern
/// all the same: polygons that cross themselves, those of four or five corners that lie in no plane, and
/// those with a control point that isn't there.
///
/// Either way the diagonals first come up at the places 2, 4, 7, 10 and so on of the list.
void KZemTriangulatePolygon(const KZemVector4* positions, int pointCount, const int* points, int size,
                            std::vector<int>& triangles);

}  // namespace zemsdk_vq_infra
