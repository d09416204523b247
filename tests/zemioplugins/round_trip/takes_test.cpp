// Saving and loading of takes and their animation.

#include <gmock/gmock.h>

#include <set>
#include <vector>

#include "tests/scene/random_scene.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/test_scene.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/scene/global_camera_settings.h"
#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/shading/materials/surface_phong.h"

using namespace zemsdk_vq_infra;

namespace {

class SavedTakes : public testing::TestWithParam<EForm> {
protected:
    const TemporaryFolder folder;
    const std::string name = folder / "scene.zem";
    TestScene maker;
};

/// Returns the global matrices of the nodes at several times of each take, including "Default".
std::vector<KZemXMatrix> Play(KZemScene& scene, const std::vector<KZemNode*>& nodes)
{
    std::vector<KZemXMatrix> matrices = RandomScene::Sample(scene, nodes);
    scene.SetCurrentTake("Default");
    for (int sample = 0; sample < RandomScene::kSamples; ++sample) {
        for (KZemNode* node : nodes)
            matrices.push_back(node->GetGlobalFromCurrentTake(RandomScene::GetTime(sample)));
    }
    return matrices;
}

TEST_P(SavedTakes, SaveAndLoadKeepCurrentTakeAndAnimationOfRandomNodes)
{
    // `RandomScene` has nodes with random transforms, and random animation in the takes "walk" and "run".
    for (unsigned seed = 0; seed < 6; ++seed) {
        TestScene testScene, next;
        RandomScene random(testScene.mManager.get(), seed, seed % 2);
        testScene.mScene = random.scene;
        std::mt19937 pick(seed);
        for (KZemNode* node : random.nodes) {
            // Some nodes also have keys in "Default". Some get another translation while "run" is current.
            if (pick() % 3 == 0) {
                random.scene->SetCurrentTake("Default");
                node->mLclTranslation.GetKFCurveNode(true, "Default");
                KFCurve* curve = node->mLclTranslation.GetKFCurve("Y", "Default");
                for (int key = 0; key < 2; ++key)
                    curve->KeySetValue(curve->KeyAdd(RandomScene::GetTime(2 * key)), float(pick() % 9));
            }
            if (pick() % 3 == 0) {
                random.scene->SetCurrentTake("run");
                node->mLclTranslation.Set(zemVectorTemplate3<double>(1, double(pick() % 7), 2));
            }
        }
        // `Play` returns the global matrices of the nodes at several times of each take.
        const std::vector<KZemXMatrix> before = Play(*random.scene, random.nodes);
        random.scene->SetCurrentTake("run");
        // Rename the nodes, so that `FindNodes` finds them in the loaded scene.
        random.NumberNodes();

        ASSERT_EQ(testScene.Save(name, GetParam()), "");
        EXPECT_STREQ(random.scene->GetCurrentTakeName(), "run");
        // Load the file, save the loaded scene, and load it again.
        for (int generation = 1; generation <= 2; ++generation) {
            ASSERT_EQ(next.Load(name), "");
            EXPECT_STREQ(next.mScene->GetCurrentTakeName(), "run");
            const std::vector<KZemXMatrix> after = Play(*next.mScene, RandomScene::FindNodes(*next.mScene));
            ASSERT_EQ(after.size(), before.size());
            for (size_t i = 0; i < before.size(); ++i)
                ASSERT_TRUE(AreNear(after[i], before[i], 1e-5))
                    << "seed " << seed << ", load " << generation << ", matrix " << i;
            next.mScene->SetCurrentTake("run");
            ASSERT_EQ(next.Save(name, GetParam()), "");
        }
    }
}

void Key(KZemNode& node, const char* take, std::initializer_list<int> seconds)
{
    node.mLclTranslation.GetKFCurveNode(true, take);
    KFCurve* curve = node.mLclTranslation.GetKFCurve("X", take);
    for (const int second : seconds)
        curve->KeySetValue(curve->KeyAdd(KTime(second * KTime::kSecondTicks)), float(second));
}

TEST_P(SavedTakes, CurrentTakeOfNodeReplacesMissingCurrentTakeOfScene)
{
    // A scene has a current take, and so has each of its nodes. If the current take of the scene doesn't
    // exist, the file contains the one of the node instead.
    //
    // Each case contains the current take of the saved scene, that of its node, and the expected current take
    // of the loaded scene.
    const struct {
        const char *scene, *node, *opened;
    } cases[] = {{"run", "run", "run"},
                 {"", "Default", "Default"},
                 {"", "run", "run"},
                 {"gone", "Default", "Default"}};
    for (const auto& c : cases) {
        TestScene testScene, next;
        KZemNode* node = KZemNode::Create(testScene.mScene->GetRootNode(), "node");
        Key(*node, "Default", {0, 1});
        for (const char* take : {"walk", "run"}) Key(*node, take, {0, 1});
        testScene.mScene->SetCurrentTake(c.scene);
        node->SetCurrentTakeNode(c.node);
        ASSERT_EQ(testScene.Save(name, GetParam()), "");
        EXPECT_STREQ(node->GetCurrentTakeNodeName(), c.node);
        ASSERT_EQ(next.Load(name), "");
        EXPECT_STREQ(next.mScene->GetCurrentTakeName(), c.opened)
            << "current take of the saved scene: '" << c.scene << "', of its node: '" << c.node << "'";
    }
}

TEST_P(SavedTakes, TimeSpanOfSavedTakeIncludesNewKeysUnlessHostHasSetTimeSpan)
{
    // `add` adds keys at the given seconds. `set` sets the time span of the take, as hosts do. `getSaved`
    // saves the scene, and returns the start and the end of the time span in the file.
    KZemScene*& scene = maker.mScene;
    const auto add = [&](std::initializer_list<int> seconds) {
        Key(*scene->FindNodeByName("node"), "walk", seconds);
    };
    const auto set = [&](int start, int stop) {
        KZemTakeInfo info = *scene->GetTakeInfo("walk");
        info.mLocalTimeSpan = {KTime(start * KTime::kSecondTicks), KTime(stop * KTime::kSecondTicks)};
        scene->SetTakeInfo(info);
    };
    const auto getSaved = [&] {
        TestScene next;
        EXPECT_EQ(maker.Save(name, GetParam()), "");
        EXPECT_EQ(next.Load(name), "");
        const KTimeSpan& span = next.mScene->GetTakeInfo("walk")->mLocalTimeSpan;
        return std::pair(span.GetStart().GetSecondDouble(), span.GetStop().GetSecondDouble());
    };
    using Span = std::pair<double, double>;

    KZemNode::Create(scene->GetRootNode(), "node");
    scene->CreateTake("walk");
    // A take without keys lasts one second.
    EXPECT_EQ(getSaved(), Span(0, 1));
    // The time span of the first keys replaces this second.
    ASSERT_EQ(maker.Load(name), "");
    add({4, 6});
    EXPECT_EQ(getSaved(), Span(4, 6));
    // Later keys extend the time span, also in a loaded scene.
    add({8});
    EXPECT_EQ(getSaved(), Span(4, 8));
    ASSERT_EQ(maker.Load(name), "");
    add({2});
    EXPECT_EQ(getSaved(), Span(2, 8));
    // A new take with the same name has its own time span.
    scene->RemoveTake("walk");
    scene->CreateTake("walk");
    add({20, 24});
    EXPECT_EQ(getSaved(), Span(20, 24));
    // The host sets the time span to the one that is already in the file. After this, new keys no longer
    // extend the time span, not even in a loaded scene.
    set(20, 24);
    add({30});
    EXPECT_EQ(getSaved(), Span(20, 24));
    ASSERT_EQ(maker.Load(name), "");
    add({40});
    EXPECT_EQ(getSaved(), Span(20, 24));
}

TEST_P(SavedTakes, TimeSpanOfSavedTakeIncludesKeysOfMaterialsOnNodes)
{
    // `getSaved` saves and loads the scene, and returns the end of the time span in seconds. `key` adds keys
    // to a property at the given seconds. `setSpan` sets the end of the time span.
    const auto getSaved = [&] {
        EXPECT_EQ(maker.Save(name, GetParam()), "");
        EXPECT_EQ(maker.Load(name), "");
        return maker.mScene->GetTakeInfo("walk")->mLocalTimeSpan.GetStop().Get() / KTime::kSecondTicks;
    };
    const auto key = [&](KZemProperty property, std::initializer_list<int> seconds) {
        property.ModifyFlag(ZemPropertyFlags::eFlagAnimatable, true);
        KFCurve* curve = property.GetKFCurveNode(true, "walk")->Get(0)->FCurveGet();
        for (const int second : seconds) curve->KeyAdd(KTime(second * KTime::kSecondTicks));
    };
    const auto getNode = [&] { return maker.mScene->FindNodeByName("node"); };
    const auto getPaint = [&] { return KZemSources<KZemSurfacePhong>(*getNode()).GetFirst(); };
    const auto setSpan = [&](int stop) {
        KZemTakeInfo info = *maker.mScene->GetTakeInfo("walk");
        info.mLocalTimeSpan = info.mReferenceTimeSpan = {KTime(0), KTime(stop * KTime::kSecondTicks)};
        maker.mScene->SetTakeInfo(info);
    };

    KZemNode::Create(maker.mScene->GetRootNode(), "node")
        ->AddMaterial(KZemSurfacePhong::Create(maker.mScene, "paint"));
    maker.mScene->CreateTake("walk");
    key(getNode()->mLclTranslation, {0, 2});
    key(getPaint()->GetDiffuseColor(), {0, 10});
    // No node uses this material, so its keys don't count.
    key(KZemSurfacePhong::Create(maker.mScene, "rest")->GetDiffuseColor(), {0, 60});
    EXPECT_EQ(getSaved(), 10);
    key(getPaint()->GetDiffuseColor(), {12});
    EXPECT_EQ(getSaved(), 12);

    // Exception: files from earlier versions of the library can contain time spans that include only the keys
    // of nodes, here up to second 2. Saving keeps such a time span until there are new keys.
    setSpan(2);
    EXPECT_EQ(getSaved(), 2);
    EXPECT_EQ(getSaved(), 2);
    key(getNode()->mLclTranslation, {3});
    EXPECT_EQ(getSaved(), 12);
}

TEST_P(SavedTakes, SaveAndLoadKeepAnimationOfNodesInNestedDocument)
{
    KZemDocument* shelf = KZemDocument::Create(maker.mScene, "shelf");
    KZemNode* node = KZemNode::Create(shelf, "vase");
    maker.mScene->CreateTake("fall");
    for (const char* take : {"fall", "Default"}) {
        node->mLclTranslation.GetKFCurveNode(true, take);
        KFCurve* curve = node->mLclTranslation.GetKFCurve("Y", take);
        for (int i = 0; i < 2; ++i) curve->KeySetValue(curve->KeyAdd(KTime(i * 1000)), float(i));
    }

    ASSERT_EQ(maker.Save(name, GetParam()), "");
    TestScene next;
    ASSERT_EQ(next.Load(name), "");
    const KZemObject* read = next.mScene->FindSrcObject("shelf");
    KZemNode* copy = read ? KZemCheckedCast<KZemNode>(read->FindSrcObject("vase")) : nullptr;
    ASSERT_TRUE(copy);
    for (const char* take : {"fall", "Default"}) {
        const KFCurve* curve = copy->mLclTranslation.GetKFCurve("Y", take);
        EXPECT_TRUE(curve && curve->KeyGetCount() == 2) << take;
    }
}

TEST_P(SavedTakes, SaveAndLoadKeepTakeThatExistsOnlyInNestedDocument)
{
    KZemDocument* shelf = KZemDocument::Create(maker.mScene, "shelf");
    KZemNode* node = KZemNode::Create(shelf, "vase");
    ASSERT_TRUE(shelf->CreateTake("fall"));
    node->mLclTranslation.GetKFCurveNode(true, "fall");
    node->mLclTranslation.GetKFCurve("Y", "fall")->KeyAdd(KTime(1000));

    ASSERT_EQ(maker.Save(name, GetParam()), "");
    // Load the file, save the loaded scene, and load it again.
    for (int generation = 1; generation <= 2; ++generation) {
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        // Loading also adds the take to the scene.
        EXPECT_TRUE(next.mScene->GetTakeInfo("fall")) << generation;
        const KZemObject* read = next.mScene->FindSrcObject("shelf");
        KZemNode* copy = read ? KZemCheckedCast<KZemNode>(read->FindSrcObject("vase")) : nullptr;
        ASSERT_TRUE(copy);
        const KFCurve* curve = copy->mLclTranslation.GetKFCurve("Y", "fall");
        EXPECT_TRUE(curve && curve->KeyGetCount() == 1) << generation;
        ASSERT_EQ(next.Save(name, GetParam()), "");
    }
}

TEST_P(SavedTakes, CameraSwitcherShowsSameCamerasAfterSaveAndLoad)
{
    KZemScene& scene = *maker.mScene;
    for (const char* camera : {"B", "C", "A"}) {
        KZemNode* node = KZemNode::Create(&scene, camera);
        node->SetNodeAttribute(KZemCamera::Create(&scene, camera));
        scene.GetRootNode()->AddChild(node);
    }
    scene.GetGlobalCameraSettings().CreateProducerCameras();
    KZemCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    // The switcher lists the cameras "A" and "B". In the take "cut", it shows "A" and then "B". The value of
    // each key is the position of a camera in this list, starting at 1.
    for (const char* camera : {"A", "B"}) switcher->AddCameraName(camera);
    scene.CreateTake("cut");
    switcher->CameraIndex.GetKFCurveNode(true, "cut");
    KFCurve* curve = switcher->CameraIndex.GetKFCurve(nullptr, "cut");
    for (int i = 0; i < 2; ++i) curve->KeySetValue(curve->KeyAdd(KTime(i * 1000)), float(i + 1));

    ASSERT_EQ(maker.Save(name, GetParam()), "");
    for (int generation = 1; generation <= 3; ++generation) {
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        KArrayTemplate<KZemNode*> cameras;
        next.mScene->FillNodeArray(cameras, KZemCamera::ClassId, true);
        switcher = next.mScene->GetGlobalCameraSettings().GetCameraSwitcher();
        curve = switcher->CameraIndex.GetKFCurve(nullptr, "cut");
        ASSERT_TRUE(curve) << generation;
        ASSERT_EQ(curve->KeyGetCount(), 2);
        // A loaded switcher lists all cameras in the order of their nodes, so the keys have other values. But
        // they must still select "A" and "B".
        EXPECT_STREQ(cameras[int(curve->KeyGetValue(0)) - 1]->GetName(), "A") << generation;
        EXPECT_STREQ(cameras[int(curve->KeyGetValue(1)) - 1]->GetName(), "B") << generation;
        ASSERT_EQ(next.Save(name, GetParam()), "");
    }
}

TEST_P(SavedTakes, CameraSwitcherShowsSameCamerasIfNamesAreEqualOrSwapped)
{
    KZemScene& scene = *maker.mScene;
    scene.GetGlobalCameraSettings().CreateProducerCameras();
    KZemCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    // Three cameras with the same name, which differ in their X coordinates.
    for (int i = 1; i <= 3; ++i) {
        KZemNode* node = KZemNode::Create(scene.GetRootNode(), "cam");
        node->SetNodeAttribute(KZemCamera::Create(&scene, "lens"));
        node->SetDefaultT(KZemVector4(i, 0, 0));
        switcher->AddCameraName("Model::cam");
    }
    // In the take "cut", the switcher shows the third camera, then the second and the first. The value of
    // each key is the position of a camera in the list of the switcher, starting at 1.
    scene.CreateTake("cut");
    KFCurve* curve = switcher->CameraIndex.GetKFCurveNode(true, "cut")->FCurveGet();
    for (int i = 0; i < 3; ++i) curve->KeySetValue(curve->KeyAdd(KTime(i * 1000)), float(3 - i));

    ASSERT_EQ(maker.Save(name, GetParam()), "");
    for (int generation = 1; generation <= 4; ++generation) {
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        KZemNode* root = next.mScene->GetRootNode();
        switcher = next.mScene->GetGlobalCameraSettings().GetCameraSwitcher();
        curve = switcher->CameraIndex.GetKFCurve(nullptr, "cut");
        ASSERT_TRUE(curve) << generation;
        KArrayTemplate<KZemNode*> cameras;
        next.mScene->FillNodeArray(cameras, KZemCamera::ClassId, true);
        // The loaded switcher still shows the cameras at X = 3, 2 and 1.
        for (int i = 0; i < 3; ++i) {
            const int number = int(curve->KeyGetValue(i));
            ASSERT_TRUE(number >= 1 && number <= 3) << generation;
            KZemVector4 place;
            EXPECT_EQ(cameras[number - 1]->GetDefaultT(place)[0], 3 - i) << generation;
        }
        // Change the loaded scene before it is saved again. After the first load, give the cameras different
        // names. After the second load, swap two of the names and change the order of the nodes.
        if (generation == 1) {
            const char* const names[] = {"cam2", "cam1", "cam3"};
            for (int i = 0; i < 3; ++i) cameras[i]->SetName(names[i]);
        }
        if (generation == 2) {
            cameras[0]->SetName("cam1");
            cameras[1]->SetName("cam2");
            root->RemoveChild(cameras[0]);
            root->AddChild(cameras[0]);
        }
        ASSERT_EQ(next.Save(name, GetParam()), "");
    }
}

TEST_P(SavedTakes, CameraSwitcherShowsSameCamerasIfExportRenamesThem)
{
    KZemScene& scene = *maker.mScene;
    scene.GetGlobalCameraSettings().CreateProducerCameras();
    KZemCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    scene.CreateTake("cut");
    KFCurve* curve = switcher->CameraIndex.GetKFCurveNode(true, "cut")->FCurveGet();
    // In files of version 6, names must be unique, and must not end with a number in parentheses. So the
    // writer of this version replaces all of these names except the first.
    const char* const names[] = {"x", "Cam(1)", "x", "Cam(2)"};
    // The switcher shows these cameras one after the other. They are at X = 1, 2, 3 and 4.
    for (int i = 0; i < 4; ++i) {
        KZemNode* node = KZemNode::Create(scene.GetRootNode(), names[i]);
        node->SetNodeAttribute(KZemCamera::Create(&scene, "lens"));
        node->SetDefaultT(KZemVector4(i + 1, 0, 0));
        switcher->AddCameraName(names[i]);
        curve->KeySetValue(curve->KeyAdd(KTime(i * 1000)), float(i + 1));
    }
    // Save the same scene twice, because the first save must not damage its switcher.
    for (int save = 1; save <= 2; ++save) {
        ASSERT_EQ(maker.Save(name, GetParam()), "");
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        curve = next.mScene->GetGlobalCameraSettings().GetCameraSwitcher()->CameraIndex.GetKFCurve(nullptr,
                                                                                                   "cut");
        KArrayTemplate<KZemNode*> cameras;
        next.mScene->FillNodeArray(cameras, KZemCamera::ClassId, true);
        ASSERT_TRUE(curve && cameras.GetCount() == 4) << save;
        for (int i = 0; i < 4; ++i) {
            const int number = int(curve->KeyGetValue(i));
            ASSERT_TRUE(number >= 1 && number <= 4) << save;
            KZemVector4 place;
            EXPECT_EQ(cameras[number - 1]->GetDefaultT(place)[0], i + 1) << save;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Forms, SavedTakes, testing::Values(eBinary6, eText6, eBinary, eText, eEncrypted));

/// Tests of camera switchers and animated nodes, also in files of version 5.
class SavedTakesOfVersions5To7 : public SavedTakes {
protected:
    /// Adds a node at the X coordinate `place`, with a camera switcher and two cameras as children. The
    /// cameras are at X = 1 and X = 2, relative to the node. In the take "cut", the switcher shows the second
    /// camera and then the first.
    static void AddCameraSwitcher(KZemScene& scene, const char* switcherName, double place)
    {
        KZemNode* set = KZemNode::Create(scene.GetRootNode(), "set");
        set->SetDefaultT(KZemVector4(place, 0, 0));
        KZemCameraSwitcher* switcher = KZemCameraSwitcher::Create(&scene, "");
        KZemNode::Create(set, switcherName)->SetNodeAttribute(switcher);
        for (const char* name : {"wide", "close"}) {
            KZemNode* node = KZemNode::Create(set, name);
            node->SetNodeAttribute(KZemCamera::Create(&scene, name));
            node->SetDefaultT(KZemVector4(*name == 'w' ? 1 : 2, 0, 0));
            switcher->AddCamera(name, node);
        }
        scene.CreateTake("cut");
        KFCurve* curve = switcher->CameraIndex.GetKFCurveNode(true, "cut")->FCurveGet();
        for (int i = 0; i < 2; ++i) curve->KeySetValue(curve->KeyAdd(KTime(i * 1000)), float(2 - i));
    }

    /// Returns the global X coordinate of the camera that the switcher shows at each key of the take "cut",
    /// or -1 if there is no camera.
    static std::vector<double> GetCuts(KZemScene& scene, KZemCameraSwitcher* switcher)
    {
        const std::vector<KZemNode*> cameras = switcher->FindCameras(scene);
        const KFCurve* curve = switcher->CameraIndex.GetKFCurve(nullptr, "cut");
        std::vector<double> places;
        for (int i = 0; curve && i < curve->KeyGetCount(); ++i) {
            const size_t number = size_t(curve->KeyGetValue(i));
            const bool isShown = number > 0 && number <= cameras.size() && cameras[number - 1];
            places.push_back(isShown ? cameras[number - 1]->GetGlobalFromDefaultTake().GetT()[0] : -1);
        }
        return places;
    }

    /// Returns the X coordinates of the shown cameras for each camera switcher of the scene that has keys.
    static std::multiset<std::vector<double>> GetCuts(KZemScene& scene)
    {
        std::multiset<std::vector<double>> cuts;
        for (KZemCameraSwitcher* switcher : KZemListSources<KZemCameraSwitcher>(scene)) {
            const std::vector<double> places = GetCuts(scene, switcher);
            if (!places.empty()) cuts.insert(places);
        }
        return cuts;
    }
};

TEST_P(SavedTakesOfVersions5To7, SaveAndLoadKeepCameraSwitcherWithItsNodeAndShownCameras)
{
    // Adds the node "Cuts" with a camera switcher. The switcher shows a camera at X = 12, and then another
    // one at X = 11.
    AddCameraSwitcher(*maker.mScene, "Cuts", 10);
    ASSERT_EQ(maker.Save(name, GetParam()), "");
    for (int generation = 1; generation <= 2; ++generation) {
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        // `GetCuts` returns the X coordinates of the cameras that each switcher shows.
        EXPECT_THAT(GetCuts(*next.mScene), testing::ElementsAre(std::vector<double>{12, 11})) << generation;
        EXPECT_TRUE(next.mScene->FindNodeByName("Cuts")) << generation;
        ASSERT_EQ(next.Save(name, GetParam()), "");
    }
}

TEST_P(SavedTakesOfVersions5To7, SaveAndLoadKeepShownCamerasOfEachCameraSwitcher)
{
    // Adds three switchers with the same name, each with two cameras of its own.
    for (const double place : {10, 20, 30}) AddCameraSwitcher(*maker.mScene, "Camera Switcher", place);
    // The camera settings refer to the second switcher.
    maker.mScene->GetGlobalCameraSettings().SetCameraSwitcher(
        KZemListSources<KZemCameraSwitcher>(*maker.mScene)[1]);
    // The X coordinates of the cameras that each switcher shows.
    const auto cuts = GetCuts(*maker.mScene);
    ASSERT_EQ(cuts.size(), 3u);
    ASSERT_EQ(maker.Save(name, GetParam()), "");
    EXPECT_EQ(GetCuts(*maker.mScene), cuts);
    for (int generation = 1; generation <= 2; ++generation) {
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        EXPECT_EQ(GetCuts(*next.mScene), cuts) << generation;
        // No switcher lists the cameras of the others.
        for (KZemCameraSwitcher* switcher : KZemListSources<KZemCameraSwitcher>(*next.mScene))
            EXPECT_LE(switcher->GetCameraNameCount(), 2u) << generation;
        ASSERT_EQ(next.Save(name, GetParam()), "");
    }
}

TEST_P(SavedTakesOfVersions5To7, SaveAndLoadKeepShownCamerasOfSwitchersWithSameParentNode)
{
    // `own` is the name of the switcher to which the camera settings refer. Files can refer to this switcher
    // as "Camera Switcher", even if it has another name. Here, another switcher always has the name "Camera
    // Switcher".
    for (const char* own : {"A film", "Camera Switcher", "The film"}) {
        TestScene testScene;
        KZemNode* root = testScene.mScene->GetRootNode();
        // Adds three switchers, each with two cameras. The cameras of all switchers have the same two names.
        for (const char* cuts : {"Camera Switcher", own, "Cuts"})
            AddCameraSwitcher(*testScene.mScene, cuts, 10);
        // Make all cameras and switchers children of the root node. The second camera of each switcher then
        // comes before the first.
        for (int set = 0; set < 3; ++set) {
            KZemNode* former = root->GetChild(0);
            for (int i = former->GetChildCount(); i > 0; --i) {
                KZemNode* node = former->GetChild(i - 1);
                node->SetDefaultT(KZemVector4(10 * set + i, 0, 0));
                root->AddChild(node);
            }
            former->Destroy();
        }
        KZemGlobalCameraSettings& settings = testScene.mScene->GetGlobalCameraSettings();
        settings.SetCameraSwitcher(KZemListSources<KZemCameraSwitcher>(*testScene.mScene)[1]);
        // The X coordinates of the cameras that each switcher shows.
        const auto cuts = GetCuts(*testScene.mScene);
        const std::vector<double> ownCuts = GetCuts(*testScene.mScene, settings.GetCameraSwitcher());
        ASSERT_EQ(cuts.size(), 3u);
        ASSERT_EQ(testScene.Save(name, GetParam()), "");
        EXPECT_EQ(GetCuts(*testScene.mScene), cuts) << own;
        for (int generation = 1; generation <= 2; ++generation) {
            TestScene next;
            ASSERT_EQ(next.Load(name), "");
            EXPECT_EQ(GetCuts(*next.mScene), cuts) << "switcher " << own << ", load " << generation;
            KZemCameraSwitcher* switcher = next.mScene->GetGlobalCameraSettings().GetCameraSwitcher();
            EXPECT_EQ(GetCuts(*next.mScene, switcher), ownCuts)
                << "switcher " << own << ", load " << generation;
            ASSERT_EQ(next.Save(name, GetParam()), "");
        }
    }
}

TEST_P(SavedTakesOfVersions5To7, SetDefaultRRotatesLoadedNodeWithoutRotationKeys)
{
    // `SetDefaultR` also rotates a node in the current take if its rotation has no keys there. This must also
    // be true for loaded nodes.
    for (const char* node : {"walker", "box"}) {
        KZemNode* made = KZemNode::Create(maker.mScene->GetRootNode(), node);
        made->SetNodeAttribute(KZemCamera::Create(maker.mScene, node));
    }
    // In the take "walk", "walker" has keys only for its translation, and "box" has no keys.
    maker.mScene->CreateTake("walk");
    KZemNode* walker = maker.mScene->FindNodeByName("walker");
    walker->mLclTranslation.GetKFCurveNode(true, "walk");
    KFCurve* curve = walker->mLclTranslation.GetKFCurve("X", "walk");
    for (int i = 0; i < 2; ++i) curve->KeySetValue(curve->KeyAdd(KTime(i * 1000)), float(i));
    maker.mScene->FindNodeByName("box")->CreateTakeNode("walk");
    maker.mScene->SetCurrentTake("walk");
    ASSERT_EQ(maker.Save(name, GetParam()), "");

    TestScene next;
    ASSERT_EQ(next.Load(name), "");
    for (const char* node : {"walker", "box"}) {
        KZemNode* read = next.mScene->FindNodeByName(node);
        read->SetDefaultR({0, 0, 90});
        EXPECT_NEAR(read->GetLocalRFromCurrentTake(KTime(0))[2], 90, 1e-9) << node;
    }
    // The translation of "walker" is still animated.
    EXPECT_NEAR(next.mScene->FindNodeByName("walker")->GetLocalTFromCurrentTake(KTime(1000))[0], 1, 1e-5);
}

INSTANTIATE_TEST_SUITE_P(Forms, SavedTakesOfVersions5To7, testing::Values(eText6, eBinary, eText5, eBinary5));

}  // namespace
