#include <gmock/gmock.h>

#include "tests/zemioplugins/collada/reader_steps.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using Element = KZemLayerElement;
using Ints = std::vector<int>;

class ColladaGeometry : public ColladaSteps {
protected:
    /// Six control points. Points 0 to 3 form a unit square, and 4 and 5 are to its right.
    const std::string vertices = Source("points", 6, 3, "0 0 0  1 0 0  1 1 0  0 1 0  2 0 0  2 1 0") +
                                 "<vertices id='vertices'>" + Input("POSITION", "points", 0) + "</vertices>";
    const std::string vertexInput = Input("VERTEX", "vertices", 0);

    static Ints GetSizes(const KZemMesh& mesh)
    {
        Ints sizes;
        for (int i = 0; i < mesh.GetPolygonCount(); ++i) sizes.push_back(mesh.GetPolygonSize(i));
        return sizes;
    }

    static Ints GetPoints(const KZemMesh& mesh)
    {
        return Ints(mesh.GetPolygonVertices(), mesh.GetPolygonVertices() + mesh.GetPolygonVertexCount());
    }
};

TEST_F(ColladaGeometry, CombinesTrianglesPolylistAndPolygonsElementsIntoOneMesh)
{
    // The elements have different inputs: `triangles` has only control points, `polylist` also has normals
    // and the UVs "uvA", and `polygons` has the UVs "uvB".
    KZemMesh* mesh =
        ReadMesh(vertices + Source("n", 1, 3, "1 0 0") + Source("uvA", 4, 2, "0 0  1 0  1 1  0 1") +
                 Source("uvB", 3, 3, "5 5 9  6 5 9  5 6 9") + "<triangles material='blue' count='1'>" +
                 vertexInput + "<p>1 4 5</p></triangles><polylist material='red' count='1'>" + vertexInput +
                 Input("NORMAL", "n", 1) + Input("TEXCOORD", "uvA", 2) +
                 "<vcount>4</vcount><p>0 0 3  1 0 2  2 0 1  3 0 0</p></polylist>" +
                 "<polygons material='red' count='1'>" + vertexInput + Input("UV", "uvB", 1) +
                 "<p>1 0  5 1  2 2</p></polygons>");
    ASSERT_TRUE(mesh);
    EXPECT_THAT(TakeMessages(), IsEmpty());
    EXPECT_EQ(mesh->GetControlPoints()[5], KZemVector4(2, 1, 0, 0));
    // `polygons` elements come first, then `polylist`, then `triangles`.
    EXPECT_THAT(GetSizes(*mesh), ElementsAre(3, 4, 3));
    EXPECT_THAT(GetPoints(*mesh), ElementsAre(1, 5, 2, 0, 1, 2, 3, 1, 4, 5));

    KZemLayer& layer = *mesh->GetLayer(0);
    EXPECT_EQ(layer.GetMaterials()->GetMappingMode(), Element::eByPolygon);
    EXPECT_THAT(Items(layer.GetMaterials()->GetIndexArray()), ElementsAre(0, 0, 1));
    const auto& slots = steps.mMaterialSlots[mesh];
    ASSERT_EQ(slots.size(), 2u);
    EXPECT_STREQ(slots[0]->GetName(), "red");
    EXPECT_STREQ(slots[1]->GetName(), "blue");

    // All UVs are in one layer element, which has the name of the last source. The UVs of "uvB" come first.
    // The last triangle has no UVs.
    EXPECT_STREQ(layer.GetUVs()->GetName(), "uvA name");
    EXPECT_EQ(layer.GetUVs()->GetMappingMode(), Element::eByPolygonVertex);
    EXPECT_THAT(Items(layer.GetUVs()->GetIndexArray()), ElementsAre(0, 1, 2, 6, 5, 4, 3, -1, -1, -1));
    const std::vector<KZemVector2> uvs = Items(layer.GetUVs()->GetDirectArray());
    ASSERT_EQ(uvs.size(), 7u);
    EXPECT_EQ(uvs[1], KZemVector2(6, 5));
    EXPECT_EQ(uvs[6], KZemVector2(0, 1));

    // Only the square has normals in the file, and they point along X. The calculated ones point along Z.
    EXPECT_EQ(layer.GetNormals()->GetMappingMode(), Element::eByPolygonVertex);
    Ints facesX;
    for (const KZemVector4& normal : Items(layer.GetNormals()->GetDirectArray())) {
        EXPECT_EQ(std::abs(normal.x) + std::abs(normal.z), 1);
        facesX.push_back(int(normal.x));
    }
    EXPECT_THAT(facesX, ElementsAre(0, 0, 0, 1, 1, 1, 1, 0, 0, 0));
}

TEST_F(ColladaGeometry, ReadsValidPolygonsDespiteInvalidCountsAndIndices)
{
    const struct {
        const char* element;
        /// The polygons. Each corner consists of the indices of a control point and a UV.
        const char* content;
        /// The number of corners in each imported polygon, and the control point and the UV of each corner.
        Ints sizes;
        Ints points;
        Ints uvs;
        /// Whether a warning says that polygons were ignored.
        bool isWarned = false;
    } cases[] = {
        // The last triangle has only one corner.
        {"triangles",
         "<p>0 0 1 1 2 2 2 2 3 3 0 0 4 1</p>",
         {3, 3, 1},
         {0, 1, 2, 2, 3, 0, 4},
         {0, 1, 2, 2, 3, 0, 1}},
        // The last corner has no UV index.
        {"triangles", "<p>0 0 1 1 2 2 2 2 3 3 0</p>", {3}, {0, 1, 2}, {0, 1, 2}, true},
        // The control points 6 and -1 don't exist.
        {"triangles", "<p>0 0 1 1 6 2  3 3 -1 1 0 0  1 1 2 2 3 3</p>", {3}, {1, 2, 3}, {1, 2, 3}, true},
        // Invalid indices of UVs.
        {"triangles", "<p>0 4 1 -1 2 99999999999</p>", {3}, {0, 1, 2}, {-1, -1, -1}},
        {"triangles", "<p> </p><p/>", {}, {}, {}},
        {"polylist",
         "<vcount>4 3</vcount><p>0 0 1 1 2 2 3 3 1 1 4 0 5 2</p>",
         {4, 3},
         {0, 1, 2, 3, 1, 4, 5},
         {0, 1, 2, 3, 1, 0, 2}},
        // Polygons without corners. The last two corners are ignored without a warning, because they can't
        // form a polygon.
        {"polylist", "<vcount>0 3 -2</vcount><p>0 0 1 1 2 2 3 3 4 1</p>", {3}, {0, 1, 2}, {0, 1, 2}},
        // A polygon with more corners than the file contains.
        {"polylist",
         "<vcount>3 2000000000 3</vcount><p>0 0 1 1 2 2 3 3 4 1</p>",
         {3, 2},
         {0, 1, 2, 3, 4},
         {0, 1, 2, 3, 1}},
        // The numbers of corners are missing.
        {"polylist", "<p>0 0 1 1 2 2</p>", {}, {}, {}, true},
        // The control point 7 doesn't exist.
        {"polygons",
         "<p>0 0 1 1 2 2</p><p/><p>3 3 7 0 1 1</p><p>2 1 3 0 4 0 5 0</p>",
         {3, 4},
         {0, 1, 2, 2, 3, 4, 5},
         {0, 1, 2, 1, 0, 0, 0},
         true},
        // Because of the offset, each corner would need billions of indices.
        {"polygons",
         "<input semantic='TANGENT' source='#uv' offset='2147483647'/><p>0 0 1 1 2 2</p>",
         {},
         {},
         {},
         true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.content);
        steps.mWarnedElements.clear();
        steps.mAttributeList = {};
        // The reader ignores the wrong `count`.
        KZemMesh* mesh = ReadMesh(vertices + Source("uv", 4, 2, "0 0 1 0 1 1 0 1") + "<" + c.element +
                                  " count='2000000000'>" + vertexInput + Input("TEXCOORD", "uv", 1) +
                                  c.content + "</" + c.element + ">");
        ASSERT_TRUE(mesh);
        EXPECT_EQ(GetSizes(*mesh), c.sizes);
        EXPECT_EQ(GetPoints(*mesh), c.points);
        EXPECT_EQ(Items(mesh->GetLayer(0)->GetUVs()->GetIndexArray()), c.uvs);
        bool isWarned = false;
        for (const std::string& message : TakeMessages())
            isWarned |= message.find("were ignored") != message.npos;
        EXPECT_EQ(isWarned, c.isWarned);
    }
}

TEST_F(ColladaGeometry, UVsAndNormalsAreReadIntoLayerWithIndexOfTheirSet)
{
    // The last argument of `Input` is the attribute `set`: the index of the layer for these UVs or normals.
    KZemMesh* mesh = ReadMesh(
        vertices + Source("uv", 2, 2, "0 0 1 1") + Source("n", 1, 3, "1 0 0") + "<triangles>" + vertexInput +
        Input("TEXCOORD", "uv", 1, 0) + Input("TEXCOORD", "uv", 1, 2) + Input("NORMAL", "n", 0, 1) +
        Input("TEXCOORD", "uv", 1, 100) + Input("TEXCOORD", "uv", 1, -1) + "<p>0 0 1 1 2 0</p></triangles>");
    ASSERT_TRUE(mesh);
    // A single warning for the invalid sets 100 and -1.
    EXPECT_EQ(TakeMessages().size(), 1u);
    ASSERT_EQ(mesh->GetLayerCount(), 3);
    for (const int i : {0, 2}) {
        EXPECT_EQ(mesh->GetLayer(i)->GetUVs()->GetDirectArray().GetCount(), 2);
        EXPECT_THAT(Items(mesh->GetLayer(i)->GetUVs()->GetIndexArray()), ElementsAre(0, 1, 0));
    }
    // Layer 0 has calculated normals. In layer 1, they complete the single normal in the file.
    EXPECT_EQ(mesh->GetLayer(0)->GetNormals()->GetDirectArray().GetCount(), 6);
    const std::vector<KZemVector4> normals = Items(mesh->GetLayer(1)->GetNormals()->GetDirectArray());
    ASSERT_EQ(normals.size(), 3u);
    EXPECT_EQ(normals[0].x, 1);
    EXPECT_EQ(std::abs(normals[1].z), 1);
}

TEST_F(ColladaGeometry, CornersWithoutColorUseColorOfControlPoint)
{
    const std::string colored = Source("points", 3, 3, "0 0 0 1 0 0 1 1 0") +
                                Source("c", 3, 3, "1 0 0 0 1 0 0 0 1") + Source("d", 1, 4, "1 1 1 0.5") +
                                "<vertices>" + Input("POSITION", "points", 0) + Input("COLOR", "c", 0) +
                                "</vertices><triangles>" + vertexInput + "<p>2 1 0</p></triangles>";
    // In this mesh, only control points have colors.
    const KZemMesh* mesh = ReadMesh(colored);
    ASSERT_TRUE(mesh);
    const KZemLayerElementVertexColor* colors = mesh->GetLayer(0)->GetVertexColors();
    EXPECT_EQ(colors->GetMappingMode(), Element::eByControlPoint);
    EXPECT_EQ(colors->GetReferenceMode(), Element::eDirect);
    EXPECT_EQ(colors->GetDirectArray().GetCount(), 3);

    // This mesh also has a `polygons` element with a color for each corner.
    mesh = ReadMesh(colored + "<polygons>" + vertexInput + Input("COLOR", "d", 1) +
                        "<p>0 0 1 0 2 7</p></polygons>",
                    "second");
    ASSERT_TRUE(mesh);
    colors = mesh->GetLayer(0)->GetVertexColors();
    EXPECT_EQ(colors->GetMappingMode(), Element::eByPolygonVertex);
    // The colors 0 to 2 belong to the control points, and color 3 to the corners in `polygons`. The last of
    // these corners has an invalid index, so the color of its control point is used.
    EXPECT_EQ(colors->GetDirectArray().GetAt(3), KZemColor(1, 1, 1, 0.5));
    EXPECT_THAT(Items(colors->GetIndexArray()), ElementsAre(3, 3, 2, 2, 1, 0));
}

TEST_F(ColladaGeometry, MaterialOfSingleTrianglesElementAppliesToWholeMesh)
{
    KZemMesh* mesh =
        ReadMesh(vertices + "<triangles material='m'>" + vertexInput + "<p>0 1 2 0 2 3</p></triangles>");
    ASSERT_TRUE(mesh);
    EXPECT_EQ(mesh->GetLayer(0)->GetMaterials()->GetMappingMode(), Element::eAllSame);
    EXPECT_THAT(Items(mesh->GetLayer(0)->GetMaterials()->GetIndexArray()), ElementsAre(0));
    // The file contains no normals, so the reader calculates one for each control point.
    EXPECT_EQ(mesh->GetLayer(0)->GetNormals()->GetMappingMode(), Element::eByControlPoint);
}

TEST_F(ColladaGeometry, MeshWithoutPolygonsHasNoMaterials)
{
    KZemMesh* mesh = ReadMesh(Source("points", 0, 3, " \n") + "<vertices>" + Input("POSITION", "points", 0) +
                                  "</vertices>",
                              "empty");
    ASSERT_TRUE(mesh);
    EXPECT_EQ(mesh->GetControlPointsCount(), 0);
    EXPECT_FALSE(mesh->GetLayer(0)->GetMaterials());
    EXPECT_THAT(TakeMessages(), IsEmpty());
}

TEST_F(ColladaGeometry, ReportsInvalidAndUnsupportedGeometry)
{
    const std::string triangle = "<triangles>" + vertexInput;
    const struct {
        std::string geometry;
        /// Whether the import succeeds. It does if the reader can ignore the problem.
        bool isRead;
        std::vector<std::string> messages;
    } cases[] = {
        {"<convex_mesh/>",
         true,
         {"Warning: Unrecognized geometry element: convex_mesh", "Warning: no mesh found for library g"}},
        {"<mesh>" + vertices + "</mesh><mesh/>", false, {"ERROR: more than one mesh defined for library g"}},
        {"<mesh/>", true, {"Warning: mesh is empty: g"}},
        {"<mesh>" + vertices + "<triangles count='0'/></mesh>", true, {}},
        {"<mesh>" + triangle + "<p>0 1 2</p></triangles></mesh>", false, {"ERROR: <vertex> node not found"}},
        {"<mesh><vertices>" + Input("POSITION", "x", 0) + "</vertices></mesh>",
         false,
         {"ERROR: source #x not source in vertices input"}},
        {"<mesh>" + Source("x", 2, 3, "1 2 3") + "<vertices>" + Input("POSITION", "x", 0) +
             "</vertices></mesh>",
         false,
         {"ERROR: reading array in <source>: #x"}},
        {"<mesh>" + Source("p", 1, 3, "1 2 3 4 5 6") + "<vertices>" + Input("POSITION", "p", 0) +
             Input("WEIGHT", "x", 0) + "</vertices></mesh>",
         true,
         {"Warning: WEIGHT not supported in vertices input"}},
        {"<mesh>" + vertices + "<triangles><p>0 1 2</p></triangles></mesh>",
         false,
         {"ERROR: No vertices defined in mesh "}},
        {"<mesh>" + vertices + triangle + Input("NORMAL", "n", 0) + "</triangles></mesh>",
         false,
         {"ERROR: source \"#n\" not found as <source> for <input>"}},
        {"<mesh>" + vertices + triangle + Input("UV", "points", 0) + "</triangles><lines/><lines/></mesh>",
         true,
         {"Warning: structure lines is not supported."}},
        {"<mesh>" + vertices + triangle + Input("TEXBINORMAL", "points", 0) + "</triangles></mesh>",
         true,
         {"Warning: Unknown property for polygons: TEXBINORMAL"}},
        {"<mesh>" + Source("p", 1, 3, "1 2 3") + "<vertices>" + Input("POSITION", "p", 0) +
             Input("UV", "gone", 0) + "</vertices></mesh>",
         true,
         {"Warning: UVs in vertices input can't be read"}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(steps.ImportGeometry(Parse("<geometry id='g'>" + c.geometry + "</geometry>")), c.isRead);
        EXPECT_EQ(TakeMessages(), c.messages) << c.geometry;
    }
}

TEST_F(ColladaGeometry, PolygonsWithoutNormalsAndUVsUseThoseOfControlPoints)
{
    // X of a normal or UV is the index of its control point, or 9 if the value belongs to the corners of a
    // polygon.
    const std::string all = Source("points", 4, 3, "0 0 0 1 0 0 1 1 0 0 1 0") +
                            Source("n", 4, 3, "0 1 0 1 1 0 2 1 0 3 1 0") + Source("nine", 1, 3, "9 0 0") +
                            Source("uv", 4, 2, "0 5 1 5 2 5 3 5") +
                            "<vertices><input semantic='POSITION' source='#points'/>"
                            "<input semantic='NORMAL' source='#n'/><input semantic='TEXCOORD' source='#uv'/>"
                            "<input semantic='TEXCOORD' source='#nine'/></vertices>";
    // The polygon in `plain` has no normals and UVs. The one in `own` has both.
    const std::string plain = "<polylist>" + vertexInput + "<vcount>3</vcount><p>3 1 2</p></polylist>";
    const std::string own = "<triangles>" + Input("VERTEX", "v", 1) + Input("NORMAL", "nine", 0) +
                            Input("TEXCOORD", "nine", 0) + "<p>0 0 0 1 0 3</p></triangles>";
    const struct {
        std::string primitives;
        Ints expected;
    } cases[] = {{plain, {3, 1, 2}}, {plain + own, {3, 1, 2, 9, 9, 9}}, {own, {9, 9, 9}}};
    for (const auto& c : cases) {
        const KZemMesh* mesh = ReadMesh(all + c.primitives, std::to_string(c.primitives.size()));
        ASSERT_TRUE(mesh);
        const KZemLayerElementUV* uvs = mesh->GetLayer(0)->GetUVs();
        Ints normalsX, uvsX;
        for (int i = 0; i < mesh->GetPolygonVertexCount(); ++i) {
            KZemVector4 normal;
            mesh->GetPolygonVertexNormal(i / 3, i % 3, normal);
            normalsX.push_back(int(normal.x));
            uvsX.push_back(int(uvs->GetDirectArray().GetAt(uvs->GetIndexArray().GetAt(i)).x));
        }
        EXPECT_EQ(normalsX, c.expected) << c.primitives;
        EXPECT_EQ(uvsX, c.expected) << c.primitives;
        // The second UVs of the control points, which consist of a single value.
        EXPECT_EQ(mesh->GetLayer(1)->GetUVs()->GetDirectArray().GetCount(), 1);
    }
    EXPECT_THAT(TakeMessages(), IsEmpty());
}

TEST_F(ColladaGeometry, AddTexturesAssignsTexturesOfMaterialsToPolygons)
{
    const auto makeTexture = [&](const char* name, const char* file) {
        KZemTexture* texture = KZemTexture::Create(manager, name);
        texture->SetFileName(file);
        return texture;
    };
    // Equal textures of two effects. Only the first one is assigned to polygons.
    KZemTexture* wood = makeTexture("sampler", "wood.png");
    KZemTexture* oldWood = makeTexture("sampler", "wood.png");
    KZemTexture* glass = makeTexture("sampler", "glass.png");
    glass->SetBlendMode(KZemTexture::eBlendModulate);
    const auto add = [&](const char* id, const std::vector<ColladaTextureBinding>& textures) {
        steps.mMaterialTextureList.Add(id, &steps.mEffectTextureList.Add(id, textures));
    };
    add("wood", {{wood, 0, Element::eDiffuseTextures}});
    add("old", {{oldWood, 0, Element::eDiffuseTextures}, {glass, 0, Element::eEmissiveTextures}});
    add("glass", {{glass, 0, Element::eDiffuseTextures}});
    KZemTexture* spare = makeTexture("spare", "spare.png");
    spare->SetBlendMode(KZemTexture::eBlendTranslucent);
    add("spare", {{spare, 0, Element::eDiffuseTextures}});

    std::string primitives;
    for (const char* symbol : {"a", "b", "c", "d", "a"}) {
        primitives +=
            std::string("<triangles material='") + symbol + "'>" + vertexInput + "<p>0 1 2</p></triangles>";
    }
    KZemMesh* mesh = ReadMesh(vertices + primitives);
    ASSERT_TRUE(mesh);
    // The materials for the symbols "a", "b", "c" and "d". There is no material "none", and no polygon uses
    // the last one, "spare".
    steps.AddTextures(mesh, {"glass", "wood", "none", "old", "spare"});
    KZemLayerElementTexture* diffuse = mesh->GetLayer(0)->GetDiffuseTextures();
    ASSERT_TRUE(diffuse);
    EXPECT_EQ(diffuse->GetMappingMode(), Element::eByPolygon);
    EXPECT_THAT(Items(diffuse->GetDirectArray()), ElementsAre(glass, wood, spare));
    EXPECT_THAT(Items(diffuse->GetIndexArray()), ElementsAre(0, 1, -1, 1, 0));
    // The blend mode of `spare` doesn't count, because no polygon has this texture.
    EXPECT_EQ(diffuse->GetBlendMode(), KZemLayerElementTexture::eAdd);
    KZemLayerElementTexture* emissive = mesh->GetLayer(0)->GetEmissiveTextures();
    ASSERT_TRUE(emissive);
    EXPECT_EQ(emissive->GetBlendMode(), KZemLayerElementTexture::eAdd);
    EXPECT_THAT(Items(emissive->GetIndexArray()), ElementsAre(-1, -1, -1, 0, -1));

    // If the mesh has only one material, all polygons have the same texture.
    mesh = ReadMesh(vertices + "<triangles material='x'>" + vertexInput + "<p>0 1 2</p></triangles>", "one");
    steps.AddTextures(mesh, {"wood"});
    EXPECT_EQ(mesh->GetLayer(0)->GetDiffuseTextures()->GetMappingMode(), Element::eAllSame);
    EXPECT_THAT(Items(mesh->GetLayer(0)->GetDiffuseTextures()->GetIndexArray()), ElementsAre(0));
}

}  // namespace
