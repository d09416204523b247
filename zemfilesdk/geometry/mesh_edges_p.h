#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zemfilesdk/base/array.h"

namespace zemsdk_vq_infra {

class KZemMesh;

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

// For operations on whole meshes: these take a few steps for each corner.

/// For each corner the lowest edge that joins the two control points of its side, or -1.
std::vector<int> KZemListEdgesOfCorners(const KZemMesh& mesh);

/// For each corner the way that its side runs: twice the lowest edge between its two control points, plus 1
/// when it starts where that edge ends. -1 without such an edge.
std::vector<int64_t> KZemListCornerDirections(const KZemMesh& mesh);

/// The edge list of a mesh whose sides move or go.
struct KZemMovedEdges {
    std::vector<int> mCorners;
    /// The number that each edge had.
    std::vector<int> mOld;
};

/// `places` has for each corner the one, of `newCornerCount`, at which its side will start, or -1. An edge
/// whose side goes moves to the first that stays between its control points, and goes when there is none.
/// Entries that name no corner go on naming none.
KZemMovedEdges KZemMoveEdges(const KZemMesh& mesh, const std::vector<int>& places, int newCornerCount);

}  // namespace zemsdk_vq_infra
