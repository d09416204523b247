#include "zemfilesdk/base/path.h"

#include <cstdio>
#include <random>

#include "tests/system/program.h"
#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/system_path_p.h"
#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra {
namespace {

std::string Text(const KString& text)
{
    return text.Buffer();
}

/// Runs the program `realpath`, and returns the lines of its output. The option `-m` allows paths that don't
/// exist, and `-s` ignores symbolic links.
std::vector<std::string> RunRealpath(const std::vector<std::string>& paths, const std::string& option = "-m")
{
    std::vector<std::string> arguments = {"realpath", "-ms", option};
    arguments.insert(arguments.end(), paths.begin(), paths.end());
    std::istringstream output(RunProgram(arguments).output);
    std::vector<std::string> lines;
    for (std::string line; std::getline(output, line);) lines.push_back(line);
    return lines;
}

std::vector<std::string> RandomPaths(int count, unsigned seed)
{
    const char* const parts[] = {"a", "b", "C", "c", "..", ".", "", "x.y"};
    std::mt19937 random(seed);
    std::vector<std::string> paths;
    for (int i = 0; i < count; ++i) {
        std::string path = "/a";
        for (unsigned n = random() % 7; n > 0; --n) path += std::string("/") + parts[random() % 8];
        paths.push_back(path);
    }
    return paths;
}

TEST(Path, KCleanPathNormalizesPaths)
{
    // `KCleanPath` removes `.` and empty components, and resolves `..`. If a path starts with exactly one
    // `/`, the result has `/` as its separator. All other paths get `\`.
    const struct {
        const char *path, *clean;
    } cases[] = {
        {"c:/x/./y/../z/", "c:\\x\\z"},
        {"\\\\srv\\share\\a", "\\\\srv\\share\\a"},
        {"//srv/share/a/..", "\\\\srv\\share"},
        {"a\\..\\..\\b", "..\\b"},
        {"a/./b//c/..", "a\\b"},
        {"C:/..", ""},  // Leads above the root.
        {"C:", "C:\\"},
        {"C:x", "C:x"},  // A file in the current folder of the drive.
        {"C:x/a/../b", "C:x\\b"},
        {"\\a/b", "a\\b"},
        {"a/..", ""},
        {"", ""},
        {"/a/./b//c/..", "/a/b"},
        {"/a\\b", "/a/b"},
        {"/..", "/"},
        {"/", "/"},
        {"/C:/x", "/C:/x"},
        {"scene 12:30.zem", "scene 12:30.zem"},
        {"http://host/a", "http:\\host\\a"},  // "http:" is treated as a drive.
    };
    for (const auto& c : cases) EXPECT_EQ(Text(KCleanPath(c.path)), c.clean) << c.path;
    EXPECT_EQ(Text(KCleanPath(nullptr)), "");

    // `KCleanPathW` treats a path that starts with `//` as relative.
    char16_t wide[16] = u"c:/\u00e9/./x/";
    KCleanPathW(wide, wide);
    EXPECT_EQ(std::u16string(wide), u"c:\\\u00e9\\x");
    KCleanPathW(wide, u"//a/b");
    EXPECT_EQ(std::u16string(wide), u"a\\b");
    wchar_t native[16] = L"/a/./b//c/..";
    KCleanPathW(native, native);
    EXPECT_STREQ(native, L"/a/b");
}

TEST(Path, KCleanPathMatchesRealpathForAbsolutePaths)
{
    // `RunRealpath` passes the paths to the program `realpath`, and returns the normalized paths.
    const std::vector<std::string> paths = RandomPaths(400, 1);
    const std::vector<std::string> expected = RunRealpath(paths);
    ASSERT_EQ(expected.size(), paths.size());
    for (size_t i = 0; i < paths.size(); ++i)
        EXPECT_EQ(Text(KCleanPath(paths[i].c_str())), expected[i]) << paths[i];
}

TEST(Path, GetRelativePathMatchesRealpath)
{
    // `RunRealpath` runs the program `realpath`, and returns the paths that lead from `folder` to `files`.
    const std::vector<std::string> files = RandomPaths(200, 2);
    for (const std::string& folder : RandomPaths(20, 3)) {
        const std::vector<std::string> expected = RunRealpath(files, "--relative-to=" + folder);
        ASSERT_EQ(expected.size(), files.size());
        KString base = KCleanPath(folder.c_str());
        KAppendPathSeparator(base);
        for (size_t i = 0; i < files.size(); ++i) {
            const std::string file = Text(KCleanPath(files[i].c_str()));
            const std::string relative = Text(GetRelativePath(base, file.c_str()));
            // If `file` is the base folder or one of its parents, `GetRelativePath` includes the name of that
            // folder: "../b" instead of ".". So check only where the path leads.
            if (file == "/" || base.Find((file + "/").c_str()) == 0)
                EXPECT_EQ(Text(MakeFullPath(base, relative.c_str())), file) << Text(base);
            else
                EXPECT_EQ(relative, expected[i]) << Text(base) << " to " << file;
        }
    }
}

TEST(Path, GetRelativePathLeadsFromOneFileToAnother)
{
    const std::string here = Text(KGetCurrentDirectory());
    // `path` is the result of `GetRelativePath`, and `filePath` that of `GetRelativeFilePath`. If the files
    // have different roots, both functions return the absolute path of `to`. Relative paths in `from` and
    // `to` start in the current folder.
    const struct {
        std::string from, to, path, filePath;
    } cases[] = {
        {"C:\\a\\b\\f1", "C:\\a\\c\\f2", "../c/f2", "..\\c\\f2"},
        {"C:\\A\\b\\f1", "c:/a/B/f2", "f2", "f2"},  // Case doesn't matter on a drive.
        {"C:\\a\\f1", "D:\\a\\f2", "D:\\a\\f2", "D:\\a\\f2"},
        {"\\\\srv\\s\\a\\f1", "\\\\SRV\\s\\f2", "../f2", "..\\f2"},
        {"/a/b/f1", "/a/c/f2", "../c/f2", "..\\c\\f2"},
        {"/a/B/f1", "/a/b/f2", "../b/f2", "..\\b\\f2"},  // Case matters if a path starts with one `/`.
        {"/a/b", "/a/f2", "f2", "f2"},
        {"/a/b/", "/a/f2", "../f2", "..\\f2"},  // `from` ends with a separator, so it is a folder.
        {"/f1", "/f2", "f2", "f2"},
        {"/a/f1", "/a/7:30.png", "./7:30.png", ".\\7:30.png"},  // "7:30.png" would be a file on drive "7:".
        {"\\a\\f1", "/a/f2", "f2", "f2"},
        {"/a/f1", "C:\\a\\f2", "C:\\a\\f2", "C:\\a\\f2"},
        {"C:\\a\\f1", "/a/f2", "/a/f2", "/a/f2"},
        {"C:\\a\\f1", "C:f2", "../f2", "..\\f2"},
        {"x/f1", "f2", "../f2", "..\\f2"},
        {here + "/f1", "x/f2", "x/f2", "x\\f2"},
        {"", here + "/x/f2", "x/f2", "x\\f2"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Text(GetRelativePath(c.from.c_str(), c.to.c_str())), c.path) << c.from << " to " << c.to;
        EXPECT_EQ(Text(GetRelativeFilePath(c.from.c_str(), c.to.c_str())), c.filePath) << c.from;
    }
}

TEST(Path, ExtractFunctionsReturnPartsOfPath)
{
    // If a path has no separator, `ExtractDirectory` returns the whole path. `ExtractParentDirectory` does
    // the same as `ExtractDirectory` if the level is -1.
    const struct {
        const char *path, *directory, *name, *bareName, *extension, *drive;
        bool isRelative;
    } cases[] = {
        {"d/e\\f.tar.gz", "d", "f.tar.gz", "f.tar", "gz", "", true},
        {"dir.old/file", "dir.old", "file", "file", "", "", true},
        {"file", "file", "file", "file", "", "", true},
        {"c:\\x\\f.a", "c:\\x", "f.a", "f", "a", "C:", false},
        {"\\\\srv\\share\\dir\\f", "\\\\srv\\share\\dir", "f", "f", "", "\\\\SRV\\SHARE", false},
        {"\\\\srv\\share", "\\\\srv", "share", "share", "", "\\\\SRV\\SHARE", false},
        {"\\\\srv", "\\", "srv", "srv", "", "", false},
        {"\\x", "", "x", "x", "", "", true},  // A path with a single `\` at its start counts as relative.
        {"/d/e\\f.a", "/d/e", "f.a", "f", "a", "", false},
        {"C:/d\\f.a", "C:/d", "f.a", "f", "a", "C:", false},
        {"/x", "/", "x", "x", "", "", false},
        {"/a 12:30/x", "/a 12:30", "x", "x", "", "", false},
        {"a 12:30.zem", "a 12:30.zem", "a 12:30.zem", "a 12:30", "zem", "", true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Text(ExtractDirectory(c.path)), c.directory) << c.path;
        EXPECT_EQ(Text(ExtractParentDirectory(c.path, -1)), c.directory) << c.path;
        EXPECT_EQ(Text(ExtractFileName(c.path, true)), c.name) << c.path;
        EXPECT_EQ(Text(ExtractFileName(c.path, false)), c.bareName) << c.path;
        EXPECT_EQ(Text(ExtractFileExtension(c.path)), c.extension) << c.path;
        EXPECT_EQ(Text(ExtractDrive(c.path)), c.drive) << c.path;
        EXPECT_EQ(GetIsRelativePath(c.path), c.isRelative) << c.path;
        EXPECT_EQ(GetIsRelativePathFunc(c.path), c.isRelative) << c.path;
    }
    EXPECT_FALSE(GetIsRelativePath(nullptr));
}

TEST(Path, ChangeFileExtensionReplacesOrAddsExtension)
{
    // Only the dots in the file name matter, not those in the names of folders.
    EXPECT_EQ(Text(ChangeFileExtension("a.b/c", ".zem")), "a.b/c.zem");
    EXPECT_EQ(Text(ChangeFileExtension("a.b/c.d", ".zem")), "a.b/c.zem");
}

TEST(Path, TestQDFileExtensionReturnsWhetherExtensionIsZem)
{
    EXPECT_TRUE(TestQDFileExtension("x.ZEM"));
    EXPECT_FALSE(TestQDFileExtension("zem"));  // A file without an extension.
}

TEST(Path, ExtractParentDirectoryReturnsComponentAtLevel)
{
    // Level 0 is the first component after the drive, the network share or the root `/`.
    const struct {
        const char* path;
        int level;
        const char* parent;
    } cases[] = {
        {"C:/a/b/c.txt", 0, "a"},
        {"C:/a/b/c.txt", 2, "c.txt"},
        {"C:/a/b/c.txt", 3, ""},
        {"C:/a/b/c.txt", -2, "C:"},  // Levels below -1 return the part before the first separator.
        {"\\\\srv\\share\\dir\\f", 0, "dir"},
        {"\\\\srv\\share\\dir\\f", 1, "f"},
        {"\\\\srv\\share", 0, ""},
        {"/a/b", 0, "a"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Text(ExtractParentDirectory(c.path, c.level)), c.parent) << c.path << " " << c.level;
}

TEST(Path, MakeFullPathAppendsNameToFolder)
{
    // `joined` is the result of `MakeFullPathNoClean`. `clean` is that of `MakeFullPath`, which also
    // normalizes the path. If the name is an absolute path, the folder is ignored.
    const struct {
        const char *directory, *name, *joined, *clean;
    } cases[] = {
        {"a", "b", "a/b", "a\\b"},
        {"a\\", "b", "a\\b", "a\\b"},
        {"", "b", "b", "b"},
        {"/a", "../b", "/a/../b", "/b"},
        {"/", "b", "/b", "/b"},
        {"/a", "/b", "/b", "/b"},
        {"/a", "C:/b", "C:/b", "C:\\b"},
        {"/a", "//b", "//b", "\\\\b"},
        {"/a", "at 12:30", "/a/at 12:30", "/a/at 12:30"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Text(MakeFullPathNoClean(c.directory, c.name)), c.joined);
        EXPECT_EQ(Text(MakeFullPath(c.directory, c.name)), c.clean);
    }
    // A name that starts with a single `\` is relative to the root folder or, on Windows, to that of the
    // current drive.
    EXPECT_EQ(Text(MakeFullPathNoClean("/a", "\\b")), platform::AddDrive("/b"));
    EXPECT_EQ(Text(MakeFullPath("/a", "\\b")), KFromSystemPath(platform::AddDrive("/b")).Buffer());
    const std::string here = Text(KGetCurrentDirectory());
    // `KFullPath` appends relative paths to the current folder.
    EXPECT_EQ(Text(KFullPath("x/../y")), KFromSystemPath(here + "/y").Buffer());
    EXPECT_EQ(Text(KFullPath("")), here);
    EXPECT_EQ(Text(KFullPath("/x//y/")), KFromSystemPath(platform::AddDrive("/x/y")).Buffer());

    // `KAppendPathSeparator` appends only one separator, and none to an empty path.
    KString path("a");
    EXPECT_EQ(&KAppendPathSeparator(path), &path);
    EXPECT_EQ(Text(KAppendPathSeparator(path)), "a/");
    KString empty;
    EXPECT_EQ(Text(KAppendPathSeparator(empty)), "");
}

TEST(Path, KTranslateSubPathFollowsMovedReferenceFile)
{
    // The reference file has moved from `before` to `after`, and the file `path` has moved with it. `out` is
    // the new path of this file.
    const struct {
        const char *path, *before, *after, *out;
        bool isMoved;
    } cases[] = {
        {"a/b/c.txt", "a/b/d.txt", "x/y/z.txt", "x/y/c.txt", true},
        {"a/bc/c.txt", "a/bd/d.txt", "x/z.txt", "x/bc/c.txt", true},  // Replaces only the common folder "a".
        {"a/c.txt", "a/d.txt", "x/", "a/c.txt", false},  // `after` has no file name, so `out` is `path`.
        {"a/c.txt", "", "x/y", "before", false},         // An empty path leaves `out` unchanged.
    };
    for (const auto& c : cases) {
        KString out("before");
        EXPECT_EQ(KTranslateSubPath(&out, c.path, c.before, c.after), c.isMoved) << c.path;
        EXPECT_EQ(Text(out), c.out);
    }
}

TEST(Path, GetNameAndIndexSplitsNumberedNames)
{
    // The index is the number in parentheses at the end of the text, or 0 if there is none.
    const struct {
        const char *text, *name;
        int index;
    } cases[] = {
        {"Node (12)", "Node ", 12}, {"Node", "Node", 0}, {"a(b)", "a", 0}, {"a)", "a)", 0}, {"", "", 0}};
    for (const auto& c : cases) {
        KString name;
        int index = -1;
        GetNameAndIndex(c.text, name, index);
        EXPECT_EQ(Text(name), c.name);
        EXPECT_EQ(index, c.index);
    }
}

}  // namespace
}  // namespace zemsdk_vq_infra
