#pragma once

#include <memory>
#include <string>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/stream_options.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// Provides a scene, the path of a native file for it, and the empty scene `copy`, into which a `Reader`
/// reads the file.
template <class Reader>
class NativeFileFixture : public ManagerFixture {
protected:
    /// `version` is the version in the first line of ASCII files, such as "7.0.0".
    explicit NativeFileFixture(const char* version) : mVersion(version) {}

    bool Load()
    {
        reader = std::make_unique<Reader>(*manager, *importer, 0);
        if (!reader->FileOpen(path.c_str())) return false;
        KZemStreamOptions* options = reader->GetReadOptions();
        const bool isRead = reader->Read(copy, options);
        if (options) options->Destroy();
        return isRead;
    }

    bool LoadText(const std::string& sections)
    {
        folder.Write("scene.zem", "; ZEM " + mVersion + " project file\n" + sections + "\n");
        return Load();
    }

    TemporaryFolder folder;
    std::string path = folder / "scene.zem";
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    KZemScene* scene = KZemScene::Create(manager, "scene");
    KZemScene* copy = KZemScene::Create(manager, "");
    std::unique_ptr<Reader> reader;

private:
    const std::string mVersion;
};

}  // namespace zemsdk_vq_infra
