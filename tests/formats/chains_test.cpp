// Scenes of other formats on their way through the native ones, and beside each other.

#include <gmock/gmock.h>

#include "tests/formats/formats_fixture.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/zemioplugins/native/object_groups_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr const char* kForeignFiles[] = {"scene.obj", "scene.hrl", "scene.wxs", "scene.dae"};

class Chains : public FormatsFixture {
protected:
    Chains()
    {
        for (const std::string name : kForeignFiles)
            Export(name, Formats().FindWriterIDByExtension(name.substr(name.find('.') + 1).c_str()));
    }

    /// What either has and the other doesn't.
    static std::string Compare(const Portrait& expected, const Portrait& found)
    {
        std::string lines;
        for (const auto& [part, sights] : expected.mParts) lines += FindLost(expected, found, part);
        for (const auto& [part, sights] : found.mParts) {
            for (const std::string& line : {FindLost(found, expected, part)})
                lines += line.empty() ? "" : "new: " + line;
        }
        return lines;
    }
};

TEST_F(Chains, WhatAnotherFormatHadStaysInTheNativeOnes)
{
    for (const char* name : kForeignFiles) {
        KZemScene* scene = Import(name);
        for (const Portrait::Pose pose : {Portrait::Pose::eStill, Portrait::Pose::eDeforming}) {
            const Portrait first(*scene, pose);
            EXPECT_FALSE(first.mParts.at("corners").empty());
            for (const EForm form : {eBinary6, eBinary, eText6, eText}) {
                SCOPED_TRACE(testing::Message() << name << " " << form);
                Export("saved.zem", form, scene);
                scene->Destroy();
                scene = Import("saved.zem");
                EXPECT_EQ(Compare(first, Portrait(*scene, pose)), "");
            }
        }
        scene->Destroy();
    }
}

TEST_F(Chains, ImportsLeaveEachOtherAlone)
{
    constexpr auto kPose = Portrait::Pose::eDeforming;
    for (const char* name : kForeignFiles) {
        for (const char* otherName : kForeignFiles) {
            SCOPED_TRACE(testing::Message() << name << " and " << otherName);
            KZemScene *scene = Import(name), *other = Import(otherName);
            const Portrait first(*scene, kPose), second(*other, kPose);
            KZemScene* both = Import(otherName, Import(name));
            Portrait sum = first;
            for (const auto& [part, sights] : second.mParts)
                sum.mParts[part].insert(sum.mParts[part].end(), sights.begin(), sights.end());
            EXPECT_EQ(Compare(sum, Portrait(*both, kPose)), "");
            both->Destroy();
            other->Destroy();
            EXPECT_EQ(Compare(first, Portrait(*scene, kPose)), "");
            scene->Destroy();
        }
    }
}

}  // namespace

}  // namespace zemsdk_vq_infra
