#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/native/writer_native.h"

namespace zemsdk_vq_infra {

class KZemExporter;
class KZemWriterZem7Impl;

/// Writes native files of version 7. Hosts usually reach it through `KZemExporter`.
class ZEMSDK_API KZemWriterZem7 : public KZemWriterNative {
public:
    /// The file mode is one of `EZemFileMode`.
    KZemWriterZem7(KZemSdkManager& manager, KZemExporter& exporter, int fileMode, int pluginID);
    /// Closes an open file.
    ~KZemWriterZem7() override;

    using KZemWriterNative::GetWriteOptions;
    /// Returns new options, which the caller destroys. As long as they exist, the calling thread sees the
    /// defaults of this version for the export options that the host hasn't set: media are embedded.
    KZemStreamOptions* GetWriteOptions() override;
    /// Failures of the file show in the error record, not in the result.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;

    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing, and answers false.
    bool PostprocessScene(KZemScene& scene) override;

    bool Write(KZemDocument* document, KZemStreamOptions* options, KZem* file) override;

private:
    native::KWriterState& GetState() override;

    std::unique_ptr<KZemWriterZem7Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
