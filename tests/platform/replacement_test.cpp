#include "zemfilesdk/platform/replacement.h"

#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra::platform;

static int sDiskWaits = 0;

/// The one that the library calls.
extern "C" __attribute__((visibility("default"))) int fsync(int file)
{
    ++sDiskWaits;
    return int(syscall(SYS_fsync, file));
}

TEST(Replacement, WhatDidNotWaitForTheDiskIsWaitedForWhenItCounts)
{
    const TemporaryFolder folder;
    const std::string name = folder / "copy";
    sDiskWaits = 0;
    FileReplacement copy(name);
    ASSERT_TRUE(copy.Begin() && copy.Write("picture") && copy.Commit(copy.eDontWait));
    EXPECT_EQ(sDiskWaits, 0);
    std::filesystem::rename(name, folder / "moved");
    for (const char* wanted : {"moved", "moved", "missing"}) {
        WaitForDisk(folder / wanted);
        EXPECT_EQ(sDiskWaits, 1) << wanted;
    }
}

TEST(Replacement, InAFolderThatTakesNoFilesTheOldContentComesBack)
{
    constexpr uid_t kNobody = 65534;
    const TemporaryFolder folder;
    const std::string name = folder.Write("settings", "old");
    ASSERT_EQ(chmod(name.c_str(), 0666) + chmod(folder.Path().c_str(), 0555), 0);
    const auto asOrdinaryUser = [&] {
        if (geteuid() == 0 && setuid(kNobody) != 0) return false;
        const auto half = [](const std::string& place) {
            std::fclose(OpenFile(place, "wb"));
            return false;
        };
        if (ReplaceFileBy(name, half) || folder.Read("settings") != "old") return false;
        return ReplaceFile(name, "new") && !ReplaceFile(folder / "other", "new");
    };
    EXPECT_EXIT(_exit(asOrdinaryUser() ? 0 : 1), testing::ExitedWithCode(0), "");
    EXPECT_EQ(folder.Read("settings"), "new");
}

TEST(Replacement, ALinkIsReplacedItself)
{
    const TemporaryFolder folder;
    folder.Write("home/notes", "mine");
    for (const char* target : {"home/notes", "home/nothing"}) {
        std::filesystem::remove(folder / "link");
        std::filesystem::create_symlink(target, folder / "link");
        FileReplacement link(folder / "link");
        EXPECT_FALSE(link.BeginInPlace());
        EXPECT_TRUE(link.Begin() && link.Write("new") && link.Commit());
        EXPECT_TRUE(std::filesystem::is_regular_file(std::filesystem::symlink_status(folder / "link")));
    }
    EXPECT_EQ(folder.Read("home/notes"), "mine");
    EXPECT_FALSE(folder.Has("home/nothing"));
}

TEST(Replacement, TheAccessListAndTheUsersNotesStay)
{
    // The owner and a second user may read and write, nobody else anything.
    static const char kList[] = "\2\0\0\0"
                                "\1\0\6\0\377\377\377\377"
                                "\2\0\6\0\350\3\0\0"
                                "\4\0\0\0\377\377\377\377"
                                "\20\0\6\0\377\377\377\377"
                                "\40\0\0\0\377\377\377\377";
    constexpr char kAccess[] = "system.posix_acl_access", kNote[] = "user.note";
    const TemporaryFolder folder;
    const std::string shared = folder.Write("shared", "old"), own = folder.Write("own", "old");
    ASSERT_EQ(chmod(own.c_str(), 0640), 0);
    if (setxattr(shared.c_str(), kNote, "mine", 4, 0) != 0 ||
        setxattr(shared.c_str(), kAccess, kList, sizeof kList - 1, 0) != 0 ||
        setxattr(folder.Path().c_str(), "system.posix_acl_default", kList, sizeof kList - 1, 0) != 0) {
        GTEST_SKIP() << "the disk keeps no such lists";
    }
    char found[100] = {};
    EXPECT_TRUE(ReplaceFile(shared, "new"));
    EXPECT_EQ(getxattr(shared.c_str(), kAccess, found, sizeof found), ssize_t(sizeof kList - 1));
    EXPECT_EQ(memcmp(found, kList, sizeof kList - 1), 0);
    EXPECT_EQ(getxattr(shared.c_str(), kNote, found, sizeof found), 4);
    EXPECT_EQ(listxattr(shared.c_str(), nullptr, 0), ssize_t(sizeof kAccess + sizeof kNote));

    EXPECT_TRUE(ReplaceFile(own, "new"));
    EXPECT_EQ(listxattr(own.c_str(), nullptr, 0), 0) << "the folder's list lets the second user in";
    EXPECT_EQ(std::filesystem::status(own).permissions(), std::filesystem::perms(0640));
}

TEST(Replacement, OnlyWhatADeadProcessHasLeftIsRemoved)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("a", "old");
    const std::string usersOwn = folder.Write("a.0123456789.tmp", "mine");
    if (setxattr(name.c_str(), "user.note", "", 0, 0) != 0) GTEST_SKIP() << "the disk keeps no notes";
    EXPECT_EXIT(
        {
            FileReplacement unfinished(name);
            _exit(unfinished.Begin() && unfinished.Write("half") ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
    FileReplacement running(name);
    EXPECT_TRUE(running.Begin() && running.Write("new"));
    const auto count = [&] {
        const std::filesystem::directory_iterator entries(folder.Path());
        return std::distance(begin(entries), end(entries));
    };
    EXPECT_EQ(count(), 4);
    RemoveAbandoned(name);
    EXPECT_EQ(count(), 3);
    EXPECT_TRUE(running.Commit());
    RemoveAbandoned(name);
    EXPECT_EQ(folder.Read("a") + folder.Read("a.0123456789.tmp"), "newmine");
    EXPECT_EQ(count(), 2);
}

TEST(Replacement, FoldersExchangeTheirNames)
{
    const TemporaryFolder folder;
    folder.Write("a/one");
    folder.Write("b/two");
    EXPECT_TRUE(ExchangeNames(folder / "a", folder / "b"));
    EXPECT_TRUE(folder.Has("a/two") && folder.Has("b/one"));
    EXPECT_FALSE(ExchangeNames(folder / "a", folder / "missing"));
    EXPECT_TRUE(folder.Has("a/two"));
}
