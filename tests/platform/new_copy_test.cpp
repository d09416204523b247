#include "zemfilesdk/platform/new_copy.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>

#include <sys/wait.h>
#include <unistd.h>

#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

namespace {

TEST(NewCopy, OneOfManyProcessesGetsTheName)
{
    const TemporaryFolder folder;
    constexpr int kProcesses = 4;
    for (int i = 0; i < kProcesses; ++i) folder.Write(std::to_string(i), std::string(10'000, char('a' + i)));
    for (int round = 0; round < 20; ++round) {
        const std::string name = "copy" + std::to_string(round);
        pid_t processes[kProcesses];
        for (int i = 0; i < kProcesses; ++i) {
            if ((processes[i] = fork()) == 0) {
                const bool isCopied = platform::CopyToNewFile(folder / std::to_string(i), folder / name);
                _exit(isCopied ? 0 : errno == EEXIST ? 1 : 2);
            }
        }
        int winner = -1;
        for (int i = 0; i < kProcesses; ++i) {
            int status = 0;
            waitpid(processes[i], &status, 0);
            ASSERT_LE(WEXITSTATUS(status), 1);
            if (WEXITSTATUS(status) != 0) continue;
            EXPECT_EQ(winner, -1);
            winner = i;
        }
        ASSERT_GE(winner, 0);
        EXPECT_EQ(folder.Read(name), folder.Read(std::to_string(winner)));
    }
}

TEST(NewCopy, WhatIsThereStays)
{
    const TemporaryFolder folder;
    folder.Write("new", "new");
    folder.Write("file", "old");
    std::filesystem::create_symlink("nothing", folder / "link");
    std::filesystem::create_directory(folder / "folder");
    for (const char* name : {"file", "link", "folder"}) {
        EXPECT_FALSE(platform::CopyToNewFile(folder / "new", folder / name));
        EXPECT_EQ(errno, EEXIST) << name;
    }
    EXPECT_FALSE(platform::CopyToNewFile(folder / "missing", folder / "copy"));
    EXPECT_EQ(folder.Read("file"), "old");
    const std::filesystem::directory_iterator entries(folder.Path());
    EXPECT_EQ(std::distance(begin(entries), end(entries)), 4);
}

}  // namespace
