#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <sstream>

#include "tests/attributes/manager_fixture.h"
#include "tests/shading/textured_scene.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/stream_options.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7.h"

namespace zemsdk_vq_infra {

/// Builds a scene, exports it, and checks that an export leaves it unchanged.
class ExportFixture : public ManagerFixture {
protected:
    KZemNode* AddNode(const char* name, KZemGeometry* geometry = nullptr,
                      const std::vector<KZemSurfaceMaterial*>& materials = {})
    {
        KZemNode* node = builder.Node({}, materials);
        node->SetName(name);
        if (geometry) node->AddNodeAttribute(geometry);
        return node;
    }

    /// Creates a mesh with a strip of unit quads along the x axis. Control point i is at (i / 2, i % 2, 0).
    KZemMesh* MakeQuads(int count, const std::vector<int>& materialIndices = {})
    {
        KZemMesh* mesh = KZemMesh::Create(scene, "");
        for (int i = 0; i < 2 * count + 2; ++i) mesh->SetControlPointAt(KZemVector4(i / 2, i % 2, 0), i);
        for (int i = 0; i < count; ++i) {
            mesh->BeginPolygon();
            for (const int corner : {0, 2, 3, 1}) mesh->AddPolygon(2 * i + corner);
            mesh->EndPolygon();
        }
        if (materialIndices.empty()) return mesh;
        KZemLayerElementMaterial* element = KZemLayerElementMaterial::Create(mesh, "");
        TexturedScene::SetIndices(*element, materialIndices);
        mesh->GetLayer(0)->SetMaterials(element);
        return mesh;
    }

    /// Creates a NURBS surface that covers the unit square. It has the control points of `MakeQuads(1)`.
    KZemNurb* MakeSurface()
    {
        KZemNurb* nurb = KZemNurb::Create(scene, "");
        nurb->SetOrder(2, 2);
        nurb->SetStep(2, 2);
        nurb->InitControlPoints(2, KZemNurb::eOpen, 2, KZemNurb::eOpen);
        for (int i = 0; i < 4; ++i) {
            nurb->SetControlPointAt(KZemVector4(i / 2, i % 2, 0), i);
            nurb->GetUKnotVector()[i] = nurb->GetVKnotVector()[i] = i / 2;
        }
        return nurb;
    }

    /// Creates a texture with the file `file` in `folder`. If `exists` is true, also writes this file. Its
    /// content is the string `file`.
    KZemTexture* MakeTexture(const std::string& file, bool exists = true)
    {
        KZemTexture* texture = builder.Texture("texture" + std::to_string(mTextureCount++));
        texture->SetFileName((exists ? folder.Write(file, file) : folder / file).c_str());
        return texture;
    }

    /// Adds a shape that moves every control point by `offset` if its weight is 100, and sets the weight to
    /// `weight`. The geometry must already belong to a node.
    void AddShape(KZemGeometry* geometry, const char* name, const KZemVector4& offset, double weight)
    {
        KZemShape* shape = KZemShape::Create(manager, name);
        for (int i = 0; i < geometry->GetControlPointsCount(); ++i) {
            const KZemVector4& point = geometry->GetControlPoints()[i];
            shape->SetControlPointAt(KZemVector4(point.x + offset.x, point.y + offset.y, point.z + offset.z),
                                     i);
        }
        geometry->AddShape(shape, name);
        geometry->SetDefaultShape(name, weight);
    }

    /// Binds the node's geometry to the bone `link`. The current transforms of both nodes become the bind
    /// pose. `weights` contains a weight for each control point.
    KZemCluster* Bind(KZemNode* node, KZemNode* link, const std::vector<double>& weights,
                      KZemCluster::ELinkMode mode = KZemCluster::eNormalize)
    {
        KZemGeometry* geometry = node->GetGeometry();
        if (geometry->GetDeformerCount() == 0) geometry->AddDeformer(KZemSkin::Create(scene, ""));
        KZemCluster* cluster = KZemCluster::Create(scene, "");
        cluster->SetLink(link);
        cluster->SetLinkMode(mode);
        cluster->SetTransformMatrix(node->GetGlobalFromDefaultTake());
        cluster->SetTransformLinkMatrix(link->GetGlobalFromDefaultTake());
        for (size_t i = 0; i < weights.size(); ++i) cluster->AddControlPointIndex(int(i), weights[i]);
        KZemCheckedCast<KZemSkin>(geometry->GetDeformer(0))->AddCluster(cluster);
        return cluster;
    }

    /// Adds a mesh that two nodes share, and a NURBS surface. Both geometries have a posed skin and a shape.
    /// The mesh also has a diffuse texture and a bump texture, and one of its nodes has a geometric
    /// translation.
    void BuildEverything()
    {
        KZemSurfacePhong *wood = builder.Material("wood"), *dented = builder.Material("dented");
        wood->GetDiffuseColor().ConnectSrcObject(MakeTexture("maps/wood.png"));
        dented->GetBump().ConnectSrcObject(MakeTexture("maps/dents.png"));
        KZemMesh* quads = MakeQuads(2, {0, 1});
        KZemNode* first = AddNode("first", quads, {wood, dented});
        AddNode("second", quads, {wood, dented})->SetDefaultT({0, 3, 0});
        first->SetGeometricTranslation(KZemNode::eSourceSet, {1, 2, 3});
        quads->ComputeVertexNormals();
        TexturedScene::UVs(quads, 0, KZemLayerElement::eDiffuseTextures, "default", 0.5);

        KZemNode* bone = AddNode("bone");
        for (KZemNode* node : {first, AddNode("surface", MakeSurface(), {builder.Material("plain")})}) {
            AddShape(node->GetGeometry(), "lifted", {0, 0, 1}, 50);
            Bind(node, bone, {1, 1, 0.5, 0.5});
        }
        bone->SetDefaultR({30, 0, 0});
    }

    /// Exports the scene as the file `name` in `folder`. The extension of `name` selects the format. Stores
    /// the exporter's message and error in `message` and `error`.
    bool Export(const std::string& name)
    {
        const std::string extension = name.substr(name.rfind('.') + 1);
        return Export(name, manager->GetIOPluginRegistry()->FindWriterIDByExtension(extension.c_str()));
    }

    bool Export(const std::string& name, int format)
    {
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        exporter->SetFileFormat(format);
        exporter->SetFileExportVersion(version);
        exporter->Initialize((folder / name).c_str());
        KZemStreamOptions* options = exporter->GetExportOptions();
        const bool isWritten = exporter->Export(scene, options);
        exporter->ReleaseExportOptions(options);
        KString text;
        exporter->GetMessage(text);
        message = text.Buffer();
        error = exporter->GetLastErrorString();
        exporter->Destroy();
        return isWritten;
    }

    /// Exports the scene twice. Expects that the scene doesn't change, and that both files are equal.
    /// `steady` removes parts of a file that can differ between two exports, such as the time.
    void ExpectSceneStays(const std::string& name, const std::function<std::string(std::string)>& steady = {},
                          KZemSceneRenamer::ERenamingMode renaming = KZemSceneRenamer::eEncodeForExchange)
    {
        KZemSceneRenamer(scene).RenameFor(renaming);
        const std::vector<std::string> before = SaveNative();
        const int objectCount = CountLiving<KZemObject>();
        std::string files[2];
        for (std::string& file : files) {
            ASSERT_TRUE(Export(name)) << message;
            file = steady ? steady(folder.Read(name)) : folder.Read(name);
        }
        EXPECT_EQ(files[0], files[1]);
        EXPECT_EQ(CountLiving<KZemObject>(), objectCount);
        EXPECT_THAT(SaveNative(), testing::ContainerEq(before));
    }

    /// Saves the scene as a text file of version 7, and returns its lines in alphabetical order. Leaves out
    /// lines with the time of the save or the path of the file.
    std::vector<std::string> SaveNative()
    {
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        {
            KZemWriterZem7 writer(*manager, *exporter, eZemFileAscii, 0);
            KZemStreamOptions* options = writer.GetWriteOptions();
            std::string name = folder / "native.zem";
            EXPECT_TRUE(writer.FileCreate(name.data()) && writer.Write(scene, options) && writer.FileClose());
            if (options) options->Destroy();
        }
        exporter->Destroy();

        const char* const passing[] = {"Year:",   "Month:",       "Day:",         "Hour:",      "Minute:",
                                       "Second:", "Millisecond:", "CreationTime", "DocumentUrl"};
        std::vector<std::string> lines;
        std::istringstream text(folder.Read("native.zem"));
        for (std::string line; std::getline(text, line);) {
            const auto isIn = [&](const char* word) { return line.find(word) != std::string::npos; };
            if (std::none_of(std::begin(passing), std::end(passing), isIn)) lines.push_back(line);
        }
        EXPECT_THAT(lines, testing::Contains(testing::HasSubstr("PolygonVertexIndex")));
        std::sort(lines.begin(), lines.end());
        return lines;
    }

    TemporaryFolder folder;
    TexturedScene builder{manager};
    KZemScene* const scene = builder.scene;
    std::string message;
    std::string error;
    /// The version of the format that `Export` writes. If it is empty, the writer uses its default version.
    KString version;

private:
    int mTextureCount = 0;
};

}  // namespace zemsdk_vq_infra
