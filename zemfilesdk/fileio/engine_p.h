#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/base/local_time.h"
#include "zemfilesdk/base/size_limits_p.h"
#include "zemfilesdk/fileio/embedded_names_p.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/fileio/field_list.h"
#include "zemfilesdk/fileio/unpacked_files_p.h"
#include "zemfilesdk/fileio/write_window_p.h"

namespace zemsdk_vq_infra {

/// The deepest nesting of records, for writing and reading.
constexpr int kZemMaxRecordLevels = 200;
/// Bytes of a binary record's head: three 32-bit numbers and the length of the name. A head of zeros ends a
/// list.
constexpr int kZemRecordHeadSize = 13;
/// Sections from this version on hold times as ticks; older ones as seconds.
constexpr int kZemFirstVersionWithTicks = 2001;
/// Bytes of the stamp at the end of a section, and of the id that it belongs to.
constexpr int kZemStampSize = 16;
constexpr int kZemKeySize = 16;
constexpr int kZemCipherBlock = 16;
/// The folder of an older project is named after the file.
constexpr char kZemDataExtension[] = ".zmd";
/// What headers and sections say of the program that wrote them, before its version.
constexpr char kZemCreator[] = "ZEM SDK/ZEM Plugins";

/// The last record begun at one level of nesting: what its head still lacks.
struct KZemRecordLevel {
    /// Where its head lies; 0 when there is none to complete.
    int64_t mStart = 0;
    uint32_t mValueCount = 0;
    uint32_t mValueListLength = 0;
};

/// The state of a `KZem`, and the steps that its operations share.
struct ZEMSDK_API KZemEnginePrivate {
    explicit KZemEnginePrivate(KZem& engine);
    ~KZemEnginePrivate();

    static KZemEnginePrivate& Of(KZem& engine) { return *engine.mPrivate; }

    KZem& mEngine;
    KError mError;

    // The file. `mFile` is the top of the chain: the base, or the cipher layer over it. Whoever begins to
    // write attaches the window to it; every write goes through the window until it is detached.
    std::unique_ptr<KChainedFile> mBaseFile;
    std::unique_ptr<KChainedFile> mCipherFile;
    KChainedFile* mFile = nullptr;
    KZemWriteWindow mWindow;
    /// The project lies in a block of memory that the caller has never seen.
    bool mOwnsBlock = false;

    // Reading.
    std::unique_ptr<KZemFieldList> mSectionList;
    /// The level that the reading operations work on.
    KZemFieldList* mReadList = nullptr;
    /// The main section's list outlives the section, for its next opening.
    std::unique_ptr<KZemFieldList> mKeptMainList;

    // Writing.
    /// 0: no record is open; k + 1: the open one holds k values.
    int mValueCounter = 0;
    /// How many blocks are open, in binary and ASCII files.
    int mLevel = 0;
    KZemRecordLevel mLevels[kZemMaxRecordLevels];
    int mContinuationIndent = 0;
    int mCurrentColumn = 0;
    int mAsciiLineWidth = 120;
    /// The quotes of the open record's name stand on two lines.
    bool mNameSpansLines = false;
    /// Where the values of the open record begin, in an ASCII file. The numbers of arrays lie elsewhere.
    int64_t mValuesStart = 0;

    // Sections: the main one, then the extensions in file order.
    std::vector<int64_t> mSectionPositions;
    std::vector<uint32_t> mSectionVersions;
    /// A file that was opened has a footer of ours at its end, so that each section has one.
    bool mEndsInFooter = false;
    int mCurrentSection = -1;
    KZem::ESectionMode mSectionMode = KZem::eSectionReading;
    /// Where the last section written in this project ends.
    int64_t mWrittenEnd = 0;
    /// Something that was written didn't reach the file.
    bool mLost = false;

    // The project.
    enum EOpenMode { eOpenReadOnly = 0, eOpenCreated = 1, eOpenReadWrite = 2 };
    bool mEmbedded = false;
    bool mBinary = false;
    bool mSwap = false;
    bool mEncrypted = false;
    uint32_t mFileVersion = 6100;
    EOpenMode mOpenMode = eOpenReadOnly;
    KString mProjectDirectory;
    KString mProjectName;
    KString mFileName;
    KString mOpenedPath;
    KString mSourceFile;
    KString mPathResult;
    KString mMediaDirectory;
    KString mTemporaryFolder;
    KZemReader* mReader = nullptr;
    KZemWriter* mWriter = nullptr;
    const KZemXRefManager* mXRefManager = nullptr;
    kLocalTime mCreationTime;
    bool mPasswordProtected = false;
    KString mStoredPassword;
    KZemEmbeddedNames mEmbeddedNames;
    KZemUnpackedFiles mUnpackedFiles;
    int64_t mRoomForMedia = INT64_MAX;
    bool mHaveLoadedEmbeddedFile = false;
    bool mBeforeVersion6 = false;

    // Settings, which no project resets.
    bool mZem7Support = false;
    bool mCompressArrays = false;
    int mCompressMinimumSize = 1024;
    int mCompressLevel = 3;

    // engine.cpp
    void ReleaseFile();
    void ProjectClear();
    void ProjectClearSection();
    void ProjectReset();
    /// Hands everything written to the file and closes it. False when anything was lost.
    bool CloseFile();
    /// Whether a writing operation may go on: the window is attached and nothing has failed yet. Records the
    /// error of a project that is open, but not for writing.
    bool CanWrite()
    {
        return mWindow.IsAttached() ? mError.GetLastErrorID() == KZem::eNoError : FailUnattached();
    }
    bool FailUnattached();
    /// Records that the device is full when a write has failed.
    void CheckWritten()
    {
        const bool failed = mWindow.IsAttached() ? mWindow.HasFailed() : mFile && mFile->GetError() != 0;
        if (failed) Fail(KZem::eOutOfDiskSpace);
    }
    void Fail(KZem::EError error, const char* text = nullptr);
    void FailAsTooLarge()
    {
        Fail(KZem::eOutOfDiskSpace, kZemTooLarge);
        mLost = true;
    }
    /// Whether the engine reads files of the current version; records the error when it doesn't.
    bool CheckVersion();

    // record_writer.cpp: binary records. Every write goes through `Write`.
    void Write(const void* data, uint64_t size)
    {
        if (mBinary && mWindow.GetPosition() + int64_t(size) > gZemSizeLimits.binaryFile) {
            FailAsTooLarge();
        } else {
            mWindow.Write(data, size);
        }
    }
    void WriteUInt32(uint32_t value);
    /// In the byte order of the file.
    template <typename T>
    void PutNumber(char* bytes, T value) const;
    template <typename T>
    T GetNumber(const char* bytes) const;
    /// Begins a record. The name may stand in double quotes.
    void BinaryWriteFieldHead(std::string_view name);
    /// Completes the head of the last record at the current level, which ends there.
    void BinaryPatchFieldHeader(int64_t end);
    /// Ends the list of records at the current level: completes the last one and writes the null record.
    void BinaryWriteBlockEnd();
    /// Accounts for a value of the open record: its size includes the type code.
    void AddValue(uint64_t size)
    {
        ++mLevels[mLevel].mValueCount;
        mLevels[mLevel].mValueListLength += uint32_t(size);
        ++mValueCounter;
    }
    /// Whether a record is open for a value; records the error when none is.
    bool CheckFieldOpened();

    // ascii_writer.cpp
    void WriteText(std::string_view text);
    /// Before the open record ends or gets a block: readers count the bytes of its values.
    void ASCIICheckValues();
    void ASCIIWriteIndent();
    void ASCIIWriteFieldName(const char* name);
    static void QuoteFieldName(const char* name, KString& quoted);
    /// The text without the characters that can't stand between quotes.
    static std::string Escape(std::string_view text);
    /// Before a value with that text.
    void ASCIIProtectBraces(std::string_view text);
    /// A number or a character, behind the separator that it needs.
    void ASCIIWriteValue(std::string_view text);
    /// After a value whose text had that length: breaks the line when it has become too long.
    void WrapLine(size_t length);

    // record_reader.cpp
    /// Parses a level of records, and records that the file is corrupted when it is. False when the level
    /// can't be used.
    bool ParseFieldList(KZemFieldList& list);
    KZemFieldInstance* GetCurrentInstance() const;

    // framing.cpp: what lies around the records.
    void BinaryWriteHeader();
    /// Leaves the position where it was when the file has no such header.
    bool BinaryReadHeader();
    /// The end of a footer, which leads back to where its section starts.
    bool BinaryWriteExtensionCode(int64_t sectionStart, uint32_t version);
    void BinaryWriteSectionFooter();
    /// Reads the footer before `end`; the main section starts at 0 there. False when it isn't one of ours, or
    /// can't be read: then the start is -1.
    bool BinaryReadExtensionCode(int64_t end, int64_t& previousStart, uint32_t& version);
    /// The stamp behind the records of a section. Returns its size.
    int BinaryReadSectionFooter(char* stamp);
    /// Whether the records of a section that end here are followed by a footer of ours.
    bool BinaryHasOwnFooter();
    /// Whether behind the records of the section there is no more than a footer, and no less than one where
    /// the file ends in one.
    bool BinaryLeavesOnlyFooter();
    /// False when the end of the file can't be read, so that nobody knows what sections there are.
    bool BinaryReadSectionPosition();
    void ASCIIWriteHeader();
    bool ASCIIReadHeader();
    bool ASCIIReadSectionPosition();

    // project.cpp
    /// The name is a copy, since it may be one of the texts of the project before.
    void ProjectBegin(KZemReader* reader, KZemWriter* writer, KString name = KString());
    /// For reading and writing, or for reading alone.
    bool OpenFile(const KString& path);
    bool FinishOpen(bool strict, bool checkCRC, bool openMainSection, KZemFileHeaderInfo* info);
    bool BeginCreate(KZemWriter* writer, KString name = KString());
    bool FinishCreate(bool opened, bool binary, bool encrypted, uint32_t version);
    int64_t GetFileEnd();
    uint64_t GetStoredEnd() const;
    bool ProjectReadHeader(bool strict, bool checkCRC, bool openMainSection, KZemFileHeaderInfo* info);
    /// `position` moves behind the header extension, where there is one.
    bool ProjectReadExtendedHeader(int64_t& position, KZemFileHeaderInfo* info);
    void ReadHeaderInfo(int headerVersion, KZemFileHeaderInfo& info);

    // sections.cpp
    void ProjectWriteSectionHeader();
    bool ProjectOpenSection(int index);
    bool BinaryReadSectionHeader();
    void CutLastSection();

    // guard.cpp
    void BinaryReadSectionPassword();
    static KString EncryptPasswordV1(const char* password);
    static KString DecryptPasswordV1(const char* stored);
    void WriteEncryptionKey(char* key);
    bool ReadEncryptionKey(char* key);
    void CreateFileId(char* fileId) const;
    void CreateSourceCheck(char* stamp) const;
    bool TestSourceCheck(const char* stamp, const char* fileId) const;
    KString GetCreationTime() const;
    void SetCreationTime(const char* text);
    KString GetMangledCreationTime() const;

    // embedded_media.cpp
    KString GetDirectory(bool create, const char* extension);
    const KString& GetTemporaryFolder();
};

template <typename T>
void KZemEnginePrivate::PutNumber(char* bytes, T value) const
{
    std::memcpy(bytes, &value, sizeof(T));
    if (mSwap) std::reverse(bytes, bytes + sizeof(T));
}

template <typename T>
T KZemEnginePrivate::GetNumber(const char* bytes) const
{
    char ordered[sizeof(T)];
    std::memcpy(ordered, bytes, sizeof(T));
    if (mSwap) std::reverse(ordered, ordered + sizeof(T));
    T value;
    std::memcpy(&value, ordered, sizeof(T));
    return value;
}

}  // namespace zemsdk_vq_infra
