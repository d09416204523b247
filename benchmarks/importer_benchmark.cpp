/*
 * Writes a scene with the given format and number of nodes to a temporary folder, then has Compare
 * time two ways to open that file: through an importer's `Initialize`, and through a reader made
 * directly for it. The scene, the exporter and the importer are all created from one manager,
 * which is destroyed at the end.
 */
#include <string>

#include "benchmarks/compare.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7.h"

using namespace zemsdk_vq_infra;

namespace {

/// Finding the version first may make `Initialize` take 2.5 times as long as the reader's own opening.
void InitializeToFileOpen(benchmark::State& state)
{
    const TemporaryFolder folder;
    const std::string name = folder / "scene.zem";
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    for (int i = 0; i < state.range(1); ++i) scene->GetRootNode()->AddChild(KZemNode::Create(scene, "Node"));
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    exporter->SetFileFormat(int(state.range(0)));
    // The flag starts with the outcome of the export and then takes in that of every opening, so a
    // single failure in any round is enough to report the error below.
    bool isGood = exporter->Initialize(name.c_str()) && exporter->Export(scene);

    KZemImporter* importer = KZemImporter::Create(manager, "");
    Compare(
        state, [&] { isGood &= importer->Initialize(name.c_str()); },
        [&] { isGood &= KZemReaderZem7(*manager, *importer, 0).FileOpen(name.c_str()); });
    if (!isGood) state.SkipWithError("the file wasn't written or opened");
    manager->Destroy();
}
BENCHMARK(InitializeToFileOpen)
    ->ArgNames({"format", "nodes"})
    ->ArgsProduct({{3, 4, 5}, {1, 2000}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
