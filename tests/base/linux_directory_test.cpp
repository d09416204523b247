#include "zemfilesdk/base/directory.h"

#include <filesystem>

#include "tests/temporary_folder.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/process.h"

using namespace zemsdk_vq_infra;

namespace fs = std::filesystem;

TEST(LinuxDirectory, KEnsureDirectoryExistanceRejectsDrives)
{
    const TemporaryFolder folder;
    const std::string here = fs::current_path().string();
    EXPECT_FALSE(KEnsureDirectoryExistance(("C:" + folder / "no/file").c_str()));
    EXPECT_FALSE(KEnsureDirectoryExistance("C:\\no\\file"));
    // Nothing was created, and the current folder is still the same.
    EXPECT_FALSE(fs::exists("C:"));
    EXPECT_FALSE(fs::exists("C:\\no"));
    EXPECT_EQ(fs::current_path().string(), here);
    // This path starts with `//`, so it is treated as a path in a network share.
    EXPECT_TRUE(KEnsureDirectoryExistance(("/" + folder / "s/t/file").c_str()));
    EXPECT_TRUE(folder.Has("s/t"));
}

TEST(LinuxDirectory, KFullPathFindsFilesInCurrentFolderThatStartLikeADrive)
{
    const KString here = KGetCurrentDirectory();
    EXPECT_EQ(KFullPath("7:30.png"), here + "/7:30.png");
    // These paths come from Windows, and don't lead to files in the current folder.
    for (const char* path : {"C:\\", "C:\\x.png", "C:folder\\x.png"}) EXPECT_STREQ(KFullPath(path), path);
}

TEST(LinuxProcess, KZemGetApplicationDirectoryReturnsFolderOfProgram)
{
    EXPECT_EQ(KZemGetApplicationDirectory(),
              (fs::read_symlink("/proc/self/exe").parent_path().string() + "/").c_str());
}
