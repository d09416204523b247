#include "zemfilesdk/platform/replacement.h"

#include <cerrno>
#include <filesystem>
#include <iterator>

#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra::platform;

static int CountEntries(const TemporaryFolder& folder)
{
    const std::filesystem::directory_iterator entries(folder.Path());
    return int(std::distance(begin(entries), end(entries)));
}

TEST(Replacement, UndoRestoresContentAndTimeOfFileThatWasWrittenInPlace)
{
    const TemporaryFolder folder;
    const std::string old = folder.Write("old", "old");
    ASSERT_TRUE(SetFileTime(old, 1'000'000'000));
    for (const char* name : {"old", "new"}) {
        FileReplacement file(folder / name);
        ASSERT_TRUE(file.BeginInPlace());
        EXPECT_TRUE(file.Write("half") && folder.Read(name) == "half");
        EXPECT_TRUE(file.Undo());
    }
    FileStatus status;
    EXPECT_TRUE(GetStatus(old, status));
    EXPECT_EQ(status.modified, 1'000'000'000);
    EXPECT_EQ(folder.Read("old"), "old");
    EXPECT_EQ(CountEntries(folder), 1) << "the new file or the copy of the old one still exists";
}

TEST(Replacement, NewFileCanBeWrittenToFolderThatTheWriterCreates)
{
    const TemporaryFolder folder;
    FileReplacement file(folder / "new/a");
    ASSERT_TRUE(file.Begin());
    EXPECT_FALSE(file.Write("new"));
    ASSERT_TRUE(MakeFolder(folder / "new"));
    std::fclose(OpenFile(file.GetNameToWrite(), "wb"));
    EXPECT_TRUE(file.Write("new") && file.Commit());
    EXPECT_EQ(folder.Read("new/a"), "new");
}

TEST(Replacement, ExchangeNamesSwapsTwoFolders)
{
    const TemporaryFolder folder;
    folder.Write("a/one");
    folder.Write("b/two");
    EXPECT_TRUE(ExchangeNames(folder / "a", folder / "b"));
    EXPECT_TRUE(folder.Has("a/two") && folder.Has("b/one"));
    EXPECT_FALSE(ExchangeNames(folder / "a", folder / "missing"));
    EXPECT_TRUE(folder.Has("a/two"));
}

TEST(Replacement, CopyToNewFileNeverReplacesFilesLinksOrFolders)
{
    const TemporaryFolder folder;
    folder.Write("new", "new");
    folder.Write("file", "old");
    if (CanMakeLinks())
        MakeLink("nothing", folder / "link");
    else
        folder.Write("link");
    std::filesystem::create_directory(folder / "folder");
    for (const char* name : {"file", "link", "folder"}) {
        EXPECT_FALSE(CopyToNewFile(folder / "new", folder / name));
        EXPECT_EQ(errno, EEXIST) << name;
    }
    EXPECT_FALSE(CopyToNewFile(folder / "missing", folder / "copy"));
    EXPECT_EQ(folder.Read("file"), "old");
    // The folder still contains only the four entries from above.
    EXPECT_EQ(CountEntries(folder), 4);
}
