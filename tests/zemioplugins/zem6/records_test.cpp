// Version 6 records: functions that write or read only a part of them, and differences from version 7.

#include <algorithm>

#include "tests/geometry/tagged_mesh.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/constraint_parent.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/scene/global_light_settings.h"
#include "zemfilesdk/scene/global_time_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/mesh_records_p.h"
#include "zemfilesdk/zemioplugins/native/settings_records_p.h"
#include "zemfilesdk/zemioplugins/native/surface_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

using namespace tagged_mesh;

namespace {

class Zem6Records : public RecordFixtureOf<KZemWriterZem6Impl, KZemReaderZem6Impl, 6100> {
protected:
    /// Removes everything before the first record of the mesh, because the file header contains the time.
    static std::string SkipHeader(const std::string& text)
    {
        const size_t start = text.find("\nVertices:");
        EXPECT_NE(start, text.npos);
        return text.substr(std::min(start, text.size()));
    }
};

template <class Kind, class Value>
Kind* MakeElement(KZemMesh* mesh, Element::EMappingMode mapping, std::initializer_list<Value> values)
{
    Kind* element = Kind::Create(mesh, "e");
    element->SetMappingMode(mapping);
    for (const Value& value : values) element->GetDirectArray().Add(value);
    return element;
}

TEST_F(Zem6Records, PartsOfMeshCanBeWrittenAndReadSeparately)
{
    KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}, {1, 0, 3}});
    mesh->BuildMeshEdgeArray();
    KZemLayer& layer = *mesh->GetOrCreateLayer(0);
    layer.SetNormals(MakeElement<KZemLayerElementNormal>(mesh, Element::eAllSame, {KZemVector4(0, 0, 1)}));
    layer.SetSmoothing(MakeElement<KZemLayerElementSmoothing>(mesh, Element::eByPolygon, {1, 6}));
    layer.SetVisibility(MakeElement<KZemLayerElementVisibility>(mesh, Element::eByPolygon, {true, false}));
    KZemLayer& second = *mesh->GetOrCreateLayer(1);
    second.SetUVs(MakeElement<KZemLayerElementUV>(mesh, Element::eAllSame, {KZemVector2(1, 2)}),
                  Element::eBumpTextures);
    second.SetVisibility(MakeElement<KZemLayerElementVisibility>(mesh, Element::eByPolygon, {false, true}));

    // Write the mesh with a single call, and then with a call for each part. The records must be the same.
    const std::string whole = Store(false, [&](KZem& file) { native::WriteMesh(file, *mesh, writer); });
    const std::string steps = Store(false, [&](KZem& file) {
        native::KTypedIndices indices;
        native::WriteMeshSmoothness(file, *mesh, writer);
        native::WriteMeshVertices(file, *mesh, writer);
        native::WriteMeshPolygonVertexIndex(file, *mesh, writer);
        native::WriteMeshEdges(file, *mesh, writer);
        writer.mFile->FieldWriteI("GeometryVersion", 124);
        native::WriteLayerElements(file, *mesh, "LayerElementNormal", indices, writer);
        native::WriteChannelElements(file, *mesh, native::eChannelUVs, indices, writer);
        native::WriteLayerElements(file, *mesh, "LayerElementSmoothing", indices, writer);
        native::WriteLayerElements(file, *mesh, "LayerElementVisibility", indices, writer);
        native::WriteChannelElements(file, *mesh, native::eChannelTextures, indices, writer);
        native::WriteLayerRecords(file, *mesh, indices);
    });
    EXPECT_EQ(SkipHeader(steps), SkipHeader(whole));

    // Read only some parts of the mesh.
    KZemMesh* read = KZemMesh::Create(manager, "");
    std::vector<KZemLayerElement*> elements;
    Load(whole, [&](KZem& file) {
        native::ReadMeshVertices(file, *read);
        native::ReadMeshPolygonVertexIndex(file, *read);
        native::ReadMeshEdges(file, *read);
        native::ReadLayerElements(file, *read, "LayerElementVisibility", elements);
        native::ReadLayerElements(file, *read, "LayerElementBumpUV", elements);
    });
    EXPECT_EQ(PolygonsOf(*read), PolygonsOf(*mesh));
    EXPECT_EQ(EdgesOf(*read), EdgesOf(*mesh));
    // The visibility of both layers, and the UVs of the second layer.
    ASSERT_EQ(elements.size(), 3u);
    EXPECT_TRUE(static_cast<KZemLayerElementVisibility*>(elements[1])->GetDirectArray().GetAt(1));
    EXPECT_EQ(static_cast<KZemLayerElementUV*>(elements[2])->GetDirectArray().GetAt(0)[1], 2);
}

TEST_F(Zem6Records, SmoothingGroupsCanBeWrittenAsHardAndSoftEdges)
{
    KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}, {1, 0, 3}});
    auto* groups = MakeElement<KZemLayerElementSmoothing>(mesh, Element::eByPolygon, {1, 2});
    mesh->GetOrCreateLayer(0)->SetSmoothing(groups);
    for (const bool binary : {true, false}) {
        for (const bool asBools : {true, false}) {
            // Older versions of the format contain a Boolean value for each edge instead of smoothing groups.
            writer.mWritesSmoothingAsBools = asBools;
            KZemMesh* read = KZemMesh::Create(manager, "");
            Load(Store(binary, [&](KZem& file) { native::WriteMesh(file, *mesh, writer); }),
                 [&](KZem& file) { native::ReadMesh(file, *read, reader); });
            const KZemLayerElementSmoothing& smoothing = *read->GetLayer(0)->GetSmoothing();
            std::vector<int> values;
            for (int i = 0; i < smoothing.GetDirectArray().GetCount(); ++i)
                values.push_back(smoothing.GetDirectArray().GetAt(i));
            EXPECT_EQ(smoothing.GetMappingMode(), asBools ? Element::eByEdge : Element::eByPolygon);
            // The first edge is hard (0), because the polygons on its sides have different groups.
            EXPECT_EQ(values, asBools ? std::vector({0, 1, 1, 1, 1}) : std::vector({1, 2}));
            // The mesh itself keeps its groups.
            EXPECT_EQ(groups->GetMappingMode(), Element::eByPolygon);
        }
    }
}

TEST_F(Zem6Records, ReadNurbIgnoresSurplusKnotsButReadNurbsSurfaceFails)
{
    // The last value of "KnotVectorU" is surplus.
    const std::string rest = R"(Dimensions: 2,2
Form: "Open", "Open"
Points: 0,0,0,1, 1,0,0,1, 0,1,0,1, 1,1,0,1
KnotVectorU: 0,0,1,1,7
KnotVectorV: 0,0,1,1
)";
    KZemNurb* nurb = KZemNurb::Create(manager, "");
    LoadText("NurbOrder: 2,2\n" + rest,
             [&](KZem& file) { EXPECT_TRUE(native::ReadNurb(file, *nurb, reader)); });
    EXPECT_EQ(nurb->GetUKnotVector()[3], 1);
    KZemNurbsSurface* surface = KZemNurbsSurface::Create(manager, "");
    LoadText("NurbsSurfaceOrder: 2,2\n" + rest,
             [&](KZem& file) { EXPECT_FALSE(native::ReadNurbsSurface(file, *surface, reader)); });
}

TEST_F(Zem6Records, ParentConstraintRecordContainsOffsetsOfFirstSource)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemConstraintParent* tie = KZemConstraintParent::Create(scene, "tie");
    const auto write = [&] {
        return Store(false, [&](KZem& file) { native::WriteConstraintRecord(file, *tie, *scene, writer); });
    };
    // The constraint has no source yet.
    EXPECT_EQ(write().find("Offset:"), std::string::npos);
    for (const char* name : {"first", "second"}) {
        KZemNode* source = KZemNode::Create(scene, name);
        tie->AddConstraintSource(source, 50);
        tie->SetRotationOffset(source, KZemVector4(*name, 2, 3));
        tie->SetTranslationOffset(source, {4, 5, 6});
    }
    const std::string text = write();
    EXPECT_NE(text.find("Version: 101"), text.npos) << text;
    // The rotation offset comes first. Its x value, 102, is the code of the "f" in "first".
    EXPECT_NE(text.find("Offset: 102,2,3,4,5,6,0,0,0"), text.npos) << text;
}

TEST_F(Zem6Records, GlobalSettingsWrittenBySeparateFunctionsAreReadBack)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    scene->GetGlobalLightSettings().SetAmbientColor(KZemColor(0.25, 0, 0.5, 1));
    scene->GetGlobalLightSettings().SetFogDensity(0.5);
    scene->GetGlobalLightSettings().AddShadowPlane({false, {1, 2, 3}, {0, 0, 1}});
    scene->GetGlobalTimeSettings().AddTimeMarker({"in", 7, true});
    const std::string bytes = Store(true, [&](KZem& file) {
        native::WriteAmbientRenderSettings(file, scene->GetGlobalLightSettings());
        native::WriteFogOptions(file, scene->GetGlobalLightSettings());
        native::WriteShadowPlanes(file, scene->GetGlobalLightSettings());
        native::WriteGlobalTimeSettings(file, scene->GetGlobalTimeSettings());
        native::WriteRendererSetting(file, scene->GetGlobalCameraSettings());
    });
    KZemScene* read = KZemScene::Create(manager, "");
    Load(bytes, [&](KZem& file) {
        native::ReadGlobalLightSettings(file, read->GetGlobalLightSettings());
        native::ReadGlobalTimeSettings(file, read->GetGlobalTimeSettings());
        native::ReadRendererSetting(file, read->GetGlobalCameraSettings());
    });
    const KZemGlobalLightSettings& light = read->GetGlobalLightSettings();
    EXPECT_EQ(light.GetAmbientColor().blue, 0.5);
    EXPECT_EQ(light.GetFogDensity(), 0.5);
    ASSERT_EQ(light.GetShadowPlaneCount(), 1);
    EXPECT_EQ(light.GetShadowPlane(0)->mOrigin[2], 3);
    EXPECT_EQ(read->GetGlobalTimeSettings().GetTimeMarkerCount(), 1);
}

TEST_F(Zem6Records, CamerasAndLightsFindTheirImageFilesByMediaName)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    // Both textures have the media name "sky". The camera and the light refer to this name, and get the file
    // of the first texture.
    for (const char* file : {"/maps/./sky.tif", "/maps/later.tif"}) {
        KZemTexture* texture = KZemTexture::Create(scene, "t");
        texture->SetFileName(file);
        texture->SetMediaName("sky");
    }
    KZemCamera* camera = KZemCamera::Create(scene, "");
    camera->SetBackgroundMediaName("sky");
    KZemCamera* other = KZemCamera::Create(scene, "");
    // No texture has this media name, so the camera keeps its file name.
    other->SetBackgroundMediaName("sea");
    other->SetBackgroundFileName("sea.tif");
    KZemLight* light = KZemLight::Create(scene, "");
    light->SetFileName("sky");
    LoadText("", [&](KZem&) { EXPECT_TRUE(reader.ResolveTextureFileNames(*scene)); });
    EXPECT_STREQ(camera->GetBackgroundFileName(), "/maps/sky.tif");
    EXPECT_STREQ(other->GetBackgroundFileName(), "sea.tif");
    EXPECT_STREQ(light->GetFileName(), "/maps/sky.tif");
}

}  // namespace
