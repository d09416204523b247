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

    KZemReaderNative(KZemSdkManager& manager, int pluginID) : KZemReader(manager, pluginID) {}

    void GetVersion(int& major, int& minor, int& revision) override;
    /// Opens a file. `flags` specify what to read from it immediately: the axis system and the unit, the
    /// statistics, or both. The flags also apply to files that you open later without flags.
    bool FileOpen(char* fileName, EFileOpenSpecialFlags flags) override;
    bool FileOpen(KFile* stream, EFileOpenSpecialFlags flags) override;
    bool FileOpen(char* fileName) override;
    bool FileClose() override;
    /// Whether `FileOpen` was called since the last `FileClose`, even if the file couldn't be opened.
    bool IsFileOpen() override;

    /// Returns new options with the takes and the scene information of the file. The caller must destroy the
    /// options. Returns null if reading them fails, or if `parseFile` is false and the file has no summary.
    KZemStreamOptions* GetReadOptions(bool parseFile = true) override;
    /// Reads the file into a document. If the document is a scene, clears it first. If reading fails, the
    /// document keeps what has been read.
    bool Read(KZemDocument* document, KZemStreamOptions* options) override;

    bool GetAxisInfo(KZemAxisSystem* axisSystem, KZemSystemUnit* systemUnit) override;
    bool GetStatistics(KZemStatistics* statistics) override;

    // Reading from a file that the caller has opened.

    /// Does the same as the overload without `file`, but reads from `file`. If `file` is null, reads from the
    /// file that `FileOpen` has opened.
    virtual KZemStreamOptions* GetReadOptions(KZem* file, bool parseFile = true);
    /// Does the same as the overload without `file`, but reads from `file`. If `file` is null, reads from the
    /// file that `FileOpen` has opened.
    virtual bool Read(KZemDocument* document, KZemStreamOptions* options, KZem* file);

protected:
    /// Sets the default render resolution to the one in the file that was just opened. Removes it if the file
    /// contains none.
    void TakeRenderResolution();

private:
    void SetFlags(EFileOpenSpecialFlags flags);
    virtual native::KReaderState& GetState() = 0;
};

}  // namespace zemsdk_vq_infra
