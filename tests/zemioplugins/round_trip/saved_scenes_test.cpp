// Saving and loading of whole scenes. Python programs that only know the format check the files, or write
// them.

#include <gmock/gmock.h>

#include <Eigen/Dense>
#include <algorithm>
#include <random>
#include <sstream>
#include <utility>

#include "tests/system/program.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/round_trip/scene_facts.h"
#include "tests/zemioplugins/round_trip/test_scene.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

std::vector<std::string> Split(const std::string& text, char end)
{
    std::vector<std::string> parts;
    std::istringstream stream(text);
    for (std::string part; std::getline(stream, part, end);) parts.push_back(part);
    return parts;
}

class SavedScenes : public testing::Test {
protected:
    /// Runs the Python program `program` for the file `name`, and returns the lines that the program prints.
    std::vector<std::string> RunPythonProgram(const std::string& verb, const std::string& rest = "")
    {
        std::vector<std::string> arguments = {verb, name};
        for (const std::string& argument : Split(rest, ' ')) arguments.push_back(argument);
        const ProgramResult result = RunPython(OTHER_PROGRAMS + program, arguments);
        EXPECT_EQ(result.exitCode, 0) << result.errors;
        return Split(result.output, '\n');
    }

    /// Returns the facts that the Python program finds in the file.
    Facts ReadFactsWithPython()
    {
        Facts facts;
        for (const std::string& line : RunPythonProgram("facts")) {
            const std::vector<std::string> parts = Split(line + '\t', '\t');
            // Several objects without a name can have the same key.
            std::vector<std::string>& values = facts[parts[0]];
            values.insert(values.end(), parts.begin() + 1, parts.end());
        }
        EXPECT_FALSE(facts["objects"].empty());
        return facts;
    }

    TemporaryFolder folder;
    const std::string name = folder / "scene.zem";
    std::string program = "version7_program.py";
    TestScene testScene;
};

TEST_F(SavedScenes, RepeatedSaveAndLoadKeepWholeScene)
{
    // `GatherFacts` describes the content of a scene as strings. `FindMissing` lists what is missing or
    // different in the second of two descriptions.
    testScene.AddTestContent();
    Facts built = GatherFacts(*testScene.mScene);
    // Make sure that the facts to compare include materials, trim regions and animation.
    EXPECT_THAT(built["KZemNode twin materials"],
                ElementsAre("KZemSurfacePhong red", "KZemSurfaceLambert blue"));
    EXPECT_THAT(built["KZemTrimNurbsSurface rag regions"],
                ElementsAre("KZemBoundary hem", "2", "KZemBoundary scrap", "1"));
    EXPECT_FALSE(built["KZemSurfaceLambert grey DiffuseColor in KZemAnimLayer base Y samples"].empty());

    // Saving creates videos for the textures, and connects the textures of a mesh to its nodes. Apart from
    // this, the open scene doesn't change.
    ASSERT_EQ(testScene.Save(name, eBinary), "");
    const Facts saved = GatherFacts(*testScene.mScene);
    for (const char* key : {"objects", "KZemNode hero sources", "KZemNode twin sources"}) built.erase(key);
    EXPECT_EQ(FindMissing(built, saved), "");

    Facts first;
    for (const EForm form : {eBinary, eText, eEncrypted}) {
        ASSERT_EQ(testScene.Save(name, form), "");
        // Encrypted files don't contain the name of the node as plain text. The others do.
        EXPECT_EQ(folder.Read("scene.zem").find("hero") == std::string::npos, form == eEncrypted);
        for (int generation = 1; generation <= 3; ++generation) {
            TestScene next;
            ASSERT_EQ(next.Load(name), "");
            const Facts read = GatherFacts(*next.mScene);
            EXPECT_EQ(FindMissing(saved, read), "") << "format " << form << ", load " << generation;
            if (first.empty()) first = read;
            EXPECT_EQ(FindMissing(read, first) + FindMissing(first, read), "")
                << "format " << form << ", load " << generation;
            ASSERT_EQ(next.Save(name, form), "");
        }
    }

    // The loaded scene contains nothing new, except for the properties of materials that files contain for
    // older readers.
    for (const auto& [key, values] : first) {
        const bool isOfMaterial = key.rfind("KZemSurface", 0) == 0 && key.find(" property ") != key.npos;
        EXPECT_TRUE(saved.count(key) || isOfMaterial) << key;
    }
}

TEST_F(SavedScenes, ImporterStillListsTakesOfFileAfterImport)
{
    // An importer lists the takes of its file. This list must remain after an import, even if the host then
    // releases the import options and imports the file again.
    testScene.AddTestContent();
    for (const EForm form : {eBinary, eEncrypted}) {
        ASSERT_EQ(testScene.Save(name, form), "");
        TestScene next;
        KZemImporter* importer = KZemImporter::Create(next.mManager.get(), "");
        ASSERT_TRUE(importer->Initialize(name.c_str()));
        for (int time = 1; time <= 2; ++time) {
            ASSERT_TRUE(importer->Import(next.mScene));
            EXPECT_TRUE(next.mScene->FindNodeByName("hero"));
            importer->ReleaseImportOptions(importer->GetImportOptions());
            // The file contains the takes "walk" and "Default".
            ASSERT_EQ(importer->GetTakeCount(), 2) << "format " << form << ", import " << time;
            EXPECT_STREQ(importer->GetTakeInfo(0)->mName, "walk");
        }
    }
}

TEST_F(SavedScenes, SaveAndLoadKeepReferenceClonesOfObjectsInOtherDocuments)
{
    testScene.AddTestContent();
    // Adds reference clones of objects in this scene, in a nested document and in another root document.
    testScene.AddCamerasAndClones();
    ASSERT_EQ(testScene.Save(name, eBinary), "");
    Facts built = GatherFacts(*testScene.mScene);
    built.erase("objects");
    // The file also contains the originals from the other root document, so it can be loaded without this
    // document. Saving moves these originals temporarily. Check that the original of "bent tile" is back.
    const KZemDocument* home = testScene.mScene->FindSrcObject("bent tile")->GetReferenceTo()->GetDocument();
    EXPECT_TRUE(home && home->IsARootDocument() && home != testScene.mScene);
    Facts first;
    for (const EForm form : {eText, eEncrypted, eBinary}) {
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        const Facts read = GatherFacts(*next.mScene);
        EXPECT_EQ(FindMissing(built, read), "");
        if (first.empty()) first = read;
        EXPECT_EQ(read.at("objects"), first.at("objects"));
        ASSERT_EQ(next.Save(name, form), "");
    }
}

TEST_F(SavedScenes, LoadReplacesContentOfSceneWithoutChangingOtherOpenScene)
{
    testScene.AddTestContent();
    testScene.AddCamerasAndClones();
    ASSERT_EQ(testScene.Save(name, eBinary), "");
    const Facts saved = GatherFacts(*testScene.mScene);
    // The expected content of the loaded scene: what the file contains if no other scene is open.
    TestScene alone;
    ASSERT_EQ(alone.Load(name), "");
    const Facts expected = GatherFacts(*alone.mScene);

    // Load the file into a second scene of the same SDK manager, twice. The first scene stays open.
    KZemScene* open = std::exchange(testScene.mScene, KZemScene::Create(testScene.mManager.get(), ""));
    for (int time = 1; time <= 2; ++time) {
        ASSERT_EQ(testScene.Load(name), "");
        EXPECT_EQ(FindMissing(expected, GatherFacts(*testScene.mScene)), "") << time;
        EXPECT_EQ(FindMissing(saved, GatherFacts(*open)), "") << time;
    }
    // The second scene doesn't need the first one.
    open->Destroy();
    EXPECT_EQ(FindMissing(expected, GatherFacts(*testScene.mScene)), "");
}

TEST_F(SavedScenes, LoadIgnoresConnectionsThatWouldPutSceneIntoNestedDocument)
{
    // The scene has the id 1, its nested document "shelf" the id 2, and the node "vase" in this document the
    // id 3. Each record connects the scene as a source of the document, of the node, or of a property of the
    // node.
    for (const char* record : {R"(C: "OO",1,2)", R"(C: "OO",1,3)", R"(C: "EP",3, "LookAtProperty")"}) {
        folder.Write("scene.zem", std::string(R"(; ZEM 7.0.0 project file
Documents: {
Count: 2
Document: 1, "scene", "Scene" {
}
Document: 2, "shelf", "Document" {
}
}
Definitions: {
ObjectType: "Model" {
}
}
Objects: {
Model: 3, "Model::vase", "Null", "Doc",2 {
}
}
Connections: {
C: "OO",2,1
)") + record + "\n}\n");
        ASSERT_EQ(testScene.Load(name), "");
        ASSERT_EQ(testScene.mScene->GetDocument(), nullptr) << record;
        EXPECT_TRUE(testScene.mScene->FindSrcObject("shelf")->FindSrcObject("vase"));
    }
}

TEST_F(SavedScenes, SavingLoadedSceneWritesSameRecordsAgain)
{
    testScene.AddTestContent();
    for (const EForm form : {eBinary, eText}) {
        ASSERT_EQ(testScene.Save(name, form), "");
        // The sorted records of the file, without ids and times.
        const std::vector<std::string> first = RunPythonProgram("records");
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        ASSERT_EQ(next.Save(name, form), "");
        const std::vector<std::string> second = RunPythonProgram("records");

        // List the records that are only in the first file (-) or only in the second file (+).
        std::string lines;
        std::vector<std::string> different;
        std::set_symmetric_difference(first.begin(), first.end(), second.begin(), second.end(),
                                      std::back_inserter(different));
        for (const std::string& line : different)
            lines += (std::binary_search(first.begin(), first.end(), line) ? "- " : "+ ") + line + "\n";
        EXPECT_TRUE(!first.empty() && different.empty()) << form << "\n" << lines;
    }
}

TEST_F(SavedScenes, PythonProgramFindsContentOfSceneInSavedVersion7File)
{
    testScene.AddTestContent();
    for (const EForm form : {eBinary, eText}) {
        ASSERT_EQ(testScene.Save(name, form), "");
        const Facts ours = GatherFacts(*testScene.mScene);
        // A Python program that doesn't use the library reads the file.
        const Facts theirs = ReadFactsWithPython();
        EXPECT_EQ(FindMissing(theirs, ours), "") << form;
        // Make sure that the program has found these parts.
        for (const char* key : {"KZemMesh cape layer 1 UV", "KZemNurb urn shape dent", "shadow planes",
                                "KZemCluster bone 2 transform", "KZemLight spot property LightType",
                                "KZemNode hero Lcl Translation in KZemAnimLayer limp X keys"}) {
            EXPECT_EQ(theirs.count(key), 1u) << key;
        }
    }
}

TEST_F(SavedScenes, LoadAndSaveKeepContentOfVersion7FileWrittenByPythonProgram)
{
    // The Python program writes a binary file with little or big endian numbers, or a text file. The number
    // is a random seed.
    for (const char* how : {"little 1", "big 2", "text 3"}) {
        SCOPED_TRACE(how);
        RunPythonProgram("write", how);
        // The content that the program finds in its own file.
        const Facts theirs = ReadFactsWithPython();
        for (int generation = 1; generation <= 2; ++generation) {
            TestScene next;
            ASSERT_EQ(next.Load(name), "");
            EXPECT_EQ(FindMissing(theirs, GatherFacts(*next.mScene)), "") << generation;
            ASSERT_EQ(next.Save(name, eBinary), "");
        }
    }
}

TEST_F(SavedScenes, PythonProgramFindsContentOfSceneInSavedVersion6File)
{
    program = "version6_program.py";
    testScene.AddTestContent();
    // Files of version 6 contain additional videos and changed names. Change the scene in the same way, so
    // that it can be compared with the file.
    testScene.mScene->ConnectVideos();
    KZemExporter* exporter = KZemExporter::Create(testScene.mManager.get(), "");
    KZemWriterZem6(*testScene.mManager, *exporter, 0).PreprocessScene(*testScene.mScene);
    exporter->Destroy();
    for (const EForm form : {eBinary6, eText6}) {
        ASSERT_EQ(testScene.Save(name, form), "");
        const Facts ours = GatherFacts(*testScene.mScene);
        // A Python program that doesn't use the library reads the file.
        const Facts theirs = ReadFactsWithPython();
        EXPECT_EQ(FindMissing(theirs, ours), "") << form;
    }
}

TEST_F(SavedScenes, LoadAndSaveKeepContentOfVersion6FileWrittenByPythonProgram)
{
    program = "version6_program.py";
    // The Python program writes a binary file with little or big endian numbers, or a text file. The number
    // is a random seed.
    for (const char* how : {"little 1", "big 2", "text 3"}) {
        SCOPED_TRACE(how);
        RunPythonProgram("write", how);
        // The content that the program finds in its own file.
        const Facts theirs = ReadFactsWithPython();
        TestScene next;
        ASSERT_EQ(next.Load(name), "");
        EXPECT_EQ(FindMissing(theirs, GatherFacts(*next.mScene)), "");
        Facts former;
        for (int generation = 1; generation <= 2; ++generation) {
            SCOPED_TRACE(generation);
            // The take, the node, the time in seconds, and the expected global position.
            const std::vector<ObjectPositions> places = {
                {"wave", "pole", 1, {2, 1, 0}}, {"wave", "pole", 2, {10, -1, 0}},
                {"wave", "tip", 2, {10, 7, 0}}, {"wave", "flag", 2, {3, 0, -1}},
                {"rest", "flag", 0, {6, 0, 0}}, {"rest", "flag", 1, {7, 0, 0}},
                {"rest", "pole", 2, {2, 1, 0}},
            };
            EXPECT_STREQ(next.mScene->GetCurrentTakeName(), "wave");
            ExpectNodesAt(*next.mScene, places, 1e-9);
            ASSERT_EQ(next.Save(name, eBinary6), "");
            ASSERT_EQ(next.Load(name), "");
            // Another save and load changes nothing.
            const Facts read = GatherFacts(*next.mScene);
            if (former.empty()) former = read;
            EXPECT_EQ(FindMissing(former, read) + FindMissing(read, former), "");
        }
    }
}

Eigen::Matrix4d ToEigen(const KZemXMatrix& matrix)
{
    return Eigen::Matrix4d::NullaryExpr([&](auto row, auto column) { return matrix[int(row)][int(column)]; });
}

/// Returns the weighted positions to which each bone of the node "body" moves its control points, in the
/// current pose.
Eigen::MatrixX4d SkinPoints(KZemScene& scene)
{
    const KZemMesh& mesh = *scene.FindNodeByName("body")->GetMesh();
    KZemSkin& skin = *KZemCheckedCast<KZemSkin>(mesh.GetDeformer(0));
    Eigen::MatrixX4d points(0, 4);
    for (int i = 0; i < skin.GetClusterCount(); ++i) {
        KZemCluster& cluster = *skin.GetCluster(i);
        KZemXMatrix transform, link;
        const Eigen::Matrix4d move = ToEigen(cluster.GetTransformMatrix(transform)) *
                                     ToEigen(cluster.GetTransformLinkMatrix(link)).inverse() *
                                     ToEigen(cluster.GetLink()->GetGlobalFromDefaultTake());
        for (int k = 0; k < cluster.GetControlPointIndicesCount(); ++k) {
            const KZemVector4& v = mesh.GetControlPoints()[cluster.GetControlPointIndices()[k]];
            points.conservativeResize(points.rows() + 1, 4);
            points.bottomRows(1) =
                cluster.GetControlPointWeights()[k] * Eigen::RowVector4d(v.x, v.y, v.z, 1) * move;
        }
    }
    return points;
}

TEST_F(SavedScenes, SaveAndLoadKeepDeformationOfSkinnedMesh)
{
    // Saves and loads random meshes with bones. The bones must move the control points to the same positions
    // as before.
    std::mt19937 random(1);
    const auto any = [&](double low, double high) {
        std::uniform_real_distribution<double> number(low, high);
        return KZemVector4{number(random), number(random), number(random)};
    };
    const auto addNode = [&](KZemNode* parent, const char* nodeName) {
        KZemNode* node = KZemNode::Create(parent, nodeName);
        node->SetDefaultT(any(-50, 50));
        node->SetDefaultR(any(-180, 180));
        node->SetDefaultS(any(0.3, 3));
        if (random() % 8 == 0) node->SetDefaultS({-1, 2, 1});
        node->SetTransformationInheritType(ETransformInheritType(random() % 3));
        return node;
    };
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        TestScene rig;
        KZemNode* body = addNode(addNode(rig.mScene->GetRootNode(), "group"), "body");
        KZemMesh* mesh = KZemMesh::Create(rig.mScene, "");
        KZemSkin* skin = KZemSkin::Create(rig.mScene, "");
        body->SetNodeAttribute(mesh);
        mesh->AddDeformer(skin);
        mesh->InitControlPoints(8);
        for (int i = 0; i < 8; ++i) mesh->SetControlPointAt(any(-100, 100), i);
        KZemNode* bone = rig.mScene->GetRootNode();
        for (int i = 0; i <= round % 7; ++i) {
            bone = addNode(bone, "bone");
            KZemCluster* cluster = KZemCluster::Create(rig.mScene, "");
            cluster->SetLink(bone);
            cluster->SetTransformMatrix(body->GetGlobalFromDefaultTake());
            cluster->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
            for (int point = i % 2; point < 8; point += 2) cluster->AddControlPointIndex(point, any(0, 1).x);
            skin->AddCluster(cluster);
        }
        // Every second rig is saved in a pose that differs from the bind pose.
        for (; round % 2 && bone->GetParent(); bone = bone->GetParent()) bone->SetDefaultR(any(-180, 180));

        TestScene next;
        ASSERT_EQ(rig.Save(name, EForm(eBinary + round % 3)), "");
        ASSERT_EQ(next.Load(name), "");
        // The weighted positions to which the bones move the control points.
        const Eigen::MatrixX4d before = SkinPoints(*rig.mScene), after = SkinPoints(*next.mScene);
        ASSERT_EQ(after.rows(), before.rows());
        EXPECT_LE((after - before).norm(), 1e-9 * before.norm());
    }
}

}  // namespace
