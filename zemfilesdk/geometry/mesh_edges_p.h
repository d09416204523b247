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
    /// The edges of the mesh that join a certain pair of control points.
    struct KListing {
        int mCount;
        /// The lowest index of these edges, or -1 if it is unknown.
        int mFirstEdge;
    };

    // `mNext`, `mPrevious`, `mFirstSide` and `mListings` have an entry for each corner. `mNext` and
    // `mPrevious` contain the adjacent corners in the polygon.
    KArrayTemplate<int> mNext;
    KArrayTemplate<int> mPrevious;
    /// The first side that joins the same two control points.
    KArrayTemplate<int> mFirstSide;
    /// Only the entries of first sides are used. Each describes the edges between the control points of that
    /// side.
    KArrayTemplate<KListing> mListings;

    /// The corners at each control point. Those at control point i are `mUses[mOffsets[i]]` to
    /// `mUses[mOffsets[i + 1] - 1]`.
    KArrayTemplate<int> mUses;
    KArrayTemplate<int> mOffsets;
};

struct KZemMeshEdgeTables {
    /// Exists between the calls of `BeginAddMeshEdgeIndex` and `EndAddMeshEdgeIndex`.
    std::unique_ptr<KZemMeshSideTable> mSides;
    /// Contains the next corner in the polygon for each corner, between the calls of
    /// `BeginGetMeshEdgeVertices` and `EndGetMeshEdgeVertices`.
    KArrayTemplate<int> mEnds;
};

// Functions for whole meshes. Their time is about proportional to the number of corners.

/// Returns for each corner the edge that joins the same control points as the side that starts at the corner.
/// If there are several, returns the lowest index, and if there is none, -1.
std::vector<int> KZemListEdgesOfCorners(const KZemMesh& mesh);

/// Returns for each corner the edge and the direction of the side that starts at the corner. The value is
/// twice the index from `KZemListEdgesOfCorners`, plus 1 if the side and the edge have opposite directions.
/// If there is no edge, the value is -1.
std::vector<int64_t> KZemListCornerDirections(const KZemMesh& mesh);

/// The edges of a mesh after its sides have been moved or removed.
struct KZemMovedEdges {
    /// The corner at which each edge starts.
    std::vector<int> mCorners;
    /// The previous index of each edge.
    std::vector<int> mOld;
};

/// Returns the edges that a mesh has after its corners have been moved or removed. For each corner, `places`
/// contains the new corner at which its side starts, or -1 if the side is removed.
///
/// The edge of a removed side moves to the first remaining side between the same control points. If there is
/// none, the edge is removed too. Edges without a valid corner stay invalid.
KZemMovedEdges KZemMoveEdges(const KZemMesh& mesh, const std::vector<int>& places, int newCornerCount);

}  // namespace zemsdk_vq_infra
