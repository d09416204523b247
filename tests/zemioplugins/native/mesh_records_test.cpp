#include <random>

#include "tests/geometry/tagged_mesh.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/io/writer.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/zemioplugins/native/mesh_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/shape_records_p.h"

using namespace tagged_mesh;
using Ints = std::vector<int>;
using Texts = std::vector<std::string>;

namespace {

class MeshRecords : public RecordFixture {
protected:
    std::string Save(KZemMesh& from, bool binary = true)
    {
        return Store(binary, [&](KZem& file) { native::WriteMesh(file, from, writer); });
    }

    KZemMesh* WriteAndRead(KZemMesh& from, bool binary = true, KZemMesh* to = nullptr)
    {
        if (!to) to = KZemMesh::Create(manager, "");
        EXPECT_EQ(Load(Save(from, binary), [&](KZem& file) { native::ReadMesh(file, *to, reader); }), -1);
        return to;
    }

    KZemMesh* Parse(const std::string& records)
    {
        KZemMesh* read = KZemMesh::Create(manager, "");
        LoadText(records, [&](KZem& file) { native::ReadMesh(file, *read, reader); });
        return read;
    }

    /// Writes `mesh` and returns the entries of its "Layer" records, such as "0 Normal 1": the layer, the
    /// type without "LayerElement", and the index of the element's record.
    Texts Entries()
    {
        Texts entries;
        Load(Save(*mesh), [&](KZem& file) {
            while (const native::KReadRecord record{file, "Layer"}) {
                const std::string number = std::to_string(file.FieldReadI());
                const native::KReadBlock block(file);
                while (const native::KReadBlock entry{file, "LayerElement"}) {
                    entries.push_back(number + " " +
                                      (file.FieldReadC("Type", "") + std::strlen("LayerElement")));
                    entries.back() += " " + std::to_string(file.FieldReadI("TypedIndex", -1));
                }
            }
        });
        return entries;
    }

    Element* Add(int layer, Type type, int reference, bool isUV = false, int mapping = Element::eByPolygon)
    {
        Element* element = mesh->GetOrCreateLayer(layer)->CreateLayerElementOfType(type, isUV);
        element->SetMappingMode(Element::EMappingMode(mapping));
        element->SetReferenceMode(Element::EReferenceMode(reference));
        return element;
    }

    static std::string Entry(int layer, const std::string& type, int typedIndex)
    {
        return "Layer: " + std::to_string(layer) + " {\nLayerElement: {\nType: \"LayerElement" + type +
               "\"\nTypedIndex: " + std::to_string(typedIndex) + "\n}\n}\n";
    }

    KZemMesh* mesh = MakeMesh(manager, 6, {{0, 1, 2, 3}, {4, 5, 0}});
};

TEST_F(MeshRecords, WriteMeshAppliesPivotToPointsAndMarksEndsOfPolygons)
{
    // The mesh has the polygons (0, 1, 2, 3) and (4, 5, 0). Its pivot moves all points by 10 along x.
    KZemXMatrix pivot;
    pivot.SetT(KZemVector4(10, 0, 0));
    mesh->SetPivot(pivot);
    Load(Save(*mesh), [](KZem& file) {
        // The mesh has no edges and isn't smoothed.
        EXPECT_FALSE(native::KReadRecord(file, "Edges"));
        EXPECT_FALSE(native::KReadRecord(file, "Smoothness"));
        EXPECT_EQ(file.FieldReadI("GeometryVersion", 0), 124);
        // The last index of each polygon is stored as its complement: ~3 is -4, and ~0 is -1.
        const native::KReadRecord record(file, "PolygonVertexIndex");
        const auto entries = native::ReadNumbers<int>(file);
        EXPECT_EQ(Ints(entries.begin(), entries.end()), (Ints{0, 1, 2, -4, 4, 5, -1}));
    });
    // The point at (2, 2, 4) has moved.
    EXPECT_EQ(WriteAndRead(*mesh)->GetControlPoints()[2], KZemVector4(12, 2, 4, 0));
}

TEST_F(MeshRecords, WriteControlPointsAppliesPivotButKeepsWeights)
{
    KZemXMatrix pivot;
    pivot.SetT(KZemVector4(10, 0, 0));
    // The last number is the weight of the point.
    const KZemVector4 point(1, 2, 3, 0.5);
    Load(Store(
             true,
             [&](KZem& file) { native::WriteControlPoints(file, "Points", 1, &point, pivot, true, writer); }),
         [](KZem& file) {
             const native::KReadRecord record(file, "Points");
             const auto numbers = native::ReadNumbers<double>(file);
             EXPECT_EQ(std::vector<double>(numbers.begin(), numbers.end()),
                       (std::vector<double>{11, 2, 3, 0.5}));
         });
}

TEST_F(MeshRecords, WriteMeshWritesNothingForMeshWithoutControlPoints)
{
    // Not even the version is written.
    mesh->InitControlPoints(0);
    Load(Save(*mesh), [](KZem& file) { EXPECT_EQ(file.FieldReadI("GeometryVersion", 0), 0); });
}

TEST_F(MeshRecords, WriteMeshRotatesNormalsAndTangentsByPivot)
{
    // All normals of the mesh are (1, 1, 0), and its tangent is (1, 0, 0). The shape "Smile" has another
    // normal at point 1: (0, 1, 0).
    mesh = MakeMesh(manager, 3, {{0, 1, 2}});
    KZemShape* shape = KZemShape::Create(manager, "");
    KZemGeometryBase* const owners[] = {mesh, shape};
    for (KZemGeometryBase* owner : owners) {
        owner->InitControlPoints(3);
        owner->InitNormals();
        for (int i = 0; i < 3; ++i) owner->SetControlPointNormalAt({1, 1, 0}, i);
    }
    shape->SetControlPointAt({9, 9, 9}, {0, 1, 0}, 1);
    mesh->AddShape(shape, "Smile");
    Add(0, Type::eTangent, Element::eDirect, false, Element::eByControlPoint);
    mesh->GetLayer(0)->GetTangents()->GetDirectArray().Add({1, 0, 0});
    // Rotates by 90 degrees around z: (1, 0, 0) becomes (0, 1, 0).
    mesh->SetPivot(KZemXMatrix({5, 0, 0}, {0, 0, 90}, {1, 1, 4}));

    // `WriteAndRead` doesn't read the shape.
    KZemMesh* read = WriteAndRead(*mesh);
    Load(Save(*mesh), [&](KZem& file) { native::ReadShapes(file, *read, reader); });
    ASSERT_EQ(read->GetShapeCount(), 1);
    EXPECT_EQ(read->GetLayer(0)->GetNormals()->GetDirectArray().GetAt(2), KZemVector4(-1, 1, 0));
    EXPECT_EQ(read->GetLayer(0)->GetTangents()->GetDirectArray().GetAt(0), KZemVector4(0, 1, 0));
    EXPECT_EQ(read->GetShape(0)->GetLayer(0)->GetNormals()->GetDirectArray().GetAt(1), KZemVector4(-1, 0, 0));
}

TEST_F(MeshRecords, ReadMeshCorrectsInvalidPointAndEdgeIndices)
{
    // In "PolygonVertexIndex", a negative number marks the last corner of a polygon: -3 means point 2. An
    // edge is the index of the corner at which it starts.
    //
    // `points` is the expected number of control points.
    const struct {
        const char* records;
        int points;
        Polygons polygons;
        Ints edges;
    } cases[] = {
        // Edges without polygons are dropped.
        {"Edges: 0,1", 2, {}, {}},
        // The last polygon needs no end mark.
        {"PolygonVertexIndex: 0,1,1", 2, {{0, 1, 1}}, {}},
        // Missing points are added. Invalid edges become 0.
        {"PolygonVertexIndex: 0,1,-3,3,4\nEdges: 4,5,-1,2", 5, {{0, 1, 2}, {3, 4}}, {4, 0, 0, 2}},
        // The index of a missing point becomes 0 if the mesh would need more points than it has corners.
        {"PolygonVertexIndex: 2,4,2147483647,-2147483648", 3, {{2, 0, 0, 0}}, {}},
    };
    for (const auto& c : cases) {
        // Seven numbers are two points.
        const KZemMesh* read = Parse(std::string("Vertices: 1,2,3,4,5,6,7\n") + c.records);
        EXPECT_EQ(read->GetControlPointsCount(), c.points) << c.records;
        EXPECT_EQ(PolygonsOf(*read), c.polygons);
        EXPECT_EQ(EdgesOf(*read), c.edges);
        // Reading polygons also creates a layer.
        EXPECT_EQ(read->GetLayerCount(), c.polygons.empty() ? 0 : 1);
    }
}

TEST_F(MeshRecords, LayerElementsKeepTheirValuesAfterWriteAndRead)
{
    // Returns whether files contain the values of an element. For materials, textures and polygon groups,
    // they contain only indices. Smoothing is written only by polygon or by edge. The indices of visibility
    // aren't written.
    const auto isInFile = [](int type, bool isUV, const Element& element) {
        if (type == Element::eSmoothing) return element.GetMappingMode() >= Element::eByPolygon;
        if (type == Element::eVisibility) return element.GetReferenceMode() == Element::eDirect;
        return isUV || (type != Element::eMaterial && type != Element::ePolygonGroup &&
                        type < Element::eDiffuseTextures);
    };
    Polygons polygons = kCube;
    // A polygon without corners, which isn't written.
    polygons.insert(polygons.begin() + 2, Ints());
    KZemMesh* cube = MakeMesh(manager, 8, polygons);
    // `Tag` adds layer elements of all types, and `ReadTags` returns their values.
    Tag(*cube);
    cube->SetMeshSmoothness(KZemMesh::MeshSmoothness(2));
    cube->SetMeshPreviewDivisionLevels(3);
    cube->GetLayer(2)->GetUVs()->SetName("maps::first");
    Tags tags = ReadTags(*cube, isInFile);
    // Remove the values of the polygon without corners.
    for (auto tag = tags.begin(); tag != tags.end();) {
        const bool hasNoCorners = tag->first.substr(tag->first.rfind(' ')) == " polygon";
        tag = hasNoCorners ? tags.erase(tag) : std::next(tag);
    }

    // Read into a new mesh, and into a clone of the written mesh.
    for (KZemMesh* to :
         {KZemMesh::Create(manager, ""), cube->TypedClone(nullptr, KZemObject::eReferenceClone)}) {
        KZemMesh* read = WriteAndRead(*cube, true, to);
        EXPECT_EQ(PolygonsOf(*read), kCube);
        EXPECT_EQ(read->GetLayerCount(), 8);
        EXPECT_EQ(FirstDifference(ReadTags(*read, isInFile), tags), "");
        // The mesh had the indices 6 to 0. The index 4 belonged to the polygon without corners.
        EXPECT_EQ(ItemsOf(read->GetLayer(5)->GetMaterials()->GetIndexArray()), (Ints{6, 5, 3, 2, 1, 0}));
        EXPECT_EQ(ItemsOf(read->GetLayer(5)->GetPolygonGroups()->GetIndexArray()), (Ints{6, 5, 3, 2, 1, 0}));
        EXPECT_STREQ(read->GetLayer(2)->GetUVs()->GetName(), "maps::first");
        EXPECT_EQ((Ints{read->GetMeshSmoothness(), read->GetMeshPreviewDivisionLevels()}), (Ints{2, 3}));
    }
}

TEST_F(MeshRecords, ReorderedPolygonsAreWrittenWithTheirNormals)
{
    auto* normals = static_cast<KZemLayerElementNormal*>(
        Add(0, Element::eNormal, Element::eDirect, false, Element::eByPolygonVertex));
    // The x coordinate of each normal is the index of its corner.
    for (int i = 0; i < 7; ++i) normals->GetDirectArray().Add(KZemVector4(i, 0, 0, 0));
    // The corners keep their order in the mesh, but are written in the order of the polygons.
    std::swap(mesh->mPolygons[0], mesh->mPolygons[1]);
    const KZemMesh* read = WriteAndRead(*mesh);
    EXPECT_EQ(PolygonsOf(*read), (Polygons{{4, 5, 0}, {0, 1, 2, 3}}));
    Ints corners;
    for (int i = 0; i < 7; ++i)
        corners.push_back(int(read->GetLayer(0)->GetNormals()->GetDirectArray().GetAt(i).x));
    EXPECT_EQ(corners, (Ints{4, 5, 6, 0, 1, 2, 3}));
}

TEST_F(MeshRecords, WriteMeshDoesNotChangeMeshWithReorderedPolygons)
{
    // Files contain the corners in the order of the polygons. After writing, the mesh must still have its own
    // order.
    KZemMesh* cube = MakeMesh(manager, 8, kCube);
    // `Tag` adds layer elements of all types.
    Tag(*cube);
    std::swap(cube->mPolygons[0], cube->mPolygons[4]);
    cube->mPolygons.RemoveAt(2);
    // Returns all polygons, edges and layer elements as bytes.
    const auto describe = [cube] {
        std::string bytes;
        const auto add = [&bytes](const auto& array) {
            for (int i = 0; i < array.GetCount(); ++i) {
                const auto item = array.GetAt(i);
                bytes.append(reinterpret_cast<const char*>(&item), sizeof(item));
            }
            bytes += "; ";
        };
        add(cube->mPolygons);
        add(cube->mPolygonVertices);
        add(cube->mEdges);
        for (int i = 0; i < cube->GetLayerCount(); ++i) {
            ForEachTaggedElement(*cube->GetLayer(i), [&](int, bool, auto& element, auto& values) {
                bytes += std::to_string(element.GetReferenceMode());
                add(element.GetIndexArray());
                add(values);
            });
        }
        return bytes;
    };
    const std::string before = describe();
    // Pointers to the corners must stay valid too.
    const int* corners = cube->GetPolygonVertices();
    EXPECT_EQ(PolygonsOf(*WriteAndRead(*cube)), PolygonsOf(*cube));
    EXPECT_TRUE(describe() == before);
    EXPECT_EQ(cube->GetPolygonVertices(), corners);
}

TEST_F(MeshRecords, WriteMeshListsElementsOfEachLayerWithIndexOfTheirRecord)
{
    // `Add` creates a layer element. The arguments are its layer, its type, its reference mode and, for UVs,
    // `true`.
    Add(1, Element::eMaterial, Element::eDirect);
    Add(1, Element::eDiffuseTextures, Element::eIndex, true);
    Add(1, Element::eVertexColor, Element::eIndex);
    Add(1, Element::eNormalMapTextures, Element::eIndexToDirect);
    Add(1, Element::eBumpTextures, Element::eIndexToDirect);
    Add(2, Element::eVertexColor, Element::eDirect);
    Add(2, Element::eBumpTextures, Element::eDirect, true);
    Add(2, Element::eNormalMapTextures, Element::eDirect, true);
    Add(2, Element::eDiffuseTextures, Element::eDirect, true);
    Add(2, Element::eTangent, Element::eDirect);
    Add(3, Element::eTangent, Element::eDirect);
    Add(4, Element::eEdgeCrease, Element::eDirect);
    // `Entries` returns what the file lists: the layer, the type of the element and the index of its record.
    // The empty layer 0 isn't written, so the layer 1 of the mesh becomes the layer 0 of the file.
    //
    // The material, the textures and the elements in the mode `eIndex` have no record here. They are left out
    // if other elements of their type have records, and otherwise listed with the index 0.
    EXPECT_EQ(Entries(),
              (Texts{"0 Material 0", "0 BumpTextures 0", "0 NormalMapTextures 0", "1 Tangent 0", "1 UV 0",
                     "1 NormalMapUV 0", "1 BumpUV 0", "1 Color 0", "2 Tangent 1", "3 EdgeCrease 0"}));

    // Readers create the listed material and texture elements that have no record.
    KZemLayer& layer = *WriteAndRead(*mesh, false)->GetLayer(0);
    for (const Element* made : {layer.GetLayerElementOfType(Element::eMaterial),
                                layer.GetLayerElementOfType(Element::eBumpTextures)}) {
        ASSERT_TRUE(made);
        EXPECT_EQ((Ints{made->GetMappingMode(), made->GetReferenceMode()}),
                  (Ints{Element::eAllSame, Element::eDirect}));
    }
}

TEST_F(MeshRecords, TextureIndicesInFileReferToTexturesConnectedToNode)
{
    // In the mesh, the indices of a layer element refer to its own textures. In the file, they refer to the
    // textures that are connected to the node.
    KZemNode* node = KZemNode::Create(manager, "");
    node->SetNodeAttribute(mesh);
    // The numbers 2 are the modes `eIndexToDirect` and `eByPolygonVertex`.
    auto* textures = static_cast<KZemLayerElementTexture*>(Add(0, Element::eEmissiveTextures, 2, false, 2));
    textures->SetBlendMode(KZemLayerElementTexture::eModulate2);
    textures->SetAlpha(3);
    for (int i = 0; i < 3; ++i) textures->GetDirectArray().Add(KZemTexture::Create(manager, ""));
    // The node has only two of the three textures, in another order.
    for (const int i : {2, 0}) node->ConnectSrcObject(textures->GetDirectArray().GetAt(i));
    for (const int index : {0, 1, 2, -1, 3}) textures->GetIndexArray().Add(index);
    auto* materials =
        static_cast<KZemLayerElementMaterial*>(Add(0, Element::eMaterial, 2, false, Element::eAllSame));
    for (const int index : {4, 5}) materials->GetIndexArray().Add(index);

    for (const bool binary : {true, false}) {
        KZemLayer& layer = *WriteAndRead(*mesh, binary)->GetLayer(0);
        // -1: the node doesn't have the texture, or the index is invalid.
        EXPECT_EQ(ItemsOf(layer.GetEmissiveTextures()->GetIndexArray()), (Ints{1, -1, 0, -1, -1}));
        EXPECT_EQ(layer.GetEmissiveTextures()->GetBlendMode(), KZemLayerElementTexture::eModulate2);
        EXPECT_EQ(layer.GetEmissiveTextures()->GetAlpha(), 3);
        // Only one index is written for `eAllSame`.
        EXPECT_EQ(ItemsOf(layer.GetMaterials()->GetIndexArray()), Ints{4});
    }
}

TEST_F(MeshRecords, MaterialOrTextureConnectedTwiceHasOnlyOneIndexInFile)
{
    KZemNode* node = KZemNode::Create(manager, "");
    node->SetNodeAttribute(mesh);
    for (const auto& classId : {KZemTexture::ClassId, KZemSurfaceMaterial::ClassId}) {
        KZemObject* first = KZemCheckedCast<KZemObject>(manager->CreateClass(classId, ""));
        KZemObject* second = KZemCheckedCast<KZemObject>(manager->CreateClass(classId, ""));
        // Readers connect each object only once. So the indices 0, 1 and 2 become 0, 0 and 1 in the file.
        for (KZemObject* source : {first, first, second}) node->ConnectSrcObject(source);
    }
    // This element contains the second texture itself.
    auto* found =
        static_cast<KZemLayerElementTexture*>(Add(0, Element::eBumpTextures, Element::eIndexToDirect));
    found->GetDirectArray().Add(KZemCheckedCast<KZemTexture>(node->GetSrcObject(KZemTexture::ClassId, 2)));
    for (const int index : {0, -1}) found->GetIndexArray().Add(index);
    // These elements contain only indices of the textures and materials that are connected to the node.
    auto* counted =
        static_cast<KZemLayerElementTexture*>(Add(0, Element::eEmissiveTextures, Element::eIndex));
    auto* materials = static_cast<KZemLayerElementMaterial*>(Add(0, Element::eMaterial, Element::eIndex));
    for (const int index : {2, 1}) {
        counted->GetIndexArray().Add(index);
        materials->GetIndexArray().Add(index);
    }

    KZemLayer& layer = *WriteAndRead(*mesh)->GetLayer(0);
    EXPECT_EQ(ItemsOf(layer.GetTextures(Element::eBumpTextures)->GetIndexArray()), (Ints{1, -1}));
    EXPECT_EQ(ItemsOf(layer.GetEmissiveTextures()->GetIndexArray()), (Ints{1, 0}));
    EXPECT_EQ(ItemsOf(layer.GetMaterials()->GetIndexArray()), (Ints{1, 0}));
}

TEST_F(MeshRecords, ReadMeshAddsNormalsToLayersThatListThem)
{
    // The file contains two elements with normals, called "a" and "b".
    const std::string normals = "LayerElementNormal: 7 {\nVersion: 101\nName: \"Set::a\"\n}\n"
                                "LayerElementNormal: 7 {\nVersion: 101\nName: \"b\"\n}\n";
    // `Entry(layer, type, index)` lists an element in a layer. `names` are the names of the normals in each
    // layer, or "none".
    const struct {
        std::string layers;
        Texts names;
    } cases[] = {
        // Elements that no layer lists are assigned to the first free layer.
        {"", {"a", "b"}},
        {Entry(0, "Normal", 1), {"b", "a"}},
        // Layers can share an element.
        {Entry(3, "Normal", 0) + Entry(2, "Normal", 0), {"b", "none", "a", "a"}},
        // A layer is created even if it lists only missing elements or unknown types.
        {Entry(2, "Normal", -1) + Entry(1, "Normal", 2) + Entry(1, "normal", 0), {"a", "b", "none"}},
        // Layers out of range are ignored.
        {Entry(256, "Normal", 0) + Entry(-1, "Normal", 0), {"a", "b"}},
    };
    for (const auto& c : cases) {
        const KZemMesh* read = Parse(c.layers + normals);
        Texts names;
        for (int i = 0; i < read->GetLayerCount(); ++i) {
            const Element* element = read->GetLayer(i)->GetNormals();
            names.emplace_back(element ? element->GetName() : "none");
        }
        EXPECT_EQ(names, c.names) << c.layers;
    }
}

TEST_F(MeshRecords, MeshKeepsMoreThan256LayersAfterWriteAndRead)
{
    // Readers ignore layer indices above 255, unless the file really contains that many layers.
    constexpr int kCount = 300;
    for (int i = 0; i < kCount; ++i) Add(i, Element::eDiffuseTextures, Element::eDirect, true);
    const KZemMesh* read = WriteAndRead(*mesh);
    ASSERT_EQ(read->GetLayerCount(), kCount);
    EXPECT_TRUE(read->GetLayer(kCount - 1)->GetUVs());
}

TEST_F(MeshRecords, ReadMeshAcceptsOldAndIncompleteLayerElements)
{
    // Most of these elements lack values or contain invalid ones. The calls of `Entry` assign the texture
    // element to the layers 0 and 1, and to layer 0 even twice.
    KZemMesh* read = Parse(R"(LayerElementSmoothing: 0 {
Version: 101
ReferenceInformationType: "IndexToDirect"
Smoothing: 1,0
}
LayerElementTexture: 0 {
MappingInformationType: "byPolygon"
BlendMode: "Additive"
TextureAlpha: -0.5
TextureId: 1
}
LayerElementUV: 0 {
Name: "too old"
UV: 1,2,3
UVIndex: 1
}
LayerElementColor: 0
)" + Entry(0, "Texture", 0) +
                           Entry(0, "Texture", 0) + Entry(1, "Texture", 0));
    KZemLayer& layer = *read->GetLayer(0);
    // Smoothing never has indices, even if the file says "IndexToDirect".
    EXPECT_EQ(ItemsOf(layer.GetSmoothing()->GetDirectArray()), (Ints{1, 0}));
    EXPECT_EQ(layer.GetSmoothing()->GetReferenceMode(), Element::eDirect);
    // Three zeros: the words for the mapping mode and the blend mode are unknown, so both modes are read as
    // 0. The element is direct, so it has 0 indices.
    const KZemLayerElementTexture& textures = *layer.GetDiffuseTextures();
    EXPECT_EQ((Ints{textures.GetMappingMode(), textures.GetBlendMode(), textures.GetIndexArray().GetCount()}),
              Ints(3));
    // The file contains -0.5, but negative values become 0.
    EXPECT_EQ(textures.GetAlpha(), 0);
    // Without a version, the name is ignored. So is the third number, because UVs consist of two.
    EXPECT_STREQ(layer.GetUVs()->GetName(), "");
    EXPECT_EQ(ItemsOf(layer.GetUVs()->GetDirectArray()), std::vector{KZemVector2(1, 2)});
    EXPECT_EQ(layer.GetUVs()->GetIndexArray().GetCount(), 0);
    // A record without content creates an empty element.
    EXPECT_TRUE(layer.GetVertexColors());
}

TEST_F(MeshRecords, ReadMeshSkipsUserDataWithStringsAndPadsShorterFields)
{
    // User data consists of fields, which are arrays of values. `add` adds user data with a field of each
    // type to a layer.
    const auto add = [&](int layer, std::vector<KZemDataType> fields) {
        KArrayTemplate<KZemDataType> types;
        KArrayTemplate<const char*> names;
        for (const KZemDataType& type : fields) names.InsertAt(types.Add(type), type.GetName());
        auto* data = KZemLayerElementUserData::Create(mesh, "", 40 + layer, types, names);
        mesh->GetOrCreateLayer(layer)->SetUserData(data);
        return data;
    };
    const auto floatsOf = [](KZemLayerElementUserData* data) {
        return reinterpret_cast<KZemLayerElementArrayTemplate<float>*>(
            data->GetDirectArrayVoid(DTFloat.GetName()));
    };
    add(0, {DTInteger, DTString});
    KZemLayerElementUserData* data = add(1, {DTBool, DTInteger, DTFloat, DTDouble});
    for (const float value : {1.5f, 2.5f}) floatsOf(data)->Add(value);

    for (const bool binary : {true, false}) {
        KZemMesh* read = WriteAndRead(*mesh, binary);
        // Files can't store strings in user data, so readers skip the whole element.
        EXPECT_EQ(read->GetLayer(0)->GetUserData(), nullptr);
        ASSERT_TRUE(data = read->GetLayer(1)->GetUserData());
        // Only the third field had values. Now all fields have two, because they need the same length.
        EXPECT_EQ((Ints{data->GetId(), data->GetArrayCount(0), data->GetArrayCount(3)}), (Ints{41, 2, 2}));
        EXPECT_EQ(ItemsOf(*floatsOf(data)), (std::vector{1.5f, 2.5f}));
    }
}

TEST_F(MeshRecords, WriteMeshReportsErrorIfNormalsAreLockedForWriting)
{
    mesh->InitNormals();
    Save(*mesh);
    EXPECT_STREQ(writerError.GetLastErrorString(), "");
    // A host locks the normals while it changes them. Writers can't read them then.
    mesh->GetLayer(0)->GetNormals()->GetDirectArray().ReadWriteLock();
    Save(*mesh);
    EXPECT_STRNE(writerError.GetLastErrorString(), "");
}

TEST_F(MeshRecords, MeshesFromDamagedFilesHaveValidIndicesAndCanBeSaved)
{
    KZemNode::Create(manager, "")->SetNodeAttribute(mesh);
    // `Tag` adds layer elements of all types. The mesh is saved in an ASCII file.
    Tag(*mesh);
    const std::string intact = Save(*mesh, false);
    std::mt19937 random(3);
    for (int round = 0; round < 30; ++round) {
        std::string text = intact;
        // Replace random digits. Some of them are near the control points.
        for (int i = 0; i < 2000; ++i) {
            const size_t at = text.find_first_of("0123456789", text.find("Vertices") +
                                                                   random() % (i % 200 ? text.size() : 200));
            if (at != std::string::npos) text[at] = "0123456789-"[random() % 11];
        }
        KZemMesh* read = KZemMesh::Create(manager, "");
        Load(text, [&](KZem& file) { native::ReadMesh(file, *read, reader); });
        // Whatever the file contains, all indices in the mesh must be valid.
        for (const Ints& polygon : PolygonsOf(*read)) {
            for (const int point : polygon) ASSERT_TRUE(point >= 0 && point < read->GetControlPointsCount());
        }
        for (int edge = 0; edge < read->GetMeshEdgeCount(); ++edge)
            ASSERT_GE(read->FindPolygonIndex(edge), 0);
        // Cloning and saving the mesh must not crash.
        KZemMesh* clone = read->TypedClone(nullptr, KZemObject::eDeepClone);
        Save(*clone);
        clone->Destroy();
        read->Destroy();
    }
}

}  // namespace
