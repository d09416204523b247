#include <numeric>
#include <utility>

#include "tests/geometry/edited_mesh.h"
#include "zemfilesdk/geometry/mesh_corners_p.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace {

using namespace tagged_mesh;
using MeshRemoval = ManagerFixture;

TEST_F(MeshRemoval, RemovePolygonKeepsEdgesOfOtherPolygons)
{
    // `edges` contains the corner at which each edge starts, and `smoothing` the old index of each edge. The
    // polygons 2 and -1 don't exist.
    const struct {
        int polygon, result;
        Polygons left;
        Ints edges, smoothing;
    } cases[] = {
        {0, 0, {{1, 0, 4, 5}}, {0, 1, 2, 3}, {0, 4, 5, 6}},
        {1, 1, {{0, 1, 2, 3}}, {0, 1, 2, 3}, {0, 1, 2, 3}},
        {2, -1, {{0, 1, 2, 3}, {1, 0, 4, 5}}, {0, 1, 2, 3, 5, 6, 7}, {0, 1, 2, 3, 4, 5, 6}},
        {-1, -1, {{0, 1, 2, 3}, {1, 0, 4, 5}}, {0, 1, 2, 3, 5, 6, 7}, {0, 1, 2, 3, 4, 5, 6}},
    };
    for (const auto& c : cases) {
        KZemMesh* mesh = MakeMesh(manager, 6, {{0, 1, 2, 3}, {1, 0, 4, 5}});
        mesh->BuildMeshEdgeArray();
        auto& smoothing = AddElement<KZemLayerElementSmoothing>(*mesh, Element::eSmoothing);
        SetElement(smoothing, Element::eByEdge, {0, 1, 2, 3, 4, 5, 6});
        mesh->BeginAddMeshEdgeIndex();
        mesh->BeginGetMeshEdgeVertices();
        EXPECT_EQ(mesh->RemovePolygon(c.polygon), c.result);
        EXPECT_EQ(PolygonsOf(*mesh), c.left);
        EXPECT_EQ(EdgesOf(*mesh), c.edges);
        EXPECT_EQ(ItemsOf(smoothing.GetDirectArray()), c.smoothing);
    }
}

TEST_F(MeshRemoval, RemovePolygonKeepsLayerValuesOfOtherPolygons)
{
    // `MakeTagged` adds layer elements of all types. `ReadTags` returns the values of all control points,
    // corners, polygons and edges.
    KZemMesh* mesh = MakeTagged(manager, 8, kCube);
    const Tags before = ReadTags(*mesh);
    // Each entry: the polygon to remove, and the number of edges that are left.
    for (const auto& [polygon, edges] : {std::pair(2, 12), {0, 11}, {3, 9}, {1, 7}, {0, 4}, {0, 0}}) {
        mesh->RemovePolygon(polygon);
        EXPECT_EQ(mesh->GetMeshEdgeCount(), edges);
        // The remaining control points, corners, polygons and edges have the same values as before.
        EXPECT_EQ(FirstUnexpected(ReadTags(*mesh), before), "");
    }
}

TEST_F(MeshRemoval, RemovePolygonKeepsOtherUVIndicesIfArrayHasWrongLength)
{
    // The array should have six UV indices, and those of polygon 1 are the last three. But here, the array is
    // too short or too long. Removing polygon 1 must remove only its own indices, as far as they exist.
    const struct {
        Ints before, after;
    } cases[] = {{{0, 1}, {0, 1}}, {{0, 1, 2, 3}, {0, 1, 2}}, {{0, 1, 2, 3, 4, 5, 6, 7}, {0, 1, 2, 6, 7}}};
    for (const auto& c : cases) {
        for (const bool isWhole : {true, false}) {
            KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}, {2, 1, 3}});
            auto& uvs = AddElement<KZemLayerElementUV>(*mesh, Element::eUV);
            SetElement(uvs, Element::eByPolygonVertex, {}, c.before);
            // The element is in two slots, but must lose the indices only once.
            mesh->GetLayer(0)->SetUVs(&uvs, Element::eBumpTextures);
            // Remove the whole polygon, or only its UV indices.
            isWhole ? void(mesh->RemovePolygon(1)) : mesh->RemoveUVIndex(&uvs, 1, 3);
            EXPECT_EQ(ItemsOf(uvs.GetIndexArray()), c.after);
        }
    }
}

TEST_F(MeshRemoval, ReverseWindingKeepsLayerValuesAndEdges)
{
    // Each reversed polygon starts at the same corner as before, and has the other corners in reverse order.
    // Corners, polygons and edges keep their layer values.
    KZemMesh* mesh = MakeTagged(manager, 8, kCube);
    KZemShape* shape = AddShape(*mesh, 8);
    SetElement(AddElement<KZemLayerElementNormal>(*shape, Element::eNormal), Element::eByPolygonVertex,
               std::vector<KZemVector4>(24), Ints(24));
    auto& indices = shape->GetLayer(0)->GetNormals()->GetIndexArray();
    for (int i = 0; i < 24; ++i) indices.SetAt(i, i);

    Polygons turned = kCube;
    for (auto& polygon : turned) std::reverse(polygon.begin() + 1, polygon.end());
    const Tags before = ReadTags(*mesh);
    const Ints edges = EdgesOf(*mesh);
    const auto nameOf = [](const std::vector<int>& polygon) {
        std::string name = "polygon";
        for (const int point : polygon) name += " " + std::to_string(point);
        return name;
    };
    // The name of a value can contain the corners of its polygon. Reverse these corners too.
    Tags expected;
    for (const auto& [key, value] : before) {
        std::string name = key;
        for (size_t i = 0; i < turned.size(); ++i) {
            const std::string old = nameOf(kCube[i]);
            const size_t at = name.find(old);
            if (at != std::string::npos) {
                name.replace(at, old.size(), nameOf(turned[i]));
                break;
            }
        }
        expected[name] = value;
    }

    KZemReverseWinding(*mesh);
    EXPECT_EQ(PolygonsOf(*mesh), turned);
    EXPECT_EQ(FirstDifference(ReadTags(*mesh), expected), "");
    // The normals of the shape belong to the same corners as before.
    EXPECT_EQ(Ints({indices.GetAt(0), indices.GetAt(1), indices.GetAt(2), indices.GetAt(3)}),
              Ints({0, 3, 2, 1}));
    // Reversing the winding twice restores the mesh.
    KZemReverseWinding(*mesh);
    EXPECT_EQ(PolygonsOf(*mesh), kCube);
    EXPECT_EQ(FirstDifference(ReadTags(*mesh), before), "");
    EXPECT_EQ(EdgesOf(*mesh), edges);
}

TEST_F(MeshRemoval, RemovePolygonKeepsOtherPolygonsIfHostHasReorderedThem)
{
    KZemMesh* mesh = MakeMesh(manager, 6, {{0, 1, 2}, {2, 1, 3, 4}, {4, 3, 5}});
    mesh->BuildMeshEdgeArray();
    // The host reorders the polygons, but not their corners.
    std::swap(mesh->mPolygons[0], mesh->mPolygons[2]);
    EXPECT_EQ(mesh->GetPolygonVertexCount(), 10);
    // The edges 0 and 3 now belong to the polygons 2 and 1.
    EXPECT_EQ((Ints{mesh->FindPolygonIndex(0), mesh->FindPolygonIndex(3)}), (Ints{2, 1}));
    mesh->RemovePolygon(1);
    EXPECT_EQ(PolygonsOf(*mesh), (Polygons{{4, 3, 5}, {0, 1, 2}}));
    // The corners are now in the order of the polygons: those of polygon 1 start at index 3.
    EXPECT_EQ(mesh->GetPolygonIndex(1), 3);

    // Swap the polygons, but not their corners. `ReservePolygonCount` then removes the last polygon, whose
    // corners are at the start of the list.
    std::swap(mesh->mPolygons[0], mesh->mPolygons[1]);
    mesh->ReservePolygonCount(1);
    EXPECT_EQ(PolygonsOf(*mesh), (Polygons{{0, 1, 2}}));
}

TEST_F(MeshRemoval, EdgesOfPolygonRemovedByHostAreNotFound)
{
    KZemMesh* mesh = MakeMesh(manager, 7, {{0, 1, 2}, {3, 4, 5}, {4, 5, 6}});
    mesh->BuildMeshEdgeArray();
    // The host removes a polygon, but not its corners and edges.
    mesh->mPolygons.RemoveAt(1);
    for (const bool isListed : {false, true}) {
        // `BeginGetMeshEdgeVertices` must not change the result.
        if (isListed) mesh->BeginGetMeshEdgeVertices();
        int start = -1, end = -1;
        // Edge 3 belongs to the removed polygon, so it ends where it starts.
        mesh->GetMeshEdgeVertices(3, start, end);
        EXPECT_EQ((Ints{start, end}), (Ints{3, 3})) << isListed;
        mesh->GetMeshEdgeVertices(2, start, end);
        EXPECT_EQ((Ints{start, end}), (Ints{2, 0})) << isListed;
    }
    bool isReversed = false;
    // Only the removed polygon had an edge from control point 3 to 4.
    EXPECT_EQ(mesh->GetMeshEdgeIndex(3, 4, isReversed), -1);
    // The edges of the other polygons are still found.
    mesh->BeginAddMeshEdgeIndex();
    EXPECT_EQ(mesh->GetMeshEdgeIndex(0, 2, isReversed), 2);
}

TEST_F(MeshRemoval, CheckSamePointTwiceFindsRepeatedControlPoints)
{
    Ints large(50);
    std::iota(large.begin(), large.end(), 0);
    Ints largeAndBad = large;
    largeAndBad.push_back(7);
    // The control points -1 and 99 don't exist, so they are ignored.
    const std::pair<Ints, bool> cases[] = {{{2, 5, 2}, true}, {{2, 5, 7}, false},   {{}, false},
                                           {{3, 3}, true},    {{-1, 4, -1}, false}, {{99, 99, 1}, false},
                                           {large, false},    {largeAndBad, true}};
    for (const auto& [polygon, isBad] : cases)
        EXPECT_EQ(MakeMesh(manager, 50, {polygon})->CheckSamePointTwice(), isBad) << polygon.size();
}

TEST_F(MeshRemoval, RemoveBadPolygonsHasSameResultAsRemovePolygon)
{
    // Remove the bad polygons of one mesh at once, and those of its copy one by one. The polygons 1 and 3 are
    // bad: they use a control point twice.
    const Polygons polygons = {{0, 1, 2}, {2, 3, 4, 3}, {4, 5, 6}, {3, 4, 5, 5}, {4, 3, 7}};
    KZemMesh *atOnce = MakeTagged(manager, 8, polygons), *oneByOne = MakeMesh(manager, 8, {});
    *oneByOne = *atOnce;
    EXPECT_EQ(atOnce->RemoveBadPolygons(), 2);
    oneByOne->RemovePolygon(3);
    oneByOne->RemovePolygon(1);
    EXPECT_EQ(PolygonsOf(*atOnce), (Polygons{{0, 1, 2}, {4, 5, 6}, {4, 3, 7}}));
    EXPECT_EQ(EdgesOf(*atOnce), EdgesOf(*oneByOne));
    EXPECT_EQ(FirstDifference(ReadTags(*atOnce), ReadTags(*oneByOne)), "");
}

TEST_F(MeshRemoval, RemoveBadPolygonsFromMeshesReturnsChangedNodes)
{
    // A polygon is bad if it uses a control point twice. The result lists the nodes that had bad polygons, in
    // depth-first order.
    KZemScene* scene = KZemScene::Create(manager, "");
    const auto add = [&](KZemNode* parent, const Ints& polygon) {
        KZemNode* node = KZemNode::Create(scene, "");
        node->SetNodeAttribute(MakeMesh(manager, 3, {polygon}));
        parent->AddChild(node);
        return node;
    };
    // `last` has a valid mesh and a bad one. The node between `first` and `deep` has only a valid mesh.
    KZemNode* first = add(scene->GetRootNode(), {0, 0, 1});
    KZemNode* last = add(scene->GetRootNode(), {0, 1, 2});
    last->AddNodeAttribute(MakeMesh(manager, 3, {{0, 1, 1}}));
    KZemNode* deep = add(add(first, {0, 1, 2}), {2, 1, 2});
    const KArrayTemplate<KZemNode*> nodes = RemoveBadPolygonsFromMeshes(scene);
    EXPECT_EQ(std::vector(nodes.GetArray(), nodes.GetArray() + nodes.GetCount()),
              (std::vector{first, deep, last}));
    EXPECT_EQ(RemoveBadPolygonsFromMeshes(scene).GetCount(), 0);
}

}  // namespace
