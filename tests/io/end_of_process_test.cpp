#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kWriterCount = 10;

/// Exports a scene to every format, and imports the native files again. Returns the number of successful
/// exports, or -1 if an import fails.
int Work(KZemSdkManager& manager, const std::string& folder)
{
    KZemScene* scene = KZemScene::Create(&manager, "");
    KZemNode::Create(scene->GetRootNode(), "lamp")->SetDefaultT({1, 2, 3});
    int count = 0;
    for (int format = 0; format < kWriterCount; ++format) {
        const std::string name = folder + "/" + std::to_string(format);
        KZemExporter* exporter = KZemExporter::Create(&manager, "");
        exporter->SetFileFormat(format);
        if (!exporter->Initialize(name.c_str()) || !exporter->Export(scene)) continue;
        ++count;
        KZemScene* copy = KZemScene::Create(&manager, "");
        KZemImporter* importer = KZemImporter::Create(&manager, "");
        const std::string written = std::filesystem::exists(name) ? name : name + ".zem";
        if (importer->Initialize(written.c_str()) && !importer->Import(copy)) return -1;
    }
    return count;
}

/// A global object of a host that still uses the library in its destructor. It is created before `main`, so
/// it is destroyed after all objects that the library creates on first use.
struct Host {
    ~Host()
    {
        if (!manager) return;
        const bool isSame = Work(*manager, folder) == count;
        manager->Destroy();
        manager = KZemSdkManager::Create();
        std::_Exit(isSame && manager ? 0 : 1);
    }

    KZemSdkManager* manager = nullptr;
    std::string folder;
    int count = 0;
} sHost;

}  // namespace

TEST(EndOfProcess, DestructorsOfGlobalObjectsCanExportAndImport)
{
    const TemporaryFolder folder;
    const auto end = [&] {
        sHost.folder = folder.Path();
        sHost.manager = KZemSdkManager::Create();
        // Exports a scene to all formats, and imports the native files again.
        sHost.count = Work(*sHost.manager, sHost.folder);
        // The destructor of the global object `sHost` does the same again. It sets the exit code to 1 if the
        // result is different.
        std::exit(sHost.count > 0 ? 0 : 1);
    };
    // Use a child process, because global objects are destroyed when the process ends.
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}
