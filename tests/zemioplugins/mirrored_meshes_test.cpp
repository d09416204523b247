// Tests the export of meshes that are mirrored by a negative scaling. The polygons in the file must still
// face outward, because renderers can hide polygons that they see from the back.

#include <array>
#include <cmath>
#include <set>

#include "tests/zemioplugins/export_fixture.h"
#include "tests/zemioplugins/import_file.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/zemioplugins/export_mesh.h"
#include "zemfilesdk/zemioplugins/zem5/writer_zem.h"

using namespace zemsdk_vq_infra;

namespace {

class MirroredMeshes : public ExportFixture {
protected:
    /// Adds a node with two quads whose normals point along the z axis. The node is a child of a new node
    /// "group".
    KZemNode* AddSheet()
    {
        KZemMesh* mesh = MakeQuads(2);
        mesh->ComputeVertexNormals();
        KZemNode* node = AddNode("sheet", mesh);
        AddNode("group")->AddChild(node);
        return node;
    }

    /// Exports the scene in version 5. `programs` is the version for `SetFileExportVersion`.
    bool ExportOldest(const std::string& name, const char* programs)
    {
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        bool isWritten = false;
        {
            KZemWriterZem writer(*manager, *exporter, 0);
            writer.SetFileExportVersion(programs);
            std::string path = folder / name;
            isWritten = writer.FileCreate(path.data()) && writer.Write(scene, writer.GetWriteOptions()) &&
                        writer.FileClose();
        }
        exporter->Destroy();
        return isWritten;
    }

    /// Imports a file, and returns the number of polygons that don't face along the z axis, or whose normals
    /// don't point along this axis. Takes into account that renderers reverse the polygons of a node with a
    /// mirroring matrix.
    int CountWrongFaces(const std::string& name)
    {
        KZemScene* copy = KZemScene::Create(manager, "");
        EXPECT_TRUE(ImportFile(copy, folder / name, manager)) << name;
        int wrong = 0, count = 0;
        for (KZemNodeWalk walk(copy->GetRootNode()); KZemNode* node = walk.Next();) {
            KZemMesh* mesh = node->GetMesh();
            if (!mesh) continue;
            const KZemXMatrix offset(node->GetGeometricTranslation(KZemNode::eSourceSet),
                                     node->GetGeometricRotation(KZemNode::eSourceSet),
                                     node->GetGeometricScaling(KZemNode::eSourceSet));
            const KZemXMatrix place = node->GetGlobalFromDefaultTake() * offset;
            const double sign = place.GetS().x < 0 ? -1 : 1;
            for (int i = 0; i < mesh->GetPolygonCount(); ++i, ++count) {
                const auto at = [&](int corner) {
                    return place.MultT(mesh->GetControlPoints()[mesh->GetPolygonVertex(i, corner)]);
                };
                KZemVector4 normal(0, 0, 1);
                mesh->GetPolygonVertexNormal(i, 0, normal);
                wrong += sign * (at(1) - at(0)).CrossProduct(at(2) - at(0)).z <= 0 || normal.z <= 0;
            }
        }
        EXPECT_GT(count, 0) << name;
        copy->Destroy(true);
        return wrong;
    }
};

TEST_F(MirroredMeshes, PolygonsOfMirroredMeshStillFaceTheirNormalsAfterExport)
{
    // Each case mirrors the mesh in a different way, once or twice. A writer that ignores this would write
    // polygons that face away from their normals, so that the mesh is inside out.
    const KZemVector4 mirror(-1, 1, 1);
    constexpr auto kSet = KZemNode::eSourceSet;
    const struct {
        const char* name;
        std::function<void(KZemNode&)> place;
    } cases[] = {
        {"scaling of the node", [&](KZemNode& node) { node.SetDefaultS(mirror); }},
        {"scaling of the parent", [&](KZemNode& node) { node.GetParent()->SetDefaultS(mirror); }},
        {"geometric scaling", [&](KZemNode& node) { node.SetGeometricScaling(kSet, mirror); }},
        {"pivot of the mesh",
         [&](KZemNode& node) {
             node.GetMesh()->SetPivot({{}, {}, mirror});
         }},
        {"scaling of the node and geometric scaling",
         [&](KZemNode& node) {
             node.SetDefaultS({1, -1, 1});
             node.SetGeometricScaling(kSet, mirror);
         }},
        {"rotated node in an unevenly scaled parent",
         [&](KZemNode& node) {
             node.GetParent()->SetDefaultS({-1, 3, 1});
             node.SetDefaultR({0, 0, 30});
         }},
    };
    KZemNode* node = AddSheet();
    // A second node uses the same mesh, but without the transforms of the first node.
    AddNode("plain", node->GetMesh());
    for (const auto& c : cases) {
        c.place(*node);
        for (const char* file : {"a.dae", "a.obj", "a.wxs", "a.hrl", "a.zem"}) {
            ASSERT_TRUE(Export(file)) << file;
            // The polygons and their normals face along the z axis. `CountWrongFaces` imports the file, and
            // returns the number of polygons for which this is no longer true.
            EXPECT_EQ(CountWrongFaces(file), 0) << c.name << ", " << file;
        }
        // Version 5, for programs that support pivots, and for those that don't.
        for (const char* programs : {"", "ZEM53_QD55"}) {
            ASSERT_TRUE(ExportOldest("old.zem", programs));
            EXPECT_EQ(CountWrongFaces("old.zem"), 0) << c.name << ", version 5 " << programs;
        }
        // Reset the transforms for the next case.
        for (KZemNode* each : {node, node->GetParent()}) {
            each->SetDefaultS({1, 1, 1});
            each->SetDefaultR({0, 0, 0});
            each->SetGeometricScaling(kSet, {1, 1, 1});
        }
        node->GetMesh()->SetPivot({});
    }
}

TEST_F(MirroredMeshes, MeshesOfLeftHandedScenesAreNotExportedInsideOut)
{
    using Axes = KZemAxisSystem;
    KZemNode* node = AddSheet();
    KZemExportMesh::KOptions options;
    options.mTurnForWorld = true;
    // Create the left-handed scene in two ways. If the scene already has the axes `Axes::DirectX`,
    // `ConvertScene` does nothing. Otherwise it converts a right-handed scene: it mirrors the nodes, but
    // keeps the direction of the z axis.
    for (const bool isConverted : {false, true}) {
        scene->GetGlobalSettings().SetAxisSystem(isConverted ? Axes::Rovanthel : Axes::DirectX);
        Axes::DirectX.ConvertScene(scene);
        const KZemExportMesh copy(*node, options);
        const int* corners = copy.GetMesh()->GetPolygonVertices();
        const KZemXMatrix world = node->GetGlobalFromDefaultTake();
        const auto at = [&](int corner) {
            return world.MultT(copy.GetMesh()->GetControlPoints()[corners[corner]]);
        };
        // The first polygon faces in the direction of the z axis, like its normals.
        EXPECT_GT((at(1) - at(0)).CrossProduct(at(2) - at(0)).z, 0) << "isConverted " << isConverted;
        for (const char* file : {"a.obj", "a.hrl"}) {
            ASSERT_TRUE(Export(file)) << file;
            EXPECT_EQ(CountWrongFaces(file), 0) << file << ", isConverted " << isConverted;
        }
    }
}

TEST_F(MirroredMeshes, SkinnedMeshIsNotExportedInsideOutIfNodeOrBoneIsMirrored)
{
    // After the binding, mirror only the node, then the node and the bone, and then only the bone.
    KZemNode *node = AddSheet(), *bone = AddNode("bone");
    Bind(node, bone, std::vector<double>(6, 1));
    const struct {
        double node, bone;
    } cases[] = {{-1, 1}, {-1, -1}, {1, -1}};
    for (const auto& c : cases) {
        node->SetDefaultS({c.node, 1, 1});
        bone->SetDefaultS({c.bone, 1, 1});
        for (const char* file : {"a.obj", "a.hrl"}) {
            ASSERT_TRUE(Export(file)) << file;
            EXPECT_EQ(CountWrongFaces(file), 0)
                << file << ", node scaled by " << c.node << ", bone by " << c.bone;
        }
    }
}

TEST_F(MirroredMeshes, ApplyPivotKeepsUVsOfMirroredNurbsSurface)
{
    KZemNurb* nurb = MakeSurface();
    KZemNode* node = AddNode("sheet", KZemGeometryConverter(manager).ConvertNurbToNurbsSurface(nurb));
    // Returns the position and the UV of each corner.
    const auto listUVs = [&] {
        const KZemExportMesh copy(*node, {});
        const KZemCornerValues<KZemVector2> uvs = copy.ReadUVs();
        std::set<std::array<double, 4>> corners;
        for (int i = 0; i < copy.GetMesh()->GetPolygonCount(); ++i) {
            for (int k = 0; k < 3; ++k) {
                const KZemCorner corner = copy.GetCorner(i, k);
                const KZemVector4 point = copy.GetMesh()->GetControlPoints()[corner.mControlPoint];
                // Use `abs`, so that the points are the same before and after the mirroring.
                corners.insert({std::abs(point.x), point.y, uvs.Get(corner).x, uvs.Get(corner).y});
            }
        }
        return corners;
    };
    const auto before = listUVs();
    // Mirror the surface along the x axis.
    node->GetGeometry()->SetPivot({{}, {}, {-1, 1, 1}});
    node->GetGeometry()->ApplyPivot();
    EXPECT_EQ(listUVs(), before);
}

}  // namespace
