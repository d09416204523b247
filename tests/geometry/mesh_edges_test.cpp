#include <climits>
#include <random>

#include "tests/attributes/manager_fixture.h"
#include "tests/geometry/tagged_mesh.h"

using namespace tagged_mesh;
using Ints = std::vector<int>;
using Pair = std::pair<int, int>;

namespace {

class MeshEdges : public ManagerFixture {
protected:
    MeshEdges() { quads->BuildMeshEdgeArray(); }

    /// Returns random polygons. They can be empty, degenerate or equal.
    Polygons RandomPolygons(const Ints& points)
    {
        Polygons polygons(1 + random() % 12);
        for (Ints& polygon : polygons) {
            for (int size = random() % 6; size > 0; --size)
                polygon.push_back(points[random() % points.size()]);
        }
        return polygons;
    }

    std::mt19937 random{7};
    KZemMesh* quads = MakeMesh(manager, 6, {{0, 1, 2, 3}, {1, 0, 4, 5}});
};

/// Returns for each corner the polygon side that starts there, as a pair of control points.
std::vector<Pair> SidesOf(const Polygons& polygons)
{
    std::vector<Pair> sides;
    for (const Ints& polygon : polygons) {
        for (size_t k = 0; k < polygon.size(); ++k)
            sides.emplace_back(polygon[k], polygon[(k + 1) % polygon.size()]);
    }
    return sides;
}

bool Joins(Pair side, int a, int b)
{
    return side == Pair(a, b) || side == Pair(b, a);
}

TEST_F(MeshEdges, BuildMeshEdgeArrayFindsAllEdgesOfClosedSurfaces)
{
    Polygons torus;
    for (int u = 0; u < 5; ++u) {
        for (int v = 0; v < 4; ++v)
            torus.push_back(
                {u * 4 + v, u * 4 + (v + 1) % 4, (u + 1) % 5 * 4 + (v + 1) % 4, (u + 1) % 5 * 4 + v});
    }
    // A cube, a tetrahedron and a torus.
    const struct {
        int points;
        Polygons polygons;
        int euler;
    } cases[] = {{8, kCube, 2}, {4, {{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}}, 2}, {20, torus, 0}};
    for (const auto& c : cases) {
        KZemMesh* mesh = MakeMesh(manager, c.points, c.polygons);
        mesh->BuildMeshEdgeArray();
        // Euler's formula: the result is 2 for surfaces without a hole, such as a cube, and 0 for a torus.
        EXPECT_EQ(c.points - mesh->GetMeshEdgeCount() + mesh->GetPolygonCount(), c.euler);
    }
}

TEST_F(MeshEdges, BuildMeshEdgeArrayListsEachEdgeOnce)
{
    // Try random polygons. Half of the meshes can refer to missing control points.
    for (int round = 0; round < 400; ++round) {
        const Polygons polygons =
            RandomPolygons(round % 2 ? Ints{0, 1, 2, 3, 4} : Ints{0, 1, -1, INT_MAX, INT_MIN});
        const std::vector<Pair> sides = SidesOf(polygons);
        // Each edge is listed as the first side between its two control points.
        Ints expected;
        for (int i = 0; i < int(sides.size()); ++i) {
            const auto same = [&](int listed) {
                return Joins(sides[listed], sides[i].first, sides[i].second);
            };
            if (std::none_of(expected.begin(), expected.end(), same)) expected.push_back(i);
        }
        KZemMesh* mesh = MakeMesh(manager, 5, polygons);
        mesh->BuildMeshEdgeArray();
        ASSERT_EQ(EdgesOf(*mesh), expected);

        // The ends and the polygon of an edge are those of the listed side, with or without
        // `BeginGetMeshEdgeVertices`.
        if (round % 3 == 0) mesh->BeginGetMeshEdgeVertices();
        for (int edge = 0; edge < int(expected.size()); ++edge) {
            Pair ends;
            mesh->GetMeshEdgeVertices(edge, ends.first, ends.second);
            EXPECT_EQ(ends, sides[expected[edge]]);
            const int polygon = mesh->FindPolygonIndex(edge);
            const int corner = expected[edge] - mesh->GetPolygonIndex(polygon);
            EXPECT_TRUE(corner >= 0 && corner < mesh->GetPolygonSize(polygon));
        }
    }
}

TEST_F(MeshEdges, GetMeshEdgeIndexFindsEdgesAfterRandomChanges)
{
    // Change the list of edges in random ways. After each change, `GetMeshEdgeIndex` must find the same edges
    // as a comparison with all edges, with or without `BeginAddMeshEdgeIndex`.
    for (int round = 0; round < 200; ++round) {
        const Polygons polygons = RandomPolygons({0, 1, 2, 3, 4, 9});
        const std::vector<Pair> sides = SidesOf(polygons);
        KZemMesh* mesh = MakeMesh(manager, 5, polygons);
        if (round % 4) mesh->BeginAddMeshEdgeIndex();
        // Returns a random index from -1 to `count`.
        const auto below = [&](int count) { return int(random() % (count + 2)) - 1; };
        // Finds an edge by comparing all edges.
        const auto search = [&](int a, int b) {
            const Ints edges = EdgesOf(*mesh);
            for (int i = 0; std::min(a, b) >= 0 && std::max(a, b) < 5 && i < int(edges.size()); ++i) {
                if (size_t(edges[i]) < sides.size() && Joins(sides[edges[i]], a, b)) return i;
            }
            return -1;
        };

        for (int step = 0; step < 60; ++step) {
            const int a = below(5), b = below(5), count = mesh->GetMeshEdgeCount(), edge = below(count);
            const bool check = random() % 2;
            // An edge can only be added if a polygon has it. With `check`, the list must not contain it yet.
            const bool isPossible =
                std::max(a, b) < 5 && !(check && search(a, b) >= 0) &&
                std::any_of(sides.begin(), sides.end(), [&](Pair s) { return Joins(s, a, b); });
            int changed = -1;
            switch (random() % 8) {
                case 0:
                    mesh->SetMeshEdgeCount(below(count + 1));
                    break;
                case 1:
                    mesh->SetMeshEdge(edge, below(int(sides.size())));
                    break;
                case 2:
                    if (step % 4 == 0) mesh->BuildMeshEdgeArray();
                    break;
                case 3:
                case 4:
                    changed = mesh->SetMeshEdgeIndex(edge, a, b, check);
                    ASSERT_EQ(changed, isPossible && edge < count ? edge : -1);
                    break;
                default:
                    changed = mesh->AddMeshEdgeIndex(a, b, check);
                    ASSERT_EQ(changed, isPossible ? count : -1);
                    ASSERT_EQ(mesh->GetMeshEdgeCount(), count + isPossible);
            }
            ASSERT_TRUE(changed < 0 || Joins(sides[mesh->mEdges[changed]], a, b));
            // Search for the edge between each pair of control points.
            for (int pair = 0; pair < 36; ++pair) {
                bool reversed = true;
                const int found = mesh->GetMeshEdgeIndex(pair / 6, pair % 6, reversed);
                ASSERT_EQ(found, search(pair / 6, pair % 6));
                ASSERT_EQ(reversed, found < 0 || sides[mesh->mEdges[found]].first != pair / 6);
            }
        }
    }
}

TEST_F(MeshEdges, BeginAddMeshEdgeIndexChangesWhichSideIsAdded)
{
    // The first polygon has only two corners, so both of its sides join the control points 0 and 1. The side
    // from 0 to 1 starts at corner 0, and the side from 1 to 0 starts at corner 1.
    //
    // `AddMeshEdgeIndex` adds the side at corner 0. But after `BeginAddMeshEdgeIndex`, it adds the side that
    // ends at its first argument.
    KZemMesh* mesh = MakeMesh(manager, 3, {{0, 1}, {0, 2}});
    EXPECT_EQ(mesh->AddMeshEdgeIndex(0, 1, false), 0);
    mesh->BeginAddMeshEdgeIndex();
    mesh->AddMeshEdgeIndex(0, 1, false);
    mesh->AddMeshEdgeIndex(1, 0, false);
    // The corner at which each of the three added edges starts.
    EXPECT_EQ(EdgesOf(*mesh), (Ints{0, 1, 0}));
}

TEST_F(MeshEdges, ControlPointsCanBeAddedAfterBeginAddMeshEdgeIndex)
{
    // `quads` is a mesh with two quads. It has no control points while `BeginAddMeshEdgeIndex` is called.
    quads->InitControlPoints(0);
    quads->BeginAddMeshEdgeIndex();
    quads->InitControlPoints(6);
    // The edge that starts at corner 2 of polygon 1 can still be found.
    EXPECT_EQ(quads->GetMeshEdgeIndexForPolygon(1, 2), 5);
}

TEST_F(MeshEdges, EdgesCanBeFoundReplacedAndAddedByPolygonAndCorner)
{
    // `EdgesOf` returns the corner at which each edge starts. The two quads share an edge, which starts at
    // corner 0. So corner 4 isn't in the list.
    EXPECT_EQ(EdgesOf(*quads), (Ints{0, 1, 2, 3, 5, 6, 7}));
    EXPECT_EQ(quads->GetMeshEdgeIndexForPolygon(1, 0), 0);
    // Polygon 1 has only the corners 0 to 3.
    EXPECT_EQ(quads->GetMeshEdgeIndexForPolygon(1, 4), -1);
    // There is no polygon 2, and the shared edge is already in the list.
    EXPECT_EQ(quads->AddMeshEdgeIndexForPolygon(2, 0), -1);
    EXPECT_EQ(quads->AddMeshEdgeIndexForPolygon(1, 0), -1);
    EXPECT_FALSE(quads->SetMeshEdgeIndex(0, 0, 0));
    // Replace edge 1 with the one at corner 3 of polygon 1, which is corner 7 of the mesh. Then add the edge
    // at corner 3 of polygon 0.
    quads->SetMeshEdgeCount(2);
    EXPECT_TRUE(quads->SetMeshEdgeIndex(1, 1, 3));
    EXPECT_EQ(quads->AddMeshEdgeIndexForPolygon(0, 3), 2);
    EXPECT_EQ(EdgesOf(*quads), (Ints{0, 7, 3}));
}

TEST_F(MeshEdges, InvalidEdgesHaveNoControlPointsAndNoPolygon)
{
    quads->BeginGetMeshEdgeVertices();
    quads->BeginAddMeshEdgeIndex();
    // Set the start of edge 0 to an invalid corner, and remove the second of the two polygons.
    quads->SetMeshEdge(0, -5);
    quads->ReservePolygonCount(1);
    // Edge 0 starts at an invalid corner, edge 4 belongs to a removed polygon, and the others don't exist.
    for (const int edge : {-1, 0, 4, 7}) {
        Pair ends;
        quads->GetMeshEdgeVertices(edge, ends.first, ends.second);
        EXPECT_EQ(ends, Pair(-1, -1));
        EXPECT_EQ(quads->FindPolygonIndex(edge), -1);
    }
    // The polygon with this edge was removed.
    EXPECT_EQ(quads->AddMeshEdgeIndex(4, 5, true), -1);
}

TEST_F(MeshEdges, CreaseValuesCanBeChangedButNotAdded)
{
    // The mesh has no creases yet.
    EXPECT_FALSE(quads->SetEdgeCreaseInfo(0, 1));
    KZemLayer& layer = *quads->GetOrCreateLayer(1);
    layer.CreateLayerElementOfType(Element::eEdgeCrease)->SetMappingMode(Element::eByEdge);
    layer.CreateLayerElementOfType(Element::eVertexCrease)->SetMappingMode(Element::eByControlPoint);
    // There are 9 values for 7 edges, but only 4 values for 6 control points.
    layer.GetEdgeCrease()->GetDirectArray().SetCount(9);
    layer.GetVertexCrease()->GetDirectArray().SetCount(4);
    for (int i = -1; i < 10; ++i) {
        const bool isEdge = i >= 0 && i < 7, hasValue = i >= 0 && i < 4;
        EXPECT_EQ(quads->SetEdgeCreaseInfo(i, i + 0.5), isEdge);
        EXPECT_EQ(quads->SetVertexCreaseInfo(i, i + 0.25), hasValue);
        EXPECT_EQ(quads->GetEdgeCreaseInfo(i), isEdge ? i + 0.5 : 0);
        EXPECT_EQ(quads->GetVertexCreaseInfo(i), hasValue ? i + 0.25 : 0);
    }
    EXPECT_EQ(quads->GetEdgeCreaseInfo(0), 0.5);
    // Values that aren't mapped by edge are ignored.
    layer.GetEdgeCrease()->SetMappingMode(Element::eByPolygon);
    EXPECT_EQ(quads->GetEdgeCreaseInfo(0), 0);
}

}  // namespace
