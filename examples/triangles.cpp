// Prints what a renderer needs: the triangles of a scene in world space, with their materials, textures and
// UVs, and the position and direction of its cameras.
//
// Usage: build/examples/bin/triangles [FILE]
//
// Without a file, the program prints a sample scene.

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

void PrintMaterial(const KZemSurfaceMaterial* material)
{
    if (!material) {
        std::printf("  No material\n");
        return;
    }
    std::printf("  Material %s", material->GetName());
    // Some materials have no diffuse color.
    const auto color = KZemFindValue<zemVectorTemplate3<double>>(*material, KZemSurfaceMaterial::sDiffuse);
    const double factor = KZemFindValue<double>(*material, KZemSurfaceMaterial::sDiffuseFactor).value_or(1);
    if (color) {
        std::printf(", color (%g, %g, %g)", factor * (*color)[0], factor * (*color)[1], factor * (*color)[2]);
    }
    const KZemTexture* texture = KZemFindDiffuseTexture(*material);
    if (texture) std::printf(", texture %s", KZemFindTextureFile(*texture).Buffer());
    std::printf("\n");
}

void PrintTriangles(KZemNode& node)
{
    // `KZemExportMesh` creates a triangulated copy of the node's mesh, NURBS surface or patch, deformed by
    // its morph targets and its skin. The scene doesn't change.
    KZemExportMesh::KOptions options;
    options.mTriangulate = options.mBakeOffset = options.mDeform = options.mTurnForWorld = true;
    const KZemExportMesh geometry(node, options);
    const KZemMesh* mesh = geometry.GetMesh();
    if (!mesh) return;
    std::printf("Node %s: %d triangles\n", node.GetName(), mesh->GetPolygonCount());

    const KZemXMatrix world = node.GetGlobalFromDefaultTake();
    const auto uvs = geometry.ReadUVs();
    const auto materials = geometry.ReadMaterials();
    const KZemSurfaceMaterial* previous = nullptr;
    for (int triangle = 0; triangle < mesh->GetPolygonCount(); ++triangle) {
        const KZemSurfaceMaterial* material = materials.Get(geometry.GetCorner(triangle, 0));
        if (triangle == 0 || material != previous) PrintMaterial(material);
        previous = material;
        std::printf("    Triangle %d:", triangle);
        for (int i = 0; i < 3; ++i) {
            const KZemCorner corner = geometry.GetCorner(triangle, i);
            const KZemVector4 point = world.MultT(mesh->GetControlPoints()[corner.mControlPoint]);
            const KZemVector2 uv = uvs.Get(corner);
            std::printf(" (%g, %g, %g) UV (%g, %g)%s", point.x, point.y, point.z, uv.x, uv.y,
                        i < 2 ? "," : "\n");
        }
    }
}

void PrintCamera(KZemNode& node)
{
    if (!node.GetCamera()) return;
    // The argument `true` makes the camera look at its target, if it has one. Cameras look along the X axis
    // of their node.
    const KZemXMatrix world = node.GetGlobalFromDefaultTake(KZemNode::eSourceSet, true);
    const KZemVector4 position = world.GetT(), direction = world.GetRow(0);
    std::printf("Camera %s: position (%g, %g, %g), direction (%g, %g, %g)\n", node.GetName(), position.x,
                position.y, position.z, direction.x, direction.y, direction.z);
}

/// Creates a wall of two squares, the left one red and the right one with a texture, and a camera in front.
void BuildSample(KZemScene* scene)
{
    KZemNode* node = KZemNode::Create(scene->GetRootNode(), "wall");
    KZemSurfaceLambert* paint = KZemSurfaceLambert::Create(scene, "paint");
    paint->GetDiffuseColor().Set({1, 0, 0});
    KZemSurfacePhong* bricks = KZemSurfacePhong::Create(scene, "bricks");
    KZemTexture* texture = KZemTexture::Create(scene, "bricks");
    texture->SetFileName("/textures/bricks.tif");
    bricks->GetDiffuseColor().ConnectSrcObject(texture);
    const int materialIndices[] = {node->AddMaterial(paint), node->AddMaterial(bricks)};

    KZemMesh* mesh = KZemMesh::Create(scene, "wall");
    node->SetNodeAttribute(mesh);
    mesh->InitControlPoints(6);
    for (int i = 0; i < 6; ++i) mesh->SetControlPointAt({double(i % 3), double(i / 3), 0}, i);
    for (const KZemVector2& uv :
         {KZemVector2(0, 0), KZemVector2(1, 0), KZemVector2(1, 1), KZemVector2(0, 1)}) {
        mesh->AddTextureUV(uv);
    }
    for (int square = 0; square < 2; ++square) {
        mesh->BeginPolygon(materialIndices[square]);
        const int points[] = {square, square + 1, square + 4, square + 3};
        for (int i = 0; i < 4; ++i) mesh->AddPolygon(points[i], i);  // control point, UV
        mesh->EndPolygon();
    }

    KZemNode* camera = KZemNode::Create(scene->GetRootNode(), "front view");
    camera->SetNodeAttribute(KZemCamera::Create(scene, "front view"));
    camera->SetDefaultT({0, 0, 10});
    camera->SetTarget(node);
}

/// Prints what went wrong or was left out during the import.
void Report(const KZemIO& io, const char* fileName)
{
    KString message;
    io.GetMessage(message);
    if (message.IsEmpty()) message = io.GetLastErrorString();
    if (!message.IsEmpty()) std::fprintf(stderr, "%s:\n%s\n", fileName, message.Buffer());
}

/// Imports a scene. Returns null if the file can't be read.
KZemScene* Load(KZemSdkManager* manager, const char* fileName)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int format = importer->GetFileFormat();
    manager->GetIOPluginRegistry()->DetectFileFormat(fileName, format);
    importer->SetFileFormat(format);
    const bool isRead = importer->Initialize(fileName) && importer->Import(scene);
    Report(*importer, fileName);
    importer->Destroy();
    if (!isRead) scene->Destroy();
    return isRead ? scene : nullptr;
}

}  // namespace

int main(int argc, char** argv)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = nullptr;
    if (argc > 1) {
        scene = Load(manager, argv[1]);
    } else {
        scene = KZemScene::Create(manager, "");
        BuildSample(scene);
    }
    for (int i = 0; scene && i < scene->GetNodeCount(); ++i) {
        PrintTriangles(*scene->GetNode(i));
        PrintCamera(*scene->GetNode(i));
    }
    manager->Destroy();
    return scene ? 0 : 1;
}
