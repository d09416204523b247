// One scene travels: a flag on two bones, with a picture on it, that a camera drives past. It is saved in the
// native format, and that file is converted into every format that the library writes. Each copy is read
// back.
//
// The program fails when something is gone that the format keeps.

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

#include <stdlib.h>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

KTime Seconds(double seconds)
{
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

KZemNode* AddNode(KZemNode* parent, const char* name, KZemNodeAttribute* attribute, const KZemVector4& place)
{
    KZemNode* node = KZemNode::Create(parent, name);
    node->SetNodeAttribute(attribute);
    node->SetDefaultT(place);
    return node;
}

/// Two quads side by side: the first wears its node's first material, the second the second.
KZemMesh* MakeCloth(KZemScene* scene)
{
    KZemMesh* mesh = KZemMesh::Create(scene, "cloth");
    mesh->InitControlPoints(6);
    mesh->InitMaterialIndices(KZemLayerElement::eByPolygon);
    KZemLayerElementUV* uvs = KZemLayerElementUV::Create(mesh, "print");
    uvs->SetMappingMode(KZemLayerElement::eByControlPoint);
    mesh->GetLayer(0)->SetUVs(uvs);
    for (int i = 0; i < 6; ++i) {
        mesh->SetControlPointAt(KZemVector4(i / 2, i % 2, 0), i);
        uvs->GetDirectArray().Add(KZemVector2(i / 2 * 0.5, i % 2));
    }
    for (int quad = 0; quad < 2; ++quad) {
        mesh->BeginPolygon(quad);
        for (int corner : {0, 2, 3, 1}) mesh->AddPolygon(2 * quad + corner);
        mesh->EndPolygon();
    }
    return mesh;
}

/// Makes a bone that moves one edge of the cloth alone and shares the middle.
KZemNode* AddBone(KZemNode* parent, const char* name, const KZemVector4& place, KZemSkin* skin, int edge)
{
    KZemScene* scene = parent->GetScene();
    KZemSkeleton* skeleton = KZemSkeleton::Create(scene, name);
    skeleton->SetSkeletonType(KZemSkeleton::eLimbNode);
    KZemNode* bone = AddNode(parent, name, skeleton, place);

    KZemCluster* cluster = KZemCluster::Create(scene, name);
    cluster->SetLink(bone);
    cluster->SetLinkMode(KZemCluster::eTotal1);
    for (int point : {edge, edge + 1}) cluster->AddControlPointIndex(point, 1.0);
    for (int point : {2, 3}) cluster->AddControlPointIndex(point, 0.5);
    // Where mesh and bone stood when they were bound.
    cluster->SetTransformMatrix(skin->GetGeometry()->GetNode()->GetGlobalFromDefaultTake());
    cluster->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
    skin->AddCluster(cluster);
    return bone;
}

/// Adds a layer in which a bone swings out and back within two seconds.
void AddSwing(KZemAnimStack* stack, const char* name, KZemNode* bone, float degrees)
{
    KZemAnimLayer* layer = KZemAnimLayer::Create(stack->GetScene(), name);
    stack->AddMember(layer);
    auto* curve = bone->mLclRotation.GetCurve<KZemAnimCurveKFCurve>(layer, "Y", true);
    for (int key = 0; key < 3; ++key) {
        curve->KeySet(key, Seconds(key), key == 1 ? degrees : 0, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO);
    }
}

/// Lets a node move three units to the right within two seconds.
void AddDrive(KZemScene* scene, const char* take, KZemNode* node)
{
    scene->CreateTake(take);
    scene->SetCurrentTake(take);
    node->mLclTranslation.GetKFCurveNode(true);
    KFCurve* curve = node->mLclTranslation.GetKFCurve("X");
    const float start = curve->GetValue();
    for (const int seconds : {0, 2}) {
        const int key = curve->KeyAdd(Seconds(seconds));
        curve->KeySetValue(key, start + 1.5f * float(seconds));
        curve->KeySetInterpolation(key, KFCURVE_INTERP_LINEAR);
    }
}

void Build(KZemScene* scene, const std::string& picture)
{
    KZemNode* root = scene->GetRootNode();
    KZemNode* flag = AddNode(root, "flag", MakeCloth(scene), {0, 5, 0});

    KZemSurfacePhong* silk = KZemSurfacePhong::Create(scene, "silk");
    KZemSurfaceLambert* wool = KZemSurfaceLambert::Create(scene, "wool");
    silk->GetDiffuseColor().Set({0.8, 0.1, 0.1});
    wool->GetDiffuseColor().Set({1, 1, 0.9});
    KZemTexture* crest = KZemTexture::Create(scene, "crest");
    crest->SetFileName(picture.c_str());
    silk->GetDiffuseColor().ConnectSrcObject(crest);
    flag->AddMaterial(silk);
    flag->AddMaterial(wool);

    KZemSkin* skin = KZemSkin::Create(scene, "skin");
    flag->GetMesh()->AddDeformer(skin);
    KZemNode* pole = AddBone(root, "pole", {0, 5, 0}, skin, 0);
    KZemNode* tip = AddBone(pole, "tip", {1, 0, 0}, skin, 4);

    KZemNode* cart = AddNode(root, "cart", nullptr, {1, 0, 10});
    AddNode(cart, "eye", KZemCamera::Create(scene, "lens"), {0, 2, 0});
    KZemLight* sun = KZemLight::Create(scene, "sun");
    sun->Intensity.Set(80);
    AddNode(root, "sun", sun, {0, 100, 0});

    KZemAnimStack* stack = KZemAnimStack::Create(scene, "Wave");
    AddSwing(stack, "breeze", tip, 30);
    AddSwing(stack, "gusts", tip, -8);
    AddDrive(scene, "Drive", cart);
}

// What one would miss in a copy. Each of these describes a part of the scene, by an empty text when it is
// gone.

std::string Text(const KZemVector4& point)
{
    const auto round = [](double value) { return std::round(value * 100) / 100 + 0.0; };  // -0 becomes 0
    char text[80];
    std::snprintf(text, sizeof text, "%g %g %g, ", round(point.x), round(point.y), round(point.z));
    return text;
}

std::string Join(const std::set<std::string>& texts)
{
    std::string all;
    for (const std::string& text : texts) all += text;
    return all;
}

/// The corners of all polygons in the world, with or without their places in the picture.
std::string DescribeCorners(KZemScene& scene, bool withUVs)
{
    std::set<std::string> corners;
    for (int i = 0; i < scene.GetNodeCount(); ++i) {
        KZemNode* node = scene.GetNode(i);
        if (!node->GetMesh()) continue;
        const KZemXMatrix place = node->GetGlobalFromDefaultTake();
        KZemExportMesh::KOptions options;
        options.mDeform = true;
        const KZemExportMesh copy(*node, options);
        const KZemCornerValues<KZemVector2> uvs = copy.ReadUVs();
        for (int polygon = 0; polygon < copy.GetMesh()->GetPolygonCount(); ++polygon) {
            for (int k = 0; k < copy.GetMesh()->GetPolygonSize(polygon); ++k) {
                const KZemCorner corner = copy.GetCorner(polygon, k);
                const KZemVector2 uv = uvs.Get(corner);
                const KZemVector4 point = copy.GetMesh()->GetControlPoints()[corner.mControlPoint];
                corners.insert(Text(place.MultT(point)) + (withUVs ? Text({uv.x, uv.y, 0}) : ""));
            }
        }
    }
    return Join(corners);
}

std::string DescribeColour(KZemScene& scene)
{
    const KZemSurfaceMaterial* wool = scene.GetMaterial("wool");
    if (!wool) return "";
    const auto colour = KZemGet<zemVectorTemplate3<double>>(wool->FindProperty("DiffuseColor"));
    return Text({colour[0], colour[1], colour[2]});
}

std::string DescribePicture(KZemScene& scene)
{
    const KZemTexture* texture = scene.GetTexture(0);
    return texture ? ExtractFileName(texture->GetFileName()).Buffer() : "";
}

std::string DescribeLight(KZemScene& scene)
{
    const KZemNode* sun = scene.FindNodeByName("sun");
    return sun && sun->GetLight() ? Text({sun->GetLight()->Intensity.Get(), 0, 0}) : "";
}

/// Where the camera is over time.
std::string DescribeMotion(KZemScene& scene)
{
    KZemNode* eye = scene.FindNodeByName("eye");
    std::string places;
    for (double seconds = 0; eye && eye->GetCamera() && seconds <= 2; seconds += 0.5) {
        places += Text(eye->GetGlobalFromCurrentTake(Seconds(seconds)).GetT());
    }
    return places;
}

std::string DescribeSkin(KZemScene& scene)
{
    std::set<std::string> bones;
    for (int i = 0; i < scene.GetGeometryCount(); ++i) {
        const auto* skin = KZemCheckedCast<KZemSkin>(scene.GetGeometry(i)->GetDeformer(0));
        for (int k = 0; skin && k < skin->GetClusterCount(); ++k) {
            const KZemCluster* cluster = skin->GetCluster(k);
            const std::string bone = cluster->GetLink() ? cluster->GetLink()->GetName() : "nothing";
            bones.insert(bone + Text({double(cluster->GetControlPointIndicesCount()), 0, 0}));
        }
    }
    return Join(bones);
}

/// How far each animation layer turns the flag's tip.
std::string DescribeLayers(KZemScene& scene)
{
    KZemNode* tip = scene.FindNodeByName("tip");
    const auto* stack = KZemCheckedCast<KZemAnimStack>(scene.FindSrcObject("Wave"));
    std::string angles;
    for (int i = 0; tip && stack && i < stack->GetMemberCount(); ++i) {
        auto* layer = KZemCheckedCast<KZemAnimLayer>(stack->GetMember(i));
        const auto* curve = tip->mLclRotation.GetCurve<KZemAnimCurve>(layer, "Y");
        if (curve) angles += Text({curve->Evaluate(Seconds(0.5)), 0, 0});
    }
    return angles;
}

/// In the order in which the formats lose them: each keeps the first few.
constexpr struct {
    const char* mName;
    std::string (*mDescribe)(KZemScene& scene);
} kParts[] = {
    {"shape", [](KZemScene& scene) { return DescribeCorners(scene, false); }},
    {"colour", DescribeColour},
    {"UVs", [](KZemScene& scene) { return DescribeCorners(scene, true); }},
    {"picture", DescribePicture},
    {"light", DescribeLight},
    {"motion", DescribeMotion},
    {"skin", DescribeSkin},
    {"layers", DescribeLayers},
};

int CountKeptParts(const KString& extension)
{
    if (extension == "hrl") return 1;
    if (extension == "obj") return 4;
    if (extension == "wxs") return 6;
    return extension == "dae" ? 7 : 8;
}

bool Save(KZemScene* scene, const std::string& fileName, int format)
{
    KZemExporter* exporter = KZemExporter::Create(scene->GetZemSdkManager(), "");
    exporter->SetFileFormat(format);
    const bool isDone = exporter->Initialize(fileName.c_str()) && exporter->Export(scene);
    if (!isDone) std::fprintf(stderr, "%s: %s\n", fileName.c_str(), exporter->GetLastErrorString());
    exporter->Destroy();
    return isDone;
}

KZemScene* Load(KZemSdkManager* manager, const std::string& fileName)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int format = importer->GetFileFormat();
    manager->GetIOPluginRegistry()->DetectFileFormat(fileName.c_str(), format);
    importer->SetFileFormat(format);
    if (!importer->Initialize(fileName.c_str()) || !importer->Import(scene))
        std::fprintf(stderr, "%s: %s\n", fileName.c_str(), importer->GetLastErrorString());
    importer->Destroy();
    return scene;
}

/// Prints what the copy has like the original; false when something is missing that should be there.
bool Compare(KZemScene& original, KZemScene& copy, int keptCount)
{
    bool isWhole = true;
    for (const auto& part : kParts) {
        const std::string found = part.mDescribe(copy);
        const bool isThere = !found.empty() && found == part.mDescribe(original);
        const bool isLost = !isThere && &part < kParts + keptCount;
        if (isThere || isLost) std::printf(isLost ? " LOST:%s" : " %s", part.mName);
        isWhole = isWhole && !isLost;
    }
    std::printf("\n");
    return isWhole;
}

bool ConvertToAllFormats(KZemSdkManager* manager, const std::string& folder)
{
    const std::string picture = folder + "/crest.ppm", saved = folder + "/parade.zem";
    std::ofstream(picture) << "P3 2 1 255  200 0 0  255 220 0\n";
    KZemScene* scene = KZemScene::Create(manager, "Parade");
    Build(scene, picture);
    std::printf("Built: a flag with a picture, which waves on two bones, and a camera that drives past.\n");

    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    if (!Save(scene, saved, formats.GetNativeWriterFormat())) return false;
    std::printf("Saved. The file was converted to each format; read back from there, the scene has its\n");
    bool isDone = true;
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        const KString extension = formats.GetWriterFormatExtension(format);
        const std::string converted = folder + "/converted." + extension.Buffer();
        KZemScene* opened = Load(manager, saved);
        isDone = Save(opened, converted, format) && isDone;
        KZemScene* copy = Load(manager, converted);
        std::printf("  %-25s", formats.GetWriterFormatDescription(format));
        isDone = Compare(*scene, *copy, CountKeptParts(extension)) && isDone;
        copy->Destroy();
        opened->Destroy();
    }
    return isDone;
}

}  // namespace

int main()
{
    std::string folder = (std::filesystem::temp_directory_path() / "parade-XXXXXX").string();
    if (!mkdtemp(folder.data())) return 1;
    KZemSdkManager* manager = KZemSdkManager::Create();
    // By default the reader of HRL drawings lays them down again, as they are in the file.
    KZemIOSettings::IOSettingsRef().SetBoolProp("Import|AdvOptGrp|Hrl|ReferenceNode", false);
    const bool isDone = ConvertToAllFormats(manager, folder);
    manager->Destroy();
    std::filesystem::remove_all(folder);
    return isDone ? 0 : 1;
}
