/*
 * Times lookups in a KSet against a binary search in a sorted vector of pairs, first on a finished
 * collection of random keys, then while ascending keys are still being added. Both benchmarks hand
 * Compare two closures that look up the same keys, the set's first and the vector's second. Each
 * closure adds up the values found and gives the sum to DoNotOptimize, so that the compiler can't
 * drop the lookups.
 */
#include "zemfilesdk/base/set.h"

#include <algorithm>
#include <random>
#include <utility>
#include <vector>

#include "benchmarks/compare.h"

using namespace zemsdk_vq_infra;

using Entries = std::vector<std::pair<size_t, size_t>>;

static size_t Find(const Entries& entries, size_t key)
{
    const auto entry = std::lower_bound(entries.begin(), entries.end(), key,
                                        [](const auto& item, size_t wanted) { return item.first < wanted; });
    // lower_bound stops at the first key that isn't smaller, so equality has to be checked too. An
    // absent key gives 0.
    return entry != entries.end() && entry->first == key ? entry->second : 0;
}

static void GetAgainstSortedVector(benchmark::State& state)
{
    // The fixed seed gives the same keys in each run.
    std::mt19937_64 random(1);
    KSet set;
    Entries entries;
    for (int64_t i = 0; i < state.range(0); ++i) {
        const size_t key = random();
        set.Add(key, key | 1);
        entries.emplace_back(key, key | 1);
    }
    std::sort(entries.begin(), entries.end());
    // Too many for the processor to learn their order.
    std::vector<size_t> keys(100'000);
    for (size_t& key : keys) {
        // Keys are drawn from the entries, so each lookup is a hit.
        key = entries[random() % entries.size()].first;
    }
    Compare(
        state,
        [&] {
            size_t sum = 0;
            for (const size_t key : keys) sum += set.Get(key);
            benchmark::DoNotOptimize(sum);
        },
        [&] {
            size_t sum = 0;
            for (const size_t key : keys) sum += Find(entries, key);
            benchmark::DoNotOptimize(sum);
        });
}
BENCHMARK(GetAgainstSortedVector)->UseManualTime()->Arg(20)->Arg(1'000)->Arg(30'000);

// Keys in ascending order, each looked up as soon as it is there: the case that a set which sorts on
// demand would sort anew each time.
static void AddAndGetAgainstSortedVector(benchmark::State& state)
{
    const size_t count = static_cast<size_t>(state.range(0));
    Compare(
        state,
        [count] {
            KSet set;
            size_t sum = 0;
            for (size_t key = 1; key <= count; ++key) {
                set.Add(key, key);
                // key / 2 + 1 never exceeds key, so it has been added already: 1 looks up 1, and 9
                // looks up 5.
                sum += set.Get(key / 2 + 1);
            }
            benchmark::DoNotOptimize(sum);
        },
        [count] {
            Entries entries;
            size_t sum = 0;
            for (size_t key = 1; key <= count; ++key) {
                // As keys ascend, the position found is the end, and no entry has to move.
                entries.insert(
                    std::lower_bound(entries.begin(), entries.end(), std::make_pair(key, size_t(0))),
                    {key, key});
                sum += Find(entries, key / 2 + 1);
            }
            benchmark::DoNotOptimize(sum);
        });
}
BENCHMARK(AddAndGetAgainstSortedVector)->UseManualTime()->Arg(1'000)->Arg(30'000);

BENCHMARK_MAIN();
