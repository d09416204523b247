#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/native/writer_native.h"

namespace zemsdk_vq_infra {

class KZemExporter;
class KZemWriterZem7Impl;

/// Writes native files of version 7. Hosts usually use this class through `KZemExporter`.
class ZEMSDK_API KZemWriterZem7 : public KZemWriterNative {
public:
    /// `fileMode` is an `EZemFileMode`. It specifies whether `FileCreate` creates an ASCII, binary or
    /// encrypted file.
    KZemWriterZem7(KZemSdkManager& manager, KZemExporter& exporter, int fileMode, int pluginID);
    /// Closes the file if it is still open.
    ~KZemWriterZem7() override;

    using KZemWriterNative::GetWriteOptions;
    /// Returns a new options object, which the caller destroys. While it exists, the export options
    /// "EMBEDDED", "COLLAPSE EXTERNALS" and "Compress_Arrays" are on by default in the calling thread. If the
    /// host has set one of them in `KZemIOSettings`, the host's value applies.
    KZemStreamOptions* GetWriteOptions() override;
    /// Writes the document. Check the writer's error afterwards: the function can return true even if the
    /// file couldn't be written completely.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;

    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing and returns false.
    bool PostprocessScene(KZemScene& scene) override;

    bool Write(KZemDocument* document, KZemStreamOptions* options, KZem* file) override;

private:
    native::KWriterState& GetState() override;

    std::unique_ptr<KZemWriterZem7Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
