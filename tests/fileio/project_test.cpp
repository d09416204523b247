#include <cstring>
#include <random>

#include "tests/fileio/scene_bytes.h"
#include "tests/system/disk_limit.h"
#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/fileio/engine_hooks.h"
#include "zemfilesdk/fileio/file_header_info.h"

using namespace zemsdk_vq_infra;

namespace {

void WriteNumber(const std::string& path, int number)
{
    KZem file;
    EXPECT_TRUE(file.ProjectCreate(path.c_str(), nullptr, true, false));
    file.FieldWriteI("Number", number);
    EXPECT_TRUE(file.ProjectClose());
}

/// Returns an ASCII scene that was saved in `year`. If `year` is 0, the scene doesn't contain this time.
std::string MakeText(int number, int year)
{
    const std::string time =
        year ? "CreationTimeStamp: {\nVersion: 1000\nYear: " + std::to_string(year) + "\n}\n" : "";
    return "; ZEM 6.1.0 project file\nZEMHeaderExtension: {\nZEMHeaderVersion: 1003\nZEMVersion: 6100\n" +
           time + "}\nNumber: " + std::to_string(number) + "\n";
}

int ReadNumber(const std::string& path)
{
    KZem file;
    return file.ProjectOpen(path.c_str(), nullptr) ? file.FieldReadI("Number", -1) : -2;
}

/// Returns the numbers in the extension sections.
std::vector<int> ReadSections(KZem& file)
{
    std::vector<int> numbers;
    for (int i = 0; i < file.ProjectGetExtensionSectionCount(); ++i) {
        EXPECT_TRUE(file.ProjectOpenExtensionSection(i));
        numbers.push_back(file.FieldReadI("Number", -1));
        EXPECT_TRUE(file.ProjectCloseSection());
    }
    return numbers;
}

/// Reads an additional record from the header. Rejects the file if `mAcceptsFile` is false.
class ExtendedHeaderInfo : public KZemFileHeaderInfo {
public:
    bool ReadExtendedHeaderInformation(KZem* file) override
    {
        mZemVersion = file->FieldReadI("ZEMVersion", 0);
        return mAcceptsFile;
    }

    int mZemVersion = -1;
    bool mAcceptsFile = true;
};

}  // namespace

TEST(Project, FileHeaderInfoIsWrittenAndReadBack)
{
    // This hook reports that the writer belongs to a plug-in, so `mFlagIOPlugin` must be true in the file.
    // The hook doesn't use the writer, so the test passes `file` instead of a real one.
    gZemEngineHooks.mIsGenuine = [](KZemWriter&) { return false; };
    KZemFileHeaderInfo written;
    written.mFileVersion = 7000;
    written.mDefaultRenderResolution.mValid = true;
    written.mDefaultRenderResolution.mCameraName = "Camera::Front";
    written.mDefaultRenderResolution.mResolutionMode = "Custom";
    written.mDefaultRenderResolution.mResolutionW = 1920.5;
    written.mDefaultRenderResolution.mResolutionH = 1080.0;
    for (const bool binary : {true, false}) {
        const TemporaryFolder folder;
        const std::string path = folder / "scene.zem";
        KZem file;
        file.Zem7Support(true);
        ASSERT_TRUE(
            file.ProjectCreate(path.c_str(), reinterpret_cast<KZemWriter*>(&file), binary, false, &written));
        ASSERT_TRUE(file.ProjectClose());

        KZemFileHeaderInfo read;
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, true, &read));
        EXPECT_EQ(file.GetFileVersionNumber(), 7000u);
        EXPECT_EQ(file.ProjectGetCurrentSectionVersion(), 7000);
        EXPECT_EQ(read.mFileVersion, 7000);
        EXPECT_TRUE(read.mDefaultRenderResolution.mValid);
        EXPECT_STREQ(read.mDefaultRenderResolution.mCameraName, "Camera::Front");
        EXPECT_STREQ(read.mDefaultRenderResolution.mResolutionMode, "Custom");
        EXPECT_EQ(read.mDefaultRenderResolution.mResolutionW, 1920.5);
        EXPECT_EQ(read.mDefaultRenderResolution.mResolutionH, 1080.0);
        EXPECT_TRUE(read.mCreationTimeStampPresent);
        kLocalTime now;
        KLib_GetCurrentLocalTime(now);
        EXPECT_GE(now.mYear, read.mCreationTimeStamp.mYear);
        EXPECT_GT(read.mCreationTimeStamp.mDay, 0);
        EXPECT_STREQ(read.mCreator, "ZEM SDK/ZEM Plugins version 0.0.Lanvo");
        EXPECT_TRUE(read.mFlagIOPlugin);
        EXPECT_FALSE(read.mFlagPLE);
    }
    gZemEngineHooks = KZemEngineHooks();
}

TEST(Project, ProjectOpenIgnoresCreatorBeforeHeaderVersion1002)
{
    // Since this version, the header contains the name of the program that created the file.
    const struct {
        int headerVersion;
        int encryption;
        KZem::EError error;
        const char* creator;  // "before" if `ProjectOpen` doesn't change it.
    } cases[] = {
        {1000, 0, KZem::eNoError, "before"},
        {1001, 0, KZem::eNoError, "before"},
        {1002, 0, KZem::eNoError, "somebody"},
        {1003, 2, KZem::eFileVersionNotSupportedYet, "somebody"},  // An unknown type of encryption.
    };
    for (const auto& c : cases) {
        const TemporaryFolder folder;
        const std::string path = folder / "scene.zem";
        KZem file;
        // Write a file of version 5800 whose header contains only three records.
        ASSERT_TRUE(file.ProjectCreateEmpty(path.c_str(), nullptr, 5800, true, false));
        file.ProjectWrite_BeginFileHeader();
        file.ProjectWrite_BeginExtendedHeader();
        file.FieldWriteI("ZEMHeaderVersion", c.headerVersion);
        file.FieldWriteI("EncryptionType", c.encryption);
        file.FieldWriteC("Creator", "somebody");
        file.ProjectWrite_EndExtendedHeader();
        ASSERT_TRUE(file.ProjectWrite_EndFileHeader());
        ASSERT_TRUE(file.ProjectClose());

        ExtendedHeaderInfo info;
        info.mCreator = "before";
        EXPECT_EQ(file.ProjectOpen(path.c_str(), nullptr, false, true, &info), c.error == KZem::eNoError);
        EXPECT_EQ(file.GetLastErrorID(), c.error);
        EXPECT_FALSE(info.mCreationTimeStampPresent);
        EXPECT_FALSE(info.mDefaultRenderResolution.mValid);
        EXPECT_STREQ(info.mCreator, c.creator);
        if (c.error != KZem::eNoError) continue;
        // The header contains 3000 in all files before version 6. The footer contains the exact version.
        EXPECT_EQ(file.GetFileVersionNumber(), 3000u);
        EXPECT_EQ(info.mFileVersion, 5800);
        // `ExtendedHeaderInfo` reads the record "ZEMVersion", which this file doesn't contain.
        EXPECT_EQ(info.mZemVersion, 0);

        // A host can reject the file: `mAcceptsFile` is the result of its function
        // `ReadExtendedHeaderInformation`.
        info.mAcceptsFile = false;
        EXPECT_FALSE(file.ProjectOpen(path.c_str(), nullptr, false, true, &info));
    }
}

TEST(Project, NewFileHasDefaultVersionIfRequestedVersionIsUnsupported)
{
    // The library can write the versions 5800, 6100 and 7000. The default is 6100.
    const TemporaryFolder folder;
    const std::string path = folder / "scene.zem";
    const struct {
        int requested;
        unsigned int written;
    } cases[] = {{0, 6100}, {5800, 5800}, {6000, 6100}, {6100, 6100}, {7000, 7000}, {7100, 6100}};
    for (const auto& c : cases) {
        KZemFileHeaderInfo info;
        info.mFileVersion = c.requested;
        std::string scene = WriteScene([](KZem&) {}, eBinaryScene, &info);
        EXPECT_EQ(info.mFileVersion, int(c.written));
        KZem file;
        file.Zem7Support(true);
        EXPECT_TRUE(file.ProjectOpen(scene.data(), scene.size(), nullptr));
        EXPECT_EQ(file.GetFileVersionNumber(), c.written);

        // With a path, `ProjectCreate` doesn't change the version in `info`.
        info.mFileVersion = c.requested;
        EXPECT_TRUE(file.ProjectCreate(path.c_str(), nullptr, false, false, &info));
        EXPECT_EQ(file.GetFileVersionNumber(), c.written);
        EXPECT_EQ(info.mFileVersion, c.requested);
    }
}

TEST(Project, ProjectOpenPrefersSceneInFolderIfSavedLaterThanFile)
{
    const TemporaryFolder folder;
    // `WriteNumber` saves a scene that contains only this number, and `ReadNumber` opens it. The extension
    // can be omitted.
    WriteNumber(folder / "scene", 1);
    EXPECT_TRUE(folder.Has("scene.zem"));
    EXPECT_EQ(ReadNumber(folder / "scene"), 1);
    EXPECT_EQ(ReadNumber(folder / "scene.zem"), 1);

    // Old versions of the library stored a scene in a folder, as "Project.txt" or "Project.bin". If there is
    // also a file, the scene that was saved later is opened. If the folder contains both scenes,
    // "Project.txt" is used.
    folder.Write("scene.zem", MakeText(1, 2020));
    std::filesystem::create_directory(folder / "scene.zmd");
    WriteNumber(folder / "Project", 2);
    std::filesystem::rename(folder / "Project.zem", folder / "scene.zmd/Project.bin");
    EXPECT_EQ(ReadNumber(folder / "scene"), 2);
    // A text file that isn't a scene is ignored.
    folder.Write("scene.zmd/Project.txt", "Notes of the user's own");
    EXPECT_EQ(ReadNumber(folder / "scene"), 2);
    // The file is from 2020. In the last case, the scene in the folder contains no date.
    for (const auto& [year, found] : {std::pair{2021, 3}, {2019, 1}, {0, 1}}) {
        folder.Write("scene.zmd/Project.txt", MakeText(3, year));
        EXPECT_EQ(ReadNumber(folder / "scene"), found) << year;
    }
    // Without the file, the scene in the folder is opened whatever its date.
    std::filesystem::rename(folder / "scene.zem", folder / "other.zem");
    EXPECT_EQ(ReadNumber(folder / "scene"), 3);
    std::filesystem::rename(folder / "other.zem", folder / "scene.zem");

    // `ProjectOpenDirect` always opens the file.
    KZem file;
    EXPECT_TRUE(file.ProjectOpenDirect((folder / "scene.zem").c_str(), nullptr));
    EXPECT_EQ(file.FieldReadI("Number", -1), 1);
}

TEST(Project, PathsAreRelativeToFolderOfOpenProject)
{
    const TemporaryFolder folder;
    WriteNumber(folder / "scene.zem", 1);
    KZem file;
    ASSERT_TRUE(file.ProjectOpenDirect((folder / "scene.zem").c_str(), nullptr));
    EXPECT_STREQ(file.GetFullPath("maps"), (folder / "maps").c_str());
    EXPECT_STREQ(file.GetRelativePath((folder / "maps/skin.png").c_str()), "maps/skin.png");
    EXPECT_STREQ(file.GetFilename(), "scene.zem");
}

TEST(Project, ProjectOpenDirectReadsFilesWithoutHeader)
{
    // The oldest ASCII files have no header, and are read as version 1. `ProjectOpen` rejects them.
    const TemporaryFolder folder;
    const std::string path = folder.Write("old.zem", "Number: 5\n");
    KZem file;
    EXPECT_FALSE(file.ProjectOpen(path.c_str(), nullptr));
    EXPECT_EQ(file.GetLastErrorID(), KZem::eFileCorrupted);
    EXPECT_EQ(file.GetLastErrorString(), "File is corrupted " + path);
    EXPECT_TRUE(file.ProjectOpenDirect(path.c_str(), nullptr));
    EXPECT_EQ(file.GetFileVersionNumber(), 1000u);
    EXPECT_FALSE(file.IsEmbedded());
    EXPECT_EQ(file.FieldReadI("Number", 0), 5);
}

TEST(Project, ProjectOpenAndProjectCreateReportWhyTheyFail)
{
    const TemporaryFolder folder;
    KZem file;
    // The errors are reported even if another project is still open.
    ASSERT_TRUE(file.ProjectOpenDirect(folder.Write("open.zem", "Number: 5\n").c_str(), nullptr));
    // Errors for a missing file, a null stream, and a new file in a missing folder.
    const std::string missing = folder / "missing/scene.zem";
    EXPECT_FALSE(file.ProjectOpen(missing.c_str(), nullptr));
    EXPECT_EQ(file.GetLastErrorString(), "Unable to open file " + missing);
    EXPECT_FALSE(file.ProjectOpen(static_cast<KFile*>(nullptr), nullptr));
    EXPECT_EQ(file.GetLastErrorID(), KZem::eFileNotOpened);
    file.GetError().ClearLastError();
    EXPECT_FALSE(file.ProjectCreate(missing.c_str(), nullptr, true, false));
    EXPECT_EQ(file.GetLastErrorID(), KZem::eFileNotCreated);
    EXPECT_EQ(file.GetLastErrorString(), "Unable to create file " + missing);
    EXPECT_TRUE(file.ProjectClose());
}

TEST(Project, ProjectOpenReadsSceneFromStream)
{
    const TemporaryFolder folder;
    WriteNumber(folder / "scene.zem", 5);
    KFile stream;
    ASSERT_TRUE(stream.Open((folder / "scene.zem").c_str(), "rb"));
    KZem file;
    ASSERT_TRUE(file.ProjectOpen(&stream, nullptr));
    EXPECT_EQ(file.FieldReadI("Number", 0), 5);
    EXPECT_STREQ(file.GetFilename(), "scene.zem");
    EXPECT_TRUE(file.ProjectCloseSection());
    EXPECT_FALSE(file.ProjectCreateExtensionSection());  // The stream is open only for reading.
    EXPECT_TRUE(file.ProjectClose());
}

TEST(Project, StreamIsNotUsedAfterProjectOpenFails)
{
    class Stream : public KFile {
    public:
        bool IsOpened() const override
        {
            ++mIsOpenedCalls;
            return KFile::IsOpened();
        }
        mutable int mIsOpenedCalls = 0;
    } stream;
    const TemporaryFolder folder;
    ASSERT_TRUE(stream.Open(folder.Write("scene.zem", "; ZEM 9.0.0 project file\n").c_str(), "rb"));
    {
        KZem file;
        EXPECT_FALSE(file.ProjectOpen(&stream, nullptr));
        // The owner of the stream can delete the stream now, so these functions must not use it.
        stream.mIsOpenedCalls = 0;
        EXPECT_EQ(file.ProjectGetSectionVersion(0), 9000);
        EXPECT_FALSE(file.ProjectOpenMainSection());
    }
    EXPECT_EQ(stream.mIsOpenedCalls, 0);
}

TEST(Project, ProjectCreateAndProjectOpenAcceptResultOfGetFullFilePath)
{
    const TemporaryFolder folder;
    WriteNumber(folder / "scene", 1);
    KZem file;
    ASSERT_TRUE(file.ProjectOpen((folder / "scene").c_str(), nullptr));
    // `GetFullFilePath` returns a pointer to a buffer in `file`. Each of these calls clears the buffer, so it
    // has to copy the path first.
    ASSERT_TRUE(file.ProjectCreate(file.GetFullFilePath("second"), nullptr, true, false));
    ASSERT_TRUE(file.ProjectCreateDirect(file.GetFullFilePath("third"), nullptr, true, false));
    ASSERT_TRUE(file.ProjectOpen(file.GetFullFilePath("second"), nullptr));
    EXPECT_TRUE(file.ProjectOpenDirect(file.GetFullFilePath("third"), nullptr));
}

TEST(Project, ReadingValueFromTruncatedFileReportsError)
{
    const TemporaryFolder folder;
    const std::string path = folder / "scene.zem";
    const std::string large(5'000'000, 'x');
    for (const bool raw : {false, true}) {
        KZem file;
        ASSERT_TRUE(file.ProjectCreate(path.c_str(), nullptr, true, false));
        file.FieldWriteC("Large", large.c_str());
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr));
        // Large values aren't read when the file is opened, but only when they are requested.
        std::filesystem::resize_file(path, 1'000'000);
        int size = 0;
        // The result is null or an empty string, but not the default.
        EXPECT_TRUE(raw ? !file.FieldReadR("Large", &size) : !*file.FieldReadC("Large", "default"));
        EXPECT_EQ(file.GetLastErrorID(), KZem::eReadError);
    }
}

TEST(Project, AsciiFileIsReportedAsCorruptedIfStreamEndsTooEarly)
{
    /// Returns no data after the first 400000 bytes.
    class Stream : public KFile {
        uint64_t Read(void* buffer, uint64_t count) override
        {
            return KFile::Read(buffer,
                               std::min(count, uint64_t(std::max<int64_t>(400000 - GetPosition(), 0))));
        }
    } stream;
    const TemporaryFolder folder;
    const std::string text = "; ZEM 6.1.0 project file\nA: {\n}\n" + std::string(500000, '\n') + "B: 2\n";
    ASSERT_TRUE(stream.Open(folder.Write("scene.zem", text).c_str(), "rb"));
    KZem file;
    file.ProjectOpen(&stream, nullptr);
    EXPECT_EQ(file.GetLastErrorID(), KZem::eFileCorrupted);
}

TEST(Project, ExtensionSectionsCanBeAddedReplacedAndRemoved)
{
    const TemporaryFolder folder;
    const std::string path = folder / "scene.zem";
    WriteNumber(path, 0);
    KZem file;
    // Add two extension sections, with the numbers 1 and 2.
    for (const int number : {1, 2}) {
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
        EXPECT_EQ(file.ProjectGetCurrentSection(), -1);
        ASSERT_TRUE(file.ProjectCreateExtensionSection());
        file.FieldWriteI("Number", number);
        ASSERT_TRUE(file.ProjectClose());
    }
    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr));
    // While the main section is open, no section can be opened or created.
    EXPECT_FALSE(file.ProjectOpenMainSection());
    EXPECT_FALSE(file.ProjectCreateExtensionSection());
    EXPECT_TRUE(file.ProjectCloseSection());
    EXPECT_EQ(ReadSections(file), (std::vector<int>{1, 2}));
    for (const int index : {-1, 2, INT32_MAX}) EXPECT_FALSE(file.ProjectOpenExtensionSection(index));
    EXPECT_EQ(file.GetLastErrorID(), KZem::eSectionDoesNotExist);
    // After an error, the last section isn't replaced.
    EXPECT_FALSE(file.ProjectCreateExtensionSection(true));
    file.GetError().ClearLastError();
    EXPECT_EQ(ReadSections(file), (std::vector<int>{1, 2}));

    // `true` replaces the last section.
    ASSERT_TRUE(file.ProjectCreateExtensionSection(true));
    file.FieldWriteI("Number", 3);
    EXPECT_TRUE(file.ProjectCloseSection());
    EXPECT_EQ(ReadSections(file), (std::vector<int>{1, 3}));
    ASSERT_TRUE(file.ProjectClose());
    EXPECT_THAT(WalkRecords(folder.Read("scene.zem")), testing::HasSubstr("Number: I 3\nsection 6100\n"));

    ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
    // There are two extension sections. The main section can't be removed.
    EXPECT_TRUE(file.ProjectRemoveLastExtensionSection());
    EXPECT_TRUE(file.ProjectRemoveLastExtensionSection());
    EXPECT_FALSE(file.ProjectRemoveLastExtensionSection());
    ASSERT_TRUE(file.ProjectClose());
    EXPECT_EQ(ReadNumber(path), 0);
}

TEST(Project, FileTruncatedInHeaderCantBeOpened)
{
    std::string scene = WriteScene([](KZem&) {}).substr(0, 200);
    KZem file;
    EXPECT_FALSE(file.ProjectOpen(scene.data(), scene.size(), nullptr, false, false));
    EXPECT_EQ(file.GetLastErrorID(), KZem::eFileCorrupted);
}

TEST(Project, HeaderIsWrittenOnlyOnceAndOnlyToNewFiles)
{
    const TemporaryFolder folder;
    const std::string path = folder / "scene.zem";
    WriteNumber(path, 5);
    const std::string before = folder.Read("scene.zem");
    // Both functions must fail if the file already has a header.
    for (const auto step : {&KZem::ProjectWrite_BeginFileHeader, &KZem::ProjectWrite_EndFileHeader}) {
        KZem file;
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
        EXPECT_FALSE((file.*step)());
        file.ProjectClose();
        EXPECT_EQ(folder.Read("scene.zem"), before);

        file.GetError().ClearLastError();
        ASSERT_TRUE(file.ProjectCreate((folder / "new").c_str(), nullptr, true, false));
        EXPECT_FALSE((file.*step)());  // `ProjectCreate` has already written the header.
    }
}

TEST(Project, ExtensionSectionsCantBeAddedToUnsupportedFiles)
{
    // Supported files are binary, not encrypted, and end with a footer of this library.
    const std::string own = WriteScene([](KZem&) {});
    std::string foreign = own;
    foreign.back() ^= 1;
    // The header has 27 bytes. Its extension follows, and starts with the position of its end.
    uint32_t headerEnd = 0;
    std::memcpy(&headerEnd, own.data() + 27, sizeof(headerEnd));
    const std::string empty(13, '\0');  // A main section without records.
    // A file with the footer of another program, two files without a footer, an encrypted file and an ASCII
    // file.
    for (const std::string& scene :
         {foreign, own.substr(0, 27) + empty, own.substr(0, headerEnd) + empty,
          WriteScene([](KZem&) {}, eEncryptedScene), WriteScene([](KZem&) {}, eAsciiScene)}) {
        const TemporaryFolder folder;
        const std::string path = folder.Write("scene.zem", scene);
        KZem file;
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr));
        EXPECT_TRUE(file.ProjectCloseSection());
        EXPECT_FALSE(file.ProjectCreateExtensionSection());
        EXPECT_FALSE(file.ProjectRemoveLastExtensionSection());
        EXPECT_TRUE(file.ProjectClose());
        EXPECT_EQ(folder.Read("scene.zem"), scene);
    }
    // A block of memory that is passed to `ProjectOpen` can't grow.
    std::string inMemory = own;
    KZem file;
    ASSERT_TRUE(file.ProjectOpen(inMemory.data(), inMemory.size(), nullptr, false, false));
    EXPECT_FALSE(file.ProjectCreateExtensionSection());
}

TEST(Project, ProjectCloseReturnsSizeOfSceneNotOfMemoryBlock)
{
    for (const bool encrypted : {false, true}) {
        constexpr unsigned int kSize = 100000;
        void* block = ZemSdkCalloc(1, kSize);
        uint64_t size = 0;
        KZem file;
        ASSERT_TRUE(file.ProjectCreate(block, kSize, nullptr, true, encrypted));
        file.FieldWriteI("Number", 1);
        ASSERT_TRUE(file.ProjectCloseSection());
        ASSERT_TRUE(file.ProjectCreateExtensionSection());
        file.FieldWriteI("Number", 2);
        ASSERT_TRUE(file.ProjectClose(&block, &size));
        EXPECT_LT(size, 2000u);
        // These bytes contain the whole scene, with its extension section.
        ASSERT_TRUE(file.ProjectOpen(block, size, nullptr, false, false));
        EXPECT_EQ(ReadSections(file), std::vector<int>{2});
        EXPECT_TRUE(file.ProjectClose());
        ZemSdkFree(block);
    }
}

TEST(Project, LibraryFreesMemoryOfSceneThatCallerDoesntRequest)
{
    static int blocks;  // The number of allocated memory blocks.
    blocks = 0;
    SetMallocHandler([](size_t size) { return ++blocks, std::malloc(size); });
    SetReallocHandler([](void* block, size_t size) { return blocks += !block, std::realloc(block, size); });
    SetFreeHandler([](void* block) { blocks -= block != nullptr, std::free(block); });
    {
        KZem file;
        // With a null address, the library allocates the memory. Without arguments, `ProjectClose` frees it
        // instead of returning it to the caller.
        EXPECT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, true, false));
        EXPECT_TRUE(file.ProjectClose());
        EXPECT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, true, true));
        // The destructor closes this scene.
    }
    SetMallocHandler(std::malloc);
    SetReallocHandler(std::realloc);
    SetFreeHandler(std::free);
    EXPECT_EQ(blocks, 0);
}

TEST(Project, ProjectCloseFailsIfBlockIsStillOpen)
{
    const TemporaryFolder folder;
    KZem file;
    ASSERT_TRUE(file.ProjectCreate((folder / "scene.zem").c_str(), nullptr, true, false));
    file.FieldWriteBegin("Block");
    file.FieldWriteBlockBegin();
    EXPECT_FALSE(file.ProjectClose());
    EXPECT_EQ(file.GetLastErrorID(), KZem::eInvalidData);
}

TEST(Project, ProjectCloseReportsFullDisk)
{
    const TemporaryFolder folder;
    // Random bytes, which can't be compressed.
    std::string noise(1000000, 'x');
    std::mt19937 random;
    for (char& byte : noise) byte = char(random());
    const std::string media = folder.Write("noise", noise);
    const auto* numbers = reinterpret_cast<const int*>(noise.data());
    const int count = int(noise.size() / sizeof(int));

    const struct {
        const char* what;
        bool binary;  // Whether only binary files can contain the data.
        std::function<void(KZem&)> write;
    } cases[] = {
        {"nothing but the header", false, [](KZem&) {}},
        {"small records", false,
         [](KZem& file) {
             for (int i = 0; i < 30000; ++i) file.FieldWriteC("Text", "a text that takes some room");
         }},
        {"array", false,
         [&](KZem& file) {
             file.FieldWriteBegin("Array");
             file.FieldWriteArrayI(count, numbers);
         }},
        {"compressed array", false,
         [&](KZem& file) {
             file.CompressArrays(true);
             file.FieldWriteBegin("Array");
             file.FieldWriteArrayI(count, numbers);
         }},
        {"raw value", true, [&](KZem& file) { file.FieldWriteR("Raw", noise.data(), int(noise.size())); }},
        {"embedded file", true,
         [&](KZem& file) {
             file.FieldWriteBegin("Content");
             file.FieldWriteEmbeddedFile(media.c_str(), "");
         }},
    };
    for (const auto& c : cases) {
        for (const ESceneForm form : {eBinaryScene, eEncryptedScene, eAsciiScene}) {
            if (form == eAsciiScene && c.binary) continue;
            for (const size_t limit : {0, 100, 300000}) {
                if (c.what == cases[0].what && limit == 300000) continue;  // The header fits.
                const DiskLimit disk(limit);
                KZem file;
                file.Zem7Support(true);
                file.ProjectCreate((folder / "scene.zem").c_str(), nullptr, form != eAsciiScene,
                                   form == eEncryptedScene);
                c.write(file);
                EXPECT_FALSE(file.ProjectClose()) << c.what << ", form " << form << ", " << limit;
                EXPECT_EQ(file.GetLastErrorID(), KZem::eOutOfDiskSpace) << c.what;
            }
        }
    }
}

TEST(Project, ExtensionSectionThatDoesntFitOnDiskIsRemoved)
{
    const TemporaryFolder folder;
    const std::string path = folder / "scene.zem";
    WriteNumber(path, 0);
    const std::string before = folder.Read("scene.zem");
    for (const int count : {1, 100, 100000}) {
        KZem file;
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
        {
            const DiskLimit disk(before.size() + 100);  // Too small for any extension section.
            EXPECT_TRUE(file.ProjectCreateExtensionSection());
            for (int i = 0; i < count; ++i) file.FieldWriteI("Number", i);
            EXPECT_FALSE(file.ProjectCloseSection());
            EXPECT_EQ(file.ProjectGetExtensionSectionCount(), 0);
            EXPECT_FALSE(file.ProjectClose());
        }
        EXPECT_EQ(file.GetLastErrorID(), KZem::eOutOfDiskSpace);
        EXPECT_EQ(folder.Read("scene.zem"), before) << count;
    }
}

TEST(Project, NewFileKeepsSectionsWrittenBeforeDiskWasFull)
{
    const TemporaryFolder folder;
    const std::string path = folder / "scene.zem";
    for (const bool encrypted : {false, true}) {
        const DiskLimit disk(5000);
        KZem file;
        ASSERT_TRUE(file.ProjectCreate(path.c_str(), nullptr, true, encrypted));
        // The first extension section fits on the disk, but the second one doesn't.
        for (const int count : {1, 1000}) {
            ASSERT_TRUE(file.ProjectCloseSection());
            ASSERT_TRUE(file.ProjectCreateExtensionSection());
            for (int i = 0; i < count; ++i) file.FieldWriteI("Number", count);
        }
        EXPECT_FALSE(file.ProjectClose());
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
        EXPECT_EQ(ReadSections(file), std::vector<int>{1}) << encrypted;
    }
}

TEST(Project, SwapFromTmpProjectReplacesOldFileOrReportsError)
{
    // To save a scene safely, hosts write it to a temporary file first. `SwapFromTmpProject` then replaces
    // the old file with the temporary one.
    const TemporaryFolder folder;
    const std::string path = folder / "scene";
    const std::string temporary = KZem::GetTmpProjectName(path.c_str());
    EXPECT_EQ(temporary, folder / "scene.tmp");
    WriteNumber(path, 1);
    MakePrivate(path + ".zem");
    const auto save = [&](int number) {
        KZem file;
        bool saved = file.ProjectCreate(temporary.c_str(), nullptr, true, false);
        for (int i = 0; i < 1000; ++i) file.FieldWriteI("Number", number);
        saved = file.ProjectClose() && saved;
        return saved && KZem::SwapFromTmpProject(path.c_str());
    };
    // On a full disk, the old file stays.
    {
        const DiskLimit disk(2000);
        EXPECT_FALSE(save(2));
    }
    EXPECT_EQ(ReadNumber(path), 1);

    // The new file also replaces the folder "scene.zmd", but only if an old version of the library has stored
    // the scene there. The file keeps its permissions.
    folder.Write("scene.zmd/wood.png", "the user's own");
    EXPECT_TRUE(save(3));
    EXPECT_EQ(ReadNumber(path), 3);
    EXPECT_FALSE(folder.Has("scene.tmp"));
    EXPECT_EQ(folder.Read("scene.zmd/wood.png"), "the user's own");
    folder.Write("scene.zmd/Project.bin", "an older form of the scene");
    EXPECT_TRUE(save(3));
    EXPECT_FALSE(folder.Has("scene.zmd"));
    EXPECT_TRUE(IsPrivate(path + ".zem"));

    // A read-only file isn't replaced. Error messages are truncated if the buffer is too small.
    KString text;
    std::filesystem::permissions(path + ".zem", std::filesystem::perms(0440));
    folder.Write("scene.tmp", "new");
    EXPECT_FALSE(KZem::SwapFromTmpProject(path.c_str(), &text));
    EXPECT_EQ(text.Buffer(), "Can't overwrite " + path + ".zem. File is read-only.");
    char beginning[6];
    EXPECT_FALSE(KZem::SwapFromTmpProject(path.c_str(), beginning));
    EXPECT_STREQ(beginning, "Can't");
    EXPECT_EQ(folder.Read("scene.tmp"), "new");
    EXPECT_EQ(ReadNumber(path), 3);

    // The temporary file is missing.
    const std::string other = folder / "other.zem";
    EXPECT_FALSE(KZem::SwapFromTmpProject(other.c_str(), &text));
    EXPECT_EQ(text.Buffer(), "Failed at renaming the new saved " + (folder / "other.tmp") + " file to " +
                                 other + "   Current saved file will be named " + (folder / "other.tmp"));
    // Now the temporary file exists, but there is no old file. The temporary file is only renamed.
    std::filesystem::rename(folder / "scene.tmp", folder / "other.tmp");
    folder.Write("other.zmd/notes");
    EXPECT_TRUE(KZem::SwapFromTmpProject(other.c_str()));
    EXPECT_TRUE(folder.Has("other.zmd/notes")) << "the folder contains no scene, so it must be kept";
    EXPECT_EQ(folder.Read("other.zem"), "new");
}

TEST(Project, ProjectCreateKeepsExistingFileAfterEarlierError)
{
    const TemporaryFolder folder;
    const std::string path = folder / "scene.zem";
    WriteNumber(path, 7);
    KZem file;
    EXPECT_FALSE(file.ProjectOpen((folder / "missing.zem").c_str(), nullptr));
    // This error hasn't been cleared, so `file` can't write. Creating a file would only delete the old
    // content.
    EXPECT_FALSE(file.ProjectCreate(path.c_str(), nullptr, true, false));
    EXPECT_FALSE(file.ProjectCreateDirect(path.c_str(), nullptr, false, false));
    EXPECT_FALSE(file.ProjectCreateEmpty(path.c_str(), nullptr, 7000, true, false));
    EXPECT_EQ(file.GetLastErrorID(), KZem::eFileNotOpened);
    file.ProjectClose();
    EXPECT_EQ(ReadNumber(path), 7);
}
