#pragma once

#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/math/vector.h"
#include "zemfilesdk/zemioplugins/hrl/hrl_groups_p.h"

namespace zemsdk_vq_infra::hrl {

struct KFace {
    int mSize = 0;
    int mColor = 0;
    std::array<int, kMaxCorners> mPoints = {};
};

/// What is gathered for one mesh, in the scene's axes and winding.
class KArrays {
public:
    /// Only ever appended to.
    std::vector<KZemVector4> mPoints;
    std::vector<KFace> mFaces;
    bool mHasColor = false;

    int Append(const KZemVector4& point);
    /// The first point that equals this one, which is appended when there is none.
    int Weld(const KZemVector4& point);

private:
    /// Among the points in the grid; -1 for none.
    int Find(const KZemVector4& point) const;
    void AddToGrid(int index);

    /// The points by the hash of their cell, in ascending order.
    std::unordered_map<uint64_t, std::vector<int>> mGrid;
    /// The points from here on were appended since the last welding, and are not in the grid.
    size_t mGridEnd = 0;
};

}  // namespace zemsdk_vq_infra::hrl
