#pragma once

#include <cstdio>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/baking_writer.h"

namespace zemsdk_vq_infra {

/// Writes the meshes, NURBS surfaces and patches of a scene to an HRL drawing. The geometry of each node
/// becomes a polyface mesh in world space, on its own layer.
///
/// Hosts usually use this class through `KZemExporter`. The export options are in the IO settings, at
/// "Export|AdvOptGrp|Hrl".
class ZEMSDK_API KZemWriterHrl : public KZemBakingWriter {
public:
    KZemWriterHrl(KZemSdkManager& manager, int pluginID);
    /// Closes the file if it is open.
    ~KZemWriterHrl() override;

    using KZemWriter::FileCreate;

    /// Creates the file. Returns false if this fails, for example because the folder doesn't exist.
    bool FileCreate(char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() override;

    /// Returns null: the options are in the IO settings (`KZemIOSettings`).
    KZemStreamOptions* GetWriteOptions() override;
    /// Writes the scene without changing it. The message (`GetMessage`) names content that the writer has
    /// left out, such as vertex colors.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;
    /// Replaces special characters in names, and makes the names unique. Renames a node without a name to
    /// "0", like the default layer, or to "00" and so on if another node has this name. `Write` calls this
    /// function, and restores the names at the end.
    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing and returns false. `Write` restores the names itself.
    bool PostprocessScene(KZemScene& scene) override;

private:
    class KPairs;

    void WriteLayerTable(KPairs& out, KZemNode& root);
    void WritePolyfaceMesh(KPairs& out, KZemNode& node);

    FILE* mFile = nullptr;
    bool mTriangulate = true;
    bool mDeformation = true;
};

}  // namespace zemsdk_vq_infra
