#include "zemfilesdk/platform/paths.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra;
using platform::EntryType;

TEST(Paths, GetEntryTypeDistinguishesFilesAndFolders)
{
    const TemporaryFolder folder;
    folder.Write("Textures/w\xC3\xB6od.png");
    const struct {
        const char* name;
        EntryType type;
    } cases[] = {
        {"Textures", EntryType::Folder},
        {"Textures/", EntryType::Folder},
        {"Textures\\w\xC3\xB6od.png", EntryType::File},
        {"Textures/missing.png", EntryType::Missing},
        {"Textures/w*.png", EntryType::Missing},
        {"missing/../Textures/wood.png", EntryType::Missing},
    };
    for (const auto& c : cases) EXPECT_EQ(platform::GetEntryType(folder / c.name), c.type) << c.name;
    EXPECT_EQ(platform::GetEntryType(""), EntryType::Missing);
}

TEST(Paths, DeleteEmptyFolderKeepsFilesAndTheirFolders)
{
    const TemporaryFolder folder;
    folder.Write("full/wood.png");
    platform::MakeFolder(folder / "empty");
    EXPECT_TRUE(platform::DeleteEmptyFolder(folder / "empty"));
    for (const char* name : {"full", "full/wood.png", "missing"})
        EXPECT_FALSE(platform::DeleteEmptyFolder(folder / name)) << name;
    EXPECT_TRUE(folder.Has("full/wood.png"));
    EXPECT_FALSE(folder.Has("empty"));
}
