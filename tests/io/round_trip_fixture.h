/*
 * Builds a small scene, exports it to a file and compares the scene read back with the original.
 * The fixture's constructor fills `scene`, and `Export` writes it to `name`; a test imports that
 * file itself. `ExpectSameChildren` then walks both node trees in step and passes each pair of
 * nodes or meshes to `ExpectSameProperties`.
 */
#pragma once

#include "tests/io/scripted_format.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace scripted {

/// Indices of native writers in the registry.
constexpr int kAscii6 = 1;
constexpr int kBinary7 = 3;
constexpr int kAscii7 = 4;
constexpr int kEncrypted7 = 5;

class RoundTrip : public ScriptedFormatFixture {
protected:
    RoundTrip()
    {
        scene->SetDocumentInfo(KZemDocumentInfo::Create(manager, ""));
        scene->GetDocumentInfo()->mTitle = "A sail";
        scene->GetGlobalSettings().SetAxisSystem(KZemAxisSystem::ToviZUp);
        scene->GetGlobalSettings().SetSystemUnit(KZemSystemUnit::m);
        KZemNode* mast = KZemNode::Create(scene, "Mast");
        KZemNode* sail = KZemNode::Create(scene, "Sail");
        scene->GetRootNode()->AddChild(mast);
        mast->AddChild(sail);
        sail->SetDefaultT(KZemVector4(1, 2.5, -3));
        KZemProperty cloth = KZemProperty::Create(sail, "Cloth", DTString);
        cloth.ModifyFlag(ZemPropertyFlags::eFlagUserDefined, true);
        KZemTypedProperty<KString>(cloth).Set("Linen");

        KZemMesh* mesh = KZemMesh::Create(scene, "");
        mesh->InitControlPoints(3);
        mesh->BeginPolygon();
        for (int i = 0; i < 3; ++i) {
            // The points are (0, 0, 0.5), (1, 1, 0.5) and (2, 4, 0.5), so the last one has Y = 4,
            // which `ExpectSameChildren` checks.
            mesh->SetControlPointAt(KZemVector4(i, i * i, 0.5), i);
            mesh->AddPolygon(i);
        }
        mesh->EndPolygon();
        sail->SetNodeAttribute(mesh);
    }

    bool Export(int format)
    {
        exporter->SetFileFormat(format);
        return exporter->Initialize(name.c_str()) && exporter->Export(scene);
    }

    // Initialized before the constructor's body runs, which fills it. Tests may point it to
    // another scene before they call `Export`.
    KZemScene* scene = KZemScene::Create(manager, "");
    // Every format uses this same path, so an export replaces the previous file.
    const std::string name = folder / "a.zem";
};

inline void ExpectSameProperties(const KZemObject& written, const KZemObject& read)
{
    // Only the properties of `written` are looked up, so `read` may have more.
    for (KZemProperty p = written.GetFirstProperty(); p.IsValid(); p = written.GetNextProperty(p)) {
        const KString path = p.GetHierarchicalName();
        const KZemProperty other = read.FindPropertyHierarchical(path);
        ASSERT_TRUE(other.IsValid()) << path.Buffer();
        const EZemType type = p.GetPropertyDataType().GetType();
        // These properties must exist in `read`, but their values may differ.
        if (path == "DocumentUrl" || path == "SrcDocumentUrl" || type == eZemNone || type == eZemReference)
            continue;
        EXPECT_TRUE(p.CompareValue(other)) << written.GetName() << ": " << path.Buffer();
    }
}

inline void ExpectSameChildren(KZemNode& written, KZemNode& read)
{
    // Stops here if the counts differ, since the loop uses the same index for both nodes.
    ASSERT_EQ(read.GetChildCount(), written.GetChildCount());
    for (int i = 0; i < written.GetChildCount(); ++i) {
        KZemNode &a = *written.GetChild(i), &b = *read.GetChild(i);
        EXPECT_STREQ(b.GetName(), a.GetName());
        ExpectSameProperties(a, b);
        if (const auto* mesh = dynamic_cast<KZemMesh*>(a.GetNodeAttribute())) {
            const auto* other = dynamic_cast<KZemMesh*>(b.GetNodeAttribute());
            ASSERT_NE(other, nullptr);
            ExpectSameProperties(*mesh, *other);
            ASSERT_EQ(other->GetControlPointsCount(), mesh->GetControlPointsCount());
            // Compares Y of the third point, so a mesh needs at least three points.
            EXPECT_EQ(other->GetControlPoints()[2][1], mesh->GetControlPoints()[2][1]);
            EXPECT_EQ(other->GetPolygonCount(), mesh->GetPolygonCount());
        }
        ExpectSameChildren(a, b);
    }
}

}  // namespace scripted
