/*
 * Compares assigning one layer element array of vectors to another with a plain `memcpy` of as
 * many bytes. Both sides create and free their target in each round, so the difference is what the
 * array class adds to allocating and copying.
 */
#include <cstring>
#include <memory>

#include "benchmarks/compare.h"
#include "zemfilesdk/geometry/layer_element_array.h"

using namespace zemsdk_vq_infra;

static void CopyNormalsAgainstTheirBytes(benchmark::State& state)
{
    const int count = static_cast<int>(state.range(0));
    const size_t size = count * sizeof(KZemVector4);
    KZemLayerElementArrayTemplate<KZemVector4> normals;
    normals.Resize(count);
    KZemVector4* items = normals.GetLocked(KZemLayerElementArray::eReadLock);
    Compare(
        state,
        [&] {
            KZemLayerElementArrayTemplate<KZemVector4> copy;
            copy = normals;
            benchmark::DoNotOptimize(copy.GetCount());
        },
        [&] {
            const std::unique_ptr<char[]> copy(new char[size]);
            std::memcpy(copy.get(), items, size);
            benchmark::DoNotOptimize(copy.get());
        });
    normals.Release(&items);
}
BENCHMARK(CopyNormalsAgainstTheirBytes)->UseManualTime()->Arg(100'000)->Arg(4'000'000);

BENCHMARK_MAIN();
