// A flag on two bones, with a camera that moves in a take, a light and animation in two layers. The scene is
// saved as a binary, a text and an encrypted file in both versions of the native format, and in a foreign
// format that has no bones. Each is read back.

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

KTime Seconds(double seconds)
{
    KTime time;
    time.SetSecondDouble(seconds);
    return time;
}

// The place is relative to the parent. The tip at {1, 0, 0} under the pole at {0, 5, 0} ends up at
// (1, 5, 0) in the scene.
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
    // Each polygon keeps one index into its node's materials, which is the number given to
    // BeginPolygon below. The mesh itself holds no materials, so the order in which Build adds
    // them to the node decides which quad wears which.
    mesh->InitMaterialIndices(KZemLayerElement::eByPolygon);
    KZemLayerElementUV* uvs = KZemLayerElementUV::Create(mesh, "print");
    // One UV per control point, so the loop below has to add UVs in the same order as the points.
    uvs->SetMappingMode(KZemLayerElement::eByControlPoint);
    mesh->GetLayer(0)->SetUVs(uvs);
    for (int i = 0; i < 6; ++i) {
        // Integer division gives the column and the remainder the row, so each pair of points is
        // one vertical edge: 0 and 1 at x = 0, 2 and 3 at x = 1, 4 and 5 at x = 2. Point 3 lies at
        // (1, 1, 0) with the UV (0.5, 1).
        mesh->SetControlPointAt(KZemVector4(i / 2, i % 2, 0), i);
        uvs->GetDirectArray().Add(KZemVector2(i / 2 * 0.5, i % 2));
    }
    for (int quad = 0; quad < 2; ++quad) {
        mesh->BeginPolygon(quad);
        // The corners go around the quad rather than in index order, which would cross its sides.
        // The first quad uses points 0, 2, 3, 1 and the second 2, 4, 5, 3, so they share the
        // middle edge.
        for (int corner : {0, 2, 3, 1}) mesh->AddPolygon(2 * quad + corner);
        mesh->EndPolygon();
    }
    return mesh;
}

/// Makes a bone that moves one edge of the cloth alone and shares the middle.
KZemNode* AddBone(KZemNode* parent, const char* name, const KZemVector4& place, KZemSkin* skin, int edge)
{
    // The skin must already deform a mesh that sits on a node, because the bind matrix below is
    // read from that node.
    KZemScene* scene = parent->GetScene();
    KZemSkeleton* skeleton = KZemSkeleton::Create(scene, name);
    skeleton->SetSkeletonType(KZemSkeleton::eLimbNode);
    KZemNode* bone = AddNode(parent, name, skeleton, place);

    KZemCluster* cluster = KZemCluster::Create(scene, name);
    cluster->SetLink(bone);
    // The weights of each point have to add up to 1 over all clusters. An outer point gets 1.0
    // from a single bone, and the middle points get 0.5 from each of two. A third bone made this
    // way would bring the middle to 1.5.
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
        // The key's index is also its time in seconds, and a new key can only be appended at the
        // next free index, so the keys go in ascending order. For 30 degrees the values are 0, 30
        // and 0.
        curve->KeySet(key, Seconds(key), key == 1 ? degrees : 0, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO);
    }
}

/// Lets a node move three units to the right within two seconds.
void AddDrive(KZemScene* scene, const char* take, KZemNode* node)
{
    scene->CreateTake(take);
    // The curve below belongs to the current take. It stays current after Build, and PrintChildren
    // relies on that to see the movement.
    scene->SetCurrentTake(take);
    node->mLclTranslation.GetKFCurveNode(true);
    KFCurve* curve = node->mLclTranslation.GetKFCurve("X");
    // Read before the first key is added, so the movement starts from the curve's own value. The
    // keys add 0 at 0 s and 3 at 2 s, which makes 1.5 at 1 s, the time that PrintChildren samples.
    const float start = curve->GetValue();
    for (const int seconds : {0, 2}) {
        const int key = curve->KeyAdd(Seconds(seconds));
        curve->KeySetValue(key, start + 1.5f * float(seconds));
        curve->KeySetInterpolation(key, KFCURVE_INTERP_LINEAR);
    }
}

void Build(KZemScene* scene)
{
    KZemNode* root = scene->GetRootNode();
    KZemNode* flag = AddNode(root, "flag", MakeCloth(scene), {0, 5, 0});

    KZemSurfacePhong* silk = KZemSurfacePhong::Create(scene, "silk");
    KZemSurfaceLambert* wool = KZemSurfaceLambert::Create(scene, "wool");
    silk->GetDiffuseColor().Set({0.8, 0.1, 0.1});
    wool->GetDiffuseColor().Set({1, 1, 0.9});
    KZemTexture* crest = KZemTexture::Create(scene, "crest");
    crest->SetFileName("/maps/crest.tif");
    silk->GetDiffuseColor().ConnectSrcObject(crest);
    // Silk must come before wool, to match the indices 0 and 1 of the quads.
    flag->AddMaterial(silk);
    flag->AddMaterial(wool);

    KZemSkin* skin = KZemSkin::Create(scene, "skin");
    flag->GetMesh()->AddDeformer(skin);
    KZemNode* pole = AddBone(root, "pole", {0, 5, 0}, skin, 0);
    // The tip stands at x = 1, on the middle edge of the cloth, and moves points 4 and 5 fully.
    KZemNode* tip = AddBone(pole, "tip", {1, 0, 0}, skin, 4);

    KZemNode* eye = AddNode(root, "eye", KZemCamera::Create(scene, "lens"), {1, 2, 10});
    eye->SetTarget(flag);
    KZemLight* sun = KZemLight::Create(scene, "sun");
    sun->Intensity.Set(80);
    AddNode(root, "sun", sun, {0, 100, 0});

    KZemAnimStack* stack = KZemAnimStack::Create(scene, "Wave");
    AddSwing(stack, "breeze", tip, 30);
    AddSwing(stack, "gusts", tip, -8);
    AddDrive(scene, "Drive", eye);
}

void PrintMesh(KZemNode* node, int indent)
{
    const KZemMesh* mesh = node->GetMesh();
    std::printf("%*s%d points in %d polygons\n", indent, "", mesh->GetControlPointsCount(),
                mesh->GetPolygonCount());
    for (int i = 0; i < node->GetMaterialCount(); ++i) {
        const KZemProperty diffuse = node->GetMaterial(i)->FindProperty("DiffuseColor");
        const auto color = KZemGet<zemVectorTemplate3<double>>(diffuse);
        const auto* texture = KZemCheckedCast<KZemTexture>(diffuse.GetSrcObject(KZemTexture::ClassId));
        std::printf("%*smaterial %s: %g %g %g, %s\n", indent, "", node->GetMaterial(i)->GetName(), color[0],
                    color[1], color[2], texture ? texture->GetFileName().Buffer() : "plain");
    }
    const auto* skin = KZemCheckedCast<KZemSkin>(mesh->GetDeformer(0));
    // Without a skin, as after a format that has no bones, the loop doesn't run.
    for (int i = 0; skin && i < skin->GetClusterCount(); ++i) {
        const KZemCluster* cluster = skin->GetCluster(i);
        std::printf("%*s%d points follow %s\n", indent, "", cluster->GetControlPointIndicesCount(),
                    cluster->GetLink()->GetName());
    }
}

void PrintSwings(KZemNode* node, int indent)
{
    const auto* stack = KZemCheckedCast<KZemAnimStack>(node->GetScene()->FindSrcObject("Wave"));
    for (int i = 0; stack && i < stack->GetMemberCount(); ++i) {
        auto* layer = KZemCheckedCast<KZemAnimLayer>(stack->GetMember(i));
        // Nothing is created here, so nodes without a curve in the layer print nothing. Each
        // layer's angle is printed by itself, not blended with the others.
        if (const auto* curve = node->mLclRotation.GetCurve<KZemAnimCurve>(layer, "Y")) {
            std::printf("%*sturned by %g degrees at 0.5 s in layer %s\n", indent, "",
                        curve->Evaluate(Seconds(0.5)), layer->GetName());
        }
    }
}

void PrintChildren(KZemNode* parent, int indent = 2)
{
    for (int i = 0; i < parent->GetChildCount(); ++i) {
        KZemNode* node = parent->GetChild(i);
        const KZemVector4 place = node->GetGlobalFromDefaultTake().GetT();
        std::printf("%*s%s (%s) at %g %g %g", indent, "", node->GetName(), node->GetTypeName().Buffer(),
                    place.x, place.y, place.z);
        const KZemVector4 later = node->GetGlobalFromCurrentTake(Seconds(1)).GetT();
        // The tolerance keeps rounding errors from being reported as movement.
        if ((later - place).Length() > 1e-6)
            std::printf(", after 1 s at %g %g %g", later.x, later.y, later.z);
        if (node->GetTarget()) std::printf(", aimed at %s", node->GetTarget()->GetName());
        if (node->GetLight()) std::printf(", intensity %g", node->GetLight()->Intensity.Get());
        std::printf("\n");
        if (node->GetMesh()) PrintMesh(node, indent + 2);
        PrintSwings(node, indent + 2);
        PrintChildren(node, indent + 2);
    }
}

bool Fail(const KZemIO* io)
{
    std::fprintf(stderr, "%s\n", io->GetLastErrorString());
    return false;
}

// The exporter, the importer and the copy aren't destroyed here. They last until main destroys the
// manager.
bool Travel(KZemScene* scene, const char* fileName, const char* format)
{
    KZemSdkManager* manager = scene->GetZemSdkManager();
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    exporter->SetFileFormat(manager->GetIOPluginRegistry()->FindWriterIDByDescription(format));
    if (!exporter->Initialize(fileName) || !exporter->Export(scene)) return Fail(exporter);

    KZemScene* copy = KZemScene::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int reader = 0;
    // The format is detected from the written file instead of being taken from the writer. If
    // detection fails, the importer keeps its default format.
    if (manager->GetIOPluginRegistry()->DetectFileFormat(fileName, reader)) importer->SetFileFormat(reader);
    if (!importer->Initialize(fileName) || !importer->Import(copy)) return Fail(importer);
    std::printf("\nRead back from %s:\n", format);
    PrintChildren(copy->GetRootNode());
    return true;
}

}  // namespace

int main()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "Parade");
    Build(scene);
    std::printf("As it was built:\n");
    PrintChildren(scene->GetRootNode());

    const KString reserved = GetTempNameInDir(nullptr, "parade");
    const KString native = reserved + ".zem", foreign = reserved + ".wxs";
    bool isDone = true;
    for (const char* format : {"ZEM 7.0 binary (*.zem)", "ZEM 7.0 ascii (*.zem)", "ZEM 7.0 encrypted (*.zem)",
                               "ZEM binary (*.zem)", "ZEM ascii (*.zem)", "ZEM encrypted (*.zem)"}) {
        // After the first failure the remaining formats are skipped. Each round writes to the same
        // native file.
        isDone = isDone && Travel(scene, native, format);
    }
    isDone = isDone && Travel(scene, foreign, "Wexacraft WXS (*.wxs)");
    // Runs after a failure too, and also removes the file under the reserved name without an
    // extension.
    for (const KString& name : {native, foreign, reserved}) KFile::Remove(name);

    manager->Destroy();
    return isDone ? 0 : 1;
}
