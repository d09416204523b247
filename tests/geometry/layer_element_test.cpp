#include <gtest/gtest.h>

#include <random>

#include "tests/core/registered_object.h"
#include "tests/geometry/element_helpers.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/layer_element_user_data.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace element_helpers;

namespace {

using Element = KZemLayerElement;
using UserData = KZemLayerElementUserData;
using Materials = std::vector<KZemSurfaceMaterial*>;

template <class T>
KZemLayerElementArrayTemplate<T>& Field(const UserData& data, const char* name)
{
    return *reinterpret_cast<KZemLayerElementArrayTemplate<T>*>(data.GetDirectArrayVoid(name));
}

class LayerElement : public ManagerFixture {
protected:
    /// Creates user data with three fields. The field "label" has no array, since its type is a string.
    static UserData* MakeUserData()
    {
        KArrayTemplate<KZemDataType> types;
        KArrayTemplate<const char*> names;
        for (const KZemDataType& type : {DTWeight, DTString, DTBool}) types.Add(type);
        for (const char* name : {"weight", "label", "flag"}) names.Add(name);
        UserData* data = UserData::Create(nullptr, "data", 12, types, names);
        Fill(Field<double>(*data, "weight"), {1.5, 2.5, 3.5});
        Fill(Field<bool>(*data, "flag"), {true});
        data->SetMappingMode(Element::eByPolygon);
        data->SetReferenceMode(Element::eIndexToDirect);
        data->GetIndexArray().Add(2);
        return data;
    }

    static void ExpectFields(const UserData& data)
    {
        EXPECT_EQ(data.GetId(), 12);
        ASSERT_EQ(data.GetDirectArrayCount(), 3);
        EXPECT_EQ(data.GetDataType(0), DTWeight);
        EXPECT_EQ(data.GetDataType("label"), DTString);
        EXPECT_EQ(ItemsOf(Field<double>(data, "weight")), (std::vector<double>{1.5, 2.5, 3.5}));
        EXPECT_EQ(ItemsOf(Field<bool>(data, "flag")), std::vector<bool>{true});
    }
};

/// `element` contains the materials of `container`. The container is attached to `node`, which has the
/// materials `a` and `b`.
class MaterialElement : public ManagerFixture {
protected:
    MaterialElement()
    {
        node->SetNodeAttribute(container);
        node->ConnectSrcObject(a);
        node->ConnectSrcObject(b);
    }

    KZemSurfaceMaterial* NewMaterial() { return KZemSurfacePhong::Create(manager, ""); }

    static Materials GetNodeMaterials(KZemNode* node)
    {
        Materials materials;
        for (int i = 0; i < node->GetMaterialCount(); ++i) materials.push_back(node->GetMaterial(i));
        return materials;
    }

    KZemNode* node = KZemNode::Create(manager, "");
    KZemLayerContainer* container = KZemLayerContainer::Create(manager, "");
    KZemSurfaceMaterial *a = NewMaterial(), *b = NewMaterial(), *c = NewMaterial();
    KZemLayerElementMaterial* element = KZemLayerElementMaterial::Create(container, "");
    KZemLayerElementArrayTemplate<KZemSurfaceMaterial*>& array = element->GetDirectArray();
};

}  // namespace

TEST_F(LayerElement, CopiesAndComparesOnlyArraysUsedByReferenceMode)
{
    // `eDirect` uses only the direct array, `eIndex` only the index array, and `eIndexToDirect` both.
    for (auto mode : {Element::eDirect, Element::eIndex, Element::eIndexToDirect}) {
        const auto source = Hold(KZemLayerElementPolygonGroup::Create(nullptr, "source"));
        const auto target = Hold(KZemLayerElementPolygonGroup::Create(nullptr, "target"));
        source->SetReferenceMode(mode);
        source->SetMappingMode(Element::eByEdge);
        source->GetDirectArray().Add(1);
        source->GetIndexArray().Add(2);
        target->GetDirectArray().Add(3);
        target->GetIndexArray().Add(4);

        *target = *source;
        EXPECT_EQ(target->GetDirectArray().GetFirst(), mode == Element::eIndex ? 3 : 1);
        EXPECT_EQ(target->GetIndexArray().GetFirst(), mode == Element::eDirect ? 4 : 2);
        // The names are also compared.
        EXPECT_FALSE(*target == *source);
        target->SetName("source");
        EXPECT_TRUE(*target == *source);
        target->GetIndexArray().SetAt(0, 9);
        EXPECT_EQ(*target == *source, mode == Element::eDirect);
    }
}

TEST_F(LayerElement, DestroyKeepsElementWithTwoReferences)
{
    // `Destroy` removes one reference, and deletes the element only if no other reference is left.
    const auto element = Hold(KZemLayerElementUV::Create(nullptr, nullptr));
    EXPECT_EQ(element->DecRefCount(), 0);
    element->IncRefCount();
    element->IncRefCount();
    element->Destroy();
    EXPECT_STREQ(element->GetName(), "");
    EXPECT_EQ(element->DecRefCount(), 0);
}

TEST_F(LayerElement, ContentReadFromRestoresElementUnlessStreamIsTruncated)
{
    // `ContentWriteTo` stores an element in a stream, and `ContentReadFrom` restores it. Test this with
    // normals, textures and user data.
    const auto normals = Hold(KZemLayerElementNormal::Create(nullptr, "n"));
    Fill(normals->GetDirectArray(), {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}});
    const auto textures = Hold(KZemLayerElementTexture::Create(nullptr, "t"));
    textures->GetDirectArray().Add(KZemTexture::Create(manager, ""));
    textures->GetIndexArray().Add(0);
    textures->SetBlendMode(KZemLayerElementTexture::eModulate2);
    textures->SetAlpha(0.25);
    const auto data = Hold(MakeUserData());

    const auto newNormals = Hold(KZemLayerElementNormal::Create(nullptr, ""));
    const auto newTextures = Hold(KZemLayerElementTexture::Create(nullptr, ""));
    const auto newData = Hold(UserData::Create(nullptr, "", 0, {}, {}));
    const std::pair<const Element*, Element*> pairs[] = {
        {normals.get(), newNormals.get()}, {textures.get(), newTextures.get()}, {data.get(), newData.get()}};
    for (const auto& [from, to] : pairs) {
        ByteStream whole;
        ASSERT_TRUE(from->ContentWriteTo(whole));
        // The normals need 117 bytes: 3 * 32 for the vectors, 2 * 4 for the counts of both arrays, 2 * 4 for
        // the modes, and 4 + 1 for the name with its length.
        EXPECT_TRUE(from != normals.get() || whole.bytes.size() == 117);
        // Both functions fail if the stream has space for only a part of the content.
        for (size_t size = 0; size < whole.bytes.size(); ++size) {
            ByteStream cut;
            cut.room = size;
            EXPECT_FALSE(from->ContentWriteTo(cut)) << size;
            EXPECT_FALSE(to->ContentReadFrom(cut)) << size;
        }
        EXPECT_TRUE(to->ContentReadFrom(whole));
        EXPECT_EQ(whole.position, whole.bytes.size());
        EXPECT_TRUE(*to == *from);
    }
    EXPECT_TRUE(*newNormals == *normals);
    EXPECT_TRUE(*newTextures == *textures);
    EXPECT_EQ(newTextures->GetBlendMode(), KZemLayerElementTexture::eModulate2);
    EXPECT_EQ(newTextures->GetAlpha(), 0.25);
    ExpectFields(*newData);
    EXPECT_EQ(ItemsOf(newData->GetIndexArray()), std::vector<int>{2});
}

TEST_F(LayerElement, ContentReadFromRestoresLongContentAndRejectsInvalidCounts)
{
    const auto from = Hold(KZemLayerElementSmoothing::Create(nullptr, std::string(700, 'x').c_str()));
    const auto to = Hold(KZemLayerElementSmoothing::Create(nullptr, ""));
    for (int i = 0; i < 150'000; ++i) from->GetDirectArray().Add(i);
    ByteStream stream;
    ASSERT_TRUE(from->ContentWriteTo(stream) && to->ContentReadFrom(stream));
    EXPECT_TRUE(*to == *from);
    // The stream starts with the number of items.
    for (int count : {-1, INT_MAX}) {
        std::memcpy(stream.bytes.data(), &count, sizeof(count));
        stream.position = 0;
        EXPECT_FALSE(to->ContentReadFrom(stream));
    }
}

TEST_F(LayerElement, RemapIndexToRepeatsIndexOfPolygonForEachCorner)
{
    KZemMesh* mesh = KZemMesh::Create(manager, "");
    for (int size : {3, 4}) {
        mesh->BeginPolygon();
        for (int i = 0; i < size; ++i) mesh->AddPolygon(i);
        mesh->EndPolygon();
    }
    // `RemapIndexTo` changes the mapping mode from `from` to `to`. It supports only the change from
    // `eByPolygon` to `eByPolygonVertex`, which repeats the index of a polygon for each of its corners.
    //
    // `reference` is the reference mode. `result` is 1 for success, 0 if the owner isn't a mesh, and -1 if
    // the element has no indices or the change isn't supported.
    const struct {
        KZemMesh* owner;
        Element::EReferenceMode reference;
        Element::EMappingMode from, to;
        int result;
        std::vector<int> indices;
    } cases[] = {
        {mesh,
         Element::eIndexToDirect,
         Element::eByPolygon,
         Element::eByPolygonVertex,
         1,
         {5, 5, 5, 7, 7, 7, 7}},
        // The reference mode `eDirect` uses no indices.
        {mesh, Element::eDirect, Element::eByPolygon, Element::eByPolygonVertex, -1, {5, 7, 9}},
        // The mode stays the same.
        {mesh, Element::eIndex, Element::eByPolygon, Element::eByPolygon, 1, {5, 7, 9}},
        // These changes aren't supported.
        {mesh, Element::eIndex, Element::eByControlPoint, Element::eByPolygonVertex, -1, {5, 7, 9}},
        {mesh, Element::eIndex, Element::eByPolygon, Element::eByEdge, -1, {5, 7, 9}},
        // An unknown mapping mode counts as success.
        {mesh, Element::eIndex, Element::eByPolygon, Element::EMappingMode(6), 1, {5, 7, 9}},
        // Only a mesh has polygons.
        {nullptr, Element::eIndexToDirect, Element::eByPolygon, Element::eByPolygonVertex, 0, {5, 7, 9}},
    };
    for (const auto& c : cases) {
        const auto uvs = Hold(KZemLayerElementUV::Create(c.owner, ""));
        uvs->SetReferenceMode(c.reference);
        uvs->SetMappingMode(c.from);
        Fill(uvs->GetIndexArray(), {5, 7, 9});
        EXPECT_EQ(uvs->RemapIndexTo(c.to), c.result);
        EXPECT_EQ(ItemsOf(uvs->GetIndexArray()), c.indices);
        EXPECT_EQ(uvs->GetMappingMode(), c.indices.size() == 3 ? c.from : c.to);
    }
}

TEST_F(LayerElement, UserDataSupportsFieldsWithoutArray)
{
    const auto data = Hold(MakeUserData());
    // The fields are "weight", "label" and "flag". "label" has no array, since its type is a string. There is
    // no field "Weight", since names are case-sensitive.
    //
    // `GetDirectArrayVoid` returns null both for a field without an array and for a missing field. It sets
    // `valid` to true if the field exists.
    bool valid = false;
    EXPECT_EQ(data->GetDirectArrayVoid(1, &valid), nullptr);
    EXPECT_TRUE(valid);
    EXPECT_EQ(data->GetDirectArrayVoid("Weight", &valid), nullptr);
    EXPECT_FALSE(valid);
    EXPECT_EQ(data->GetArrayCount(1), -1);
    // The fields 5 and -1 don't exist.
    EXPECT_EQ(data->GetDataType(5), DTNone);
    EXPECT_EQ(data->GetDataName(-1), nullptr);
    // 3 * 8 bytes for the pointers to the arrays, 4 for the index and 4 for the id.
    EXPECT_EQ(data->MemorySize(), 32);

    // These functions change the values of all fields. The field "weight" had the values 1.5, 2.5 and 3.5,
    // and "flag" had only one value.
    data->RemoveFromAllDirectArrays(1);
    data->ResizeAllDirectArrays(3);
    EXPECT_EQ(ItemsOf(Field<double>(*data, "weight")), (std::vector<double>{1.5, 3.5, 0}));
    EXPECT_EQ(ItemsOf(Field<bool>(*data, "flag")), (std::vector<bool>{true, false, false}));
}

TEST_F(LayerElement, UserDataCopyKeepsValuesIfOriginalIsCleared)
{
    const auto data = Hold(MakeUserData());
    const auto copy = Hold(UserData::Create(nullptr, *data));
    // `Create` copies neither the name nor the indices. The assignment below copies the indices, since both
    // elements then have a reference mode with indices.
    EXPECT_STREQ(copy->GetName(), "");
    EXPECT_EQ(copy->GetIndexArray().GetCount(), 0);
    copy->SetReferenceMode(Element::eIndex);
    *copy = *data;
    EXPECT_EQ(copy->GetIndexArray().GetCount(), 1);
    EXPECT_TRUE(data->Clear());
    EXPECT_EQ(data->GetDirectArrayCount(), 0);

    // Assigning the copy to itself changes nothing.
    *copy = *copy.get();
    // `Clear` fails while the array is locked.
    copy->GetDirectArray().ReadLock();
    EXPECT_FALSE(copy->Clear());
    copy->GetDirectArray().ReadUnlock();
    // The copy still has all fields and values of the original.
    ExpectFields(*copy);
}

TEST_F(LayerElement, DestroyedTexturesBecomeNullInArray)
{
    const auto element = Hold(KZemLayerElementTexture::Create(nullptr, ""));
    auto& array = element->GetDirectArray();
    KZemTexture* kept = KZemTexture::Create(manager, "");
    // New textures often get the address of a destroyed texture, but must not appear in the array.
    for (int i = 0; i < 20; ++i) {
        KZemTexture* doomed = KZemTexture::Create(manager, "");
        Fill(array, {doomed, kept});
        EXPECT_EQ(array.GetFirst(), doomed);
        // Store the array, and restore it after the texture was destroyed.
        ByteStream unloaded;
        ASSERT_TRUE(element->ContentWriteTo(unloaded));
        doomed->Destroy();
        KZemTexture* newTexture = KZemTexture::Create(manager, "");
        EXPECT_EQ(ItemsOf(array), (std::vector<KZemTexture*>{nullptr, kept}));
        ASSERT_TRUE(element->ContentReadFrom(unloaded));
        EXPECT_EQ(ItemsOf(array), (std::vector<KZemTexture*>{nullptr, kept}));
        newTexture->Destroy();
    }
}

TEST_F(MaterialElement, MaterialsCanBeDestroyedAndReplacedWhileArrayIsLocked)
{
    // `array` contains the materials of a geometry, and `GetNodeMaterials` returns those of its node. When
    // the array is released, the node gets the materials of the array.
    for (int i = 0; i < 20; ++i) {
        Fill(array, {a, b, NewMaterial()});
        KZemSurfaceMaterial** items = array.GetLocked(KZemLayerElementArray::eReadWriteLock);
        // Replace material `a`, and destroy the third material without replacing it.
        items[0]->Destroy();
        items[0] = a = NewMaterial();
        items[2]->Destroy();
        array.Release(&items);
        EXPECT_EQ(ItemsOf(array), (Materials{a, b, nullptr}));
        EXPECT_EQ(GetNodeMaterials(node), (Materials{a, b}));
    }
}

TEST_F(MaterialElement, EmptyArrayGetsMaterialsOfNodeOnAccess)
{
    // While the array is empty, each access first fills it with the materials of the node, `a` and `b`.
    EXPECT_EQ(array.GetCount(), 2);
    array.Clear();
    EXPECT_EQ(array.GetLast(), b);
    array.Clear();
    EXPECT_EQ(array.Find(b), 1);
    array.Clear();
    EXPECT_EQ(array.Add(c), 2);
    EXPECT_EQ(GetNodeMaterials(node), (Materials{a, b, c}));

    KZemNode* second = KZemNode::Create(manager, "");
    second->SetNodeAttribute(container);
    // Use the materials of the second node.
    array.Clear();
    element->SetInstance(1);
    second->ConnectSrcObject(c);
    EXPECT_EQ(ItemsOf(array), Materials{c});
}

TEST_F(MaterialElement, MaterialsOfArrayPrecedeOtherMaterialsOfNode)
{
    // After the array was written, the node has the materials of the array in the same order, followed by its
    // other materials.
    const Materials all = {a, b, c, NewMaterial(), NewMaterial(), nullptr};
    std::mt19937 random(3);
    for (int step = 0; step < 500; ++step) {
        Materials items(1 + random() % 4);
        for (auto& item : items) item = all[random() % all.size()];
        array.SetCount(static_cast<int>(items.size()));
        KZemSurfaceMaterial** data = array.GetLocked(KZemLayerElementArray::eWriteLock);
        std::copy(items.begin(), items.end(), data);
        // Before the array is released, also change the materials of the node.
        node->DisconnectSrcObject(all[random() % 5]);
        node->ConnectSrcObject(all[random() % 5]);

        // The materials of the array, followed by the other materials of the node.
        Materials expected;
        for (const Materials& list : {items, GetNodeMaterials(node)}) {
            for (KZemSurfaceMaterial* item : list) {
                if (item && !std::count(expected.begin(), expected.end(), item)) expected.push_back(item);
            }
        }
        array.Release(&data);
        ASSERT_EQ(GetNodeMaterials(node), expected) << step;
    }
}

TEST_F(MaterialElement, ReplacingMaterialOfNodeUpdatesArray)
{
    // Replace material `b` of the node with `c`. If the host has written the array, only the items with `b`
    // change. Otherwise, the array is a copy of the node's materials, and always has the same length.
    for (const bool isWritten : {false, true}) {
        array.Clear();
        node->DisconnectAllSrcObject(KZemSurfaceMaterial::ClassId);
        for (auto* material : {a, b}) node->ConnectSrcObject(material);
        if (isWritten) Fill(array, {a, b, a});
        EXPECT_EQ(ItemsOf(array), isWritten ? (Materials{a, b, a}) : (Materials{a, b}));

        node->DisconnectSrcObject(b);
        EXPECT_EQ(ItemsOf(array), isWritten ? (Materials{a, nullptr, a}) : Materials{a});
        node->ConnectSrcObject(c);
        EXPECT_EQ(ItemsOf(array), isWritten ? (Materials{a, c, a}) : (Materials{a, c}));
        EXPECT_EQ(GetNodeMaterials(node), (Materials{a, c}));
    }
}

TEST_F(MaterialElement, ContentReadFromDoesntAddRemovedMaterialsToNode)
{
    // The node has the materials `a` and `b`.
    ByteStream unloaded;
    ASSERT_TRUE(element->ContentWriteTo(unloaded));
    // Material `a` is removed while the content is unloaded.
    element->Clear();
    node->DisconnectSrcObject(a);
    ASSERT_TRUE(element->ContentReadFrom(unloaded));
    EXPECT_EQ(GetNodeMaterials(node), Materials{b});
    EXPECT_FALSE(array.IsInUse());
}
