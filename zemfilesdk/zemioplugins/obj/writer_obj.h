#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/baking_writer.h"

namespace zemsdk_vq_infra {

class KZemExporter;
class KZemSurfaceMaterial;
class KZemTexture;
struct KZemWriterObjPrivate;

/// Writes the meshes, NURBS surfaces and patches of a scene to an OBJ file. The geometry of each node becomes
/// a group with points in world space.
///
/// If the scene has materials or textures, the writer also creates a material library, and copies the diffuse
/// textures to the folder of the OBJ file.
///
/// The message (`GetMessage`) names content that the writer has left out, such as vertex colors.
class ZEMSDK_API KZemWriterObj : public KZemBakingWriter {
public:
    /// `exporter` is the exporter that uses this writer, or null. If there is one, the material library is
    /// named after the exporter's file, because the exporter can pass a temporary file name to `FileCreate`.
    KZemWriterObj(KZemSdkManager& manager, int pluginID, KZemExporter* exporter = nullptr);
    ~KZemWriterObj() override;

    /// Creates the file, and any missing folders in its path.
    bool FileCreate(char* name) override;
    using KZemWriter::FileCreate;
    bool FileClose() override;
    bool IsFileOpen() override;

    /// Returns null: the options are in the IO settings (`KZemIOSettings`).
    KZemStreamOptions* GetWriteOptions() override;
    /// Writes the scene without changing it. Returns false if the OBJ file or its material library can't be
    /// written completely, for example because the disk is full. An existing material library then keeps its
    /// content.
    ///
    /// If the material library can't even be created, for example because it is write-protected, the function
    /// returns true. It then records the error `eEmbeddedOutOfSpace` and adds the reason to the message.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;
    /// Replaces special characters in names, and makes the names unique. `Write` calls this function, and
    /// restores the names at the end.
    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing and returns false. `Write` restores the names itself.
    bool PostprocessScene(KZemScene& scene) override;

    // Steps of `Write` for nodes.

    /// Calls `CheckMaterials` for the node and all its descendants. Returns false if `node` is null.
    bool InitNodes(KZemNode* node);
    /// Whether the node has a mesh, a NURBS surface or a patch.
    bool IsGeometryNode(KZemNode* node);
    /// Checks whether the node has a material or a diffuse texture. If so, `Write` creates a material
    /// library. Always returns true.
    bool CheckMaterials(KZemNode* node);
    /// Prepares the mesh that is written for the node. Depending on the export options, this mesh is
    /// triangulated and deformed. The geometry in the scene doesn't change. Returns false if the node has no
    /// geometry that can be written.
    bool TriangulateGeometry(KZemNode* node);
    void WriteNode(KZemNode* node, bool recursive);

    // Steps of `Write` for the material library, which is kept in memory until the OBJ file is complete.

    /// Starts a new material library. Returns false if no OBJ file is open.
    bool InitMtlLib();
    /// Adds a material to the library. Returns false if `InitMtlLib` hasn't been called, or if `name` or
    /// `material` is null.
    bool WriteMaterial(const char* name, KZemSurfaceMaterial* material, KZemTexture* texture);
    /// Returns the index of the library entry for this combination of material and texture, or -1 if there is
    /// none.
    int FindObjMaterial(KZemSurfaceMaterial* material, KZemTexture* texture);
    /// Deletes the material library from memory. Always returns true.
    bool DestroyObjMaterials();
    /// Copies the texture file `path` to the folder of the OBJ file, unless the copy already exists. If this
    /// fails, adds the reason to the message and returns false.
    bool CopyTextureFile(const char* path);

private:
    bool WriteScene(KZemScene& scene);
    void WriteGroup(KZemNode& node);
    /// Selects the material and the texture for the following faces in the file. If this combination is new,
    /// adds it to the material library.
    void UseMaterial(KZemSurfaceMaterial* material, KZemTexture* texture);
    bool StoreLibrary();

    std::unique_ptr<KZemWriterObjPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
