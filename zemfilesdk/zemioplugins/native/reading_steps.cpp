#include "zemfilesdk/zemioplugins/native/reading_steps_p.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>

#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/base/set.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/scene/global_camera_settings.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/settings_records_p.h"
#include "zemfilesdk/zemioplugins/native/statistics_zem.h"

namespace zemsdk_vq_infra::native {

void ReportReadError(const KZem& file, KError& error)
{
    // The error ids of `KZem` in this range have the same meaning in `KZemReader`.
    const int id = file.GetLastErrorID();
    const bool isShared = id >= KZem::eFileCorrupted && id <= KZem::eFileNotCreated;
    const char* text = file.GetLastErrorString();
    error.SetLastError(isShared ? id : KZemReader::eFileEngineError,
                       *text ? text : error.GetErrorString(KZemReader::eUnidentifiedError));
}

bool CloseReadFile(std::unique_ptr<KZem> file, KError& error)
{
    if (!file) {
        error.SetLastErrorID(KZemReader::eFileNotOpened);
        return false;
    }
    if (file->ProjectClose()) return true;
    const bool wasOpen = file->GetLastErrorID() != KZem::eFileNotOpened;
    error.SetLastError(wasOpen ? KZemReader::eFileEngineError : KZemReader::eFileNotOpened,
                       file->GetLastErrorString());
    return false;
}

void PreReadGlobalSettings(KZem& file, KZemAxisSystem& axisSystem, KZemSystemUnit& unit, RecordReadForm& form)
{
    const KReadBlock section(file, "Objects");
    if (!section) return;
    const KReadBlock record(file, "GlobalSettings");
    KZemGlobalSettings* settings =
        record ? KZemGlobalSettings::Create(&form.GetManager(), "TempGlobalSettings") : nullptr;
    if (!settings) return;
    ReadGlobalSettings(file, *settings, form);
    axisSystem = settings->GetAxisSystem();
    unit = settings->GetSystemUnit();
    settings->Destroy();
}

void PreReadStatistics(KZem& file, KZemStatisticsZem& statistics)
{
    const KReadBlock section(file, "Definitions");
    if (!section) return;
    while (const KReadRecord objectType{file, "ObjectType"}) {
        KString typeName = file.FieldReadS();
        if (const KReadBlock block{file}) statistics.AddItem(typeName, file.FieldReadI("Count", 0));
    }
}

bool BeginReadingSections(KZem& file, bool isOwn, KError& error)
{
    // Clear errors of earlier calls, because the last error of the file later shows whether this import has
    // failed.
    file.GetError().ClearLastError();
    if (file.ProjectGetCurrentSection() == kNoSection) {
        if (!file.ProjectOpenMainSection()) {
            ReportReadError(file, error);
            return false;
        }
    } else if (isOwn) {
        file.FieldReadResetPosition();
    }

    if (isOwn && file.IsPasswordProtected() &&
        !file.CheckPassword(
            KZemIOSettings::IOSettingsRef().GetStringProp("Import|AdvOptGrp|FileFormat|Zem|Password", ""))) {
        error.SetLastErrorID(KZemReader::eWrongPassword);
        return false;
    }
    return true;
}

void ReadSettingsSection(KZem& file, KZemScene& scene, RecordReadForm& form, KString& message)
{
    ReadSettingsLeniently(file, message, [&] { ReadVersion5Settings(file, scene, form); });
}

void ReadSettingsLeniently(KZem& file, KString& message, const std::function<void()>& read)
{
    const KError before = file.GetError();
    file.GetError().ClearLastError();
    read();
    if (file.GetLastErrorID() != KZem::eNoError) {
        message += "The light, time and camera settings of the file are damaged.\n";
    }
    file.GetError() = before;
}

void AdoptViewerCameras(KZemScene& scene, const std::vector<KZemNode*>& nodes, const KReadCuts& cuts,
                        const std::function<void(const KZemObject*)>& forget)
{
    std::unordered_set<const KZemNodeAttribute*> additionalSwitchers;
    for (const auto& [switcher, read] : cuts) {
        if (!read.mIsOfScene) additionalSwitchers.insert(switcher.Get());
    }
    // Add only nodes with cameras or camera switchers. The set is a sorted array, so each insertion moves
    // other entries. Adding all nodes of a large scene would be slow.
    KCharPtrSet nodesByName;
    for (KZemNode* node : nodes) {
        const KZemCameraSwitcher* switcher = node->GetCameraSwitcher();
        if (node->GetCamera() || (switcher && additionalSwitchers.count(switcher) == 0))
            nodesByName.Add(node->GetName(), reinterpret_cast<size_t>(node));
    }

    KZemGlobalCameraSettings& settings = scene.GetGlobalCameraSettings();
    KZemCameraSwitcher* last = nullptr;
    for (int i = 0; i < nodesByName.GetCount(); ++i) {
        const auto* node = reinterpret_cast<const KZemNode*>(nodesByName.GetFromIndex(i));
        if (const KZemCamera* camera = node->GetCamera()) {
            settings.CopyProducerCamera(node->GetNameWithoutNameSpacePrefix(), camera);
        }
        if (node->GetCameraSwitcher()) last = node->GetCameraSwitcher();
    }

    // If the file contains several switchers, pass only the last one to the settings: each call of
    // `SetCameraSwitcher` destroys the node of the previous switcher.
    const KZemCameraSwitcher* previous = settings.GetCameraSwitcher();
    if (!last || last == previous) return;
    if (previous) {
        forget(previous->GetNode());
        forget(previous);
    }
    settings.SetCameraSwitcher(last);
}

/// Whether `name` is a damaged form of `whole`: they differ in exactly one bit, as after a disk error. Upper
/// and lower case also differ in one bit, but don't count as damage.
static bool IsDamagedName(std::string_view name, std::string_view whole)
{
    if (name.size() != whole.size()) return false;
    const auto [found, expected] = std::mismatch(name.begin(), name.end(), whole.begin());
    if (found == name.end() || KToLower(*found) == KToLower(*expected)) return false;
    const auto difference = static_cast<unsigned char>(*found ^ *expected);
    return (difference & (difference - 1)) == 0 && std::equal(found + 1, name.end(), expected + 1);
}

template <size_t COUNT>
static bool IsDamagedName(std::string_view name, const char* const (&names)[COUNT])
{
    return std::any_of(std::begin(names), std::end(names),
                       [&](const char* whole) { return IsDamagedName(name, whole); });
}

/// Whether the open block or section contains a record with a damaged name, which differs from one of `names`
/// in a single bit. Readers skip such records, because they don't recognize the names.
template <size_t COUNT>
static bool HasDamagedName(const KZem& file, const char* const (&names)[COUNT])
{
    for (int i = 0; i < file.FieldGetCount(); ++i)
        if (IsDamagedName(file.FieldGetName(i), names)) return true;
    return false;
}

void CheckObjectTypes(KZem& file, const std::vector<KString>& typeNames)
{
    // The types of the main parts of a scene. If objects of these types are skipped, the scene is incomplete.
    constexpr const char* kMainTypes[] = {
        "Model", "NodeAttribute", "Geometry",       "Material",       "Texture",        "Video",
        "Pose",  "Deformer",      "AnimationStack", "AnimationLayer", "AnimationCurve", "AnimationCurveNode",
        "Cache", "Constraint"};
    const auto isDamaged = [&](const KString& name) { return IsDamagedName(name.Buffer(), kMainTypes); };
    if (std::any_of(typeNames.begin(), typeNames.end(), isDamaged) || HasDamagedName(file, kMainTypes))
        file.GetError().SetLastErrorID(KZem::eFileCorrupted);
}

/// Whether the file has lost objects. This is the case if the section "Objects" is missing although
/// "Definitions" lists objects, or if a record in "Definitions" has a damaged name.
static bool LacksObjects(KZem& file)
{
    const bool hasObjects = file.FieldGetInstanceCount("Objects") > 0;
    // Go back to the start. Otherwise "Definitions" wouldn't be found, because this section has already been
    // read.
    file.FieldReadResetPosition();
    const KReadBlock definitions(file, "Definitions");
    if (!definitions) return false;
    return hasObjects ? HasDamagedName(file, {"ObjectType"}) : file.FieldReadI("Count", 0) > 0;
}

/// The names of the sections that a document can contain, in all versions of the format.
constexpr const char* kSections[] = {"Document",    "Documents", "References",  "Definitions", "Objects",
                                     "Connections", "Takes",     "Version5",    "Model",       "Material",
                                     "Texture",     "Media",     "Switcher",    "Constraints", "Settings",
                                     "Character",   "Pose",      "GoboManager", "SceneInfo"};

/// Whether the file contains records besides its header, but none of the sections of a document.
static bool HasOnlyForeignRecords(const KZem& file)
{
    constexpr const char* kHeading[] = {"ZEMHeaderExtension", "FileId", "CreationTime", "Creator"};
    int foreignCount = file.FieldGetCount();
    for (const char* name : kHeading) foreignCount -= file.FieldGetInstanceCount(name);
    return foreignCount > 0 &&
           std::none_of(std::begin(kSections), std::end(kSections),
                        [&](const char* name) { return file.FieldGetInstanceCount(name) > 0; });
}

bool CheckReadFile(KZem& file, bool isOwn, KError& error, KString& message)
{
    // ASCII files have no end mark. If such a file was cut off between two sections, it looks intact, so the
    // checks below look for missing sections.
    const bool isText = isOwn && !file.IsBinary();
    // An ASCII file without any record was cut off in its header.
    const bool isCut = (isText && file.FieldGetCount() == 0) ||
                       (isOwn && (HasDamagedName(file, kSections) || LacksObjects(file)));
    if (isCut || file.ProjectIsSectionDamaged()) {
        error.SetLastErrorID(KZemReader::eFileCorrupted);
        return false;
    }
    // Hosts can store a scene inside a record of their own file, where only they can find it. Report an error
    // for such a file instead of importing an empty scene.
    if (isOwn && HasOnlyForeignRecords(file)) {
        error.SetLastError(KZemReader::eFileCorrupted,
                           "The file has no scene of its own, only data of the program that wrote it.");
        return false;
    }
    if (isText && !file.IsBeforeVersion6() && file.FieldGetInstanceCount("Connections") == 0)
        message += "The file has no connections between its objects. It may have been cut off.\n";
    const KZem::EError id = file.GetLastErrorID();
    // Report that media couldn't be extracted, but don't fail, because the scene itself is complete.
    if (id == KZem::eOutOfDiskSpace && error.GetLastErrorID() == KZemReader::eNoError)
        error.SetLastError(KZemReader::eFileNotCreated, file.GetLastErrorString());
    if (id != KZem::eFileCorrupted && id != KZem::eReadError) return true;
    error.SetLastError(KZemReader::eFileCorrupted, file.GetLastErrorString());
    return false;
}

}  // namespace zemsdk_vq_infra::native
