#pragma once

#include <string>

#include "benchmarks/measure.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/scene/scene.h"

/// Creates a scene with its own SDK manager.
inline zemsdk_vq_infra::KZemScene* NewScene()
{
    return zemsdk_vq_infra::KZemScene::Create(zemsdk_vq_infra::KZemSdkManager::Create(), "");
}

inline std::string GetExtension(const std::string& path)
{
    return path.substr(path.rfind('.') + 1);
}

/// Exports a scene, and ends the process if this fails. `writer` is the description of a file format. If it
/// is null, the extension of `path` determines the format.
inline void WriteScene(zemsdk_vq_infra::KZemDocument* scene, const std::string& path,
                       const char* writer = nullptr)
{
    zemsdk_vq_infra::KZemSdkManager* manager = scene->GetZemSdkManager();
    const auto* registry = manager->GetIOPluginRegistry();
    auto* exporter = zemsdk_vq_infra::KZemExporter::Create(manager, "");
    exporter->SetFileFormat(writer ? registry->FindWriterIDByDescription(writer)
                                   : registry->FindWriterIDByExtension(GetExtension(path).c_str()));
    Require(exporter->Initialize(path.c_str()) && exporter->Export(scene), exporter->GetLastErrorString());
    exporter->Destroy();
}

inline void ReadScene(zemsdk_vq_infra::KZemScene* scene, const std::string& path)
{
    zemsdk_vq_infra::KZemSdkManager* manager = scene->GetZemSdkManager();
    auto* importer = zemsdk_vq_infra::KZemImporter::Create(manager, "");
    importer->SetFileFormat(
        manager->GetIOPluginRegistry()->FindReaderIDByExtension(GetExtension(path).c_str()));
    Require(importer->Initialize(path.c_str()) && importer->Import(scene), importer->GetLastErrorString());
    importer->Destroy();
}
