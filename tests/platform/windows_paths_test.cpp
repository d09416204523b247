#include "zemfilesdk/platform/paths.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra;
using platform::EntryType;

TEST(WindowsPaths, GetValidPathReplacesWhatWindowsForbids)
{
    const struct {
        const char* name;
        const char* valid;
    } cases[] = {
        {"wood 1.png", "wood 1.png"},
        {"\xE6\x97\xA5.png", "\xE6\x97\xA5.png"},
        // Windows would write to the stream "secret" of the file "wood.png".
        {"wood.png:secret", "wood.png_secret"},
        {"a\"*<>?|\x1F.png", "a_______.png"},
        {"../a:b/.\\nul/c?.png", "../a_b/.\\_nul/c_.png"},
        // Windows ignores dots and spaces at the end, so these names would lead to other files or folders.
        {"wood.png. ", "wood.png._"},
        {"...", ".._"},
        {".. ", ".._"},
        // Names of devices, in any folder, with any extension, and followed by spaces.
        {"NUL", "_NUL"},
        {"con.png", "_con.png"},
        {"Aux .tar.gz", "_Aux .tar.gz"},
        {"conin$", "_conin$"},
        {"com1", "_com1"},
        {"LPT\xC2\xB9.txt", "_LPT\xC2\xB9.txt"},
        // These only look similar.
        {"console.png", "console.png"},
        {"com", "com"},
        {"com10", "com10"},
        {"my.con", "my.con"},
    };
    for (const auto& c : cases) EXPECT_EQ(platform::GetValidPath(c.name), c.valid) << c.name;
}

TEST(WindowsPaths, PathsWithoutDriveOrFolderDependOnCurrentFolder)
{
    const std::string before = platform::GetCurrentFolder();
    const TemporaryFolder folder;
    ASSERT_TRUE(platform::SetCurrentFolder(folder.Path()));
    const std::string current = platform::GetCurrentFolder();
    const std::string drive = current.substr(0, 2);
    const struct {
        std::string name;
        std::string absolute;   ///< The result of `GetAbsolutePath`.
        std::string withDrive;  ///< The result of `AddDrive`.
        bool isAbsolute;
    } cases[] = {
        {"x", current + "/x", "x", false},
        {"/x", drive + "/x", drive + "/x", false},
        {"\\x/", drive + "/x/", drive + "/x/", false},
        {drive + "x", current + "/x", current + "/x", false},
        {drive + "/a/../x", drive + "/x", drive + "/a/../x", true},
        // The folder of "C:/x" is "C:". It means the root folder, and not the current one.
        {drive, drive + "/", drive, false},
        {"//server/share/x", "//server/share/x", "//server/share/x", true},
        {"\\\\?\\C:\\x", "C:/x", "C:/x", true},
        {"\\\\?\\UNC\\server\\share\\x", "//server/share/x", "//server/share/x", true},
        {"", "", "", false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(platform::GetAbsolutePath(c.name), c.absolute) << c.name;
        EXPECT_EQ(platform::AddDrive(c.name), c.withDrive) << c.name;
        EXPECT_EQ(platform::IsAbsolutePath(c.name), c.isAbsolute) << c.name;
    }
    platform::SetCurrentFolder(before);
}

TEST(WindowsPaths, NamesThatDifferInCaseLeadToTheSameFile)
{
    const TemporaryFolder folder;
    const std::string file = folder.Write("Caf\xC3\xA9/Wood.png");
    const std::string other = folder / "CAF\xC3\x89/wOOD.PNG";
    EXPECT_EQ(platform::GetRealPath(other), platform::GetRealPath(file));
    EXPECT_EQ(platform::GetRealPath(other + "/Missing"), platform::GetRealPath(file) + "/Missing");
    EXPECT_EQ(platform::GetNameKey(other), platform::GetNameKey(file));
    EXPECT_NE(platform::GetNameKey("a"), platform::GetNameKey("\xC3\xA4"));
}

TEST(WindowsPaths, DevicesAreNoFiles)
{
    for (const std::string& name : {std::string("NUL"), std::string("com1"), std::string("//./pipe/none"),
                                    std::string("\\\\.\\PhysicalDrive0")}) {
        EXPECT_EQ(platform::GetEntryType(name), EntryType::Device) << name;
        EXPECT_FALSE(platform::IsRegularFile(name)) << name;
    }
}
