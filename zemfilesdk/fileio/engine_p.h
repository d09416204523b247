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

/// The maximum number of nested levels of records, for reading and writing.
constexpr int kZemMaxRecordLevels = 200;
/// The size in bytes of the header of a binary record, without the name. The header contains three 32-bit
/// numbers and the length of the name. A header of zeros marks the end of a list of records.
constexpr int kZemRecordHeadSize = 13;
/// The first version whose sections store times in ticks, like `KTime`. Older sections store them in seconds.
constexpr int kZemFirstVersionWithTicks = 2001;
/// The size in bytes of the id at the start of a section, and of the stamp at its end. Readers check that the
/// id and the stamp match.
constexpr int kZemStampSize = 16;
constexpr int kZemKeySize = 16;
constexpr int kZemCipherBlock = 16;
/// The extension of the data folder of a project. Old versions stored the scene itself in this folder.
constexpr char kZemDataExtension[] = ".zmd";
/// The start of the value of "Creator", a record in file headers and sections.
constexpr char kZemCreator[] = "ZEM SDK/ZEM Plugins";

/// The last record at one level of nesting. `BinaryPatchFieldHeader` completes the header of this record with
/// `mValueCount` and `mValueListLength`.
struct KZemRecordLevel {
    /// The position of the header in the file, or 0 if no header has to be completed.
    int64_t mStart = 0;
    uint32_t mValueCount = 0;
    uint32_t mValueListLength = 0;
};

/// The private data of a `KZem`, and functions that several of its operations need.
struct ZEMSDK_API KZemEnginePrivate {
    explicit KZemEnginePrivate(KZem& engine);
    ~KZemEnginePrivate();

    static KZemEnginePrivate& Of(KZem& engine) { return *engine.mPrivate; }

    KZem& mEngine;
    KError mError;

    // The file. `mFile` points to `mCipherFile` if the file is encrypted, otherwise to `mBaseFile`. While
    // `mWindow` is attached to the file, all data must be written through `mWindow`.
    std::unique_ptr<KChainedFile> mBaseFile;
    std::unique_ptr<KChainedFile> mCipherFile;
    KChainedFile* mFile = nullptr;
    KZemWriteWindow mWindow;
    /// Whether the project is in memory that `CloseFile` has to free, because no caller has received its
    /// address.
    bool mOwnsBlock = false;

    // Reading.
    std::unique_ptr<KZemFieldList> mSectionList;
    /// The records that the reading functions use: those of the innermost open block, or of the section if no
    /// block is open.
    KZemFieldList* mReadList = nullptr;
    /// The records of the main section. They are kept when the section is closed, so that it can be opened
    /// again without parsing it.
    std::unique_ptr<KZemFieldList> mKeptMainList;

    // Writing.
    /// The number of values in the open record plus 1, or 0 if no record is open.
    int mValueCounter = 0;
    /// The number of open blocks.
    int mLevel = 0;
    KZemRecordLevel mLevels[kZemMaxRecordLevels];
    int mContinuationIndent = 0;
    int mCurrentColumn = 0;
    int mAsciiLineWidth = 120;
    /// Whether the next value with a brace must start on a new line. This is necessary if the name of the
    /// open record contains a line feed: readers would otherwise mistake the brace for the start or the end
    /// of a block. `ASCIIProtectBraces` starts the new line, and sets this member to false.
    bool mNameSpansLines = false;
    /// The position in an ASCII file from which `ASCIICheckValues` measures the length of the open record's
    /// values. This length doesn't include arrays, so each array moves the position forward by its own
    /// length.
    int64_t mValuesStart = 0;

    // Sections. Index 0 is the main section. The extension sections follow in the order of the file.
    std::vector<int64_t> mSectionPositions;
    std::vector<uint32_t> mSectionVersions;
    /// Whether the opened file ends with a footer in the format of this library. All its sections are then
    /// expected to end with a footer.
    bool mEndsInFooter = false;
    int mCurrentSection = -1;
    KZem::ESectionMode mSectionMode = KZem::eSectionReading;
    /// The position after the last section that was written, or 0 if none was written.
    int64_t mWrittenEnd = 0;
    /// Whether any data was lost because it couldn't be written to the file.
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

    // Settings. They are kept when a project is closed.
    bool mZem7Support = false;
    bool mCompressArrays = false;
    int mCompressMinimumSize = 1024;
    int mCompressLevel = 3;

    // engine.cpp
    void ReleaseFile();
    void ProjectClear();
    void ProjectClearSection();
    void ProjectReset();
    /// Writes all buffered data and closes the file. Returns false if any written data was lost.
    bool CloseFile();
    /// Whether data can be written: `mWindow` is attached, and no error has occurred. If a file is open but
    /// not for writing, records an error.
    bool CanWrite()
    {
        return mWindow.IsAttached() ? mError.GetLastErrorID() == KZem::eNoError : FailUnattached();
    }
    bool FailUnattached();
    /// Records `eOutOfDiskSpace` if writing to the file has failed.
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
    /// Whether the version of the opened file is supported. Records an error if it isn't.
    bool CheckVersion();

    // record_writer.cpp: binary records.
    /// Appends data to a binary or an ASCII file. All functions that append data use this one. Records an
    /// error if a binary file would become too large.
    void Write(const void* data, uint64_t size)
    {
        if (mBinary && mWindow.GetPosition() + int64_t(size) > gZemSizeLimits.binaryFile) {
            FailAsTooLarge();
        } else {
            mWindow.Write(data, size);
        }
    }
    void WriteUInt32(uint32_t value);
    /// Stores a number at `bytes` in the byte order of the file. `GetNumber` reads such a number.
    template <typename T>
    void PutNumber(char* bytes, T value) const;
    template <typename T>
    T GetNumber(const char* bytes) const;
    /// Writes the header and the name of a record. If the name is in double quotes, writes it without them.
    void BinaryWriteFieldHead(std::string_view name);
    /// Completes the header of the last record at the current level. `end` is the position after the record.
    void BinaryPatchFieldHeader(int64_t end);
    /// Ends the list of records at the current level. Completes the last record, and writes a header of zeros
    /// after it.
    void BinaryWriteBlockEnd();
    /// Counts a value that was written to the open record. `size` is its size in bytes, including the type
    /// code.
    void AddValue(uint64_t size)
    {
        ++mLevels[mLevel].mValueCount;
        mLevels[mLevel].mValueListLength += uint32_t(size);
        ++mValueCounter;
    }
    /// Whether a record is open, so that a value can be written. Records an error if none is open.
    bool CheckFieldOpened();

    // ascii_writer.cpp
    void WriteText(std::string_view text);
    /// Records an error if the values of the open record are too long for readers. Call this function before
    /// the record ends or its block begins.
    void ASCIICheckValues();
    void ASCIIWriteIndent();
    void ASCIIWriteFieldName(const char* name);
    static void QuoteFieldName(const char* name, KString& quoted);
    /// Replaces double quotes and line breaks in a value with escape sequences.
    static std::string Escape(std::string_view text);
    /// Starts a new line if readers would otherwise mistake braces in `text` for those of a block. Call this
    /// function before you write a value that contains `text`.
    void ASCIIProtectBraces(std::string_view text);
    /// Writes a number or a character. If the record already has a value, writes a comma first.
    void ASCIIWriteValue(std::string_view text);
    /// Starts a new line if the current one has become too long. Call this function after you have written a
    /// value with `length` characters.
    void WrapLine(size_t length);

    // record_reader.cpp
    /// Parses the records of `list`. Records an error if the list is damaged, and returns false if its
    /// records can't be used.
    bool ParseFieldList(KZemFieldList& list);
    KZemFieldInstance* GetCurrentInstance() const;

    // framing.cpp: headers and footers of files and sections.
    void BinaryWriteHeader();
    /// Reads the header of a binary file. If there is none, returns false and restores the file position.
    bool BinaryReadHeader();
    /// Writes the last part of a section's footer. In an extension section, this part contains the distance
    /// to the start of the section. Readers start at the end of the file, and find the earlier sections by
    /// these distances.
    bool BinaryWriteExtensionCode(int64_t sectionStart, uint32_t version);
    void BinaryWriteSectionFooter();
    /// Reads the footer of the section that ends at `end`. `previousStart` receives the start of this
    /// section, or 0 if it is the main section. Returns false if there is no valid footer in the format of
    /// this library. After a read error, also sets `previousStart` to -1.
    bool BinaryReadExtensionCode(int64_t end, int64_t& previousStart, uint32_t& version);
    /// Reads the stamp that follows the records of a section. This stamp must match the id at the start of
    /// the section. Returns the number of bytes that could be read.
    int BinaryReadSectionFooter(char* stamp);
    /// Whether a footer in the format of this library follows the current position, which must be the end of
    /// a section's records.
    bool BinaryHasOwnFooter();
    /// Compares the number of bytes after the records of the open section with the size of a footer. Returns
    /// false if there are too many bytes. In the last section of a file that ends with a footer, also returns
    /// false if there are too few bytes.
    bool BinaryLeavesOnlyFooter();
    /// Finds the positions and versions of all sections. Follows their footers from the end of the file to
    /// its start. Returns false after a read error. A file without footers has only a main section.
    bool BinaryReadSectionPosition();
    void ASCIIWriteHeader();
    bool ASCIIReadHeader();
    bool ASCIIReadSectionPosition();

    // project.cpp
    /// Closes the previous project and starts a new one. `name` is passed by value, because the caller's
    /// string can belong to the previous project, whose strings are cleared.
    void ProjectBegin(KZemReader* reader, KZemWriter* writer, KString name = KString());
    /// Opens a file for reading and writing, or only for reading if it can't be written.
    bool OpenFile(const KString& path);
    bool FinishOpen(bool strict, bool checkCRC, bool openMainSection, KZemFileHeaderInfo* info);
    bool BeginCreate(KZemWriter* writer, KString name = KString());
    bool FinishCreate(bool opened, bool binary, bool encrypted, uint32_t version);
    int64_t GetFileEnd();
    uint64_t GetStoredEnd() const;
    bool ProjectReadHeader(bool strict, bool checkCRC, bool openMainSection, KZemFileHeaderInfo* info);
    /// Reads the header extension at `position`: a record with the version, the creation time and so on. In a
    /// binary file, sets `position` to the end of the extension. If the file has no header extension, returns
    /// true and changes nothing.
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
