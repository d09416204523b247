/*
 * Tries to export a scene over a file that is already open through another handle, once for each
 * pair of format and share mode. The export must fail with a text that names the cause, and the
 * old content must survive.
 */
#include <filesystem>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/platform/windows/system_p.h"
#include "zemfilesdk/scene/scene.h"

#include "zemfilesdk/platform/windows/api_p.h"

using namespace zemsdk_vq_infra;

using WindowsExporter = ManagerFixture;

TEST_F(WindowsExporter, FileThatAnotherProgramDoesNotShareIsKeptAndErrorTextSaysSo)
{
    const TemporaryFolder folder;
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    for (const char* extension : {"zem", "obj"}) {
        // With 0, nobody else can open the file, not even to read it. `FILE_SHARE_READ` admits
        // readers, but still blocks writing, deleting and renaming.
        for (const DWORD share : {DWORD(0), DWORD(FILE_SHARE_READ)}) {
            const std::string name = folder.Write(std::string("a.") + extension, "old");
            // `user` lives until the end of the loop body, so the file stays open during the
            // export.
            const platform::Handle user(CreateFileW(std::filesystem::u8path(name).c_str(), GENERIC_READ,
                                                    share, nullptr, OPEN_EXISTING, 0, nullptr));
            exporter->SetFileFormat(manager->GetIOPluginRegistry()->FindWriterIDByExtension(extension));
            // Either step may fail: if `Initialize` returns false, `Export` isn't called, and the
            // same error text is expected.
            EXPECT_FALSE(exporter->Initialize(name.c_str()) && exporter->Export(scene)) << name << share;
            EXPECT_STREQ(exporter->GetLastErrorString(),
                         "The file could not be replaced. Another program might be using it.");
        }
        EXPECT_EQ(folder.Read(std::string("a.") + extension), "old");
    }
}
