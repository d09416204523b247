#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zemfilesdk/base/array.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// Tables that make it fast to find, set and add edges. A side of a polygon is identified by the corner at
/// which it starts.
struct KZemMeshSideTable {
    /// Describes the edges between two control points. The edge list of a mesh can contain several.
    struct KListing {
        int mCount;
        /// The lowest index of an edge between the control points, or -1 if it is unknown.
        int mFirstEdge;
    };

    // `mNext`, `mPrevious`, `mFirstSide` and `mListings` have an entry for each corner. `mNext` and
    // `mPrevious` contain the adjacent corners in the polygon.
    KArrayTemplate<int> mNext;
    KArrayTemplate<int> mPrevious;
    /// For each side, the first side that joins the same two control points.
    KArrayTemplate<int> mFirstSide;
    /// Describes the edges between the control points of each side that is in `mFirstSide`. The entries of
    /// other sides are unused.
    KArrayTemplate<KListing> mListings;

    /// `mUses` contains the corners, grouped by their control points. The corners at control point i are
    /// `mUses[mOffsets[i]]` to `mUses[mOffsets[i + 1] - 1]`.
    KArrayTemplate<int> mUses;
    KArrayTemplate<int> mOffsets;
};

struct KZemMeshEdgeTables {
    /// Exists only between the calls of `BeginAddMeshEdgeIndex` and `EndAddMeshEdgeIndex`.
    std::unique_ptr<KZemMeshSideTable> mSides;
    /// For each corner, the next corner in the polygon. Empty except between the calls of
    /// `BeginGetMeshEdgeVertices` and `EndGetMeshEdgeVertices`.
    KArrayTemplate<int> mEnds;
};

// Functions for whole meshes. Their time is about proportional to the number of corners.

/// Returns for each corner the edge between the same control points as the side that starts at the corner.
/// The result is the lowest index if there are several edges, and -1 if there is none.
std::vector<int> KZemListEdgesOfCorners(const KZemMesh& mesh);

/// Returns for each corner a number that identifies the edge and the direction of the side that starts there.
/// The number is twice the index from `KZemListEdgesOfCorners`, plus 1 if the side and the edge have opposite
/// directions. It is -1 if there is no edge.
std::vector<int64_t> KZemListCornerDirections(const KZemMesh& mesh);

/// The edges of a mesh after an edit that moves or removes sides.
struct KZemMovedEdges {
    /// The corner at which each edge starts.
    std::vector<int> mCorners;
    /// The previous index of each edge.
    std::vector<int> mOld;
};

/// Returns the edges that a mesh will have after an edit that moves or removes corners. `mesh` must still be
/// in the state before the edit. For each corner of `mesh`, `places` contains the new corner at which its
/// side will start, or -1 if the side will be removed. `newCornerCount` is the number of corners after the
/// edit.
///
/// If a side is removed, its edge moves to the first remaining side between the same control points. If there
/// is none, the edge is removed too. Edges without a valid corner stay invalid.
KZemMovedEdges KZemMoveEdges(const KZemMesh& mesh, const std::vector<int>& places, int newCornerCount);

}  // namespace zemsdk_vq_infra
