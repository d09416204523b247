// The temporary changes that the version 6 writer makes to the scene.

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/vertex_cache_deformer.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/format_stream_options.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

using namespace zemsdk_vq_infra;

namespace {

class Zem6Writer : public ManagerFixture {
protected:
    /// Returns the names of all members of a document. A different initial name follows in parentheses, and
    /// the members of a nested document in brackets.
    static std::string Describe(const KZemDocument& document)
    {
        std::string text;
        for (int i = 0; const KZemObject* member = document.GetSrcObject(i); ++i) {
            if (i > 0) text += ' ';
            text += member->GetName();
            if (std::string(member->GetInitialName()) != member->GetName())
                text += std::string("(") + member->GetInitialName() + ")";
            if (const auto* inner = KZemCheckedCast<KZemDocument>(member))
                text += "[" + Describe(*inner) + "]";
        }
        return text;
    }

    KZemExporter* exporter = KZemExporter::Create(manager, "");
    KZemScene* scene = KZemScene::Create(manager, "top");
    KError error{nullptr, 0};
};

TEST_F(Zem6Writer, FlattenDocumentHierarchyMovesAndRenamesObjectsTemporarily)
{
    // The writer moves the objects of nested documents to the outermost document, so that they are saved too.
    KZemDocument* document = KZemDocument::Create(manager, "top");
    KZemDocument* outer = KZemDocument::Create(document, "outer");
    KZemObject::Create(outer, "a");
    KZemDocument* inner = KZemDocument::Create(outer, "inner");
    KZemObject* box = KZemObject::Create(inner, "box");
    KZemObject* lid = KZemObject::Create(inner, "lid");
    lid->SetName("cover");
    // If "box" moves to another document, its source "lid" moves with it.
    box->ConnectSrcObject(lid);
    KZemObject::Create(outer, "z")->ConnectSrcObject(KZemObject::Create(outer, "y"));
    KZemObject::Create(document, "own");
    const std::string before = Describe(*document);

    KZemWriterZem6Impl writer(*manager, nullptr, nullptr, error);
    writer.FlattenDocumentHierarchy(*document, writer.mHierarchy);
    EXPECT_EQ(box->GetDocument(), document);
    EXPECT_STREQ(box->GetName(), "outer::inner::box");
    EXPECT_STREQ(lid->GetName(), "outer::inner::cover");
    EXPECT_STREQ(inner->GetName(), "outer::inner");
    EXPECT_EQ(inner->GetSrcObjectCount(), 0);
    EXPECT_EQ(outer->GetSrcObjectCount(), 0);

    writer.RestoreDocumentHierarchy(*document, writer.mHierarchy);
    EXPECT_EQ(Describe(*document), before);
}

TEST_F(Zem6Writer, FlattenDocumentHierarchySupportsDeepAndCyclicNesting)
{
    KZemDocument* document = KZemDocument::Create(manager, "top");
    KZemDocument* last = document;
    for (int i = 0; i < 500; ++i) last = KZemDocument::Create(last, "d");
    KZemObject* deepest = KZemObject::Create(last, "x");
    // The innermost document contains the outermost one.
    last->ConnectSrcObject(document);

    KZemWriterZem6Impl writer(*manager, nullptr, nullptr, error);
    writer.FlattenDocumentHierarchy(*document, writer.mHierarchy);
    EXPECT_EQ(deepest->GetDocument(), document);
    writer.RestoreDocumentHierarchy(*document, writer.mHierarchy);
    EXPECT_EQ(deepest->GetDocument(), last);
}

TEST_F(Zem6Writer, PreprocessSceneNamesUnnamedObjectsAfterTheirNodes)
{
    KZemNode* body = KZemNode::Create(scene, "Body");
    KZemMesh* mesh = KZemMesh::Create(scene, "");
    body->SetNodeAttribute(mesh);
    KZemSkin* skin = KZemSkin::Create(scene, "");
    mesh->AddDeformer(skin);
    KZemVertexCacheDeformer* cache = KZemVertexCacheDeformer::Create(scene, "");
    mesh->AddDeformer(cache);
    KZemCluster* cluster = KZemCluster::Create(scene, "");
    cluster->SetLink(KZemNode::Create(scene, "Arm"));
    skin->AddCluster(cluster);
    KZemCamera* loose = KZemCamera::Create(scene, "");
    int number = 0;
    while (scene->GetSrcObject(KZemNodeAttribute::ClassId, number) != loose) ++number;

    KZemWriterZem6 writer(*manager, *exporter, 0);
    writer.PreprocessScene(*scene);
    writer.PostprocessScene(*scene);
    // The node is already called "Body", so the mesh gets a suffix that makes its name unique.
    EXPECT_STREQ(mesh->GetName(), "Body_ncl1_1");
    EXPECT_STREQ(skin->GetName(), "Skin Body");
    EXPECT_STREQ(cache->GetName(), "VertexCache Body");
    EXPECT_STREQ(cluster->GetName(), "Cluster Arm");
    // This camera has no node, so its name contains its index among the node attributes.
    EXPECT_EQ(loose->GetName(), "NodeAttribute " + std::to_string(number));
}

TEST_F(Zem6Writer, PreprocessSceneHidesPropertiesUnsupportedByExportVersion)
{
    KZemNode* node = KZemNode::Create(scene, "n");
    const KZemProperty group = KZemProperty::Create(node, "Group", DTCompound);
    const KZemProperty nested = KZemProperty::Create(group, "Nested", DTHalfFloat);
    const KZemProperty date = KZemProperty::Create(node, "Date", DTDateTime);
    const KZemProperty number = KZemProperty::Create(node, "Number", DTInteger);
    // Files don't contain properties with this flag.
    const auto isHidden = [](const KZemProperty& property) {
        return property.GetFlag(ZemPropertyFlags::eFlagNotSaved);
    };

    // Older versions of the format support fewer types of properties.
    const struct {
        const char* version;
        bool hidesGroup, hidesNested, hidesDate;
    } cases[] = {
        {"ZEM60_QD60", true, true, true},     {"ZEM200611", true, true, true},
        {"ZEM200900", false, true, false},    {"ZEM201000", false, false, false},
        {"ZEM200900v7", false, false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.version);
        KZemWriterZem6 writer(*manager, *exporter, 0);
        writer.SetFileExportVersion(c.version);
        writer.PreprocessScene(*scene);
        EXPECT_EQ(isHidden(group), c.hidesGroup);
        EXPECT_EQ(isHidden(nested), c.hidesNested);
        EXPECT_EQ(isHidden(date), c.hidesDate);
        EXPECT_FALSE(isHidden(number));
        // `PostprocessScene` removes the flags again.
        writer.PostprocessScene(*scene);
        for (const KZemProperty& property : {group, nested, date}) EXPECT_FALSE(isHidden(property));
    }
}

TEST_F(Zem6Writer, FailedWriteRestoresExportOptionsAndPropertyFlags)
{
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    const char* option = "Export|AdvOptGrp|Zem|Texture";
    settings.SetBoolProp(option, true);
    const KZemProperty group = KZemProperty::Create(KZemNode::Create(scene, "n"), "Group", DTCompound);
    const KZemProperty nested = KZemProperty::Create(group, "Nested", DTHalfFloat);

    KZemWriterZem6 writer(*manager, *exporter, 0);
    writer.SetFileExportVersion("ZEM60_QD60");
    // With these options, the writer leaves out textures. It must not change the export option "Texture",
    // though.
    KZemStreamOptions* motion = KZemStreamOptionsMotionWriter::Create(manager, "");
    // Writing fails because `FileCreate` wasn't called.
    EXPECT_FALSE(writer.Write(scene, motion));
    EXPECT_EQ(writer.GetLastErrorID(), KZemWriter::eFileNotCreated);
    // The option and the property are the same as before.
    EXPECT_TRUE(settings.GetBoolProp(option, false));
    EXPECT_FALSE(nested.GetFlag(ZemPropertyFlags::eFlagNotSaved));
    EXPECT_FALSE(writer.Write(nullptr, motion));
    EXPECT_EQ(writer.GetLastErrorID(), KZemWriter::eInvalidDocumentHandle);
    motion->Destroy();
}

}  // namespace
