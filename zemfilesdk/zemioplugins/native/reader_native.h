#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/reader.h"

namespace zemsdk_vq_infra {

class KZem;

namespace native {
class KReaderState;
}

/// What the readers of all native versions have in common.
class ZEMSDK_API KZemReaderNative : public KZemReader {
public:
    using KZemReader::FileOpen;
    using KZemReader::KZemReader;

    void GetVersion(int& major, int& minor, int& revision) override;
    /// The flags ask for the axis system and unit, and for the statistics, to be read while opening. They
    /// hold for later files too.
    bool FileOpen(char* fileName, EFileOpenSpecialFlags flags) override;
    bool FileOpen(KFile* stream, EFileOpenSpecialFlags flags) override;
    bool FileOpen(char* fileName) override;
    bool FileClose() override;
    /// True also after an opening that failed.
    bool IsFileOpen() override;

    /// New options with the takes and the scene information of the file, or null. The caller destroys them.
    KZemStreamOptions* GetReadOptions(bool parseFile = true) override;
    /// A scene is cleared first. After a failure the document keeps what was read.
    bool Read(KZemDocument* document, KZemStreamOptions* options) override;

    bool GetAxisInfo(KZemAxisSystem* axisSystem, KZemSystemUnit* systemUnit) override;
    bool GetStatistics(KZemStatistics* statistics) override;

    // The same on a file that the caller has opened; null stands for the reader's own.

    virtual KZemStreamOptions* GetReadOptions(KZem* file, bool parseFile = true);
    virtual bool Read(KZemDocument* document, KZemStreamOptions* options, KZem* file);

protected:
    /// The one that was found while opening, in place of that of an earlier file.
    void TakeRenderResolution();

private:
    void SetFlags(EFileOpenSpecialFlags flags);
    virtual native::KReaderState& GetState() = 0;
};

}  // namespace zemsdk_vq_infra
