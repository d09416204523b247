#pragma once

#include <string>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// Imports a file into a scene, in the format that belongs to its extension. Then calls `look` with the
/// importer, even if the import has failed. Returns false if the import has failed.
template <class Look>
bool ImportFile(KZemScene* scene, const std::string& path, KZemSdkManager* manager, Look look)
{
    KZemImporter* importer = KZemImporter::Create(manager, "");
    const std::string extension = path.substr(path.rfind('.') + 1);
    importer->SetFileFormat(manager->GetIOPluginRegistry()->FindReaderIDByExtension(extension.c_str()));
    const bool isRead = importer->Initialize(path.c_str()) && importer->Import(scene);
    look(*importer);
    importer->Destroy();
    return isRead;
}

inline bool ImportFile(KZemScene* scene, const std::string& path, KZemSdkManager* manager)
{
    return ImportFile(scene, path, manager, [](KZemImporter&) {});
}

}  // namespace zemsdk_vq_infra
