/*
 * Times the normalization of a weighted mapping in two ways: against a plain loop that looks up
 * the opposite side of each relation, and against itself with half as many points. MakeMapping
 * supplies the same kind of mapping to both, and Compare runs them.
 */
#include "zemfilesdk/attributes/weighted_mapping.h"

#include "benchmarks/compare.h"

using namespace zemsdk_vq_infra;

constexpr auto kSurface = KZemWeightedMapping::eSource;
constexpr auto kMesh = KZemWeightedMapping::eDestination;

/// A surface of 32 by 32 control points and a mesh made from it, each of whose points depends on 4 by 4.
static KZemWeightedMapping MakeMapping(int points)
{
    constexpr int kSide = 32;
    // A window of four columns can start at 0 to 28, the last one covering 28 to 31.
    constexpr int kSpans = kSide - 3;
    KZemWeightedMapping mapping(kSide * kSide, points);
    for (int point = 0; point < points; ++point) {
        // Spreads the points evenly over the 29 * 29 windows. The product is taken in 64 bits, as
        // it would exceed an int beyond some 2.5 million points.
        const int span = int(int64_t(point) * kSpans * kSpans / points);
        // Window 30 is the second in the second row, so its corner is 32 + 1 = 33.
        const int corner = span / kSpans * kSide + span % kSpans;
        for (int i = 0; i < 16; ++i) mapping.Add(corner + i / 4 * kSide + i % 4, point, 1 + i);
    }
    return mapping;
}

static void NormalizeAgainstSearching(benchmark::State& state)
{
    KZemWeightedMapping mapping = MakeMapping(int(state.range(0)));
    const auto search = [&] {
        for (int point = 0; point < mapping.GetElementCount(kMesh); ++point) {
            // Taken before the first weight changes; with weights 1 to 16 it is 136 at first.
            const double sum = mapping.GetRelationSum(kMesh, point, false);
            for (int i = 0; i < mapping.GetRelationCount(kMesh, point); ++i) {
                auto& [index, weight] = mapping.GetRelation(kMesh, point, i);
                weight /= sum;
                // The relation is also reached from the surface's side, so the same weight is
                // stored there.
                mapping.GetRelation(kSurface, index, mapping.GetRelationIndex(kSurface, index, point))
                    .mWeight = weight;
            }
        }
    };
    Compare(
        state, [&] { mapping.Normalize(kMesh, false); }, search);
}
BENCHMARK(NormalizeAgainstSearching)->UseManualTime()->Arg(100'000);

static void NormalizeTwiceThePoints(benchmark::State& state)
{
    KZemWeightedMapping twice = MakeMapping(2 * int(state.range(0)));
    KZemWeightedMapping once = MakeMapping(int(state.range(0)));
    Compare(
        state, [&] { twice.Normalize(kMesh, false); }, [&] { once.Normalize(kMesh, false); });
}
BENCHMARK(NormalizeTwiceThePoints)->UseManualTime()->Arg(100'000);

BENCHMARK_MAIN();
