#pragma once

#include <cstdio>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/baking_writer.h"

namespace zemsdk_vq_infra {

/// Writes each mesh, NURBS and patch of a scene as a polyface mesh in world coordinates, on a layer of its
/// own. Hosts usually reach it through `KZemExporter`; its options stand under "Export|AdvOptGrp|Hrl".
class ZEMSDK_API KZemWriterHrl : public KZemBakingWriter {
public:
    KZemWriterHrl(KZemSdkManager& manager, int pluginID);
    /// Closes an open file.
    ~KZemWriterHrl() override;

    using KZemWriter::FileCreate;

    /// Makes no folders.
    bool FileCreate(char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() override;

    /// Null: the options are in the IO settings.
    KZemStreamOptions* GetWriteOptions() override;
    /// Leaves the scene as it was. The message tells of geometry that was left out.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;
    /// Encodes the names. `Write`, which calls it, gives the scene its own back.
    bool PreprocessScene(KZemScene& scene) override;
    /// There is nothing to set back: always false.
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
