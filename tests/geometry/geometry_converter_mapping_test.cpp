#include <random>

#include "tests/geometry/deformed_surface.h"

namespace {

using namespace tagged_mesh;
using Points = std::vector<KZemVector4>;

class Mapping : public DeformedSurfaces {
protected:
    /// Creates a mesh whose normals point along Z.
    KZemMesh* MeshOf(const Points& points, const Polygons& polygons = {})
    {
        KZemMesh* mesh = MakeMesh(manager, int(points.size()), polygons);
        mesh->InitNormals();
        for (int i = 0; i < int(points.size()); ++i) mesh->SetControlPointAt(points[i], {0, 0, 1}, i);
        return mesh;
    }

    /// Computes how much the control points of `source` influence those of `mesh`.
    bool Map(KZemGeometry* source, KZemMesh* mesh, bool scaleUV = false)
    {
        mapping.Reset(source->GetControlPointsCount(), mesh->GetControlPointsCount());
        return converter.ComputeGeometryControlPointsWeightedMapping(source, mesh, &mapping, scaleUV);
    }

    /// Returns the source points that influence a point, with their weights, rounded to six digits.
    Weights RelationsOf(int point) const
    {
        Weights relations;
        for (int i = 0; i < mapping.GetRelationCount(mapping.eDestination, point); ++i) {
            const auto [source, weight] = mapping.GetRelation(mapping.eDestination, point, i);
            relations.emplace_back(source, std::round(weight * 1e6) / 1e6);
        }
        return relations;
    }

    const Points corners = {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {4, 4, 0}};
    KZemWeightedMapping mapping{0, 0};
};

TEST_F(Mapping, PointsGetWeightsFromTriangleTheyHitOrElseFromNeighbors)
{
    // The mapping defines how much each control point of the source influences each point of the mesh. For
    // this, it projects the point onto the triangles of the source, along the normal of the point. If the
    // point hits no triangle, it gets the weights of its neighbors in the mesh.
    KZemMesh* source = MeshOf(corners, {{0, 1, 2}});
    KZemMesh* mesh =
        MeshOf({{1, 2, -7}, {0, 0, 0}, {4, 0, 0}, {1, 0, 0}, {0, 4, 0}, {0, 4, 0}, {0, 4, 0}, {9, 9, 9}},
               {{1, 2, 3}, {4, 5, 6}});
    // The normals of the points 3 and 6 are parallel to the source, so these points don't hit it.
    for (const int miss : {3, 6}) mesh->SetControlPointNormalAt({1, 0, 0}, miss);
    ASSERT_TRUE(Map(source, mesh));
    // `RelationsOf(0)` returns the control points of the source that influence point 0, with their weights.
    // The point hits the source at (1, 2) = 0.25 * (0, 0) + 0.25 * (4, 0) + 0.5 * (0, 4).
    EXPECT_EQ(RelationsOf(0), (Weights{{0, 0.25}, {1, 0.25}, {2, 0.5}}));
    // This point is at the same position as control point 1 of the source.
    EXPECT_EQ(RelationsOf(2), (Weights{{1, 1}}));
    // Point 3 has the neighbors 1 and 2, at the distances 1 and 3. Their shares are proportional to these
    // distances, 1/4 and 3/4. So the farther neighbor counts more.
    EXPECT_EQ(RelationsOf(3), (Weights{{0, 0.25}, {1, 0.75}}));
    // Point 6 has the neighbors 4 and 5, which are at the same position. So both count equally.
    EXPECT_EQ(RelationsOf(6), (Weights{{2, 0.5}, {2, 0.5}}));
    // This point misses the source and has no neighbors.
    EXPECT_EQ(RelationsOf(7), Weights{});
}

TEST_F(Mapping, PointsAreProjectedEvenIfNormalsArentMappedByControlPoint)
{
    // Each control point is projected onto the source along its normal. Here, the normals belong to corners,
    // to polygons or to the whole mesh instead. So the normal of point 0 is calculated from those of its
    // corners, which have the indices 2 and 3.
    //
    // The point hits the source along the normal `out`, but not along `aside`.
    const KZemVector4 out(0, 0, 1), aside(1, 0, 0);
    const struct {
        Element::EMappingMode mapping;
        std::vector<KZemVector4> values;
        Ints indices;
    } cases[] = {
        // Opposite normals don't cancel each other out.
        {Element::eByPolygonVertex, {aside, aside, out, -out, aside, aside}, {}},
        {Element::eByPolygonVertex, {aside, out}, {0, 0, 1, 1, 0, 0}},
        {Element::eByPolygon, {out, out}, {}},
        {Element::eByPolygon, {aside, out}, {1, 1}},
        {Element::eAllSame, {out}, {}},
    };
    KZemMesh* source = MeshOf(corners, {{0, 1, 2}});
    for (const auto& c : cases) {
        // Two polygons with the same control points, which face in opposite directions.
        KZemMesh* mesh = MeshOf({{1, 2, -7}, {9, 0, 0}, {0, 9, 0}}, {{2, 1, 0}, {0, 1, 2}});
        mesh->GetLayer(0)->GetNormals()->GetDirectArray().Clear();
        SetElement(*mesh->GetLayer(0)->GetNormals(), c.mapping, c.values, c.indices);
        ASSERT_TRUE(Map(source, mesh));
        // The point hits the source at (1, 2) = 0.25 * (0, 0) + 0.25 * (4, 0) + 0.5 * (0, 4).
        EXPECT_EQ(RelationsOf(0), (Weights{{0, 0.25}, {1, 0.25}, {2, 0.5}})) << c.mapping;
    }
}

TEST_F(Mapping, WeightsDontDependOnSizeOfMeshes)
{
    for (const double unit : {1e6, 1e-3, 1e-9}) {
        Points triangle = {corners[0], corners[1], corners[2]}, probe = {{1, 2, -7}};
        for (KZemVector4& point : triangle) point *= unit;
        probe[0] *= unit;
        ASSERT_TRUE(Map(MeshOf(triangle, {{0, 1, 2}}), MeshOf(probe)));
        // In each unit, the point hits the triangle at (1, 2) = 0.25 * (0, 0) + 0.25 * (4, 0) + 0.5 * (0, 4).
        EXPECT_EQ(RelationsOf(0), (Weights{{0, 0.25}, {1, 0.25}, {2, 0.5}})) << unit;
    }
}

TEST_F(Mapping, FailedMappingAddsNoWeightsSkinsOrShapes)
{
    // The points of a mesh are mapped to the triangles of a source. `inFirst` contains a point that hits the
    // triangle {0, 1, 2}. `inBoth` contains another point, which misses this triangle.
    const Points inFirst = {{1, 1, 1}}, inBoth = {{1, 1, 1}, {3, 3, 1}};
    // The point hits the first triangle, so the second polygon doesn't have to be a triangle.
    EXPECT_TRUE(Map(MeshOf(corners, {{0, 1, 2}, {0, 1, 3, 2}}), MeshOf(inFirst)));
    // The source and the destination of mappings that fail.
    const std::pair<KZemGeometry*, KZemMesh*> cases[] = {
        // The second point misses the first triangle, and the next polygon isn't a triangle.
        {MeshOf(corners, {{0, 1, 2}, {0, 1, 3, 2}, {1, 3, 2}}), MeshOf(inBoth)},
        // Polygons refer to missing control points.
        {MeshOf(corners, {{0, 1, 2}, {1, 4, 2}}), MeshOf(inBoth)},
        {MeshOf(corners, {{0, 1, 2}}), MeshOf(inBoth, {{0, 1, 2}})},
        // The destination has no normals.
        {MeshOf(corners, {{0, 1, 2}}), MakeMesh(manager, 1, {})},
        // The source has no control points.
        {MeshOf({}), MeshOf(inFirst)},
        // The destination has no UVs.
        {MakeNurbs(), MeshOf(inFirst)},
        // Cardinal patches can't be mapped by UVs.
        {MakePatch(KZemPatch::eCardinal), converter.TriangulateNurb(MakeNurbs())},
    };
    // `Deform` adds a skin and a shape to the source. A successful mapping would copy them to the mesh.
    for (const auto& [source, mesh] : cases) {
        EXPECT_FALSE(Map(Deform(source), mesh));
        EXPECT_EQ(RelationsOf(0), Weights{});
        EXPECT_EQ(mesh->GetDeformerCount() + mesh->GetShapeCount(), 0);
    }
    // The mapping is for two control points, but the mesh has only one.
    mapping.Reset(4, 2);
    EXPECT_FALSE(converter.ComputeMeshToMeshControlPointsWeightedMapping(MeshOf(corners, {{0, 1, 2}}),
                                                                         MeshOf(inFirst), &mapping));
}

TEST_F(Mapping, PointsHitNearestTriangleOrFirstOneIfDistancesAreEqual)
{
    // Maps 200 random points to 200 random triangles. All coordinates are integers, so many hits are exactly
    // on the edges of triangles and of their bounding boxes.
    std::mt19937 random(7);
    // Returns a random point whose coordinates are integers from `-reach` to `reach`.
    const auto near = [&](int reach) {
        const auto draw = [&] { return int(random() % (2 * reach + 1)) - reach; };
        return KZemVector4{double(draw()), double(draw()), double(draw())};
    };
    Points points, probes;
    Polygons triangles;
    for (int i = 0; i < 600; i += 3) {
        const KZemVector4 center = near(6);
        for (int k = 0; k < 3; ++k) points.push_back(center + near(2));
        triangles.push_back({i, i + 1, i + 2});
        probes.push_back(near(8));
    }
    KZemMesh* mesh = MeshOf(probes);
    for (int i = 0; i < int(probes.size()); ++i) mesh->SetControlPointNormalAt(near(1), i);

    // Find the expected triangle of each point by mapping the points to each triangle separately. -1 means
    // that the point hits no triangle.
    Ints expected(probes.size(), -1);
    std::vector<double> distances(probes.size(), HUGE_VAL);
    for (int t = 0; t < int(triangles.size()); ++t) {
        ASSERT_TRUE(Map(MeshOf(points, {triangles[t]}), mesh));
        for (size_t i = 0; i < probes.size(); ++i) {
            const Weights relations = RelationsOf(int(i));
            KZemVector4 hit(0, 0, 0);
            for (const auto& [point, weight] : relations) hit += points[point] * weight;
            const double distance = hit.Distance(probes[i]);
            if (relations.empty() || distance > distances[i] - 1e-4) continue;
            distances[i] = distance;
            expected[i] = t;
        }
    }
    // Now map the points to all triangles at once. They have to hit the same triangles.
    ASSERT_TRUE(Map(MeshOf(points, triangles), mesh));
    // The control points of triangle `t` have the indices 3t to 3t + 2.
    for (size_t i = 0; i < probes.size(); ++i)
        EXPECT_EQ(RelationsOf(int(i)).empty() ? -1 : RelationsOf(int(i))[0].first / 3, expected[i]) << i;
    // More than 50 of the 200 points hit a triangle.
    EXPECT_LT(std::count(expected.begin(), expected.end(), -1), 150);
}

TEST_F(Mapping, AllPointsGetSkinWeightsEvenIfMostMissTheSource)
{
    KZemPatch* sheet = MakePatch(KZemPatch::eLinear);
    sheet->SetStep(20, 20);
    KZemMesh* mesh = converter.TriangulatePatch(sheet);
    const int count = mesh->GetControlPointsCount();
    for (int i = 0; i < count; ++i) mesh->SetControlPointNormalAt({0, 0, 1}, i);
    // The source is a small triangle in a corner of the mesh. Most points of the mesh don't hit it, and get
    // the weights of their neighbors. `Deform` adds a skin with two clusters to the source.
    ASSERT_TRUE(Map(Deform(MeshOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}})), mesh));
    const Weights first = WeightsOf(ClusterOf(*mesh, 0)), second = WeightsOf(ClusterOf(*mesh, 1));
    // At each point, the weights of the two clusters add up to 1.
    ASSERT_TRUE(int(first.size()) == count && int(second.size()) == count);
    for (int i = 0; i < count; ++i) ASSERT_NEAR(first[i].second + second[i].second, 1, 1e-12) << i;
}

TEST_F(Mapping, MappingByUVsCopiesSkinAndShapesFromSurfaceToMesh)
{
    // The numbers are the counts of control points in U. `true` closes the patch in U.
    KZemGeometry* const surfaces[] = {
        MakePatch(KZemPatch::eBezier, 7),       MakePatch(KZemPatch::eBSpline, 5, true),
        MakePatch(KZemPatch::eLinear, 4, true), MakeNurbs(),
        MakeNurbs(6, KZemNurb::eClosed),        MakeNurbs(5, KZemNurb::ePeriodic),
    };
    for (KZemGeometry* surface : surfaces) {
        KZemNurb* nurb = KZemCheckedCast<KZemNurb>(surface);
        // The mapping swaps U and V of a `KZemNurb`, so triangulate a copy in which they are swapped.
        KZemMesh* mesh = nurb ? converter.TriangulateNurb(converter.FlipNurb(nurb, true, true))
                              : converter.TriangulatePatch(KZemCheckedCast<KZemPatch>(surface));
        // Adds a skin and a shape to the surface. The mapping copies them to the mesh. The UVs of the mesh
        // contain the position of each control point on the surface.
        Deform(surface);
        ASSERT_TRUE(Map(surface, mesh, true));
        // The second call replaces the skin and keeps the shapes, so the number of objects stays the same.
        const int living = CountLiving<KZemObject>();
        ASSERT_TRUE(Map(surface, mesh, true));
        EXPECT_EQ(CountLiving<KZemObject>(), living);
        // Each point of the mesh has the same skin weights and the same position in the shape as the surface
        // has there.
        ExpectSkinFollows(*mesh);
        ExpectShapeFollows(*mesh);
    }
}

TEST_F(Mapping, UVsOutsideTheSurfaceAreClampedToItsEdge)
{
    // The surface has 5 × 4 control points, and UVs from 0 to 2. At each corner of the surface, only one
    // control point influences the mesh. `source` is its index: 0, 4, 15 or 19.
    const struct {
        KZemVector2 uv;
        bool swapUV;
        int source;
    } cases[] = {{{0, 0}, false, 0},  {{2, 0}, false, 4},    {{2, 0}, true, 15},
                 {{9, 9}, false, 19}, {{NAN, -3}, false, 0}, {{-1, INFINITY}, false, 15}};
    for (const auto& c : cases) {
        for (const auto mode : {Element::eByPolygonVertex, Element::eByControlPoint}) {
            KZemMesh* mesh = MakeMesh(manager, 3, {{0, 1, 2}});
            // Only the first control point has a valid UV index, 0. The indices of the others, 1 and -1,
            // refer to no UV.
            SetElement(AddElement<KZemLayerElementUV>(*mesh, Element::eDiffuseTextures, true), mode, {c.uv},
                       {0, 1, -1});
            mapping.Reset(20, 3);
            ASSERT_TRUE(converter.ComputeNurbToMeshControlPointsWeightedMapping(
                MakeNurbs<KZemNurbsSurface>(), mesh, &mapping, false, c.swapUV));
            EXPECT_EQ(RelationsOf(0), (Weights{{c.source, 1}}));
            // No control point of the surface influences the points without a UV.
            EXPECT_TRUE(RelationsOf(1).empty() && RelationsOf(2).empty());
        }
    }
}

TEST_F(Mapping, ConvertClustersReplacesSkinWithCopyOfSourceSkin)
{
    // The cluster of the source has the link mode `mode` and the weight 0.5. With `eNormalize`, this weight
    // counts as 1, because there is no other cluster.
    //
    // The new cluster has the link mode `newMode` and the weight `weight`.
    const struct {
        KZemCluster::ELinkMode mode, newMode;
        double weight;
    } cases[] = {{KZemCluster::eNormalize, KZemCluster::eTotal1, 0.25},
                 {KZemCluster::eAdditive, KZemCluster::eAdditive, 0.125}};
    for (const auto& c : cases) {
        KZemMesh *source = MeshOf(corners), *mesh = MeshOf(corners);
        KZemCluster* cluster = AddSkin(*source, {{0, 0.5}});
        KZemXMatrix matrix, copied;
        matrix.SetT({1, 2, 3});
        cluster->SetLinkMode(c.mode);
        cluster->SetTransformLinkMatrix(matrix);
        cluster->SetAssociateModel(bone);
        cluster->SetUserData("id", "text");
        AddSkin(*mesh, {{1, 1}});
        mesh->AddDeformer(source->GetDeformer(0));
        mapping.Reset(4, 4);
        // Point 2 of the mesh gets weights from the points 0 and 1 of the source, in the ratio 1 to 3. Signs
        // are ignored. Only point 0 belongs to the cluster, so its weight is multiplied by 1/4:
        // 1 * 1/4 = 0.25 and 0.5 * 1/4 = 0.125.
        mapping.Add(0, 2, 1);
        mapping.Add(1, 2, -3);

        converter.ConvertClusters(source, mesh, &mapping);
        // The new skin replaces both skins of the mesh. The source keeps its skin.
        ASSERT_TRUE(mesh->GetDeformerCount() == 1 && source->GetDeformerCount() == 1);
        const KZemCluster& made = ClusterOf(*mesh, 0);
        EXPECT_EQ(WeightsOf(made), (Weights{{2, c.weight}}));
        EXPECT_EQ(made.GetLinkMode(), c.newMode);
        EXPECT_EQ(made.GetTransformLinkMatrix(copied), matrix);
        EXPECT_EQ(made.GetAssociateModel(), bone);
        EXPECT_STREQ(made.GetUserData("id").Buffer(), "text");
    }
}

TEST_F(Mapping, AddAlternateGeometryCopiesShapesOnlyFromAttachedSource)
{
    // `AddAlternateGeometry` attaches another geometry to the node. With `true`, it also copies the skin and
    // the shapes of the source to this geometry. The source is the second argument, and has to be attached to
    // the node already. Without a mapping between both geometries, nothing is copied.
    KZemMesh *source = Deform(MeshOf(corners)), *mesh = MeshOf(corners), *plain = MeshOf(corners);
    KZemNode* node = NodeWith(source);
    source->SetDefaultShape(0, 40);
    // Fails, because `plain` isn't attached to the node yet, so it can't be the source.
    EXPECT_FALSE(converter.AddAlternateGeometry(node, plain, mesh, &mapping, true));
    EXPECT_TRUE(converter.AddAlternateGeometry(node, source, plain, nullptr, true));
    // Fails, because `plain` is already attached now.
    EXPECT_FALSE(converter.AddAlternateGeometry(node, source, plain, &mapping, true));
    // `ConvertGeometryAnimation` copies the skin and the shapes later. It fails here, because `plain` was
    // attached without a mapping.
    EXPECT_FALSE(converter.ConvertGeometryAnimation(node, source, plain));
    EXPECT_EQ(CountLiving<KZemGeometryWeightedMap>(), 0);

    // The mesh keeps its shape "Frown", and gets the shape "Smile" of the source with its weight.
    mesh->AddShape(KZemShape::Create(manager, ""), "Frown");
    ASSERT_TRUE(converter.AddAlternateGeometry(node, source, mesh, new KZemWeightedMapping(4, 4), true));
    EXPECT_EQ(mesh->GetDefaultShape("Frown"), 0);
    EXPECT_EQ(mesh->GetDefaultShape("Smile"), 40);
    // The mapping of `mesh` belongs to `source`, not to `plain`.
    EXPECT_FALSE(converter.ConvertGeometryAnimation(node, plain, mesh));
}

TEST_F(Mapping, ConvertShapesGivesShapeNormalsTheMappingModeOfTheMesh)
{
    // The normals of the new mesh are mapped by corner if `isByCorner` is true, and by control point
    // otherwise.
    for (const bool isByCorner : {false, true}) {
        KZemMesh* source = MeshOf(corners, {{0, 1, 2}});
        // The source has two shapes. Only the shape "turned" has normals, which point along X.
        for (const char* name : {"turned", "plain"}) {
            KZemShape* shape = KZemShape::Create(manager, "");
            shape->InitControlPoints(4);
            if (*name == 't') shape->InitNormals();
            for (int i = 0; *name == 't' && i < 4; ++i) shape->SetControlPointNormalAt({1, 0, 0}, i);
            source->AddShape(shape, name);
        }
        KZemMesh* mesh = MeshOf({{1, 1, 0}, {2, 1, 0}, {1, 2, 0}, {9, 9, 0}}, {{0, 1, 2}});
        if (isByCorner) {
            mesh->InitNormals(3);
            for (int i = 0; i < 3; ++i) mesh->GetLayer(0)->GetNormals()->GetDirectArray().SetAt(i, {0, 0, 1});
        }
        // The points 0, 1 and 2 of the source influence the points with the same indices.
        mapping.Reset(4, 4);
        for (int i = 0; i < 3; ++i) mapping.Add(i, i, 1);
        converter.ConvertShapes(source, mesh, &mapping);
        ASSERT_EQ(mesh->GetShapeCount(), 2);
        // The new normals have the mapping mode of the new mesh.
        const KZemLayerElementNormal& normals = *mesh->GetShape(0)->GetLayer(0)->GetNormals();
        EXPECT_EQ(normals.GetMappingMode(), mesh->GetLayer(0)->GetNormals()->GetMappingMode());
        ASSERT_EQ(normals.GetDirectArray().GetCount(), isByCorner ? 3 : 4);
        for (int i = 0; i < 3; ++i) EXPECT_EQ(normals.GetDirectArray().GetAt(i), KZemVector4(1, 0, 0));
        EXPECT_FALSE(mesh->GetShape(1)->GetNormals());
        // Point 3 isn't influenced by the source, so it keeps its position and normal.
        EXPECT_EQ(mesh->GetShape(0)->GetControlPoints()[3], KZemVector4(9, 9, 0));
        if (isByCorner) continue;
        EXPECT_EQ(normals.GetDirectArray().GetAt(3), KZemVector4(0, 0, 1));
    }
}

}  // namespace
