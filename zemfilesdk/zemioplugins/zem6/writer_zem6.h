#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/native/writer_native.h"

namespace zemsdk_vq_infra {

class KZemExporter;
class KZemWriterZem6Impl;

/// Writes native files of version 6, for any of the programs that `SetFileExportVersion` names. Hosts usually
/// reach it through `KZemExporter`.
class ZEMSDK_API KZemWriterZem6 : public KZemWriterNative {
public:
    KZemWriterZem6(KZemSdkManager& manager, KZemExporter& exporter, int pluginID);
    /// Closes an open file.
    ~KZemWriterZem6() override;

    /// One of `EZemFileMode`; binary unless this says otherwise.
    void SetFileMode(int fileMode);

    /// False, with the error set, when the file isn't whole.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;

    /// Names what has no name, makes names unique, and hides the properties that the export version doesn't
    /// know. `Write`, which calls it, puts all back; `PostprocessScene` all but the names.
    bool PreprocessScene(KZemScene& scene) override;
    bool PostprocessScene(KZemScene& scene) override;
    void PluginWriteParameters(KZemObject& parameters) override;

    bool Write(KZemDocument* document, KZemStreamOptions* options, KZem* file) override;

private:
    friend class KZemWriterZem6Impl;

    native::KWriterState& GetState() override;

    std::unique_ptr<KZemWriterZem6Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
