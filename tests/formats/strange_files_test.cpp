// Imports files that users could select by mistake.

#include <gtest/gtest.h>

#include <filesystem>

#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/import_file.h"
#include "tests/zemioplugins/round_trip/test_scene.h"

using namespace zemsdk_vq_infra;

namespace {

TEST(StrangeFiles, ImportReportsUnreadableFilesAndStillReadsValidFilesAfterwards)
{
    const TemporaryFolder folder;
    TestScene testScene;
    testScene.AddSurfaces();
    const KZemIOPluginRegistry& formats = *testScene.mManager->GetIOPluginRegistry();
    // The extensions and contents of files. The first two belong to no format.
    std::vector<std::pair<std::string, std::string>> contents = {{"", ""}, {"txt", "Dear Ada,\n"}};
    // The extensions of all formats. `zem` belongs to several formats, but is listed only once.
    std::vector<std::string> extensions;
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        const std::string extension = formats.GetWriterFormatExtension(format);
        EXPECT_EQ(testScene.Save(folder / "saved." + extension, EForm(format)), "");
        contents.emplace_back(extension, folder.Read("saved." + extension));
        if (!formats.WriterIsZEM(format) || format == eBinary) extensions.push_back(extension);
    }

    // Returns whether the file was imported. `reason` receives the error message.
    const auto import = [&](const std::string& path, std::string& reason) {
        KZemScene* scene = KZemScene::Create(testScene.mManager.get(), "");
        const bool isRead = ImportFile(scene, path, testScene.mManager.get(), [&](KZemImporter& importer) {
            reason = importer.GetLastErrorString();
        });
        scene->Destroy();
        return isRead;
    };
    for (const std::string& extension : extensions) {
        std::string reason;
        platform::MakeFolder(folder / "folder." + extension);
        // Try a pipe only as a native file. The other readers would wait until a program writes to it.
        if (extension == "zem") {
            MakePipe(folder / "pipe.zem");
            EXPECT_FALSE(import(folder / "pipe.zem", reason));
        }
        // The import also fails for a folder and for a missing file.
        for (const char* name : {"folder.", "nothing."}) {
            EXPECT_FALSE(import(folder / name + extension, reason)) << name << extension;
            EXPECT_NE(reason, "") << name << extension;
        }
        // Saves each content with this extension. `own` is the extension that belongs to the content.
        for (const auto& [own, bytes] : contents) {
            SCOPED_TRACE(own + " as " + extension);
            const bool isRead = import(folder.Write("scene." + extension, bytes), reason);
            // Files with the extension of their content have to be read, even after failed imports. For other
            // files, the import can also fail with an error message.
            EXPECT_TRUE(isRead || (own != extension && !reason.empty()));
        }
    }
}

}  // namespace
