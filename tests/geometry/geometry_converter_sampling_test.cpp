#include <climits>
#include <functional>
#include <random>

#include "tests/geometry/deformed_surface.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/geometry/surface_evaluator.h"

namespace {

using namespace tagged_mesh;

class Sampling : public DeformedSurfaces {
protected:
    KZemNurb* MakeRational()
    {
        KZemNurb* nurb = MakeNurbs();
        for (int i = 0; i < nurb->GetControlPointsCount(); ++i) nurb->GetControlPoints()[i].w = i % 4 - 0.5;
        return nurb;
    }

    static void Animate(KZemGeometry& geometry)
    {
        geometry.SetDefaultShape(0, 40);
        KFCurve* curve = geometry.GetShapeChannel(0, true, "Walk");
        curve->KeySetValue(curve->KeyAdd(KTime(1000)), 70);
    }

    static void ExpectAnimated(KZemGeometry& geometry)
    {
        EXPECT_EQ(geometry.GetDefaultShape(0), 40);
        const KFCurve* curve = geometry.GetShapeChannel(0, false, "Walk");
        ASSERT_TRUE(curve && curve->KeyGetCount() == 1);
        EXPECT_EQ(curve->KeyGetValue(0), 70);
    }
};

TEST_F(Sampling, TriangulateContinuousSurfaceJoinsClosedEdgesAndReversesWinding)
{
    // The control points are a grid of 2 × 2. If the surface is closed in U or V, additional triangles
    // connect the last control points with the first. `reverse` reverses the winding.
    //
    // For the last two triangles, `lastUVIndices` contains the UV index of each of the six corners, and
    // `lastUVs` contains the four UVs to which they refer.
    const struct {
        bool isUClosed, isVClosed, reverse;
        Polygons triangles;
        Ints lastUVIndices;
        std::vector<KZemVector2> lastUVs;
    } cases[] = {
        // clang-format off
        {false, false, false, {{0, 2, 1}, {1, 2, 3}}, {0, 2, 1, 1, 2, 3}, {{0, 0}, {1, 0}, {0, 1}, {1, 1}}},
        {false, false, true,  {{0, 1, 2}, {1, 3, 2}}, {0, 1, 2, 1, 3, 2}, {{0, 0}, {1, 0}, {0, 1}, {1, 1}}},
        {true,  false, false, {{0, 2, 1}, {1, 2, 3}, {1, 3, 0}, {0, 3, 2}},
                              {4, 6, 7, 7, 6, 5}, {{0.5, 0}, {1, 1}, {0.5, 1}, {1, 0}}},
        {false, true,  false, {{0, 2, 1}, {1, 2, 3}, {2, 0, 3}, {3, 0, 1}},
                              {4, 6, 5, 5, 6, 7}, {{0, 0.5}, {1, 0.5}, {0, 1}, {1, 1}}},
        {true,  true,  true,  {{0, 1, 2}, {1, 3, 2}, {1, 0, 3}, {0, 2, 3}, {2, 3, 0}, {3, 1, 0}, {3, 2, 1}, {2, 0, 1}},
                              {12, 15, 14, 15, 13, 14}, {{0.5, 0.5}, {1, 1}, {0.5, 1}, {1, 0.5}}},
        // clang-format on
    };
    for (const auto& c : cases) {
        KZEMSurfaceEvaluator evaluator;
        evaluator.SetUClosed(c.isUClosed);
        evaluator.SetVClosed(c.isVClosed);
        KZemMesh* mesh = MakeMesh(manager, 4, {});
        converter.TriangulateContinuousSurface(mesh, &evaluator, 2, 2, c.reverse);
        ASSERT_EQ(PolygonsOf(*mesh), c.triangles);
        const int count = mesh->GetPolygonCount();
        ASSERT_EQ(mesh->GetTextureUVCount(), 2 * count);
        for (int i = 0; i < 6; ++i)
            EXPECT_EQ(mesh->GetTextureUVIndex(count - 2 + i / 3, i % 3), c.lastUVIndices[i]);
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(mesh->GetLayer(0)->GetUVs()->GetDirectArray().GetAt(2 * count - 4 + i), c.lastUVs[i]);
    }
}

TEST_F(Sampling, TriangulateNurbCreatesRoundTubeWhoseNormalsMatchItsWinding)
{
    // The tube has two rings of control points. They are at the corners and the edge centers of a square. The
    // corners have a lower weight, which makes the tube exactly round.
    for (const KZemNurb::ENurbType form : {KZemNurb::eOpen, KZemNurb::eClosed}) {
        const int count = form == KZemNurb::eOpen ? 9 : 8;
        KZemNurb* tube = KZemNurb::Create(manager, "");
        tube->SetOrder(3, 2);
        tube->InitControlPoints(count, form, 2, KZemNurb::eOpen);
        std::copy_n(std::vector<double>{0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4}.data(), 12,
                    tube->GetUKnotVector());
        std::copy_n(std::vector<double>{0, 0, 1, 1}.data(), 4, tube->GetVKnotVector());
        for (int i = 0; i < 2 * count; ++i) {
            const double angle = i % count * M_PI / 4, radius = i % count % 2 ? M_SQRT2 : 1;
            tube->GetControlPoints()[i].Set(radius * cos(angle), radius * sin(angle), i / count, 1 / radius);
        }

        // The steps weren't set, so each of the 4 knot spans in U and the one in V are divided into 4 parts.
        // An open tube has 17 control points in each ring, since the first and the last are at the same
        // position. A closed tube has 16.
        const KZemMesh& mesh = *converter.TriangulateNurb(tube);
        ASSERT_EQ(mesh.GetControlPointsCount(), (count + 8) * 5);
        EXPECT_EQ(mesh.GetPolygonCount(), 16 * 4 * 2);
        for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
            const auto at = [&](int k) { return mesh.GetControlPoints()[mesh.GetPolygonVertex(i, k)]; };
            KZemVector4 normal;
            mesh.GetPolygonVertexNormal(i, 0, normal);
            // The radius of the tube is 1, and the winding of the triangles matches the normals.
            EXPECT_NEAR(std::hypot(at(0).x, at(0).y), 1, 1e-12);
            EXPECT_GT((at(1) - at(0)).CrossProduct(at(2) - at(0)).DotProduct(normal), 0);
            EXPECT_TRUE(at(0).w == 1 && normal.w == 1);
            EXPECT_NEAR(normal.Length(), 1, 1e-12);
        }
    }
}

TEST_F(Sampling, TriangulatingInvalidSurfaceFailsAndCreatesNoObjects)
{
    // Each of these functions makes a valid surface invalid.
    const std::function<void(KZemNurbsSurface&)> spoilers[] = {
        // The orders have to be from 1 to 6. In an open direction, they can't exceed the number of control
        // points.
        [](auto& s) { s.SetOrder(7, 3); },
        [](auto& s) { s.SetOrder(4, 0); },
        [](auto& s) { s.SetOrder(4, 5); },
        // The mesh would have too many control points.
        [](auto& s) { s.SetStep(5000, 5000); },
        [](auto& s) { s.SetStep(INT_MAX, INT_MAX); },
        // The knots aren't numbers.
        [](auto& s) { std::fill_n(s.GetUKnotVector(), s.GetUKnotCount(), NAN); },
        // There are no control points.
        [](auto& s) { s.InitControlPoints(0, s.eOpen, 0, s.eOpen); },
    };
    // These surfaces have too few control points.
    std::vector<KZemGeometry*> surfaces = {MakePatch(KZemPatch::eBezier, 3), MakeNurbs(),
                                           MakePatch(KZemPatch::eLinear)};
    surfaces[1]->SetControlPointCount(19);
    surfaces[2]->SetControlPointCount(15);
    for (const auto& spoil : spoilers) {
        auto* surface = Deform(MakeNurbs<KZemNurbsSurface>(8));
        spoil(*surface);
        surfaces.insert(surfaces.end(), {surface, converter.ConvertNurbsSurfaceToNurb(surface)});
    }
    for (KZemGeometry* surface : surfaces) {
        KZemNode* node = NodeWith(surface);
        const int living = CountLiving<KZemObject>();
        EXPECT_FALSE(converter.TriangulateInPlace(node));
        EXPECT_FALSE(converter.AddTriangulatedMeshGeometry(node, 1));
        EXPECT_EQ(node->GetGeometry(), surface);
        EXPECT_EQ(CountLiving<KZemObject>(), living);
    }
    // A `KZemNull` isn't a surface, the step can't be 0, and a mesh can't get an additional mesh.
    EXPECT_FALSE(converter.TriangulateInPlace(NodeWith(KZemNull::Create(manager, ""))));
    EXPECT_FALSE(converter.AddTriangulatedMeshGeometry(NodeWith(MakeNurbs()), 0));
    EXPECT_FALSE(converter.AddTriangulatedMeshGeometry(NodeWith(MakeMesh(manager, 8, kCube)), 1));
    EXPECT_EQ(converter.TriangulateNurb(nullptr), nullptr);
    EXPECT_EQ(converter.TriangulatePatch(nullptr), nullptr);
}

TEST_F(Sampling, TriangulateInPlaceRejectsHugeOrder)
{
    // The knots for this order would need gigabytes of memory.
    auto* surface = MakeNurbs<KZemNurbsSurface>();
    surface->SetOrder(INT_MAX - 10, INT_MAX - 10);
    EXPECT_FALSE(converter.TriangulateInPlace(NodeWith(surface)));
}

TEST_F(Sampling, TriangulateNurbIsFastWithManyEmptyKnotSpans)
{
    // All knot spans in U are empty, except the last. Evaluating all columns for each row would take minutes.
    constexpr int kColumns = 400000, kRows = 100000;
    KZemNurb* nurb = KZemNurb::Create(manager, "");
    nurb->SetOrder(2, 2);
    nurb->SetStep(1, kRows);
    nurb->InitControlPoints(kColumns, KZemNurb::eOpen, 2, KZemNurb::eOpen);
    std::fill_n(nurb->GetUKnotVector() + kColumns, 2, 1);
    std::fill_n(nurb->GetVKnotVector() + 2, 2, 1);
    Spread(*nurb);
    const KZemMesh& mesh = *converter.TriangulateNurb(nurb);
    ASSERT_EQ(mesh.GetControlPointsCount(), 2 * (kRows + 1));
    // The mesh has two columns. The control point with the index `kRows` is the first one in the middle row.
    // It is at the start of the last knot span in U, and halfway between the surface's rows 0 and 1.
    EXPECT_NEAR(mesh.GetControlPoints()[kRows].x, kColumns - 2, 1e-6);
    EXPECT_NEAR(mesh.GetControlPoints()[kRows].y, 0.5, 1e-6);
}

TEST_F(Sampling, TriangulateInPlaceKeepsSkinAndAnimatedShape)
{
    KZemGeometry* const geometries[] = {
        MakeMesh(manager, 8, kCube),
        MakePatch(KZemPatch::eBezier),
        // In U, each point of this patch depends on 4 control points, but there are only 3. So one counts
        // twice.
        MakePatch(KZemPatch::eBSpline, 3, true),
        MakeRational(),
        MakeNurbs(6, KZemNurb::eClosed),
        MakeNurbs(3, KZemNurb::ePeriodic),
        MakeNurbs<KZemNurbsSurface>(),
    };
    for (KZemGeometry* geometry : geometries) {
        SCOPED_TRACE(geometry->GetTypeName().Buffer());
        geometry->SetName("shell");
        // `Deform` adds a skin and a shape. Two nodes share the geometry.
        KZemNode* const nodes[] = {NodeWith(Deform(geometry)), NodeWith(geometry)};
        KZemNull* other = KZemNull::Create(manager, "");
        nodes[0]->AddNodeAttribute(other);
        // Animates the weight of the shape.
        Animate(*geometry);
        const int living = CountLiving<KZemGeometry>();
        for (KZemNode* node : nodes) {
            ASSERT_EQ(node->GetGeometry(), geometry);
            ASSERT_TRUE(converter.TriangulateInPlace(node));
            KZemMesh& mesh = *node->GetMesh();
            EXPECT_STREQ(mesh.GetName(), "shell");
            EXPECT_TRUE(mesh.GetPolygonCount() > 0 && mesh.IsTriangleMesh());
            EXPECT_EQ(ClusterOf(mesh, 0).GetDocument(), scene);
            // These functions check the skin weights, the positions in the shape and the animation.
            ExpectSkinFollows(mesh);
            ExpectShapeFollows(mesh);
            ExpectAnimated(mesh);
        }
        EXPECT_EQ(nodes[0]->GetNodeAttributeByIndex(1), other);
        // Each node has a new mesh, and the old geometry has been destroyed.
        EXPECT_EQ(CountLiving<KZemGeometry>(), living + 1);
    }
}

TEST_F(Sampling, TriangulateInPlaceCreatesSameLayerValuesAsTriangulateMesh)
{
    // `MakeTagged` creates a cube whose layers contain values of all types, such as normals and UVs.
    // `ReadTags` returns these values.
    KZemNode* node = NodeWith(MakeTagged(manager, 8, kCube));
    const Tags expected = ReadTags(*converter.TriangulateMesh(node->GetMesh()));
    ASSERT_TRUE(converter.TriangulateInPlace(node));
    EXPECT_EQ(FirstDifference(ReadTags(*node->GetMesh()), expected), "");
}

TEST_F(Sampling, AddTriangulatedMeshGeometryCopiesSkinAndShapes)
{
    // `pointCount` is the number of control points of the new mesh, in U times in V.
    //
    // The surfaces have the steps 2 in U and 3 in V. `AddTriangulatedMeshGeometry` multiplies them by 2, its
    // second argument. So it divides each segment of a surface into 4 parts in U, and into 6 parts in V. Two
    // segments in U have 2 * 4 + 1 = 9 control points.
    const struct {
        KZemGeometry* surface;
        int pointCount;
        bool hasNegativeShares;
    } cases[] = {
        {MakeRational(), 9 * 13, false},
        {MakePatch(KZemPatch::eLinear), 13 * 19, false},
        {MakePatch(KZemPatch::eCardinal), 5 * 7, true},
    };
    for (const auto& c : cases) {
        KZemNode* node = NodeWith(Deform(c.surface));
        Animate(*c.surface);
        // The node keeps the surface, and gets the mesh as an additional geometry.
        ASSERT_TRUE(converter.AddTriangulatedMeshGeometry(node, 2));
        EXPECT_EQ(node->GetGeometry(), c.surface);
        KZemMesh& mesh = *KZemCheckedCast<KZemMesh>(node->GetNodeAttributeByIndex(1));
        EXPECT_EQ(mesh.GetControlPointsCount(), c.pointCount);
        EXPECT_EQ(mesh.GetSourceGeometryWeightedMap()->GetSourceGeometry(), c.surface);
        EXPECT_EQ(mesh.GetSourceGeometryWeightedMap()->GetDocument(), scene);
        // The mapping of a cardinal patch contains negative weights (`hasNegativeShares`). A skin can't have
        // these, so its weights differ.
        if (!c.hasNegativeShares) ExpectSkinFollows(mesh);
        ExpectShapeFollows(mesh);
        ExpectAnimated(mesh);

        // Destroys the skin of the surface.
        c.surface->GetDeformer(0)->Destroy();
        const int maps = CountLiving<KZemGeometryWeightedMap>();
        // The map is destroyed with its mesh.
        mesh.Destroy();
        EXPECT_EQ(CountLiving<KZemGeometryWeightedMap>(), maps - 1);
        // A new mesh gets the shape, although the surface has no skin anymore.
        ASSERT_TRUE(converter.AddTriangulatedMeshGeometry(node, 1));
        ExpectShapeFollows(*KZemCheckedCast<KZemMesh>(node->GetNodeAttributeByIndex(1)));
    }
}

TEST_F(Sampling, TriangulateNurbAcceptsIncompleteShapeAndInvalidClusterIndices)
{
    KZemNurb* nurb = Deform(MakeNurbs());
    // The missing control points of the shape get the positions of the surface.
    nurb->GetShape(0)->SetControlPointCount(1);
    // The surface has only 20 control points, so the cluster refers to two that don't exist.
    ClusterOf(*nurb, 0).AddControlPointIndex(20, 1);
    ClusterOf(*nurb, 0).AddControlPointIndex(INT_MAX, 1);
    const KZemMesh& mesh = *converter.TriangulateNurb(nurb);
    ExpectSkinFollows(mesh);
    // The shape moves the first control point of the mesh, but not the last one.
    const int last = mesh.GetControlPointsCount() - 1;
    EXPECT_EQ(mesh.GetShape(0)->GetControlPoints()[0], Moved(mesh.GetControlPoints()[0]));
    EXPECT_EQ(mesh.GetShape(0)->GetControlPoints()[last], mesh.GetControlPoints()[last]);
}

TEST_F(Sampling, TriangulateNurbReturnsValidMeshOrNullForRandomSurfaces)
{
    // The orders, knots and cluster indices of these surfaces are random, and often invalid.
    std::mt19937 random(18);
    const auto below = [&](int limit) { return int(random() % limit); };
    int made = 0;
    for (int round = 0; round < 300; ++round) {
        KZemNurb* nurb = KZemNurb::Create(manager, "");
        nurb->SetOrder(below(7), 1 + below(3));
        nurb->InitControlPoints(below(8), KZemNurb::ENurbType(below(4)), 3, KZemNurb::ENurbType(below(4)));
        for (int i = 0; i < nurb->GetUKnotCount(); ++i) nurb->GetUKnotVector()[i] = below(9) ? below(6) : NAN;
        for (int i = 0; i < nurb->GetVKnotCount(); ++i) nurb->GetVKnotVector()[i] = i + below(3);
        KZemCluster& cluster = ClusterOf(*Deform(nurb), 0);
        std::generate_n(cluster.GetControlPointIndices(), cluster.GetControlPointIndicesCount(),
                        [&] { return below(60) - 20; });
        KZemMesh* mesh = converter.TriangulateNurb(nurb);
        if (!mesh) continue;
        ++made;
        const int count = mesh->GetControlPointsCount();
        for (const auto& [point, weight] : WeightsOf(ClusterOf(*mesh, 0))) ASSERT_LT(point, count);
        for (int i = 0; i < mesh->GetPolygonVertexCount(); ++i) {
            ASSERT_LT(mesh->mPolygonVertices[i], count);
            // Make some UV indices invalid. The mapping below has to ignore them.
            mesh->GetLayer(0)->GetUVs()->GetIndexArray().SetAt(i, below(4 * count) - count);
        }
        // The surface can be mapped to the mesh if it has at least one knot span in U.
        KZemWeightedMapping mapping(nurb->GetControlPointsCount(), count);
        EXPECT_EQ(converter.ComputeGeometryControlPointsWeightedMapping(nurb, mesh, &mapping, round % 2),
                  nurb->GetUSpanCount() > 0);
    }
    // More than 50 of the 300 surfaces are valid.
    EXPECT_GT(made, 50);
}

}  // namespace
