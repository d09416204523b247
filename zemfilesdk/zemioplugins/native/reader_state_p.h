#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/fileio/file_header_info.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/system_unit.h"
#include "zemfilesdk/zemioplugins/native/deformer_records_p.h"
#include "zemfilesdk/zemioplugins/native/io_settings_p.h"
#include "zemfilesdk/zemioplugins/native/missing_originals_p.h"
#include "zemfilesdk/zemioplugins/native/property_templates_p.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"
#include "zemfilesdk/zemioplugins/native/scene_repairs_p.h"
#include "zemfilesdk/zemioplugins/native/statistics_zem.h"
#include "zemfilesdk/zemioplugins/native/video_records_p.h"

namespace zemsdk_vq_infra {

class KZemCharacter;
class KZemImporter;
class KZemNode;
class KZemScene;

namespace native {

/// The base class of the native readers. It contains the state that all versions need, and the steps of
/// reading a file that are the same in all versions.
class ZEMSDK_API KReaderState : public RecordReadForm {
public:
    KReaderState(KZemSdkManager& manager, KZemImporter* importer, KError& error)
        : mManager(manager), mImporter(importer), mError(error)
    {
    }

    virtual bool FileOpen(const char* fileName) = 0;
    bool FileClose();
    KZemStreamOptionsZemReader* GetReadOptions(KZem* file, bool parseFile);
    // `ReadSummary` and `CountMainSection` store the takes, the scene information and the number of objects
    // in `mOptions` and in the import settings.
    /// Reads the summary in an extension section of the file. Returns false if there is no summary.
    bool ReadSummary();
    /// Fills `mOptions` and the import settings from the main section, for files without a summary. The main
    /// section must be open. Afterwards its first record is the next one to be read.
    void CountMainSection();
    /// Reads the file into the document, and notifies plug-ins before and after that. At the end, all members
    /// under "The state of the current `Read` call" are reset.
    virtual bool Read(KZemDocument& document, KZemStreamOptionsZemReader* options, KZem* file);

    KZemSdkManager& GetManager() const override { return mManager; }
    KError& GetError() const override { return mError; }
    const KReadSettings& GetSettings() const override { return mSettings; }
    void NoteCuts(KZemCameraSwitcher& switcher, KCameraCuts cuts) override;
    KZem& ReadFrom(KZem& file) override { return *std::exchange(mFile, &file); }

    KZemSdkManager& mManager;
    KZemImporter* const mImporter;
    KError& mError;

    std::unique_ptr<KZem> mOwnFile;
    /// The file that all functions read from. This is `mOwnFile`, except during calls that get a file from
    /// their caller.
    KZem* mFile = nullptr;

    // What to read when a file is opened, and the results.

    bool mParseGlobalSettings = false;
    bool mParseStatistics = false;
    KDefaultRenderResolution mRenderResolution;
    KZemAxisSystem mAxisSystem = KZemAxisSystem::ToviYUp;
    KZemSystemUnit mSystemUnit = KZemSystemUnit::cm;
    std::unique_ptr<KZemStatisticsZem> mStatistics;

    // The state of the current `Read` call.

    KReadSettings mSettings;
    KZemStreamOptionsZemReader* mOptions = nullptr;
    KZemDocument* mDocument = nullptr;
    /// The document as a scene. Null if the document isn't a scene.
    KZemScene* mScene = nullptr;
    /// All nodes that have been read, in the order of their records.
    std::vector<KZemNode*> mNodes;
    KReadClusters mClusters;
    std::vector<KZemCharacter*> mCharacters;
    KReadCuts mCuts;
    KPropertyTemplateMap mTemplates;
    KExtractedImages mExtractedImages;
    /// The location of a missing original. Set while the record of its reference clone is read, until the
    /// clone has been created.
    const KZemOriginalLocation* mMissingOriginal = nullptr;

    /// Checks whether the file has reported damage, and remembers the first such error. Call this function
    /// before steps that can replace the last error of the file.
    void NoteDamage();
    /// Returns false and sets the reader's error if the file turned out to be damaged. Adds warnings about
    /// content that may be missing to `message`.
    bool CheckFileIntegrity(KString& message);

protected:
    // Steps of `FileOpen`.

    void ForgetFindings();
    /// Makes `mOwnFile` the current file and clears its error. Creates the engine object if necessary, but
    /// doesn't open a file.
    void UseOwnFile();
    /// Reads what hosts can query before the import: the render resolution, and optionally the axis system,
    /// the unit and the statistics.
    void ReadAhead(const KZemFileHeaderInfo& header);

    /// Fills `mOptions` from the summary of the file. If there is no summary, fills them from the main
    /// section, but only if `parseFile` is true. Returns false if the options couldn't be filled.
    virtual bool FillOptions(bool parseFile);

    /// Reads the file into the document without notifying plug-ins.
    bool ReadQuietly(KZemDocument& document, KZemStreamOptionsZemReader* options, KZem* file);
    /// Reads the sections of the file into the document. A scene has already been cleared. `mayRead` is false
    /// if the file couldn't be opened for reading or its password is wrong.
    virtual bool ReadDocument(KZemDocument& document, bool mayRead) = 0;
    /// Resets the members of the derived class that are valid only during a `Read` call.
    virtual void ForgetRead() = 0;
    void ReadSwitcherSection();

private:
    /// Opens the main section. Returns false and sets the error if the options or the file are missing, the
    /// section can't be opened, or the password is wrong.
    bool BeginRead();

    /// The first error that showed damage of the file.
    std::optional<KError> mDamage;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
