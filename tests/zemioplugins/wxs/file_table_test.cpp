#include <filesystem>

#include "tests/system/disk_limit.h"
#include "tests/system/special_files.h"
#include "tests/zemioplugins/wxs/chunk_fixture.h"

namespace chunk_test {
namespace {

using WxsFileTable = ChunkFixture;

TEST_F(WxsFileTable, OpenFileFailsForMissingFileAndInvalidMode)
{
    const std::string name = mFolder / "late";
    const struct {
        const char* mode;
        Codes errors;
    } cases[] = {
        {"rb", {ERR_OPENING_FILE}},  // The file doesn't exist.
        {"ab", {ERR_INIT_FAILED}},   // The mode contains neither "r" nor "w".
        {"wbbbbbbbbbbbbbbbbbbbbbbbbbbbbbb", {ERR_STRING_TOO_LONG, ERR_INIT_FAILED}},  // The mode is too long.
        {nullptr, {ERR_INVALID_ARG}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(OpenFilewxs(name.c_str(), c.mode), nullptr);
        EXPECT_EQ(TakeErrors(), c.errors);
        // The table of open files is still empty.
        EXPECT_FALSE(IsFileIndexOpenwxs(0));
    }
    // Other letters are allowed in a mode. The first "r" or "w" decides between reading and writing.
    EXPECT_EQ(OpenFilewxs(name.c_str(), "bwr")->state, WXS_WRITING);
}

TEST_F(WxsFileTable, FileOpenedTwiceStaysOpenUntilTheSecondClose)
{
    // `Open` creates a file that contains "ab", and opens it as the current file.
    filewxs* file = Open("ab");
    // Opening the file again returns the same structure, and adds no second file to the table.
    EXPECT_EQ(OpenFilewxs(file->name, "rb"), file);
    EXPECT_FALSE(IsFileIndexOpenwxs(1));
    CloseFilewxs(file);
    EXPECT_EQ(ReadBytewxs(), 'a');
    CloseFilewxs(file);
    // Now the file is closed, and reading fails.
    EXPECT_EQ(GetCurrentFilewxs(), nullptr);
    EXPECT_EQ(ReadBytewxs(), 0);
    EXPECT_EQ(TakeErrors(), Codes{ERR_READING_FILE});
}

TEST_F(WxsFileTable, OpenFileFailsWhileFileTableIsFull)
{
    // `Open` creates an empty file, opens it, and makes it the current file.
    for (int i = 0; i < WXS_MAX_FILES; ++i) Open("");
    EXPECT_EQ(Open(""), nullptr);
    EXPECT_EQ(TakeErrors(), Codes{ERR_TOO_MANY_FILES});
    // After a file is closed, the next file gets its index.
    CloseFilewxs(GetFileByIndexwxs(7));
    EXPECT_EQ(Open("")->index, 7);
    // The new file stays the current file if an invalid index is selected.
    SetCurrentFileByIndexwxs(WXS_MAX_FILES);
    EXPECT_EQ(GetCurrentFileIndexwxs(), 7);
}

TEST_F(WxsFileTable, ReleaseAllFilesStopsAfterTheFirstFileIfAnErrorIsPending)
{
    Open("");
    Open("");
    // This error stays pending until `ClearErrListwxs` is called.
    PushErrListwxs(ERR_NO_MEM);
    ReleaseAllFileswxs();
    EXPECT_FALSE(IsFileIndexOpenwxs(0));
    EXPECT_TRUE(IsFileIndexOpenwxs(1));
    ClearErrListwxs();
}

TEST_F(WxsFileTable, ReaderKeepsOldContentWhenItsFileIsOverwritten)
{
    // In the second round, another program renames the file to "kept" before it is overwritten.
    for (const bool movedByAnother : {false, true}) {
        filewxs* old = Open("abc");
        const std::string name = old->name;
        EXPECT_EQ(ReadBytewxs(), 'a');
        if (movedByAnother) std::filesystem::rename(name, mFolder / "kept");

        // Opening the file for writing creates a new file with this name. `old` is still the current file, so
        // the next byte is read from the old content.
        filewxs* file = OpenFilewxs(name.c_str(), "wb");
        ASSERT_NE(file, nullptr);
        EXPECT_EQ(FindFileByNamewxs(name.c_str()), file);
        EXPECT_EQ(ReadBytewxs(), 'b');
        // `OpenFilewxs` has given the old file a temporary name, and the file is deleted when it is closed.
        // If the other program has already renamed the file, there is no file with the temporary name.
        const std::string aside = old->name;
        EXPECT_EQ(std::filesystem::exists(aside), !movedByAnother);
        EXPECT_EQ(std::filesystem::path(aside).parent_path(), mFolder.Path());
        ReleaseAllFileswxs();
        EXPECT_FALSE(std::filesystem::exists(aside));
        EXPECT_TRUE(std::filesystem::exists(name));
    }
    // The file of the other program isn't deleted.
    EXPECT_EQ(mFolder.Read("kept"), "abc");
}

TEST_F(WxsFileTable, ReadersKeepOldContentWhenFileIsOverwrittenUnderAnyName)
{
    namespace fs = std::filesystem;
    // The file "a" also has the names "link", a symbolic link, and "hard", a hard link. Each case: the names
    // under which the file is open for reading, and the name to which "new" is written. Writing to "hard"
    // replaces only this link with a new file, so "a" keeps its content.
    const struct {
        std::vector<const char*> read;
        const char* written;
        const char* afterwards;  ///< The content of "a" at the end.
    } cases[] = {
        {{"a"}, "./a", "new"},     {{"a"}, "link", "new"}, {{"link"}, "a", "new"},
        {{"link"}, "link", "new"}, {{"a"}, "hard", "old"}, {{"./a", "a", "link"}, "a", "new"},
    };
    for (const auto& c : cases) {
        const std::vector<std::string> names(c.read.begin(), c.read.end());
        const bool usesLink = c.written == "link"s || std::count(names.begin(), names.end(), "link") > 0;
        if (usesLink && !CanMakeLinks()) continue;
        SCOPED_TRACE("opened as "s + c.read[0] + ", overwritten as " + c.written);
        const TemporaryFolder folder;
        fs::create_hard_link(folder.Write("a", "old"), folder / "hard");
        if (CanMakeLinks()) MakeLink("a", folder / "link");
        std::vector<filewxs*> readers;
        for (const char* name : c.read) readers.push_back(OpenFilewxs((folder / name).c_str(), "rb"));

        SetCurrentFilewxs(OpenFilewxs((folder / c.written).c_str(), "wb"));
        WriteBlockwxs("new", 3);
        CloseFilewxs(GetCurrentFilewxs());
        // Files that were opened before still contain "old".
        for (filewxs* reader : readers) {
            SetCurrentFilewxs(reader);
            EXPECT_EQ(ReadBytewxs(), 'o');
        }
        // A file that is opened now has the new content, unless only "hard" was replaced.
        SetCurrentFilewxs(OpenFilewxs((folder / c.read[0]).c_str(), "rb"));
        EXPECT_EQ(ReadBytewxs(), c.afterwards[0]);

        EXPECT_EQ(TakeErrors(), Codes{});
        ReleaseAllFileswxs();
        EXPECT_EQ(folder.Read(c.written), "new");
        EXPECT_EQ(folder.Read("a"), c.afterwards);
        EXPECT_EQ(fs::is_symlink(folder / "link"), CanMakeLinks());
        // No temporary files remain.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.Path()), {}), 2 + CanMakeLinks());
    }
}

TEST_F(WxsFileTable, OpeningFileForReadingClosesItsWriter)
{
    const std::string name = mFolder / "both";
    SetCurrentFilewxs(OpenFilewxs(name.c_str(), "wb"));
    WriteDwordwxs(7);
    // Closing the writer first makes sure that the reader finds the value.
    SetCurrentFilewxs(OpenFilewxs(name.c_str(), "rb"));
    EXPECT_EQ(ReadDwordwxs(), 7u);
    EXPECT_FALSE(IsFileIndexOpenwxs(0));  // The index of the writer.
}

TEST_F(WxsFileTable, FullDiskIsReportedByNextSeekOrCloseAfterWriting)
{
    // Written values stay in a buffer until the position in the file changes or the file is closed. So only
    // then is it known that the disk is full.
    for (const bool seek : {true, false}) {
        {
            // Simulates a full disk: files can't have more than 2 bytes, but the value has 4.
            const DiskLimit limit(2);
            // `Written` opens a file, calls the function, and closes the file.
            Written([&] {
                WriteDwordwxs(1);
                if (seek) FileSeekwxs(0);
            });
        }
        EXPECT_EQ(TakeErrors().at(0), seek ? ERR_WRITING_FILE : ERR_CLOSING_FILE);
    }
}

}  // namespace
}  // namespace chunk_test
