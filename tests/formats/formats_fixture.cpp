/*
 * Builds a scene with many kinds of content, and writes and reads it through the SDK. The
 * constructor adds the content first, because its loops then adjust the clusters and nodes of the
 * whole scene, and `WriteImages` needs the textures. `AddOthers` looks up nodes by name, among
 * them one from `AddKite`, so it has to run later. The exports and the import report errors as
 * test failures and go on, so a caller gets a scene even from a failed import.
 */
#include "tests/formats/formats_fixture.h"

#include <filesystem>
#include <utility>

#include "tests/shading/textured_scene.h"
#include "tests/zemioplugins/import_file.h"
#include "zemfilesdk/zemsdk.h"

namespace zemsdk_vq_infra {

FormatsFixture::FormatsFixture()
{
    platform::MakeFolders(folder);
    testScene.AddTestContent();
    AddKite();
    AddOthers();
    WriteImages();
    // Give all clusters the same link mode. Also replace the options of scaling, which version 5 doesn't
    // support, and those of camera targets, which WXS files don't support.
    KZemScene* scene = testScene.mScene;
    for (int i = 0; i < scene->GetSrcObjectCount(KZemCluster::ClassId); ++i) {
        auto* cluster = KZemCheckedCast<KZemCluster>(scene->GetSrcObject(KZemCluster::ClassId, i));
        cluster->SetLinkMode(KZemCluster::eNormalize);
    }
    for (int i = 0; i < scene->GetNodeCount(); ++i) {
        KZemNode* node = scene->GetNode(i);
        // The root node has no parent and keeps its type.
        if (node->GetParent()) node->SetTransformationInheritType(eInheritRSrs);
        if (node->GetSkeleton()) node->SetDefaultS({2, 2, 2});
    }
    KZemNode* eye = scene->FindNodeByName("eye");
    eye->SetTargetUp(nullptr);
    eye->SetPostTargetRotation({0, 0, 0});
    testScene.MoveTexturesToMaterials();

    // Turn off the options that rotate the scene (HRL) and remove unnecessary keys (WXS).
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    settings.SetBoolProp("Import|AdvOptGrp|Hrl|ReferenceNode", false);
    settings.SetBoolProp("Import|AdvOptGrp|FileFormat|Brix_wxs|Filter", false);
}

void FormatsFixture::Export(const std::string& name, int format, KZemScene* scene, bool withMedia)
{
    SCOPED_TRACE(name);
    // `Save` isn't given a scene but works with `testScene.mScene`, so this pointer is swapped
    // during the call. `EXPECT_EQ` doesn't return on failure, so the pointer is restored after a
    // failed save too.
    KZemScene* own = std::exchange(testScene.mScene, scene ? scene : testScene.mScene);
    EXPECT_EQ(testScene.Save(GetRelativePath(name), EForm(format), withMedia), "");
    testScene.mScene = own;
}

void FormatsFixture::ExportVersion5(const std::string& name, bool isBinary)
{
    KZemExporter* exporter = KZemExporter::Create(testScene.mManager.get(), "");
    KZemFileHeaderInfo info;
    info.mFileVersion = 5800;
    KZem file;
    const std::string path = GetRelativePath(name);
    EXPECT_TRUE(file.ProjectCreate(path.c_str(), nullptr, isBinary, false, &info));
    // Version 5 supports textures only in the layers of meshes.
    KZemMaterialConverter converter(*testScene.mManager);
    // This changes the test scene itself, whose textures the constructor has moved to the
    // materials. `RestoreScene` must follow the export, so that later exports find them there
    // again.
    converter.AssignTexturesToLayerElements(*testScene.mScene);
    KZemStreamOptions* options = exporter->GetExportOptions(&file);
    EXPECT_TRUE(exporter->Export(testScene.mScene, options, &file)) << exporter->GetLastErrorString();
    EXPECT_TRUE(file.ProjectClose());
    converter.RestoreScene();
    // The options come from this exporter, so they are released before it is destroyed.
    exporter->ReleaseExportOptions(options);
    exporter->Destroy();
}

KZemScene* FormatsFixture::Import(const std::string& name, KZemScene* scene)
{
    using std::filesystem::perms;
    const std::filesystem::path path = std::filesystem::u8path(folder);
    if (!scene) scene = KZemScene::Create(testScene.mManager.get(), "");
    // The owner may still list and enter the folder, but an importer that creates a file beside
    // its source fails.
    std::filesystem::permissions(path, perms::owner_read | perms::owner_exec);
    std::string error;
    const bool isRead = ImportFile(scene, GetRelativePath(name), testScene.mManager.get(),
                                   [&](KZemImporter& importer) { error = importer.GetLastErrorString(); });
    // This also runs after a failed import, because later exports write to the folder again.
    std::filesystem::permissions(path, perms::owner_all);
    EXPECT_TRUE(isRead) << name << ": " << error;
    return scene;
}

std::string FormatsFixture::GetRelativePath(const std::string& name) const
{
    // `relative` returns an empty path if no relative path exists. `folder` ends with a slash, so
    // the name can be appended directly.
    const std::string path = std::filesystem::relative(std::filesystem::u8path(folder + name)).u8string();
    return path.empty() ? folder + name : path;
}

/// Adds an animated node with a mesh that all formats support, and a camera as its child.
void FormatsFixture::AddKite()
{
    KZemScene* scene = testScene.mScene;
    TexturedScene builder(testScene.mManager.get());
    // The builder comes with its own scene. It is replaced by the test scene, so that the
    // builder's materials, textures, mesh and node are added there.
    builder.scene->Destroy();
    builder.scene = scene;

    KZemSurfacePhong *silk = builder.Material("silk"), *wool = builder.Material("wool");
    silk->GetDiffuseColor().ConnectSrcObject(builder.Texture("crest"));
    wool->GetDiffuseColor().Set({0.2, 0.4, 0.6});
    KZemMesh* mesh = builder.Mesh(2, {0, 1});
    // The points are (0, 0, 0), (1, 1, 0) and (2, 0, 0). `i % 2` lifts the middle one, as they
    // would lie on one line otherwise.
    for (int i = 0; i < 3; ++i) mesh->SetControlPointAt(KZemVector4(i, i % 2, 0), i);
    mesh->SetName("kite");
    KZemLayerElementUV* uvs = TexturedScene::UVs(mesh, 0, KZemLayerElement::eDiffuseTextures, "print", 0.25);
    // This mapping takes one coordinate for each control point. The loop appends (0.25, 0.375) for
    // point 1 and (0.25, 0.75) for point 2.
    uvs->SetMappingMode(KZemLayerElement::eByControlPoint);
    for (int i = 1; i < 3; ++i) uvs->GetDirectArray().Add(KZemVector2(0.25, i * 0.375));

    KZemNode* kite = builder.Node({mesh}, {silk, wool});
    kite->SetDefaultT({1000.5, 2, 3});
    kite->mLclTranslation.GetKFCurveNode(true);
    KFCurve* curve = kite->mLclTranslation.GetKFCurve("X");
    // The key at 0 s has the default position 1000.5, and the key at 2 s has 1000.5 + 1.5 * 2 =
    // 1003.5. Linear interpolation gives 1002 at 1 s.
    for (const int seconds : {0, 2}) {
        const int key = curve->KeyAdd(KTime(seconds * KTime::kSecondTicks));
        curve->KeySetValue(key, 1000.5f + 1.5f * float(seconds));
        curve->KeySetInterpolation(key, KFCURVE_INTERP_LINEAR);
    }
    // As a child of the kite, this node moves with its animation. `AddOthers` finds it by its
    // name.
    KZemNode* pilot = KZemNode::Create(kite, "pilot");
    pilot->SetNodeAttribute(KZemCamera::Create(scene, "pilot"));
    // Don't tilt the camera to a side. Some readers would store this in its property "Roll" instead of the
    // node's rotation.
    pilot->SetDefaultR({90, 0, 30});
}

/// Adds constraints, lights, a camera, nodes with existing geometry, and objects of many other classes.
void FormatsFixture::AddOthers()
{
    KZemScene* scene = testScene.mScene;
    KZemNode* pilot = scene->FindNodeByName("pilot");
    // Constrains "pilot" to "twin", which neither this function nor `AddKite` creates, so
    // `AddTestContent` has to run before. The parameter is generic because each constraint has its
    // own class.
    const auto tie = [&](auto* constraint) {
        constraint->SetConstrainedObject(pilot);
        constraint->AddConstraintSource(scene->FindNodeByName("twin"), 30);
    };
    tie(KZemConstraintAim::Create(scene, "gaze"));
    tie(KZemConstraintPosition::Create(scene, "leash"));
    tie(KZemConstraintRotation::Create(scene, "gear"));
    tie(KZemConstraintScale::Create(scene, "growth"));
    // This constraint doesn't use `tie`, because it takes two joints and an effector instead of an
    // object and a source.
    KZemConstraintSingleChainIK* reach = KZemConstraintSingleChainIK::Create(scene, "reach");
    reach->SetFirstJointObject(scene->FindNodeByName("bone 0"));
    reach->SetEndJointObject(scene->FindNodeByName("bone 2"));
    reach->SetEffectorObject(pilot);

    for (const auto type : {KZemLight::ePointLight, KZemLight::eInfiniteLight}) {
        const char* name = type == KZemLight::ePointLight ? "lantern" : "moon";
        KZemLight* light = KZemLight::Create(scene, name);
        light->SetLightType(type);
        light->Color.Set({0.5, 0.25, 1});
        light->Intensity.Set(40);
        KZemNode* holder = KZemNode::Create(pilot, name);
        holder->SetNodeAttribute(light);
        holder->SetDefaultR({30, 0, 0});
    }
    KZemCamera* plan = KZemCamera::Create(scene, "plan");
    plan->CameraProjectionType.Set(KZemCamera::eOrthogonal);
    plan->OrthoZoom.Set(4);
    KZemNode::Create(pilot, "plan")->SetNodeAttribute(plan);
    KZemNode* awning = KZemNode::Create(scene->GetRootNode(), "awning");
    awning->SetNodeAttribute(KZemCheckedCast<KZemNurbsSurface>(scene->FindSrcObject("sail")));
    awning->SetDefaultR({0, 0, 20});
    KZemNode* mirrored = KZemNode::Create(scene->GetRootNode(), "mirrored");
    // `AddKite` gives the name "kite" to the mesh, so the node is looked up as "node".
    KZemNode* kite = scene->FindNodeByName("node");
    mirrored->SetNodeAttribute(kite->GetMesh());
    // Materials belong to the node and not to the shared mesh. They are added in the same order,
    // so that the material indices of the mesh mean the same on both nodes.
    for (int i = 0; i < 2; ++i) mirrored->AddMaterial(kite->GetMaterial(i));
    mirrored->SetDefaultT({5, 6, 7});
    // The negative factor on one axis mirrors the mesh, which also reverses the orientation of its
    // polygons.
    mirrored->SetDefaultS({-1, 2, 1});

    KZemSdkManager& manager = *testScene.mManager;
    for (const char* className :
         {"KzemConstraintCustom", "KZemEnvironment", "KZemExposureControl", "KZemContainer",
          "KZemObjectMetaData", "KZemSwatchScene", "KZemDeformer", "KZemSubDeformer", "KZemLodGroup",
          "KZemOpticalReference", "KZemProceduralGeometry", "KZemCameraSwitcher", "KZemNurbsCurve"}) {
        auto* object =
            KZemCheckedCast<KZemObject>(manager.CreateClass(manager.FindClass(className), "other"));
        // On failure this leaves only `AddOthers`, and the constructor goes on with its next step.
        ASSERT_TRUE(object) << className;
        // Skips the four letters of the prefix, so "KZemLodGroup" becomes "LodGroup".
        object->SetName(className + 4);
        // The object was created with the manager alone, so this connection makes it part of the
        // scene.
        scene->ConnectSrcObject(object);
        KZemTypedProperty<double>(KZemProperty::Create(object, "Own", DTDouble)).Set(2.5);
        if (auto* group = KZemCheckedCast<KZemLodGroup>(object)) {
            // One threshold separates two levels, hence the two calls after it.
            group->AddThreshold(zemDistance(3, "m"));
            group->AddDisplayLevel(KZemLodGroup::eByDistance);
            group->AddDisplayLevel(KZemLodGroup::eNeverShown);
        }
        // Only node attributes can be attached to a node. The other objects are connected just to
        // the scene.
        if (auto* attribute = KZemCheckedCast<KZemNodeAttribute>(object))
            KZemNode::Create(pilot, className + 4)->SetNodeAttribute(attribute);
    }
}

/// Creates an image file for each texture, except for layered textures. The file contains only its own name,
/// so that tests can tell the images apart.
void FormatsFixture::WriteImages()
{
    for (int i = 0; i < testScene.mScene->GetTextureCount(); ++i) {
        KZemTexture& texture = *testScene.mScene->GetTexture(i);
        // A layered texture combines other textures and has no image file of its own.
        if (KZemCheckedCast<KZemLayeredTexture>(&texture)) continue;
        // The texture "crest" gets the file "my maps/crest.tif" with the text "crest.tif".
        // Textures of the same name share a file, whose content is the same for both.
        const std::string name = std::string(texture.GetName()) + ".tif";
        const std::string path = folder + "my maps/" + name;
        platform::MakeFolders(folder + "my maps");
        platform::ReplaceFile(path, name);
        texture.SetFileName(path.c_str());
    }
}

}  // namespace zemsdk_vq_infra
