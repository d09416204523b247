/*
 * Measures how the time to read and write HRL drawings grows when their content doubles.
 * MakeDrawing builds the text, and TwiceTheContent stores a drawing of the given count and one of
 * twice that count in a temporary folder, then hands both runs to `Compare`. To measure writing,
 * it first reads both drawings and then exports the scenes. The scenes belong to one manager that
 * is destroyed at the end, and one flag collects the failures of all runs.
 */
#include <string>

#include <malloc.h>

#include "benchmarks/compare.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/hrl/drawing_text.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/hrl/reader_hrl.h"
#include "zemfilesdk/zemioplugins/hrl/writer_hrl.h"

using namespace zemsdk_vq_infra;

namespace {

enum EContent { eWeldedFaces, eLayers, eBlocks };

std::string MakeDrawing(EContent content, int count)
{
    std::string entities, blocks, layers;
    for (int i = 0; i < count; ++i) {
        const std::string name = "n" + std::to_string(i) + "x";
        const std::string color = "62|" + std::to_string(1 + i % 255) + "|";
        // The welded faces share one layer and lie in rows of 400, so square 401 is at column 1 of
        // row 1. The other kinds give each square a layer or a block with a unique name.
        if (content == eWeldedFaces) {
            entities += Square("8|a|" + color, i % 400, i / 400);
        } else if (content == eLayers) {
            layers += "0|LAYER|2|" + name + "|" + color;
            entities += Square("8|" + name + "|");
        } else {
            blocks += Block(name, Square(color));
            entities += Insert(name);
        }
    }
    return Lines(Drawing(entities, blocks, layers));
}

/// Twice the faces, layers or blocks may take 2.3 times as long, read and written.
void TwiceTheContent(benchmark::State& state, EContent content, int count, bool isWriting)
{
    // Left to choose its thresholds, the allocator keeps the small run's pages and gives back the large
    // one's.
    mallopt(M_MMAP_THRESHOLD, 128 * 1024);
    // Returns the free memory that earlier benchmarks left in the heap, so that the cases start
    // from a similar state.
    malloc_trim(0);
    const TemporaryFolder folder;
    const std::string large = folder.Write("large.hrl", MakeDrawing(content, 2 * count));
    const std::string small = folder.Write("small.hrl", MakeDrawing(content, count));
    KZemSdkManager* manager = KZemSdkManager::Create();
    bool isGood = true;
    // The reader is destroyed on return, but the scene stays with the manager, so destroying it
    // isn't part of the measured time.
    const auto read = [&](const std::string& name) {
        KZemScene* scene = KZemScene::Create(manager, "");
        KZemReaderHrl reader(*manager, 0);
        // `Read` runs only if the file was opened. The flag is combined with `&=`, so one failure
        // isn't hidden by later successes.
        isGood &= reader.FileOpen(name.c_str()) && reader.Read(scene, nullptr);
        return scene;
    };
    const auto write = [&](KZemScene* scene, const char* name) {
        KZemWriterHrl writer(*manager, 0);
        isGood &= writer.FileCreate((folder / name).c_str()) && writer.Write(scene, nullptr);
    };
    if (isWriting) {
        // Both scenes must be read before the comparison starts, because the writer then replaces
        // the files they come from.
        KZemScene* largeScene = read(large);
        KZemScene* smallScene = read(small);
        Compare(
            state, [&] { write(largeScene, "large.hrl"); }, [&] { write(smallScene, "small.hrl"); });
    } else {
        Compare(
            state, [&] { read(large); }, [&] { read(small); });
    }
    // Checked after the comparison, so that a run that stopped early at an error isn't reported as
    // a fast one.
    if (!isGood) state.SkipWithError("a file wasn't read or written");
    manager->Destroy();
}

// `count` in the arguments is that of the small drawing: 80000 compares 160,000 faces with 80,000.
// The number of iterations is set to keep the scenes that pile up in the manager few.
#define GROWTH(name, ...)                                                                                    \
    BENCHMARK_CAPTURE(TwiceTheContent, name, __VA_ARGS__)                                                    \
        ->UseManualTime()                                                                                    \
        ->Iterations(3)                                                                                      \
        ->Unit(benchmark::kMillisecond)

GROWTH(ReadFaces, eWeldedFaces, 80000, false);
GROWTH(ReadLayers, eLayers, 4000, false);
GROWTH(ReadBlocks, eBlocks, 4000, false);
GROWTH(WriteFaces, eWeldedFaces, 80000, true);
GROWTH(WriteNodes, eLayers, 4000, true);

}  // namespace

BENCHMARK_MAIN();
