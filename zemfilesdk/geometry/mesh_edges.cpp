// The edges of a mesh, and the creases of its edges and control points.

#include <algorithm>
#include <climits>
#include <cstdint>
#include <new>
#include <numeric>
#include <utility>
#include <vector>

#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/mesh_edges_p.h"

namespace zemsdk_vq_infra {

namespace {

using KPolygon = KZemMesh::KPolygon;

bool IsValidIndex(int index, int count)
{
    return index >= 0 && index < count;
}

/// Returns the first corner for which `action(corner, next)` returns true, or -1 if there is none. `next` is
/// the next corner of the same polygon, so the two corners are the ends of a side.
template <class Action>
int FindSideWhere(const KZemMesh& mesh, Action action)
{
    for (int i = 0, count = mesh.mPolygons.GetCount(); i < count; ++i) {
        const int first = mesh.mPolygons[i].mStart;
        const int end = first + mesh.mPolygons[i].mSize;
        for (int corner = first; corner < end; ++corner) {
            if (action(corner, corner + 1 < end ? corner + 1 : first)) return corner;
        }
    }
    return -1;
}

template <class Action>
void ForEachSide(const KZemMesh& mesh, Action action)
{
    FindSideWhere(mesh, [&](int corner, int next) {
        action(corner, next);
        return false;
    });
}

void ListNextCorners(const KZemMesh& mesh, KArrayTemplate<int>& list)
{
    list.SetCount(mesh.GetPolygonVertexCount());
    std::iota(list.GetArray(), list.GetArray() + list.GetCount(), 0);
    ForEachSide(mesh, [&](int corner, int next) { list[corner] = next; });
}

/// Returns the polygon that contains a corner, or -1 if there is none.
int FindPolygonOfCorner(const KZemMesh& mesh, int corner)
{
    if (corner < 0) return -1;
    const KPolygon* polygons = mesh.mPolygons.GetArray();
    const KPolygon* next =
        std::upper_bound(polygons, polygons + mesh.mPolygons.GetCount(), KPolygon{corner, 0, -1},
                         [](const KPolygon& key, const KPolygon& polygon) {
                             return KZemMesh::PolygonIndexCompare(&key, &polygon) < 0;
                         });
    const auto hasCorner = [corner](const KPolygon& polygon) {
        return IsValidIndex(corner - polygon.mStart, polygon.mSize);
    };
    if (next != polygons && hasCorner(next[-1])) return int(next - polygons) - 1;
    if (corner >= mesh.GetPolygonVertexCount()) return -1;
    // If a host has changed the order of the polygons, the binary search can miss the polygon. So check each
    // polygon.
    const KPolygon* const end = polygons + mesh.mPolygons.GetCount();
    const KPolygon* const found = std::find_if(polygons, end, hasCorner);
    return found == end ? -1 : int(found - polygons);
}

/// Returns the next corner in the polygon, or -1 if `corner` is out of range. Returns `corner` itself if it
/// isn't in any polygon, for example because a host has removed its polygon from `mPolygons`.
int FindNextCorner(const KZemMesh& mesh, int corner)
{
    const int index = FindPolygonOfCorner(mesh, corner);
    if (index < 0) return IsValidIndex(corner, mesh.GetPolygonVertexCount()) ? corner : -1;
    const KPolygon& polygon = mesh.mPolygons[index];
    return corner + 1 < polygon.mStart + polygon.mSize ? corner + 1 : polygon.mStart;
}

/// Groups the sides of a mesh by the two control points that they join. First calls `prepare(count)` with the
/// number of groups. Then calls `action(corner, first)` for each side. The side starts at `corner`, and the
/// first side of its group starts at `first`. Calls neither function if there are no corners.
///
/// Each side is put into the bucket of its control point with the lower index. Within a bucket, the sides are
/// compared by their other control point. This is fast even if thousands of sides meet at one control point.
template <class Prepare, class Action>
void MatchSides(const KZemMesh& mesh, Prepare prepare, Action action)
{
    const int cornerCount = mesh.GetPolygonVertexCount();
    if (cornerCount == 0) return;
    const int* points = mesh.mPolygonVertices.GetArray();

    // The arrays below have an entry for each control point. Corners can refer to missing control points, so
    // an index can be negative or very large. In that case, replace each index with its rank: its position in
    // the sorted list of all indices.
    const auto [lowest, highest] = std::minmax_element(points, points + cornerCount);
    size_t pointCount = size_t(*highest) + 1;
    std::vector<int> ranks;
    if (*lowest < 0 || *highest / 4 > cornerCount) {
        std::vector<int> sorted(points, points + cornerCount);
        std::sort(sorted.begin(), sorted.end());
        ranks.reserve(cornerCount);
        for (int i = 0; i < cornerCount; ++i)
            ranks.push_back(int(std::lower_bound(sorted.begin(), sorted.end(), points[i]) - sorted.begin()));
        points = ranks.data();
        pointCount = cornerCount;
    }

    const auto lowerPoint = [&](int corner, int next) {
        return size_t(std::min(points[corner], points[next]));
    };
    // Sort the sides into buckets. At first, `offsets[i]` is the index in `sides` at which bucket i starts.
    // Adding a side to the bucket increments this index, so that it finally is the end of the bucket.
    std::vector<int> offsets(pointCount + 1);
    ForEachSide(mesh, [&](int corner, int next) { ++offsets[lowerPoint(corner, next) + 1]; });
    std::partial_sum(offsets.begin(), offsets.end(), offsets.begin());

    // `sides` is reused for three kinds of data, because allocating an array for each would take longer than
    // the calculation. First, it contains the higher control point index of each side.
    const std::unique_ptr<int[]> sides(new int[cornerCount]);
    ForEachSide(mesh, [&](int corner, int next) {
        sides[offsets[lowerPoint(corner, next)]++] = std::max(points[corner], points[next]);
    });

    // Next, replace the entry of each side by an index in `sides`: that of the first side between the same
    // control points.
    std::vector<int> seenAt(pointCount, -1);
    int index = 0, pairCount = 0;
    for (size_t lower = 0; lower < pointCount; ++lower) {
        const int bucketStart = index;
        for (const int end = std::exchange(offsets[lower], bucketStart); index < end; ++index) {
            int& first = seenAt[sides[index]];
            if (first < bucketStart) {
                first = index;
                ++pairCount;
            }
            sides[index] = first;
        }
    }
    prepare(pairCount);

    // Finally, if a side is the first one between its control points, replace its entry by the corner at
    // which it starts. Later sides between the same control points find the corner there.
    ForEachSide(mesh, [&](int corner, int next) {
        const int own = offsets[lowerPoint(corner, next)]++;
        const int first = sides[own];
        if (first == own) sides[own] = corner;
        action(corner, sides[first]);
    });
}

/// Returns the table of sides, or null if it doesn't exist or is outdated. It is outdated if the number of
/// corners or control points has changed since it was created.
KZemMeshSideTable* GetSideTable(const KZemMesh& mesh, const KZemMeshEdgeTables& tables)
{
    KZemMeshSideTable* table = tables.mSides.get();
    const bool isCurrent = table && table->mNext.GetCount() == mesh.GetPolygonVertexCount() &&
                           table->mOffsets.GetCount() - 1 == mesh.GetControlPointsCount();
    return isCurrent ? table : nullptr;
}

void List(KZemMeshSideTable* table, int edge, int corner)
{
    if (!table || !IsValidIndex(corner, table->mFirstSide.GetCount())) return;
    KZemMeshSideTable::KListing& listing = table->mListings[table->mFirstSide[corner]];
    if (listing.mCount++ == 0 || edge < listing.mFirstEdge) listing.mFirstEdge = edge;
}

void Unlist(KZemMeshSideTable* table, int edge, int corner)
{
    if (!table || !IsValidIndex(corner, table->mFirstSide.GetCount())) return;
    KZemMeshSideTable::KListing& listing = table->mListings[table->mFirstSide[corner]];
    --listing.mCount;
    if (listing.mFirstEdge == edge) listing.mFirstEdge = -1;
}

/// Returns the corner at which a side between two control points starts, or -1 if there is none. The side can
/// lead from `start` to `end` or from `end` to `start`. The two control points must exist.
///
/// If there are several such sides, compares their corners at the control point `start`, and chooses the side
/// whose corner has the lowest index. If two sides share this corner, chooses the side that ends there.
int FindSide(const KZemMesh& mesh, const KZemMeshSideTable& table, int start, int end)
{
    const int* offsets = table.mOffsets.GetArray();
    const int* points = mesh.mPolygonVertices.GetArray();

    // Each side between the two control points has a corner at both of them, so it is enough to search the
    // corners at one. Choose the control point with fewer corners, since the center of a fan can have
    // thousands.
    const int rarer = offsets[start + 1] - offsets[start] <= offsets[end + 1] - offsets[end] ? start : end;
    int found = -1;
    int64_t foundRank = INT64_MAX;
    const auto consider = [&](int side, int use, bool leaves) {
        const int64_t rank = int64_t(use) * 2 + leaves;
        if (rank >= foundRank) return;
        found = side;
        foundRank = rank;
    };
    for (int i = offsets[rarer]; i < offsets[rarer + 1]; ++i) {
        for (const int side : {table.mPrevious[table.mUses[i]], table.mUses[i]}) {
            const int next = table.mNext[side];
            if (points[side] == end && points[next] == start) consider(side, next, false);
            if (points[side] == start && points[next] == end) consider(side, side, true);
        }
    }
    return found;
}

/// Returns the corner at which a side between two control points starts, or -1 if there is none.
int FindSide(const KZemMesh& mesh, const KZemMeshEdgeTables& tables, int start, int end)
{
    const int pointCount = mesh.GetControlPointsCount();
    if (!IsValidIndex(start, pointCount) || !IsValidIndex(end, pointCount)) return -1;
    if (const KZemMeshSideTable* table = GetSideTable(mesh, tables))
        return FindSide(mesh, *table, start, end);
    const int* points = mesh.mPolygonVertices.GetArray();
    return FindSideWhere(mesh, [&](int corner, int next) {
        return (points[corner] == start && points[next] == end) ||
               (points[corner] == end && points[next] == start);
    });
}

bool IsListed(const KZemMesh& mesh, int start, int end)
{
    bool reversed = false;
    return mesh.GetMeshEdgeIndex(start, end, reversed) >= 0;
}

/// Returns the control point of the corner that follows `corner` in the polygon. `corner` is an index within
/// the polygon, and must be valid.
int GetNextPoint(const KZemMesh& mesh, int polygon, int corner)
{
    return mesh.GetPolygonVertex(polygon, (corner + 1) % mesh.GetPolygonSize(polygon));
}

/// Returns the crease values of the edges or of the control points, depending on `type`. Returns null if
/// there is no value for `index`.
KZemLayerElementArrayTemplate<double>* FindCreases(const KZemMesh& mesh,
                                                   KZemLayerElement::ELayerElementType type, int index)
{
    const bool ofEdges = type == KZemLayerElement::eEdgeCrease;
    const KZemLayer* layer = mesh.GetLayer(0, type);
    if (!layer || !IsValidIndex(index, ofEdges ? mesh.GetMeshEdgeCount() : mesh.GetControlPointsCount()))
        return nullptr;
    const KZemLayerElementCrease* element = ofEdges ? layer->GetEdgeCrease() : layer->GetVertexCrease();
    const bool hasValue = element->GetMappingMode() ==
                              (ofEdges ? KZemLayerElement::eByEdge : KZemLayerElement::eByControlPoint) &&
                          element->GetReferenceMode() == KZemLayerElement::eDirect &&
                          index < element->GetDirectArray().GetCount();
    return hasValue ? &element->GetDirectArray() : nullptr;
}

double GetCrease(const KZemMesh& mesh, KZemLayerElement::ELayerElementType type, int index)
{
    const auto* creases = FindCreases(mesh, type, index);
    return creases ? creases->GetAt(index) : 0.0;
}

bool SetCrease(KZemMesh& mesh, KZemLayerElement::ELayerElementType type, int index, double value)
{
    auto* creases = FindCreases(mesh, type, index);
    double* values = creases ? creases->GetLocked(KZemLayerElementArray::eReadWriteLock) : nullptr;
    if (!values) return false;
    values[index] = value;
    creases->Release(&values);
    return true;
}

std::vector<int> ListFirstSides(const KZemMesh& mesh)
{
    std::vector<int> firstSides(mesh.GetPolygonVertexCount());
    MatchSides(
        mesh, [](int) {}, [&](int corner, int first) { firstSides[corner] = first; });
    return firstSides;
}

}  // namespace

// Functions for whole meshes.

std::vector<int> KZemListEdgesOfCorners(const KZemMesh& mesh)
{
    const int cornerCount = mesh.GetPolygonVertexCount();
    std::vector<int> edges(cornerCount, -1);
    if (mesh.GetMeshEdgeCount() == 0) return edges;
    const std::vector<int> firstSides = ListFirstSides(mesh);
    for (int edge = mesh.GetMeshEdgeCount() - 1; edge >= 0; --edge) {
        if (IsValidIndex(mesh.mEdges[edge], cornerCount)) edges[firstSides[mesh.mEdges[edge]]] = edge;
    }
    for (int corner = 0; corner < cornerCount; ++corner) edges[corner] = edges[firstSides[corner]];
    return edges;
}

std::vector<int64_t> KZemListCornerDirections(const KZemMesh& mesh)
{
    const std::vector<int> edges = KZemListEdgesOfCorners(mesh);
    const int* points = mesh.GetPolygonVertices();
    std::vector<int64_t> directions(edges.size(), -1);
    for (size_t corner = 0; corner < edges.size(); ++corner) {
        const int edge = edges[corner];
        if (edge >= 0) directions[corner] = 2 * int64_t(edge) + (points[corner] != points[mesh.mEdges[edge]]);
    }
    return directions;
}

KZemMovedEdges KZemMoveEdges(const KZemMesh& mesh, const std::vector<int>& newStarts, int newCornerCount)
{
    const int cornerCount = mesh.GetPolygonVertexCount();
    // If the side of an edge is removed, the edge moves to the first remaining side between the same control
    // points. `findHeir` returns the new corner at which that side starts, or -1 if no side remains. All
    // sides between the same control points share an entry in `heirs`, and `firstSides` contains its index.
    // Both vectors are filled by the first call.
    std::vector<int> firstSides, heirs;
    const auto findHeir = [&](int corner) {
        if (heirs.empty()) {
            firstSides = ListFirstSides(mesh);
            heirs.assign(cornerCount, -1);
            for (int side = cornerCount - 1; side >= 0; --side) {
                if (newStarts[side] >= 0) heirs[firstSides[side]] = newStarts[side];
            }
        }
        return heirs[firstSides[corner]];
    };

    KZemMovedEdges moved;
    moved.mCorners.reserve(mesh.GetMeshEdgeCount());
    moved.mOld.reserve(mesh.GetMeshEdgeCount());
    for (int edge = 0; edge < mesh.GetMeshEdgeCount(); ++edge) {
        int corner = mesh.mEdges[edge];
        if (corner >= cornerCount) {
            corner = int(std::min<int64_t>(int64_t(corner) - cornerCount + newCornerCount, INT_MAX));
        } else if (corner >= 0) {
            corner = newStarts[corner] >= 0 ? newStarts[corner] : findHeir(corner);
            if (corner < 0) continue;
        }
        moved.mCorners.push_back(corner);
        moved.mOld.push_back(edge);
    }
    return moved;
}

// The list of edges.

void KZemMesh::BuildMeshEdgeArray()
{
    SetMeshEdgeCount(0);
    KZemMeshSideTable* table = mEdgeTables->mSides.get();
    int edge = 0;
    MatchSides(
        *this, [&](int count) { mEdges.Resize(count); },
        [&](int corner, int first) {
            if (corner != first) return;
            List(table, edge, corner);
            mEdges[edge++] = corner;
        });
}

int KZemMesh::GetMeshEdgeCount() const
{
    return mEdges.GetCount();
}

void KZemMesh::SetMeshEdgeCount(int count)
{
    const int oldCount = mEdges.GetCount();
    KZemMeshSideTable* table = mEdgeTables->mSides.get();
    for (int edge = std::max(count, 0); edge < oldCount; ++edge) Unlist(table, edge, mEdges[edge]);
    mEdges.SetCount(count);
    for (int edge = oldCount; edge < count; ++edge) List(table, edge, mEdges[edge]);
}

void KZemMesh::SetMeshEdge(int edge, int polygonVertex)
{
    if (!IsValidIndex(edge, mEdges.GetCount())) return;
    Unlist(mEdgeTables->mSides.get(), edge, mEdges[edge]);
    mEdges[edge] = polygonVertex;
    List(mEdgeTables->mSides.get(), edge, polygonVertex);
}

// Finding edges.

int KZemMesh::GetMeshEdgeIndex(int start, int end, bool& reversed) const
{
    const int pointCount = GetControlPointsCount();
    if (!IsValidIndex(start, pointCount) || !IsValidIndex(end, pointCount)) return -1;

    int from = 0;
    if (const KZemMeshSideTable* table = GetSideTable(*this, *mEdgeTables)) {
        const int side = FindSide(*this, *table, start, end);
        if (side < 0) return -1;
        const KZemMeshSideTable::KListing& listing = table->mListings[table->mFirstSide[side]];
        if (listing.mCount == 0) return -1;
        from = std::max(listing.mFirstEdge, 0);
    }

    const int cornerCount = GetPolygonVertexCount();
    for (int edge = from, count = mEdges.GetCount(); edge < count; ++edge) {
        const int corner = mEdges[edge];
        if (!IsValidIndex(corner, cornerCount)) continue;
        const int point = mPolygonVertices[corner];
        if (point != start && point != end) continue;
        if (mPolygonVertices[FindNextCorner(*this, corner)] == (point == start ? end : start)) {
            reversed = point != start;
            return edge;
        }
    }
    return -1;
}

int KZemMesh::GetMeshEdgeIndexForPolygon(int polygon, int corner) const
{
    if (!IsValidIndex(corner, GetPolygonSize(polygon))) return -1;
    bool reversed = false;
    return GetMeshEdgeIndex(GetPolygonVertex(polygon, corner), GetNextPoint(*this, polygon, corner),
                            reversed);
}

int KZemMesh::FindPolygonIndex(int edge) const
{
    return IsValidIndex(edge, mEdges.GetCount()) ? FindPolygonOfCorner(*this, mEdges[edge]) : -1;
}

int KZemMesh::PolygonIndexCompare(const void* key, const void* polygon)
{
    const int corner = *static_cast<const int*>(key);
    const KPolygon& run = *static_cast<const KPolygon*>(polygon);
    if (corner < run.mStart) return -1;
    return corner == run.mStart || corner < int64_t(run.mStart) + run.mSize ? 0 : 1;
}

void KZemMesh::GetMeshEdgeVertices(int edge, int& start, int& end) const
{
    const int corner = IsValidIndex(edge, mEdges.GetCount()) ? mEdges[edge] : -1;
    const KArrayTemplate<int>& ends = mEdgeTables->mEnds;
    const bool isListed = IsValidIndex(corner, ends.GetCount()) && ends.GetCount() == GetPolygonVertexCount();
    const int next = isListed ? ends[corner] : FindNextCorner(*this, corner);
    start = next >= 0 ? mPolygonVertices[corner] : -1;
    end = next >= 0 ? mPolygonVertices[next] : -1;
}

void KZemMesh::BeginGetMeshEdgeVertices()
{
    if (mEdgeTables->mEnds.GetCount() == 0) ListNextCorners(*this, mEdgeTables->mEnds);
}

void KZemMesh::EndGetMeshEdgeVertices()
{
    mEdgeTables->mEnds.Clear();
}

// Setting and adding edges.

int KZemMesh::SetMeshEdgeIndex(int edge, int start, int end, bool checkExistence)
{
    if (!IsValidIndex(edge, mEdges.GetCount()) || (checkExistence && IsListed(*this, start, end))) return -1;
    const int side = FindSide(*this, *mEdgeTables, start, end);
    if (side < 0) return -1;
    SetMeshEdge(edge, side);
    return edge;
}

bool KZemMesh::SetMeshEdgeIndex(int edge, int polygon, int corner)
{
    if (!IsValidIndex(edge, mEdges.GetCount()) || !IsValidIndex(corner, GetPolygonSize(polygon)) ||
        GetMeshEdgeIndexForPolygon(polygon, corner) >= 0)
        return false;
    SetMeshEdge(edge, mPolygons[polygon].mStart + corner);
    return true;
}

int KZemMesh::AddMeshEdgeIndex(int start, int end, bool checkExistence)
{
    if (checkExistence && IsListed(*this, start, end)) return -1;
    const int side = FindSide(*this, *mEdgeTables, start, end);
    const int edge = side >= 0 ? mEdges.Add(side) : -1;
    if (edge >= 0) List(mEdgeTables->mSides.get(), edge, side);
    return edge;
}

int KZemMesh::AddMeshEdgeIndexForPolygon(int polygon, int corner)
{
    if (!IsValidIndex(corner, GetPolygonSize(polygon))) return -1;
    return AddMeshEdgeIndex(GetPolygonVertex(polygon, corner), GetNextPoint(*this, polygon, corner), true);
}

void KZemMesh::BeginAddMeshEdgeIndex()
{
    if (mEdgeTables->mSides) return;
    auto table = std::make_unique<KZemMeshSideTable>();
    const int cornerCount = GetPolygonVertexCount();
    const int pointCount = GetControlPointsCount();

    ListNextCorners(*this, table->mNext);
    table->mPrevious.SetCount(cornerCount);
    for (int corner = 0; corner < cornerCount; ++corner) table->mPrevious[table->mNext[corner]] = corner;

    // List the corners at each control point. At first, `offsets[i]` is the end of the range in `mUses` for
    // control point i. The range is filled from its end, and each corner decrements the offset, so that it
    // finally is the start of the range.
    table->mOffsets.SetCount(pointCount + 1);
    int* offsets = table->mOffsets.GetArray();
    for (int corner = 0; corner < cornerCount; ++corner) {
        if (IsValidIndex(mPolygonVertices[corner], pointCount)) ++offsets[mPolygonVertices[corner]];
    }
    std::partial_sum(offsets, offsets + pointCount + 1, offsets);
    table->mUses.SetCount(offsets[pointCount]);
    for (int corner = cornerCount - 1; corner >= 0; --corner) {
        if (IsValidIndex(mPolygonVertices[corner], pointCount))
            table->mUses[--offsets[mPolygonVertices[corner]]] = corner;
    }

    MatchSides(
        *this, [&](int) { table->mFirstSide.SetCount(cornerCount); },
        [&](int corner, int first) { table->mFirstSide[corner] = first; });
    table->mListings.SetCount(cornerCount);
    for (int edge = 0; edge < mEdges.GetCount(); ++edge) List(table.get(), edge, mEdges[edge]);
    mEdgeTables->mSides = std::move(table);
}

void KZemMesh::EndAddMeshEdgeIndex()
{
    mEdgeTables->mSides.reset();
}

// Creases.

double KZemMesh::GetEdgeCreaseInfo(int edge) const
{
    return GetCrease(*this, KZemLayerElement::eEdgeCrease, edge);
}

bool KZemMesh::SetEdgeCreaseInfo(int edge, double value)
{
    return SetCrease(*this, KZemLayerElement::eEdgeCrease, edge, value);
}

double KZemMesh::GetVertexCreaseInfo(int controlPoint) const
{
    return GetCrease(*this, KZemLayerElement::eVertexCrease, controlPoint);
}

bool KZemMesh::SetVertexCreaseInfo(int controlPoint, double value)
{
    return SetCrease(*this, KZemLayerElement::eVertexCrease, controlPoint, value);
}

}  // namespace zemsdk_vq_infra
