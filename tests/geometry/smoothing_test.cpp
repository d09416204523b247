// Tests for computed normals, for adjacent edges and polygons, and for the conversion of hard and soft edges.

#include <climits>
#include <random>

#include "tests/attributes/manager_fixture.h"
#include "tests/geometry/tagged_mesh.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace tagged_mesh;

namespace {

using Ints = std::vector<int>;

const KZemVector4 kUp(0, 0, 1), kDown(0, 0, -1);

class Smoothing : public ManagerFixture {
protected:
    /// Creates a triangle, and a fourth control point that no polygon uses.
    KZemMesh* MakeTriangle()
    {
        KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}});
        mesh->SetControlPointAt(KZemVector4(1, 0, 0), 1);
        mesh->SetControlPointAt(KZemVector4(0, 1, 0), 2);
        return mesh;
    }

    static KZemLayerElementNormal& SetNormals(KZemGeometryBase& owner, Element::EMappingMode mapping,
                                              const std::vector<KZemVector4>& values,
                                              const Ints& indices = {})
    {
        owner.InitNormals();
        KZemLayerElementNormal& normals = *owner.GetLayer(0)->GetNormals();
        normals.SetMappingMode(mapping);
        normals.GetDirectArray().Clear();
        for (const KZemVector4& value : values) normals.GetDirectArray().Add(value);
        if (!indices.empty()) normals.SetReferenceMode(Element::eIndexToDirect);
        for (const int index : indices) normals.GetIndexArray().Add(index);
        return normals;
    }

    static void SetSmoothing(KZemMesh& mesh, Element::EMappingMode mapping, const Ints& values, int layer = 0)
    {
        auto* smoothing = KZemLayerElementSmoothing::Create(&mesh, "groups");
        smoothing->SetMappingMode(mapping);
        for (const int value : values) smoothing->GetDirectArray().Add(value);
        mesh.GetOrCreateLayer(layer)->SetSmoothing(smoothing);
    }

    static Ints SmoothingOf(KZemMesh& mesh, Element::EMappingMode mapping, int layer = 0)
    {
        const KZemLayerElementSmoothing& smoothing = *mesh.GetLayer(layer)->GetSmoothing();
        EXPECT_EQ(smoothing.GetMappingMode(), mapping);
        Ints values;
        for (int i = 0; i < smoothing.GetDirectArray().GetCount(); ++i)
            values.push_back(smoothing.GetDirectArray().GetAt(i));
        return values;
    }

    static Polygons ListsOf(const KZemMesh::KZemComponentMap& map)
    {
        Polygons lists;
        for (int i = 0; i + 1 < map.mOffsets.GetCount(); ++i)
            lists.emplace_back(map.mValues.GetArray() + map.mOffsets[i],
                               map.mValues.GetArray() + map.mOffsets[i + 1]);
        return lists;
    }

    KZemGeometryConverter converter{manager};
};

TEST_F(Smoothing, ComputeVertexNormalsReversesNormalsIfClockwise)
{
    // The mesh has a triangle that is counter-clockwise if seen from above. So its normals point up, unless
    // `clockwise` is set.
    KZemMesh* mesh = MakeTriangle();
    // The mesh has no normals yet.
    EXPECT_FALSE(mesh->CheckIfVertexNormalsCCW());
    for (const bool clockwise : {false, true}) {
        mesh->ComputeVertexNormals(clockwise);
        const auto& normals = mesh->GetLayer(0)->GetNormals()->GetDirectArray();
        ASSERT_EQ(normals.GetCount(), 4);
        for (int i = 0; i < 4; ++i) {
            // No polygon uses control point 3.
            EXPECT_EQ(normals.GetAt(i), i == 3 ? KZemVector4(0, 0, 0) : clockwise ? kDown : kUp);
            EXPECT_EQ(normals.GetAt(i).w, 1);
        }
        // `CheckIfVertexNormalsCCW` compares the normals with those for counter-clockwise polygons.
        EXPECT_EQ(mesh->CheckIfVertexNormalsCCW(), !clockwise);
    }
    SetNormals(*mesh, Element::eByControlPoint, {kDown, kDown, kDown});
    EXPECT_FALSE(mesh->CheckIfVertexNormalsCCW());
    // `CheckIfVertexNormalsCCW` returns true if at least one normal agrees with the winding.
    SetNormals(*mesh, Element::eByControlPoint, {kDown, kUp}, {0, 1, 9, -9});
    EXPECT_TRUE(mesh->CheckIfVertexNormalsCCW());

    // If a control point is missing, the normals stay unchanged.
    for (const int point : {-1, 4, INT_MAX}) {
        mesh->mPolygonVertices[2] = point;
        mesh->ComputeVertexNormals();
        EXPECT_EQ(mesh->GetLayer(0)->GetNormals()->GetDirectArray().GetCount(), 2);
        EXPECT_FALSE(mesh->CheckIfVertexNormalsCCW());
    }
}

TEST_F(Smoothing, ComputeVertexNormalsAveragesNormalsOfAllAdjacentFaces)
{
    // The normal of a control point is an average of the normals of all faces that use it.
    //
    // An L-shaped prism. Two corners are in the middle of a straight side, and two have the same position.
    const KZemVector4 outline[] = {{0, 0, 0}, {2, 0, 0}, {4, 0, 0}, {4, 1, 0}, {1, 1, 0},
                                   {1, 1, 0}, {1, 3, 0}, {0, 3, 0}, {0, 1, 0}};
    constexpr int kCount = int(std::size(outline));
    Polygons faces(2);
    for (int i = 0; i < kCount; ++i) {
        faces[0].push_back(kCount - 1 - i);
        faces[1].push_back(kCount + i);
        faces.push_back({i, (i + 1) % kCount, kCount + (i + 1) % kCount, kCount + i});
    }
    KZemMesh* mesh = MakeMesh(manager, 2 * kCount, faces);
    for (int i = 0; i < 2 * kCount; ++i)
        mesh->SetControlPointAt(outline[i % kCount] + KZemVector4(0, 0, i / kCount), i);
    for (const bool clockwise : {false, true}) {
        mesh->ComputeVertexNormals(clockwise);
        for (int i = 0; i < 2 * kCount; ++i) {
            // Due to the lower and the upper face, the normals point partly down or up.
            const double z = mesh->GetLayer(0)->GetNormals()->GetDirectArray().GetAt(i).z;
            EXPECT_GT((i < kCount) != clockwise ? -z : z, 0.2) << i;
        }
    }
}

TEST_F(Smoothing, ConvertMeshNormalsGivesLargerTrianglesMoreWeight)
{
    // `ConvertMeshNormals` replaces normals that are mapped by corner with computed normals, mapped by
    // control point.
    KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}, {0, 3, 1}});
    const KZemVector4 points[] = {{0, 0, 0}, {1, 0, 0}, {0, 4, 0}, {0, 0, 3}};
    std::copy_n(points, 4, mesh->GetControlPoints());
    SetNormals(*mesh, Element::eByPolygonVertex, std::vector(6, kDown));
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode::Create(scene, "")->SetNodeAttribute(mesh);
    scene->ConvertMeshNormals();
    KZemVector4 normal;
    mesh->GetPolygonVertexNormal(1, 0, normal);
    // The triangles have the normals (0, 0, 1) and (0, 1, 0), and the areas 2 and 1.5. The weighted sum
    // (0, 1.5, 2) has a length of 2.5, so the result is (0, 0.6, 0.8).
    EXPECT_EQ(normal, KZemVector4(0, 0.6, 0.8));

    // Normals by polygon aren't converted.
    SetNormals(*mesh, Element::eByPolygon, {kDown, kDown});
    scene->ConvertMeshNormals();
    mesh->GetPolygonVertexNormal(1, 0, normal);
    EXPECT_EQ(normal, kDown);
}

TEST_F(Smoothing, ConvertMeshNormalsConvertsAllMeshesOfNode)
{
    // `ConvertMeshNormals` replaces normals that are mapped by corner with computed normals, mapped by
    // control point.
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* node = KZemNode::Create(scene, "");
    for (int i = 0; i < 2; ++i) {
        KZemMesh* mesh = MakeMesh(manager, 3, {{0, 1, 2}});
        SetNormals(*mesh, Element::eByPolygonVertex, std::vector(3, kDown));
        node->AddNodeAttribute(mesh);
    }
    scene->ConvertMeshNormals();
    for (int i = 0; i < 2; ++i) {
        const KZemMesh* mesh = KZemCheckedCast<KZemMesh>(node->GetNodeAttributeByIndex(i));
        EXPECT_EQ(mesh->GetLayer(0)->GetNormals()->GetMappingMode(), Element::eByControlPoint) << i;
    }
}

TEST_F(Smoothing, GetPolygonVertexNormalFindsNormalForEachMappingMode)
{
    constexpr int kNone = -1;
    // The x of each normal is its index. `expected` is the x of the corner's normal, or `kNone` if the corner
    // has no normal. If `indices` is empty, the normals have the reference mode `eDirect`. Normals that are
    // mapped by edge aren't supported.
    const struct {
        Element::EMappingMode mapping;
        Ints indices;
        int polygon, corner, expected;
    } cases[] = {
        {Element::eByPolygonVertex, {}, 1, 0, 3},      {Element::eByPolygonVertex, {}, 1, 1, kNone},
        {Element::eByPolygonVertex, {}, 0, 3, kNone},  {Element::eByPolygonVertex, {2, 0}, 0, 0, 2},
        {Element::eByPolygonVertex, {2}, 0, 1, kNone}, {Element::eByControlPoint, {}, 1, 0, 2},
        {Element::eByControlPoint, {-5}, 0, 0, kNone}, {Element::eByPolygon, {}, 1, 9, 1},
        {Element::eByPolygon, {}, -1, 0, kNone},       {Element::eByPolygon, {0, 4}, 1, 0, kNone},
        {Element::eByEdge, {}, 0, 0, kNone},
    };
    for (const auto& c : cases) {
        KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}, {2, 1, 3}});
        SetNormals(*mesh, c.mapping, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}}, c.indices);
        // If the corner has no normal, the argument stays unchanged.
        KZemVector4 normal(kNone, 0, 0);
        mesh->GetPolygonVertexNormal(c.polygon, c.corner, normal);
        EXPECT_EQ(normal.x, c.expected) << &c - cases;
    }
}

TEST_F(Smoothing, ComputeComponentMapsFindsAdjacentEdgesAndPolygons)
{
    // Try random polygons and edges. Some of them are invalid.
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        Polygons polygons(1 + random() % 8);
        for (Ints& polygon : polygons) {
            for (int left = random() % 6; left > 0; --left) polygon.push_back(random() % 6);
        }
        KZemMesh* mesh = MakeMesh(manager, 5, polygons);
        mesh->SetMeshEdgeCount(random() % 12);
        for (int i = 0; i < mesh->GetMeshEdgeCount(); ++i) mesh->SetMeshEdge(i, int(random() % 20) - 1);

        // Find the polygons of each edge, and the edges of each polygon, by comparing all of them.
        Polygons ofEdges(mesh->GetMeshEdgeCount()), ofPolygons(polygons.size());
        for (int edge = 0, a, b; edge < mesh->GetMeshEdgeCount(); ++edge) {
            mesh->GetMeshEdgeVertices(edge, a, b);
            for (size_t p = 0; a >= 0 && a < 5 && p < polygons.size(); ++p) {
                for (size_t k = 0, n = polygons[p].size(); k < n; ++k) {
                    const Ints& ring = polygons[p];
                    if (ring[k] != a || (ring[(k + 1) % n] != b && ring[(k + n - 1) % n] != b)) continue;
                    ofEdges[edge].push_back(int(p));
                    ofPolygons[p].push_back(edge);
                }
            }
        }
        // `polygonToEdge` has an entry for each corner. Unused entries are 0.
        for (size_t p = 0; p < polygons.size(); ++p) ofPolygons[p].resize(polygons[p].size());
        KZemMesh::KZemComponentMap edgeToPolygon, polygonToEdge;
        mesh->ComputeComponentMaps(edgeToPolygon, polygonToEdge);
        ASSERT_EQ(ListsOf(edgeToPolygon), ofEdges) << round;
        ASSERT_EQ(ListsOf(polygonToEdge), ofPolygons) << round;

        // Smoothing can be converted despite the invalid edges and normals.
        SetNormals(*mesh, Element::eByPolygonVertex, {kUp}, {0, 0, 7, -1, 0, 0});
        EXPECT_TRUE(converter.ComputeEdgeSmoothingFromNormals(mesh));
        EXPECT_TRUE(converter.ComputePolygonSmoothingFromEdgeSmoothing(mesh));
        EXPECT_TRUE(converter.ComputeEdgeSmoothingFromPolygonSmoothing(mesh));
    }
}

TEST_F(Smoothing, EdgeIsSoftIfBothPolygonsHaveEqualNormalsAtItsEnds)
{
    const Polygons pair = {{0, 1, 2}, {1, 0, 3}}, three = {{0, 1, 2}, {1, 0, 3}, {0, 1, 4}};
    const KZemVector4 tilted(1, 0, 0);
    // `expected` is 1 if the edge that the polygons share becomes soft, and 0 if it becomes hard.
    const struct {
        Polygons polygons;
        std::vector<KZemVector4> normals;
        Ints indices;
        int expected;
    } cases[] = {
        // The normals at the ends of the edge are equal, then swapped.
        {pair, {kUp, tilted, kDown, tilted, kUp, kUp}, {}, 1},
        {pair, {kUp, tilted, kDown, kUp, tilted, kUp}, {}, 0},
        // The tolerance is 1e-6.
        {pair, {kUp, {5e-7, 0, 1}}, {0, 0, 0, 1, 0, 0}, 1},
        {pair, {kUp, {2e-6, 0, 1}}, {0, 0, 0, 1, 0, 0}, 0},
        // There is no normal 5.
        {pair, {kUp}, {5, 5, 5, 5, 5, 5}, 0},
        // Three polygons share the edge.
        {three, std::vector(9, kUp), {}, 0},
    };
    for (const auto& c : cases) {
        KZemMesh* mesh = MakeMesh(manager, 5, c.polygons);
        SetNormals(*mesh, Element::eByPolygonVertex, c.normals, c.indices);
        // The mesh already has smoothing in layer 1, which the result replaces.
        SetSmoothing(*mesh, Element::eByPolygon, {7, 7}, 1);
        ASSERT_TRUE(converter.ComputeEdgeSmoothingFromNormals(mesh));
        // Edge 0 is the one that the polygons share. All others are hard.
        Ints expected(2 * c.polygons.size() + 1);
        expected[0] = c.expected;
        EXPECT_EQ(SmoothingOf(*mesh, Element::eByEdge, 1), expected) << &c - cases;
    }

    // The conversion fails without normals, and for normals with the reference mode `eIndex`.
    KZemMesh* mesh = MakeMesh(manager, 4, pair);
    EXPECT_FALSE(converter.ComputeEdgeSmoothingFromNormals(mesh));
    SetNormals(*mesh, Element::eByControlPoint, {}).SetReferenceMode(Element::eIndex);
    EXPECT_FALSE(converter.ComputeEdgeSmoothingFromNormals(mesh));
    // If the normals are mapped by control point, all edges are soft.
    SetNormals(*mesh, Element::eByControlPoint, {});
    EXPECT_TRUE(converter.ComputeEdgeSmoothingFromNormals(mesh));
    EXPECT_EQ(SmoothingOf(*mesh, Element::eByEdge), Ints(5, 1));
}

TEST_F(Smoothing, EdgeIsSoftIfPolygonsShareSmoothingGroup)
{
    // Each entry: the smoothing groups of the two triangles, as bits, and the expected softness of the edges.
    // The triangles share edge 0. In the last case, the second triangle has no groups.
    const std::pair<Ints, Ints> cases[] = {{{1, 3}, {1, 1, 1, 1, 1}},
                                           {{1, 2}, {0, 1, 1, 1, 1}},
                                           {{INT_MIN, -1}, {1, 1, 1, 1, 1}},
                                           {{4}, {0, 1, 1, 0, 0}}};
    for (const auto& [masks, expected] : cases) {
        KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}, {1, 0, 3}});
        // Layer 0 has an empty element for smoothing by edge, and layer 2 has the smoothing groups.
        SetSmoothing(*mesh, Element::eByEdge, {});
        SetSmoothing(*mesh, Element::eByPolygon, masks, 2);
        // The index counts only layers with smoothing. The first of these has no groups.
        EXPECT_FALSE(converter.ComputeEdgeSmoothingFromPolygonSmoothing(mesh, 0));
        EXPECT_TRUE(converter.ComputeEdgeSmoothingFromPolygonSmoothing(mesh, 1));
        EXPECT_EQ(SmoothingOf(*mesh, Element::eByEdge, 2), expected);
    }
}

TEST_F(Smoothing, SmoothingGroupsPreserveHardAndSoftEdgesOfCube)
{
    // Convert smoothing by edge to smoothing groups of polygons, and back.
    KZemMesh* mesh = MakeMesh(manager, 8, kCube);
    SetSmoothing(*mesh, Element::eByEdge, Ints(12));
    // Try all combinations of hard (0) and soft (1) edges.
    for (int pattern = 0; pattern < 1 << 12; ++pattern) {
        Ints softness;
        for (int edge = 0; edge < 12; ++edge) {
            softness.push_back(pattern >> edge & 1);
            mesh->GetLayer(0)->GetSmoothing()->GetDirectArray().SetAt(edge, softness.back());
        }
        ASSERT_TRUE(converter.ComputePolygonSmoothingFromEdgeSmoothing(mesh));
        ASSERT_TRUE(converter.ComputeEdgeSmoothingFromPolygonSmoothing(mesh));
        ASSERT_EQ(SmoothingOf(*mesh, Element::eByEdge), softness) << pattern;
    }
}

TEST_F(Smoothing, PolygonsGetLowestPossibleSmoothingGroups)
{
    // Polygons that meet at a soft edge share a smoothing group, and polygons that meet at a hard edge have
    // no common group.
    //
    // Three triangles share control point 0. The fourth gets no group, since none of its edges is listed.
    KZemMesh* mesh = MakeMesh(manager, 7, {{0, 1, 2}, {0, 3, 1}, {0, 2, 3}, {4, 5, 6}});
    // The edges 0-1 and 0-3 are soft, and the edge 2-0 is hard.
    for (const int corner : {0, 3, 2}) mesh->mEdges.Add(corner);
    SetSmoothing(*mesh, Element::eByEdge, {1, 1, 0});
    EXPECT_TRUE(converter.ComputePolygonSmoothingFromEdgeSmoothing(mesh));
    // Each bit is a group. The second triangle shares a group with each of its neighbors, which have a hard
    // edge between them.
    EXPECT_EQ(SmoothingOf(*mesh, Element::eByPolygon), (Ints{1, 3, 2, 0}));
}

TEST_F(Smoothing, ConvertingEdgeSmoothingFailsIfMoreThan32GroupsAreNeeded)
{
    for (const int count : {32, 33}) {
        // The mesh is like an open book: `count` triangles, the pages, meet at a hard edge. So no two pages
        // can share a group. A soft edge joins each page to a second triangle.
        Polygons polygons;
        for (int i = 0; i < count; ++i) {
            polygons.push_back({0, 1, 2 + 2 * i});
            polygons.push_back({2 + 2 * i, 1, 3 + 2 * i});
        }
        KZemMesh* mesh = MakeMesh(manager, 2 + 2 * count, polygons);
        Ints softness(1 + 4 * count, 1);
        softness[0] = 0;
        SetSmoothing(*mesh, Element::eByEdge, softness);
        EXPECT_EQ(converter.ComputePolygonSmoothingFromEdgeSmoothing(mesh), count == 32);
        // Page 32 has the last group, which is bit 31.
        EXPECT_EQ(SmoothingOf(*mesh, Element::eByPolygon)[62], INT_MIN);
    }
}

TEST_F(Smoothing, ThousandsOfPolygonsAtSoftEdgeShareSmoothingGroup)
{
    constexpr int kCount = 300'000;
    // All sides of all polygons are the same edge. Comparing all pairs of polygons would take too long.
    KZemMesh* mesh = MakeMesh(manager, 1, Polygons(kCount, {0, 0, 0, 0}));
    SetSmoothing(*mesh, Element::eByEdge, {1});
    EXPECT_TRUE(converter.ComputePolygonSmoothingFromEdgeSmoothing(mesh));
    EXPECT_EQ(SmoothingOf(*mesh, Element::eByPolygon), Ints(kCount, 1));
}

TEST_F(Smoothing, EmulateNormalsByPolygonVertexKeepsLayerValues)
{
    // `EmulateNormalsByPolygonVertex` gives each corner its own control point, so that the normals can be
    // mapped by control point. All other layer elements keep their values. The function fails if the mesh or
    // a shape doesn't have a normal for each corner.
    KZemMesh* mesh = MakeMesh(manager, 8, kCube);
    Tag(*mesh);
    // The mesh has a normal for each control point, but not for each corner.
    EXPECT_FALSE(converter.EmulateNormalsByPolygonVertex(mesh));
    std::vector<KZemVector4> normals;
    for (int i = 0; i < 24; ++i) normals.emplace_back(i, 0, 0);
    const Element* unwelded = &SetNormals(*mesh, Element::eByPolygonVertex, normals);
    KZemShape* shape = KZemShape::Create(manager, "");
    for (int i = 0; i < 8; ++i) shape->SetControlPointAt(KZemVector4(100 + i, 0, 0), i);
    mesh->AddShape(shape, "smile");
    // The shape has no normals.
    EXPECT_FALSE(converter.EmulateNormalsByPolygonVertex(mesh));
    SetNormals(*shape, Element::eByPolygonVertex, normals);

    // There is no control point 8.
    const int last = std::exchange(mesh->mPolygonVertices[23], 8);
    EXPECT_FALSE(converter.EmulateNormalsByPolygonVertex(mesh));
    mesh->mPolygonVertices[23] = last;

    // Selects all layer elements except the normals that are converted.
    const auto others = [&](int, bool, const Element& element) { return &element != unwelded; };
    const Tags before = ReadTags(*mesh, others);
    ASSERT_TRUE(converter.EmulateNormalsByPolygonVertex(mesh));
    EXPECT_EQ(FirstDifference(before, ReadTags(*mesh, others)), "");
    EXPECT_EQ(unwelded->GetMappingMode(), Element::eByControlPoint);
    EXPECT_EQ(shape->GetLayer(0)->GetNormals()->GetMappingMode(), Element::eByControlPoint);
    ASSERT_EQ(shape->GetControlPointsCount(), 24);
    // Each corner has its own control point, with the normal of the corner.
    for (int i = 0; i < 24; ++i) {
        KZemVector4 normal;
        mesh->GetPolygonVertexNormal(i / 4, i % 4, normal);
        EXPECT_EQ(normal, normals[i]);
        EXPECT_EQ(mesh->mPolygonVertices[i], i);
        EXPECT_EQ(shape->GetControlPoints()[i].x, 100 + kCube[i / 4][i % 4]);
    }
}

TEST_F(Smoothing, EmulateNormalsByPolygonVertexKeepsWeightsInAllSkins)
{
    // The function gives each corner its own control point, with the weights of the old control point.
    KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}, {2, 1, 3}});
    SetNormals(*mesh, Element::eByPolygonVertex, std::vector(6, kUp));
    KZemSkin* skins[] = {KZemSkin::Create(manager, ""), KZemSkin::Create(manager, "")};
    for (KZemSkin* skin : skins) {
        KZemCluster* cluster = KZemCluster::Create(manager, "");
        cluster->AddControlPointIndex(2, 1);
        // This control point doesn't exist, so its weight is removed.
        cluster->AddControlPointIndex(77, 1);
        skin->AddCluster(cluster);
        mesh->AddDeformer(skin);
    }
    ASSERT_TRUE(converter.EmulateNormalsByPolygonVertex(mesh));
    EXPECT_EQ(CountLiving<KZemCluster>(), 2);
    for (KZemSkin* skin : skins) {
        const KZemCluster& cluster = *skin->GetCluster(0);
        const int* points = cluster.GetControlPointIndices();
        // The corners 2 and 3 used control point 2. Each corner now has its own control point.
        ASSERT_EQ(Ints(points, points + cluster.GetControlPointIndicesCount()), (Ints{2, 3}));
        EXPECT_EQ(cluster.GetControlPointWeights()[1], 1);
    }
}

}  // namespace
