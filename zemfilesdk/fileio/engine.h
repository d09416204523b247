#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/file.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemFileHeaderInfo;
class KZemReader;
class KZemWriter;
class KZemXRefManager;
struct KZemEnginePrivate;

/// The engine of native scene files, binary and ASCII, reading and writing. One object serves one file at a
/// time.
///
/// A file is a project: it is opened or created, holds a main section and any number of extension sections,
/// and each section is a tree of named records ("fields") with typed values. A record is written as
/// `FieldWriteBegin`, its values, `FieldWriteBlockBegin`, the nested records, `FieldWriteBlockEnd`,
/// `FieldWriteEnd`, and read in the same order.
///
/// Failures are kept in the error record. Once a writing operation has failed, every later one does nothing,
/// so that callers ask at the end. The record outlives the project: clear it before the object is used again.
class ZEMSDK_API KZem {
public:
    enum EError {
        eNoError = -1,
        eFileCorrupted = 0,
        eFileVersionNotSupportedYet,
        eFileVersionNotSupportedAnymore,
        eFileNotOpened,
        eFileNotCreated,
        eDirectoryNotCreated,
        eWrongCrc,
        eSectionDoesNotExist,
        eOperationCanceled,
        eCountError,
        eInvalidData,
        eOutOfDiskSpace,
        eReadError,
        eErrorCount,
    };

    enum ESectionMode {
        eSectionReading = 0,
        eSectionWriting = 1,
    };

    KZem();
    /// Closes the section and the file.
    virtual ~KZem();
    KZem(const KZem&) = delete;
    KZem& operator=(const KZem&) = delete;

    /// Extracts the raw value of the current record into a file of the media folder (the folder beside the
    /// project, or `mediaFolder`). On success both names tell where it lies, and `created` whether it was
    /// written or already there. Names that come from the file never lead out of that folder.
    virtual bool FieldReadEmbeddedFile(KString& fileName, KString& relativeFileName,
                                       const char* mediaFolder = "", bool* created = nullptr);
    /// Where files of the project go that find no place beside it. Each opening gives the same; empty when
    /// there is none.
    KString GetTemporaryMediaFolder();
    /// The file that is read; empty when that lies in memory, or a stream has no file.
    KString GetSourceFile() const;

    // Errors and settings. The settings survive the project.

    KError& GetError();
    EError GetLastErrorID() const;
    const char* GetLastErrorString() const;

    /// Allows files of version 7 and, with them, arrays.
    void Zem7Support(bool on);
    bool Zem7Support() const;
    void CompressArrays(bool on);
    /// False also while version 7 is not supported.
    bool CompressArrays() const;
    /// In bytes.
    void CompressMinimumSize(int size);
    int CompressMinimumSize() const;
    /// From 0 to 9.
    void CompressLevel(int level);
    int CompressLevel() const;
    /// The largest raw value that the current kind of file takes.
    int GetFieldRMaxChunkSize() const;
    /// How many more bytes of media the file that is being written takes: a binary one ends at 2 GiB.
    int64_t GetRoomLeft() const;
    /// For a file that needs the rest for its scene. Media that are written count.
    void SetRoomForMedia(int64_t bytes);

    // What is open.

    unsigned int GetFileVersionNumber() const;
    const char* GetFilename() const;
    bool IsBinary() const;
    bool IsEncrypted() const;
    /// True until the right password was given.
    bool IsPasswordProtected() const;
    bool IsEmbedded() const;
    void SetEmbedded(bool embedded);
    bool IsBeforeVersion6() const;
    void SetIsBeforeVersion6(bool before);
    bool GetHaveLoadedEmbededFile() const;
    /// The block and the size of a project in memory.
    void* GetMemoryFileInfo(uint64_t& size) const;
    const KZemXRefManager* ProjectGetXRefManager() const;
    void ProjectSetXRefManager(const KZemXRefManager* manager);

    // Opening. `openMainSection` opens the main section too; otherwise no section is open.

    /// Appends ".zem" when the name has another extension.
    bool ProjectOpen(const char* name, KZemReader* reader, bool checkCRC = false, bool openMainSection = true,
                     KZemFileHeaderInfo* info = nullptr);
    /// The stream stays the caller's.
    bool ProjectOpen(KFile* stream, KZemReader* reader, bool checkCRC = false, bool openMainSection = true,
                     KZemFileHeaderInfo* info = nullptr);
    bool ProjectOpen(void* address, uint64_t size, KZemReader* reader, bool checkCRC = false,
                     bool openMainSection = true, KZemFileHeaderInfo* info = nullptr);
    /// Takes the name as it is, and a file without any header as an old ASCII one.
    bool ProjectOpenDirect(const char* name, KZemReader* reader, bool checkCRC = false,
                           bool openMainSection = true, KZemFileHeaderInfo* info = nullptr);
    /// The same for a name that another file gave: only a regular file, and never for writing.
    bool ProjectOpenReadOnly(const char* name);

    // Creating. The main section is open for writing afterwards. Only binary files are encrypted: that keeps
    // honest programs out and protects nothing, since the key lies in the file.

    bool ProjectCreate(const char* name, KZemWriter* writer, bool binary, bool encrypted,
                       KZemFileHeaderInfo* info = nullptr);
    /// Null and 0 start a block that grows. Whoever takes it from `ProjectClose` or `GetMemoryFileInfo`
    /// frees it with `ZemSdkFree`.
    bool ProjectCreate(void* address, unsigned int size, KZemWriter* writer, bool binary, bool encrypted,
                       KZemFileHeaderInfo* info = nullptr);
    bool ProjectCreateDirect(const char* name, KZemWriter* writer, bool binary, bool encrypted,
                             KZemFileHeaderInfo* info = nullptr);
    /// Creates the file only; the steps of the header follow one by one, or all with `ProjectWriteHeader`.
    bool ProjectCreateEmpty(const char* name, KZemWriter* writer, int version, bool binary, bool encrypted);
    bool ProjectWriteHeader(const KZemFileHeaderInfo* info);
    bool ProjectWrite_BeginFileHeader();
    bool ProjectWriteExtendedHeader(const KZemFileHeaderInfo* info);
    bool ProjectWrite_BeginExtendedHeader();
    bool ProjectWrite_WriteExtendedHeader(const KZemFileHeaderInfo* info);
    bool ProjectWrite_EndExtendedHeader();
    bool ProjectWrite_EndFileHeader();

    /// False when anything written was lost. Hands over the block of a project in memory.
    bool ProjectClose(void** memoryBlock = nullptr, uint64_t* size = nullptr);

    /// The name under which a new file is written before it replaces the old one. Good until the next call.
    static char* GetTmpProjectName(const char* name);
    /// Puts the temporary file in the place of the old one. A failure leaves both and is explained in
    /// `errorText`.
    static bool SwapFromTmpProject(const char* name, KString* errorText = nullptr);
    /// The same with as much of the text as fits.
    template <size_t SIZE>
    static bool SwapFromTmpProject(const char* name, char (&errorText)[SIZE])
    {
        KString text;
        if (SwapFromTmpProject(name, &text)) return true;
        errorText[std::string_view(text.Buffer()).copy(errorText, SIZE - 1)] = 0;
        return false;
    }

    // Sections.

    bool ProjectOpenMainSection();
    bool ProjectOpenExtensionSection(int index);
    bool ProjectCloseSection();
    bool ProjectCreateExtensionSection(bool overwriteLast = false);
    bool ProjectRemoveLastExtensionSection();
    /// -1 when none is open.
    int ProjectGetCurrentSection() const;
    /// Whether the open section is a text that is cut short, or whose braces or quotes don't pair. It is read
    /// all the same. Its error is recorded only once, when it is parsed.
    bool ProjectIsSectionDamaged() const;
    ESectionMode ProjectGetCurrentSectionMode() const;
    int ProjectGetCurrentSectionVersion() const;
    int ProjectGetSectionVersion(int index) const;
    int ProjectGetExtensionSectionCount() const;
    static void ProjectConvertVersionNumber(int version, int& major, int& minor, int& revision);

    // Guards.

    /// Stores the password at the top level of the section that is being written, once. It is scrambled, not
    /// secret.
    bool WritePassword(const char* password);
    bool CheckPassword(const char* password);
    bool CheckCRC();

    // Folders and paths. The texts are good until the next call of any of the four.

    KString GetMediaDirectory(bool create);
    bool ProjectCreateEmbeddedFolder(const KZemXRefManager& manager, KString& folder);
    KString GetDataDirectory(bool create);
    KString GetContainerTemplateDirectory(const char* templateId, bool create);
    char* GetFullPath(const char* relative);
    char* GetFullFilePath(const char* relative);
    char* GetRelativePath(const char* path);
    char* GetRelativeFilePath(const char* path);

    // Writing records.

    void FieldWriteBegin(const char* name);
    void FieldWriteEnd();
    void FieldWriteBlockBegin();
    /// Does nothing.
    void FieldWriteBlockBegin(const char* name);
    void FieldWriteBlockEnd();
    /// A record with a name as its value and a block, which begins with the subtype when one is given.
    void FieldWriteObjectBegin(const char* objectType, const char* name, const char* subType = nullptr);
    void FieldWriteObjectEnd();
    void FieldWriteObjectReference(const char* reference);
    void FieldWriteObjectReference(const char* name, const char* reference);
    void CheckValidityOfFieldName(const char* name);
    /// A comment line; nothing in a binary file.
    void WriteComments(const char* text);

    // Writing values: into the open record, or as a record of its own when a name is given.

    void FieldWriteB(bool value);
    void FieldWriteB(const char* name, bool value);
    void FieldWriteByte(signed char value);
    void FieldWriteByte(const char* name, signed char value);
    void FieldWriteUByte(unsigned char value);
    void FieldWriteUByte(const char* name, unsigned char value);
    void FieldWriteShort(short value);
    void FieldWriteShort(const char* name, short value);
    void FieldWriteUShort(unsigned short value);
    void FieldWriteUShort(const char* name, unsigned short value);
    void FieldWriteI(int value);
    void FieldWriteI(const char* name, int value);
    void FieldWriteUI(unsigned int value);
    void FieldWriteUI(const char* name, unsigned int value);
    void FieldWriteLL(int64_t value);
    void FieldWriteLL(const char* name, int64_t value);
    void FieldWriteULL(uint64_t value);
    void FieldWriteULL(const char* name, uint64_t value);
    void FieldWriteF(float value);
    void FieldWriteF(const char* name, float value);
    void FieldWriteD(double value);
    void FieldWriteD(const char* name, double value);
    void FieldWriteCH(char value);
    void FieldWriteCH(const char* name, char value);
    void FieldWriteC(const char* value);
    void FieldWriteC(const char* name, const char* value);
    void FieldWriteS(const char* value);
    void FieldWriteS(const char* name, const char* value);
    void FieldWriteS(const KString& value) { FieldWriteS(value.Buffer()); }
    void FieldWriteS(const char* name, const KString& value) { FieldWriteS(name, value.Buffer()); }
    void FieldWriteR(const void* data, int size);
    void FieldWriteR(const char* name, const void* data, int size);
    void FieldWriteT(const KTime& value);
    void FieldWriteT(const char* name, const KTime& value);
    void FieldWriteTS(const KTimeSpan& value);
    void FieldWriteTS(const char* name, const KTimeSpan& value);
    void FieldWrite3D(const double* values);
    void FieldWrite3D(const char* name, const double* values);
    void FieldWrite4D(const double* values);
    void FieldWrite4D(const char* name, const double* values);
    void FieldWriteDn(const double* values, unsigned int count);
    void FieldWriteDn(const char* name, const double* values, unsigned int count);
    void FieldWrite3F(const float* values);
    void FieldWrite3F(const char* name, const float* values);
    void FieldWrite4F(const float* values);
    void FieldWrite4F(const char* name, const float* values);
    void FieldWriteFn(const float* values, unsigned int count);
    void FieldWriteFn(const char* name, const float* values, unsigned int count);

    // Writing arrays into the open record: `count` elements of `components` numbers, whose starts lie
    // `stride` bytes apart (0: packed).

    void FieldWriteArraySBytes(int count, const signed char* data, int components = 1, int stride = 0);
    void FieldWriteArrayBytes(int count, const unsigned char* data, int components = 1, int stride = 0);
    void FieldWriteArrayB(int count, const bool* data, int components = 1, int stride = 0);
    void FieldWriteArrayShort(int count, const short* data, int components = 1, int stride = 0);
    void FieldWriteArrayUShort(int count, const unsigned short* data, int components = 1, int stride = 0);
    void FieldWriteArrayI(int count, const int* data, int components = 1, int stride = 0);
    void FieldWriteArrayUI(int count, const unsigned int* data, int components = 1, int stride = 0);
    void FieldWriteArrayF(int count, const float* data, int components = 1, int stride = 0);
    void FieldWriteArrayD(int count, const double* data, int components = 1, int stride = 0);
    void FieldWriteArrayLL(int count, const int64_t* data, int components = 1, int stride = 0);
    void FieldWriteArrayULL(int count, const uint64_t* data, int components = 1, int stride = 0);

    /// Puts a whole file into the open record. True also when the project holds it already.
    bool FieldWriteEmbeddedFile(const KString& fileName, const KString& relativeFileName);

    // Reading records. Names are compared without regard to ASCII case.

    int FieldGetCount() const;
    /// In the order of the names.
    const char* FieldGetName(int index) const;
    int FieldGetInstanceCount(const char* name) const;
    /// Opens the next record of that name; `FieldReadEnd` moves on to the one after it.
    bool FieldReadBegin(const char* name);
    bool FieldReadBegin(const char* name, int instance);
    bool FieldReadBegin(int field, int instance);
    void FieldReadEnd();
    void FieldReadResetPosition();
    bool FieldReadIsBlock() const;
    bool FieldReadBlockBegin();
    void FieldReadBlockEnd();

    // Reading values of the open record. A missing value is 0, empty or null.

    int FieldReadGetCount() const;
    int FieldReadGetRemain() const;
    char FieldReadGetType() const;
    bool FieldReadB();
    signed char FieldReadByte();
    unsigned char FieldReadUByte();
    short FieldReadShort();
    unsigned short FieldReadUShort();
    int FieldReadI();
    unsigned int FieldReadUI();
    int64_t FieldReadLL();
    uint64_t FieldReadULL();
    float FieldReadF();
    double FieldReadD();
    char FieldReadCH();
    const char* FieldReadC();
    const char* FieldReadS();
    /// Texts and bytes are good until the next text, raw value or array of the same record is read.
    void* FieldReadR(int* size);
    KTime FieldReadT();
    KTimeSpan FieldReadTS();
    void FieldRead3D(double* values);
    void FieldRead4D(double* values);
    void FieldReadDn(double* values, unsigned int count);
    void FieldRead3F(float* values);
    void FieldRead4F(float* values);
    void FieldReadFn(float* values, unsigned int count);
    void FieldReadIn(int* values, unsigned int count);

    // Reading the next record of a name, or the default when there is none.

    bool FieldReadB(const char* name, bool defaultValue);
    signed char FieldReadByte(const char* name, signed char defaultValue);
    unsigned char FieldReadUByte(const char* name, unsigned char defaultValue);
    short FieldReadShort(const char* name, short defaultValue);
    unsigned short FieldReadUShort(const char* name, unsigned short defaultValue);
    int FieldReadI(const char* name, int defaultValue);
    unsigned int FieldReadUI(const char* name, unsigned int defaultValue);
    int64_t FieldReadLL(const char* name, int64_t defaultValue);
    uint64_t FieldReadULL(const char* name, uint64_t defaultValue);
    float FieldReadF(const char* name, float defaultValue);
    double FieldReadD(const char* name, double defaultValue);
    char FieldReadCH(const char* name, char defaultValue);
    const char* FieldReadC(const char* name, const char* defaultValue);
    const char* FieldReadS(const char* name, const char* defaultValue);
    void* FieldReadR(const char* name, int* size);
    KTime FieldReadT(const char* name);
    KTimeSpan FieldReadTS(const char* name);
    void FieldRead3D(const char* name, double* values, const double* defaultValues = nullptr);
    void FieldRead4D(const char* name, double* values, const double* defaultValues = nullptr);
    void FieldReadDn(const char* name, double* values, const double* defaultValues, unsigned int count);
    void FieldRead3F(const char* name, float* values, const float* defaultValues = nullptr);
    void FieldRead4F(const char* name, float* values, const float* defaultValues = nullptr);
    void FieldReadFn(const char* name, float* values, const float* defaultValues, unsigned int count);

    // Reading arrays: never null, and the engine's. A value of another type gives 0 numbers and stays where
    // it is; a damaged array gives 0 numbers and an error that names the record.

    const signed char* FieldReadArraySBytes(int& count);
    const unsigned char* FieldReadArrayBytes(int& count);
    const bool* FieldReadArrayB(int& count);
    const short* FieldReadArrayShort(int& count);
    const unsigned short* FieldReadArrayUShort(int& count);
    const int* FieldReadArrayI(int& count);
    const unsigned int* FieldReadArrayUI(int& count);
    const float* FieldReadArrayF(int& count);
    const double* FieldReadArrayD(int& count);
    const int64_t* FieldReadArrayLL(int& count);
    const uint64_t* FieldReadArrayULL(int& count);
    const signed char* FieldReadArray(int& count, const signed char*) { return FieldReadArraySBytes(count); }
    const unsigned char* FieldReadArray(int& count, const unsigned char*)
    {
        return FieldReadArrayBytes(count);
    }
    const bool* FieldReadArray(int& count, const bool*) { return FieldReadArrayB(count); }
    const short* FieldReadArray(int& count, const short*) { return FieldReadArrayShort(count); }
    const unsigned short* FieldReadArray(int& count, const unsigned short*)
    {
        return FieldReadArrayUShort(count);
    }
    const int* FieldReadArray(int& count, const int*) { return FieldReadArrayI(count); }
    const unsigned int* FieldReadArray(int& count, const unsigned int*) { return FieldReadArrayUI(count); }
    const float* FieldReadArray(int& count, const float*) { return FieldReadArrayF(count); }
    const double* FieldReadArray(int& count, const double*) { return FieldReadArrayD(count); }
    const int64_t* FieldReadArray(int& count, const int64_t*) { return FieldReadArrayLL(count); }
    const uint64_t* FieldReadArray(int& count, const uint64_t*) { return FieldReadArrayULL(count); }

private:
    friend struct KZemEnginePrivate;

    std::unique_ptr<KZemEnginePrivate> mPrivate;
};

/// Null when memory runs out.
ZEMSDK_API KZem* KZemObjectCreate();

}  // namespace zemsdk_vq_infra
