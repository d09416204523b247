#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/baking_writer.h"

namespace zemsdk_vq_infra {

class KZemExporter;
class KZemSurfaceMaterial;
class KZemTexture;
struct KZemWriterObjPrivate;

/// Writes the meshes, NURBS and patches of a scene as the groups of an OBJ file, in world space, with a
/// material library and copies of the diffuse textures beside it.
///
/// Afterwards the scene is what it was before, names included. What the format has no place for is told in
/// the message text.
class ZEMSDK_API KZemWriterObj : public KZemBakingWriter {
public:
    /// The library is named after the exporter's file: an exporter has it written under another name.
    KZemWriterObj(KZemSdkManager& manager, int pluginID, KZemExporter* exporter = nullptr);
    ~KZemWriterObj() override;

    /// Makes the folders that are missing.
    bool FileCreate(char* name) override;
    using KZemWriter::FileCreate;
    bool FileClose() override;
    bool IsFileOpen() override;

    /// Null: the options are those of the IO settings.
    KZemStreamOptions* GetWriteOptions() override;
    /// False also when the file or its library could not be stored; an old library then stays as it was. A
    /// library that can't even be begun doesn't stop the file: that is told as `eEmbeddedOutOfSpace` and in
    /// the message text.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;
    /// Encodes the names. `Write`, which calls it, gives the scene its own back.
    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing, and answers false.
    bool PostprocessScene(KZemScene& scene) override;

    // The steps of `Write`: nodes.

    /// `CheckMaterials` for the node and all below it; false for null.
    bool InitNodes(KZemNode* node);
    /// Whether the attribute is a mesh, a NURBS or a patch.
    bool IsGeometryNode(KZemNode* node);
    /// Notes that the file needs a library when the node has a material or a diffuse texture. Always true.
    bool CheckMaterials(KZemNode* node);
    /// Makes the copy of the node's geometry from which its group is written; false when there is no mesh.
    bool TriangulateGeometry(KZemNode* node);
    void WriteNode(KZemNode* node, bool recursive);

    // The steps of `Write`: the library, which is gathered in memory until the file is complete.

    /// Begins the library; false without an open file.
    bool InitMtlLib();
    /// One block; false when no library is begun.
    bool WriteMaterial(const char* name, KZemSurfaceMaterial* material, KZemTexture* texture);
    /// The number of the block for exactly that pair, or -1.
    int FindObjMaterial(KZemSurfaceMaterial* material, KZemTexture* texture);
    /// Forgets the library and its blocks. Always true.
    bool DestroyObjMaterials();
    /// Puts a copy beside the file, unless there is one. A failure is told in the message text.
    bool CopyTextureFile(const char* path);

private:
    bool WriteScene(KZemScene& scene);
    void WriteGroup(KZemNode& node);
    /// Switches to the block of the pair, which is made when it is the first use.
    void UseMaterial(KZemSurfaceMaterial* material, KZemTexture* texture);
    bool StoreLibrary();

    std::unique_ptr<KZemWriterObjPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
