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
    /// Describes the edges that join a certain pair of control points. A mesh can have several such edges.
    struct KListing {
        int mCount;
        /// The lowest index of an edge between the two control points, or -1 if it is unknown.
        int mFirstEdge;
    };

    // `mNext`, `mPrevious`, `mFirstSide` and `mListings` have an entry for each corner. `mNext` and
    // `mPrevious` contain the next and the previous corner in the same polygon.
    KArrayTemplate<int> mNext;
    KArrayTemplate<int> mPrevious;
    /// For each side, the first side that joins the same two control points.
    KArrayTemplate<int> mFirstSide;
    /// For each side that occurs in `mFirstSide`, the edges between its two control points. The entries of
    /// other sides are unused.
    KArrayTemplate<KListing> mListings;

    /// `mUses` contains the corners, grouped by their control points. The corners at control point i are
    /// `mUses[mOffsets[i]]` to `mUses[mOffsets[i + 1] - 1]`.
    KArrayTemplate<int> mUses;
    KArrayTemplate<int> mOffsets;
};

struct KZemMeshEdgeTables {
    /// Makes it fast to find, set and add edges. Exists only between the calls of `BeginAddMeshEdgeIndex` and
    /// `EndAddMeshEdgeIndex`.
    std::unique_ptr<KZemMeshSideTable> mSides;
    /// For each corner, the next corner in the polygon. Empty except between the calls of
    /// `BeginGetMeshEdgeVertices` and `EndGetMeshEdgeVertices`.
    KArrayTemplate<int> mEnds;
};

// Functions for whole meshes. Their time is about proportional to the number of corners.

/// Returns an edge for each corner: the one that joins the same two control points as the side that starts at
/// the corner. Returns the lowest index if there are several such edges, and -1 if there is none.
std::vector<int> KZemListEdgesOfCorners(const KZemMesh& mesh);

/// Returns a number for each corner that identifies the edge of the side that starts there, and the direction
/// of the side. The number is twice the edge's index from `KZemListEdgesOfCorners`, plus 1 if the side and
/// the edge have opposite directions. It is -1 if there is no edge.
std::vector<int64_t> KZemListCornerDirections(const KZemMesh& mesh);

/// The edges of a mesh after an edit that moves or removes sides.
struct KZemMovedEdges {
    /// The corner at which each edge starts.
    std::vector<int> mCorners;
    /// The index that each edge had before the edit.
    std::vector<int> mOld;
};

/// Returns the edges that a mesh will have after an edit that moves or removes corners. Call this before the
/// edit changes `mesh`. For each corner of `mesh`, `newStarts` contains the new corner at which its side will
/// start, or -1 if the side will be removed. `newCornerCount` is the number of corners after the edit.
///
/// If a side is removed, its edge moves to the first remaining side between the same control points. If no
/// such side remains, the edge is removed too. Edges that start at a missing corner are kept, but stay
/// invalid.
KZemMovedEdges KZemMoveEdges(const KZemMesh& mesh, const std::vector<int>& newStarts, int newCornerCount);

}  // namespace zemsdk_vq_infra
