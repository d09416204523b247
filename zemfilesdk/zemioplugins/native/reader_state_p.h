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

/// The base class for the implementations of the native readers. Contains the state and the steps that all
/// versions of the format have in common.
class ZEMSDK_API KReaderState : public RecordReadForm {
public:
    KReaderState(KZemSdkManager& manager, KZemImporter* importer, KError& error)
        : mManager(manager), mImporter(importer), mError(error)
    {
    }

    virtual bool FileOpen(const char* fileName) = 0;
    bool FileClose();
    KZemStreamOptionsZemReader* GetReadOptions(KZem* file, bool parseFile);
    /// Reads the summary of the file into `mOptions` and the import settings. Returns false if the file has
    /// no summary.
    bool ReadSummary();
    /// Fills `mOptions` and the import settings from the main section, for files without a summary. The main
    /// section must be open. Afterwards, reading continues at the first record of this section.
    void CountMainSection();
    /// Reads the file into the document. Plug-ins receive `KZemEventPreImport` before that, and
    /// `KZemEventPostImport` if reading has succeeded. If `file` is null, `mOwnFile` is read.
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
    /// The file that all functions read from. This is `mOwnFile`, except while the reader temporarily reads
    /// another file, such as one that its caller has opened.
    KZem* mFile = nullptr;

    // What to read when a file is opened, and the data that was found.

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
    /// Describes the original of the reference clone that is being read, if this original couldn't be found.
    /// Null as soon as the clone has been created.
    const KZemOriginalLocation* mMissingOriginal = nullptr;

    /// Stores the first error that shows that the file is damaged. Call this function after each step of
    /// reading, because the file keeps only its last error.
    void NoteDamage();
    /// Returns false and sets the reader's error if the file is damaged. Adds a warning to `message` if parts
    /// of the file may be missing.
    bool CheckFileIntegrity(KString& message);

protected:
    // Steps of `FileOpen`.

    void ForgetFindings();
    /// Makes `mOwnFile` the current file and clears its last error. Creates the object if necessary, but
    /// doesn't open a file.
    void UseOwnFile();
    /// Reads what hosts can query before the import: the render resolution, and optionally the axis system,
    /// the unit and the statistics.
    void ReadAhead(const KZemFileHeaderInfo& header);

    /// Fills `mOptions` from the summary of the file. If there is no summary and `parseFile` is true, reads
    /// the main section instead. Returns false if the options couldn't be filled.
    virtual bool FillOptions(bool parseFile);

    /// Works like `Read`, but without `KZemEventPreImport` and `KZemEventPostImport`.
    bool ReadWithoutEvents(KZemDocument& document, KZemStreamOptionsZemReader* options, KZem* file);
    /// Reads the sections of the file into the document. If the document is a scene, it has already been
    /// cleared. If `mayRead` is false, returns false without reading the sections, because the file couldn't
    /// be opened or its password is wrong.
    virtual bool ReadDocument(KZemDocument& document, bool mayRead) = 0;
    /// Resets the members of the derived class that are valid only during a `Read` call.
    virtual void ForgetRead() = 0;
    void ReadSwitcherSection();

private:
    /// Opens the main section. Returns false and sets the error if `mOptions` or `mFile` is null, the section
    /// can't be opened, or the password is wrong.
    bool BeginRead();

    /// The first error that showed that the file is damaged.
    std::optional<KError> mDamage;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
