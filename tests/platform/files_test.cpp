/*
 * Checks the library's file functions on real files and folders. Except for the pattern test,
 * which needs only strings, the tests fill a `TemporaryFolder` of their own, call functions with
 * paths in it, and inspect the outcome through `Read`, `Has`, `List` or the library itself. Steps
 * within a test often build on the files that earlier steps left, so their order matters. Where
 * links are tested, `CanMakeLinks` decides whether they are made and what is expected.
 */
#include "zemfilesdk/platform/files.h"

#include <cerrno>
#include <string>
#include <vector>

#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra::platform;

namespace {

// Keeps the order of `ListFolder`, so comparing with a list of names also checks the sorting. The
// result of `ListFolder` is ignored: a failure shows up only as missing names.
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
    // The path is joined with `+` so that the backslashes are certain to reach `OpenFile`.
    FILE* file = OpenFile(folder.Path() + "\\a\\b.txt", "rt");
    ASSERT_NE(file, nullptr);
    std::fclose(file);
    // On Linux, plain `fopen` can open a folder for reading, and only the reads fail. Null is
    // expected here already.
    EXPECT_EQ(OpenFile(folder / "a", "rb"), nullptr);
    EXPECT_EQ(errno, EISDIR);
}

TEST(Files, MatchesPatternSupportsWildcardsAndIgnoresCase)
{
    // In "a.zem.zem", the first ".zem" isn't at the end, so "*" must be able to take more text
    // after a first partial match.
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
    // "!" has a lower character code than ".", so plain sorting would put it before "." and "..".
    for (const char* name : {"b.zem", "!", "a.zem", "d/x"}) folder.Write(name);
    // "." and ".." come first. `List` adds a "/" to the names of folders.
    Names names{"./", "../", "!", "a.zem", "b.zem", "d/"};
    // A link to a folder counts as a folder, and a broken link is still listed, but as a file.
    // Both names sort after "d", so they can be appended.
    if (CanMakeLinks()) {
        MakeLink("d", folder / "link");
        MakeLink("nowhere", folder / "link to nowhere");
        names.insert(names.end(), {"link/", "link to nowhere"});
    }
    EXPECT_EQ(List(folder.Path(), "*.*"), names);
    EXPECT_EQ(List(folder.Path(), "*.zem"), (Names{"a.zem", "b.zem"}));
    // A missing folder yields no entries at all, not even "." and "..".
    EXPECT_EQ(List(folder / "nowhere", "*"), Names{});
}

TEST(Files, DeleteFolderDeletesNothingOutsideTheFolder)
{
    // Neither symbolic links nor backslashes in the name of a file may lead `DeleteFolder` to files outside
    // the folder.
    const TemporaryFolder folder;
    folder.Write("outside/kept.txt", "kept");
    folder.Write("doomed/inner/deeper/file");
    // On Linux, the name of this file contains backslashes. On Windows, this is the next file.
    folder.Write("doomed/inner/..\\..\\kept.txt");
    // Must come after the previous `Write`, which creates this same file on Windows and would
    // otherwise replace its content. On Linux, it would be lost if `DeleteFolder` treated the
    // backslashes in the other name as separators: "doomed/inner/../../kept.txt" leads here.
    folder.Write("kept.txt", "kept");
    if (CanMakeLinks()) {
        MakeLink("../outside", folder / "doomed/link");
        MakeLink("nowhere", folder / "doomed/inner/broken");
        MakeLink("outside", folder / "link");
    }

    EXPECT_FALSE(DeleteFolder(folder / "doomed", false));  // Subfolders are only deleted recursively.
    // The refused call must not have begun to delete the content.
    EXPECT_TRUE(folder.Has("doomed/inner/deeper/file"));
    EXPECT_TRUE(DeleteFolder(folder.Path() + "\\doomed\\", true));
    EXPECT_FALSE(folder.Has("doomed"));
    // Deletes the link, but not the folder "outside".
    EXPECT_EQ(DeleteFolder(folder / "link/", true), CanMakeLinks());
    EXPECT_FALSE(folder.Has("link"));
    EXPECT_FALSE(DeleteFolder(folder / "kept.txt", true));  // Fails for files.
    EXPECT_EQ(folder.Read("kept.txt"), "kept");
    EXPECT_EQ(folder.Read("outside/kept.txt"), "kept");
}

TEST(Files, RenameFileNeverReplacesExistingFile)
{
    const TemporaryFolder folder;
    folder.Write("a", "A");
    folder.Write("b", "B");
    // POSIX `rename` would silently replace "b" here.
    EXPECT_FALSE(RenameFile(folder / "a", folder / "b"));
    EXPECT_EQ(folder.Read("b"), "B");
    EXPECT_TRUE(RenameFile(folder / "a", folder / "c"));
    EXPECT_EQ(folder.Read("c"), "A");
    EXPECT_FALSE(RenameFile(folder / "a", folder / "a"));  // "a" doesn't exist anymore.
    // If the file system ignores case, "C" already exists, but it is the file itself. The rule
    // against replacing files must not prevent this.
    EXPECT_TRUE(RenameFile(folder / "c", folder / "C"));   // The case of the name changes.
    EXPECT_EQ(folder.Read("C"), "A");
}

TEST(Files, ReplaceFileSupportsNamesOfMaximumLength)
{
    // The new content is first written to a temporary file. With the usual suffix, its name would be too
    // long here.
    const TemporaryFolder folder;
    constexpr size_t kMaxLength = 255;
    // ASCII letters take one byte each, so the name has the maximum length in bytes as well as in
    // characters.
    const std::string name(kMaxLength, 'n');
    folder.Write(name, "old");
    EXPECT_TRUE(ReplaceFile(folder / name, "new"));
    EXPECT_EQ(folder.Read(name), "new");
}

TEST(Files, TemporaryNamesAreUniqueAndStayInFolderDespitePathInPrefix)
{
    const TemporaryFolder folder;
    const std::string made = MakeTemporaryFile(folder.Path(), "pre");
    // The comparison below uses the size of the folder's path plus 4: one separator and the three
    // letters of "pre".
    const std::string name = GetTemporaryName(folder.Path(), "../pre");
    // `MakeTemporaryFile` creates the file, and `GetTemporaryName` only returns a path.
    EXPECT_EQ(List(folder.Path(), "pre*").size(), 1u);
    EXPECT_NE(made, name);
    // The "../" in the prefix is ignored, so the path starts with the folder and "pre".
    EXPECT_EQ(name.compare(0, folder.Path().size() + 4, NativePath(folder / "pre")), 0);
    // If the folder doesn't exist, the system's folder for temporary files is used.
    EXPECT_EQ(GetTemporaryName(folder / "nowhere", "p")
                  .compare(0, GetTemporaryFolder().size(), GetTemporaryFolder()),
              0);
}

TEST(Files, FileTimesAfter2038AndFileSizesOver4GBAreSupported)
{
    // More than 2'147'483'647, the largest number of seconds that a signed 32-bit time can hold.
    constexpr int64_t kAfter2038 = 4'000'000'000;
    const TemporaryFolder folder;
    const std::string name = folder.Write("a", "12345");
    EXPECT_TRUE(SetFileTime(name, kAfter2038));
    // The mode "r+b" allows changes but, unlike "wb", doesn't empty the file.
    FILE* file = OpenFile(name, "r+b");
    ASSERT_NE(file, nullptr);
    // With 32 bits, this size would wrap around to 705'032'704.
    EXPECT_TRUE(ResizeFile(file, 5'000'000'000));
    EXPECT_TRUE(SeekFile(file, -1, SEEK_END));
    EXPECT_EQ(TellFile(file), 4'999'999'999);
    std::fclose(file);
    EXPECT_TRUE(SetFileTime(name, kAfter2038));  // `ResizeFile` has changed the time.
    FileStatus status;
    ASSERT_TRUE(GetStatus(name, status));
    EXPECT_EQ(status.size, 5'000'000'000u);
    EXPECT_EQ(status.modified, kAfter2038);
}

TEST(Files, IsHiddenReturnsTrueForNamesThatStartWithADot)
{
    const TemporaryFolder folder;
    EXPECT_TRUE(IsHidden(folder.Write("a/.hidden")));
    // The last part of this path starts with a dot too, but ".." is the parent folder and not a
    // hidden name.
    EXPECT_FALSE(IsHidden(folder / "a/.."));
}

TEST(Files, HaveSameContentComparesAllBytes)
{
    const TemporaryFolder folder;
    const std::string text(100'000, 'x');
    const std::string name = folder.Write("a", text);
    EXPECT_TRUE(HaveSameContent(name, folder.Write("same", text)));
    EXPECT_FALSE(HaveSameContent(name, folder.Write("longer", text + "x")));
    // Has the same size as `text` and differs only in the last byte, so neither the size nor the
    // beginning reveals the difference.
    EXPECT_FALSE(HaveSameContent(name, folder.Write("other", text.substr(1) + "y")));
    EXPECT_FALSE(HaveSameContent(name, folder / "nothing"));
}

TEST(Files, AppendingStreamsNeverOverwriteEachOther)
{
    const TemporaryFolder folder;
    FILE* const first = OpenFile(folder / "log", "ab");
    FILE* const second = OpenFile(folder / "log", "ab");
    ASSERT_TRUE(first && second);
    for (FILE* file : {first, second, first}) {
        std::fputs(file == first ? "first " : "second ", file);
        // Without this, the texts would wait in the two buffers, and the order in the file would
        // depend on when each stream is flushed or closed.
        std::fflush(file);
    }
    // The three texts have 6 + 7 + 6 = 19 bytes, so this resizing must leave the content as it is.
    EXPECT_TRUE(ResizeFile(first, 19));
    std::fclose(first);
    std::fclose(second);
    EXPECT_EQ(folder.Read("log"), "first second first ");
}

TEST(Files, OpenFileInsideCreatesFoldersButNeverLeavesFolder)
{
    const TemporaryFolder folder;
    folder.Write("kept", "kept");
    MakeFolder(folder / "inside");
    // The order matters: the first case creates "a" as a folder, which is why opening "a" as a
    // file fails in the last one. "a/../../kept" goes down one level and up two, so it would end
    // at the file "kept" outside.
    const struct {
        const char* name;
        bool isAllowed;
    } cases[] = {
        {"a\\b/c", true}, {"./a//d", true}, {"../kept", false}, {"a/../../kept", false}, {"a", false}};
    for (const auto& c : cases) {
        // The mode "wb" empties an existing file on opening, so even without writing, a path that
        // escapes would destroy the content of "kept".
        FILE* const file = OpenFileInside(folder / "inside", c.name, "wb");
        EXPECT_EQ(file != nullptr, c.isAllowed) << c.name;
        if (file) std::fclose(file);
    }
    // Both allowed names end up in the same folder "a", whichever separators they use.
    EXPECT_EQ(List(folder / "inside/a", "*"), (Names{"./", "../", "b/", "d"}));
    EXPECT_EQ(OpenFileInside(folder / "inside", "new/x", "rb"), nullptr);
    EXPECT_FALSE(folder.Has("inside/new"));  // Only modes that create files also create folders.
    EXPECT_EQ(folder.Read("kept"), "kept");
}

TEST(Files, DropUnwrittenDiscardsOnlyBuffer)
{
    const TemporaryFolder folder;
    FILE* const file = OpenFile(folder / "a", "wb");
    ASSERT_NE(file, nullptr);
    std::fputs("written ", file);
    EXPECT_TRUE(FlushFile(file));
    // This text is short enough to stay in the buffer. A longer one could be partly written before
    // `DropUnwritten` is called.
    std::fputs("dropped", file);
    DropUnwritten(file);
    // The stream must remain usable, and the new text must follow "written " without a gap.
    std::fputs("later", file);
    EXPECT_EQ(std::fclose(file), 0);
    EXPECT_EQ(folder.Read("a"), "written later");
}

TEST(Files, SupportsLongPathsAndNamesInAnyScript)
{
    // Each name has 120 characters, so the paths are longer than the 260 characters that Windows supports by
    // default.
    const TemporaryFolder folder;
    // The 9 escaped bytes and 116 letters make 125 bytes, so each name alone stays below the usual
    // limit of 255. Only the whole path is long.
    const std::string level = "/\xC3\xA4\xE6\x97\xA5\xF0\x9F\x98\x80" + std::string(116, 'x');
    const std::string deep = folder.Path() + level + level + level;
    EXPECT_TRUE(MakeFolders(deep));
    FILE* const file = OpenFile(deep + level, "wb");
    ASSERT_NE(file, nullptr);
    std::fputs("content", file);
    std::fclose(file);
    // `substr(1)` removes the leading "/" of `level`, which isn't part of the name.
    EXPECT_EQ(List(deep, "*"), (Names{"./", "../", level.substr(1)}));
    EXPECT_TRUE(RenameFile(deep + level, deep + "/a"));
    std::string content;
    EXPECT_TRUE(ReadFile(deep + "/a", content));
    EXPECT_EQ(content, "content");
    EXPECT_TRUE(DeleteFile(deep + "/a"));
    // Starts at the topmost of the three nested folders, so the recursion itself has to handle the
    // long paths.
    EXPECT_TRUE(DeleteFolder(folder.Path() + level, true));
    EXPECT_EQ(List(folder.Path(), "*"), (Names{"./", "../"}));
}
