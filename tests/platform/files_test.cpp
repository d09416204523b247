#include "zemfilesdk/platform/files.h"

#include <climits>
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

std::vector<std::string> List(const std::string& folder, const std::string& pattern)
{
    std::vector<FolderEntry> entries;
    ListFolder(folder, pattern, entries);
    std::vector<std::string> names;
    for (const FolderEntry& entry : entries) names.push_back(entry.name + (entry.isFolder ? "/" : ""));
    return names;
}

using Names = std::vector<std::string>;

}  // namespace

TEST(Files, OpenFileAcceptsBackslashesAndFailsForFolders)
{
    const TemporaryFolder folder;
    folder.Write("a/b.txt", "text");
    FILE* file = OpenFile(folder.Path() + "\\a\\b.txt", "rt");
    ASSERT_NE(file, nullptr);
    std::fclose(file);
    EXPECT_EQ(OpenFile(folder / "a", "rb"), nullptr);
    EXPECT_EQ(errno, EISDIR);
}

TEST(Files, MatchesPatternSupportsWildcardsAndIgnoresCase)
{
    const struct {
        const char* name;
        const char* pattern;
        bool matches;
    } cases[] = {
        {"README", "*.*", true},  // "*.*" also matches names without a dot.
        {"a.zem", "*.ZEM", true},
        {"a.zem.bak", "*.zem", false},
        {"a.zem.zem", "*.zem", true},
        {"ab", "a?", true},
        {"a", "a?", false},
        {"aXbXc", "a*b*c", true},
        {"aXbX", "a*b*c", false},
        {"", "*", true},
        {"a", "", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MatchesPattern(c.name, c.pattern), c.matches) << c.name << c.pattern;
}

TEST(Files, ListFolderReturnsMatchingEntriesSortedByName)
{
    const TemporaryFolder folder;
    for (const char* name : {"b.zem", "!", "a.zem", "d/x"}) folder.Write(name);
    ASSERT_EQ(symlink("d", (folder / "link").c_str()), 0);
    // "." and ".." come first. `List` adds a "/" to the names of folders.
    EXPECT_EQ(List(folder.Path(), "*.*"), (Names{"./", "../", "!", "a.zem", "b.zem", "d/", "link/"}));
    EXPECT_EQ(List(folder.Path(), "*.zem"), (Names{"a.zem", "b.zem"}));
    EXPECT_EQ(List(folder / "nowhere", "*"), Names{});
}

TEST(Files, DeleteFolderDeletesNothingOutsideTheFolder)
{
    const TemporaryFolder folder;
    folder.Write("outside/kept.txt", "kept");
    folder.Write("kept.txt", "kept");
    folder.Write("doomed/inner/deeper/file");
    folder.Write("doomed/inner/..\\..\\kept.txt");  // A file whose name contains backslashes.
    ASSERT_EQ(symlink("../outside", (folder / "doomed/link").c_str()), 0);
    ASSERT_EQ(symlink("nowhere", (folder / "doomed/inner/broken").c_str()), 0);
    ASSERT_EQ(symlink("outside", (folder / "way").c_str()), 0);

    EXPECT_FALSE(DeleteFolder(folder / "doomed", false));  // Subfolders are only deleted recursively.
    EXPECT_TRUE(folder.Has("doomed/inner/deeper/file"));
    EXPECT_TRUE(DeleteFolder(folder.Path() + "\\doomed\\", true));
    EXPECT_FALSE(folder.Has("doomed"));
    EXPECT_TRUE(DeleteFolder(folder / "way/", true));  // Deletes the link, but not the folder "outside".
    EXPECT_FALSE(folder.Has("way"));
    EXPECT_FALSE(DeleteFolder(folder / "kept.txt", true));
    EXPECT_EQ(folder.Read("kept.txt") + folder.Read("outside/kept.txt"), "keptkept");
}

TEST(Files, DeleteFolderDeletesSubfoldersBeyondMaximumPathLength)
{
    constexpr int kLevels = 3000;
    const TemporaryFolder folder;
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

TEST(Files, DeleteFolderSucceedsWithMinimalPermissions)
{
    const TemporaryFolder folder;
    chmod(folder.Path().c_str(), 0777);
    EXPECT_TRUE(SucceedsInChild([&] {
        // Root may delete everything. If root can't switch to another user, there is nothing to test.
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

TEST(Files, DeleteFolderRefusesRootFolderUnderAnyName)
{
    if (getuid() == 0 && !SucceedsInChild([] { return setuid(65534) == 0; })) {
        GTEST_SKIP() << "There is no user without rights to try it as.";
    }
    const TemporaryFolder folder;
    ASSERT_EQ(symlink("/", (folder / "root").c_str()), 0);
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

TEST(Files, RenameFileNeverReplacesExistingFile)
{
    const TemporaryFolder folder;
    folder.Write("a", "A");
    folder.Write("b", "B");
    EXPECT_FALSE(RenameFile(folder / "a", folder / "b"));
    EXPECT_EQ(folder.Read("b"), "B");
    EXPECT_TRUE(RenameFile(folder / "a", folder / "c"));
    EXPECT_EQ(folder.Read("c"), "A");
    EXPECT_FALSE(RenameFile(folder / "a", folder / "a"));
}

TEST(Files, ReplaceFileKeepsPermissionsAndSymbolicLinks)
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
    EXPECT_EQ(List(folder / "real", "*"), (Names{"./", "../", "settings"}));
}

TEST(Files, ReplaceFileSupportsNamesOfMaximumLength)
{
    const TemporaryFolder folder;
    const std::string name(NAME_MAX, 'n');
    folder.Write(name, "old");
    EXPECT_TRUE(ReplaceFile(folder / name, "new"));
    EXPECT_EQ(folder.Read(name), "new");
}

TEST(Files, ReplaceFileKeepsOldContentIfWritingFails)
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
    EXPECT_EQ(List(folder.Path(), "*"), (Names{"./", "../", "settings"}));
}

TEST(Files, TemporaryNamesAreUniqueAndIgnorePathInPrefix)
{
    const TemporaryFolder folder;
    const std::string made = MakeTemporaryFile(folder.Path(), "pre");
    const std::string name = GetTemporaryName(folder.Path(), "../pre");
    EXPECT_EQ(List(folder.Path(), "pre*").size(), 1u);
    EXPECT_NE(made, name);
    EXPECT_EQ(name.compare(0, folder.Path().size() + 4, folder / "pre"), 0);
    // If the folder doesn't exist, the system's folder for temporary files is used.
    EXPECT_EQ(GetTemporaryName(folder / "nowhere", "p")
                  .compare(0, GetTemporaryFolder().size(), GetTemporaryFolder()),
              0);
}

TEST(Files, TimesAfter2038AndSizesOver4GBAreSupported)
{
    constexpr int64_t kAfter2038 = 4'000'000'000;
    const TemporaryFolder folder;
    const std::string name = folder.Write("a/.hidden", "12345");
    EXPECT_TRUE(SetFileTime(name, kAfter2038));
    FILE* file = OpenFile(name, "r+b");
    ASSERT_NE(file, nullptr);
    EXPECT_TRUE(ResizeFile(file, 5'000'000'000));
    EXPECT_TRUE(SeekFile(file, -1, SEEK_END));
    EXPECT_EQ(TellFile(file), 4'999'999'999);
    std::fclose(file);
    EXPECT_TRUE(SetFileTime(name, kAfter2038));
    FileStatus status;
    ASSERT_TRUE(GetStatus(name, status));
    EXPECT_EQ(status.size, 5'000'000'000u);
    EXPECT_EQ(status.modified, kAfter2038);
    // Names that start with a dot are hidden, except "..".
    EXPECT_TRUE(IsHidden(name));
    EXPECT_FALSE(IsHidden(folder / "a/.."));
}

TEST(Files, ReadFileAndCopyContentStopAtReportedFileSize)
{
    const TemporaryFolder folder;
    // The system reports a regular file with a size of 0, but it contains hundreds of gigabytes.
    const std::string endless = "/proc/self/pagemap";
    std::string content;
    EXPECT_TRUE(ReadFile(endless, content));
    EXPECT_EQ(content, "");
    EXPECT_TRUE(CopyContent(endless, folder / "copy"));
    EXPECT_EQ(folder.Read("copy"), "");
    EXPECT_FALSE(HasContent(endless));
}

TEST(Files, HaveSameContentComparesAllBytes)
{
    const TemporaryFolder folder;
    const std::string text(100'000, 'x');
    const std::string name = folder.Write("a", text);
    EXPECT_TRUE(HaveSameContent(name, folder.Write("same", text)));
    EXPECT_FALSE(HaveSameContent(name, folder.Write("longer", text + "x")));
    EXPECT_FALSE(HaveSameContent(name, folder.Write("other", text.substr(1) + "y")));
    EXPECT_FALSE(HaveSameContent(name, folder / "nothing"));
}
