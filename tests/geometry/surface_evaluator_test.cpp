#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <cstdio>
#include <memory>
#include <numeric>
#include <random>
#include <sstream>

#include "tests/system/program.h"
#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/geometry/nurb_surface_evaluator.h"

using namespace zemsdk_vq_infra;

namespace {

using Doubles = std::vector<double>;
using Evaluator = std::unique_ptr<KZEMSurfaceEvaluator>;
using Nurbs = KZEMNURBSurfaceEvaluator;

Doubles RandomGrid(size_t count)
{
    std::mt19937 random(count);
    Doubles grid(count * 4);
    for (double& value : grid) value = std::uniform_real_distribution(0.5, 2.0)(random);
    return grid;
}

/// The results of an evaluator. Values that the evaluator doesn't write are 7.
struct Samples {
    Samples(KZEMSurfaceEvaluator& evaluator, size_t controlPoints)
        : columns(evaluator.GetUVertexCount()), rows(evaluator.GetVVertexCount()),
          points(columns * rows * 4, 7), normals(points), mapping(int(controlPoints), int(columns * rows))
    {
        evaluator.SetOutputPoints(points.data());
        evaluator.SetOutputNormals(normals.data());
        evaluator.Evaluate(&mapping);
    }

    /// Checks that each surface point is the mean of the control points, weighted by the mapping.
    void ExpectMappingGivesPoints(const Doubles& grid) const
    {
        constexpr auto kSide = KZemWeightedMapping::eDestination;
        for (int i = 0; i < int(columns * rows); ++i) {
            for (int axis = 0; axis < 3; ++axis) {
                double sum = 0;
                for (int r = 0; r < mapping.GetRelationCount(kSide, i); ++r) {
                    const auto& relation = mapping.GetRelation(kSide, i, r);
                    sum += relation.mWeight * grid[relation.mIndex * 4 + axis];
                }
                ASSERT_NEAR(sum / mapping.GetRelationSum(kSide, i, false), points[i * 4 + axis], 1e-12) << i;
            }
        }
    }

    size_t columns, rows;
    Doubles points, normals;
    KZemWeightedMapping mapping;
};

struct Direction {
    unsigned order, count, closed, step;
    Doubles knots;
};

/// Creates a direction with uneven distances between its knots. If it is open, the knots are clamped, and one
/// of the inner knots occurs twice.
Direction MakeUnevenKnots(unsigned order, unsigned count, unsigned closed)
{
    Direction d = {order, count, closed, 3, {0}};
    for (unsigned i = 1; i < count + order + closed * (order - 1); ++i) {
        const bool repeats = !closed && (i < order || i > count || i == order + 1);
        d.knots.push_back(d.knots.back() + (repeats ? 0 : 0.5 + i % count % 3));
    }
    return d;
}

struct Surface {
    void CopyTo(KZEMSurfaceEvaluator& evaluator)
    {
        weights.resize(grid.size() / 4);
        work.resize(weights.size() * 3);
        for (size_t i = 0; i < weights.size(); ++i) weights[i] = grid[i * 4 + 3];
        evaluator.SetUClosed(u.closed);
        evaluator.SetVClosed(v.closed);
        evaluator.SetUStep(u.step);
        evaluator.SetVStep(v.step);
        evaluator.SetControlPoints(grid.data(), u.count, v.count);
        evaluator.SetArray(Nurbs::eUKnots, u.knots.data());
        evaluator.SetArray(Nurbs::eVKnots, v.knots.data());
        evaluator.SetArray(Nurbs::eWeights, weights.data());
        evaluator.SetArray(Nurbs::eWorkBuffer, work.data());
    }

    Samples Sample()
    {
        const Evaluator evaluator(KZEMNURBSurfaceEvaluatorCreate(u.order, v.order));
        CopyTo(*evaluator);
        return Samples(*evaluator, weights.size());
    }

    /// Evaluates the surface with scipy. Returns six numbers for each sample: the point and the normal.
    Doubles RunScipy() const
    {
        std::ostringstream input;
        input.precision(17);
        for (const Direction& d : {u, v}) {
            input << ' ' << d.order << ' ' << d.count << ' ' << d.closed << ' ' << d.step;
            for (const double knot : d.knots) input << ' ' << knot;
        }
        for (const double value : grid) input << ' ' << value;
        const ProgramResult result = RunPython(SAMPLE_NURBS, {}, input.str());
        EXPECT_EQ(result.exitCode, 0) << result.errors;
        std::istringstream output(result.output);
        return {std::istream_iterator<double>(output), {}};
    }

    Direction u, v;
    Doubles grid = RandomGrid(u.count * v.count);
    Doubles weights = {}, work = {};
};

TEST(NurbSurfaceEvaluator, PointsAndNormalsMatchThoseOfScipy)
{
    for (unsigned order = 2; order <= 6; ++order) {
        SCOPED_TRACE(order);
        // The arguments of `MakeUnevenKnots` are the order, the number of control points, and 1 for a closed
        // direction.
        Surface surface = {MakeUnevenKnots(order, 9, order % 2),
                           MakeUnevenKnots(order == 6 ? 6 : 7 - order, 8, order == 4)};
        const Samples samples = surface.Sample();
        // For each sample, scipy returns six numbers: the surface point and the normal.
        const Doubles expected = surface.RunScipy();
        ASSERT_EQ(expected.size(), samples.columns * samples.rows * 6);
        for (size_t i = 0; i < expected.size() / 6; ++i) {
            for (size_t axis = 0; axis < 3; ++axis) {
                ASSERT_NEAR(samples.points[i * 4 + axis], expected[i * 6 + axis], 1e-12) << i;
                ASSERT_NEAR(samples.normals[i * 4 + axis], expected[i * 6 + 3 + axis], 1e-10) << i;
            }
            // Points and normals have a fourth value. The evaluator doesn't write it, so it still has its
            // initial value, 7.
            ASSERT_EQ(samples.points[i * 4 + 3], 7);
            ASSERT_EQ(samples.normals[i * 4 + 3], 7);
        }
        // The mapping contains the weights of the control points for each surface point. The weighted mean of
        // the control points must be the surface point.
        samples.ExpectMappingGivesPoints(surface.grid);
    }
}

TEST(NurbSurfaceEvaluator, TubeIsExactlyRoundEvenIfKnotsAreLarge)
{
    // A NURBS surface can be exactly round: the control points of each circle lie on a square, and those at
    // the corners have the weight sqrt(0.5).
    const double x[] = {1, 1, 0, -1, -1, -1, 0, 1, 1}, y[] = {0, 1, 1, 1, 0, -1, -1, -1, 0};
    for (const double offset : {0.0, 1e9}) {
        // For U and V: the order, the number of control points, whether the direction is closed, the step and
        // the knots. The offset of the knots must not change the result.
        Surface tube = {{3, 9, 0, 5, {0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4}}, {2, 2, 0, 1, {0, 0, 1, 1}}, {}};
        for (double& knot : tube.u.knots) knot += offset;
        for (int i = 0; i < 18; ++i) {
            tube.grid.insert(tube.grid.end(),
                             {x[i % 9], y[i % 9], double(i / 9), i % 9 % 2 ? std::sqrt(0.5) : 1});
        }
        const Samples samples = tube.Sample();
        // Five samples in each of the four knot spans, and the end of the last one.
        ASSERT_EQ(samples.columns, 21u);
        for (size_t i = 0; i < samples.points.size(); i += 4) {
            EXPECT_NEAR(std::hypot(samples.points[i], samples.points[i + 1]), 1, 1e-12) << i / 4;
        }
    }
}

TEST(NurbSurfaceEvaluator, ChangesAfterEvaluationAffectNextEvaluation)
{
    // Each function changes one thing in the surface and in the evaluator. The evaluator uses the surface's
    // arrays of weights and knots, so the last two functions needn't call it.
    using E = KZEMSurfaceEvaluator;
    void (*const changes[])(Surface&, E&) = {
        [](Surface& s, E& e) { e.SetUClosed(s.u.closed = 0); },
        [](Surface& s, E& e) { e.SetUOrder(s.u.order = 3); },
        [](Surface& s, E& e) { e.SetVStep(s.v.step = 5); },
        [](Surface& s, E& e) { e.SetControlPoints(s.grid.data(), s.u.count = 5, s.v.count); },
        [](Surface& s, E&) { s.weights[8] = s.grid[8 * 4 + 3] = 9; },
        [](Surface& s, E&) { s.u.knots[5] = s.u.knots[4]; },
    };
    for (const auto& change : changes) {
        Surface surface = {MakeUnevenKnots(4, 6, 1), MakeUnevenKnots(3, 5, 0)};
        const Evaluator evaluator(KZEMNURBSurfaceEvaluatorCreate(4, 3));
        surface.CopyTo(*evaluator);
        // 30 is the number of control points.
        const Samples before(*evaluator, 30);
        change(surface, *evaluator);
        const Samples after(*evaluator, 30);
        EXPECT_NE(after.points, before.points) << &change - changes;
        // `Sample` creates a new evaluator, which must return the same points.
        EXPECT_EQ(after.points, surface.Sample().points) << &change - changes;
    }
}

TEST(NurbSurfaceEvaluator, WritesNoPointsIfOrderOrKnotsAreInvalid)
{
    // Each case contains the order, the number of control points, whether the direction is closed, the step
    // and the knots. The knots are equal, NaN or missing, or the order is 0 or greater than the number of
    // control points.
    const Direction cases[] = {{4, 4, 0, 4, Doubles(8, 0)},      {4, 4, 1, 4, Doubles(11, NAN)},
                               {4, 2, 0, 4, {0, 1, 2, 3, 4, 5}}, {0, 3, 1, 4, {0, 1, 2}},
                               {UINT_MAX, 3, 0, 4, {0, 1}},      {2, 3, 0, 4, {}}};
    for (const Direction& d : cases) {
        const Samples samples = Surface{d, MakeUnevenKnots(2, 4, 0)}.Sample();
        // There is at most one column of points. They still have their initial value, 7.
        EXPECT_LE(samples.columns, 1u);
        EXPECT_EQ(samples.points, Doubles(samples.points.size(), 7));
    }
}

TEST(NurbSurfaceEvaluator, NurbsBasisSupportsLowAndHighOrders)
{
    // The arguments are the parameter, the index of the control point, the order and the knots.
    //
    // The function of order 2 rises from 0 at the knot 1 to 1 at the knot 3, and falls to 0 at the knot 7.
    const double hat[] = {0, 1, 3, 7};
    EXPECT_EQ(Nurbs::NurbsBasis(2.5, 1, 2, hat), 0.75);
    EXPECT_EQ(Nurbs::NurbsBasisDerivative(2.5, 1, 2, hat), 0.5);
    EXPECT_EQ(Nurbs::NurbsBasisDerivative(4, 1, 2, hat), -0.25);
    // The function of order 1 is 1 between the knots 1 and 3, but 0 at the knot 3.
    EXPECT_EQ(Nurbs::NurbsBasis(3, 1, 1, hat), 0);

    // For order 64, the basis functions of all 64 control points add up to 1 between the knots 63 and 64.
    Doubles knots(128);
    std::iota(knots.begin(), knots.end(), 0);
    double sum = 0;
    for (unsigned i = 0; i < 64; ++i) sum += Nurbs::NurbsBasis(63.25, i, 64, knots.data());
    EXPECT_NEAR(sum, 1, 1e-12);
}

TEST(SurfaceEvaluator, VertexCountDependsOnPatchTypeControlPointsAndStep)
{
    // The types are 0 for Bezier, 1 for quadratic Bezier, 3 for B-spline and 4 for linear patches. The other
    // values are for the V direction:
    // - `count`: the number of control points.
    // - `closed`: 1 if the direction is closed.
    // - `step`: the number of samples from one control point to the next.
    // - `vertices`: the expected number of surface points.
    const struct {
        int type;
        unsigned count, closed, step, vertices;
    } cases[] = {
        // clang-format off
        {0, 4, 0, 4, 13},
        {0, 6, 1, 4, 24},
        {0, 7, 1, 4, 24},  // Two patches, as with 6 control points.
        {1, 5, 0, 2, 9},
        {1, 4, 1, 2, 8},
        {3, 6, 0, 4, 13},
        {3, 6, 1, 4, 24},
        {3, 6, 2, 4, 13},  // Only the value 1 closes the direction.
        {4, 2, 0, 4, 5},
        {9, 3, 0, 4, 9},   // Unknown types count as linear.
        {-1, 3, 0, 4, 9},
        {3, 3, 0, 4, 0},   // Too few control points.
        {3, 6, 0, 0, 0},   // The step is 0.
        {4, 5, 0, 1u << 30, UINT_MAX},  // More vertices than an `unsigned int` can count.
        // clang-format on
    };
    for (const auto& c : cases) {
        const Evaluator evaluator(
            ZEMCreateGeneralUniformSurface(KZemPatch::eLinear, KZemPatch::EPatchType(c.type)));
        evaluator->SetVClosed(c.closed);
        evaluator->SetVStep(c.step);
        evaluator->SetControlPoints(nullptr, 2, c.count);
        EXPECT_EQ(evaluator->GetVVertexCount(), c.vertices) << &c - cases;
    }
}

TEST(SurfaceEvaluator, PatchesMatchNurbsSurfacesWithEquivalentKnots)
{
    // Bezier, B-spline and linear patches have the same shape as NURBS surfaces with certain knots. `nurbs`
    // contains the order of this surface, its number of control points, whether it is closed, its step and
    // its knots.
    const struct {
        KZemPatch::EPatchType type;
        Direction nurbs;
    } cases[] = {
        {KZemPatch::eBezier, {4, 7, 0, 6, {0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 2}}},
        {KZemPatch::eBezier, {4, 6, 1, 6, {-1, 0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3}}},
        {KZemPatch::eBezierQuadric, {3, 5, 0, 4, {0, 0, 0, 1, 1, 2, 2, 2}}},
        {KZemPatch::eBSpline, {4, 5, 1, 2, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}}},
        {KZemPatch::eLinear, {2, 3, 0, 2, {0, 0, 1, 2, 2}}},
    };
    for (const auto& u : cases) {
        for (const auto& v : cases) {
            Surface surface = {u.nurbs, v.nurbs};
            // Patches have no weights, so set all weights of the NURBS surface to 1.
            for (size_t i = 3; i < surface.grid.size(); i += 4) surface.grid[i] = 1;
            const Samples expected = surface.Sample();

            const Evaluator evaluator(ZEMCreateGeneralUniformSurface(u.type, v.type));
            // The step of a patch is the number of samples for each control point, not for each knot span.
            surface.u.step = surface.v.step = 2;
            surface.CopyTo(*evaluator);
            const Samples samples(*evaluator, surface.weights.size());
            ASSERT_EQ(samples.points.size(), expected.points.size());
            // The evaluator of patches multiplies each derivative by half the distance between two samples.
            const double scale = 4.0 * u.nurbs.step * v.nurbs.step;
            for (size_t i = 0; i < samples.points.size(); ++i) {
                ASSERT_NEAR(samples.points[i], expected.points[i], 1e-7) << u.type << v.type;
                ASSERT_NEAR(samples.normals[i] * (i % 4 == 3 ? 1 : scale), expected.normals[i], 1e-5);
            }
            // The mapping contains the weights of the control points for each surface point. The weighted
            // mean of the control points must be the surface point.
            samples.ExpectMappingGivesPoints(surface.grid);
        }
    }
}

TEST(SurfaceEvaluator, CardinalPatchPassesThroughItsInnerControlPoints)
{
    const Doubles grid = RandomGrid(16);
    const Evaluator evaluator(ZEMCreateGeneralUniformSurface(KZemPatch::eCardinal, KZemPatch::eCardinal));
    evaluator->SetControlPoints(grid.data(), 4, 4);
    const Samples catmullRom(*evaluator, 16);
    // The first surface point is at a control point, so no other control point affects it.
    EXPECT_EQ(catmullRom.mapping.GetRelationCount(KZemWeightedMapping::eDestination, 0), 1);
    for (const double tension : {1.0, 0.25}) {
        evaluator->SetUCardinalBasis(tension);
        evaluator->SetVCardinalBasis(tension);
        const Samples samples(*evaluator, 16);
        // The default tension is 1, so only this tension gives the same surface points as before.
        EXPECT_EQ(samples.points == catmullRom.points, tension == 1);
        // The surface spans the inner four of the 4 × 4 control points. So its 5 × 5 surface points start at
        // control point 5 and end at control point 10.
        EXPECT_EQ(samples.points[0], grid[5 * 4]);
        EXPECT_EQ(samples.points[24 * 4], grid[10 * 4]);
    }
}

TEST(SurfaceEvaluator, AllNormalsAreEqualOnBorderThatIsSinglePoint)
{
    // A border is a single point if all of its control points are at the same position, as at the tip of a
    // cone.
    //
    // For each border of the surface, `first` is the index of its first control point, and `next` the
    // distance to the index of the next one. `firstSample` and `nextSample` are the same for the samples.
    // There are 4 × 4 control points and 13 × 13 samples.
    const struct {
        int first, next, firstSample, nextSample;
    } borders[] = {{0, 4, 0, 13}, {3, 4, 12, 13}, {0, 1, 0, 1}, {12, 1, 156, 1}};
    const Evaluator e(ZEMCreateGeneralUniformSurface(KZemPatch::eBezier, KZemPatch::eBezier));
    for (const auto& border : borders) {
        Doubles grid;
        for (int i = 0; i < 16; ++i) grid.insert(grid.end(), {double(i % 4), double(i / 4), 0, 1});
        // Move all control points of this border to the same position.
        for (int i = 1; i < 4; ++i)
            std::copy_n(&grid[border.first * 4], 3, &grid[(border.first + i * border.next) * 4]);
        e->SetControlPoints(grid.data(), 4, 4);
        const bool flags[] = {e->IsUBottomDegenerate(), e->IsUTopDegenerate(), e->IsVBottomDegenerate(),
                              e->IsVTopDegenerate()};
        // Only the flag of this border is set.
        for (int i = 0; i < 4; ++i) EXPECT_EQ(flags[i], i == &border - borders);

        const Samples samples(*e, 16);
        const double* z = &samples.normals[border.firstSample * 4 + 2];
        // A normal is usually the cross product of two derivatives. On this border, the product is 0, so the
        // evaluator has to calculate the normal in another way.
        EXPECT_LT(z[0], -1e-4);
        for (int i = 1; i < 13; ++i) EXPECT_EQ(z[i * border.nextSample * 4], z[0]);
    }
}

TEST(SurfaceEvaluator, BorderKeepsDifferentNormalsIfOnlyNextRowIsSinglePoint)
{
    // If a border is a single point, all of its normals are equal. This must not happen if only the row of
    // control points next to the border is a single point.
    //
    // Each width creates a row of four control points, which form a bend. With the width 0, they are a single
    // point. The first row is the border that is tested.
    for (const Doubles& widths : {Doubles{1, 0}, Doubles{1, 0, 1}, Doubles{1, 0, 1, 1}}) {
        const int rows = int(widths.size());
        Doubles grid, knots = {0};
        for (int v = 0; v < rows; ++v) {
            const double height = 3 * v, width = widths[v];
            grid.insert(grid.end(), {0, 0, height, 1, width, 0, height, 1});
            grid.insert(grid.end(), {2 * width, width, height, 1, 2 * width, 2 * width, height, 1});
            knots.push_back(v);
        }
        knots.push_back(rows - 1);
        Surface surface = {{2, 4, 0, 3, {0, 0, 1, 2, 3, 3}}, {2, unsigned(rows), 0, 3, knots}, grid};
        const Samples samples = surface.Sample();
        // The border has a bend, so the normals at its two ends must be different.
        EXPECT_GT(std::abs(samples.normals[0] - samples.normals[(samples.columns - 1) * 4]), 0.1) << rows;
    }
}

}  // namespace
