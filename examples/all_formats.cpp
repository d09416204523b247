// Converts a scene to every file format, and prints what each format keeps.
//
// Usage: build/examples/bin/all_formats
//
// The scene contains a light, a moving camera, and a flag with two materials, a texture and a skin. The
// program saves the scene as a ZEM file, converts this file to each format, and imports the results. It fails
// if a format loses something that it can store.

#include <cmath>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>

#include "temporary_folder.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

KTime Seconds(double seconds)
{
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

// These functions build the scene.

KZemNode* AddNode(KZemNode* parent, const char* name, KZemNodeAttribute* attribute,
                  const KZemVector4& position)
{
    KZemNode* node = KZemNode::Create(parent, name);
    node->SetNodeAttribute(attribute);
    node->SetDefaultT(position);
    return node;
}

/// Creates two squares side by side. The left one has the node's first material, the right one the second.
KZemMesh* CreateFlagMesh(KZemScene* scene)
{
    KZemMesh* mesh = KZemMesh::Create(scene, "flag");
    mesh->InitControlPoints(6);
    for (int i = 0; i < 6; ++i) {
        const int column = i / 2, row = i % 2;
        mesh->SetControlPointAt({double(column), double(row), 0}, i);
        mesh->AddTextureUV({column * 0.5, double(row)});
    }
    for (int square = 0; square < 2; ++square) {
        mesh->BeginPolygon(square);
        for (int corner : {0, 2, 3, 1}) {
            const int point = 2 * square + corner;
            mesh->AddPolygon(point, point);  // control point, UV
        }
        mesh->EndPolygon();
    }
    return mesh;
}

/// Adds a bone that moves one edge of the flag: the control points `edge` and `edge + 1`. It also influences
/// the two control points in the middle of the flag, with a weight of 0.5.
KZemNode* AddBone(KZemNode* parent, const char* name, const KZemVector4& position, KZemSkin* skin, int edge)
{
    KZemScene* scene = parent->GetScene();
    KZemSkeleton* skeleton = KZemSkeleton::Create(scene, name);
    skeleton->SetSkeletonType(KZemSkeleton::eLimbNode);
    KZemNode* bone = AddNode(parent, name, skeleton, position);

    KZemCluster* cluster = KZemCluster::Create(scene, name);
    cluster->SetLink(bone);
    cluster->SetLinkMode(KZemCluster::eTotal1);
    for (int point : {edge, edge + 1}) cluster->AddControlPointIndex(point, 1.0);
    for (int point : {2, 3}) cluster->AddControlPointIndex(point, 0.5);
    // The bind pose: the world matrices of the mesh and the bone.
    cluster->SetTransformMatrix(skin->GetGeometry()->GetNode()->GetGlobalFromDefaultTake());
    cluster->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
    skin->AddCluster(cluster);
    return bone;
}

/// Adds an animation layer in which a bone rotates about Y for a second, and then back.
void AddAnimationLayer(KZemAnimStack* stack, const char* name, KZemNode* bone, float degrees)
{
    KZemAnimLayer* layer = KZemAnimLayer::Create(stack->GetScene(), name);
    stack->AddMember(layer);
    auto* curve = bone->mLclRotation.GetCurve<KZemAnimCurveKFCurve>(layer, "Y", true);
    for (int key = 0; key < 3; ++key) {
        curve->KeySet(key, Seconds(key), key == 1 ? degrees : 0, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO);
    }
}

/// Creates a take in which a node moves three units along X within two seconds.
void AddTake(KZemScene* scene, const char* name, KZemNode* node)
{
    scene->CreateTake(name);
    scene->SetCurrentTake(name);
    node->mLclTranslation.GetKFCurveNode(true);
    KFCurve* curve = node->mLclTranslation.GetKFCurve("X");
    const float start = curve->GetValue();
    for (const int seconds : {0, 2}) {
        const int key = curve->KeyAdd(Seconds(seconds));
        curve->KeySetValue(key, start + 1.5f * float(seconds));
        curve->KeySetInterpolation(key, KFCURVE_INTERP_LINEAR);
    }
}

KZemScene* BuildScene(KZemSdkManager* manager, const std::string& image)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode* root = scene->GetRootNode();
    KZemNode* flag = AddNode(root, "flag", CreateFlagMesh(scene), {0, 5, 0});

    KZemSurfacePhong* silk = KZemSurfacePhong::Create(scene, "silk");
    KZemTexture* texture = KZemTexture::Create(scene, "crest");
    texture->SetFileName(image.c_str());
    silk->GetDiffuseColor().ConnectSrcObject(texture);
    KZemSurfaceLambert* wool = KZemSurfaceLambert::Create(scene, "wool");
    wool->GetDiffuseColor().Set({1, 1, 0.9});
    flag->AddMaterial(silk);
    flag->AddMaterial(wool);

    KZemSkin* skin = KZemSkin::Create(scene, "skin");
    flag->GetMesh()->AddDeformer(skin);
    KZemNode* pole = AddBone(root, "pole", {0, 5, 0}, skin, 0);
    KZemNode* tip = AddBone(pole, "tip", {1, 0, 0}, skin, 4);

    KZemLight* light = KZemLight::Create(scene, "sun");
    light->Intensity.Set(80);
    AddNode(root, "sun", light, {0, 100, 0});

    KZemNode* dolly = AddNode(root, "dolly", nullptr, {1, 0, 10});
    AddNode(dolly, "camera", KZemCamera::Create(scene, "camera"), {0, 2, 0});

    KZemAnimStack* stack = KZemAnimStack::Create(scene, "Wave");
    AddAnimationLayer(stack, "breeze", tip, 30);
    AddAnimationLayer(stack, "gusts", tip, -8);
    AddTake(scene, "Drive", dolly);
    return scene;
}

// Each `Describe...` function describes one part of a scene as a string, such as its light. `Compare` calls
// these functions for the sample scene and for the scene that was read back from a file. If the strings are
// equal, the file format has preserved the part.

std::string ToString(const KZemVector4& vector)
{
    const auto round = [](double value) { return std::round(value * 100) / 100 + 0.0; };  // turns -0 into 0
    char text[80];
    std::snprintf(text, sizeof text, "%g %g %g, ", round(vector.x), round(vector.y), round(vector.z));
    return text;
}

std::string Join(const std::set<std::string>& strings)
{
    std::string all;
    for (const std::string& string : strings) all += string;
    return all;
}

/// Describes the corners of all polygons: their world positions and, if `withUVs` is set, their UVs.
std::string DescribeCorners(KZemScene& scene, bool withUVs)
{
    std::set<std::string> corners;
    for (int i = 0; i < scene.GetNodeCount(); ++i) {
        KZemNode* node = scene.GetNode(i);
        if (!node->GetMesh()) continue;
        const KZemXMatrix world = node->GetGlobalFromDefaultTake();
        KZemExportMesh::KOptions options;
        options.mDeform = true;
        const KZemExportMesh geometry(*node, options);
        const KZemMesh* mesh = geometry.GetMesh();
        const auto uvs = geometry.ReadUVs();
        for (int polygon = 0; polygon < mesh->GetPolygonCount(); ++polygon) {
            for (int k = 0; k < mesh->GetPolygonSize(polygon); ++k) {
                const KZemCorner corner = geometry.GetCorner(polygon, k);
                const KZemVector4 point = world.MultT(mesh->GetControlPoints()[corner.mControlPoint]);
                const KZemVector2 uv = uvs.Get(corner);
                corners.insert(ToString(point) + (withUVs ? ToString({uv.x, uv.y, 0}) : ""));
            }
        }
    }
    return Join(corners);
}

std::string DescribeMesh(KZemScene& scene)
{
    return DescribeCorners(scene, false);
}

std::string DescribeUVs(KZemScene& scene)
{
    return DescribeCorners(scene, true);
}

std::string DescribeMaterial(KZemScene& scene)
{
    const KZemSurfaceMaterial* wool = scene.GetMaterial("wool");
    if (!wool) return "";
    const auto color = KZemGet<zemVectorTemplate3<double>>(wool->FindProperty(KZemSurfaceMaterial::sDiffuse));
    return ToString({color[0], color[1], color[2]});
}

std::string DescribeTexture(KZemScene& scene)
{
    const KZemTexture* texture = scene.GetTexture(0);
    return texture ? ExtractFileName(texture->GetFileName()).Buffer() : "";
}

std::string DescribeLight(KZemScene& scene)
{
    const KZemNode* sun = scene.FindNodeByName("sun");
    return sun && sun->GetLight() ? ToString({sun->GetLight()->Intensity.Get(), 0, 0}) : "";
}

/// Describes the positions of the camera during the current take.
std::string DescribeAnimation(KZemScene& scene)
{
    KZemNode* camera = scene.FindNodeByName("camera");
    std::string positions;
    for (double seconds = 0; camera && camera->GetCamera() && seconds <= 2; seconds += 0.5) {
        positions += ToString(camera->GetGlobalFromCurrentTake(Seconds(seconds)).GetT());
    }
    return positions;
}

/// Describes the bones, with the number of control points that each of them moves.
std::string DescribeSkin(KZemScene& scene)
{
    std::set<std::string> bones;
    for (int i = 0; i < scene.GetGeometryCount(); ++i) {
        const auto* skin = KZemCheckedCast<KZemSkin>(scene.GetGeometry(i)->GetDeformer(0));
        for (int k = 0; skin && k < skin->GetClusterCount(); ++k) {
            const KZemCluster* cluster = skin->GetCluster(k);
            const std::string bone = cluster->GetLink() ? cluster->GetLink()->GetName() : "no bone";
            bones.insert(bone + ToString({double(cluster->GetControlPointIndicesCount()), 0, 0}));
        }
    }
    return Join(bones);
}

/// Describes how far each animation layer rotates the bone at the tip of the flag.
std::string DescribeAnimationLayers(KZemScene& scene)
{
    KZemNode* tip = scene.FindNodeByName("tip");
    const auto* stack = KZemCheckedCast<KZemAnimStack>(scene.FindSrcObject("Wave"));
    std::string angles;
    for (int i = 0; tip && stack && i < stack->GetMemberCount(); ++i) {
        auto* layer = KZemCheckedCast<KZemAnimLayer>(stack->GetMember(i));
        const auto* curve = tip->mLclRotation.GetCurve<KZemAnimCurve>(layer, "Y");
        if (curve) angles += ToString({curve->Evaluate(Seconds(0.5)), 0, 0});
    }
    return angles;
}

/// The columns of the table that the program prints.
constexpr struct {
    const char* mName;
    std::string (*mDescribe)(KZemScene& scene);
} kParts[] = {
    {"mesh", DescribeMesh},   {"material", DescribeMaterial},
    {"UVs", DescribeUVs},     {"texture", DescribeTexture},
    {"light", DescribeLight}, {"animation", DescribeAnimation},
    {"skin", DescribeSkin},   {"animation layers", DescribeAnimationLayers},
};

/// Returns how many of `kParts` a format can store. These are always the first ones.
int CountSupportedParts(const KString& extension)
{
    if (extension == "hrl") return 1;
    if (extension == "obj") return 4;
    if (extension == "wxs") return 6;
    return extension == "dae" ? 7 : 8;
}

/// Prints for each part whether it is the same in both scenes. Returns false if a part differs that the
/// format can store.
bool Compare(KZemScene& original, KZemScene& copy, int supportedCount)
{
    bool isComplete = true;
    for (const auto& part : kParts) {
        const std::string description = part.mDescribe(copy);
        const bool isSame = !description.empty() && description == part.mDescribe(original);
        const bool isLost = !isSame && &part < kParts + supportedCount;
        std::printf("  %*s", int(std::strlen(part.mName)), isSame ? "yes" : isLost ? "LOST" : "-");
        isComplete = isComplete && !isLost;
    }
    std::printf("\n");
    return isComplete;
}

/// Imports a scene. Returns null if the file can't be read.
KZemScene* Load(KZemSdkManager* manager, const std::string& fileName)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int format = importer->GetFileFormat();
    manager->GetIOPluginRegistry()->DetectFileFormat(fileName.c_str(), format);
    importer->SetFileFormat(format);
    const bool isRead = importer->Initialize(fileName.c_str()) && importer->Import(scene);
    if (!isRead) std::printf("%s: %s\n", fileName.c_str(), importer->GetLastErrorString());
    importer->Destroy();
    if (!isRead) scene->Destroy();
    return isRead ? scene : nullptr;
}

bool Save(KZemScene* scene, const std::string& fileName, int format)
{
    KZemExporter* exporter = KZemExporter::Create(scene->GetZemSdkManager(), "");
    exporter->SetFileFormat(format);
    const bool isWritten = exporter->Initialize(fileName.c_str()) && exporter->Export(scene);
    if (!isWritten) std::printf("%s: %s\n", fileName.c_str(), exporter->GetLastErrorString());
    exporter->Destroy();
    return isWritten;
}

/// Converts the file `in` to a format, and compares the result with the original scene.
bool TryFormat(KZemScene& original, const std::string& in, int format)
{
    KZemSdkManager* manager = original.GetZemSdkManager();
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    const KString extension = formats.GetWriterFormatExtension(format);
    const std::string out = in + "." + extension.Buffer();
    std::printf("%-25s", formats.GetWriterFormatDescription(format));

    KZemScene* scene = Load(manager, in);
    if (!scene || !Save(scene, out, format)) return false;
    scene->Destroy();
    KZemScene* copy = Load(manager, out);
    if (!copy) return false;
    const bool isComplete = Compare(original, *copy, CountSupportedParts(extension));
    copy->Destroy();
    return isComplete;
}

bool TryAllFormats(KZemSdkManager* manager, const TemporaryFolder& folder)
{
    const std::string image = folder.Write("crest.ppm", "P3 2 1 255  200 0 0  255 220 0\n");
    const std::string fileName = folder / "flag.zem";
    KZemScene* scene = BuildScene(manager, image);
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    if (!Save(scene, fileName, formats.GetNativeWriterFormat())) return false;

    std::printf(
        "A sample scene was converted to each format and read again. This is what stayed the same:\n\n");
    std::printf("%25s", "");
    for (const auto& part : kParts) std::printf("  %s", part.mName);
    std::printf("\n");
    bool isComplete = true;
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        isComplete = TryFormat(*scene, fileName, format) && isComplete;
    }
    return isComplete;
}

}  // namespace

int main()
{
    const TemporaryFolder folder("flag");
    KZemSdkManager* manager = KZemSdkManager::Create();
    // Import HRL files with Y up, like the original scene. By default, they are rotated to Z up.
    KZemIOSettings::IOSettingsRef().SetBoolProp("Import|AdvOptGrp|Hrl|ReferenceNode", false);
    const bool isComplete = TryAllFormats(manager, folder);
    manager->Destroy();
    return isComplete ? 0 : 1;
}
