/*
 * Implements the parts of `KZem` that manage state around a project: resetting it, closing its
 * file, checking its version, and reading or changing its settings. `KZem` is a thin shell that
 * forwards to the `KZemEnginePrivate` it owns, which holds the file, the section state and the
 * error. `ProjectReset` closes the section, then the file, and then clears the rest, because
 * closing a section still needs the open file. Errors and settings survive this, so a failure can
 * still be queried afterwards.
 */
#include "zemfilesdk/fileio/engine.h"

#include <utility>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/fileio/engine_hooks.h"
#include "zemfilesdk/fileio/engine_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kAsciiLineWidth = 120;
constexpr int kAsciiLineWidthZem7 = 256;

/// The maximum size in bytes of a raw value in an ASCII file. The value is written as Base64 text on a single
/// line.
constexpr int kAsciiChunkSize = 762;
// Both chunk sizes are multiples of 3, so a full chunk becomes Base64 without padding: 762 bytes
// give 1016 characters, and 2688 bytes give 3584.
constexpr int kAsciiChunkSizeZem7 = 2688;

// Indexed by `KZem::EError`, so the order must match the enum. `eNoError` is -1 and has no entry.
const char* const kErrorTexts[KZem::eErrorCount] = {
    "File is corrupted",
    "File version is not supported yet",
    "File version is not supported anymore",
    "File not opened",
    "File not created",
    "Directory not created",
    "CRC check failed",
    "Section does not exist",
    "Operation canceled",
    "Count error",
    "Invalid data",
    "No space left on device",
    "Read error",
};

}  // namespace

KZemEngineHooks gZemEngineHooks;

KZemEnginePrivate::KZemEnginePrivate(KZem& engine) : mEngine(engine), mError(kErrorTexts, KZem::eErrorCount)
{
}

KZemEnginePrivate::~KZemEnginePrivate() = default;

// `mFile` doesn't own the file, so it is cleared before the objects that it can point to are
// destroyed.
void KZemEnginePrivate::ReleaseFile()
{
    mFile = nullptr;
    mCipherFile.reset();
    mBaseFile.reset();
}

// Doesn't close the file or report lost data, so call `CloseFile` first, as `ProjectReset` does.
// `mError` and the settings are left alone.
void KZemEnginePrivate::ProjectClear()
{
    mEmbedded = false;
    mBinary = false;
    mSwap = false;
    mEncrypted = false;
    mFileVersion = 6100;
    mOpenMode = eOpenReadOnly;

    ReleaseFile();
    for (KString* text : {&mProjectDirectory, &mProjectName, &mFileName, &mOpenedPath, &mSourceFile,
                          &mPathResult, &mMediaDirectory, &mTemporaryFolder}) {
        text->Empty();
    }
    mEmbeddedNames.Clear();
    mUnpackedFiles.Clear();
    mRoomForMedia = INT64_MAX;
    // Must come before `mKeptMainList` is freed, because it can still rewind that list and it
    // drops `mReadList`.
    ProjectClearSection();
    mSectionPositions.clear();
    mSectionVersions.clear();
    mKeptMainList.reset();
    mHaveLoadedEmbeddedFile = false;
}

void KZemEnginePrivate::ProjectClearSection()
{
    mReadList = nullptr;
    mSectionList.reset();
    // The kept list of the main section outlives the section, so it is rewound here for the next
    // opening. The test needs the old `mCurrentSection`, which the next line overwrites.
    if (mCurrentSection == 0 && mKeptMainList) mKeptMainList->ResetPosition();
    mCurrentSection = -1;
    mSectionMode = KZem::eSectionReading;
    mPasswordProtected = false;
    mStoredPassword.Empty();

    mValueCounter = 0;
    mLevel = 0;
    mLevels[0] = {};
    mContinuationIndent = 0;
    mCurrentColumn = 0;
}

void KZemEnginePrivate::ProjectReset()
{
    if (mCurrentSection >= 0) mEngine.ProjectCloseSection();
    // An earlier error is kept, since it is probably the cause of the failed closing.
    if (!CloseFile() && mError.GetLastErrorID() == KZem::eNoError) Fail(KZem::eOutOfDiskSpace);
    ProjectClear();
    mBaseFile = std::make_unique<KChainedFile>();
    mFile = mBaseFile.get();
}

// Returns false if any step failed, but still runs all of them. Without an open file, only the
// result of detaching `mWindow` is dropped and the function returns true.
bool KZemEnginePrivate::CloseFile()
{
    const bool written = mWindow.Detach();
    if (!mFile || !mFile->IsOpened()) return true;
    // Close the file even if flushing it fails.
    const bool flushed = mFile->Flush();
    uint64_t size = 0;
    // The address has to be fetched while the file is open, but the block is freed only after
    // closing. Clearing `mOwnsBlock` at the same time prevents a second call from freeing it
    // again.
    void* block = std::exchange(mOwnsBlock, false) ? mFile->GetMemoryFileInfo(size) : nullptr;
    const bool closed = mFile->Close();
    ZemSdkFree(block);
    return closed && flushed && written;
}

// Always returns false, so that callers can return its result directly. It records an error only
// if a file is open and no earlier error exists.
bool KZemEnginePrivate::FailUnattached()
{
    if (mError.GetLastErrorID() == KZem::eNoError && mFile && mFile->IsOpened()) {
        Fail(KZem::eInvalidData, "Write field error : Section not open for writing");
    }
    return false;
}

void KZemEnginePrivate::Fail(KZem::EError error, const char* text)
{
    if (text) {
        mError.SetLastError(error, text);
    } else {
        mError.SetLastErrorID(error);
    }
}

bool KZemEnginePrivate::CheckVersion()
{
    // `mFileVersion` is unsigned, so a negative version in a damaged header becomes a large number and is
    // rejected.
    const uint32_t supportedMajor = mZem7Support ? 7 : 6;
    // The thousands are the major version: 7500 gives 7, which passes only with `mZem7Support`,
    // while 6100 always passes.
    if (mFileVersion / 1000 <= supportedMajor) return true;

    int major = 0, minor = 0, revision = 0;
    KZem::ProjectConvertVersionNumber(int(mFileVersion), major, minor, revision);
    Fail(KZem::eFileVersionNotSupportedYet, KString("ZEM file version ") + major + "." + minor + "." +
                                                revision + " is not supported in this product");
    // Keeps the rejected version as that of section 0, so `ProjectGetSectionVersion(0)` can still
    // report it.
    mSectionVersions.assign(1, mFileVersion);
    return false;
}

KZem* KZemObjectCreate()
{
    // Also covers the private state that the constructor allocates. If that allocation throws,
    // `new` releases the object itself.
    try {
        return new KZem;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

KZem::KZem() : mPrivate(std::make_unique<KZemEnginePrivate>(*this)) {}

// The results are discarded here. Call `ProjectClose` beforehand to learn whether written data was
// lost.
KZem::~KZem()
{
    if (mPrivate->mCurrentSection >= 0) ProjectCloseSection();
    mPrivate->CloseFile();
}

KError& KZem::GetError()
{
    return mPrivate->mError;
}

KZem::EError KZem::GetLastErrorID() const
{
    return EError(mPrivate->mError.GetLastErrorID());
}

const char* KZem::GetLastErrorString() const
{
    return mPrivate->mError.GetLastErrorString();
}

void KZem::Zem7Support(bool on)
{
    mPrivate->mZem7Support = on;
    mPrivate->mAsciiLineWidth = on ? kAsciiLineWidthZem7 : kAsciiLineWidth;
}

bool KZem::Zem7Support() const
{
    return mPrivate->mZem7Support;
}

void KZem::CompressArrays(bool on)
{
    mPrivate->mCompressArrays = on;
}

// The setting itself is kept while version 7 support is off, and takes effect again once that is
// turned on.
bool KZem::CompressArrays() const
{
    return mPrivate->mCompressArrays && mPrivate->mZem7Support;
}

void KZem::CompressMinimumSize(int size)
{
    mPrivate->mCompressMinimumSize = size;
}

int KZem::CompressMinimumSize() const
{
    return mPrivate->mCompressMinimumSize;
}

void KZem::CompressLevel(int level)
{
    mPrivate->mCompressLevel = level;
}

int KZem::CompressLevel() const
{
    return mPrivate->mCompressLevel;
}

int KZem::GetFieldRMaxChunkSize() const
{
    if (mPrivate->mBinary) return INT32_MAX;
    return mPrivate->mZem7Support ? kAsciiChunkSizeZem7 : kAsciiChunkSize;
}

unsigned int KZem::GetFileVersionNumber() const
{
    return mPrivate->mFileVersion;
}

const char* KZem::GetFilename() const
{
    return mPrivate->mFileName;
}

bool KZem::IsBinary() const
{
    return mPrivate->mBinary;
}

bool KZem::IsEncrypted() const
{
    return mPrivate->mEncrypted;
}

bool KZem::IsPasswordProtected() const
{
    return mPrivate->mPasswordProtected;
}

bool KZem::IsEmbedded() const
{
    return mPrivate->mEmbedded;
}

void KZem::SetEmbedded(bool embedded)
{
    mPrivate->mEmbedded = embedded;
}

bool KZem::IsBeforeVersion6() const
{
    return mPrivate->mBeforeVersion6;
}

void KZem::SetIsBeforeVersion6(bool before)
{
    mPrivate->mBeforeVersion6 = before;
}

bool KZem::GetHaveLoadedEmbededFile() const
{
    return mPrivate->mHaveLoadedEmbeddedFile;
}

void* KZem::GetMemoryFileInfo(uint64_t& size) const
{
    size = 0;
    if (!mPrivate->mFile) return nullptr;
    if (mPrivate->mWindow.IsAttached()) {
        // An encrypted file has a buffer of its own, so flush both `mWindow` and `mFile`.
        if (!mPrivate->mWindow.Flush() || !mPrivate->mFile->Flush()) mPrivate->Fail(eOutOfDiskSpace);
    }
    // From here on the caller is responsible for the block, so `CloseFile` no longer frees it.
    mPrivate->mOwnsBlock = false;
    return mPrivate->mFile->GetMemoryFileInfo(size);
}

const KZemXRefManager* KZem::ProjectGetXRefManager() const
{
    return mPrivate->mXRefManager;
}

void KZem::ProjectSetXRefManager(const KZemXRefManager* manager)
{
    mPrivate->mXRefManager = manager;
}

int KZem::ProjectGetCurrentSection() const
{
    return mPrivate->mCurrentSection;
}

KZem::ESectionMode KZem::ProjectGetCurrentSectionMode() const
{
    return mPrivate->mSectionMode;
}

int KZem::ProjectGetCurrentSectionVersion() const
{
    return ProjectGetSectionVersion(mPrivate->mCurrentSection);
}

int KZem::ProjectGetSectionVersion(int index) const
{
    const auto& versions = mPrivate->mSectionVersions;
    // An index out of range gives 0, including the -1 that stands for no open section.
    return index >= 0 && size_t(index) < versions.size() ? int(versions[size_t(index)]) : 0;
}

int KZem::ProjectGetExtensionSectionCount() const
{
    // The first position belongs to the main section, so 3 positions mean 2 extension sections.
    // Without any positions the result is 0, not -1.
    return std::max(int(mPrivate->mSectionPositions.size()) - 1, 0);
}

// For example, 7502 becomes major 7, minor 5 and revision 2.
void KZem::ProjectConvertVersionNumber(int version, int& major, int& minor, int& revision)
{
    major = version / 1000;
    minor = version % 1000 / 100;
    revision = version % 100;
}

void KZem::CheckValidityOfFieldName(const char*) {}

}  // namespace zemsdk_vq_infra
