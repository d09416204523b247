#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/reader.h"

namespace zemsdk_vq_infra {

class KZem;

namespace native {
class KReaderState;
}

/// The base class of the readers for all versions of the native format.
class ZEMSDK_API KZemReaderNative : public KZemReader {
public:
    using KZemReader::FileOpen;
    using KZemReader::KZemReader;

    void GetVersion(int& major, int& minor, int& revision) override;
    /// Opens a file. `flags` specify what to read from it immediately: the axis system and the unit, the
    /// statistics, or both. If you open other files without flags later, the same flags apply.
    bool FileOpen(char* fileName, EFileOpenSpecialFlags flags) override;
    bool FileOpen(KFile* stream, EFileOpenSpecialFlags flags) override;
    bool FileOpen(char* fileName) override;
    bool FileClose() override;
    /// Returns true after each call of `FileOpen`, even if it failed, until `FileClose` is called.
    bool IsFileOpen() override;

    /// Returns new options with the takes and the scene information of the file, or null if reading them
    /// fails. The caller must destroy them. If `parseFile` is false, also returns null for files without a
    /// summary.
    KZemStreamOptions* GetReadOptions(bool parseFile = true) override;
    /// Reads the file into a document. If the document is a scene, clears it first. If reading fails, the
    /// document keeps what has been read.
    bool Read(KZemDocument* document, KZemStreamOptions* options) override;

    bool GetAxisInfo(KZemAxisSystem* axisSystem, KZemSystemUnit* systemUnit) override;
    bool GetStatistics(KZemStatistics* statistics) override;

    // Reading from a file that the caller has opened.

    /// Does the same as the overload without `file`. If `file` is null, uses the file that the reader has
    /// opened.
    virtual KZemStreamOptions* GetReadOptions(KZem* file, bool parseFile = true);
    /// Does the same as the overload without `file`. If `file` is null, uses the file that the reader has
    /// opened.
    virtual bool Read(KZemDocument* document, KZemStreamOptions* options, KZem* file);

protected:
    /// Sets the default render resolution to that of the file that was just opened, or removes it if the file
    /// contains none.
    void TakeRenderResolution();

private:
    void SetFlags(EFileOpenSpecialFlags flags);
    virtual native::KReaderState& GetState() = 0;
};

}  // namespace zemsdk_vq_infra
