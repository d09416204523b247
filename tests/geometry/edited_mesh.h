#pragma once

// Helpers for tests that edit meshes.

#include "tests/attributes/manager_fixture.h"
#include "tests/geometry/tagged_mesh.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"

namespace tagged_mesh {

using Ints = std::vector<int>;

inline KZemMesh* MakeTagged(KZemSdkManager* manager, int pointCount, const Polygons& polygons)
{
    KZemMesh* mesh = MakeMesh(manager, pointCount, polygons);
    Tag(*mesh);
    return mesh;
}

/// Returns the layer values of each corner. Depending on the mapping mode, these are the values of its
/// control point, of the corner itself, of its polygon or of the edge that starts there. Unlike `ReadTags`,
/// this function distinguishes control points with the same position.
inline Tags ReadCornerTags(KZemMesh& mesh)
{
    const std::vector<std::string> corners = NameComponents(mesh, Element::eByPolygonVertex);
    Tags tags;
    for (int i = 0; i < mesh.GetLayerCount(); ++i) {
        ForEachTaggedElement(*mesh.GetLayer(i), [&](int type, bool isUV, auto& element, auto& values) {
            const std::string slot =
                "layer " + std::to_string(i) + (isUV ? ", UVs " : ", type ") + std::to_string(type) + ", ";
            const bool isDirect = element.GetReferenceMode() == Element::eDirect;
            EXPECT_EQ(isDirect ? values.GetCount() : element.GetIndexArray().GetCount(),
                      int(NameComponents(mesh, element.GetMappingMode()).size()))
                << slot;
            for (int polygon = 0, corner = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
                for (int k = 0; k < mesh.GetPolygonSize(polygon); ++k, ++corner) {
                    const int byMapping[] = {-1, mesh.GetPolygonVertex(polygon, k), corner, polygon,
                                             mesh.GetMeshEdgeIndexForPolygon(polygon, k)};
                    const int at = byMapping[element.GetMappingMode()];
                    const auto value = values.GetAt(isDirect ? at : element.GetIndexArray().GetAt(at));
                    tags[slot + corners[corner]].assign(reinterpret_cast<const char*>(&value), sizeof(value));
                }
            }
        });
    }
    return tags;
}

/// Returns the name of the first value in `part` that is missing in `whole` or differs there. Returns an
/// empty string if there is none.
inline std::string FirstUnexpected(const Tags& part, const Tags& whole)
{
    for (const auto& [name, value] : part) {
        const auto found = whole.find(name);
        if (found == whole.end() || found->second != value) return name;
    }
    return "";
}

template <class T>
void SetElement(KZemLayerElementTemplate<T>& element, Element::EMappingMode mapping,
                const std::vector<T>& values, const Ints& indices = {})
{
    element.SetMappingMode(mapping);
    element.SetReferenceMode(indices.empty() ? Element::eDirect : Element::eIndexToDirect);
    for (const T& value : values) element.GetDirectArray().Add(value);
    for (const int index : indices) element.GetIndexArray().Add(index);
}

template <class Kind>
Kind& AddElement(KZemGeometryBase& geometry, Type type, bool isUV = false)
{
    return *static_cast<Kind*>(geometry.GetOrCreateLayer(0)->CreateLayerElementOfType(type, isUV));
}

using Weights = std::vector<std::pair<int, double>>;

inline KZemCluster* AddSkin(KZemMesh& mesh, const Weights& weights)
{
    KZemSkin* skin = KZemSkin::Create(mesh.GetZemSdkManager(), "");
    KZemCluster* cluster = KZemCluster::Create(mesh.GetZemSdkManager(), "");
    for (const auto& [point, weight] : weights) cluster->AddControlPointIndex(point, weight);
    skin->AddCluster(cluster);
    mesh.AddDeformer(skin);
    return cluster;
}

inline Weights WeightsOf(const KZemCluster& cluster)
{
    Weights weights;
    for (int i = 0; i < cluster.GetControlPointIndicesCount(); ++i)
        weights.emplace_back(cluster.GetControlPointIndices()[i], cluster.GetControlPointWeights()[i]);
    return weights;
}

/// Adds a shape whose control point `i` is at x = 100 + `i`.
inline KZemShape* AddShape(KZemMesh& mesh, int pointCount)
{
    KZemShape* shape = KZemShape::Create(mesh.GetZemSdkManager(), "");
    for (int i = 0; i < pointCount; ++i) shape->SetControlPointAt(KZemVector4(100 + i, 0, 0), i);
    mesh.AddShape(shape, "Smile");
    return shape;
}

inline Ints XsOf(const KZemGeometryBase& geometry)
{
    Ints xs;
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
        xs.push_back(int(geometry.GetControlPoints()[i].x));
    return xs;
}

}  // namespace tagged_mesh
