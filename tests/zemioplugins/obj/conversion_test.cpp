// Converts a model between several formats with importers and exporters.

#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/export_mesh.h"

namespace zemsdk_vq_infra {
namespace {

using testing::UnorderedElementsAre;

constexpr const char* kLibrary = R"(newmtl brick
illum 2
Kd 1 0 0
map_Kd maps/brick.png
newmtl moss
illum 1
Kd 0 1 0
map_Kd maps/moss.png
)";

constexpr const char* kHouse = R"(mtllib house.mtl
v 0 0 0
v 2 0 0
v 0 1.5 0
v 0 0 -3
vt 0 0
vt 1 0.25
vt 0.5 1
vn 0 0 1
vn 1 0 0
g walls
usemtl brick
f 1/1/1 2/2/1 3/3/1
usemtl moss
f 1/3/2 4/1/2 3/2/2
g floor
usemtl moss
f 1/2/1 2/3/2 4/1/1
)";

class Conversion : public ManagerFixture {
protected:
    KZemScene* Import(const std::string& name)
    {
        KZemScene* scene = KZemScene::Create(manager, "");
        KZemImporter* importer = KZemImporter::Create(manager, "");
        int format = -1;
        EXPECT_TRUE(manager->GetIOPluginRegistry()->DetectFileFormat((folder / name).c_str(), format));
        importer->SetFileFormat(format);
        EXPECT_TRUE(importer->Initialize((folder / name).c_str()) && importer->Import(scene))
            << name << ": " << importer->GetLastErrorString();
        importer->Destroy();
        return scene;
    }

    void Export(KZemScene* scene, const std::string& name, const char* description)
    {
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        exporter->SetFileFormat(manager->GetIOPluginRegistry()->FindWriterIDByDescription(description));
        EXPECT_TRUE(exporter->Initialize((folder / name).c_str()) && exporter->Export(scene))
            << name << ": " << exporter->GetLastErrorString();
        exporter->Destroy();
    }

    /// Describes each face: its node, its color, the content of its texture file, and the position, UV and
    /// normal of each corner, separated by "/". If `withShading` is false, leaves out the UVs and normals.
    std::vector<std::string> Faces(KZemScene* scene, bool withShading)
    {
        std::vector<std::string> faces;
        for (KZemNodeWalk walk(scene->GetRootNode()); KZemNode* node = walk.Next();) {
            const KZemExportMesh copy(*node, {});
            const KZemMesh* mesh = copy.GetMesh();
            for (int polygon = 0; mesh && polygon < mesh->GetPolygonCount(); ++polygon) {
                std::ostringstream text;
                const auto add = [&](char lead, std::initializer_list<double> numbers) {
                    for (const double number : numbers) text << std::exchange(lead, ',') << number + 0.0;
                };
                text << node->GetName();
                if (const KZemSurfaceMaterial* material = copy.ReadMaterials().Get({polygon})) {
                    const KZemProperty diffuse = material->FindProperty(KZemSurfaceMaterial::sDiffuse);
                    const auto color = KZemGet<zemVectorTemplate3<double>>(diffuse);
                    add(' ', {color[0], color[1], color[2]});
                    if (auto* texture =
                            KZemCheckedCast<KZemTexture>(diffuse.GetSrcObject(KZemTexture::ClassId, 0)))
                        text << ' ' << std::ifstream(KString(texture->GetFileName()).Buffer()).rdbuf();
                }
                for (int i = 0; i < mesh->GetPolygonSize(polygon); ++i) {
                    const KZemCorner corner = copy.GetCorner(polygon, i);
                    const KZemVector4 point = node->GetGlobalFromDefaultTake().MultT(
                        mesh->GetControlPoints()[corner.mControlPoint]);
                    add(' ', {point.x, point.y, point.z});
                    if (!withShading) continue;
                    const KZemVector2 uv = copy.ReadUVs().Get(corner);
                    const KZemVector4 normal = copy.ReadNormals().Get(corner);
                    add('/', {uv.x, uv.y});
                    add('/', {normal.x, normal.y, normal.z});
                }
                faces.push_back(text.str());
            }
        }
        return faces;
    }

    TemporaryFolder folder;
};

TEST_F(Conversion, ObjModelKeepsItsFacesInZemObjAndHrlFiles)
{
    folder.Write("in/house.obj", kHouse);
    folder.Write("in/house.mtl", kLibrary);
    folder.Write("in/maps/brick.png", "bricks");
    folder.Write("in/maps/moss.png", "mosses");
    // Each face: node, color, content of the texture file, and position/UV/normal of each corner.
    const auto isTheHouse =
        UnorderedElementsAre("walls 1,0,0 bricks 0,0,0/0,0/0,0,1 2,0,0/1,0.25/0,0,1 0,1.5,0/0.5,1/0,0,1",
                             "walls 0,1,0 mosses 0,0,0/0.5,1/1,0,0 0,0,-3/0,0/1,0,0 0,1.5,0/1,0.25/1,0,0",
                             "floor 0,1,0 mosses 0,0,0/1,0.25/0,0,1 2,0,0/0.5,1/1,0,0 0,0,-3/0,0/0,0,1");

    // Convert the model to a native file, and this file to an OBJ file and an HRL file.
    Export(Import("in/house.obj"), "house.zem", "ZEM 7.0 binary (*.zem)");
    KZemScene* native = Import("house.zem");
    EXPECT_THAT(Faces(native, true), isTheHouse);
    Export(native, "out/house.obj", "Orvik OBJ (*.obj)");
    Export(native, "out/house.hrl", "Pendrow HRL (*.hrl)");

    // The exported files must not depend on the original ones.
    std::filesystem::remove_all(folder / "in");
    EXPECT_THAT(Faces(Import("out/house.obj"), true), isTheHouse);
    // HRL files contain no textures, UVs or normals.
    KZemIOSettings::IOSettingsRef().SetBoolProp("Import|AdvOptGrp|Hrl|ReferenceNode", false);
    EXPECT_THAT(Faces(Import("out/house.hrl"), false),
                UnorderedElementsAre("walls 1,0,0 0,0,0 2,0,0 0,1.5,0", "walls 0,1,0 0,0,0 0,0,-3 0,1.5,0",
                                     "floor 0,1,0 0,0,0 2,0,0 0,0,-3"));
}

}  // namespace
}  // namespace zemsdk_vq_infra
