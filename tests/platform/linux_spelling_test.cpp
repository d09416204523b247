// Tests with names that Windows doesn't allow, and with links that lead to other places there.

#include <gtest/gtest.h>

#include <string>

#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/spelling.h"

using namespace zemsdk_vq_infra;

TEST(SpellingSearch, FindsNamesThatDifferInCaseOrArentUnicode)
{
    const TemporaryFolder folder;
    for (const char* file : {"Twice/a.png", "twice/A.png", "\xE9.png"}) folder.Write(file);
    const struct {
        const char* name;
        const char* file;
    } cases[] = {
        // Matches both "Twice/a.png" and "twice/A.png".
        {"TWICE/a.png", ""},
        {"twice/A.png", ""},
        // Bytes that aren't UTF-8 are read as Windows code page 1252.
        {"\xE9.PNG", "\xE9.png"},
        {"\xC3\xA9.png", "\xE9.png"},
        {"\xE8.png", ""},
    };
    platform::SpellingSearch search;
    for (const auto& c : cases) {
        const std::string file = *c.file ? folder / c.file : "";
        EXPECT_EQ(search.Find(folder.Path(), c.name), file) << c.name;
    }
}

TEST(SpellingSearch, FollowsSymbolicLinksToFolders)
{
    const TemporaryFolder folder;
    folder.Write("project/scenes/deep/a.zem");
    const std::string file = folder.Write("project/wood.png");
    for (const char* link : {"project/Same", "project/same"}) MakeLink(".", folder / link);
    MakeLink("project/scenes/deep", folder / "link");
    std::string way, climb;
    for (int i = 0; i < 200; ++i) way += "SAME/", climb += "../";
    const struct {
        std::string start, name;
    } cases[] = {
        // "SAME" matches two links, but both lead to the project folder. If the search followed both links
        // each time, there would be far too many paths.
        {"project", way + "Wood.png"},
        // After a link, ".." is the parent of the folder to which the link leads.
        {"link", "../../Wood.png"},
        // The path leads to the root folder, where further ".." have no effect.
        {"project/scenes", climb + (folder / "project/Wood.png").substr(1)},
    };
    platform::SpellingSearch search;
    for (const auto& c : cases) EXPECT_EQ(search.Find(folder / c.start, c.name), file) << c.name;
}
