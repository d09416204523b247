// Tests that write and read whole version 6 files.

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "tests/system/disk_limit.h"
#include "tests/zemioplugins/export_fixture.h"
#include "tests/zemioplugins/native/native_file_fixture.h"
#include "zemfilesdk/attributes/constraint_parent.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/attributes/statistics.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6.h"

using namespace zemsdk_vq_infra;

namespace {

class Zem6File : public NativeFileFixture<KZemReaderZem6> {
protected:
    Zem6File() : NativeFileFixture("6.1.0") {}

    /// Writes the scene to `path`. Returns the id of the writer's error.
    int Save(EZemFileMode mode = eZemFileBinary, const char* version = "")
    {
        KZemWriterZem6 writer(*manager, *exporter, 0);
        writer.SetFileMode(mode);
        writer.SetFileExportVersion(version);
        KZemStreamOptions* options = writer.GetWriteOptions();
        const bool isWritten = writer.FileCreate(path.c_str()) && writer.Write(scene, options);
        options->Destroy();
        EXPECT_EQ(writer.FileClose() && isWritten, writer.GetLastErrorID() == KZemWriter::eNoError);
        return writer.GetLastErrorID();
    }

    /// Returns the names of a node and its descendants. Children follow their parent in parentheses.
    static std::string Describe(const KZemNode& node)
    {
        std::string text = node.GetName();
        for (int i = 0; i < node.GetChildCount(); ++i)
            text += (i == 0 ? "(" : " ") + Describe(*node.GetChild(i));
        return node.GetChildCount() > 0 ? text + ")" : text;
    }
};

TEST_F(Zem6File, NodesWithSameNameKeepTheirParentsAndPoses)
{
    const auto add = [&](KZemNode* parent, const char* name) {
        KZemNode* node = KZemNode::Create(scene, name);
        parent->AddChild(node);
        return node;
    };
    // Several nodes have the names "Scene" and "T", but different parents.
    KZemNode* root = scene->GetRootNode();
    KZemNode* stage = add(root, "Scene");
    add(stage, "T");
    add(add(add(root, "T"), "Scene"), "T");
    // Writers add a suffix such as "_ncl1_1" to repeated names, and readers remove it. So this node is called
    // "T" after reading.
    add(root, "T_ncl1_1");
    KZemPose* pose = KZemPose::Create(scene, "rest");
    pose->Add(root, KZemMatrix());
    pose->Add(stage, KZemMatrix());
    scene->AddPose(pose);
    const std::string expected = "(Scene(T) T(Scene(T)) T)";  // Children are in parentheses.

    for (EZemFileMode mode : {eZemFileBinary, eZemFileAscii, eZemFileEncrypted}) {
        SCOPED_TRACE(testing::Message() << "file mode " << mode);
        ASSERT_EQ(Save(mode), KZemWriter::eNoError);
        ASSERT_TRUE(Load()) << reader->GetLastErrorString();
        const KZemNode* read = copy->GetRootNode();
        EXPECT_EQ(Describe(*read), read->GetName() + expected);
        ASSERT_EQ(copy->GetPoseCount(), 1);
        ASSERT_EQ(copy->GetPose(0)->GetCount(), 2);
        EXPECT_EQ(copy->GetPose(0)->GetNode(0), read);
        EXPECT_EQ(copy->GetPose(0)->GetNode(1), read->GetChild(0));
    }
}

TEST_F(Zem6File, NestedDocumentsKeepTheirObjects)
{
    KZemDocument* outer = KZemDocument::Create(scene, "outer");
    KZemDocument* inner = KZemDocument::Create(outer, "inner");
    KZemNull::Create(outer, "a");
    KZemNull::Create(inner, "a");
    ASSERT_EQ(Save(), KZemWriter::eNoError);
    ASSERT_TRUE(Load()) << reader->GetLastErrorString();

    const KZemDocument* document = copy;
    for (const char* name : {"outer", "inner"}) {
        document = KZemCheckedCast<KZemDocument>(document->GetSrcObject(KZemDocument::ClassId));
        ASSERT_TRUE(document);
        EXPECT_STREQ(document->GetName(), name);
        const KZemObject* null = document->GetSrcObject(KZemNull::ClassId);
        ASSERT_TRUE(null);
        EXPECT_STREQ(null->GetName(), "a");
    }
}

TEST_F(Zem6File, ConstraintsInDocumentsThatAreNotScenesKeepTheirSources)
{
    KZemDocument* shelf = KZemDocument::Create(manager, "shelf");
    KZemNode* arm = KZemNode::Create(shelf, "arm");
    KZemConstraintParent::Create(shelf, "holds")->AddConstraintSource(arm, 60);
    ASSERT_TRUE(exporter->Initialize(path.c_str()) && exporter->Export(shelf));
    KZemDocument* read = KZemDocument::Create(manager, "read");
    ASSERT_TRUE(importer->Initialize(path.c_str()) && importer->Import(read));
    const auto* constraint = KZemCheckedCast<KZemConstraintParent>(read->FindSrcObject("holds"));
    ASSERT_TRUE(constraint && constraint->GetConstraintSource(0));
    EXPECT_EQ(constraint->GetConstraintSource(0), read->FindSrcObject("arm"));
    EXPECT_EQ(constraint->GetSourceWeight(constraint->GetConstraintSource(0)), 60);
}

TEST_F(Zem6File, GlobalSettingsAndStatisticsAreAvailableAfterFileOpen)
{
    scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviZUp);
    scene->GetGlobalSettings().SetSystemUnit(KZemSystemUnit::Inch);
    scene->GetRootNode()->AddChild(KZemNode::Create(scene, "n"));
    ASSERT_EQ(Save(), KZemWriter::eNoError);

    KZemReaderZem6 other(*manager, *importer, 0);
    // With these flags, `FileOpen` reads the global settings and the statistics.
    const auto flags = KZemReader::eParseForGlobalSettings | KZemReader::eParseForStatistics;
    // The second call passes no flags, but the reader keeps those of the first call.
    for (const bool isFirst : {true, false}) {
        ASSERT_TRUE(isFirst ? other.FileOpen(path.c_str(), KZemReader::EFileOpenSpecialFlags(flags))
                            : other.FileOpen(path.c_str()));
        KZemAxisSystem axis = KZemAxisSystem::ToviYUp;
        KZemSystemUnit unit = KZemSystemUnit::cm;
        ASSERT_TRUE(other.GetAxisInfo(&axis, &unit));
        EXPECT_TRUE(axis == KZemAxisSystem::ToviZUp);
        EXPECT_TRUE(unit == KZemSystemUnit::Inch);
        KZemStatistics statistics;
        EXPECT_TRUE(other.GetStatistics(&statistics));
        int major = 0, minor = 0, revision = 0;
        other.GetVersion(major, minor, revision);
        EXPECT_EQ((std::vector{major, minor, revision}), (std::vector{6, 1, 0}));
        EXPECT_TRUE(other.FileClose());
        EXPECT_FALSE(other.FileClose());
    }
}

TEST_F(Zem6File, ImportSetsNameOfSceneButDoesNotChangeTheFile)
{
    // The node name "~zemexport~" marks the scene as a template. Files store this in their summary, but this
    // file has none.
    ASSERT_TRUE(LoadText("Document: {\nName: \"d\"\n}\nModel: \"Model::~zemexport~\", \"Null\" {\n}"));
    // The name of the scene comes from the record "Document".
    EXPECT_STREQ(copy->GetName(), "d");
    // Importing the file doesn't add the missing summary to it.
    const std::string before = folder.Read("scene.zem");
    ASSERT_TRUE(importer->Initialize(path.c_str()));
    EXPECT_TRUE(importer->Import(copy));
    EXPECT_EQ(folder.Read("scene.zem"), before);
    // Without a "Document" record, the scene has no name.
    EXPECT_TRUE(LoadText("Model: \"Model::n\", \"Null\" {\n}"));
    EXPECT_STREQ(copy->GetName(), "");
}

/// Stores the name prefix, the object name, the object type and the path in each event.
struct ReferenceListener : kzemevents::KZemListener {
    explicit ReferenceListener(KZemDocument& document)
    {
        BindHandler(document, &ReferenceListener::OnDocument);
    }
    void OnDocument(const KZemEventReferencedDocument& event)
    {
        references.push_back({event.mNamePrefix.Buffer(), event.mObjectName.Buffer(),
                              event.mObjectType.Buffer(), event.mFilePathUrl.Buffer()});
    }
    std::vector<std::vector<std::string>> references;
};

TEST_F(Zem6File, ReadSendsEventsForExternallyReferencedFiles)
{
    const ReferenceListener listener(*copy);
    ASSERT_TRUE(LoadText(R"(References: {
        FilePathUrl: "town.zem" {
            ObjectType: "Library"
            Document: "town" { Document: "street" { Document: "house" } } }
        FilePathUrl: "scene.zem" { Document: "own" { } }
        FilePathUrl: "bare.zem"
        Reference: "Reference_1", "Internal" { Object: "Model::a" { } Document: "own" { } } })"));
    // Each event contains a name prefix, an object name, a type and a path. Only the path of "bare.zem" is
    // known. "scene.zem" has no event, because an internal reference refers to its document "own".
    EXPECT_THAT(listener.references,
                testing::ElementsAre(testing::ElementsAre("town::street", "house", "Library", "town.zem"),
                                     testing::ElementsAre("", "", "", "bare.zem")));
}

TEST_F(Zem6File, ReadFailsIfPropertiesOfNodeAreDamagedButReadsOtherNodes)
{
    scene->GetRootNode()->AddChild(KZemNode::Create(scene, "first"));
    scene->GetRootNode()->AddChild(KZemNode::Create(scene, "second"));
    ASSERT_EQ(Save(), KZemWriter::eNoError);
    const std::string whole = folder.Read("scene.zem");
    const size_t name = whole.find("first");
    ASSERT_NE(name, whole.npos);
    const size_t block = whole.find("Properties60", name);
    ASSERT_NE(block, whole.npos);
    // The name of the block has 12 characters. 12 bytes later comes the length of the first name in the
    // block. Damage this length.
    std::string damaged = whole;
    damaged[block + 12 + 12] = '\xff';
    folder.Write("scene.zem", damaged);
    EXPECT_FALSE(Load());
    EXPECT_EQ(reader->GetLastErrorID(), KZemReader::eFileCorrupted);
    EXPECT_STRNE(reader->GetLastErrorString(), "");
    EXPECT_TRUE(copy->FindNodeByName("second"));
}

TEST_F(Zem6File, ReadFailsIfOneBitInTheNameOfARecordIsWrong)
{
    scene->GetRootNode()->AddChild(KZemNode::Create(scene, "first"));
    for (const EZemFileMode mode : {eZemFileBinary, eZemFileAscii}) {
        ASSERT_EQ(Save(mode), KZemWriter::eNoError);
        const std::string whole = folder.Read("scene.zem");
        // The position of the record of the node "first".
        const size_t record = whole.rfind("Model", whole.find("first") - 8);
        const size_t objects = whole.find(mode == eZemFileBinary ? "Objects" : "\nObjects");
        for (const size_t name : {whole.find("Definitions"), whole.find("ObjectType"), whole.find("Model"),
                                  objects, record, whole.find("Connections")}) {
            ASSERT_NE(name, whole.npos);
            std::string damaged = whole;
            // Change one bit of the name.
            damaged[name + 3] ^= 1;
            folder.Write("scene.zem", damaged);
            EXPECT_FALSE(Load()) << mode << ": " << whole.substr(name, 10);
            EXPECT_EQ(reader->GetLastErrorID(), KZemReader::eFileCorrupted);
        }
    }
}

TEST_F(Zem6File, ReaderReportsCallsWithoutOpenFileDocumentOrOptions)
{
    ASSERT_EQ(Save(), KZemWriter::eNoError);
    KZemReaderZem6 closed(*manager, *importer, 0);
    EXPECT_FALSE(closed.GetReadOptions());
    EXPECT_EQ(closed.GetLastErrorID(), KZemReader::eFileNotOpened);
    ASSERT_TRUE(closed.FileOpen(path.c_str()));
    EXPECT_FALSE(closed.Read(nullptr, nullptr));
    EXPECT_EQ(closed.GetLastErrorID(), KZemReader::eInvalidDocumentHandle);
    EXPECT_FALSE(closed.Read(copy, nullptr));
    EXPECT_EQ(closed.GetLastErrorID(), KZemReader::eStreamOptionsNotSet);
}

TEST_F(Zem6File, ReadFailsWithoutThePasswordOfTheFile)
{
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    const char* const passwordOption = "Import|AdvOptGrp|FileFormat|Zem|Password";
    scene->GetRootNode()->AddChild(KZemNode::Create(scene, "n"));
    // Save the scene with the password "open".
    settings.SetStringProp("Export|AdvOptGrp|Zem|Password", "open");
    settings.SetBoolProp("Export|AdvOptGrp|Zem|Password_Enable", true);
    const int error = Save();
    settings.SetStringProp("Export|AdvOptGrp|Zem|Password", "");
    ASSERT_EQ(error, KZemWriter::eNoError);

    // Read the scene without the password, and then with it.
    EXPECT_FALSE(Load());
    EXPECT_EQ(reader->GetLastErrorID(), KZemReader::eWrongPassword);
    settings.SetStringProp(passwordOption, "open");
    EXPECT_TRUE(Load());
    settings.SetStringProp(passwordOption, "");
    EXPECT_TRUE(copy->FindNodeByName("n"));
}

using Zem6Scene = ExportFixture;

TEST_F(Zem6Scene, SavingDoesNotChangeTheScene)
{
    BuildEverything();
    // The first saves can change the scene permanently, for example create videos for its textures. So
    // compare only later saves.
    for (int save = 0; save < 2; ++save) ASSERT_TRUE(Export("first.zem")) << message;
    for (const char* name : {"", "ZEM60_QD60", "ZEM200611", "ZEM200900v7"}) {
        SCOPED_TRACE(name);
        version = name;
        // Exports the scene twice, and compares it before and after. Doesn't compare the files, because they
        // contain the time of writing.
        ExpectSceneStays("out.zem", [](std::string) { return std::string(); });
    }
}

TEST_F(Zem6Scene, SavingToFullDiskFailsAndDoesNotChangeTheScene)
{
    BuildEverything();
    // The first saves can change the scene permanently, for example create videos for its textures. So
    // compare only later saves.
    for (int save = 0; save < 2; ++save) ASSERT_TRUE(Export("first.zem")) << message;
    const std::vector<std::string> before = SaveNative();
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    for (const EZemFileMode mode : {eZemFileBinary, eZemFileAscii}) {
        KZemWriterZem6 writer(*manager, *exporter, 0);
        writer.SetFileMode(mode);
        writer.SetFileExportVersion("ZEM60_QD60");
        KZemStreamOptions* options = writer.GetWriteOptions();
        bool isWritten = true;
        {
            const FullFile full(folder / "full.zem");
            isWritten = writer.FileCreate(full.Name().c_str()) && writer.Write(scene, options);
            isWritten = writer.FileClose() && isWritten;
        }
        options->Destroy();
        EXPECT_FALSE(isWritten);
        EXPECT_NE(writer.GetLastErrorID(), KZemWriter::eNoError);
        EXPECT_THAT(SaveNative(), testing::ContainerEq(before));
    }
}

}  // namespace
