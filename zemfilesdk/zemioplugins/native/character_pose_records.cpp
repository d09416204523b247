#include "zemfilesdk/zemioplugins/native/character_pose_records_p.h"

#include <cstring>
#include <memory>
#include <new>

#include "zemfilesdk/attributes/character_pose.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/memory_guard_p.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/io/writer.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/switched_settings_p.h"

namespace zemsdk_vq_infra::native {

namespace {

/// A pose is made of nodes and a character: nothing else of the scene is stored.
const KSwitchedSettings::KValues kExportSettings = {
    {"Export|AdvOptGrp|Zem|Model", false},     {"Export|AdvOptGrp|Zem|Material", false},
    {"Export|AdvOptGrp|Zem|Texture", false},   {"Export|AdvOptGrp|Zem|Shape", false},
    {"Export|AdvOptGrp|Zem|Gobo", false},      {"Export|AdvOptGrp|Zem|Pivot", false},
    {"Export|AdvOptGrp|Zem|Animation", false}, {"Export|AdvOptGrp|Zem|Global_Settings", false},
    {"Export|AdvOptGrp|Zem|EMBEDDED", false},
};
const KSwitchedSettings::KValues kImportSettings = {
    {"Import|AdvOptGrp|FileFormat|Zem|Model", false},
    {"Import|AdvOptGrp|FileFormat|Zem|Material", false},
    {"Import|AdvOptGrp|FileFormat|Zem|Texture", false},
    {"Import|AdvOptGrp|FileFormat|Zem|Shape", false},
    {"Import|AdvOptGrp|FileFormat|Zem|Gobo", false},
    {"Import|AdvOptGrp|FileFormat|Zem|Pivot", false},
    {"Import|AdvOptGrp|FileFormat|Zem|Animation", false},
    {"Import|AdvOptGrp|FileFormat|Zem|Global_Settings", false},
    // The caller has decided that the pose is wanted, and it is nothing without its character.
    {"Import|AdvOptGrp|FileFormat|Zem|Character", true},
};

/// What the file has met before stays its last error.
class KKeptError {
public:
    explicit KKeptError(KZem& file) : mFile(file), mFormer(file.GetError()) {}
    KKeptError(const KKeptError&) = delete;
    KKeptError& operator=(const KKeptError&) = delete;
    ~KKeptError()
    {
        if (mFormer.GetLastErrorID() != KZem::eNoError) mFile.GetError() = mFormer;
    }

private:
    KZem& mFile;
    const KError mFormer;
};

/// Tells the file which layout the open block has.
class KLayoutMark {
public:
    KLayoutMark(KZem& file, bool isBeforeVersion6) : mFile(file), mFormer(file.IsBeforeVersion6())
    {
        mFile.SetIsBeforeVersion6(isBeforeVersion6);
    }
    KLayoutMark(const KLayoutMark&) = delete;
    KLayoutMark& operator=(const KLayoutMark&) = delete;
    ~KLayoutMark() { mFile.SetIsBeforeVersion6(mFormer); }

private:
    KZem& mFile;
    const bool mFormer;
};

struct KDestroyer {
    void operator()(KZemObject* object) const { object->Destroy(); }
};

/// An object for the time of a call.
template <class T>
std::unique_ptr<T, KDestroyer> MakeHelper(const RecordForm& form)
{
    return std::unique_ptr<T, KDestroyer>(T::Create(&form.GetManager(), ""));
}

}  // namespace

bool ReadCharacterPoseScene(KZem& file, KZemCharacterPose& pose, RecordReadForm& form)
{
    // Options that come from the file would replace the import settings that tell of the whole scene, such as
    // its current take.
    const auto options = MakeHelper<KZemStreamOptionsZemReader>(form);
    const auto importer = MakeHelper<KZemImporter>(form);
    KZemScene* scene = pose.GetPoseScene();
    if (!options || !importer || !scene) return false;

    const KSwitchedSettings settings(kImportSettings);
    const KKeptError error(file);
    const KLayoutMark mark(file, file.FieldGetInstanceCount("Definitions") == 0);
    if (importer->Import(scene, options.get(), &file)) return true;
    // The file around it would count as read.
    if (std::strcmp(importer->GetLastErrorString(), kZemOutOfMemory) == 0) throw std::bad_alloc();
    return false;
}

void WriteCharacterPoseScene(KZem& file, KZemCharacterPose& pose, RecordWriteForm& form)
{
    const auto options = MakeHelper<KZemStreamOptionsZemWriter>(form);
    const auto exporter = MakeHelper<KZemExporter>(form);
    KZemScene* scene = pose.GetPoseScene();
    if (!options || !exporter || !scene) return;

    const KSwitchedSettings settings(kExportSettings);
    const KLayoutMark mark(file, true);
    if (!exporter->Export(scene, options.get(), &file))
        form.GetError().SetLastError(KZemWriter::eUnidentifiedError, exporter->GetLastErrorString());
}

bool ReadCharacterPose(KZem& file, KZemCharacterPose& pose, RecordReadForm& form)
{
    form.ReadProperties(pose);
    const KReadBlock block(file, "PoseScene");
    return block && ReadCharacterPoseScene(file, pose, form);
}

void WriteCharacterPose(KZem& file, KZemCharacterPose& pose, RecordWriteForm& form)
{
    const KWriteBlock block(file, "PoseScene");
    WriteCharacterPoseScene(file, pose, form);
}

}  // namespace zemsdk_vq_infra::native
