#include "zemfilesdk/fileio/safe_path.h"

#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

TEST(SafePath, MakeSafePathRemovesPartsThatLeadOutOfTheFolder)
{
    const TemporaryFolder folder;
    // `KZemMakeSafePath` removes drives, `.` and `..` from the name. `relative` is the resulting path inside
    // the folder, or null if nothing remains of the name. `onWindows` is the path there, if it is different:
    // Windows doesn't allow all names, and some lead to devices or to other files.
    struct Case {
        const char* name;
        const char* relative;
        const char* onWindows = nullptr;
    };
    const Case cases[] = {
        {"skin.png", "skin.png"},
        {"maps\\skin.png", "maps/skin.png"},
        {"../../etc/passwd", "etc/passwd"},
        {"/etc/passwd", "etc/passwd"},
        {"maps/..\\../skin.png", "maps/skin.png"},
        {".//maps/./skin.png/", "maps/skin.png"},
        {"C:\\maps\\skin.png", "maps/skin.png"},
        {"C:skin.png", "skin.png"},
        {"C:D:/E:..\\skin.png", "skin.png"},
        {"volume:/skin.png", "skin.png"},
        {"\\\\server\\share\\skin.png", "server/share/skin.png"},
        // These colons don't belong to a drive, so they are kept.
        {"take 12:30.png", "take 12:30.png", "take 12_30.png"},
        {"maps/a:b.png", "maps/a:b.png", "maps/a_b.png"},
        {"...", "...", ".._"},
        {"../.. /skin.png.", ".. /skin.png.", ".._/skin.png_"},
        {"nul/con.png", "nul/con.png", "_nul/_con.png"},
        {"skin?.png", "skin?.png", "skin_.png"},
        {"", nullptr},
        {nullptr, nullptr},
        {"../..", nullptr},
        {"C:", nullptr},
        {"/", nullptr},
    };
    for (const Case& c : cases) {
        const char* expected = kIsWindows && c.onWindows ? c.onWindows : c.relative;
        KString path = "as before", relative;
        const bool made = KZemMakeSafePath(folder.Path().c_str(), c.name, path, &relative);
        EXPECT_EQ(made, expected != nullptr) << c.name;
        EXPECT_STREQ(path, made ? (folder / expected).c_str() : "as before");
        EXPECT_STREQ(relative, made ? expected : "");
    }
    // The system's own functions can open the result, even if the folder starts with two slashes.
    KString path;
    if (!kIsWindows) {
        EXPECT_TRUE(KZemMakeSafePath("//folder", "skin.png", path));
        EXPECT_STREQ(path, "//folder/skin.png");
    }
}

TEST(SafePath, MakeSafePathRejectsSymbolicLinksInsideTheFolder)
{
    if (!CanMakeLinks()) GTEST_SKIP() << "There are no symbolic links here.";
    const TemporaryFolder folder;
    const std::string media = folder / "media";
    folder.Write("media/maps/skin.png");
    folder.Write("secret/key");
    // Inside the folder "media", these three paths are links: "maps/link", "key" and "missing". The target of
    // "missing" doesn't exist.
    MakeLink(folder / "secret", media + "/maps/link");
    MakeLink(folder / "secret/key", media + "/key");
    MakeLink(folder / "missing", media + "/missing");
    MakeLink(media, folder / "shortcut");

    const struct {
        std::string folder;
        const char* name;
        bool isSafe;
    } cases[] = {
        {media, "maps/skin.png", true},
        {media, "maps/link/key", false},
        {media, "maps/link/../skin.png", false},
        {media, "key", false},
        {media, "missing", false},
        // The folder itself can be a link.
        {folder / "shortcut", "maps/skin.png", true},
    };
    for (const auto& c : cases) {
        KString path;
        EXPECT_EQ(KZemMakeSafePath(c.folder.c_str(), c.name, path), c.isSafe) << c.name;
    }
}

TEST(SafePath, LeadsThroughLinkFindsSymbolicLinksInFolderAndName)
{
    if (!CanMakeLinks()) GTEST_SKIP() << "There are no symbolic links here.";
    // `KZemLeadsThroughLink` returns whether the folder itself, or a part of the name inside the folder, is a
    // symbolic link. Here, "media/maps/link" and "shortcut" are links.
    const TemporaryFolder folder;
    const std::string media = folder / "media";
    folder.Write("media/maps/skin.png");
    MakeLink(folder.Path(), media + "/maps/link");
    MakeLink("media", folder / "shortcut");
    const struct {
        std::string folder;
        const char* name;
        bool passesLink;
    } cases[] = {
        {media, "", false},
        {media, "maps/skin.png", false},
        {media, "maps\\link\\media", true},
        {media, "maps/../maps/link", true},
        {media, "../media/maps/skin.png", false},
        // The folder "gone" doesn't exist.
        {media, "gone/link", false},
        {folder / "shortcut", "", true},
        {folder / "shortcut/", "maps/skin.png", true},
        // Links outside of the folder are ignored.
        {media, "../shortcut", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(KZemLeadsThroughLink(c.folder.c_str(), c.name), c.passesLink) << c.folder << ' ' << c.name;
}

TEST(SafePath, MakeSafePathIsFastForNamesWithManyParts)
{
    // The function checks for symbolic links only up to the first folder that doesn't exist. Checking all two
    // million folders in this name would take minutes.
    const TemporaryFolder folder;
    std::string name;
    for (int i = 0; i < 2'000'000; ++i) name += "a/";
    KString path;
    EXPECT_TRUE(KZemMakeSafePath(folder.Path().c_str(), name.c_str(), path));
}
