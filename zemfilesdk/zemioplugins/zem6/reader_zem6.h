#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/reader.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemImporter;
class KZemReaderZem6Impl;

/// Reads native files of version 6. Hosts usually reach it through `KZemImporter`.
class ZEMSDK_API KZemReaderZem6 : public KZemReader {
public:
    KZemReaderZem6(KZemSdkManager& manager, KZemImporter& importer, int pluginID);
    /// Closes an open file.
    ~KZemReaderZem6() override;

    void GetVersion(int& major, int& minor, int& revision) override;
    /// The flags ask for the axis system and unit, and for the statistics, to be read while opening. They
    /// hold for later files too.
    bool FileOpen(char* fileName, EFileOpenSpecialFlags flags) override;
    /// The stream stays the caller's. Nothing is read while opening.
    bool FileOpen(KFile* stream) override;
    bool FileOpen(char* fileName) override;
    using KZemReader::FileOpen;
    bool FileClose() override;
    /// True also after an opening that failed.
    bool IsFileOpen() override;

    /// New options with the takes and the scene information of the file, or null. The caller destroys them.
    KZemStreamOptions* GetReadOptions(bool parseFile = true) override;
    /// A scene is cleared first. After a failure the document keeps what was read.
    bool Read(KZemDocument* document, KZemStreamOptions* options) override;
    void PluginReadParameters(KZemObject& parameters) override;

    bool GetAxisInfo(KZemAxisSystem* axisSystem, KZemSystemUnit* systemUnit) override;
    bool GetStatistics(KZemStatistics* statistics) override;

    // The same on a file that the caller has opened; null stands for the reader's own.

    virtual KZemStreamOptions* GetReadOptions(KZem* file, bool parseFile = true);
    virtual bool Read(KZemDocument* document, KZemStreamOptions* options, KZem* file);

private:
    friend class KZemReaderZem6Impl;

    std::unique_ptr<KZemReaderZem6Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
