#pragma once

#include <memory>

#include "zemfilesdk/base/array.h"

namespace zemsdk_vq_infra {

/// What makes setting and adding edges fast. A corner stands for the side that starts at it.
struct KZemMeshSideTable {
    /// How the edge list names one pair of control points.
    struct KListing {
        int mCount;
        /// The lowest of these edges; -1 when it has to be looked for.
        int mFirstEdge;
    };

    // One for each corner.
    KArrayTemplate<int> mNext;
    KArrayTemplate<int> mPrevious;
    /// The first corner whose side joins the same two control points.
    KArrayTemplate<int> mFirstSide;
    /// Kept at the first side of each pair.
    KArrayTemplate<KListing> mListings;

    /// The corners that use control point i are `mUses[mOffsets[i]]` up to, but without,
    /// `mUses[mOffsets[i + 1]]`.
    KArrayTemplate<int> mUses;
    KArrayTemplate<int> mOffsets;
};

struct KZemMeshEdgeTables {
    /// Between `BeginAddMeshEdgeIndex` and its end.
    std::unique_ptr<KZemMeshSideTable> mSides;
    /// Between `BeginGetMeshEdgeVertices` and its end: the corner that follows each corner.
    KArrayTemplate<int> mEnds;
};

}  // namespace zemsdk_vq_infra
