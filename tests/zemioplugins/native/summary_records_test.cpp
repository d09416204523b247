#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/summary_records_p.h"

namespace zemsdk_vq_infra {
namespace {

using KNames = std::vector<std::string>;

class SummaryRecords : public RecordFixture {
protected:
    SummaryRecords() { scene->GetRootNode()->AddChild(node); }

    void AddTake(const char* name, bool selected)
    {
        KZemTakeInfo take;
        take.mName = name;
        take.mSelected = selected;
        take.mDescription = "slow";
        take.mLocalTimeSpan = {KTime(1), KTime(2)};
        take.mReferenceTimeSpan = {KTime(3), KTime(4)};
        scene->CreateTake(name);
        scene->SetTakeInfo(take);
    }

    /// Writes the summary of `scene`, reads it into `options`, and returns the names of the listed takes.
    KNames WriteAndRead()
    {
        const std::string bytes = Store(true, [&](KZem& file) {
            file.FieldWriteI("Main", 1);
            file.ProjectCloseSection();
            EXPECT_TRUE(native::WriteSummary(file, *scene, 0, writer));
        });
        Load(bytes, [&](KZem& file) {
            file.ProjectCloseSection();
            EXPECT_TRUE(native::ReadSummary(file, *options, reader));
        });
        KNames names;
        for (int i = 0; i < options->mTakeInfo.GetCount(); ++i)
            names.push_back(options->mTakeInfo[i]->mImportName.Buffer());
        return names;
    }

    static KString Import(const char* name) { return KString("Import|AdvOptGrp|FileFormat|Zem|") + name; }

    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* node = KZemNode::Create(scene, "node");
    KZemStreamOptionsZemReader* options = KZemStreamOptionsZemReader::Create(manager, "");
};

TEST_F(SummaryRecords, SummaryListsSelectedTakesAndCurrentTake)
{
    // The second argument is whether the take is selected. `AddTake` also sets its description ("slow"), its
    // local time span (1 to 2) and its reference time span (3 to 4).
    AddTake("Walk", true);
    AddTake("Run", false);
    AddTake("Jump", true);
    scene->SetCurrentTake("Jump");
    // `WriteAndRead` returns the names of the listed takes.
    ASSERT_EQ(WriteAndRead(), (KNames{"Walk", "Jump"}));
    EXPECT_STREQ(options->mTakeInfo[0]->mDescription, "slow");
    EXPECT_EQ(options->mTakeInfo[0]->mLocalTimeSpan.GetStop().Get(), 2);
    EXPECT_EQ(options->mTakeInfo[0]->mReferenceTimeSpan.GetStart().Get(), 3);
    EXPECT_STREQ(settings.GetStringProp(Import("Current_Take_Name"), ""), "Jump");

    // "Run" isn't selected, so the first listed take becomes the current one.
    scene->SetCurrentTake("Run");
    WriteAndRead();
    EXPECT_STREQ(settings.GetStringProp(Import("Current_Take_Name"), ""), "Walk");
}

TEST_F(SummaryRecords, SummaryListsDefaultTakeLastIfItHasKeys)
{
    AddTake("Walk", true);
    // In the take "Default", the node has the same translation as in its properties, and no keys yet.
    node->mLclTranslation.GetKFCurveNode(true, "Default");
    // `WriteAndRead` returns the names of the listed takes.
    EXPECT_EQ(WriteAndRead(), KNames{"Walk"});
    node->mLclTranslation.GetKFCurve("X", "Default")->KeyAdd(KTime(0));
    EXPECT_EQ(WriteAndRead(), (KNames{"Walk", "Default"}));
}

TEST_F(SummaryRecords, ReadSummarySetsOptionsForTemplatePasswordAndObjectCounts)
{
    node->AddChild(KZemNode::Create(scene, "child"));
    settings.SetStringProp("Export|AdvOptGrp|Zem|Password", "secret");
    for (const bool on : {true, false}) {
        // A node called "~zemexport~" marks its scene as a template. The part before the colon is a prefix.
        node->SetName(on ? "a:~zemexport~" : "a~zemexport~");
        settings.SetBoolProp("Export|AdvOptGrp|Zem|Password_Enable", on);
        // `Import` returns the full name of an import option.
        WriteAndRead();
        EXPECT_EQ(settings.GetBoolProp(Import("Template"), !on), on);
        EXPECT_EQ(settings.GetBoolProp(Import("Password_Enable"), !on), on);
        // The scene contains the node and its child.
        EXPECT_EQ(settings.GetIntProp(Import("Model_Count"), -1), 2);
        EXPECT_EQ(settings.GetIntProp(Import("Constraint_Count"), -1), 0);
    }
}

TEST_F(SummaryRecords, DocumentTitleIsReadFromObjectsSectionIfFileHasNoSummary)
{
    // Files of version 6 contain the title there.
    const std::string text =
        "Objects: {\nSceneInfo: \"SceneInfo::GlobalInfo\", \"UserData\" {\nType: \"UserData\"\n"
        "MetaData: {\nTitle: \"Harbour\"\n}\n}\n}\n";
    LoadText(text, [&](KZem& file) { native::ReadSummaryOfMainSection(file, *options, reader); });
    ASSERT_TRUE(options->GetDocumentInfo());
    EXPECT_STREQ(options->GetDocumentInfo()->mTitle, "Harbour");
}

TEST_F(SummaryRecords, ReadSummaryUsesOnlyRegularTakeFilesInFolderOfScene)
{
    // A take can be in a separate file. The description ("Comments") shows which file was read.
    const TemporaryFolder folder;
    folder.Write("outside.tak", "Comments: \"outside\"\n");
    folder.Write("scene/walk.tak", "Comments: \"beside\"\n");
    // Reading this pipe would block forever.
    MakePipe(folder / "scene/pipe.tak");
    // The scene's own description of the take, "inline", is used only if the file can't be opened and the
    // scene is `embedded`.
    const struct {
        std::string name;
        bool embedded;
        const char* comments;
    } cases[] = {
        {"walk.tak", false, "beside"},       {"missing.tak", false, ""},    {"missing.tak", true, "inline"},
        {folder / "outside.tak", false, ""}, {"../outside.tak", false, ""}, {"pipe.tak", false, ""},
    };
    for (const auto& c : cases) {
        const std::string path =
            folder.Write("scene/a.zem", "; ZEM 7.0.0 project file\nTakes: {\nTake: \"Walk\" {\nFileName: \"" +
                                            c.name + "\"\nComments: \"inline\"\n}\n}\n");
        KZem file;
        file.Zem7Support(true);
        ASSERT_TRUE(file.ProjectOpen(path.c_str(), nullptr));
        file.SetEmbedded(c.embedded);
        native::ReadSummaryOfMainSection(file, *options, reader);
        ASSERT_EQ(options->mTakeInfo.GetCount(), 1);
        EXPECT_STREQ(options->mTakeInfo[0]->mDescription, c.comments) << c.name;
        EXPECT_EQ(file.GetLastErrorID(), KZem::eNoError);
    }
}

}  // namespace
}  // namespace zemsdk_vq_infra
