#include "zemfilesdk/attributes/trim_nurbs_surface.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <random>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/boundary.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

using Points = std::vector<KZemVector2>;
using Counts = std::vector<int>;

const Points kSquare = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};

Points Reversed(const Points& points)
{
    return {points.rbegin(), points.rend()};
}

/// Returns how often the polygon winds around the point, or no value if the point is on an edge.
std::optional<int> WindingNumber(const Points& polygon, const KZemVector2& point)
{
    double angle = 0;
    for (size_t i = 1; i < polygon.size(); ++i) {
        const KZemVector2 a = polygon[i - 1] - point;
        const KZemVector2 b = polygon[i] - point;
        const double cross = a.x * b.y - a.y * b.x;
        if (cross == 0 && a.DotProduct(b) <= 0) return std::nullopt;
        angle += std::atan2(cross, a.DotProduct(b));
    }
    return int(std::lround(angle / (2 * M_PI)));
}

class Boundary : public ManagerFixture {
protected:
    /// Creates a boundary from polylines. A single polyline is a closed curve, several are open curves.
    KZemBoundary* MakeBoundary(const std::vector<Points>& curves)
    {
        KZemBoundary* boundary = KZemBoundary::Create(manager, "boundary");
        for (const Points& points : curves) {
            KZemNurbsCurve* curve = KZemNurbsCurve::Create(manager, "curve");
            curve->SetOrder(2);
            curve->SetDimension(KZemNurbsCurve::e2D);
            curve->InitControlPoints(int(points.size()),
                                     curves.size() > 1 ? KZemNurbsCurve::eOpen : KZemNurbsCurve::eClosed);
            for (size_t i = 0; i < points.size(); ++i) {
                curve->SetControlPointAt({points[i].x, points[i].y, 0}, int(i));
            }
            boundary->AddCurve(curve);
        }
        return boundary;
    }
};

class TrimNurbsSurface : public Boundary {
protected:
    void AddRegions(const Counts& counts)
    {
        for (int count : counts) {
            trim->BeginTrimRegion();
            for (int i = 0; i < count; ++i) ASSERT_TRUE(trim->AddBoundary(MakeBoundary({kSquare})));
        }
    }

    /// Returns the number of boundaries in each region. Also checks their property "OuterBoundary".
    static Counts GetRegions(const KZemTrimNurbsSurface& surface)
    {
        Counts counts;
        for (int region = 0; region < surface.GetTrimRegionCount(); ++region) {
            counts.push_back(surface.GetBoundaryCount(region));
            for (int i = 0; i < counts.back(); ++i) {
                EXPECT_EQ(KZemGet<bool>(surface.GetBoundary(i, region)->FindProperty("OuterBoundary")),
                          i == 0);
            }
        }
        return counts;
    }

    KZemTrimNurbsSurface* trim = KZemTrimNurbsSurface::Create(manager, "trim");
    KZemNurbsSurface* surface = KZemNurbsSurface::Create(manager, "surface");
};

}  // namespace

TEST_F(Boundary, IsCounterClockwiseReturnsTrueOnlyForCounterClockwiseLoops)
{
    const Points counterClockwise[] = {
        kSquare,
        {{2, 0}, {0, 1}, {0, -1}, {2, 0}},
        {{1, 0}, {1, 1}, {0, 0}, {1, -1}, {1, 0}},
        // The corner (9, 5), next to the vertical edge on the right, is concave.
        {{9, 5}, {10, 0}, {10, 10}, {0, 10}, {9, 5}},
        // The end differs from the start by a rounding error.
        {{2, 0}, {0, 1}, {0, -1}, {2, 1e-9}},
        {{2, 0}, {0, 1}, {0, -1}, {2 - 1e-9, 1e-9}},
    };
    for (const Points& points : counterClockwise) {
        EXPECT_TRUE(MakeBoundary({points})->IsCounterClockwise()) << &points - counterClockwise;
        EXPECT_FALSE(MakeBoundary({Reversed(points)})->IsCounterClockwise()) << &points - counterClockwise;
    }
    // Boundaries without an area.
    EXPECT_FALSE(MakeBoundary({{{1, 0}, {1, 1}, {1, 0}}})->IsCounterClockwise());
    EXPECT_FALSE(MakeBoundary({Points()})->IsCounterClockwise());
}

TEST_F(Boundary, IsPointInControlHullReturnsWhetherPointIsInsidePolygon)
{
    // Compares the results for random polygons with their winding numbers. The edges of a polygon can cross.
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        Points polygon(3 + random() % 7);
        for (KZemVector2& corner : polygon) corner.Set(random() % 9, random() % 9);
        polygon.push_back(polygon.front());
        const auto cut = polygon.begin() + 2;
        // The boundary consists of one or two curves.
        const KZemBoundary* boundary =
            round % 2 ? MakeBoundary({polygon})
                      : MakeBoundary({Points(polygon.begin(), cut + 1), Points(cut, polygon.end())});
        for (double x = -1; x < 10; ++x) {
            for (double y = -1; y < 10; ++y) {
                const auto winding = WindingNumber(polygon, {x, y});
                if (!winding) continue;  // The point is on an edge.
                // Points with an odd winding number are inside.
                ASSERT_EQ(boundary->IsPointInControlHull({x, y, 0}), *winding % 2 != 0)
                    << round << ": " << x << ", " << y;
            }
        }
    }
}

TEST_F(Boundary, ComputePointInBoundaryReturnsPointInsideNearStart)
{
    // The point is 0.01 away from the start, on the bisector of the corner there.
    const double d = 0.01 / std::sqrt(2);
    const struct {
        Points points;
        KZemVector4 inner;
    } cases[] = {
        {kSquare, {d, d, 0}},
        {{{0, 0}, {0, -1}, {-1, -1}, {-1, 1}, {1, 1}, {1, 0}, {0, 0}}, {-d, d, 0}},
        {{{0, 0}, {1, 0}, {0, -1}, {-1, 0}, {0, 0}}, {0, -0.01, 0}},
        {{{0, 0}, {0, 1}, {-1, 0}, {0, -1}, {0, 0}}, {-0.01, 0, 0}},
        {{{5, 5}}, {0, 0, 0}},  // Too few control points.
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(MakeBoundary({c.points})->ComputePointInBoundary() == c.inner) << &c - cases;
    }
}

TEST_F(Boundary, LineSegmentIntersectFindsNonParallelSegmentsThatMeet)
{
    // `meet` is the expected result for the segments from `a` to `b` and from `c` to `d`, in either order.
    const struct {
        KZemVector4 a, b, c, d;
        bool meet;
    } cases[] = {
        {{0, 0, 0}, {2, 2, 0}, {0, 2, 0}, {2, 0, 0}, true},
        {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {2, 1, 0}, true},
        {{0, 0.1, 0}, {1, 0.1, 0}, {0.2, -0.7, 0}, {0.9, 0.6, 0}, true},
        {{0, 0, 0}, {1, 1, 0}, {0, 3, 0}, {3, 0, 0}, false},
        {{0, 0, 0}, {2, 2, 0}, {3, 3, 0}, {1, 1, 0}, false},  // Parallel and overlapping.
    };
    const KZemBoundary* boundary = MakeBoundary({});
    for (const auto& c : cases) {
        EXPECT_EQ(boundary->LineSegmentIntersect(c.a, c.b, c.c, c.d), c.meet) << &c - cases;
        EXPECT_EQ(boundary->LineSegmentIntersect(c.c, c.d, c.a, c.b), c.meet) << &c - cases;
    }
}

TEST_F(Boundary, IsValidRequiresClosedLoopOfTwoDimensionalCurves)
{
    // `MakeBoundary` creates a curve from each list of points.
    EXPECT_FALSE(MakeBoundary({})->IsValid(false));
    EXPECT_TRUE(MakeBoundary({{{0, 0}, {1, 0}, {1, 1}}, {{1, 1}, {0, 0}}})->IsValid(true));
    EXPECT_FALSE(MakeBoundary({Points(), Points()})->IsValid(true));

    // With `false`, gaps between the curves are allowed.
    KZemBoundary* gap = MakeBoundary({{{0, 0}, {1, 0}, {1, 1}}, {{1, 1}, {0, 1}}});
    EXPECT_FALSE(gap->IsValid(true));
    EXPECT_TRUE(gap->IsValid(false));
    // This curve no longer passes through its first control point, so the gap isn't checked.
    gap->GetCurve(0)->GetKnotVector()[0] = -1;
    EXPECT_TRUE(gap->IsValid(true));
    // A single open curve isn't a loop.
    gap->GetCurve(1)->Destroy();
    EXPECT_FALSE(gap->IsValid(false));

    KZemBoundary* spatial = MakeBoundary({kSquare});
    spatial->GetCurve(0)->SetDimension(KZemNurbsCurve::e3D);
    EXPECT_FALSE(spatial->IsValid(false));
}

TEST_F(TrimNurbsSurface, AddBoundaryAddsToLastRegion)
{
    AddRegions({2, 3});  // Two regions, with 2 and 3 boundaries.
    EXPECT_FALSE(trim->AddBoundary(nullptr));
    EXPECT_FALSE(trim->AddBoundary(trim->GetBoundary(0, 0)));  // Already in a region.
    EXPECT_EQ(GetRegions(*trim), Counts({2, 3}));
    // Indices after the end of a region continue in the next region.
    EXPECT_EQ(trim->GetBoundary(0, 1), trim->GetBoundary(2, 0));
    EXPECT_EQ(trim->GetBoundary(3, 1), nullptr);
    EXPECT_EQ(trim->GetBoundary(-1, 0), nullptr);
    EXPECT_EQ(trim->GetBoundaryCount(2), -1);
    EXPECT_EQ(trim->GetBoundaryCount(-1), -1);

    // After all boundaries are destroyed, the next one starts a new region.
    trim->ClearBoundaries();
    EXPECT_EQ(CountLiving<KZemBoundary>(), 0);
    trim->AddBoundary(MakeBoundary({kSquare}));
    EXPECT_EQ(GetRegions(*trim), Counts({1}));
}

TEST_F(TrimNurbsSurface, BoundariesCreatedInSurfaceJoinRegionsWhenAdded)
{
    // Boundaries that are created in the surface are connected to it, but don't belong to a region until
    // `AddBoundary` or `RebuildRegions` is called.
    KZemScene* scene = KZemScene::Create(manager, "");
    scene->ConnectSrcObject(trim);
    KZemBoundary* boundaries[3];
    for (KZemBoundary*& boundary : boundaries) boundary = KZemBoundary::Create(trim, "");
    EXPECT_EQ(GetRegions(*trim), Counts());
    // Each step adds a boundary. `regions` contains the number of boundaries in each region afterwards.
    const struct {
        int index;
        bool opensRegion;
        Counts regions;
    } steps[] = {{2, true, {1}}, {0, false, {2}}, {1, true, {2, 1}}};
    for (const auto& step : steps) {
        if (step.opensRegion) trim->BeginTrimRegion();
        EXPECT_TRUE(trim->AddBoundary(boundaries[step.index]));
        EXPECT_FALSE(trim->AddBoundary(boundaries[step.index]));  // Already in a region.
        EXPECT_EQ(GetRegions(*trim), step.regions);
    }
    EXPECT_EQ(trim->GetBoundary(0, 0), boundaries[2]);
    EXPECT_EQ(trim->GetBoundary(1, 0), boundaries[0]);
    EXPECT_EQ(boundaries[0]->GetDocument(), scene);
}

TEST_F(TrimNurbsSurface, RemovingBoundaryKeepsOthersInTheirRegions)
{
    // At the start, the regions have 2, 1 and 3 boundaries. `index` is the removed boundary among those of
    // all regions, and `left` contains the number of remaining boundaries in each region.
    const struct {
        int index;
        Counts left;
    } cases[] = {{0, {1, 1, 3}}, {1, {1, 1, 3}}, {2, {2, 3}}, {3, {2, 1, 2}}, {5, {2, 1, 2}}};
    for (const auto& c : cases) {
        for (bool isDestroyed : {false, true}) {
            trim->ClearBoundaries();
            AddRegions({2, 1, 3});
            KZemBoundary* boundary = trim->GetBoundary(c.index);
            if (isDestroyed) {
                boundary->Destroy();
            } else {
                trim->DisconnectSrcObject(boundary);
            }
            EXPECT_EQ(GetRegions(*trim), c.left) << c.index;
            EXPECT_EQ(GetRegions(*trim->TypedClone(nullptr, KZemObject::eDeepClone)), c.left) << c.index;
        }
    }
}

TEST_F(TrimNurbsSurface, RebuildRegionsStartsRegionAtEachOuterBoundary)
{
    for (bool isOuter : {false, false, true, false}) {
        KZemTypedProperty<bool>(KZemBoundary::Create(trim, "")->FindProperty("OuterBoundary")).Set(isOuter);
    }
    // The first boundary always starts a region.
    trim->RebuildRegions();
    EXPECT_EQ(GetRegions(*trim), Counts({2, 2}));
}

TEST_F(TrimNurbsSurface, IsValidRequiresSurfaceAndCounterClockwiseOuterBoundary)
{
    EXPECT_TRUE(trim->IsValid(true));  // There are no regions to check.
    AddRegions({2});
    EXPECT_FALSE(trim->IsValid(true));  // There is no NURBS surface yet.
    trim->SetNurbsSurface(surface);
    EXPECT_TRUE(trim->IsValid(true));
    // The outer boundary of the second region is clockwise. The first region is still valid.
    trim->EndTrimRegion();
    trim->AddBoundary(MakeBoundary({Reversed(kSquare)}));
    EXPECT_FALSE(trim->IsValid(true));
    EXPECT_TRUE(trim->IsValid(0, true));
    // A hole without curves makes the first region invalid.
    trim->GetBoundary(1, 0)->ClearCurves();
    EXPECT_FALSE(trim->IsValid(0, true));
}

TEST_F(TrimNurbsSurface, ClonesOwnTheirBoundariesAndShareTheSurface)
{
    AddRegions({2, 3});  // Two regions, with 2 and 3 boundaries.
    trim->SetNurbsSurface(surface);
    trim->SetFlipNormals(true);
    surface->AddShape(KZemShape::Create(manager, ""), "smile");
    const KZemTrimNurbsSurface* clones[] = {trim->TypedClone(nullptr, KZemObject::eReferenceClone),
                                            trim->TypedClone(nullptr, KZemObject::eDeepClone)};
    // Destroying the boundaries of the original doesn't affect those of the clones.
    trim->GetBoundary(0, 0)->ClearCurves();
    trim->ClearBoundaries();
    trim->Destroy();
    for (const KZemTrimNurbsSurface* clone : clones) {
        EXPECT_EQ(GetRegions(*clone), Counts({2, 3}));
        EXPECT_TRUE(clone->IsValid(true));
        EXPECT_TRUE(clone->GetFlipNormals());
        EXPECT_EQ(clone->GetNurbsSurface(), surface);
        EXPECT_EQ(clone->GetShapeCount(), 1);
    }
}

TEST_F(TrimNurbsSurface, AssignmentKeepsBoundariesAndCurvesOfSource)
{
    KZemBoundary* boundary = MakeBoundary({kSquare});
    KZemBoundary* otherBoundary = KZemBoundary::Create(manager, "");
    otherBoundary->AddCurve(boundary->GetCurve(0));
    *otherBoundary = *boundary;
    for (const KZemBoundary* user : {boundary, otherBoundary}) EXPECT_EQ(user->GetCurveCount(), 1);

    KZemTrimNurbsSurface* other = KZemTrimNurbsSurface::Create(manager, "");
    for (KZemTrimNurbsSurface* user : {trim, other}) {
        for (KZemBoundary* shared : {boundary, otherBoundary}) user->AddBoundary(shared);
    }
    *other = *trim;
    for (const KZemTrimNurbsSurface* user : {trim, other}) EXPECT_EQ(GetRegions(*user), Counts({2}));
}

TEST_F(TrimNurbsSurface, ControlPointsAndShapesBelongToTheNurbsSurface)
{
    // Without a NURBS surface, there are no control points, and `AddShape` fails.
    KZemShape* shape = KZemShape::Create(manager, "");
    EXPECT_EQ(trim->GetControlPointsCount(), 0);
    EXPECT_EQ(trim->GetLastErrorID(), KZemGeometry::eNoError);
    EXPECT_EQ(trim->AddShape(shape, "smile"), -1);
    EXPECT_EQ(trim->GetLastErrorID(), KZemGeometry::eNoSurface);

    KZemNode* node = KZemNode::Create(manager, "node");
    node->SetNodeAttribute(trim);
    EXPECT_EQ(node->GetTrimNurbsSurface(), trim);
    trim->SetNurbsSurface(KZemNurbsSurface::Create(manager, "replaced"));
    trim->SetNurbsSurface(surface);
    surface->InitControlPoints(4);
    surface->InitNormals();
    trim->SetControlPointAt({1, 2, 3}, {0, 0, 1}, 2);
    EXPECT_EQ(trim->GetControlPoints(), surface->GetControlPoints());
    EXPECT_EQ(surface->GetControlPoints()[2].y, 2);

    EXPECT_EQ(trim->AddShape(shape, "smile"), 0);
    EXPECT_EQ(surface->GetShape(0), shape);
    EXPECT_NE(trim->GetShapeChannel("smile", false, "Default"), nullptr);
}
