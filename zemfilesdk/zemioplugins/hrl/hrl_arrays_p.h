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

/// The points and faces from which a mesh is created. They use the axes and the winding order of the scene.
class KArrays {
public:
    /// Only append points. If existing points are changed or removed, `Weld` returns wrong results.
    std::vector<KZemVector4> mPoints;
    std::vector<KFace> mFaces;
    bool mHasColor = false;

    int Append(const KZemVector4& point);
    /// Returns the index of the first point that is equal to `point`. If there is none, appends `point` and
    /// returns its index.
    int Weld(const KZemVector4& point);

private:
    /// Returns the index of the first point in the grid that is equal to `point`, or `kNone`.
    int Find(const KZemVector4& point) const;
    /// Adds new points to the grid: those that were appended to `mPoints` since the last call.
    void UpdateGrid();

    static constexpr int kNone = -1;

    /// A bucket of the hash table. Its points form a linked list, sorted by index. `mNext` contains the
    /// links.
    struct KBucket {
        int mFirst = kNone;
        int mLast = kNone;
    };

    /// A grid of cells in space, which speeds up `Find`. It is stored as a hash table: the hash of a cell
    /// selects the bucket that contains the cell's points. The number of buckets is a power of two.
    std::vector<KBucket> mBuckets;
    /// For each point in the grid, the index of the next point in the same bucket, or `kNone`.
    std::vector<int> mNext;
};

}  // namespace zemsdk_vq_infra::hrl
