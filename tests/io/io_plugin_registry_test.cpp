#include "tests/attributes/manager_fixture.h"
#include "tests/io/plain_format.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/memory_file.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/native_probe_p.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

class Formats : public ManagerFixture {
protected:
    Formats() { calls.clear(); }

    /// Describes two sub-formats. The second one is native and has no description.
    template <class Base>
    static void* GetInfo(typename Base::KInfoRequest request, int subID)
    {
        static const char* extensions[] = {"tea", "ZEM", nullptr};
        static const char* descriptions[] = {"Tea (*.tea)", nullptr};
        static int marks[] = {0, 1};
        if (request == Base::eInfoExtensions) return extensions;
        if (request == Base::eInfoDescriptions) return descriptions;
        return request == Base::eInfoNative ? &marks[subID] : nullptr;
    }

    /// Records its arguments in `calls`, but creates nothing.
    template <class Base, class Front>
    static Base* RecordCall(KZemSdkManager&, Front&, int subID, int pluginID)
    {
        calls.push_back({subID, pluginID});
        return nullptr;
    }

    static inline std::vector<std::pair<int, int>> calls;
    KZemIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    int first = 77, count = 77;
};

/// Returns the content of a native file. The engine writes versions up to 7000. For later versions, changes
/// the number in the file.
std::string MakeScene(const TemporaryFolder& folder, int version, bool binary, bool encrypted = false)
{
    KZem file;
    file.Zem7Support(true);
    KZemFileHeaderInfo info;
    info.mFileVersion = std::min(version, 7000);
    EXPECT_TRUE(file.ProjectCreate((folder / "a.zem").c_str(), nullptr, binary, encrypted, &info));
    file.FieldWriteI("Record", 1);
    EXPECT_TRUE(file.ProjectClose());
    std::string bytes = folder.Read("a.zem");
    if (version > 7000) bytes.replace(bytes.find("7000"), 4, std::to_string(version));
    return bytes;
}

}  // namespace

TEST_F(Formats, BuiltInFormatsHaveFixedIds)
{
    // The extensions of the formats in the order of their ids, and whether they are native. For writers, the
    // last number is that of the versions in which the format can be written.
    std::vector<std::pair<std::string, bool>> readers;
    std::vector<std::tuple<std::string, bool, int>> writers;
    for (int id = 0; id < registry.GetReaderFormatCount(); ++id) {
        readers.emplace_back(registry.GetReaderFormatExtension(id), registry.ReaderIsZEM(id));
        EXPECT_TRUE(registry.ReaderIsGenuine(id));
    }
    for (int id = 0; id < registry.GetWriterFormatCount(); ++id) {
        int versions = 0;
        for (const char* const* v = registry.GetWritableVersions(id); v && *v; ++v) ++versions;
        writers.emplace_back(registry.GetWriterFormatExtension(id), registry.WriterIsZEM(id), versions);
        EXPECT_TRUE(registry.WriterIsGenuine(id));
    }
    EXPECT_THAT(readers,
                testing::ElementsAre(std::pair("zem", true), std::pair("hrl", false), std::pair("obj", false),
                                     std::pair("wxs", false), std::pair("dae", false)));
    EXPECT_THAT(writers, testing::ElementsAre(std::tuple("zem", true, 7), std::tuple("zem", true, 7),
                                              std::tuple("zem", true, 7), std::tuple("zem", true, 1),
                                              std::tuple("zem", true, 1), std::tuple("zem", true, 1),
                                              std::tuple("hrl", false, 0), std::tuple("wxs", false, 0),
                                              std::tuple("obj", false, 0), std::tuple("dae", false, 0)));
    // Formats are found by their description or extension, ignoring case. The extension can start with a dot.
    EXPECT_EQ(registry.FindWriterIDByDescription("zem ASCII (*.zem)"), 1);
    EXPECT_EQ(registry.FindWriterIDByDescription("ZEM 7.0 ascii (*.zem)"), 4);
    EXPECT_EQ(registry.FindWriterIDByExtension("ZEM"), registry.GetNativeWriterFormat());
    EXPECT_EQ(registry.FindWriterIDByExtension(".ZEM"), registry.GetNativeWriterFormat());
    EXPECT_EQ(registry.FindReaderIDByExtension(".obj"), 2);
    for (const char* extension : {"", ".", "..obj", ".stl", static_cast<const char*>(nullptr)})
        EXPECT_EQ(registry.FindReaderIDByExtension(extension), -1);
    // Ids without a format.
    for (const int id : {-1, 10}) {
        EXPECT_EQ(registry.GetWriterFormatDescription(id), nullptr);
        EXPECT_EQ(registry.GetWritableVersions(id), nullptr);
        EXPECT_FALSE(registry.ReaderIsZEM(id) || registry.WriterIsGenuine(id));
    }
}

TEST_F(Formats, ReadersAndWritersCanBeCreatedForAllFormats)
{
    auto* importer = KZemImporter::Create(manager, "");
    auto* exporter = KZemExporter::Create(manager, "");
    const auto isMade = [](auto* made) {
        return std::unique_ptr<std::remove_pointer_t<decltype(made)>>(made) != nullptr;
    };
    for (int id = 0; id < registry.GetReaderFormatCount(); ++id)
        EXPECT_TRUE(isMade(registry.CreateReader(*manager, *importer, id))) << id;
    for (int id = 0; id < registry.GetWriterFormatCount(); ++id)
        EXPECT_TRUE(isMade(registry.CreateWriter(*manager, *exporter, id))) << id;
}

TEST_F(Formats, DetectFileFormatUsesLastExtension)
{
    // The expected id of the reader is -1 if there is no reader for the extension. If the name has no
    // extension, the initial id, -7, is unchanged.
    const std::pair<const char*, int> cases[] = {
        {"a.ZEM", 0},  {"a.zem.obj", 2}, {"a.txt", -1},         {"a.", -1},          {"zem", -7},
        {nullptr, -7}, {"./castle", -7}, {"../a.b/castle", -7}, {"a.b\\castle", -7}, {"../a.b/castle.obj", 2},
    };
    for (const auto& [name, expected] : cases) {
        int id = -7;
        EXPECT_EQ(registry.DetectFileFormat(name, id), expected >= 0) << name;
        EXPECT_EQ(id, expected) << name;
    }
}

TEST_F(Formats, PluginFormatsGetIdsAfterBuiltInFormats)
{
    // `GetInfo` describes two formats: "tea", and a native format without a description.
    registry.RegisterReader(nullptr, GetInfo<KZemReader>, first, count,
                            [](KZemIOSettings&) { calls.push_back({}); });
    // The built-in readers have the ids 0 to 4, so the first id of the plug-in is 5. `count` is the number of
    // its formats.
    EXPECT_EQ(std::make_pair(first, count), std::make_pair(5, 2));
    EXPECT_EQ(registry.FindReaderIDByDescription("tea (*.TEA)"), 5);
    EXPECT_EQ(registry.FindReaderIDByExtension("ZEM"), 0);
    EXPECT_STREQ(registry.GetReaderFormatDescription(6), "");
    EXPECT_TRUE(registry.ReaderIsZEM(6));
    EXPECT_FALSE(registry.ReaderIsZEM(5) || registry.ReaderIsGenuine(5));
    registry.FillIOSettingsForReadersRegistered(KZemIOSettings::IOSettingsRef());
    EXPECT_EQ(calls.size(), 2u);  // One call for each format of the plug-in.

    // A plug-in without any formats.
    registry.RegisterWriter(
        nullptr, [](KZemWriter::KInfoRequest, int) -> void* { return nullptr; }, first, count);
    EXPECT_EQ(std::make_pair(first, count), std::make_pair(-1, 0));
}

TEST_F(Formats, PluginLibraryMustExportBothRequiredFunctions)
{
    // A plug-in needs two functions: one describes its formats, the other creates a reader or writer. For
    // readers, the plug-in at `FORMAT_PLUGIN` exports both.
    registry.RegisterReader(FORMAT_PLUGIN, first, count);
    EXPECT_EQ(std::make_pair(first, count), std::make_pair(5, 2));
    EXPECT_EQ(registry.FindReaderIDByDescription("Second"), 6);
    // For writers, the plug-in exports only "GetInfoWriter", but not "CreateWriter". The second library
    // exports neither, and the third one doesn't exist.
    for (const char* path : {FORMAT_PLUGIN, "libz.so.1", "/no/such/library.so"}) {
        first = count = 77;
        registry.RegisterWriter(path, first, count);
        EXPECT_EQ(std::make_pair(first, count), std::make_pair(-1, 0)) << path;
    }
}

TEST_F(Formats, CreateFunctionOfPluginGetsIndexAndIdOfFormat)
{
    // Register a plug-in with two formats. Its function `RecordCall` creates nothing, but records its
    // arguments in `calls`.
    auto* importer = KZemImporter::Create(manager, "");
    auto* exporter = KZemExporter::Create(manager, "");
    registry.RegisterReader(RecordCall<KZemReader, KZemImporter>, GetInfo<KZemReader>, first, count);
    registry.RegisterWriter(RecordCall<KZemWriter, KZemExporter>, GetInfo<KZemWriter>, first, count);
    // Only the ids 5 and 6 of readers and 10 and 11 of writers belong to the plug-in.
    for (const int id : {5, 6, 7, -1}) registry.CreateReader(*manager, *importer, id);
    for (const int id : {10, 11, 12}) registry.CreateWriter(*manager, *exporter, id);
    // Each pair contains the index of the format in the plug-in, and its id in the registry.
    const std::vector<std::pair<int, int>> expected = {{0, 5}, {1, 6}, {0, 10}, {1, 11}};
    EXPECT_EQ(calls, expected);
}

TEST_F(Formats, PluginCanUseBuiltInReaderForNativeFiles)
{
    // The plug-in returns the built-in reader for native files, whose id is 0.
    const auto createBuiltInReader = [](KZemSdkManager& manager, KZemImporter& importer, int, int) {
        return manager.GetIOPluginRegistry()->CreateReader(manager, importer, 0);
    };
    registry.RegisterReader(createBuiltInReader, GetInfo<KZemReader>, first, count);
    const TemporaryFolder folder;
    auto* importer = KZemImporter::Create(manager, "");
    importer->SetFileFormat(first + 1);  // The native format of the plug-in.
    // This reader supports files of version 7000, but not of version 8000.
    EXPECT_TRUE(importer->Initialize(folder.Write("b.zem", MakeScene(folder, 7000, false)).c_str()));
    EXPECT_FALSE(importer->Initialize(folder.Write("b.zem", MakeScene(folder, 8000, false)).c_str()));
    EXPECT_EQ(importer->GetLastErrorID(), KZemIO::eFileVersionNotSupportedYet);
}

TEST_F(Formats, IdOfNativeWriterSelectsVersionEncodingAndEncryption)
{
    // The expected properties of the files that the writers with the ids 0 to 5 create.
    const TemporaryFolder folder;
    const struct {
        int major;
        bool isBinary, isEncrypted;
    } expected[] = {
        {6, true, false}, {6, false, false}, {6, true, true},
        {7, true, false}, {7, false, false}, {7, true, true},
    };
    auto* exporter = KZemExporter::Create(manager, "");
    for (int id = 0; id < 6; ++id) {
        SCOPED_TRACE(id);
        const std::string path = folder / "a.zem";
        exporter->SetFileFormat(id);
        ASSERT_TRUE(exporter->Initialize(path.c_str()) && exporter->Export(KZemScene::Create(manager, "")));
        KZem file;
        file.Zem7Support(true);
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr, false, false));
        EXPECT_EQ(file.IsBinary(), expected[id].isBinary);
        EXPECT_EQ(file.IsEncrypted(), expected[id].isEncrypted);
        EXPECT_EQ(KZemProbeNativeFile(path.c_str(), nullptr).mMajorVersion, expected[id].major);
    }
}

TEST_F(Formats, FillingSettingsAgainKeepsChangedOptions)
{
    // The settings already contain the options of all formats. Turn off two of them, and add the options
    // again.
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    const char* const paths[] = {"Export|AdvOptGrp|Zem|Compress_Arrays", "Import|AdvOptGrp|Hrl|WeldVertices"};
    for (const char* path : paths) {
        EXPECT_TRUE(settings.GetBoolProp(path, false)) << path;
        settings.SetBoolProp(path, false);
    }
    registry.FillIOSettingsForReadersRegistered(settings);
    registry.FillIOSettingsForWritersRegistered(settings);
    for (const char* path : paths) EXPECT_FALSE(settings.GetBoolProp(path, true)) << path;
    // Other options keep their items, default values and flags.
    EXPECT_EQ(settings.GetProperty("Export|AdvOptGrp|Zem|kExportFileVersion").GetEnumCount(), 7);
    EXPECT_STREQ(settings.GetEnumProp("Import|AdvOptGrp|Hrl|ObjectDerivation", ""), "By layer");
    EXPECT_TRUE(
        settings.GetProperty("Export|AdvOptGrp|Zem|Password").GetFlag(ZemPropertyFlags::eFlagNotSaved));

    // Without the groups "Import" and "Export", no options are added.
    KZemIOSettings* bare = KZemIOSettings::Create(manager, "");
    registry.FillIOSettingsForWritersRegistered(*bare);
    EXPECT_FALSE(bare->GetFirstProperty().IsValid());
}

TEST(NativeFormats, ProbeFindsReaderForVersionAndRewindsStream)
{
    // `bytes` is the content of a file, and `major` its major version. `byName` is the version of the reader
    // that is chosen if the file is opened by its name, and `byStream` if it is read from a stream. 0 means
    // that no reader supports the file.
    //
    // The arguments of `MakeScene` are the version, whether the file is binary, and whether it is encrypted.
    const TemporaryFolder folder;
    const struct {
        std::string bytes;
        int major;
        int byName;
        int byStream;
    } cases[] = {
        {MakeScene(folder, 5800, true), 5, 5, 5},
        {MakeScene(folder, 6100, false), 6, 6, 6},
        {MakeScene(folder, 6100, true, true), 6, 6, 6},
        // Reader 7 can't read streams, so reader 6 is returned for them.
        {MakeScene(folder, 7000, true), 7, 7, 6},
        {MakeScene(folder, 7000, false), 7, 7, 6},
        {MakeScene(folder, 8000, false), 8, 0, 0},
        {"no scene at all", 0, 0, 0},
        {"", 0, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const std::string path = folder.Write("b.zem", c.bytes);
        const KZemNativeProbe named = KZemProbeNativeFile(path.c_str(), nullptr);
        EXPECT_EQ(named.mReaderVersion, c.byName);
        EXPECT_EQ(named.mMajorVersion, c.major);

        std::string bytes = c.bytes;
        KMemoryFile inMemory;
        KFile onDisk;
        ASSERT_TRUE(inMemory.Open(bytes.data(), bytes.size(), false) && onDisk.Open(path.c_str(), "r+b"));
        for (KFile* stream : {static_cast<KFile*>(&inMemory), &onDisk}) {
            const KZemNativeProbe probe = KZemProbeNativeFile("", stream);
            EXPECT_EQ(probe.mReaderVersion, c.byStream);
            EXPECT_EQ(probe.mMajorVersion, c.major);
            // The whole stream can still be read.
            std::string again(c.bytes.size(), 0);
            stream->Read(again.data(), again.size());
            EXPECT_TRUE(again == c.bytes);
        }
    }
    EXPECT_EQ(KZemProbeNativeFile((folder / "missing.zem").c_str(), nullptr).mReaderVersion, 0);
    // Without a file name or a stream, the default is reader 6.
    EXPECT_EQ(KZemProbeNativeFile("", nullptr).mReaderVersion, 6);
}
