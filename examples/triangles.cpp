// triangles [FILE]: what a renderer asks of a scene: triangles in the world, with their colours and pictures,
// and where the cameras look.
//
// Without a file, it shows a wall of the program's own.

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Works with materials of any shading model. Some have no such colour.
void PrintMaterial(const KZemSurfaceMaterial* material)
{
    zemVectorTemplate3<double> color(1, 1, 1);
    if (material) material->FindProperty(KZemSurfaceMaterial::sDiffuse).Get(&color, eZemVector3);
    std::printf("  %s, colour %g %g %g", material ? material->GetName() : "no material", color[0], color[1],
                color[2]);
    const KZemTexture* texture = material ? KZemFindDiffuseTexture(*material) : nullptr;
    if (texture) std::printf(", picture %s", KZemFindTextureFile(*texture).Buffer());
    std::printf("\n");
}

void PrintTriangles(KZemNode& node)
{
    // A copy of the mesh, surface or patch, which leaves the scene as it is.
    KZemExportMesh::KOptions options;
    options.mTriangulate = options.mBakeOffset = options.mDeform = options.mTurnForWorld = true;
    const KZemExportMesh geometry(node, options);
    const KZemMesh* mesh = geometry.GetMesh();
    if (!mesh) return;
    std::printf("%s has %d triangles\n", node.GetName(), mesh->GetPolygonCount());

    const KZemXMatrix world = node.GetGlobalFromDefaultTake();
    const auto uvs = geometry.ReadUVs();
    const auto materials = geometry.ReadMaterials();
    const KZemSurfaceMaterial* last = nullptr;
    for (int i = 0; i < mesh->GetPolygonCount(); ++i) {
        const KZemSurfaceMaterial* material = materials.Get(geometry.GetCorner(i, 0));
        if (i == 0 || material != last) PrintMaterial(material);
        last = material;
        std::printf("   ");
        for (int j = 0; j < 3; ++j) {
            const KZemCorner corner = geometry.GetCorner(i, j);
            const KZemVector4 point = world.MultT(mesh->GetControlPoints()[corner.mControlPoint]);
            const KZemVector2 uv = uvs.Get(corner);
            std::printf(" (%g %g %g, UV %g %g)", point.x, point.y, point.z, uv.x, uv.y);
        }
        std::printf("\n");
    }
}

void PrintCamera(KZemNode& node)
{
    if (!node.GetCamera()) return;
    // The last argument lets the node turn to what it aims at. Cameras look along their X axis.
    const KZemXMatrix world = node.GetGlobalFromDefaultTake(KZemNode::eSourceSet, true);
    const KZemVector4 place = world.GetT(), ahead = world.MultT({1, 0, 0}) - place;
    std::printf("%s at %g %g %g looks along %g %g %g\n", node.GetName(), place.x, place.y, place.z, ahead.x,
                ahead.y, ahead.z);
}

/// Two squares side by side, a red one and one with a picture.
void BuildWall(KZemScene* scene)
{
    KZemNode* node = KZemNode::Create(scene->GetRootNode(), "wall");
    KZemSurfaceLambert* paint = KZemSurfaceLambert::Create(scene, "paint");
    paint->GetDiffuseColor().Set({1, 0, 0});
    KZemSurfacePhong* bricks = KZemSurfacePhong::Create(scene, "bricks");
    KZemTexture* picture = KZemTexture::Create(scene, "picture");
    picture->SetFileName("/pictures/bricks.tif");
    bricks->GetDiffuseColor().ConnectSrcObject(picture);

    // Polygons name materials by their places in the node's list.
    const int paintIndex = node->AddMaterial(paint), bricksIndex = node->AddMaterial(bricks);
    KZemMesh* mesh = KZemMesh::Create(scene, "wall");
    node->SetNodeAttribute(mesh);
    mesh->InitControlPoints(6);
    for (int i = 0; i < 6; ++i) mesh->SetControlPointAt({double(i % 3), double(i / 3), 0}, i);
    mesh->InitMaterialIndices(KZemLayerElement::eByPolygon);
    mesh->InitTextureUV(0);
    mesh->InitTextureUVIndices(KZemLayerElement::eByPolygonVertex);
    for (const KZemVector2& uv :
         {KZemVector2(0, 0), KZemVector2(1, 0), KZemVector2(1, 1), KZemVector2(0, 1)}) {
        mesh->AddTextureUV(uv);
    }
    for (int square = 0; square < 2; ++square) {
        mesh->BeginPolygon(square == 0 ? paintIndex : bricksIndex);
        const int points[] = {square, square + 1, square + 4, square + 3};
        for (int i = 0; i < 4; ++i) mesh->AddPolygon(points[i], i);
        mesh->EndPolygon();
    }

    KZemNode* camera = KZemNode::Create(scene->GetRootNode(), "camera");
    camera->SetNodeAttribute(KZemCamera::Create(scene, "camera"));
    camera->SetDefaultT({0, 0, 10});
    camera->SetTarget(node);
}

bool Load(KZemScene* scene, const char* fileName)
{
    KZemSdkManager* manager = scene->GetZemSdkManager();
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int format = importer->GetFileFormat();
    manager->GetIOPluginRegistry()->DetectFileFormat(fileName, format);
    importer->SetFileFormat(format);
    if (importer->Initialize(fileName) && importer->Import(scene)) return true;
    std::fprintf(stderr, "%s: %s\n", fileName, importer->GetLastErrorString());
    return false;
}

}  // namespace

int main(int argc, char** argv)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    bool isLoaded = true;
    if (argc > 1) {
        isLoaded = Load(scene, argv[1]);
    } else {
        BuildWall(scene);
    }
    for (int i = 0; isLoaded && i < scene->GetNodeCount(); ++i) {
        PrintTriangles(*scene->GetNode(i));
        PrintCamera(*scene->GetNode(i));
    }
    manager->Destroy();
    return isLoaded ? 0 : 1;
}
