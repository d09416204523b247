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

/// The state that the readers of all versions have, and the steps around a read that don't differ.
class ZEMSDK_API KReaderState : public RecordReadForm {
public:
    KReaderState(KZemSdkManager& manager, KZemImporter* importer, KError& error)
        : mManager(manager), mImporter(importer), mError(error)
    {
    }

    virtual bool FileOpen(const char* fileName) = 0;
    bool FileClose();
    KZemStreamOptionsZemReader* GetReadOptions(KZem* file, bool parseFile);
    // These fill `mOptions` and the import settings.
    /// False when no extension section holds a summary.
    bool ReadSummary();
    /// From the open main section, which is left at its start.
    void CountMainSection();
    /// With its events. It sets and forgets everything under "One read" below.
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
    /// What every operation reads from: the reader's own file, or another one for the time of a call.
    KZem* mFile = nullptr;

    // What opening found.

    bool mParseGlobalSettings = false;
    bool mParseStatistics = false;
    KDefaultRenderResolution mRenderResolution;
    KZemAxisSystem mAxisSystem = KZemAxisSystem::ToviYUp;
    KZemSystemUnit mSystemUnit = KZemSystemUnit::cm;
    std::unique_ptr<KZemStatisticsZem> mStatistics;

    // One read.

    KReadSettings mSettings;
    KZemStreamOptionsZemReader* mOptions = nullptr;
    KZemDocument* mDocument = nullptr;
    /// Null when the document is no scene.
    KZemScene* mScene = nullptr;
    /// In the order of their records.
    std::vector<KZemNode*> mNodes;
    KReadClusters mClusters;
    std::vector<KZemCharacter*> mCharacters;
    KReadCuts mCuts;
    KPropertyTemplateMap mTemplates;
    KExtractedImages mExtractedImages;
    /// Set while the record of a clone is read whose original is missing, until its object is made.
    const KZemOriginalLocation* mMissingOriginal = nullptr;

    /// Keeps what the file has met so far. Worth a call wherever other errors may follow.
    void NoteDamage();
    /// False, with the reader's error set, when the file has met damage on the way.
    bool CheckFileIntegrity(KString& message);

protected:
    // The steps of `FileOpen`.

    void ForgetFindings();
    /// The reader's own file, without an error and not yet open, becomes the one that is read.
    void UseOwnFile();
    /// What the header tells, and what the flags of the opening ask for.
    void ReadAhead(const KZemFileHeaderInfo& header);

    /// Into `mOptions`: from an extension section, or with `parseFile` from the main one.
    virtual bool FillOptions(bool parseFile);

    /// `Read` without its events.
    bool ReadQuietly(KZemDocument& document, KZemStreamOptionsZemReader* options, KZem* file);
    /// The sections; a scene is empty. `mayRead` tells whether the main section is open.
    virtual bool ReadDocument(KZemDocument& document, bool mayRead) = 0;
    /// Empties what the version adds to the state of one read.
    virtual void ForgetRead() = 0;
    void ReadSwitcherSection();

private:
    /// Opens the main section, once options, file and password are right.
    bool BeginRead();

    /// The first damage that the read has met.
    std::optional<KError> mDamage;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
