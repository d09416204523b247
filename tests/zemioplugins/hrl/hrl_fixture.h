#pragma once

#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/hrl/drawing_text.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/surface_lambert.h"
#include "zemfilesdk/zemioplugins/hrl/reader_hrl.h"

using namespace zemsdk_vq_infra;

class HrlFixture : public ManagerFixture {
protected:
    enum EMode { eByLayer, eByEntity, eByBlock };
    using Point = std::array<double, 3>;
    using Face = std::vector<Point>;

    HrlFixture() { SetImportOption("ReferenceNode", false); }

    static KZemIOSettings& Settings() { return KZemIOSettings::IOSettingsRef(); }
    static void SetImportOption(const std::string& name, bool on)
    {
        Settings().SetBoolProp(("Import|AdvOptGrp|Hrl|" + name).c_str(), on);
    }
    static void SetMode(EMode mode)
    {
        Settings().SetEnumProp("Import|AdvOptGrp|Hrl|ObjectDerivation", int(mode));
    }

    /// Reads a drawing into a new `scene`.
    bool Read(const std::string& text, EMode mode = eByLayer)
    {
        SetMode(mode);
        scene->Destroy();
        scene = KZemScene::Create(manager, "");
        // Delete the old file first. Overwriting a file is slow on some file systems, which then wait for the
        // disk.
        std::filesystem::remove(folder / "in.hrl");
        KZemReaderHrl reader(*manager, 0);
        const bool isRead =
            reader.FileOpen(folder.Write("in.hrl", Lines(text)).c_str()) && reader.Read(scene, nullptr);
        message = reader.GetMessage().Buffer();
        error = reader.GetLastErrorString();
        return isRead;
    }

    /// Lists all descendants of the root node with their paths and meshes, such as "wall/door, points: 4,
    /// polygons: 1".
    std::vector<std::string> ListNodes() const
    {
        std::vector<std::string> nodes;
        AddNodes(scene->GetRootNode(), "", nodes);
        return nodes;
    }
    KZemNode* Child(int index) const { return scene->GetRootNode()->GetChild(index); }

    /// Returns the polygons of the whole scene in world space, rounded to four decimals.
    std::vector<Face> WorldFaces() const
    {
        std::vector<Face> faces;
        for (KZemNodeWalk walk(scene->GetRootNode()); KZemNode* node = walk.Next();) {
            const KZemMesh* mesh = node->GetMesh();
            for (int i = 0; mesh && i < mesh->GetPolygonCount(); ++i) {
                Face& face = faces.emplace_back();
                for (int corner = 0; corner < mesh->GetPolygonSize(i); ++corner) {
                    const int index = mesh->GetPolygonVertex(i, corner);
                    if (index < 0 || index >= mesh->GetControlPointsCount()) {
                        ADD_FAILURE() << "no control point " << index;
                        continue;
                    }
                    const KZemVector4 p =
                        node->GetGlobalFromDefaultTake().MultT(mesh->GetControlPoints()[index]);
                    face.push_back({std::round(p.x * 1e4) / 1e4, std::round(p.y * 1e4) / 1e4,
                                    std::round(p.z * 1e4) / 1e4});
                }
            }
        }
        return faces;
    }

    /// Returns the diffuse color of each polygon, or (-1, -1, -1) if the polygon has no material.
    static std::vector<Point> Colors(KZemNode* node)
    {
        KZemLayerElementArrayTemplate<int>* indices = nullptr;
        node->GetMesh()->GetMaterialIndices(&indices);
        std::vector<Point> colors;
        for (int i = 0; i < node->GetMesh()->GetPolygonCount(); ++i) {
            const auto* material =
                KZemCheckedCast<KZemSurfaceLambert>(node->GetMaterial(indices ? indices->GetAt(i) : -1));
            const auto color =
                material ? material->GetDiffuseColor().Get() : zemVectorTemplate3<double>(-1, -1, -1);
            colors.push_back({color[0], color[1], color[2]});
        }
        return colors;
    }

    TemporaryFolder folder;
    KZemScene* scene = KZemScene::Create(manager, "");
    std::string message;
    std::string error;

private:
    static void AddNodes(KZemNode* parent, const std::string& path, std::vector<std::string>& nodes)
    {
        for (int i = 0; i < parent->GetChildCount(); ++i) {
            KZemNode* node = parent->GetChild(i);
            const std::string name = path + node->GetName();
            nodes.push_back(name);
            if (const KZemMesh* mesh = node->GetMesh())
                nodes.back() += ", points: " + std::to_string(mesh->GetControlPointsCount()) +
                                ", polygons: " + std::to_string(mesh->GetPolygonCount());
            AddNodes(node, name + "/", nodes);
        }
    }
};
