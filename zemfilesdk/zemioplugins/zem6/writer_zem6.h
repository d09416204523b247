#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemExporter;
class KZemWriterZem6Impl;

/// Writes native files of version 6, for any of the programs that `SetFileExportVersion` names. Hosts usually
/// reach it through `KZemExporter`.
class ZEMSDK_API KZemWriterZem6 : public KZemWriter {
public:
    KZemWriterZem6(KZemSdkManager& manager, KZemExporter& exporter, int pluginID);
    /// Closes an open file.
    ~KZemWriterZem6() override;

    /// One of `EZemFileMode`; binary unless this says otherwise.
    void SetFileMode(int fileMode);

    using KZemWriter::FileCreate;
    bool FileCreate(char* fileName) override;
    /// False when anything written was lost.
    bool FileClose() override;
    /// True also after a creation that failed.
    bool IsFileOpen() override;

    /// New options, which the caller destroys.
    KZemStreamOptions* GetWriteOptions() override;
    /// False, with the error set, when the file isn't whole.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;

    /// Names what has no name, makes names unique, and hides the properties that the export version doesn't
    /// know. The names stay; the rest is undone by `PostprocessScene`.
    bool PreprocessScene(KZemScene& scene) override;
    bool PostprocessScene(KZemScene& scene) override;
    void PluginWriteParameters(KZemObject& parameters) override;

    /// The file is not looked at.
    virtual KZemStreamOptions* GetWriteOptions(KZem* file);
    /// The sections alone, without events and preparation, into a file that the caller has created; null
    /// stands for the writer's own.
    virtual bool Write(KZemDocument* document, KZemStreamOptions* options, KZem* file);

private:
    friend class KZemWriterZem6Impl;

    std::unique_ptr<KZemWriterZem6Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
