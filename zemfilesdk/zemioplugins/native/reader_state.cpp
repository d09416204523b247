#include "zemfilesdk/zemioplugins/native/reader_state_p.h"

#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/core/object_watch_p.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/io/opening_take_p.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/scene/global_camera_settings.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/node_records_p.h"
#include "zemfilesdk/zemioplugins/native/object_creation_p.h"
#include "zemfilesdk/zemioplugins/native/on_exit_p.h"
#include "zemfilesdk/zemioplugins/native/reading_steps_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/summary_records_p.h"

namespace zemsdk_vq_infra::native {

// Opening and closing.

void KReaderState::ForgetFindings()
{
    mRenderResolution.Reset();
    mAxisSystem = KZemAxisSystem::ToviYUp;
    mSystemUnit = KZemSystemUnit::cm;
    mStatistics.reset();
}

void KReaderState::UseOwnFile()
{
    if (!mOwnFile) mOwnFile = std::make_unique<KZem>();
    mFile = mOwnFile.get();
    mFile->GetError().ClearLastError();
}

void KReaderState::ReadAhead(const KZemFileHeaderInfo& header)
{
    const KDefaultRenderResolution& resolution = header.mDefaultRenderResolution;
    // If `mValid` is false, the other values can still be those of a file that was opened earlier.
    if (resolution.mValid && resolution.mResolutionW != 0.0 && resolution.mResolutionH != 0.0 &&
        resolution.mResolutionMode != "")
        mRenderResolution = resolution;

    if (mParseStatistics) mStatistics = std::make_unique<KZemStatisticsZem>();
    if ((mParseGlobalSettings || mParseStatistics) && mFile->ProjectOpenMainSection()) {
        if (mParseGlobalSettings) PreReadGlobalSettings(*mFile, mAxisSystem, mSystemUnit, *this);
        if (mParseStatistics) PreReadStatistics(*mFile, *mStatistics);
        mFile->ProjectCloseSection();
    }
}

bool KReaderState::FileClose()
{
    mFile = nullptr;
    return CloseReadFile(std::move(mOwnFile), mError);
}

// Options.

KZemStreamOptionsZemReader* KReaderState::GetReadOptions(KZem* file, bool parseFile)
{
    if (!file && !mOwnFile) {
        mError.SetLastErrorID(KZemReader::eFileNotOpened);
        return nullptr;
    }
    KZemStreamOptionsZemReader* options = KZemStreamOptionsZemReader::Create(&mManager, "");
    if (!options) return nullptr;

    const KOnExit forget([this] {
        mFile = mOwnFile.get();
        mOptions = nullptr;
    });
    mFile = file ? file : mOwnFile.get();
    mOptions = options;
    if (FillOptions(parseFile)) return options;
    options->Destroy();
    return nullptr;
}

bool KReaderState::FillOptions(bool parseFile)
{
    // An earlier `Read` call can have left the main section of `mOwnFile` open. Close it, because the summary
    // is in another section. Don't close a section that the caller has opened.
    if (mFile == mOwnFile.get() && mFile->ProjectGetCurrentSection() != kNoSection)
        mFile->ProjectCloseSection();
    const bool wasOpen = mFile->ProjectGetCurrentSection() != kNoSection;
    if (!wasOpen && ReadSummary()) return true;
    if (!parseFile) return false;
    if (!wasOpen && !mFile->ProjectOpenMainSection()) {
        ReportReadError(*mFile, mError);
        return false;
    }
    CountMainSection();
    if (!wasOpen) mFile->ProjectCloseSection();
    return true;
}

bool KReaderState::ReadSummary()
{
    return native::ReadSummary(*mFile, *mOptions, *this);
}

void KReaderState::CountMainSection()
{
    ReadSummaryOfMainSection(*mFile, *mOptions, *this);
}

// Reading.

bool KReaderState::Read(KZemDocument& document, KZemStreamOptionsZemReader* options, KZem* file)
{
    // The import options contain the take that the host has chosen. Apply this choice before notifying
    // plug-ins: they can open other files, which overwrites the option.
    if (options) KZemApplyChosenTake(*options);
    KZemSdkManager& manager = *document.GetZemSdkManager();
    const KZemObjectWatch watch(document);
    manager.EmitPluginsEvent(KZemEventPreImport(&document));
    if (!watch.IsAlive()) {
        mError.SetLastErrorID(KZemReader::eInvalidDocumentHandle);
        return false;
    }
    const bool isRead = ReadWithoutEvents(document, options, file);
    if (isRead) manager.EmitPluginsEvent(KZemEventPostImport(&document));
    return isRead;
}

bool KReaderState::ReadWithoutEvents(KZemDocument& document, KZemStreamOptionsZemReader* options, KZem* file)
{
    if (options && file && file->ProjectGetCurrentSectionMode() == KZem::eSectionWriting) {
        // Return before the document is cleared, because the caller may be writing this document to the file.
        mError.SetLastError(KZemReader::eFileNotOpened, "The file is open for writing");
        return false;
    }
    if (options) KZemApplyChosenTake(*options);
    mFile = options && file ? file : mOwnFile.get();
    const KZemXRefManager* previousXRefManager = mFile ? mFile->ProjectGetXRefManager() : nullptr;
    const KOnExit forget([this, previousXRefManager] {
        if (mFile) mFile->ProjectSetXRefManager(previousXRefManager);
        mFile = mOwnFile.get();
        mSettings = {};
        mOptions = nullptr;
        mDocument = mScene = nullptr;
        mNodes.clear();
        mClusters.clear();
        mCharacters.clear();
        mCuts.clear();
        mExtractedImages = {};
        mTemplates.Clear();
        mDamage.reset();
        ForgetRead();
    });
    if (mFile) mFile->ProjectSetXRefManager(&mManager.GetXRefManager());
    platform::FileStatus status{};
    if (mFile == mOwnFile.get() && mImporter) platform::GetStatus(mImporter->GetFileName().Buffer(), status);
    const KRigBudget rigs(status.size);
    mOptions = options;
    mDocument = &document;
    mScene = KZemCheckedCast<KZemScene>(&document);

    const bool mayRead = BeginRead();
    if (mScene) {
        const KZemDocumentPaths documentPaths = KZemGetDocumentPaths(*mScene);
        mScene->Clear();
        // Set the path of the file first, because the objects in it can contain paths that are relative to
        // the file.
        if (documentPaths.mNextSource)
            KZemSetSource(*mScene, *documentPaths.mNextSource);
        else
            KZemSetDocumentPaths(
                *mScene, {KString(), documentPaths.mSrcDocumentUrl, KString(), documentPaths.mIsInMemory});
    }
    return ReadDocument(document, mayRead);
}

bool KReaderState::BeginRead()
{
    if (!mOptions || !mFile) {
        mError.SetLastErrorID(mOptions ? KZemReader::eFileNotOpened : KZemReader::eStreamOptionsNotSet);
        return false;
    }
    return BeginReadingSections(*mFile, mFile == mOwnFile.get(), mError);
}

void KReaderState::NoteDamage()
{
    // Copy the error, because the file keeps only its last one, and later errors can be of other kinds.
    const KZem::EError id = mFile->GetLastErrorID();
    if (!mDamage && (id == KZem::eFileCorrupted || id == KZem::eReadError)) mDamage = mFile->GetError();
}

bool KReaderState::CheckFileIntegrity(KString& message)
{
    if (mDamage) mFile->GetError() = *mDamage;
    return CheckReadFile(*mFile, mFile == mOwnFile.get(), mError, message);
}

void KReaderState::NoteCuts(KZemCameraSwitcher& switcher, KCameraCuts cuts)
{
    mCuts.emplace_back(&switcher, std::move(cuts));
}

void KReaderState::ReadSwitcherSection()
{
    KZemCameraSwitcher* switcher = mScene->GetGlobalCameraSettings().GetCameraSwitcher();
    if (!switcher) return;
    if (const KReadBlock section{*mFile, "Switcher"}) ReadCameraSwitcher(*mFile, *switcher);
    mFile->FieldReadResetPosition();
}

}  // namespace zemsdk_vq_infra::native
