// Tests of files that need links, permissions and limits of Linux.

#include "zemfilesdk/platform/files.h"

#include <csignal>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra::platform;

namespace {

/// Calls `step` in a child process, and returns whether `step` has returned true there. Use this function for
/// steps that change the whole process, such as `setuid`.
template <class Step>
bool SucceedsInChild(Step step)
{
    const pid_t child = fork();
    if (child == 0) _exit(step() ? 0 : 1);
    int status = 0;
    return waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

std::vector<std::string> List(const std::string& folder)
{
    std::vector<FolderEntry> entries;
    ListFolder(folder, "*", entries);
    std::vector<std::string> names;
    for (const FolderEntry& entry : entries) names.push_back(entry.name + (entry.isFolder ? "/" : ""));
    return names;
}

using Names = std::vector<std::string>;

}  // namespace

TEST(LinuxFiles, DeleteFolderDeletesSubfoldersBeyondMaximumPathLength)
{
    constexpr int kLevels = 3000;
    const TemporaryFolder folder;
    // The path of the deepest folder would be too long for the system, so create each folder relative to its
    // parent.
    int level = open(folder.Path().c_str(), O_RDONLY | O_DIRECTORY);
    for (int i = 0; i < kLevels; ++i) {
        ASSERT_EQ(mkdirat(level, "deep", 0777), 0);
        const int next = openat(level, "deep", O_RDONLY | O_DIRECTORY);
        close(level);
        level = next;
    }
    close(level);
    EXPECT_TRUE(DeleteFolder(folder / "deep", true));
}

TEST(LinuxFiles, DeleteFolderDeletesEmptyReadOnlySubfolders)
{
    const TemporaryFolder folder;
    chmod(folder.Path().c_str(), 0777);
    EXPECT_TRUE(SucceedsInChild([&] {
        // Root may delete everything, so switch to another user. If this isn't possible, there is nothing to
        // test.
        if (getuid() == 0 && setuid(65534) != 0) return true;
        for (const char* name : {"box", "box/doomed", "box/doomed/a", "box/doomed/b"}) {
            if (!MakeFolder(folder / name)) return true;
        }
        // The folders a and b can be listed, but not changed. The folder box can be changed, but not listed.
        chmod((folder / "box/doomed/a").c_str(), 0400);
        chmod((folder / "box/doomed/b").c_str(), 0400);
        chmod((folder / "box").c_str(), 0300);
        const bool isDeleted = DeleteFolder(folder / "box/doomed", true);
        chmod((folder / "box").c_str(), 0700);
        return isDeleted;
    }));
}

TEST(LinuxFiles, DeleteFolderRefusesRootFolderAndEmptyName)
{
    if (getuid() == 0 && !SucceedsInChild([] { return setuid(65534) == 0; })) {
        GTEST_SKIP() << "Can't switch to a user without permissions.";
    }
    const TemporaryFolder folder;
    ASSERT_EQ(symlink("/", (folder / "root").c_str()), 0);
    // All of these paths lead to the root folder, except the empty one.
    const std::string names[] = {
        "", "/", "//", "\\", "/tmp/..", "/.", "/tmp/../", folder / "root", folder / "root/."};
    for (const std::string& name : names) {
        // Switch to a user without permissions, so that nothing is deleted if DeleteFolder has a bug.
        EXPECT_TRUE(SucceedsInChild([&] {
            chmod(folder.Path().c_str(), 0755);
            if (getuid() == 0 && setuid(65534) != 0) return false;
            errno = 0;
            return !DeleteFolder(name, false) && errno == EINVAL;
        })) << name;
    }
}

TEST(LinuxFiles, ReplaceFileKeepsPermissionsAndSymbolicLinks)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("real/settings", "old");
    ASSERT_EQ(chmod(name.c_str(), 0640), 0);
    ASSERT_EQ(symlink("real/settings", (folder / "link").c_str()), 0);
    EXPECT_TRUE(ReplaceFile(folder / "link", "new"));
    struct stat status {};
    ASSERT_EQ(lstat((folder / "link").c_str(), &status), 0);
    EXPECT_TRUE(S_ISLNK(status.st_mode));
    ASSERT_EQ(stat(name.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0640u);
    EXPECT_EQ(folder.Read("real/settings"), "new");
    EXPECT_EQ(List(folder / "real"), (Names{"./", "../", "settings"}));  // No temporary file is left.
}

TEST(LinuxFiles, ReplaceFileKeepsOldContentIfWritingFails)
{
    const TemporaryFolder folder;
    folder.Write("settings", "old");
    EXPECT_TRUE(SucceedsInChild([&] {
        // Limit the size of files, so that writing fails as on a full disk.
        const rlimit limit{4096, 4096};
        signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &limit);
        return !ReplaceFile(folder / "settings", std::string(10000, 'x')) && errno == EFBIG;
    }));
    EXPECT_EQ(folder.Read("settings"), "old");
    EXPECT_EQ(List(folder.Path()), (Names{"./", "../", "settings"}));  // No temporary file is left.
}

TEST(LinuxFiles, ReadFileAndCopyContentStopAtReportedFileSize)
{
    const TemporaryFolder folder;
    // The system reports a size of 0 for this file, but reading it would return hundreds of gigabytes.
    const std::string endless = "/proc/self/pagemap";
    std::string content;
    EXPECT_TRUE(ReadFile(endless, content));
    EXPECT_EQ(content, "");
    EXPECT_TRUE(CopyContent(endless, folder / "copy"));
    EXPECT_EQ(folder.Read("copy"), "");
    EXPECT_FALSE(HasContent(endless));
}
