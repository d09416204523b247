#include "zemfilesdk/geometry/layer.h"

#include <gmock/gmock.h>

#include "tests/geometry/geometry_fixture.h"
#include "zemfilesdk/base/memory.h"

using namespace layered_geometry;
using Layer = GeometryFixture;

TEST_F(Layer, EachTextureChannelHasItsOwnTexturesUVsAndDataType)
{
    // Each row of the table has the type of a texture channel, the name of the channel in the functions of
    // `KZemLayer`, and the data type of its textures.
    // clang-format off
#define CHANNEL(type, Name, dataType) \
    {type, &KZemLayer::Set##Name##Textures, &KZemLayer::Get##Name##Textures, &KZemLayer::Get##Name##UV, dataType}
    const struct {
        int type;
        void (KZemLayer::*set)(KZemLayerElementTexture*);
        KZemLayerElementTexture* (KZemLayer::*textures)();
        const KZemLayerElementUV* (KZemLayer::*uv)() const;
        const KZemDataType& dataType;
    } cases[] = {
        CHANNEL(14, Emissive, DTMaterialEmissive),
        CHANNEL(15, EmissiveFactor, DTMaterialEmissiveFactor),
        CHANNEL(16, Ambient, DTMaterialAmbient),
        CHANNEL(17, AmbientFactor, DTMaterialAmbientFactor),
        CHANNEL(13, Diffuse, DTMaterialDiffuse),
        CHANNEL(18, DiffuseFactor, DTMaterialDiffuseFactor),
        CHANNEL(19, Specular, DTMaterialSpecular),
        CHANNEL(21, SpecularFactor, DTMaterialSpecularFactor),
        CHANNEL(22, Shininess, DTMaterialShininess),
        CHANNEL(20, NormalMap, DTMaterialNormalMap),
        CHANNEL(23, Bump, DTMaterialBump),
        CHANNEL(24, Transparent, DTMaterialTransparentColor),
        CHANNEL(25, TransparencyFactor, DTMaterialTransparencyFactor),
        CHANNEL(26, Reflection, DTMaterialReflection),
        CHANNEL(27, ReflectionFactor, DTMaterialReflectionFactor),
        CHANNEL(28, Displacement, DTMaterialDisplacement),
    };
    // clang-format on
    KZemLayer* layer = NewLayer();
    int count = 0;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        EXPECT_EQ((layer->*c.textures)(), nullptr);
        EXPECT_EQ((layer->*c.uv)(), nullptr);
        auto* textures = KZemLayerElementTexture::Create(geometry, "");
        auto* uv = KZemLayerElementUV::Create(geometry, "");
        (layer->*c.set)(textures);
        layer->SetUVs(uv, Type(c.type));
        EXPECT_EQ(layer->GetLayerElementOfType(Type(c.type), false), textures);
        EXPECT_EQ((layer->*c.textures)(), textures);
        EXPECT_EQ((layer->*c.uv)(), uv);
        EXPECT_EQ(textures->GetType(), &c.dataType);
        EXPECT_EQ(layer->GetUVSetCount(), ++count);
        // `GetUVSets` and `GetUVSetChannels` return lists in the order of the table above.
        EXPECT_EQ(layer->GetUVSets().GetLast(), uv);
        EXPECT_EQ(layer->GetUVSetChannels().GetLast(), c.type);
    }
}

TEST_F(Layer, SetUVsUsesDiffuseChannelByDefault)
{
    KZemLayer* layer = NewLayer();
    auto* uv = KZemLayerElementUV::Create(geometry, "");
    // None of these types is a texture channel.
    for (const int type : {-1, 0, 6, 29}) layer->SetUVs(uv, Type(type));
    EXPECT_EQ(layer->GetUVSetCount(), 0);
    layer->SetUVs(uv);
    // In `GetUVs`, type 0 also means the diffuse channel.
    EXPECT_EQ(layer->GetUVs(Type(0)), uv);
    // `GetLayerElementOfType` returns the UVs of the diffuse channel for `eUV`. But `eUV` isn't a texture
    // channel, so `GetUVs` and `GetTextures` return null for it.
    EXPECT_EQ(layer->GetLayerElementOfType(Element::eUV, false), uv);
    EXPECT_EQ(layer->GetLayerElementOfType(Element::eUV, true), uv);
    EXPECT_EQ(layer->GetUVs(Element::eUV), nullptr);
    EXPECT_EQ(layer->GetTextures(Element::eUV), nullptr);
}

TEST_F(Layer, CreateLayerElementOfTypeSupportsAllTypesExceptUserData)
{
    KZemLayer* layer = NewLayer();
    // User data (11) and invalid types.
    for (const int type : {-1, 0, 11, 29}) EXPECT_EQ(layer->CreateLayerElementOfType(Type(type)), nullptr);
    for (int type = 1; type <= 12; ++type) {
        const Element* element = layer->CreateLayerElementOfType(Type(type), true);
        EXPECT_EQ(layer->GetLayerElementOfType(Type(type), false), element);
    }
    EXPECT_EQ(layer->GetNormals()->GetType(), &DTLayerElementNormal);
    EXPECT_EQ(layer->GetBinormals()->GetType(), &DTLayerElementBinormal);
    EXPECT_EQ(layer->GetTangents()->GetType(), &DTLayerElementTangent);
    EXPECT_NE(layer->GetVertexCrease(), layer->GetEdgeCrease());
    EXPECT_EQ(layer->CreateLayerElementOfType(Element::eBumpTextures)->GetType(), &DTLayerElementTexture);
}

TEST_F(Layer, DeletedElementIsRemovedFromAllSlots)
{
    KZemLayer* first = NewLayer();
    KZemLayer* second = NewLayer();
    // `Clear` deletes the element, with or without an owner.
    for (KZemGeometry* owner : {geometry, static_cast<KZemGeometry*>(nullptr)}) {
        auto* uv = KZemLayerElementUV::Create(owner, "");
        // Put the element into two slots of the first layer and one of the second.
        first->SetUVs(uv);
        first->SetUVs(uv, Element::eBumpTextures);
        second->SetUVs(uv);
        first->Clear();
        EXPECT_EQ(second->GetUVs(), nullptr);
    }
    second->CreateLayerElementOfType(Element::eNormal)->Destroy();
    EXPECT_EQ(second->GetNormals(), nullptr);
}

TEST_F(Layer, DestroyingOtherGeometryRemovesItsElementsFromLayer)
{
    KZemLayer* layer = NewLayer();
    KZemGeometry* other = KZemGeometry::Create(manager, "");
    other->InitNormals();
    layer->SetNormals(other->GetLayer(0)->GetNormals());
    layer->SetUVs(KZemLayerElementUV::Create(other, ""));
    other->Destroy();
    EXPECT_EQ(layer->GetNormals(), nullptr);
    EXPECT_EQ(layer->GetUVs(), nullptr);

    // An element without an owner is also removed when it is destroyed.
    layer->SetMaterials(KZemLayerElementMaterial::Create(nullptr, ""));
    layer->GetMaterials()->Destroy();
    EXPECT_EQ(layer->GetMaterials(), nullptr);
}

TEST_F(Layer, DestroyingReplacedElementKeepsNewElement)
{
    KZemLayer* layer = NewLayer();
    Element* former = layer->CreateLayerElementOfType(Element::eNormal);
    // Setting the same element again must not destroy it.
    layer->SetNormals(layer->GetNormals());
    const Element* present = layer->CreateLayerElementOfType(Element::eNormal);
    former->Destroy();
    EXPECT_EQ(layer->GetNormals(), present);
}

TEST_F(Layer, CloneThrowsAndChangesNothingIfMemoryRunsOut)
{
    KZemLayer* withNormals = NewLayer();
    geometry->InitNormals(10'000);
    KArrayTemplate<KZemDataType> types;
    types.Add(DTDouble);
    KZemLayer* withUserData = NewLayer();
    withUserData->SetUserData(KZemLayerElementUserData::Create(geometry, "", 0, types, {}));
    withUserData->GetUserData()->ResizeAllDirectArrays(10'000);
    KZemLayer* target = NewLayer();
    const Element* kept = target->CreateLayerElementOfType(Element::eUV);

    // Arrays can't allocate more than 10,000 bytes now.
    SetReallocHandler(
        [](void* block, size_t size) { return size > 10'000 ? nullptr : std::realloc(block, size); });
    EXPECT_THROW(target->Clone(*withNormals), std::bad_alloc);
    EXPECT_THROW(target->Clone(*withUserData), std::bad_alloc);
    SetReallocHandler(std::realloc);
    EXPECT_EQ(target->GetUVs(), kept);
}

TEST_F(Layer, ClearEmptiesSharedTextureElementWithoutDestroyingIt)
{
    KZemLayer* first = NewLayer();
    KZemLayer* second = NewLayer();
    auto* textures = KZemLayerElementTexture::Create(geometry, "");
    textures->GetIndexArray().Add(7);
    first->SetTextures(Element::eDiffuseTextures, textures);
    second->SetTextures(Element::eBumpTextures, textures);
    first->Clear();
    ASSERT_EQ(second->GetBumpTextures(), textures);
    // The element still exists, but has lost its values.
    EXPECT_EQ(textures->GetIndexArray().GetCount(), 0);
}

TEST_F(Layer, CloneCopiesOnlyArraysUsedByReferenceMode)
{
    KZemLayer* source = NewLayer();
    KZemLayer* target = NewLayer();
    auto* groups = KZemLayerElementPolygonGroup::Create(geometry, "Groups");
    groups->GetDirectArray().Add(4);
    groups->GetIndexArray().Add(9);
    source->SetPolygonGroups(groups);
    // Cloning a layer into itself changes nothing.
    source->Clone(*source);
    ASSERT_EQ(source->GetPolygonGroups(), groups);

    // Both layers have the same element, which `Clone` replaces with a copy.
    target->SetPolygonGroups(groups);
    target->CreateLayerElementOfType(Element::eNormal);
    target->Clone(*source);
    // The source has no normals, so the target loses its own.
    EXPECT_EQ(target->GetNormals(), nullptr);
    EXPECT_STREQ(target->GetPolygonGroups()->GetName(), "Groups");
    EXPECT_THAT(ItemsOf(target->GetPolygonGroups()->GetDirectArray()), testing::ElementsAre(4));
    // The reference mode is `eDirect`, so the indices aren't copied.
    EXPECT_EQ(target->GetPolygonGroups()->GetIndexArray().GetCount(), 0);
}

TEST_F(Layer, ContentStreamHasRecordForEachType)
{
    KZemLayer* layer = NewLayer();
    layer->CreateLayerElementOfType(Element::eNormal);
    ByteStream stream;
    ASSERT_TRUE(layer->ContentWriteTo(stream));
    // There are two records for each of the 16 texture channels, and one for each of the 12 other types:
    // 2 * 16 + 12 = 44. Each record has 5 bytes and the content of its element.
    //
    // Only the normals have content: the sizes of two empty arrays, the mapping mode, the reference mode and
    // the length of the name.
    constexpr int kEmptyElement = 4 + 4 + 12;
    EXPECT_EQ(stream.bytes.size(), 44u * 5 + kEmptyElement);
    // The first record has the type 1 (normals), and a flag for its content.
    EXPECT_EQ(stream.bytes.substr(0, 5), std::string("\1\0\0\0\1", 5));
}

TEST_F(Layer, MemoryUsageOmitsNormalsAndCountsSomeElementsTwice)
{
    KZemLayer* layer = NewLayer();
    const int empty = layer->MemoryUsage();
    // Normals aren't counted.
    geometry->InitNormals(10);
    EXPECT_EQ(layer->MemoryUsage(), empty);
    layer->CreateLayerElementOfType(Element::eSmoothing);
    layer->GetSmoothing()->GetDirectArray().SetCount(10);
    // 10 smoothing values with 4 bytes each are counted twice.
    EXPECT_EQ(layer->MemoryUsage(), empty + 2 * 40);
    layer->CreateLayerElementOfType(Element::eBumpTextures, true);
    layer->GetBumpUV()->GetDirectArray().SetCount(10);
    // 10 UVs with 16 bytes each are counted once.
    EXPECT_EQ(layer->MemoryUsage(), empty + 2 * 40 + 160);
}
