#include "tests/system/disk_limit.h"
#include "tests/zemioplugins/collada/writer_steps.h"

#include <regex>

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/marker.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/system_unit.h"

namespace zemsdk_vq_infra {

namespace {

using testing::ElementsAre;

std::string DropTimes(std::string text)
{
    return std::regex_replace(text, std::regex("<(created|modified)>[^<]*"), "<$1>");
}

}  // namespace

TEST(ColladaIds, IdsAreUniqueAndValidInXml)
{
    KDocumentIds ids;
    // The name of an object, a suffix for the kind of element, and the expected id. Each row represents
    // another object.
    const struct {
        const char* name;
        const char* suffix;
        const char* id;
    } cases[] = {
        {"red", "", "red"},
        {"red", "", "red1"},
        {"red", "-lib", "red-lib"},
        {"red", "-lib", "red1-lib"},
        {"red1", "", "red11"},
        {"Smile & frown", "", "Smile___frown"},
        {"2nd", "", "_2nd"},
        {"a:b", "", "a_b"},
        {"", "", "_"},
        {"", "", "_1"},
        {"caf\xC3\xA9", "", "caf\xC3\xA9"},
        {"caf\xE9", "", "caf_"},  // Invalid UTF-8.
    };
    for (const auto& c : cases) EXPECT_EQ(ids.Get(&c, c.name, c.suffix), c.id);
    // An object always gets the same id.
    EXPECT_EQ(ids.Get(&cases[1], "red", ""), "red1");
}

TEST_F(ColladaExport, AssetElementContainsAuthorTitleUnitAndAxes)
{
    KZemDocumentInfo* info = KZemDocumentInfo::Create(manager, "");
    info->mAuthor = "Fish & Chips";
    info->mTitle = "<title>";
    scene->SetDocumentInfo(info);
    scene->GetGlobalSettings().SetSystemUnit(KZemSystemUnit::m);
    scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviZUp);
    AddNode("node");
    const ColladaDocument document = Write();
    EXPECT_EQ(CheckCollada(folder / "scene.dae"), "");
    EXPECT_EQ(document.Find("//author"), "Fish & Chips");
    EXPECT_EQ(document.Find("//title"), "<title>");
    EXPECT_EQ(document.Find("//unit/@meter"), "1.000000");
    EXPECT_EQ(document.Find("//up_axis"), "Z_UP");
    EXPECT_THAT(ListMessages(), ElementsAre());
}

TEST_F(ColladaExport, ExportOfLeftHandedSceneCausesWarning)
{
    AddNode("node");
    // Collada has no left-handed axes.
    scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::DirectX);
    EXPECT_EQ(Write().Find("//up_axis"), "Y_UP");
    EXPECT_THAT(ListMessages(),
                ElementsAre("Warning: Axis system is Left Handed: exporter should convert scene."));
}

TEST_F(ColladaExport, GeometriesWithoutMaterialLayerElementUseMaterialOfTheirNode)
{
    // Export a NURBS surface, and then also a mesh.
    AddNode("surface", MakeSurface(), {builder.Material("plain")});
    const ColladaDocument document = Write();
    EXPECT_EQ(CheckCollada(folder / "scene.dae"), "");
    EXPECT_EQ(document.Find("//triangles/@material"), "plain");
    EXPECT_EQ(document.Find("//instance_material/@target"), "#plain");

    AddNode("mesh", MakeQuads(1), {builder.Material("red")});
    EXPECT_THAT(Write().FindAll("//triangles/@material"), ElementsAre("plain", "red"));
}

TEST_F(ColladaExport, ExportMessageNamesEachLostAttributeTypeOnce)
{
    // Neither markers nor nulls are written. But the reader adds nulls again, so the message doesn't mention
    // them.
    for (const char* name : {"a", "b"}) {
        AddNode(name)->SetNodeAttribute(KZemMarker::Create(scene, ""));
        AddNode((std::string(name) + "-null").c_str())->SetNodeAttribute(KZemNull::Create(scene, ""));
    }
    ASSERT_TRUE(Export("scene.dae"));
    EXPECT_EQ(message, "Marker not supported by COLLADA. Node a will lose its geometric information. The "
                       "node transforms will be saved.\n");
}

TEST_F(ColladaExport, ExportDoesNotChangeTheScene)
{
    BuildEverything();
    KZemNode* camera = AddNode("camera");
    camera->SetNodeAttribute(KZemCamera::Create(scene, ""));
    for (const bool singleMatrix : {true, false}) {
        SetOption("SingleMatrix", singleMatrix);
        // `ExpectSceneStays` exports the scene twice, and expects equal files and an unchanged scene.
        // `DropTimes` removes the times from the files.
        ExpectSceneStays("scene.dae", DropTimes, KZemSceneRenamer::eToCollada);
        EXPECT_EQ(CheckCollada(folder / "scene.dae"), "");
    }
}

TEST_F(ColladaExport, WriteToFullDiskFailsAndDoesNotChangeTheScene)
{
    BuildEverything();
    KZemSceneRenamer(scene).RenameFor(KZemSceneRenamer::eToCollada);
    const int objectCount = CountLiving<KZemObject>();
    KZemWriterCollada writer(*manager, 0);
    const FullFile full;
    ASSERT_TRUE(writer.FileCreate(full.Name().c_str()));
    EXPECT_FALSE(writer.Write(scene, nullptr));
    EXPECT_EQ(writer.GetLastErrorID(), KZemWriter::eOutOfDiskSpace);
    EXPECT_EQ(CountLiving<KZemObject>(), objectCount);
    // The material still has its texture.
    EXPECT_EQ(scene->GetMaterial("wood")->FindProperty(KZemSurfaceMaterial::sDiffuse).GetSrcObjectCount(), 1);
}

TEST_F(ColladaExport, SecondWriteReplacesContentOfFirstWrite)
{
    KZemNode* node = AddNode("node");
    KZemWriterCollada writer(*manager, 0);
    ASSERT_TRUE(writer.FileCreate((folder / "new/scene.dae").c_str()));
    ASSERT_TRUE(writer.Write(scene, nullptr));
    node->Destroy();
    ASSERT_TRUE(writer.Write(scene, nullptr) && writer.FileClose());
    // There is only the visual scene of the second write, which is empty.
    EXPECT_THAT(ColladaDocument(folder.Read("new/scene.dae")).FindAll("//visual_scene"), ElementsAre(""));
    // After `FileClose`, `Write` fails.
    EXPECT_FALSE(writer.Write(scene, nullptr));
    EXPECT_EQ(writer.GetLastErrorID(), KZemWriter::eFileNotOpened);
}

TEST_F(ColladaExport, DeeplyNestedNodesAreWritten)
{
    KZemNode* parent = scene->GetRootNode();
    for (int i = 0; i < 100000; ++i) {
        KZemNode* child = KZemNode::Create(scene, "n");
        parent->AddChild(child);
        parent = child;
    }
    ASSERT_TRUE(Export("scene.dae"));
    const std::string text = folder.Read("scene.dae");
    size_t count = 0;
    for (size_t place = 0; (place = text.find("<node ", place)) != text.npos; ++place) ++count;
    EXPECT_EQ(count, 100000u);
}

}  // namespace zemsdk_vq_infra
