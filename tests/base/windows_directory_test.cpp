#include "zemfilesdk/base/directory.h"

#include "tests/temporary_folder.h"
#include "zemfilesdk/base/process.h"

#include "zemfilesdk/platform/windows/api_p.h"

using namespace zemsdk_vq_infra;

TEST(WindowsDirectory, KEnsureDirectoryExistanceAcceptsDrivesAndBothSeparators)
{
    const TemporaryFolder folder;
    std::string path = folder / "a/b/file";
    ASSERT_EQ(path[1], ':');
    EXPECT_TRUE(KEnsureDirectoryExistance(path.c_str()));
    EXPECT_TRUE(folder.Has("a/b"));
    for (char& c : path) c = c == '/' ? '\\' : c;
    EXPECT_TRUE(KEnsureDirectoryExistance((path + "\\c\\file").c_str()));
    EXPECT_TRUE(folder.Has("a/b/file/c"));
}

TEST(WindowsProcess, KZemGetApplicationDirectoryReturnsFolderOfProgram)
{
    char path[MAX_PATH] = "";
    GetModuleFileNameA(nullptr, path, sizeof path);
    const std::string program = path;
    EXPECT_STREQ(KZemGetApplicationDirectory(), program.substr(0, program.rfind('\\') + 1).c_str());
}
