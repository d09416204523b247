/*
 * Appends ints one by one to an empty KArrayTemplate and to an empty std::vector. Neither reserves
 * room, so the cost of growing counts on both sides.
 */
#include "zemfilesdk/base/array.h"

#include <vector>

#include "benchmarks/compare.h"

using namespace zemsdk_vq_infra;

static void AddAgainstPushBack(benchmark::State& state)
{
    const int count = static_cast<int>(state.range(0));
    Compare(
        state,
        [count] {
            KArrayTemplate<int> array;
            for (int i = 0; i < count; ++i) {
                array.Add(i);
            }
            // Exposing the buffer keeps the compiler from dropping the additions as unused.
            benchmark::DoNotOptimize(array.GetArray());
        },
        [count] {
            std::vector<int> vector;
            for (int i = 0; i < count; ++i) {
                vector.push_back(i);
            }
            benchmark::DoNotOptimize(vector.data());
        });
}
BENCHMARK(AddAgainstPushBack)->UseManualTime()->Arg(100)->Arg(10'000)->Arg(1'000'000);

BENCHMARK_MAIN();
