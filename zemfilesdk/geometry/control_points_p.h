#pragma once

// Helper functions for the control points of meshes, curves, surfaces and patches.

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>

#include "zemfilesdk/geometry/geometry_base.h"

namespace zemsdk_vq_infra {

/// Whether all `size` entries of `points` are valid indices of control points.
inline bool KZemHasAllPoints(const int* points, int size, int pointCount)
{
    return std::all_of(points, points + size,
                       [pointCount](int point) { return point >= 0 && point < pointCount; });
}

inline bool KZemHasAllPoints(const KArrayTemplate<int>& points, int pointCount)
{
    return KZemHasAllPoints(points.GetArray(), points.GetCount(), pointCount);
}

inline bool IsGridSize(int uCount, int vCount)
{
    return uCount >= 0 && vCount >= 0 && int64_t(uCount) * vCount <= INT_MAX;
}

/// Replaces the control points of the geometry with a new grid of `uCount` × `vCount`. If a count is negative
/// or the grid would be too large, sets both counts to 0.
inline void InitGrid(KZemGeometryBase& geometry, int& uCount, int& vCount)
{
    if (!IsGridSize(uCount, vCount)) uCount = vCount = 0;
    geometry.InitControlPoints(uCount * vCount);
}

inline bool HasWeightOtherThanOne(const KZemGeometryBase& geometry)
{
    constexpr double kTolerance = 1e-6;
    const KZemVector4* points = geometry.GetControlPoints();
    return std::any_of(points, points + geometry.GetControlPointsCount(),
                       [](const KZemVector4& point) { return !(std::abs(point.w - 1) <= kTolerance); });
}

}  // namespace zemsdk_vq_infra
