#include "zemfilesdk/attributes/camera.h"

#include "benchmarks/compare.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/core/sdk_manager.h"

using namespace zemsdk_vq_infra;

/// A camera has 94 properties and a null 3, but only the first object of a class makes them.
static void NewCameraAgainstNewNull(benchmark::State& state)
{
    constexpr int kBatch = 100;
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemCamera::Create(manager, "first");
    KZemNull::Create(manager, "first");
    Compare(
        state,
        [&] {
            for (int i = 0; i < kBatch; ++i) KZemCamera::Create(manager, "camera");
        },
        [&] {
            for (int i = 0; i < kBatch; ++i) KZemNull::Create(manager, "null");
        });
    manager->Destroy();
}
BENCHMARK(NewCameraAgainstNewNull)->UseManualTime()->Iterations(200);

BENCHMARK_MAIN();
