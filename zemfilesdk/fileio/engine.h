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

/// Reads and writes native scene files, both binary and ASCII. An object can have only one file open at a
/// time.
///
/// In this class, a file is called a project. A project has a main section, and binary projects can also have
/// extension sections. A section is a tree of records, which are also called fields. A record has a name and
/// values, and can have a block with nested records. This example writes a record with a value and a nested
/// record:
///
/// ```
/// file.FieldWriteBegin("Model");
/// file.FieldWriteC("Cube");
/// file.FieldWriteBlockBegin();
/// file.FieldWriteD("Size", 2.0);
/// file.FieldWriteBlockEnd();
/// file.FieldWriteEnd();
/// ```
///
/// To read the record, call `FieldReadBegin`, `FieldReadC` and so on in the same order.
///
/// If an operation fails, `GetError` returns the reason. After an error, the writing functions do nothing, so
/// you can check for errors once, when you have written everything. Closing a project doesn't clear the
/// error: call `GetError().ClearLastError()` before you use the object again.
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

    /// Extracts the embedded file that is the next value of the open record. If the record has no value, uses
    /// a file that was already extracted under the same name.
    ///
    /// Pass the names from the scene as `fileName` and `relativeFileName`. The function replaces them with
    /// the path of the extracted file, and with this path relative to the project. `created` becomes true if
    /// the function has written a new file, otherwise false.
    ///
    /// The file is written to `mediaFolder`. If `mediaFolder` is empty, the file is written to the media
    /// folder of the project, which is normally next to the project. If this isn't possible, it is written to
    /// `GetTemporaryMediaFolder`. The file never ends up outside of these folders, whatever its name in the
    /// scene is. If it can't be written at all, the function looks for an existing file called `fileName` or
    /// `relativeFileName`. Returns false if there is none.
    virtual bool FieldReadEmbeddedFile(KString& fileName, KString& relativeFileName,
                                       const char* mediaFolder = "", bool* created = nullptr);
    /// Returns a private folder for media that can't be extracted next to the project, and creates it if
    /// necessary. If you open the same file again, this is normally the same folder. Returns an empty string
    /// if the folder can't be created.
    KString GetTemporaryMediaFolder();
    /// Returns the path of the file that was opened. Returns an empty string if the project is in memory or
    /// is being created, if its stream doesn't belong to a file, or after `ProjectOpenReadOnly`.
    KString GetSourceFile() const;

    // Errors and settings. The settings are kept when a project is closed.

    KError& GetError();
    EError GetLastErrorID() const;
    const char* GetLastErrorString() const;

    /// Sets whether files of version 7 can be opened, and whether arrays can be written. The default is
    /// false.
    void Zem7Support(bool on);
    bool Zem7Support() const;
    /// Sets whether arrays are compressed in binary files. The default is false.
    void CompressArrays(bool on);
    /// Whether arrays are compressed in binary files. Returns false while `Zem7Support` is off.
    bool CompressArrays() const;
    /// Sets the minimum size in bytes of arrays that are compressed. The default is 1024. Lower values have
    /// the same effect as 1024.
    void CompressMinimumSize(int size);
    int CompressMinimumSize() const;
    /// Sets the compression level, from 0 (no compression) to 9 (smallest files). The default is 3.
    void CompressLevel(int level);
    int CompressLevel() const;
    /// Returns the maximum size in bytes of a value that `FieldWriteR` can write to the open file.
    int GetFieldRMaxChunkSize() const;
    /// Returns how many more bytes of media can be embedded in the file that is being written. A binary file
    /// can't be larger than 2 GiB, and `SetRoomForMedia` can set a lower limit.
    int64_t GetRoomLeft() const;
    /// Limits how many more bytes of media can be embedded, so that enough space remains for the scene
    /// itself. `FieldWriteEmbeddedFile` reduces the limit by the size of each file that it embeds.
    void SetRoomForMedia(int64_t bytes);

    // The open project.

    unsigned int GetFileVersionNumber() const;
    const char* GetFilename() const;
    bool IsBinary() const;
    bool IsEncrypted() const;
    /// Whether the open section has a password that hasn't been passed to `CheckPassword` yet.
    bool IsPasswordProtected() const;
    bool IsEmbedded() const;
    void SetEmbedded(bool embedded);
    bool IsBeforeVersion6() const;
    void SetIsBeforeVersion6(bool before);
    bool GetHaveLoadedEmbededFile() const;
    /// Returns the memory that contains the project, or null if the project isn't in memory. `size` receives
    /// the size of the project in bytes. If you have passed a larger block to `ProjectCreate`, `size`
    /// receives the size of the block instead, and only `ProjectClose` returns the size of the project.
    ///
    /// If the project has allocated the memory, you have to free it with `ZemSdkFree` after closing the
    /// project.
    void* GetMemoryFileInfo(uint64_t& size) const;
    const KZemXRefManager* ProjectGetXRefManager() const;
    void ProjectSetXRefManager(const KZemXRefManager* manager);

    // Opening projects. If `openMainSection` is true, the functions also open the main section. If `checkCRC`
    // is true, they check the checksum of encrypted files. `info` receives the content of the file header.

    /// Opens the file `name`. Appends ".zem" if the name doesn't have this extension.
    bool ProjectOpen(const char* name, KZemReader* reader, bool checkCRC = false, bool openMainSection = true,
                     KZemFileHeaderInfo* info = nullptr);
    /// Opens a project in a stream. The caller owns the stream, and must keep it until the project is closed.
    bool ProjectOpen(KFile* stream, KZemReader* reader, bool checkCRC = false, bool openMainSection = true,
                     KZemFileHeaderInfo* info = nullptr);
    /// Opens a project in memory. The caller owns the memory, and must keep it until the project is closed.
    bool ProjectOpen(void* address, uint64_t size, KZemReader* reader, bool checkCRC = false,
                     bool openMainSection = true, KZemFileHeaderInfo* info = nullptr);
    /// Opens the file `name` without appending an extension. A file without a header is read as an ASCII file
    /// of version 1.0.
    bool ProjectOpenDirect(const char* name, KZemReader* reader, bool checkCRC = false,
                           bool openMainSection = true, KZemFileHeaderInfo* info = nullptr);
    /// Opens the file `name` and its main section, without appending an extension. The file is opened only
    /// for reading. Use this function if the name comes from another file. Such a name can lead to any file
    /// of the user, and this file must not be changed.
    bool ProjectOpenReadOnly(const char* name);

    // Creating projects. Afterwards, the main section is open for writing. Only binary files can be
    // encrypted. The encryption doesn't protect their content, because each file contains its own key.

    /// Creates the file `name`. Appends ".zem" if the name has neither this extension nor ".tmp".
    bool ProjectCreate(const char* name, KZemWriter* writer, bool binary, bool encrypted,
                       KZemFileHeaderInfo* info = nullptr);
    /// Creates a project in memory. Pass null and 0 to let the project allocate the memory. Otherwise pass a
    /// block from `ZemSdkMalloc` and its size.
    ///
    /// The block can move while the project grows. So get its final address from `ProjectClose` or
    /// `GetMemoryFileInfo`, and free it with `ZemSdkFree` after closing the project.
    bool ProjectCreate(void* address, unsigned int size, KZemWriter* writer, bool binary, bool encrypted,
                       KZemFileHeaderInfo* info = nullptr);
    /// Creates the file `name` without appending an extension.
    bool ProjectCreateDirect(const char* name, KZemWriter* writer, bool binary, bool encrypted,
                             KZemFileHeaderInfo* info = nullptr);
    /// Creates a file like `ProjectCreate`, but doesn't write the header or open the main section.
    /// `ProjectWriteHeader` does both. You can also do this in three steps: call
    /// `ProjectWrite_BeginFileHeader`, `ProjectWriteExtendedHeader` and `ProjectWrite_EndFileHeader`.
    bool ProjectCreateEmpty(const char* name, KZemWriter* writer, int version, bool binary, bool encrypted);
    bool ProjectWriteHeader(const KZemFileHeaderInfo* info);
    bool ProjectWrite_BeginFileHeader();
    bool ProjectWriteExtendedHeader(const KZemFileHeaderInfo* info);
    bool ProjectWrite_BeginExtendedHeader();
    bool ProjectWrite_WriteExtendedHeader(const KZemFileHeaderInfo* info);
    bool ProjectWrite_EndExtendedHeader();
    bool ProjectWrite_EndFileHeader();

    /// Closes the project. Returns false if any of the written data was lost. If the project is in memory,
    /// `memoryBlock` and `size` receive its address and its size in bytes.
    bool ProjectClose(void** memoryBlock = nullptr, uint64_t* size = nullptr);

    /// Returns the path of a temporary file, to which you can write a new version of the file `name`.
    /// `SwapFromTmpProject` then replaces the old version. The string is valid until the next call of one of
    /// these two functions.
    static char* GetTmpProjectName(const char* name);
    /// Replaces the file `name` with the temporary file at the path `GetTmpProjectName(name)`. If this fails,
    /// returns false and keeps both files. Also returns false if the file was replaced, but the data folder
    /// of an old version couldn't be deleted. `errorText` receives the reason.
    static bool SwapFromTmpProject(const char* name, KString* errorText = nullptr);
    /// Works like the overload with a `KString`, but truncates the error message to the size of `errorText`.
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
    /// Returns 0 if the main section is open, 1 if the first extension section is open, and so on. Returns -1
    /// if no section is open.
    int ProjectGetCurrentSection() const;
    /// Whether the open section is damaged. This is possible only in ASCII files, if the section is
    /// truncated, or if its braces or quotes don't match. The remaining records can still be read: otherwise,
    /// the section can't be opened. `GetError` reports the damage only when the section is opened for the
    /// first time.
    bool ProjectIsSectionDamaged() const;
    ESectionMode ProjectGetCurrentSectionMode() const;
    int ProjectGetCurrentSectionVersion() const;
    int ProjectGetSectionVersion(int index) const;
    int ProjectGetExtensionSectionCount() const;
    static void ProjectConvertVersionNumber(int version, int& major, int& minor, int& revision);

    // Passwords and checksums.

    /// Stores a password in the section that is being written. Returns false for ASCII files. Call this
    /// function outside of all blocks, and at most once for each section. The password isn't safe: everyone
    /// who has the file can decode it.
    bool WritePassword(const char* password);
    bool CheckPassword(const char* password);
    bool CheckCRC();

    // Folders and paths. The strings from `GetFullPath`, `GetFullFilePath`, `GetRelativePath` and
    // `GetRelativeFilePath` are valid until the next call of any of these four functions.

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
    /// Does nothing. Call the overload without a name to begin a block.
    void FieldWriteBlockBegin(const char* name);
    void FieldWriteBlockEnd();
    /// Begins a record called `objectType` with the value `name`, and then the block of this record. If
    /// `subType` isn't null, the block starts with a record "Type" that contains `subType`.
    void FieldWriteObjectBegin(const char* objectType, const char* name, const char* subType = nullptr);
    void FieldWriteObjectEnd();
    void FieldWriteObjectReference(const char* reference);
    void FieldWriteObjectReference(const char* name, const char* reference);
    void CheckValidityOfFieldName(const char* name);
    /// Writes a line with a comment to an ASCII file. Does nothing if the file is binary.
    void WriteComments(const char* text);

    // Writing values. Without `name`, the functions add a value to the open record. With `name`, they write a
    // new record that contains only this value.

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

    // Writing arrays to the open record. An array has `count` elements, and each element has `components`
    // numbers. `stride` is the distance in bytes from the start of an element to the start of the next one.
    // If `stride` is 0, there are no gaps between the elements.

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

    /// Embeds the file `fileName` in the open record of a binary project. If this file doesn't exist, embeds
    /// the file `relativeFileName`. If the project already contains `fileName`, returns true without writing
    /// it again. Returns false if the file can't be read, if it is too large (see `GetRoomLeft`), or if the
    /// project is an ASCII file.
    bool FieldWriteEmbeddedFile(const KString& fileName, const KString& relativeFileName);

    // Reading records. Names of records aren't case-sensitive.

    /// Returns the number of different record names at the current level, which is the innermost open block,
    /// or the section if no block is open.
    int FieldGetCount() const;
    /// Returns the name at `index` in the sorted list of record names at the current level. Each name is
    /// listed once.
    const char* FieldGetName(int index) const;
    int FieldGetInstanceCount(const char* name) const;
    /// Opens the next record called `name`. Returns false if there is none. After `FieldReadEnd`, the next
    /// call opens the following record with this name.
    bool FieldReadBegin(const char* name);
    bool FieldReadBegin(const char* name, int instance);
    bool FieldReadBegin(int field, int instance);
    void FieldReadEnd();
    void FieldReadResetPosition();
    bool FieldReadIsBlock() const;
    bool FieldReadBlockBegin();
    void FieldReadBlockEnd();

    // Reading values of the open record, one after the other. If there are no more values, the result is 0,
    // an empty string or null.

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
    /// Returns the data of a raw value. `size` receives the number of bytes. The pointers from `FieldReadR`,
    /// `FieldReadC` and `FieldReadS` are valid until you read another string, raw value or array of this
    /// record, or leave the block or section that contains it.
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

    // Reading the next record called `name`. If there is no such record, the result is the default value. If
    // `defaultValues` is null, `values` is left unchanged instead.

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

    // Reading arrays. The pointers are never null. They are valid as long as the pointers from `FieldReadR`.
    // If the next value isn't an array of the requested type, `count` becomes 0, and you can still read the
    // value with another function. If the array is damaged, `count` becomes 0, and `GetError` reports the
    // name of the record.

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

/// Creates a `KZem`, which the caller has to delete. Returns null if there isn't enough memory.
ZEMSDK_API KZem* KZemObjectCreate();

}  // namespace zemsdk_vq_infra
