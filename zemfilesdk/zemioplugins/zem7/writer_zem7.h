#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemExporter;
class KZemWriterZem7Impl;

/// Writes native files of version 7. Hosts usually reach it through `KZemExporter`.
class ZEMSDK_API KZemWriterZem7 : public KZemWriter {
public:
    /// The file mode is one of `EZemFileMode`.
    KZemWriterZem7(KZemSdkManager& manager, KZemExporter& exporter, int fileMode, int pluginID);
    /// Closes an open file.
    ~KZemWriterZem7() override;

    using KZemWriter::FileCreate;

    bool FileCreate(char* fileName) override;
    /// False when anything written was lost.
    bool FileClose() override;
    /// True also after a creation that failed.
    bool IsFileOpen() override;

    /// New options, which the caller destroys. Puts the export settings of this version to their defaults.
    KZemStreamOptions* GetWriteOptions() override;
    /// Failures of the file show in the error record, not in the result.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;

    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing, and answers false.
    bool PostprocessScene(KZemScene& scene) override;

    /// New options without a change to the settings; the file is not looked at.
    virtual KZemStreamOptions* GetWriteOptions(KZem* file);
    /// The sections alone, without events and preparation, into a file that the caller has created; null
    /// stands for the writer's own.
    virtual bool Write(KZemDocument* document, KZemStreamOptions* options, KZem* file);

private:
    std::unique_ptr<KZemWriterZem7Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
