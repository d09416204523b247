#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <limits>
#include <string>

#include <malloc.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/wxs/reader_wxs.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs.h"

namespace zemsdk_vq_infra {

enum class KWay { eImport, eExport };

/// The processor time of one import, or of the export that follows it; negative when it fails.
inline double MeasureTravel(const std::string& path, KWay way)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    double seconds = -1;
    {
        KZemReaderWXS reader(*manager, 0);
        KZemWriterWXS writer(*manager, 0);
        std::clock_t start = std::clock();
        bool isDone = reader.FileOpen(path.c_str()) && reader.Read(scene, nullptr);
        if (way == KWay::eExport) {
            start = std::clock();
            isDone = isDone && writer.FileCreate((path + ".copy").c_str()) && writer.Write(scene, nullptr);
        }
        if (isDone) seconds = double(std::clock() - start) / CLOCKS_PER_SEC;
    }
    manager->Destroy();
    return seconds;
}

/// Sends two scenes that way, the second with twice as much in it: "ratio" compares them. `write(path,
/// count)` makes one.
template <class Write>
void MeasureGrowth(benchmark::State& state, Write write, KWay way = KWay::eImport)
{
    const TemporaryFolder folder;
    const int count = int(state.range(0));
    const std::string paths[] = {folder / "half.wxs", folder / "whole.wxs"};
    write(paths[0], count / 2);
    write(paths[1], count);
    // Memory fresh from the system costs more than used one: keep it, and let both use it.
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
    mallopt(M_MMAP_MAX, 0);
    MeasureTravel(paths[1], way);
    double best[2] = {1e9, 1e9};
    for (auto _ : state) {
        for (int size = 0; size < 2; ++size)
            best[size] = std::min(best[size], MeasureTravel(paths[size], way));
    }
    if (best[0] < 0 || best[1] < 0) return state.SkipWithError("The import or export failed.");
    state.counters["seconds"] = best[1];
    state.counters["ratio"] = best[1] / best[0];
}

}  // namespace zemsdk_vq_infra
