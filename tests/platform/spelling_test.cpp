#include "zemfilesdk/platform/spelling.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <thread>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra;

TEST(SpellingSearch, FindsFileWithDifferentlySpelledNameIfOnlyOneMatches)
{
    const TemporaryFolder folder;
    // The escapes are letters in UTF-8, such as an "e" with an accent.
    for (const char* file : {"textures/wood.png", "twice/a.png", "twice/a\xCC\x81.png", "twice/\xC3\xA1.png",
                             "caf\xC3\xA9.png", "vi\xE1\xBB\x87t.png", "\xE3\x81\x8C.png", "\xED\x95\x9C.png",
                             "\xCF\x86\xCF\x89\xCF\x82.png", "cafe.png", "folder.png/x"})
        folder.Write(file);
    // `name` is the name to search for. `file` is the file that is found, or an empty string.
    const struct {
        const char* name;
        const char* file;
    } cases[] = {
        {"Textures\\Wood.PNG", "textures/wood.png"},
        {"./gone/../TEXTURES//wood.png", "textures/wood.png"},
        {"gone/TEXTURES/wood.png", ""},
        // Matches two files, whose names have a separate accent or none.
        {"TWICE/\xC3\x81.png", ""},
        // Accents, and the parts of a Korean syllable, are separate characters here.
        {"CAFE\xCC\x81.png", "caf\xC3\xA9.png"},
        {"vie\xCC\xA3\xCC\x82t.png", "vi\xE1\xBB\x87t.png"},
        {"\xE3\x81\x8B\xE3\x82\x99.png", "\xE3\x81\x8C.png"},
        {"\xE1\x84\x92\xE1\x85\xA1\xE1\x86\xAB.png", "\xED\x95\x9C.png"},
        // The Greek sigma has two lowercase forms.
        {"\xCE\xA6\xCE\xA9\xCE\xA3.png", "\xCF\x86\xCF\x89\xCF\x82.png"},
        // Bytes that aren't UTF-8 are read as Windows code page 1252.
        {"caf\xE9.png", "caf\xC3\xA9.png"},
        {"\xE8.png", ""},
        {"Folder.png", ""},  // Matches only a folder.
        {"", ""},
    };
    platform::SpellingSearch search;
    for (const auto& c : cases) {
        const std::string file = *c.file ? platform::NativePath(folder / c.file) : "";
        EXPECT_EQ(search.Find(folder.Path(), c.name), file) << c.name;
    }
    EXPECT_EQ(search.Find(folder / "textures", "../Cafe.PNG"), platform::NativePath(folder / "cafe.png"));
    EXPECT_EQ(search.Find("textures", "wood.png"), "");  // The folder isn't an absolute path.
    // The path leads to the root folder, where further ".." have no effect.
    const std::string file = platform::NativePath(folder / "cafe.png");
    std::string climb;
    for (int i = 0; i < 50; ++i) climb += "../";
    EXPECT_EQ(search.Find(folder.Path(), climb + file.substr(file.find('/') + 1)), file);
}

TEST(SpellingSearch, FindByStartFindsOnlyWantedFileWithDifferentlySpelledStart)
{
    const TemporaryFolder folder;
    for (const char* file :
         {"caf\xC3\xA9.png", "caf\xC3\xA9.txt", "wood1.png", "wood2.png", "oak.png/x", "textures/ash.png"})
        folder.Write(file);
    const struct {
        const char* start;
        const char* file;
    } cases[] = {
        {"CAFE\xCC\x81", "caf\xC3\xA9.png"},  // The accent is a separate character.
        {"wood", ""},                         // Two files begin with this name.
        {"Wood2", "wood2.png"},
        {"oak", ""},  // Matches only a folder.
        {"Textures\\As", "textures/ash.png"},
        {"ash", ""},
        {"zebra", ""},
    };
    const auto isWanted = [](const std::string& name) { return name.find(".png") != name.npos; };
    platform::SpellingSearch search;
    for (const auto& c : cases) {
        const std::string file = *c.file ? platform::NativePath(folder / c.file) : "";
        EXPECT_EQ(search.FindByStart(folder.Path(), c.start, isWanted), file) << c.start;
    }
}

TEST(SpellingSearch, FindsNewFilesInCachedFolder)
{
    // All `SpellingSearch` objects share a cache with the files of some folders. A new file must be found
    // even if its folder is in the cache.
    const TemporaryFolder folder;
    const auto find = [&folder](const char* name) {
        return platform::SpellingSearch().Find(folder.Path(), name);
    };
    // A folder is cached only if its last change was at least a few milliseconds ago.
    const auto wait = [] { std::this_thread::sleep_for(std::chrono::milliseconds(20)); };
    wait();
    EXPECT_EQ(find("A.png"), "");
    const std::string first = platform::NativePath(folder.Write("a.png"));
    EXPECT_EQ(find("A.png"), first);

    wait();
    EXPECT_EQ(find("B.png"), "");
    // Restore the timestamp of the folder, as programs that synchronize folders do.
    std::error_code ignored;
    const std::filesystem::path path = std::filesystem::u8path(folder.Path());
    const auto changed = std::filesystem::last_write_time(path, ignored);
    const std::string second = platform::NativePath(folder.Write("b.png"));
    std::filesystem::last_write_time(path, changed, ignored);
    EXPECT_EQ(find("B.png"), second);
}

TEST(SpellingSearch, FindsFileByLongPathThroughAmbiguousFolders)
{
    const TemporaryFolder folder;
    // The second name has a separate accent.
    for (const char* file : {"t\xC3\xA9x/a.png", "te\xCC\x81x/b.png"}) folder.Write(file);
    std::string way;
    while (way.size() < 600) way += "T\xC3\x89X/../";  // Each "TÉX" matches two folders.
    // If the search tried each combination of folders, there would be far too many.
    platform::SpellingSearch search;
    EXPECT_EQ(search.Find(folder.Path(), way + "T\xC3\x89X/A.png"),
              platform::NativePath(folder / "t\xC3\xA9x/a.png"));
}
