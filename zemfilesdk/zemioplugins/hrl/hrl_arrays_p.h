#pragma once

#include <array>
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
    /// Among the points in the grid; `kNone` when there is none.
    int Find(const KZemVector4& point) const;
    /// Takes in the points that were appended since the last welding.
    void UpdateGrid();

    static constexpr int kNone = -1;

    /// The points whose cells hash alike, chained in ascending order.
    struct KBucket {
        int mFirst = kNone;
        int mLast = kNone;
    };

    /// As many as a power of two.
    std::vector<KBucket> mBuckets;
    /// For each point in the grid the next one of its bucket.
    std::vector<int> mNext;
};

}  // namespace zemsdk_vq_infra::hrl
