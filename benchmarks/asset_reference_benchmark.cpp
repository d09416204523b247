// A scene with its assets as proxies, back again, and assets in place of proxies: "write", "restore" and
// "read" are how many times as long twice the assets take.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <ctime>
#include <limits>
#include <string>

#include "tests/shading/textured_scene.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/assets/asset_reference_context.h"
#include "zemfilesdk/shading/assets/memory_asset_library.h"

using namespace zemsdk_vq_infra;
using Property = quillmar::platform::assets::IPropertyConstTable::IProperty;

namespace {

constexpr int kAssetCount = 10000;
constexpr int kRepeats = 3;

using Seconds = std::array<double, 3>;

template <class Work>
double Time(Work work)
{
    // clock() counts the processor time of this process, so waiting for other programs isn't
    // included.
    const std::clock_t start = std::clock();
    work();
    return double(std::clock() - start) / CLOCKS_PER_SEC;
}

/// Each material has a texture of its own and one that all share, and two nodes.
Seconds Measure(int count)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    TexturedScene builder(manager);
    // Gives an object the two properties that make it an asset here: the name of its schema, and a
    // list of references that the caller may fill.
    const auto makeAsset = [](KZemObject* object, const char* schema) {
        KZemTypedProperty<KString>(KZemProperty::Create(object, "BaseSchema", DTString)).Set(schema);
        return KZemProperty::Create(object, "Maps", DTReference);
    };
    KZemTexture* shared = builder.Texture("shared");
    makeAsset(shared, "Bitmap");
    // A count of 10,000 gives 5,000 materials, 5,000 textures of their own and the shared one, so
    // 10,001 assets on 10,000 nodes.
    for (int i = 0; i < count / 2; ++i) {
        KZemSurfaceMaterial* paint = builder.Material("paint");
        KZemTexture* own = builder.Texture("own");
        makeAsset(own, "Bitmap");
        KZemProperty maps = makeAsset(paint, "Paint");
        maps.ConnectSrcObject(own);
        maps.ConnectSrcObject(shared);
        for (int node = 0; node < 2; ++node) builder.Node({}, {paint});
    }

    // The order is write, restore, read. The counter names in BM_AssetReferences rely on it.
    Seconds seconds;
    {
        // This scope ends the contexts before the manager is destroyed.
        KZemAssetReferenceContext context(*manager);
        seconds[0] = Time([&] { context.WriteAssetReferences(builder.scene); });
        seconds[1] = Time([&] { context.RestoreAfterWrite(builder.scene); });
        // The restoring step has brought the assets back, so they are written again, untimed, to
        // give the reading step proxies to replace.
        context.WriteAssetReferences(builder.scene);
        KZemAssetReferenceContext reading(*manager);
        seconds[2] = Time([&] { reading.ReadAssetReferences(builder.scene); });
    }
    manager->Destroy();
    return seconds;
}

void BM_AssetReferences(benchmark::State& state)
{
    KZemMemoryAssetLibraryManager platform("");
    platform.AddSchema("Bitmap", "texture", {});
    platform.AddSchema("Paint", "materialappearance", {{"Maps", Property::eReferenceList}});
    KZemSdkManager::SetQMARAssetLibraryManager(
        static_cast<quillmar::platform::assets::IAssetLibraryManager*>(&platform));
    KZemSdkManager::SetQMARAssetLibraryRequest(platform.GetLibraryRequest());
    Seconds small, large;
    // Starting at the largest value lets the first measurement replace it.
    small.fill(std::numeric_limits<double>::max());
    large = small;
    for (auto _ : state) {
        for (int repeat = 0; repeat < kRepeats; ++repeat) {
            const Seconds once = Measure(kAssetCount), twice = Measure(2 * kAssetCount);
            // Each step keeps its own minimum, so the three times may come from different repeats.
            for (size_t i = 0; i < once.size(); ++i) {
                small[i] = std::min(small[i], once[i]);
                large[i] = std::min(large[i], twice[i]);
            }
        }
    }
    const char* const names[] = {"write", "restore", "read"};
    for (size_t i = 0; i < small.size(); ++i) {
        // Linear work gives about 2, such as 300 ms / 150 ms, and quadratic work about 4.
        state.counters[names[i]] = large[i] / small[i];
        state.counters[names[i] + std::string(" ms")] = small[i] * 1000;
    }
    // The library manager is a local object, so the global pointers to it are cleared before it
    // goes away.
    KZemSdkManager::SetQMARAssetLibraryManager(nullptr);
    KZemSdkManager::SetQMARAssetLibraryRequest(nullptr);
}
// One iteration is enough, because the loop body already repeats the measurement.
BENCHMARK(BM_AssetReferences)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
