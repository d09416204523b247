// Tests that saving and exporting leave a scene unchanged, so that users can continue to edit it.

#include "tests/zemioplugins/export_fixture.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/scene/global_camera_settings.h"
#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/shading/images/video.h"

using namespace zemsdk_vq_infra;

namespace {

class SaveLeavesScene : public ExportFixture {
protected:
    /// Returns the names and namespaces of all objects in the scene, in their order.
    std::vector<std::string> GetNames() const
    {
        std::vector<std::string> names;
        for (int i = 0; const KZemObject* member = scene->GetSrcObject(i); ++i)
            names.push_back(std::string(member->GetName()) + " in " + member->GetNameSpaceOnly().Buffer());
        return names;
    }
};

TEST_F(SaveLeavesScene, ObjectNamesAreUnchangedAfterExportToAnyFormat)
{
    for (const char* name : {"left arm", "left arm", "rig:left arm", "Left Arm", "1", ""})
        AddNode(name, MakeQuads(1), {builder.Material(name)});
    builder.Material("wood")->GetDiffuseColor().ConnectSrcObject(MakeTexture("wood.png"));
    for (const char* name : {"wood", "wood"}) MakeTexture("wood.png")->SetName(name);
    folder.Write("file", "");
    const std::vector<std::string> before = GetNames();

    KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        const std::string extension = formats.GetWriterFormatExtension(format);
        for (const char* place : {"", "file/"}) {
            // The export to "file/" fails, because "file" isn't a folder.
            const bool isWritten = Export(place + ("scene." + extension), format);
            EXPECT_EQ(isWritten, !*place) << extension << message;
            std::vector<std::string> after = GetNames();
            ASSERT_GE(after.size(), before.size());
            // Ignore the videos that native writers have added for the textures.
            after.resize(before.size());
            EXPECT_EQ(after, before) << formats.GetWriterFormatDescription(format);
        }
    }
    // Exports temporarily append a marker such as "_ncl1_1" to repeated names. The videos that were added
    // during an export must not keep it.
    for (int i = 0; i < scene->GetVideoCount(); ++i)
        EXPECT_EQ(std::string(scene->GetVideo(i)->GetName()).find("_ncl"), std::string::npos);
}

TEST_F(SaveLeavesScene, CameraNamesInSwitcherAreUnchangedAfterExport)
{
    // The switcher lists two cameras with the same name. The export temporarily gives them different names.
    scene->GetGlobalCameraSettings().CreateProducerCameras();
    KZemCameraSwitcher& switcher = *scene->GetGlobalCameraSettings().GetCameraSwitcher();
    for (const char* name : {"front", "front"}) {
        AddNode(name)->AddNodeAttribute(KZemCamera::Create(scene, name));
        switcher.AddCameraName(name);
    }
    ASSERT_TRUE(
        Export("scene.zem", manager->GetIOPluginRegistry()->FindWriterIDByDescription("ZEM binary (*.zem)")));
    ASSERT_EQ(switcher.GetCameraNameCount(), 2u);
    for (unsigned i = 0; i < 2; ++i) EXPECT_STREQ(switcher.GetCameraName(i), "front");
}

TEST_F(SaveLeavesScene, CameraSwitcherKeepsOrderOfCamerasWithSameName)
{
    // The keys of the switcher contain indices of cameras, starting at 1. So an export must not change the
    // order of the cameras.
    scene->GetGlobalCameraSettings().CreateProducerCameras();
    KZemCameraSwitcher& switcher = *scene->GetGlobalCameraSettings().GetCameraSwitcher();
    scene->CreateTake("cut");
    KFCurve* curve = switcher.CameraIndex.GetKFCurveNode(true, "cut")->FCurveGet();
    for (int i = 0; i < 3; ++i) {
        KZemNode* node = AddNode("camera");
        node->AddNodeAttribute(KZemCamera::Create(scene, "camera"));
        switcher.AddCamera("camera", node);
        curve->KeySetValue(curve->KeyAdd(KTime(i * 1000)), float(i + 1));
    }
    const std::vector<KZemNode*> cameras = switcher.FindCameras(*scene);
    // Move the first camera to the end of the node tree.
    KZemNode::Create(scene->GetRootNode(), "group")->AddChild(cameras[0]);
    for (const char* format : {"ZEM binary (*.zem)", "ZEM 7.0 binary (*.zem)"}) {
        ASSERT_TRUE(Export("scene.zem", manager->GetIOPluginRegistry()->FindWriterIDByDescription(format)));
        EXPECT_EQ(switcher.FindCameras(*scene), cameras) << format;
        // The keys still contain the indices of the cameras.
        for (int i = 0; i < 3; ++i) EXPECT_EQ(curve->KeyGetValue(i), i + 1) << format;
    }
}

TEST_F(SaveLeavesScene, SaveUpdatesTimeSpanOfTakeAfterItsKeysHaveChanged)
{
    // Save a take that ends after one second. Then change its keys so that it ends after five seconds, and
    // save it again.
    KZemNode* node = AddNode("ball", MakeQuads(1));
    scene->CreateTake("roll");
    for (const int64_t end : {1, 5}) {
        KFCurve& curve = *node->mLclTranslation.GetKFCurveNode(true, "roll")->Get(0)->FCurveGet();
        curve.KeyClear();
        for (const int64_t second : {int64_t(0), end})
            curve.KeyAppendFast(KTime(second * KTime::kSecondTicks), 1);
        ASSERT_TRUE(Export("roll.zem"));
        KZemImporter* importer = KZemImporter::Create(manager, "");
        ASSERT_TRUE(importer->Initialize((folder / "roll.zem").c_str()));
        ASSERT_EQ(importer->GetTakeCount(), 1);
        EXPECT_EQ(importer->GetTakeInfo(0)->mLocalTimeSpan.GetStop().Get(), end * KTime::kSecondTicks);
        importer->Destroy();
    }
}

TEST_F(SaveLeavesScene, NoTemporaryObjectsRemainAfterExport)
{
    folder.Write("file", "");
    AddNode("ball", MakeQuads(1));
    scene->SetSceneInfo(KZemDocumentInfo::Create(manager, ""));
    const int count = CountLiving<KZemObject>();
    // The second export fails, because "file" isn't a folder.
    for (const char* name : {"a.zem", "file/a.zem"}) Export(name);
    EXPECT_EQ(CountLiving<KZemObject>(), count);
}

}  // namespace
