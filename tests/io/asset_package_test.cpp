// Asset libraries in packages: on their way through this library, and to and from another program.

#include <cstdlib>
#include <sstream>

#include "tests/attributes/manager_fixture.h"
#include "tests/fileio/disk_limit.h"
#include "tests/io/message_log.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/asset_reader.h"
#include "zemfilesdk/io/asset_writer.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/materials/surface_phong.h"

using namespace zemsdk_vq_infra;

namespace {

namespace fs = std::filesystem;

class AssetPackage : public ManagerFixture {
protected:
    using Lines = std::vector<std::string>;
    /// What a folder holds at any depth; folders end in '/'.
    using Files = std::map<std::string, std::string>;

    Files List(const std::string& name) const
    {
        Files files;
        for (const auto& entry : fs::recursive_directory_iterator(folder / name)) {
            const std::string path = fs::relative(entry.path(), folder / name);
            if (entry.is_directory()) {
                files[path + "/"];
            } else {
                files[path] = folder.Read(name + "/" + path);
            }
        }
        return files;
    }

    Lines Run(const std::string& task) const
    {
        const std::string command = "python3 '" PACKAGES "' " + task + " > '" + folder / "said" + "'";
        EXPECT_EQ(std::system(command.c_str()), 0) << command;
        std::istringstream said(folder.Read("said"));
        Lines lines;
        for (std::string line; std::getline(said, line);) lines.push_back(line);
        return lines;
    }

    /// Entries of these names, the first of which holds a library and the others "new".
    std::string MakePackage(const Lines& names) const
    {
        const std::string package = folder / "made.zpk";
        std::string task = "make '" + package + "'";
        std::string source = folder / "plain.zem";
        for (const std::string& name : names) {
            task += " '" + name + "' '" + source + "'";
            source = folder.Write("new", "new");
        }
        Run(task);
        return package;
    }

    void WriteLibrary(const char* name)
    {
        KZemLibrary* library = KZemLibrary::Create(manager, "");
        KZemSurfacePhong::Create(library, "phong");
        EXPECT_TRUE(writer.WriteReferenceLibrary(library, (folder / name).c_str()));
        library->Destroy();
    }

    TemporaryFolder folder;
    KZemAssetWriter writer{*manager};
    KZemAssetReader reader{*manager};
};

TEST_F(AssetPackage, HoldsTheLibraryAndThenItsMedia)
{
    const std::pair<std::string, int64_t> files[] = {{"lib/wood.zem", 1'000'000'000},
                                                     {"lib/wood.zmf/tex/deep/b.png", 1'100'000'000},
                                                     {"lib/wood.zmf/w\u00f6od.png", 0}};
    for (const auto& [name, time] : files) {
        folder.Write(name, std::string(1000, 'w'));
        platform::SetFileTime(folder / name, time);
    }
    // Leads round in circles.
    fs::create_symlink("..", folder / "lib/wood.zmf/tex/up");

    const std::pair<std::string, std::string> packages[] = {{"wood", "wood.zpk"}, {"wood.pkg", "wood.pkg"}};
    for (const auto& [name, package] : packages) {
        ASSERT_TRUE(
            writer.PackageReferenceLibrary((folder / "lib/wood.zem").c_str(), (folder / name).c_str()));
        EXPECT_EQ(writer.GetLastErrorID(), KZemAssetWriter::eNoError);
        EXPECT_EQ(Run("list '" + folder / package + "'"),
                  Lines({"wood.zem pressed 2001-09-09", "wood.zmf/tex/deep/b.png stored 2004-11-09",
                         "wood.zmf/w\u00f6od.png stored 1980-01-01"}));
        EXPECT_TRUE(reader.IsPackagedLibrary((folder / package).c_str()));
    }
}

TEST_F(AssetPackage, OnlyACompleteOneReplacesAnOlderOne)
{
    const std::string library = folder.Write("wood.zem", "library");
    const std::string package = folder.Write("wood.zpk", "older");
    const auto pack = [&](const std::string& file) {
        EXPECT_FALSE(writer.PackageReferenceLibrary(file.c_str(), package.c_str()));
        return writer.GetLastErrorID();
    };
    EXPECT_EQ(pack(folder / "none.zem"), KZemAssetWriter::eFilesNotListed);
    EXPECT_STREQ(writer.GetLastErrorString(), "Unable to build file list to package");
    EXPECT_EQ(pack(package), KZemAssetWriter::ePackageNotCreated);

    folder.Write("wood.zmf/large", std::string(100'000, 'l'));
    {
        const DiskLimit limit(50'000);
        EXPECT_EQ(pack(library), KZemAssetWriter::eContentNotAdded);
    }
    // A pipe that nobody writes to.
    ASSERT_EQ(std::system(("mkfifo '" + folder / "wood.zmf/pipe" + "'").c_str()), 0);
    EXPECT_EQ(pack(library), KZemAssetWriter::eContentNotAdded);
    fs::remove(folder / "wood.zmf/pipe");
    fs::create_symlink("nowhere", folder / "wood.zmf/link");
    EXPECT_EQ(pack(library), KZemAssetWriter::eFilesNotListed);

    EXPECT_EQ(folder.Read("wood.zpk"), "older");
    EXPECT_EQ(List(".").size(), 5u);
}

TEST_F(AssetPackage, IsUnpackedIntoTheMediaFolderAlone)
{
    WriteLibrary("plain.zem");
    const std::string package =
        MakePackage({"plain.zem", "PLAIN.ZMF\\tex\\deep\\a.png", "plain.zmf/../../up", "plain.zmf//root/b",
                     "plain.zmfx/c", "plain.zmf", "elsewhere/d"});
    // A library that was there goes, but for the folders of its media.
    for (const char* name : {"to/x.zem", "to/x.zmf/old", "to/x.zmf/tex/kept", "to/x.zmf/tex/deep/a.png"})
        folder.Write(name, "old");

    for (const char* name : {"to/x.zem", "new/x.zem"}) {
        ASSERT_TRUE(reader.ReadPackagedLibrary(package.c_str(), (folder / name).c_str())) << name;
        ASSERT_TRUE(reader.GetLibrary());
        EXPECT_EQ(reader.GetLibrary()->GetShadingObjectCount(), 1);
    }
    Files wanted = {{"x.zem", folder.Read("plain.zem")},
                    {"x.zmf/", ""},
                    {"x.zmf/root/", ""},
                    {"x.zmf/root/b", "new"},
                    {"x.zmf/tex/", ""},
                    {"x.zmf/tex/deep/", ""},
                    {"x.zmf/tex/deep/a.png", "new"},
                    {"x.zmf/up", "new"}};
    EXPECT_EQ(List("new"), wanted);
    wanted["x.zmf/tex/kept"] = "old";
    EXPECT_EQ(List("to"), wanted);
}

TEST_F(AssetPackage, ThatIsDamagedLeavesEverythingAsItWas)
{
    WriteLibrary("plain.zem");
    folder.Write("to/x.zem", "old");
    folder.Write("to/x.zmf/a", "old");
    folder.Write("to/x.zmf/tex/b", "old");
    const Files before = List("to");
    const auto read = [&](const std::string& package) {
        EXPECT_FALSE(reader.ReadPackagedLibrary(package.c_str(), (folder / "to/x.zem").c_str()));
        EXPECT_EQ(List("to"), before);
        return reader.GetLastErrorID();
    };

    const std::string longName = "plain.zmf/" + std::string(1014, 'n');
    const struct {
        Lines names;
        KZemAssetReader::EError error;
    } cases[] = {
        {{}, KZemAssetReader::eNotAPackage},
        {{"plain.zem", "readme.txt"}, KZemAssetReader::eNotAPackage},
        {{"plain.zem", longName}, KZemAssetReader::eNotAPackage},
        {{"plain.zem", "plain.zmf/a", longName}, KZemAssetReader::ePackageNotRead},
        {{"plain.zem", "plain.zmf/folder/"}, KZemAssetReader::eFileNotCreated},
        {{"plain.zem", "plain.zmf/.."}, KZemAssetReader::eFileNotCreated},
        {{"plain.zem", "plain.zmf/tex"}, KZemAssetReader::eFileNotCreated},
        {{"plain.zem", "plain.zmf/a", "plain.zmf/a/b"}, KZemAssetReader::eFolderNotCreated},
    };
    for (const auto& c : cases)
        EXPECT_EQ(read(MakePackage(c.names)), c.error) << testing::PrintToString(c.names);

    const std::string package = MakePackage({"plain.zem", "plain.zmf/tex/b"});
    const std::string sound = folder.Read("made.zpk");
    // What stands before the names in the archive's directory: flags, checksum and size.
    const size_t entry = sound.rfind("plain.zmf/tex/b") - 46;
    const size_t places[] = {entry + 8, entry + 16, entry + 24, sound.find("newPK")};
    for (const size_t place : places) {
        std::string damaged = sound;
        damaged[place] ^= 1;
        EXPECT_EQ(read(folder.Write("damaged.zpk", damaged)), KZemAssetReader::ePackageNotRead) << place;
    }
    EXPECT_EQ(read(folder.Write("damaged.zpk", sound.substr(0, sound.size() / 2))),
              KZemAssetReader::ePackageNotOpened);
    {
        const DiskLimit limit(100);
        EXPECT_EQ(read(package), KZemAssetReader::eFileNotWritten);
    }

    // Whole, but no library.
    folder.Write("plain.zem", "text");
    EXPECT_EQ(read(MakePackage({"plain.zem", "plain.zmf/tex/b"})), KZemAssetReader::eNoError);
}

}  // namespace
