/*
 * Assembles small scenes for tests of materials and textures. Materials, textures, texture stacks
 * and nodes are all created in the one scene that the constructor makes, while layer elements are
 * created in their mesh or geometry. A new object takes part in a model only once it is linked: a
 * mesh and its materials through `Node`, textures through `Stack` or `Paint`. `Mesh` and `Paint`
 * both leave it to `SetIndices` to decide how indices map to polygons.
 */
#pragma once

#include <string>
#include <vector>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/layered_texture.h"
#include "zemfilesdk/shading/materials/surface_phong.h"

namespace zemsdk_vq_infra {

/// Builds scenes with materials and textures. The functions with indices expect an index for each polygon, or
/// a single index for the whole mesh.
struct TexturedScene {
    using Kind = KZemLayerElement::ELayerElementType;

    explicit TexturedScene(KZemSdkManager* manager) : scene(KZemScene::Create(manager, "")) {}

    KZemSurfacePhong* Material(const std::string& name)
    {
        return KZemSurfacePhong::Create(scene, name.c_str());
    }
    KZemTexture* Texture(const std::string& name) { return KZemTexture::Create(scene, name.c_str()); }

    // Connects the textures in the given order. The `int` of each pair is cast to an `EBlendMode`
    // unchecked.
    KZemLayeredTexture* Stack(const std::vector<std::pair<KZemTexture*, int>>& inputs)
    {
        KZemLayeredTexture* stack = KZemLayeredTexture::Create(scene, "stack");
        for (const auto& [texture, mode] : inputs) {
            stack->ConnectSrcObject(texture);
            // The texture must be connected first, as this relies on the connection having added
            // an entry to the blend modes. The last entry belongs to the new texture: index 0
            // after the first, 1 after the second.
            stack->SetTextureBlendMode(stack->GetBlendModes().GetCount() - 1,
                                       KZemLayeredTexture::EBlendMode(mode));
        }
        return stack;
    }

    /// Creates a mesh of triangles. If there are no indices, the mesh has no material element.
    KZemMesh* Mesh(int polygons, const std::vector<int>& materialIndices)
    {
        KZemMesh* mesh = KZemMesh::Create(scene, "");
        mesh->InitControlPoints(3);
        for (int i = 0; i < polygons; ++i) {
            mesh->BeginPolygon();
            // All polygons share control points 0, 1 and 2, whose positions aren't set here.
            for (int corner = 0; corner < 3; ++corner) mesh->AddPolygon(corner);
            mesh->EndPolygon();
        }
        if (!materialIndices.empty()) {
            KZemLayerElementMaterial* element = KZemLayerElementMaterial::Create(mesh, "");
            SetIndices(*element, materialIndices);
            mesh->GetOrCreateLayer(0)->SetMaterials(element);
        }
        return mesh;
    }

    // The node becomes a child of the root node. Geometries and materials are added in the order
    // of the lists.
    KZemNode* Node(const std::vector<KZemGeometry*>& geometries,
                   const std::vector<KZemSurfaceMaterial*>& materials)
    {
        KZemNode* node = KZemNode::Create(scene, "node");
        scene->GetRootNode()->AddChild(node);
        for (KZemGeometry* geometry : geometries) node->AddNodeAttribute(geometry);
        for (KZemSurfaceMaterial* material : materials) node->AddMaterial(material);
        return node;
    }

    /// Assigns textures to the polygons of a geometry, with a texture element in a layer.
    static KZemLayerElementTexture* Paint(KZemGeometry* geometry, int layer, Kind kind,
                                          const std::vector<KZemTexture*>& textures,
                                          const std::vector<int>& indices, int mode = 0)
    {
        KZemLayerElementTexture* element = KZemLayerElementTexture::Create(geometry, "");
        // The position in `textures` is the value to use in `indices`: 1 selects the second
        // texture.
        for (KZemTexture* texture : textures) element->GetDirectArray().Add(texture);
        SetIndices(*element, indices);
        element->SetBlendMode(KZemLayerElementTexture::EBlendMode(mode));
        geometry->GetOrCreateLayer(layer)->SetTextures(kind, element);
        return element;
    }

    /// Creates a UV element with the single value (u, 0).
    static KZemLayerElementUV* UVs(KZemMesh* mesh, int layer, Kind kind, const std::string& name, double u)
    {
        KZemLayerElementUV* uvs = KZemLayerElementUV::Create(mesh, name.c_str());
        // One value serves the whole mesh, so a test can tell UV elements apart by `u`.
        uvs->SetMappingMode(KZemLayerElement::eAllSame);
        uvs->GetDirectArray().Add(KZemVector2(u, 0));
        mesh->GetOrCreateLayer(layer)->SetUVs(uvs, kind);
        return uvs;
    }

    template <class Element>
    static void SetIndices(Element& element, const std::vector<int>& indices)
    {
        element.SetReferenceMode(KZemLayerElement::eIndexToDirect);
        // The number of indices decides the mapping: {2} applies to the whole mesh, {0, 1, 1} to
        // three polygons in turn. The count isn't compared with the number of polygons.
        element.SetMappingMode(indices.size() > 1 ? KZemLayerElement::eByPolygon
                                                  : KZemLayerElement::eAllSame);
        for (const int index : indices) element.GetIndexArray().Add(index);
    }

    // Created in the constructor and not destroyed by this struct.
    KZemScene* scene;
};

}  // namespace zemsdk_vq_infra
