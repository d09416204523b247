#pragma once

#include <gtest/gtest.h>

#include "tests/formats/scene_snapshot.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/test_scene.h"

namespace zemsdk_vq_infra {

/// A scene with objects of most classes, and functions that export and import it in any format.
class FormatsFixture : public testing::Test {
protected:
    FormatsFixture();

    const KZemIOPluginRegistry& Formats() const { return *testScene.mManager->GetIOPluginRegistry(); }

    // These functions open the file with a path that is relative to the current folder.

    /// Saves `scene`, or the test scene if it is null. `format` is the index of a writer in the registry.
    void Export(const std::string& name, int format, KZemScene* scene = nullptr, bool withMedia = false);
    /// Saves the test scene in version 5. This format isn't in the registry, because hosts have to open the
    /// file themselves.
    void ExportVersion5(const std::string& name, bool isBinary);
    /// Imports a file into `scene`, or into a new scene if it is null. The folder is write-protected during
    /// the import, which has no effect if the user is root.
    KZemScene* Import(const std::string& name, KZemScene* scene = nullptr);

    const TemporaryFolder top;
    /// The name contains spaces, umlauts and `%`, like the names of some users' folders.
    const std::string folder = top / "Größe 100%25 %s%n für alle/";
    TestScene testScene;

private:
    /// Returns the path of a file in `folder` relative to the current folder, or its absolute path if the
    /// current folder is on another drive.
    std::string GetRelativePath(const std::string& name) const;
    void AddKite();
    void AddOthers();
    void WriteImages();
};

}  // namespace zemsdk_vq_infra
