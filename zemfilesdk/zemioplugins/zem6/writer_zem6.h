#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/native/writer_native.h"

namespace zemsdk_vq_infra {

class KZemExporter;
class KZemWriterZem6Impl;

/// Writes native files of version 6. Hosts usually use this class through `KZemExporter`. The export version
/// (see `SetFileExportVersion`) determines which programs can read the file.
class ZEMSDK_API KZemWriterZem6 : public KZemWriterNative {
public:
    KZemWriterZem6(KZemSdkManager& manager, KZemExporter& exporter, int pluginID);
    /// Closes the file if it is still open.
    ~KZemWriterZem6() override;

    /// Sets whether `FileCreate` creates an ASCII, binary or encrypted file. `fileMode` is an `EZemFileMode`.
    /// The default is `eZemFileBinary`.
    void SetFileMode(int fileMode);

    /// Writes the document. Returns false and sets the writer's error if this fails. If the document was
    /// written, but some media couldn't be embedded, sets the error and returns true.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;

    /// Changes the scene so that it can be written. Makes the names of its objects unique, and gives names to
    /// node attributes, deformers and clusters that have none. Depending on the export version, also assigns
    /// textures to the layers of meshes, and excludes properties that this version doesn't support.
    ///
    /// `Write` calls this function, and undoes the changes afterwards. Always returns true.
    bool PreprocessScene(KZemScene& scene) override;
    /// Undoes the changes of `PreprocessScene`, except for the changed names.
    ///
    /// The return value depends only on the export version, and doesn't report a failure. It is false for
    /// "ZEM200900" and "ZEM201000", and true for all other versions.
    bool PostprocessScene(KZemScene& scene) override;
    void PluginWriteParameters(KZemObject& parameters) override;

    bool Write(KZemDocument* document, KZemStreamOptions* options, KZem* file) override;

private:
    friend class KZemWriterZem6Impl;

    native::KWriterState& GetState() override;

    std::unique_ptr<KZemWriterZem6Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
