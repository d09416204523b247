#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element_array.h"
#include "zemfilesdk/io/writer.h"

struct _xmlNode;

namespace zemsdk_vq_infra {

class KFCurve;
class KZemCamera;
class KZemColor;
class KZemDocumentInfo;
class KZemExportMesh;
class KZemGeometryBase;
class KZemMesh;
class KZemSurfaceMaterial;
class KZemTexture;
class KZemVector4;
struct KZemWriterColladaPrivate;

/// Writes a scene as a Collada 1.4 document. Hosts usually reach it through `KZemExporter`; its options stand
/// under "Export|AdvOptGrp|Collada" of the IO settings.
///
/// Afterwards the scene is what it was before, but for its names, which stay encoded. What isn't written is
/// told as details of the entry "Reading or writing file." of the manager's user notification.
class ZEMSDK_API KZemWriterCollada : public KZemWriter {
public:
    KZemWriterCollada(KZemSdkManager& manager, int pluginID);
    ~KZemWriterCollada() override;

    using KZemWriter::FileCreate;
    /// Makes the folders that are missing.
    bool FileCreate(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override;
    /// Null: the options are those of the IO settings.
    KZemStreamOptions* GetWriteOptions() override;
    /// False also when the document could not be stored.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;
    /// Encodes the names, and moves the textures into the layers until a `Write` ends.
    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing, and answers false.
    bool PostprocessScene(KZemScene& scene) override;

    void AddNotificationError(const KString& text);
    void AddNotificationWarning(const KString& text);

private:
    /// For tests, which call the steps one by one.
    friend struct KColladaWriterSteps;

    // The document: writer_collada.cpp. Elements are null after a failure.

    bool WriteScene(KZemScene& scene);
    _xmlNode* ExportAsset(_xmlNode* root, KZemDocumentInfo* info);
    _xmlNode* ExportVisualScene(_xmlNode* root, KZemScene* scene);

    // Nodes, cameras and lights: node_writer.cpp.

    _xmlNode* ExportNodeRecursive(_xmlNode* parent, KZemNode* node);
    _xmlNode* ExportNode(_xmlNode* parent, KZemNode* node);
    bool ExportNodeContent(_xmlNode* element, KZemNode* node);
    bool ExportNodeTransforms(_xmlNode* element, KZemNode* node);
    /// Also for a skinned mesh, which has them on the element around its children.
    void AddTransforms(_xmlNode* element, KZemNode& node);
    /// Whether the post-rotation of a camera or a light is the one that makes it look along the format's
    /// axis.
    static bool IsTurnUndone(const KZemNode& node);
    bool ExportGeometryInstance(_xmlNode* element, KZemNode* node);
    static bool IsTranslationAnimated(KZemNode* node);
    static bool IsScalingAnimated(KZemNode* node);
    static bool DiffersFrom(const KZemVector4& vector, double value);
    static bool IsNonZero(const KZemVector4& vector);
    _xmlNode* ExportCamera(KZemNode* node);
    /// Without a node, the ambient light of the scene.
    _xmlNode* ExportLight(KZemNode* node);

    // Meshes: geometry_writer.cpp. Ids are those of the owner: the node or, for a morph target, the mesh.

    _xmlNode* ExportGeometry(KZemNode* node);
    _xmlNode* ExportMesh(KZemNode* node);
    _xmlNode* ExportPositions(_xmlNode* element, KZemMesh* mesh, const KZemObject& owner);
    _xmlNode* ExportLayerElements(_xmlNode* element, KZemMesh* mesh, const KZemObject& owner);
    _xmlNode* ExportNormals(_xmlNode* element, KZemMesh* mesh, const KZemObject& owner, const char* suffix,
                            int layerIndex);
    _xmlNode* ExportUVs(_xmlNode* element, KZemMesh* mesh, const KZemObject& owner, int layerIndex);
    _xmlNode* ExportVertexColors(_xmlNode* element, KZemMesh* mesh, const KZemObject& owner, int layerIndex);
    static void CopyVertexColors(KZemLayerElementArray& array, KArrayTemplate<KZemColor>& colors);
    _xmlNode* ExportVertices(_xmlNode* element, KZemMesh* mesh, const KZemObject& owner);
    /// The polygons of one material, or those without one.
    _xmlNode* ExportPolygons(_xmlNode* element, KZemMesh* mesh, KZemSurfaceMaterial* material,
                             const KZemObject& owner);
    _xmlNode* ExportLibraryGeometry(KZemMesh* mesh, const KString& id);
    /// The morph targets, each with a node in the visual scene.
    bool ExportPendingGeometries(_xmlNode* visualScene);

    // Materials and effects: material_writer.cpp.

    _xmlNode* ExportMaterial(KZemSurfaceMaterial* material);
    void ExportEffect(KZemSurfaceMaterial* material, const KString& id);
    bool ExportNodeMaterials(KZemNode* node, int count);

    // Textures, images, and what polygons wear: texture_writer.cpp.

    /// Finds what each polygon wears: the material that is made for its texture, else its own.
    void AssignMaterials(KZemNode& node, const KZemExportMesh& mesh);
    bool ExportTextures(KZemNode* node, KZemExportMesh& mesh);
    bool ExportEffectTexture(_xmlNode* material, KZemTexture* texture, const KString& imageId, int layerIndex,
                             int channelIndex);
    _xmlNode* ExportTextureElement(KZemTexture* texture, const KString& imageId, int layerIndex);
    /// The id of the image.
    const std::string& ExportImage(KZemTexture& texture);
    /// The material that is written for a texture which has none. It goes when `Write` ends.
    KZemSurfaceMaterial* GetTextureMaterial(KZemTexture* texture, int channelIndex);

    // Skins and shapes: controller_writer.cpp.

    bool ExportSkin(KZemNode* node, KZemMesh* mesh);
    bool ExportMorph(KZemNode* node, KZemMesh* mesh);
    void CopyMeshForShape(KZemMesh* destination, KZemMesh* source);

    // Animation: animation_writer.cpp.

    /// With all below it.
    bool ExportAnimation(KZemNode* node);
    bool SampleTransforms(KZemNode* node);
    bool ExportNodeAnimation(KZemNode* node, _xmlNode* animation);
    void ConvertFocalLengthCurve(KFCurve* destination, KFCurve* focalLength, KZemCamera* camera);
    bool ExportCurve(_xmlNode* animation, KZemNode* node, KFCurve* curve, const KString& target,
                     const KString& member, bool isMorph, bool isPercent, bool isAttribute);

    FILE* mFile = nullptr;
    /// Of one document: there from `PreprocessScene` until `Write` ends.
    std::unique_ptr<KZemWriterColladaPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
