#include <cstring>
#include <vector>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/opening_take_p.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/io_settings_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/scene_info_records_p.h"
#include "zemfilesdk/zemioplugins/native/summary_records_p.h"
#include "zemfilesdk/zemioplugins/native/take_files_p.h"
#include "zemfilesdk/zemioplugins/native/take_records_p.h"
#include "zemfilesdk/zemioplugins/native/thumbnail_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kSummaryVersion = 101;
constexpr int kFirstVersionWithSceneInfo = 101;
constexpr int kTakesVersion = 101;

constexpr const char* kCharacterClass = "KZemCharacter";

constexpr const char* kImportTemplate = "Import|AdvOptGrp|FileFormat|Zem|Template";
constexpr const char* kImportPasswordEnable = "Import|AdvOptGrp|FileFormat|Zem|Password_Enable";
constexpr const char* kImportModelCount = "Import|AdvOptGrp|FileFormat|Zem|Model_Count";
constexpr const char* kImportDeviceCount = "Import|AdvOptGrp|FileFormat|Zem|Device_Count";

/// The records of the block "ContentCount", and the import options in which hosts find their values.
constexpr struct {
    const char* mName;
    const char* mSetting;
} kCounts[] = {
    {"Model", kImportModelCount},
    {"Device", kImportDeviceCount},
    {"Character", "Import|AdvOptGrp|FileFormat|Zem|Character_Count"},
    {"Actor", "Import|AdvOptGrp|FileFormat|Zem|Actor_Count"},
    {"Constraint", "Import|AdvOptGrp|FileFormat|Zem|Constraint_Count"},
    {"Media", "Import|AdvOptGrp|FileFormat|Zem|Media_Count"},
};

KZemIOSettings& Settings()
{
    return KZemIOSettings::IOSettingsRef();
}

/// Whether a node with this name marks its scene as a template.
bool MarksTemplate(const char* nodeName)
{
    return std::strcmp(KZemObject::RemovePrefix(nodeName), "~zemexport~") == 0;
}

// Writing.

struct KSummary {
    bool mIsTemplate = false;
    bool mHasPassword = false;
    int mCounts[std::size(kCounts)] = {};
    KZemDocumentInfo* mInfo = nullptr;
    KString mCurrentTake;
    std::vector<KZemTakeInfo*> mTakes;
};

bool IsTemplate(const KZemScene& scene)
{
    for (int i = 0, count = scene.GetNodeCount(); i < count; ++i) {
        const KZemNode* node = scene.GetNode(i);
        if (node && MarksTemplate(node->GetName())) return true;
    }
    return false;
}

/// Writes the record "Summary". If `form` is null, the record has no property blocks.
void WriteSummaryRecord(KZem& file, const KSummary& summary, RecordWriteForm* form)
{
    const KWriteBlock block(file, "Summary");
    file.FieldWriteI("Version", kSummaryVersion);
    file.FieldWriteB("Template", summary.mIsTemplate);
    file.FieldWriteB("PasswordProtection", summary.mHasPassword);
    {
        const KWriteBlock counts(file, "ContentCount");
        file.FieldWriteS("Version", "100");
        for (size_t i = 0; i < std::size(kCounts); ++i)
            file.FieldWriteI(kCounts[i].mName, summary.mCounts[i]);
    }
    if (summary.mInfo) WriteSceneInfo(file, *summary.mInfo, form);

    const KWriteBlock list(file, "Takes");
    file.FieldWriteI("Version", kTakesVersion);
    file.FieldWriteS("Current", summary.mCurrentTake);
    for (const KZemTakeInfo* take : summary.mTakes) {
        const KWriteRecord record(file, "Take");
        file.FieldWriteS(take->mName);
        const KWriteBlock description(file);
        if (!take->mDescription.IsEmpty()) file.FieldWriteS("Comments", take->mDescription);
        file.FieldWriteTS("LocalTime", take->mLocalTimeSpan);
        file.FieldWriteTS("ReferenceTime", take->mReferenceTimeSpan);
        WriteEmbeddedThumbnail(file, take->GetTakeThumbnail(), form);
    }
}

/// Writes the summary of the scene to a new extension section. Counts the objects of the class
/// `constraintClass` as constraints.
bool WriteSceneSummary(KZem& file, KZemScene& scene, int mediaCount, const char* constraintClass,
                       const KWriteSettings& settings, KZemDocumentInfo* info, RecordWriteForm* form,
                       const std::vector<KZemTakeInfo*>* takes = nullptr)
{
    if (!file.ProjectCreateExtensionSection(false)) return false;
    const bool isTemplate = IsTemplate(scene);
    Settings().SetBoolProp("Export|AdvOptGrp|Zem|Template", isTemplate);
    const auto countMembers = [&scene](const char* className) {
        return scene.GetSrcObjectCount(scene.GetZemSdkManager()->FindClass(className));
    };
    const KZemNode* root = scene.GetRootNode();
    const std::vector<KZemTakeInfo*> written = takes ? *takes : ListWrittenTakes(scene);
    const KSummary summary = {isTemplate,
                              !settings.mPassword.IsEmpty(),
                              {root ? root->GetChildCount(true) : 0, 0, countMembers(kCharacterClass), 0,
                               countMembers(constraintClass), mediaCount},
                              info,
                              GetOpeningTake(scene, written),
                              written};
    WriteSummaryRecord(file, summary, form);
    return file.ProjectCloseSection();
}

// Reading.

void ReadTakeDescription(KZem& file, KZemTakeInfo& take)
{
    take.mDescription = file.FieldReadS("Comments", "");
    take.mLocalTimeSpan = file.FieldReadTS("LocalTime");
    take.mReferenceTimeSpan = file.FieldReadTS("ReferenceTime");
}

/// Reads the description of a take from the open record "Take".
void ReadTake(KZem& file, KZemTakeInfo& take, RecordReadForm& form, KTakeFiles& takeFiles)
{
    take.mImportName = take.mName = file.FieldReadS();
    const KReadBlock block(file);
    if (!block) return;
    if (const KReadRecord record{file, "FileName"}) {
        KZem takeFile;
        const bool isApart = takeFiles.Open(file, file.FieldReadS(), takeFile);
        if (isApart) ReadTakeDescription(takeFile, take);
        if (isApart || !file.IsEmbedded()) return;
    }
    ReadTakeDescription(file, take);
    take.SetTakeThumbnail(ReadEmbeddedThumbnail(file, form));
}

/// Reads the flags and the number of objects from the open block of the record "Summary".
void ReadContent(KZem& file, KSummary& summary)
{
    summary.mIsTemplate = file.FieldReadB("Template", false);
    summary.mHasPassword = file.FieldReadB("PasswordProtection", false);
    const KReadBlock counts(file, "ContentCount");
    for (size_t i = 0; counts && i < std::size(kCounts); ++i)
        summary.mCounts[i] = file.FieldReadI(kCounts[i].mName, 0);
}

/// Reads the summary in the open section. Returns false if the section has no summary.
bool ReadSummaryRecord(KZem& file, KZemStreamOptionsZemReader& options, RecordReadForm& form)
{
    const KReadRecord record(file, "Summary");
    if (!record) return false;
    const KReadBlock block(file);
    if (!block) return true;

    const int version = file.FieldReadI("Version", 100);
    KSummary summary;
    ReadContent(file, summary);
    Settings().SetBoolProp(kImportTemplate, summary.mIsTemplate);
    Settings().SetBoolProp(kImportPasswordEnable, summary.mHasPassword);
    for (size_t i = 0; i < std::size(kCounts); ++i)
        Settings().SetIntProp(kCounts[i].mSetting, summary.mCounts[i]);
    if (version >= kFirstVersionWithSceneInfo) options.SetDocumentInfo(ReadSceneInfoRecord(file, form));
    ReadTakesSummary(file, options, form);
    return true;
}

/// Opens each extension section, starting with the last one, and calls `read` until it returns true. Returns
/// the index of the section in which this happened, or -1.
template <class Read>
int FindSection(KZem& file, Read read)
{
    for (int i = file.ProjectGetExtensionSectionCount() - 1; i >= 0; --i) {
        if (!file.ProjectOpenExtensionSection(i)) continue;
        const bool isFound = read();
        file.ProjectCloseSection();
        if (isFound) return i;
    }
    return -1;
}

bool HasTemplateModel(KZem& file)
{
    while (const KReadRecord record{file, "Model"}) {
        if (MarksTemplate(file.FieldReadS())) return true;
    }
    return false;
}

}  // namespace

bool WriteSummary(KZem& file, KZemScene& scene, int mediaCount, RecordWriteForm& form, KZemDocumentInfo* info,
                  const std::vector<KZemTakeInfo*>* takes)
{
    return WriteSceneSummary(file, scene, mediaCount, "KZemConstraint", form.GetSettings(), info, &form,
                             takes);
}

bool WritePlainSummary(KZem& file, KZemScene& scene, int mediaCount, const KWriteSettings& settings,
                       KZemDocumentInfo* info)
{
    return WriteSceneSummary(file, scene, mediaCount, kCharacterClass, settings, info, nullptr);
}

bool WriteSummary(KZem& file, const KZemStreamOptionsZemReader& options, bool overwriteLast)
{
    // Read the existing summary again. Its values are also in the import settings, but another thread could
    // have replaced them with those of its own file.
    KSummary summary;
    FindSection(file, [&] {
        const KReadRecord record(file, "Summary");
        if (!record) return false;
        const KReadBlock block(file);
        if (block) ReadContent(file, summary);
        return true;
    });
    if (!file.ProjectCreateExtensionSection(overwriteLast)) {
        file.GetError().ClearLastError();
        return false;
    }
    summary.mInfo = options.GetDocumentInfo();
    if (options.mOpeningTake) summary.mCurrentTake = *options.mOpeningTake;
    for (int i = 0; i < options.mTakeInfo.GetCount(); ++i) summary.mTakes.push_back(options.mTakeInfo[i]);
    WriteSummaryRecord(file, summary, nullptr);
    return file.ProjectCloseSection();
}

bool ReadSummary(KZem& file, KZemStreamOptionsZemReader& options, RecordReadForm& form, int* section)
{
    const int found = FindSection(file, [&] { return ReadSummaryRecord(file, options, form); });
    if (found >= 0 && section) *section = found;
    return found >= 0;
}

void ReadSummaryOfMainSection(KZem& file, KZemStreamOptionsZemReader& options, RecordReadForm& form)
{
    file.FieldReadResetPosition();
    // Reset all counts, because the settings still contain those of the previous file, and only some are set
    // below.
    for (const auto& count : kCounts) Settings().SetIntProp(count.mSetting, 0);
    Settings().SetBoolProp(kImportPasswordEnable, file.IsPasswordProtected());
    Settings().SetIntProp(kImportModelCount, file.FieldGetInstanceCount("Model"));
    Settings().SetIntProp(kImportDeviceCount, file.FieldGetInstanceCount("Device"));
    Settings().SetBoolProp(kImportTemplate, HasTemplateModel(file));
    ReadTakesSummary(file, options, form);
    // Version 6 stores the scene information in the section "Objects".
    if (const KReadBlock objects{file, "Objects"}) options.SetDocumentInfo(ReadSceneInfoRecord(file, form));
    file.FieldReadResetPosition();
}

void ReadTakesSummary(KZem& file, KZemStreamOptionsZemReader& options, RecordReadForm& form)
{
    options.SetTakes({});
    KArrayTemplate<KZemTakeInfo*>& takes = options.mTakeInfo;
    KString current;
    bool isListed = false;
    KTakeFiles takeFiles;
    if (const KReadBlock list{file, "Takes"}) {
        current = file.FieldReadS("Current", "");
        while (const KReadRecord record{file, "Take"}) {
            auto take = std::make_unique<KZemTakeInfo>();
            ReadTake(file, *take, form, takeFiles);
            isListed = isListed || take->mName == current;
            takes.Add(take.release());
        }
    }
    if (!isListed) current = takes.GetCount() > 0 ? takes[0]->mName : KString();
    options.mOpeningTake = KZemShowOpeningTake(current);
}

}  // namespace zemsdk_vq_infra::native
