// What each format keeps of one scene.

#include <gmock/gmock.h>

#include <filesystem>

#include "tests/formats/formats_fixture.h"
#include "tests/zemioplugins/travel/scene_facts.h"
#include "zemfilesdk/io/io_plugin_registry.h"

namespace zemsdk_vq_infra {

namespace {

using Pose = Portrait::Pose;

struct KFormat {
    std::string mExtension;
    /// How a file shows the scene.
    Pose mPose;
    std::vector<std::string> mKeptParts;
    bool mKeepsAll = false;
};

const KFormat kFormats[] = {
    {"zem",
     Pose::eDeforming,
     {"corners", "UVs", "colours", "pictures", "skins", "shapes", "cameras", "lenses", "lights"},
     true},
    {"hrl", Pose::eStill, {"corners"}},
    {"wxs", Pose::eMoving, {"corners", "colours", "pictures", "cameras", "lights"}},
    {"obj", Pose::eStill, {"corners", "UVs", "colours", "pictures"}},
    {"dae",
     Pose::eDeforming,
     {"corners", "UVs", "colours", "pictures", "skins", "shapes", "cameras", "lenses", "lights"}},
};

class EveryFormat : public FormatsFixture {
protected:
    std::vector<std::pair<KZemObject*, std::string>> GetNames() const
    {
        std::vector<std::pair<KZemObject*, std::string>> names;
        for (int i = 0; KZemObject* member = studio.mScene->GetSrcObject(i); ++i)
            names.emplace_back(member, member->GetName());
        return names;
    }
};

TEST_F(EveryFormat, KeepsWhatItPromisesAndLeavesTheOpenSceneAlone)
{
    // A save gives textures their videos.
    Export("first.zem", eBinary);
    const Facts facts = GatherFacts(*studio.mScene);
    const auto names = GetNames();
    for (int format = 0; format < Formats().GetWriterFormatCount(); ++format) {
        const std::string extension = Formats().GetWriterFormatExtension(format);
        SCOPED_TRACE(Formats().GetWriterFormatDescription(format));
        const KFormat* row =
            std::find_if(std::begin(kFormats), std::end(kFormats),
                         [&](const KFormat& known) { return known.mExtension == extension; });
        ASSERT_NE(row, std::end(kFormats)) << "What does it keep?";

        Export("copy 50%d." + extension, format);
        for (const auto& [object, name] : names) object->SetName(name.c_str());
        const Facts after = GatherFacts(*studio.mScene);
        EXPECT_EQ(FindMissing(facts, after) + FindMissing(after, facts), "");

        KZemScene* copy = Import("copy 50%d." + extension);
        const Portrait original(*studio.mScene, row->mPose), read(*copy, row->mPose);
        for (const std::string& part : row->mKeptParts) {
            EXPECT_GT(original.mParts.count(part), 0u) << part;
            EXPECT_EQ(FindLost(original, read, part), "");
        }
        EXPECT_EQ(row->mKeepsAll ? FindMissing(facts, GatherFacts(*copy)) : "", "");
        copy->Destroy();
    }
}

TEST_F(EveryFormat, PicturesTravelInsideNativeFiles)
{
    // The text files of version 6 can't hold any.
    constexpr EForm kForms[] = {eBinary6, eEncrypted6, eBinary, eText, eEncrypted};
    const auto name = [](EForm form) { return "whole " + std::to_string(form) + ".zem"; };
    const Portrait original(*studio.mScene, Pose::eStill);
    for (const EForm form : kForms) Export(name(form), form, nullptr, true);
    std::filesystem::remove_all(folder + "my maps");
    for (const EForm form : kForms) {
        KZemScene* copy = Import(name(form));
        EXPECT_EQ(FindLost(original, Portrait(*copy, Pose::eStill), "pictures"), "") << form;
        copy->Destroy();
    }
}

}  // namespace

}  // namespace zemsdk_vq_infra
