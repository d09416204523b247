#pragma once

#include <gtest/gtest.h>

#include "tests/formats/scene_snapshot.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/test_scene.h"

namespace zemsdk_vq_infra {

/// One scene with every kind of object, for every format.
class FormatsFixture : public testing::Test {
protected:
    FormatsFixture();

    const KZemIOPluginRegistry& Formats() const { return *testScene.mManager->GetIOPluginRegistry(); }

    // All of these name the file from the current folder.

    /// Saves the test scene, or another one, in a format of the registry.
    void Export(const std::string& name, int format, KZemScene* scene = nullptr, bool withMedia = false);
    /// Version 5 is written into a file that the host has opened, and has no id.
    void ExportVersion5(const std::string& name, bool isBinary);
    /// Adds to a scene what the file holds, or to a new one. Nothing can be written beside the file then,
    /// unless the user is root.
    KZemScene* Import(const std::string& name, KZemScene* scene = nullptr);

    /// Its name is one that hosts are given.
    const TemporaryFolder top;
    const std::string folder = top / "Größe 100%25 %s%n für alle/";
    TestScene testScene;

private:
    void AddKite();
    void AddOthers();
    void WritePictures();
};

}  // namespace zemsdk_vq_infra
