/*
 * Compares a deep clone of a geometry that has control points and normals with copying a vector of
 * as many bytes, where both sides also free their copy.
 */
#include "zemfilesdk/geometry/geometry.h"

#include <vector>

#include "benchmarks/compare.h"
#include "zemfilesdk/core/sdk_manager.h"

using namespace zemsdk_vq_infra;

static void CloneAgainstCopyingItsBytes(benchmark::State& state)
{
    const int count = static_cast<int>(state.range(0));
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemGeometry* geometry = KZemGeometry::Create(manager, "");
    geometry->InitControlPoints(count);
    geometry->InitNormals();
    // Two vectors for each point: its position and its normal.
    const std::vector<char> bytes(2 * sizeof(KZemVector4) * count, 1);
    Compare(
        state, [&] { geometry->Clone(nullptr, KZemObject::eDeepClone)->Destroy(); },
        [&] {
            std::vector<char> copy = bytes;
            // These calls keep the compiler from removing a copy that nothing reads.
            benchmark::DoNotOptimize(copy.data());
            benchmark::ClobberMemory();
        });
    manager->Destroy();
}
BENCHMARK(CloneAgainstCopyingItsBytes)->UseManualTime()->Arg(2'000'000);

BENCHMARK_MAIN();
