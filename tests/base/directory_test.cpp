#include "zemfilesdk/base/directory.h"

#include <algorithm>
#include <filesystem>
#include <system_error>
#include <tuple>

#include "tests/system/disk_limit.h"
#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/http.h"
#include "zemfilesdk/base/process.h"
#include "zemfilesdk/base/zem_file.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra {
namespace {

namespace fs = std::filesystem;

/// Provides an empty folder for each test.
class Directory : public testing::Test {
protected:
    std::string In(const std::string& name) const { return mFolder / name; }

    TemporaryFolder mFolder;
};

/// The entries of a folder: the name, the extension, and whether the entry is a folder.
using Entries = std::vector<std::tuple<std::string, std::string, bool>>;

Entries List(KDir& dir)
{
    Entries entries;
    if (!dir.IsOpen()) return entries;
    do {
        entries.emplace_back(dir.Name(), dir.GetExt(), dir.GetType() == kDirEntDirectory);
    } while (dir.Next());
    return entries;
}

TEST_F(Directory, KDirListsAllEntriesOfFolderOrThoseThatMatchPattern)
{
    mFolder.Write("b.tar.gz", "");
    mFolder.Write("A", "");
    fs::create_directory(In("c.d"));
    // Windows doesn't allow this name, so the path is a pattern there. The result is the same.
    std::error_code ignored;
    fs::create_directory(In("c.d/*"), ignored);
    const Entries all = {
        {".", "", true}, {"..", "", true}, {"A", "", false}, {"b.tar.gz", "gz", false}, {"c.d", "d", true}};
    // The last component of a path can be a pattern, such as "b*". `entries` is empty if `Open` should fail.
    const struct {
        std::string path;
        Entries entries;
    } cases[] = {
        {mFolder.Path(), all},
        {In("missing/../b*"), {{"b.tar.gz", "gz", false}}},
        {In("*.*"), all},
        {In("x*"), {}},
        {In("c.d/*"), {{".", "", true}, {"..", "", true}}},  // There is a folder with the name "*".
        {In("missing"), {}},
        {"C:/..", {}},  // Leads above the root.
    };
    KDir dir;
    for (const auto& c : cases) {
        EXPECT_EQ(dir.Open(c.path.c_str()), !c.entries.empty()) << c.path;
        EXPECT_EQ(List(dir), c.entries) << c.path;
    }
    // The last path couldn't be opened.
    EXPECT_FALSE(dir.Next());
    EXPECT_STREQ(dir.Name(), "");
    EXPECT_TRUE(dir.Open("")) << "the current folder";

    // `IsEmpty` also returns true for a missing folder, and doesn't close the open one.
    EXPECT_FALSE(dir.IsEmpty(mFolder.Path().c_str()));
    EXPECT_TRUE(dir.IsEmpty(In("c.d/*").c_str()));
    EXPECT_TRUE(dir.IsEmpty(In("missing").c_str()));
    EXPECT_TRUE(dir.IsOpen());
}

TEST_F(Directory, DeletingFolderNeverDeletesFilesOutsideIt)
{
    mFolder.Write("outside", "x");
    fs::create_directories(In("out/inner"));
    mFolder.Write("out/inner/kept", "x");
    // The folder "d" contains a link to the folder "out", and a file whose name looks like a path to
    // "outside".
    const auto fill = [this] {
        fs::create_directories(In("d"));
        mFolder.Write("d/..\\outside", "x");
        mFolder.Write("d/file", "x");
        if (CanMakeLinks() && !mFolder.Has("d/link")) MakeLink("../out", In("d/link"));
    };

    KDir dir;
    fill();
    EXPECT_TRUE(dir.Delete(In("d").c_str()));
    EXPECT_FALSE(fs::exists(In("d")));

    // If the second argument of `KDirectoryRemove` is false and the folder contains other folders, only its
    // files are deleted.
    fill();
    fs::create_directories(In("d/sub/sub"));
    mFolder.Write("d/sub/file", "x");
    EXPECT_FALSE(KDirectoryRemove(In("d").c_str(), false));
    EXPECT_TRUE(fs::exists(In("d/sub/file")));
    EXPECT_FALSE(fs::exists(In("d/file")));
    EXPECT_TRUE(KDirectoryRemove(In("d").c_str(), true));
    EXPECT_FALSE(fs::exists(In("d")));

    fill();
    // On Linux, ".." can mean two different folders after a link. Such paths are rejected. On Windows, it
    // always leads back to the folder of the link.
    if (!platform::IsSameFile(In("d/link/.."), In("d"))) {
        EXPECT_FALSE(KDirectoryRemove(In("d/link/../out").c_str(), true)) << "is it d/out or out?";
        EXPECT_FALSE(KDirectoryRemove(In("d/link/..").c_str(), true)) << "is it d or the folder around out?";
    }
    EXPECT_TRUE(fs::exists(In("d/file")));
    // The separators can also be backslashes.
    std::string backslashes = In("d");
    std::replace(backslashes.begin(), backslashes.end(), '/', '\\');
    EXPECT_TRUE(KDirectoryRemove(backslashes.c_str(), true));
    EXPECT_FALSE(fs::exists(In("d")));

    EXPECT_TRUE(fs::exists(In("outside")));
    EXPECT_TRUE(fs::exists(In("out/inner/kept")));
}

TEST_F(Directory, DeletingRejectsEmptyPathAndCurrentFolder)
{
    mFolder.Write("here/file", "x");
    const auto deleteFromInside = [this] {
        if (!KSetCurrentDirectory(In("here").c_str())) std::_Exit(2);
        for (const char* path : {"", static_cast<const char*>(nullptr), ".", "x/.."}) {
            if (KDirectoryRemove(path, false) || KDir().Delete(path)) std::_Exit(1);
        }
        std::_Exit(0);
    };
    EXPECT_EXIT(deleteFromInside(), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(mFolder.Has("here/file"));
}

TEST_F(Directory, KEnsureDirectoryExistanceCreatesParentFolders)
{
    // `KDir::Create` doesn't create parent folders.
    KDir dir;
    EXPECT_TRUE(dir.Create(In("a").c_str()));
    EXPECT_TRUE(dir.Create(In("a").c_str())) << "the folder already exists";
    EXPECT_FALSE(dir.Create(In("b/c").c_str())) << "the parent folder is missing";

    // `KEnsureDirectoryExistance` expects the path of a file, and creates the folders in this path, but not
    // the file. `made` is the last of these folders, or empty if the function should fail. It fails for
    // "file/z", because "file" isn't a folder.
    const struct {
        std::string path, made;
        bool isGood;
    } cases[] = {
        {In("x/y/file"), "x/y", true},
        {In("u/v/"), "u/v", true},
        {In("u\\w\\file"), "u/w", true},
        {In("file/z/f"), "", false},
    };
    mFolder.Write("file", "x");
    for (const auto& c : cases) {
        EXPECT_EQ(KEnsureDirectoryExistance(c.path.c_str()), c.isGood) << c.path;
        EXPECT_TRUE(fs::is_directory(In(c.made))) << c.path;
    }
    EXPECT_FALSE(fs::exists(In("x/y/file")));
}

TEST_F(Directory, ReportsExistenceAndPermissionsAndRenamesFolders)
{
    mFolder.Write("file", "x");
    EXPECT_TRUE(FileExist(In("file").c_str()));
    EXPECT_FALSE(FileExist(mFolder.Path().c_str())) << "a folder isn't a file";
    EXPECT_FALSE(FileExist(nullptr));
    EXPECT_TRUE(KDirectoryExist(""));  // The current folder.
    EXPECT_TRUE(KDirectoryExist(mFolder.Path().c_str()));
    EXPECT_FALSE(KDirectoryExist(In("file").c_str()));

    // `KDirectoryIsReadOnly` must not write a file to find out, because it could replace one of the user's. A
    // missing folder counts as read-only.
    mFolder.Write("temp.txt", "the user's own");
    EXPECT_FALSE(KDirectoryIsReadOnly(mFolder.Path().c_str()));
    EXPECT_TRUE(KDirectoryIsReadOnly(In("missing").c_str()));
    EXPECT_EQ(mFolder.Read("temp.txt"), "the user's own");

    EXPECT_FALSE(FileIsReadOnly(In("file").c_str()));
    fs::permissions(In("file"), fs::perms(0444));  // Nobody may write to the file.
    EXPECT_TRUE(FileIsReadOnly(In("file").c_str()));
    EXPECT_TRUE(IsPathHidden(In(".x").c_str()));  // Names of hidden files start with a dot.

    // `KDirectoryRename` doesn't replace an existing folder.
    fs::create_directory(In("taken"));
    fs::create_directory(In("old"));
    EXPECT_FALSE(KDirectoryRename(In("old").c_str(), In("taken").c_str()));
    EXPECT_TRUE(KDirectoryRename(In("old").c_str(), In("new").c_str()));
    EXPECT_TRUE(fs::exists(In("new")));
}

TEST_F(Directory, ReturnsFileSizesAsNumberAndString)
{
    // Kilobytes are rounded up.
    const struct {
        int64_t size;
        const char* text;
    } cases[] = {
        {0, "0 bytes"}, {1023, "1023 bytes"}, {1536, "2 KB"}, {3145728, "3.0 MB"}, {2684354560, "2.5 GB"}};
    mFolder.Write("f", "");
    for (const auto& c : cases) {
        fs::resize_file(In("f"), uintmax_t(c.size));
        EXPECT_EQ(GetFileSize(In("f").c_str()), c.size);
        EXPECT_STREQ(GetFileSizeString(In("f").c_str()), c.text);
        // If the second argument is true, the string contains only the number of bytes.
        EXPECT_EQ(GetFileSizeString(In("f").c_str(), true), std::to_string(c.size).c_str());
    }
    EXPECT_EQ(GetFileSize(In("missing").c_str()), 0);
    EXPECT_EQ(GetFileSize(mFolder.Path().c_str()), 0) << "a folder isn't a file";
    // "missing" doesn't exist, but `..` cancels it out.
    EXPECT_EQ(GetFileSize(In("missing/../f").c_str()), 2684354560);
}

TEST_F(Directory, SetsAndFormatsModificationDatesOfFiles)
{
    // The strings contain the local time.
    const std::string file = mFolder.Write("f", "");
    const struct {
        int month, day, year, hour, minute;
        const char* text;
    } cases[] = {{1, 31, 2005, 12, 5, "1/31/2005 12:05 PM"},
                 {12, 1, 2005, 0, 5, "12/1/2005 12:05 AM"},
                 {7, 4, 2040, 23, 59, "7/4/2040 11:59 PM"}};
    for (const auto& c : cases) {
        tm local = {};
        local.tm_year = c.year - 1900;
        local.tm_mon = c.month - 1;
        local.tm_mday = c.day;
        local.tm_hour = c.hour;
        local.tm_min = c.minute;
        local.tm_isdst = -1;
        const int64_t time = mktime(&local);
        EXPECT_TRUE(SetFileLastDate(file.c_str(), time));
        EXPECT_EQ(GetFileLastDate(file.c_str()), time);
        EXPECT_STREQ(GetFileLastDateString(file.c_str()), c.text);
    }
    EXPECT_STREQ(GetFileLastDateString(In("missing").c_str()), "");
    // "missing" doesn't exist, but `..` cancels it out.
    EXPECT_TRUE(SetFileLastDate(In("missing/../f").c_str(), 86400));
    EXPECT_EQ(GetFileLastDate(file.c_str()), 86400);
    EXPECT_FALSE(SetFileLastDate("", 86400));
}

TEST_F(Directory, KCopyFileCopiesContentAndReportsFailures)
{
    // The first argument of `KCopyFile` is the destination, and the second is the source.
    const std::string content = std::string(3000000, 'x') + '\0' + "end";
    const std::string source = mFolder.Write("source", content);
    const std::string copy = In("copy");
    EXPECT_TRUE(KCopyFile(copy.c_str(), source.c_str()));
    EXPECT_EQ(mFolder.Read("copy"), content);

    // Copying a file to itself succeeds and keeps its content, even if the file has two names.
    EXPECT_TRUE(KCopyFile(source.c_str(), source.c_str()));
    fs::create_hard_link(source, In("same"));
    EXPECT_TRUE(KCopyFile(In("same").c_str(), source.c_str()));
    EXPECT_EQ(mFolder.Read("source"), content);

    EXPECT_FALSE(KCopyFile(copy.c_str(), In("missing").c_str()));
    EXPECT_EQ(mFolder.Read("copy"), content);
    // Copying an empty file counts as a failure, but empties the destination.
    EXPECT_FALSE(KCopyFile(copy.c_str(), mFolder.Write("empty", "").c_str()));
    EXPECT_EQ(mFolder.Read("copy"), "");
    EXPECT_FALSE(KCopyFile(In("no/copy").c_str(), source.c_str()));  // There is no folder "no".
    const std::string small = mFolder.Write("short", "x");
    const FullFile full;
    EXPECT_FALSE(KCopyFile(full.Name().c_str(), small.c_str()))
        << "the error occurs only when the file is closed";
}

TEST_F(Directory, OnlyGetTempNameInDirCreatesTheFile)
{
    // Both functions return a new path. The second argument is the start of the file's name.
    const KString name = GetTempName(mFolder.Path().c_str(), "pre");
    EXPECT_EQ(name.Find(In("pre").c_str()), 0);
    EXPECT_FALSE(fs::exists(name.Buffer()));
    const KString file = GetTempNameInDir(mFolder.Path().c_str(), "pre");
    EXPECT_TRUE(fs::exists(file.Buffer()));
    EXPECT_STREQ(GetTempNameInDir(In("missing").c_str(), "pre"), "");
    // Without a folder, the path is in the system's folder for temporary files.
    EXPECT_EQ(GetTempName(nullptr, "pre").Find(kGetTempPath()), 0);
}

TEST_F(Directory, KZemFileReadsAndWritesFiles)
{
    const std::string name = In("f");
    KZemFile file;
    // The third argument is false, so the file is opened in binary mode, and the CR LF is kept.
    ASSERT_TRUE(file.Open(name.c_str(), KZemFile::eWrite, false));
    file.Format("%s %.1f\r\n", "100%d", 2.5);  // The "%d" is part of the text, not of the format.
    EXPECT_TRUE(file.Close());
    EXPECT_FALSE(file.IsOpened());
    EXPECT_EQ(mFolder.Read("f"), "100%d 2.5\r\n");

    ASSERT_TRUE(file.Open(name.c_str(), KZemFile::eRead, false));
    char text[20] = "";
    file.Seek(KZemFile::eSeekEnd, -5);  // Five bytes before the end.
    EXPECT_EQ(file.Read(text, sizeof text), 5u);
    EXPECT_STREQ(text, "2.5\r\n");
    EXPECT_STREQ(file.GetFullFileName(), name.c_str());
    // `Remove` returns 0 if it has deleted the file.
    EXPECT_EQ(KZemFile::Remove(name.c_str()), 0);
    EXPECT_NE(KZemFile::Remove(name.c_str()), 0);
}

TEST(Process, ReportsAvailableMemory)
{
    EXPECT_GT(KGetProcessVirtualMemoryAvailSize(), uint64_t(1) << 20);
}

TEST(Http, DownloadRejectsFileUrlsAndNull)
{
    // A null result means that nothing was downloaded.
    EXPECT_EQ(ZEMGet_Internet_Source_File("file:///etc/passwd"), nullptr);
    EXPECT_EQ(ZEMGet_Internet_Source_File(nullptr), nullptr);
    ZEMFree_Internet_Buffer(nullptr);  // Does nothing.
}

}  // namespace
}  // namespace zemsdk_vq_infra
