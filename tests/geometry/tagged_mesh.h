#pragma once

// Creates meshes with test values in all types of layer elements, for tests that copy, edit or store meshes.

#include <map>
#include <string>
#include <vector>

#include "tests/geometry/layered_geometry.h"
#include "zemfilesdk/geometry/mesh.h"

namespace tagged_mesh {

using namespace layered_geometry;
using Polygons = std::vector<std::vector<int>>;

/// Creates a mesh whose control point i is at x = i.
inline KZemMesh* MakeMesh(KZemSdkManager* manager, int pointCount, const Polygons& polygons)
{
    KZemMesh* mesh = KZemMesh::Create(manager, "Mesh");
    for (int i = 0; i < pointCount; ++i) mesh->SetControlPointAt(KZemVector4(i, i % 3, i * i % 7), i);
    for (const auto& polygon : polygons) {
        mesh->BeginPolygon();
        for (const int point : polygon) mesh->AddPolygon(point);
        mesh->EndPolygon();
    }
    return mesh;
}

inline Polygons PolygonsOf(const KZemMesh& mesh)
{
    Polygons polygons(mesh.GetPolygonCount());
    for (int i = 0; i < mesh.GetPolygonCount(); ++i) {
        for (int k = 0; k < mesh.GetPolygonSize(i); ++k) polygons[i].push_back(mesh.GetPolygonVertex(i, k));
    }
    return polygons;
}

inline std::vector<int> EdgesOf(const KZemMesh& mesh)
{
    return {mesh.mEdges.GetArray(), mesh.mEdges.GetArray() + mesh.GetMeshEdgeCount()};
}

inline const Polygons kCube = {{0, 1, 2, 3}, {7, 6, 5, 4}, {0, 4, 5, 1},
                               {1, 5, 6, 2}, {2, 6, 7, 3}, {3, 7, 4, 0}};

/// Returns a name for each component of a mapping mode, such as "edge 0-1" for an edge. The names contain the
/// x coordinates of the control points. So they stay the same if an edit changes the indices of control
/// points.
inline std::vector<std::string> NameComponents(const KZemMesh& mesh, int mode)
{
    const auto point = [&](int index) { return std::to_string(int(mesh.GetControlPoints()[index].x)); };
    std::vector<std::string> names;
    if (mode == Element::eByControlPoint) {
        for (int i = 0; i < mesh.GetControlPointsCount(); ++i) names.push_back("point " + point(i));
    } else if (mode == Element::eByEdge) {
        for (int i = 0, start, end; i < mesh.GetMeshEdgeCount(); ++i) {
            mesh.GetMeshEdgeVertices(i, start, end);
            names.push_back("edge " + std::min(point(start), point(end)) + "-" +
                            std::max(point(start), point(end)));
        }
    } else if (mode == Element::eByPolygon || mode == Element::eByPolygonVertex) {
        for (const auto& polygon : PolygonsOf(mesh)) {
            std::string name = "polygon";
            for (const int index : polygon) name += " " + point(index);
            if (mode == Element::eByPolygon) names.push_back(name);
            for (size_t k = 0; mode == Element::eByPolygonVertex && k < polygon.size(); ++k)
                names.push_back(name + " at " + point(polygon[k]));
        }
    }
    return names;
}

/// Calls `action(type, isUV, element, values)` for each layer element in the layer.
template <class Action>
void ForEachTaggedElement(KZemLayer& layer, Action action)
{
    ForEachElement(layer, [&](int type, bool isUV, auto* element) {
        if (element) action(type, isUV, *element, element->GetDirectArray());
    });
    if (auto* data = layer.GetUserData())
        action(int(Element::eUserData), false, *data, Tagger::HeatOf(*data));
}

/// Builds the edges, and fills eight layers with elements of all types. The elements are mapped by control
/// point in the first two layers, then by corner, by polygon and by edge. In each pair of layers, the first
/// has elements with direct values. The second has elements that find their values by indices, in reverse
/// order.
inline void Tag(KZemMesh& mesh)
{
    mesh.BuildMeshEdgeArray();
    int tag = 0;
    const auto next = [&](auto none) {
        using T = decltype(none);
        ++tag;
        if constexpr (std::is_pointer_v<T>) {
            return std::remove_pointer_t<T>::Create(mesh.GetZemSdkManager(), std::to_string(tag).c_str());
        } else if constexpr (std::is_arithmetic_v<T>) {
            return T(std::is_same_v<T, bool> ? tag % 3 == 0 : tag);
        } else if constexpr (std::is_same_v<T, KZemVector2>) {
            return T(tag, -tag);
        } else {
            return T(1.0 / tag, 0.5 / tag, 0.25, std::is_same_v<T, KZemColor> ? 0.5 : 0);
        }
    };
    KArrayTemplate<KZemDataType> types;
    KArrayTemplate<const char*> names;
    types.Add(DTDouble);
    names.Add("Heat");

    for (int i = 0; i < 8; ++i) {
        KZemLayer& layer = *mesh.GetOrCreateLayer(i);
        ForEachElement(layer,
                       [&](int type, bool isUV, auto*) { layer.CreateLayerElementOfType(Type(type), isUV); });
        layer.SetUserData(KZemLayerElementUserData::Create(&mesh, "", i, types, names));

        const auto mapping = Element::EMappingMode(1 + i / 2);
        const int count = int(NameComponents(mesh, mapping).size());
        ForEachTaggedElement(layer, [&](int, bool, auto& element, auto& values) {
            element.SetMappingMode(mapping);
            element.SetReferenceMode(i % 2 ? Element::eIndexToDirect : Element::eDirect);
            for (int k = 0; k < count; ++k) {
                values.Add(next(decltype(values.GetFirst())()));
                if (element.GetReferenceMode() != Element::eDirect)
                    element.GetIndexArray().Add(count - 1 - k);
            }
        });
    }
}

/// The bytes of each value. The key consists of the layer, the type of the element and the name of the
/// component.
using Tags = std::map<std::string, std::string>;

/// Returns the values of all components in the layer elements for which `wanted(type, isUV, element)` is
/// true.
template <class Wanted>
Tags ReadTags(KZemMesh& mesh, Wanted wanted)
{
    Tags tags;
    for (int i = 0; i < mesh.GetLayerCount(); ++i) {
        ForEachTaggedElement(*mesh.GetLayer(i), [&](int type, bool isUV, auto& element, auto& values) {
            if (!wanted(type, isUV, static_cast<const Element&>(element))) return;
            const std::string slot =
                "layer " + std::to_string(i) + (isUV ? ", UVs " : ", type ") + std::to_string(type);
            const std::vector<std::string> components = NameComponents(mesh, element.GetMappingMode());
            const bool isDirect = element.GetReferenceMode() == Element::eDirect;
            EXPECT_EQ(isDirect ? values.GetCount() : element.GetIndexArray().GetCount(),
                      int(components.size()))
                << slot;
            for (int k = 0; k < int(components.size()); ++k) {
                const auto value = values.GetAt(isDirect ? k : element.GetIndexArray().GetAt(k));
                tags[slot + ", " + components[k]].assign(reinterpret_cast<const char*>(&value),
                                                         sizeof(value));
            }
        });
    }
    return tags;
}

inline Tags ReadTags(KZemMesh& mesh)
{
    return ReadTags(mesh, [](int, bool, const Element&) { return true; });
}

/// Returns the key of the first value that differs, or that is missing in `a` or `b`. Returns an empty string
/// if `a` and `b` are equal.
inline std::string FirstDifference(const Tags& a, const Tags& b)
{
    const auto [inA, inB] = std::mismatch(a.begin(), a.end(), b.begin(), b.end());
    if (inA == a.end()) return inB == b.end() ? "" : inB->first;
    return inB == b.end() ? inA->first : std::min(inA->first, inB->first);
}

}  // namespace tagged_mesh
