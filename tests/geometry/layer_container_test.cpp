#include "zemfilesdk/geometry/layer_container.h"

#include <gmock/gmock.h>

#include "tests/geometry/geometry_fixture.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/scene/node.h"

using namespace layered_geometry;
using testing::ElementsAre;
using LayerContainer = GeometryFixture;

TEST_F(LayerContainer, TypedIndexCountsOnlyLayersWithElementOfType)
{
    // The typed index of a layer is its index among the layers that have an element of a given type.
    EXPECT_EQ(geometry->GetLayer(0), nullptr);
    EXPECT_EQ(geometry->GetLayerTypedIndex(0, Element::eNormal), -1);
    NewLayer()->CreateLayerElementOfType(Element::eNormal);
    NewLayer()->CreateLayerElementOfType(Element::eUV);
    NewLayer()->CreateLayerElementOfType(Element::eNormal);

    // `layer` is the layer with the typed index `index`. `typed` is the typed index of layer `index` or, if
    // that layer has no normals, of the closest earlier layer with normals.
    const struct {
        int index, layer, typed;
    } cases[] = {{-1, -1, -1}, {0, 0, 0}, {1, 2, 0}, {2, -1, 1}, {3, -1, -1}};
    for (const auto& c : cases) {
        EXPECT_EQ(geometry->GetLayerIndex(c.index, Element::eNormal), c.layer) << c.index;
        EXPECT_EQ(geometry->GetLayer(c.index, Element::eNormal), geometry->GetLayer(c.layer)) << c.index;
        EXPECT_EQ(geometry->GetLayerTypedIndex(c.index, Element::eNormal), c.typed) << c.index;
    }
    EXPECT_EQ(geometry->GetLayerCount(Element::eNormal), 2);
    // The UVs belong to the diffuse channel. `eUV` isn't a texture channel.
    EXPECT_EQ(geometry->GetLayerCount(Element::eUV, true), 0);
    EXPECT_EQ(geometry->GetLayerCount(Element::eDiffuseTextures, true), 1);
    EXPECT_EQ(geometry->GetLayerCount(Element::eDiffuseTextures, false), 0);
}

TEST_F(LayerContainer, ConvertDirectToIndexToDirectFillsIndexArray)
{
    // `ConvertDirectToIndexToDirect` adds the indices 0, 1, 2 and so on to materials without indices.
    //
    // Add three materials to layer 1.
    for (int i = 0; i < 3; ++i) geometry->AM(KZemSurfaceMaterial::Create(manager, ""), 1, nullptr, true);
    KZemLayerElementMaterial* materials = geometry->GetLayer(1)->GetMaterials();
    // Add five indices, which the materials don't use yet. They will be replaced.
    materials->GetIndexArray().SetCount(5);
    // Layer 0 has no materials, and the layers -1 and 2 don't exist.
    for (const int layer : {-1, 0, 2}) EXPECT_FALSE(geometry->ConvertDirectToIndexToDirect(layer));
    EXPECT_TRUE(geometry->ConvertDirectToIndexToDirect(1));
    EXPECT_THAT(ItemsOf(materials->GetIndexArray()), ElementsAre(0, 1, 2));
    EXPECT_EQ(materials->GetReferenceMode(), Element::eIndexToDirect);
    // The materials already have indices.
    EXPECT_FALSE(geometry->ConvertDirectToIndexToDirect(1));
}

TEST_F(LayerContainer, DestroyingContainerSetsOwnerOfSurvivingElementsToNull)
{
    // All of these elements belong to the container `geometry`: one is in a layer, and one isn't. The third
    // element gets another owner.
    auto* inLayer = NewLayer()->CreateLayerElementOfType(Element::eNormal);
    auto* loose = KZemLayerElementUV::Create(geometry, "");
    auto* moved = KZemLayerElementMaterial::Create(geometry, "");
    auto* newOwner = KZemLayerContainer::Create(manager, "");
    moved->SetOwner(newOwner, 0);
    // An element that is listed twice must be deleted only once.
    geometry->AddToLayerElementsList(KZemLayerElementUV::Create(geometry, "listed twice"));
    // Elements with two references survive their container.
    for (Element* element : {inLayer, static_cast<Element*>(loose)}) {
        element->IncRefCount();
        element->IncRefCount();
    }
    geometry->Destroy();
    EXPECT_EQ(moved->GetOwner(), newOwner);
    for (Element* element : {inLayer, static_cast<Element*>(loose)}) {
        EXPECT_EQ(element->GetOwner(), nullptr);
        element->Destroy();
    }
}

TEST_F(LayerContainer, MaterialsCanBeAddedToNodeOrLayer)
{
    // `AM` stands for "add material", `GM` for "get material", `GMC` for "get material count" and `GMI` for
    // "get material index". If the last argument of `AM` is true, it adds the material to the layer,
    // otherwise to the node.
    auto* red = KZemSurfaceMaterial::Create(manager, "Red");
    // The geometry has no node yet.
    EXPECT_EQ(geometry->AM(red), -1);
    EXPECT_EQ(geometry->GMC(), 0);
    // Add the material to a layer. The first index is invalid, and a layer can't have a material twice.
    EXPECT_EQ(geometry->AM(red, ~0u, nullptr, true), -1);
    EXPECT_EQ(geometry->AM(red, 2, nullptr, true), 0);
    EXPECT_EQ(geometry->AM(red, 2, nullptr, true), -1);
    EXPECT_EQ(geometry->GetLayerCount(), 3);

    auto* node = KZemNode::Create(manager, "");
    auto* other = KZemNode::Create(manager, "");
    node->SetNodeAttribute(geometry);
    auto* blue = KZemSurfaceMaterial::Create(manager, "Blue");
    // Add the material to a node that doesn't use the geometry.
    EXPECT_EQ(geometry->AM(blue, 0, other), 0);
    EXPECT_EQ(geometry->GMI("Blue"), -1);
    EXPECT_EQ(geometry->GMI("Blue", 0, other), 0);
    EXPECT_EQ(geometry->GM(0, 0, other), blue);
}

TEST_F(LayerContainer, LayerUsesTexturesOfNodeIfReferenceModeIsIndex)
{
    // `AT` stands for "add texture", `GT` for "get texture", `GTC` for "get texture count" and `GTI` for "get
    // texture index". Type 13 is the diffuse channel, and type 6 isn't a texture channel.
    auto* wood = KZemTexture::Create(manager, "Wood");
    auto* moss = KZemTexture::Create(manager, "Moss");
    EXPECT_EQ(geometry->AT(wood, 0, 6), -1);
    EXPECT_EQ(geometry->GetLayerCount(), 0);
    // By default, the layer has its own textures.
    EXPECT_EQ(geometry->AT(wood, 0, 13), 0);
    EXPECT_EQ(geometry->AT(moss, 0, 13), 1);
    // The layer already has this texture, so it isn't added again.
    EXPECT_EQ(geometry->AT(wood, 0, 13), 0);
    EXPECT_EQ(geometry->GTC(0, 13), 2);
    EXPECT_EQ(geometry->GT(1, 0, 13), moss);
    EXPECT_EQ(geometry->GT(2, 0, 13), nullptr);
    // The second texture keeps its index.
    wood->Destroy();
    EXPECT_EQ(geometry->GTI("Moss", 0, 13), 1);
    EXPECT_EQ(geometry->GTI("moss", 0, 13), -1);

    // With the mode `eIndex`, the indices refer to the textures of the node. `GTC` then returns the number of
    // different indices, which is 2 here. But it never returns more than the node has textures.
    KZemLayerElementTexture* textures = geometry->GetLayer(0)->GetDiffuseTextures();
    textures->SetReferenceMode(Element::eIndex);
    for (const int index : {5, 5, 8}) textures->GetIndexArray().Add(index);
    EXPECT_EQ(geometry->GTC(0, 13), 0);
    auto* node = KZemNode::Create(manager, "");
    node->SetNodeAttribute(geometry);
    for (const int expected : {1, 2, 2}) {
        KZemTexture::Create(node, "");
        EXPECT_EQ(geometry->GTC(0, 13), expected);
    }
    EXPECT_EQ(geometry->GT(1, 0, 13), node->GetSrcObject(KZemTexture::ClassId, 1));
}

TEST_F(LayerContainer, SetDocumentMovesTexturesAndShapesUnlessShared)
{
    auto* first = KZemDocument::Create(manager, "");
    auto* second = KZemDocument::Create(manager, "");
    auto* texture = KZemTexture::Create(manager, "");
    auto* shape = KZemShape::Create(manager, "");
    geometry->AT(KZemTexture::Create(manager, ""), 0, Element::eBumpTextures);
    geometry->AT(texture, 0, Element::eBumpTextures);
    // Destroy the first texture. The layer then contains null instead, which must be ignored.
    static_cast<KZemTexture*>(geometry->GT(0, 0, Element::eBumpTextures))->Destroy();
    geometry->AddShape(shape, "Smile");
    const auto documents = [&] {
        return std::vector{geometry->GetDocument(), texture->GetDocument(), shape->GetDocument()};
    };

    first->ConnectSrcObject(geometry);
    EXPECT_THAT(documents(), testing::Each(first));
    geometry->SetDocument(second);
    EXPECT_THAT(documents(), testing::Each(second));
    geometry->SetDocument(nullptr);
    geometry->SetDocument(first);
    EXPECT_THAT(documents(), testing::Each(first));

    auto* other = KZemGeometry::Create(first, "");
    other->AT(texture, 0, Element::eDiffuseTextures);
    other->AddShape(shape, "Frown");
    // The other geometry uses the same texture and shape. They stay with it in the first document.
    geometry->SetDocument(second);
    EXPECT_THAT(documents(), testing::ElementsAre(second, first, first));
    other->SetDocument(second);
    EXPECT_THAT(documents(), testing::Each(second));
}
