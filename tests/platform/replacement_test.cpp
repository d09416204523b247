#include "zemfilesdk/platform/replacement.h"

#include <sys/stat.h>
#include <unistd.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra::platform;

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
