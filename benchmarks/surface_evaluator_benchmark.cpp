/*
 * Compares the time to sample a closed surface with 500 rows of control points to that of one with
 * 250. Torus owns all buffers, and each call of Sample hands their addresses to a new evaluator,
 * either a NURBS one or a plain one, before evaluating.
 */
#include <memory>
#include <numeric>
#include <vector>

#include "benchmarks/compare.h"
#include "zemfilesdk/geometry/nurb_surface_evaluator.h"

using namespace zemsdk_vq_infra;

namespace {

/// A closed cubic surface with 1000 samples to a row, from a new evaluator.
struct Torus {
    static constexpr unsigned kColumns = 250;

    explicit Torus(unsigned rowCount) : rows(rowCount)
    {
        // Rising values keep control points distinct and knots ascending.
        std::iota(grid.begin(), grid.end(), 0);
        std::iota(knots.begin(), knots.end(), 0);
    }

    void Sample(bool isNurbs)
    {
        const std::unique_ptr<KZEMSurfaceEvaluator> evaluator(isNurbs ? KZEMNURBSurfaceEvaluatorCreate(4, 4)
                                                                      : KZEMSurfaceEvaluatorCreate());
        evaluator->SetUClosed(1);
        evaluator->SetVClosed(1);
        evaluator->SetControlPoints(grid.data(), kColumns, rows);
        // One array serves both directions.
        evaluator->SetArray(KZEMNURBSurfaceEvaluator::eUKnots, knots.data());
        evaluator->SetArray(KZEMNURBSurfaceEvaluator::eVKnots, knots.data());
        evaluator->SetOutputPoints(points.data());
        evaluator->SetOutputNormals(normals.data());
        evaluator->Evaluate();
    }

    // The order of the members matters: `grid` and `knots` need `rows`, `points` needs the size of
    // `grid`, and `normals` copies `points`.
    unsigned rows;
    std::vector<double> grid = std::vector<double>(4 * kColumns * rows);
    std::vector<double> knots = std::vector<double>(kColumns + rows);
    // Room for four samples per control point in each direction: 500 rows give 1000 * 2000 samples
    // of four doubles.
    std::vector<double> points = std::vector<double>(16 * grid.size());
    std::vector<double> normals = points;
};

/// Two million samples against one million: at most 2.3.
void SamplingGrowth(benchmark::State& state)
{
    Torus large(500), small(250);
    Compare(
        state, [&] { large.Sample(state.range(0)); }, [&] { small.Sample(state.range(0)); });
}
BENCHMARK(SamplingGrowth)
    ->ArgName("nurbs")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
