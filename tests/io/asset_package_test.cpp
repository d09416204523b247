// Tests packages of asset libraries: creates and reads them, and also checks them with another program.

#include <cstdlib>
#include <sstream>
#include <tuple>

#include <zlib.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/io/message_log.h"
#include "tests/system/crash.h"
#include "tests/system/disk_limit.h"
#include "tests/system/environment.h"
#include "tests/system/program.h"
#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/base/size_limits_p.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/xref_manager.h"
#include "zemfilesdk/io/asset_reader.h"
#include "zemfilesdk/io/asset_writer.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

namespace fs = std::filesystem;

/// Returns the lowest `size` bytes of an integer, starting with the lowest one.
std::string ToBytes(size_t value, int size)
{
    std::string bytes;
    for (; size > 0; --size, value >>= 8) bytes += char(value);
    return bytes;
}

/// Returns a zip archive. The names of its entries can be invalid. If `isDeflated` is true, the entries use
/// deflate, but without making their content smaller. Each can then have up to 65535 bytes.
std::string MakeArchive(const std::vector<std::pair<std::string, std::string>>& entries,
                        bool isDeflated = false)
{
    std::string archive;
    std::string directory;
    for (const auto& [name, content] : entries) {
        const auto* bytes = reinterpret_cast<const Bytef*>(content.data());
        const std::string data =
            isDeflated ? '\1' + ToBytes(content.size(), 2) + ToBytes(~content.size(), 2) + content : content;
        // Version, flags, method, time and date, checksum, both sizes, and the lengths of the name and the
        // extra field.
        const std::string head = ToBytes(20, 2) + ToBytes(0, 2) + ToBytes(isDeflated ? Z_DEFLATED : 0, 2) +
                                 ToBytes(0, 4) + ToBytes(crc32(0, bytes, uInt(content.size())), 4) +
                                 ToBytes(data.size(), 4) + ToBytes(content.size(), 4) +
                                 ToBytes(name.size(), 2) + ToBytes(0, 2);
        directory += "PK\1\2" + ToBytes(20, 2) + head + ToBytes(0, 10) + ToBytes(archive.size(), 4) + name;
        archive += "PK\3\4" + head + name + data;
    }
    const size_t start = archive.size();
    return archive + directory + "PK\5\6" + ToBytes(0, 4) + ToBytes(entries.size(), 2) +
           ToBytes(entries.size(), 2) + ToBytes(directory.size(), 4) + ToBytes(start, 4) + ToBytes(0, 2);
}

class AssetPackage : public ManagerFixture {
protected:
    using Lines = std::vector<std::string>;
    /// The content of the files in a folder and its subfolders, by their relative paths. The paths of
    /// subfolders end in `/`.
    using Files = std::map<std::string, std::string>;

    Files List(const std::string& name) const
    {
        Files files;
        for (const auto& entry : fs::recursive_directory_iterator(folder / name)) {
            const std::string path = fs::relative(entry.path(), folder / name).generic_u8string();
            if (entry.is_directory()) {
                files[path + "/"];
            } else {
                files[path] = folder.Read(name + "/" + path);
            }
        }
        return files;
    }

    /// Checks a package with Python's zip module. Returns a line for each entry with its name, "compressed"
    /// or "stored", and its date.
    Lines ListPackage(const std::string& name) const
    {
        const ProgramResult result = RunPython(LIST_PACKAGE, {folder / name});
        EXPECT_EQ(result.exitCode, 0) << result.errors;
        std::istringstream output(result.output);
        Lines lines;
        for (std::string line; std::getline(output, line);) lines.push_back(line);
        return lines;
    }

    /// Creates a package with entries of these names, and returns its path. The first entry contains the
    /// library "plain.zem", and the others contain "new".
    std::string MakePackage(const Lines& names) const
    {
        std::vector<std::pair<std::string, std::string>> entries;
        for (const std::string& name : names)
            entries.emplace_back(name, entries.empty() ? folder.Read("plain.zem") : "new");
        return folder.Write("made.zpk", MakeArchive(entries));
    }

    void WriteLibrary(const char* name)
    {
        KZemLibrary* library = KZemLibrary::Create(manager, "");
        KZemSurfacePhong::Create(library, "phong");
        EXPECT_TRUE(writer.WriteReferenceLibrary(library, (folder / name).c_str()));
        library->Destroy();
    }

    /// Returns the paths of the library and its textures.
    static Lines DescribeMedia(const KZemLibrary& library)
    {
        const KZemDocumentInfo& info = *library.GetDocumentInfo();
        Lines lines = {KZemGet<KString>(info.mDocumentUrl).Buffer(),
                       KZemGet<KString>(info.mSrcDocumentUrl).Buffer()};
        for (int i = 0; const KZemObject* object = library.GetSrcObject(KZemTexture::ClassId, i); ++i) {
            const auto* texture = KZemCheckedCast<KZemTexture>(object);
            lines.push_back(std::string(texture->GetFileName()) + ' ' +
                            texture->GetRelativeFileName().Buffer());
        }
        return lines;
    }

    TemporaryFolder folder;
    KZemAssetWriter writer{*manager};
    KZemAssetReader reader{*manager};
};

TEST_F(AssetPackage, ContainsLibraryAndMediaButNoSymbolicLinks)
{
    // The folder "wood.zmf" contains the media of the library "wood.zem". Each file gets a modification time
    // (in seconds since 1970), which the package must contain as a date.
    const std::pair<std::string, int64_t> files[] = {{"lib/wood.zem", 1'000'000'000},
                                                     {"lib/wood.zmf/tex/deep/b.png", 1'100'000'000},
                                                     {"lib/wood.zmf/w\u00f6od.png", 0}};
    for (const auto& [name, time] : files) {
        folder.Write(name, std::string(1000, 'w'));
        platform::SetFileTime(folder / name, time);
    }
    // Links in a library from somebody else could lead to private files of the user.
    folder.Write("home/key", "private");
    MessageLog::Lines warnings;
    if (CanMakeLinks()) {
        MakeLink("../../../home", folder / "lib/wood.zmf/tex/home");
        MakeLink(folder / "home/key", folder / "lib/wood.zmf/key");
        warnings = {"WARNING: \"wood.zmf/key\" is a symbolic link and was left out of the package.",
                    "WARNING: \"wood.zmf/tex/home\" is a symbolic link and was left out of the package."};
    }
    MessageLog log;
    manager->GetMessageEmitter().AddListener(&log);

    // The name that is passed to the writer, and the name of the file that it creates. If the name has no
    // extension, the writer adds ".zpk".
    const std::pair<std::string, std::string> packages[] = {{"wood", "wood.zpk"}, {"wood.pkg", "wood.pkg"}};
    for (const auto& [name, package] : packages) {
        ASSERT_TRUE(
            writer.PackageReferenceLibrary((folder / "lib/wood.zem").c_str(), (folder / name).c_str()));
        EXPECT_EQ(writer.GetLastErrorID(), KZemAssetWriter::eNoError);
        // Only the library is compressed. Zip archives can't store dates before 1980.
        EXPECT_EQ(ListPackage(package),
                  Lines({"wood.zem compressed 2001-09-09", "wood.zmf/tex/deep/b.png stored 2004-11-09",
                         "wood.zmf/w\u00f6od.png stored 1980-01-01"}));
        EXPECT_TRUE(reader.IsPackagedLibrary((folder / package).c_str()));
        EXPECT_EQ(log.Take(), warnings);
    }
}

TEST_F(AssetPackage, OldPackageIsKeptIfWritingFails)
{
    const std::string library = folder.Write("wood.zem", "library");
    const std::string package = folder.Write("wood.zpk", "older");
    const auto pack = [&](const std::string& file) {
        EXPECT_FALSE(writer.PackageReferenceLibrary(file.c_str(), package.c_str()));
        return writer.GetLastErrorID();
    };
    // This library doesn't exist.
    EXPECT_EQ(pack(folder / "none.zem"), KZemAssetWriter::eFilesNotListed);
    EXPECT_STREQ(writer.GetLastErrorString(), "Unable to build file list to package");
    // The package would replace its own source.
    EXPECT_EQ(pack(package), KZemAssetWriter::ePackageNotCreated);

    {
        // The package is so small that all of it is still in a buffer when the file is closed.
        const DiskLimit limit(1);
        EXPECT_EQ(pack(library), KZemAssetWriter::eContentNotAdded);
    }
    // The disk has enough space for the library, but not for this file.
    folder.Write("wood.zmf/large", std::string(100'000, 'l'));
    {
        const DiskLimit limit(50'000);
        EXPECT_EQ(pack(library), KZemAssetWriter::eContentNotAdded);
    }
    // Reading from this pipe would block forever, so the writer must not open it.
    if (MakePipe(folder / "wood.zmf/pipe")) {
        EXPECT_EQ(pack(library), KZemAssetWriter::eContentNotAdded);
    }
    fs::remove(folder / "wood.zmf/pipe");

    EXPECT_EQ(folder.Read("wood.zpk"), "older");
    // The library, the package, the media folder and "large", but no temporary files.
    EXPECT_EQ(List(".").size(), 4u);
}

TEST_F(AssetPackage, IsNotWrittenIfTooLargeToBeRead)
{
    // The writer rejects packages that exceed `gZemSizeLimits`, because they couldn't be read. This package
    // has three entries and more than 5000 bytes, so it is written only with the default limits.
    const std::string library = folder.Write("wood.zem", std::string(5000, 'w'));
    folder.Write("wood.zmf/a.png", std::string(5000, 'a'));
    folder.Write("wood.zmf/b.png", "b");
    KZemSizeLimits few, small;
    few.packageEntries = 2;
    small.packageSize = 5000;
    for (const KZemSizeLimits& limits : {few, small, KZemSizeLimits()}) {
        gZemSizeLimits = limits;
        const bool fits = limits.packageEntries > 2 && limits.packageSize > 5000;
        EXPECT_EQ(writer.PackageReferenceLibrary(library.c_str(), (folder / "wood.zpk").c_str()), fits);
        EXPECT_EQ(writer.GetLastErrorID(),
                  fits ? KZemAssetWriter::eNoError : KZemAssetWriter::ePackageTooLarge);
        EXPECT_EQ(folder.Has("wood.zpk"), fits);
    }
}

TEST_F(AssetPackage, WritingKeepsFileNamesInLibraryAndReadingFindsPackedImages)
{
    // Writing a package doesn't change the file names in the library. Reading the package creates textures
    // that refer to the images from the package.
    fs::create_directory(folder / "tmp");
    // The writer creates its temporary files in this folder.
    const TemporaryFilesIn temporaryFiles(folder / "tmp");
    for (const bool useZem6 : {false, true}) {
        KZemLibrary* library = KZemLibrary::Create(manager, "");
        // Two images have the same name. The third texture has no video, so the writer creates one.
        const Lines names = {"a/wood.png", "b/wood.png", "c/st\u00f6ne.png"};
        for (const std::string& name : names) {
            folder.Write(name, "picture " + name);
            KZemTexture* texture = KZemTexture::Create(library, name.c_str());
            if (name[0] != 'c') texture->ConnectSrcObject(KZemVideo::Create(manager, name.c_str()));
            texture->SetFileName((folder / name).c_str());
            KZemSurfacePhong::Create(library, name.c_str())->GetDiffuseColor().ConnectSrcObject(texture);
        }
        const zemURI url("/somewhere/library.zem");
        library->GetDocumentInfo()->mDocumentUrl.Set(&url, eZemURI);
        const Lines before = DescribeMedia(*library);

        const std::string package = folder / (useZem6 ? "6.zpk" : "7.zpk");
        writer.UseZem6Format(useZem6);
        ASSERT_TRUE(writer.WritePackagedReferenceLibrary(library, package.c_str()))
            << writer.GetLastErrorString();
        EXPECT_EQ(DescribeMedia(*library), before);
        // The relative paths that the export has set were removed again.
        for (size_t i = 0; i < names.size(); ++i) {
            const auto* video = KZemCheckedCast<KZemVideo>(library->GetSrcObject(KZemVideo::ClassId, int(i)));
            ASSERT_TRUE(video);
            EXPECT_EQ(video->GetRelativeFileName(), "");
        }
        // No temporary files are left.
        EXPECT_EQ(List("tmp"), Files());
        // Delete the original images, so that the reader has to find those in the package.
        for (const std::string& name : names) fs::remove(folder / name);

        ASSERT_TRUE(reader.ReadPackagedLibrary(package.c_str(), (folder / "to/x.zem").c_str()));
        for (const std::string& name : names) {
            const auto* texture = KZemCheckedCast<KZemTexture>(
                reader.GetLibrary()->FindSrcObject(KZemTexture::ClassId, name.c_str()));
            ASSERT_TRUE(texture) << name;
            const auto* video = KZemCheckedCast<KZemVideo>(texture->GetSrcObject(KZemVideo::ClassId));
            ASSERT_TRUE(video) << name;
            KString path;
            EXPECT_TRUE(manager->GetXRefManager().GetResolvedUrl(video->mPath, 0, path)) << name;
            std::string content;
            platform::ReadFile(path.Buffer(), content);
            EXPECT_EQ(content, "picture " + name) << path.Buffer();
            EXPECT_TRUE(platform::ReadFile(texture->GetFileName().Buffer(), content)) << name;
            EXPECT_EQ(content, "picture " + name);
        }
        library->Destroy();
    }
}

TEST_F(AssetPackage, ContainsImagesOfTexturesAndLights)
{
    // Test normal libraries and system libraries. The images of a system library are embedded in its file,
    // and not copied to a media folder.
    for (const bool isSystemLibrary : {false, true}) {
        KZemLibrary* library = KZemLibrary::Create(manager, "");
        library->SystemLibrary(isSystemLibrary);
        folder.Write("from/maps/oak.png", "oak");
        // Relative paths in the library now refer to the folder "from".
        ASSERT_TRUE(writer.WriteReferenceLibrary(library, (folder / "from/l.zem").c_str()));
        KZemTexture* texture = KZemTexture::Create(library, "");
        texture->SetRelativeFileName("maps/oak.png");
        KZemLight::Create(library, "")->SetFileName(folder.Write("gobo.png", "gobo").c_str());

        ASSERT_TRUE(writer.WritePackagedReferenceLibrary(library, (folder / "l.zpk").c_str()));
        // The writer has created a video for the texture. It refers to the original image.
        KString path;
        const auto* video = KZemCheckedCast<KZemVideo>(texture->GetSrcObject(KZemVideo::ClassId));
        EXPECT_TRUE(video && manager->GetXRefManager().GetResolvedUrl(video->mPath, 0, path));
        EXPECT_EQ(std::string(path.Buffer()), folder / "from/maps/oak.png");
        fs::remove_all(folder / "from");
        fs::remove(folder / "gobo.png");

        ASSERT_TRUE(reader.ReadPackagedLibrary((folder / "l.zpk").c_str(), (folder / "to/x.zem").c_str()));
        const auto* readTexture =
            KZemCheckedCast<KZemTexture>(reader.GetLibrary()->GetSrcObject(KZemTexture::ClassId));
        const auto* readLight =
            KZemCheckedCast<KZemLight>(reader.GetLibrary()->GetSrcObject(KZemLight::ClassId));
        ASSERT_TRUE(readTexture && readLight);
        std::string content;
        EXPECT_TRUE(platform::ReadFile(readTexture->GetFileName().Buffer(), content));
        EXPECT_EQ(content, "oak");
        EXPECT_TRUE(platform::ReadFile(readLight->GetFileName(), content));
        EXPECT_EQ(content, "gobo");
        library->Destroy();
        fs::remove_all(folder / "to");
    }
}

TEST_F(AssetPackage, ContainsBothImagesIfTheyHaveTheSameFileName)
{
    for (const bool isOldFormat : {false, true}) {
        // Both textures have an image called "wood.png", but in different folders. In the package, the second
        // image is called "wood1.png". The folder of the library contains another file with this name, which
        // must not replace the image.
        folder.Write("wood1.png", "another");
        KZemLibrary* library = KZemLibrary::Create(manager, "");
        for (const std::string subfolder : {"a", "b"})
            KZemTexture::Create(library, subfolder.c_str())
                ->SetFileName(folder.Write(subfolder + "/wood.png", subfolder).c_str());
        writer.UseZem6Format(isOldFormat);
        ASSERT_TRUE(writer.WriteReferenceLibrary(library, (folder / "woods.zem").c_str()));
        ASSERT_TRUE(writer.WritePackagedReferenceLibrary(library, (folder / "woods.zpk").c_str()));
        const std::string path = folder / "elsewhere/woods.zem";
        ASSERT_TRUE(reader.ReadPackagedLibrary((folder / "woods.zpk").c_str(), path.c_str()));
        for (const char* subfolder : {"a", "b"}) {
            const auto* texture = KZemCheckedCast<KZemTexture>(
                reader.GetLibrary()->FindSrcObject(KZemTexture::ClassId, subfolder));
            const std::string file = fs::relative(texture->GetFileName().Buffer(), folder.Path()).string();
            EXPECT_EQ(folder.Read(file), subfolder) << isOldFormat;
        }
    }
}

TEST_F(AssetPackage, PackageOfSystemLibraryContainsOnlyLibraryFile)
{
    KZemLibrary* library = KZemLibrary::Create(manager, "");
    library->SystemLibrary(true);
    ASSERT_TRUE(writer.WriteReferenceLibrary(library, (folder / "l.zem").c_str()));
    folder.Write("oak.png", "oak");
    KZemVideo* video = KZemVideo::Create(library, "");
    video->SetFileName("oak.png");
    ASSERT_TRUE(writer.WritePackagedReferenceLibrary(library, (folder / "l.zpk").c_str()));
    // The image is embedded in the file of the library.
    EXPECT_EQ(ListPackage("l.zpk").size(), 1u);
    // Writing the package hasn't changed the file name in the library.
    EXPECT_EQ(std::string(video->GetFileName()), "oak.png");
}

TEST_F(AssetPackage, ReferenceClonesStillInheritPathsAfterWriting)
{
    // The writer changes paths temporarily. Afterwards, a reference clone must still inherit the path of its
    // original, and must not have a path of its own.
    KZemLibrary* library = KZemLibrary::Create(manager, "");
    const KString file = folder.Write("far/oak.map", "oak").c_str();
    // First, the original is in the packed library itself. The second time, it is in another library.
    for (KZemLibrary* home : {library, KZemLibrary::Create(manager, "")}) {
        KZemSurfacePhong* original = KZemSurfacePhong::Create(home, "");
        KZemProperty::Create(original, "Map", DTXRefUri).Set(&file, eZemString);
        const KZemObject* clone = original->Clone(library, KZemObject::eReferenceClone);
        ASSERT_TRUE(writer.WritePackagedReferenceLibrary(library, (folder / "l.zpk").c_str()));
        EXPECT_EQ(KZemGet<KString>(clone->FindProperty("Map")), file);
        EXPECT_EQ(clone->FindProperty("Map").GetValueInheritType(), eInheritTypeInherit);
    }
}

TEST_F(AssetPackage, TexturesReferToCopiedImagesOnlyIfWritingSucceeds)
{
    // `WriteStandaloneLibrary` copies the images to the media folder of the new file.
    KZemLibrary* library = KZemLibrary::Create(manager, "");
    ASSERT_TRUE(writer.WriteReferenceLibrary(library, (folder / "from.zem").c_str()));
    folder.Write("from.zmf/wood.png", "wood");
    KZemTexture* texture = KZemTexture::Create(library, "");
    texture->SetFileName("wood.png");
    // Writing fails because "x.zem" is a folder.
    folder.Write("to/x.zem/file");
    EXPECT_FALSE(writer.WriteStandaloneLibrary(library, (folder / "to/x.zem").c_str()));
    // The texture still refers to the original image.
    const auto* video = KZemCheckedCast<KZemVideo>(texture->GetSrcObject(KZemVideo::ClassId));
    KString path;
    EXPECT_TRUE(video && manager->GetXRefManager().GetResolvedUrl(video->mPath, 0, path));
    EXPECT_EQ(std::string(path.Buffer()), folder / "from.zmf/wood.png");

    // Writing succeeds, so the texture refers to the copy.
    ASSERT_TRUE(writer.WriteStandaloneLibrary(library, (folder / "to/y.zem").c_str()));
    EXPECT_EQ(std::string(texture->GetFileName().Buffer()), folder / "to/y.zmf/wood.png");
}

TEST_F(AssetPackage, WriteStandaloneLibraryCopiesMediaAndReportsMissingFiles)
{
    MessageLog log;
    manager->GetMessageEmitter().AddListener(&log);
    KZemLibrary* library = KZemLibrary::Create(manager, "");
    const zemURI url((folder / "from/wood.zem").c_str());
    library->GetDocumentInfo()->mDocumentUrl.Set(&url, eZemURI);
    folder.Write("from/maps/oak.png", "oak");
    folder.Write("far/ash.png", "ash");
    // Each property of the asset refers to a file. The last four files don't exist.
    const std::pair<const char*, std::string> files[] = {
        {"Path", "maps/oak.png"}, {"far", folder / "far/ash.png"}, {"none", "none.png"},
        {"swatch", "none.png"},   {"DescRelativeURL", "none.mi"},  {"DescAbsoluteURL", "/none.txt"}};
    KZemObject* asset = KZemSurfacePhong::Create(library, "phong");
    for (const auto& [name, file] : files) {
        const zemURI url(file.c_str());
        KZemProperty::Create(asset, name, DTXRefUri).Set(&url, eZemURI);
    }

    // Writing the library must not change the options for later exports.
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    const KZemProperty options = settings.GetProperty("Export|AdvOptGrp|Zem");
    const KString mine = "mine";
    KZemProperty::Create(options.Find("Embedded_Skipped_Properties"), "#1", DTString).Set(&mine, eZemString);
    // Returns the values of all options for native exports.
    const auto describe = [&] {
        std::map<std::string, std::string> values;
        for (KZemProperty p = options.GetFirstDescendent(); p.IsValid(); p = options.GetNextDescendent(p))
            values[p.GetHierarchicalName().Buffer()] = KZemGet<KString>(p).Buffer();
        return values;
    };
    const auto before = describe();

    fs::create_directory(folder / "to");
    library->SystemLibrary(true);
    writer.UseZem6Format(true);
    ASSERT_TRUE(writer.WriteStandaloneLibrary(library, (folder / "to/wood.zem").c_str()));
    EXPECT_EQ(describe(), before);
    // The library refers to the copies in its new media folder.
    EXPECT_EQ(KZemGet<KString>(asset->FindProperty("far")), "ash.png");
    EXPECT_EQ(folder.Read("to/wood.zmf/ash.png"), "ash");
    EXPECT_EQ(folder.Read("to/wood.zmf/maps/oak.png"), "oak");
    // Missing swatches and ".mi" descriptions aren't reported.
    const std::string end = "\" not found, couldn't copy to asset library.";
    EXPECT_EQ(log.Take(), MessageLog::Lines({"WARNING: phong.none: File \"none.png" + end,
                                             "WARNING: phong.DescAbsoluteURL: File \"/none.txt" + end}));

    // With this setting, missing files aren't reported.
    writer.ReportMissingAssets(false);
    writer.UseZem6Format(false);
    EXPECT_TRUE(writer.WriteStandaloneLibrary(library, (folder / "to/wood.zem").c_str()));
    EXPECT_EQ(log.Take(), MessageLog::Lines());
    EXPECT_EQ(describe(), before);
    manager->GetMessageEmitter().RemoveListener(&log);
}

TEST_F(AssetPackage, ReadPackagedLibraryExtractsMediaOnlyIntoMediaFolder)
{
    WriteLibrary("plain.zem");
    // The reader accepts upper case and backslashes in the names of entries. It ignores "..", so that it
    // creates no file outside the media folder. The last three entries aren't in the media folder
    // "plain.zmf", so they aren't extracted.
    const std::string package =
        MakePackage({"plain.zem", "PLAIN.ZMF\\tex\\deep\\a.png", "plain.zmf/../../up", "plain.zmf//root/b",
                     "plain.zmfx/c", "plain.zmf", "elsewhere/d"});
    // In "to", there is an old library. It is replaced, and the files directly in its media folder are
    // deleted. Files in subfolders are kept, unless the package contains a file with the same name.
    for (const char* name : {"to/x.zem", "to/x.zmf/old", "to/x.zmf/tex/kept", "to/x.zmf/tex/deep/a.png"})
        folder.Write(name, "old");

    for (const char* name : {"to/x.zem", "fresh/x.zem"}) {
        ASSERT_TRUE(reader.ReadPackagedLibrary(package.c_str(), (folder / name).c_str())) << name;
        ASSERT_TRUE(reader.GetLibrary());
        EXPECT_EQ(reader.GetLibrary()->GetShadingObjectCount(), 1);
    }
    Files expected = {{"x.zem", folder.Read("plain.zem")},
                      {"x.zmf/", ""},
                      {"x.zmf/root/", ""},
                      {"x.zmf/root/b", "new"},
                      {"x.zmf/tex/", ""},
                      {"x.zmf/tex/deep/", ""},
                      {"x.zmf/tex/deep/a.png", "new"},
                      {"x.zmf/up", "new"}};
    EXPECT_EQ(List("fresh"), expected);
    expected["x.zmf/tex/kept"] = "old";
    EXPECT_EQ(List("to"), expected);

    // A package without media replaces only the files directly in the media folder.
    ASSERT_TRUE(
        reader.ReadPackagedLibrary(MakePackage({"plain.zem"}).c_str(), (folder / "to/x.zem").c_str()));
    expected.erase("x.zmf/up");
    EXPECT_EQ(List("to"), expected);
    // If nothing remains in the media folder, it is deleted.
    folder.Write("flat/x.zmf/old");
    ASSERT_TRUE(reader.ReadPackagedLibrary((folder / "made.zpk").c_str(), (folder / "flat/x.zem").c_str()));
    EXPECT_EQ(List("flat"), Files({{"x.zem", folder.Read("plain.zem")}}));
}

TEST_F(AssetPackage, OldLibrarySurvivesCrashWhileUnpacking)
{
    WriteLibrary("plain.zem");
    const std::string package = MakePackage({"plain.zem", "plain.zmf/a"});
    folder.Write("to/x.zem", "old");
    folder.Write("to/x.zmf/a", "old");
    const auto read = [&] {
        // The process ends as soon as an unpacked file exceeds 100 bytes.
        KillAtFileSize(100);
        reader.ReadPackagedLibrary(package.c_str(), (folder / "to/x.zem").c_str());
    };
    EXPECT_EXIT(read(), WasKilled, "");
    EXPECT_EQ(folder.Read("to/x.zem"), "old");
    EXPECT_EQ(folder.Read("to/x.zmf/a"), "old");
}

TEST_F(AssetPackage, OldLibraryIsKeptIfPackageCannotBeRead)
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

    // One character longer than the reader accepts.
    const std::string longName = "plain.zmf/" + std::string(1014, 'n');
    // The names of the entries in the package, and the expected error. Only the first two names decide
    // whether an archive counts as a package.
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
        // The old library has a folder with this name.
        {{"plain.zem", "plain.zmf/tex"}, KZemAssetReader::eFileNotCreated},
        {{"plain.zem", "plain.zmf/a", "plain.zmf/a/b"}, KZemAssetReader::eFolderNotCreated},
    };
    for (const auto& c : cases)
        EXPECT_EQ(read(MakePackage(c.names)), c.error) << testing::PrintToString(c.names);

    const std::string package = MakePackage({"plain.zem", "plain.zmf/tex/b"});
    const std::string intact = folder.Read("made.zpk");
    // Damage the flags, the checksum or the size of an entry in the archive's directory, or the content
    // itself.
    const size_t entry = intact.rfind("plain.zmf/tex/b") - 46;
    const size_t positions[] = {entry + 8, entry + 16, entry + 24, intact.find("newPK")};
    for (const size_t position : positions) {
        std::string damaged = intact;
        damaged[position] ^= 1;
        EXPECT_EQ(read(folder.Write("damaged.zpk", damaged)), KZemAssetReader::ePackageNotRead) << position;
    }
    // Two entries share their data. With thousands of such entries, a small package could fill the disk.
    MakePackage({"plain.zem", "plain.zmf/a", "plain.zmf/b"});
    std::string shared = folder.Read("made.zpk");
    // In the directory, the position of an entry's data is stored in the 4 bytes before its name.
    constexpr size_t kPositionSize = 4;
    const size_t first = shared.rfind("plain.zmf/a") - kPositionSize;
    shared.replace(shared.rfind("plain.zmf/b") - kPositionSize, kPositionSize, shared, first, kPositionSize);
    EXPECT_EQ(read(folder.Write("damaged.zpk", shared)), KZemAssetReader::ePackageNotRead);
    // The second half of the package is missing.
    EXPECT_EQ(read(folder.Write("damaged.zpk", intact.substr(0, intact.size() / 2))),
              KZemAssetReader::ePackageNotOpened);
    EXPECT_FALSE(reader.IsPackagedLibrary(nullptr));
    {
        // The disk is full.
        const DiskLimit limit(100);
        EXPECT_EQ(read(package), KZemAssetReader::eFileNotWritten);
    }

    // The package is intact, but contains no library. `ReadPackagedLibrary` returns false, but has no error
    // id for this.
    folder.Write("plain.zem", "text");
    EXPECT_EQ(read(MakePackage({"plain.zem", "plain.zmf/tex/b"})), KZemAssetReader::eNoError);
}

TEST_F(AssetPackage, PackageWithWrongSizesCannotFillDisk)
{
    WriteLibrary("plain.zem");
    const std::string image(60'000, 'i');
    // The content of "a" is an archive, which contains another "b".
    const std::string inner = MakeArchive({{"plain.zmf/b", image}}, true);
    const std::string intact = MakeArchive(
        {{"plain.zem", folder.Read("plain.zem")}, {"plain.zmf/a", inner}, {"plain.zmf/b", image}}, true);
    // The distance in bytes from the start of each of these fields to the name of the entry, in the directory
    // of the archive.
    constexpr size_t kPackedSize = 26, kSize = 22, kPosition = 4;
    using Changes = std::vector<std::tuple<std::string, size_t, size_t>>;
    const auto read = [&](const Changes& changes, size_t diskSize = 100'000) {
        std::string package = intact;
        for (const auto& [name, field, value] : changes)
            package.replace(package.rfind(name) - field, 4, ToBytes(value, 4));
        folder.Write("made.zpk", package);
        const DiskLimit limit(diskSize);
        reader.ReadPackagedLibrary((folder / "made.zpk").c_str(), (folder / "to/x.zem").c_str());
        return reader.GetLastErrorID();
    };
    EXPECT_EQ(read({}), KZemAssetReader::eNoError);

    // Let the entry "b" refer to the image inside "a". With thousands of such entries, a small package could
    // fill the disk. The reader has to notice this even if the package states that the data of both entries
    // have only one byte: deflate can't make an image of this size that small.
    Changes changes = {{"plain.zmf/b", kPosition, intact.find(inner)}};
    EXPECT_EQ(read(changes), KZemAssetReader::ePackageNotRead);
    for (const char* name : {"plain.zmf/a", "plain.zmf/b"}) changes.emplace_back(name, kPackedSize, 1);
    EXPECT_EQ(read(changes), KZemAssetReader::ePackageNotRead);

    // "a" is larger than the package states. If the reader wrote all of it, it would exceed the limit and
    // report `eFileNotWritten`.
    EXPECT_EQ(read({{"plain.zmf/a", kSize, 10}}, 20'000), KZemAssetReader::ePackageNotRead);
}

}  // namespace
