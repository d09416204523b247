/*
 * Each call makes its own exporter or importer in the given manager, initializes it with the path,
 * runs the transfer and destroys it again, so repeated calls don't pile these objects up.
 */
#pragma once

#include <string>

#include <benchmark/benchmark.h>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/scene/scene.h"

// Whole scenes in binary files of version 7. A failure ends the benchmark.

inline void WriteScene(benchmark::State& state, zemsdk_vq_infra::KZemScene* scene, const std::string& path)
{
    zemsdk_vq_infra::KZemSdkManager* manager = scene->GetZemSdkManager();
    auto* exporter = zemsdk_vq_infra::KZemExporter::Create(manager, "");
    // The description picks the format, so the extension of the path plays no part.
    exporter->SetFileFormat(
        manager->GetIOPluginRegistry()->FindWriterIDByDescription("ZEM 7.0 binary (*.zem)"));
    // SkipWithError does not return from this function, so Destroy below still runs; the error
    // text is read before that.
    if (!exporter->Initialize(path.c_str()) || !exporter->Export(scene))
        state.SkipWithError(exporter->GetLastErrorString());
    exporter->Destroy();
}

/// Into a new scene.
inline void ReadScene(benchmark::State& state, zemsdk_vq_infra::KZemSdkManager* manager,
                      const std::string& path)
{
    auto* importer = zemsdk_vq_infra::KZemImporter::Create(manager, "");
    // The target scene is created only once Initialize has succeeded. No pointer to it is kept, so
    // its cleanup is left to the manager.
    if (!importer->Initialize(path.c_str()) ||
        !importer->Import(zemsdk_vq_infra::KZemScene::Create(manager, "")))
        state.SkipWithError(importer->GetLastErrorString());
    importer->Destroy();
}
