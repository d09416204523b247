/*
 * Lists the materials that a layer holds itself, and decides whether a material or texture goes
 * along when its layer container moves to another document. For the decision, `KZemTakeItemAlong`
 * lets `IsInOtherLayers` search the layers of the other containers in the item's document, and
 * calls `KZemTakeAlong` only if none of them has the item.
 */
#include "zemfilesdk/geometry/layer_items_p.h"

#include <algorithm>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

namespace {

/// Reading the array of materials in another way would copy those of the node.
struct KArray : KZemLayerElementArray {
    using KZemLayerElementArray::PeekOwnItems;
};

template <class Element>
bool Has(const Element* element, const KZemObject& item)
{
    const void* items = nullptr;
    // The using-declaration makes the member accessible, but the pointer to it still has the type
    // of the base class, so it works on arrays that aren't a `KArray`. A missing element gives a
    // count of 0 and an empty search.
    const int count = element ? (element->GetDirectArray().*&KArray::PeekOwnItems)(items) : 0;
    const auto* first = static_cast<const void* const*>(items);
    return std::find(first, first + count, &item) != first + count;
}

bool Has(const KZemLayer& layer, const KZemObject& item)
{
    // An item that isn't a surface material is looked up as a texture, in each channel from
    // diffuse to displacement.
    if (item.Is(KZemSurfaceMaterial::ClassId)) return Has(layer.GetMaterials(), item);
    for (int type = KZemLayerElement::eDiffuseTextures; type <= KZemLayerElement::eDisplacementTextures;
         ++type) {
        if (Has(layer.GetTextures(KZemLayerElement::ELayerElementType(type)), item)) return true;
    }
    return false;
}

bool IsInOtherLayers(const KZemLayerContainer& user, const KZemObject& item)
{
    const KZemDocument* document = item.GetDocument();
    // What is connected to its users is judged by these.
    if (!document || item.GetPropertyHandle().GetDstCount(nullptr) > 1) return false;
    // The loop ends at the first null member. Members that aren't layer containers make `other`
    // null and skip the inner loop.
    for (int i = 0; const KZemObject* member = document->GetSrcObject(i); ++i) {
        const auto* other = KZemCheckedCast<KZemLayerContainer>(member);
        for (int k = 0; other && other != &user && k < other->GetLayerCount(); ++k) {
            if (Has(*other->GetLayer(k), item)) return true;
        }
    }
    return false;
}

}  // namespace

std::vector<KZemSurfaceMaterial*> KZemListOwnMaterials(const KZemLayer& layer)
{
    const void* items = nullptr;
    const KZemLayerElementMaterial* element = layer.GetMaterials();
    const int count = element ? (element->GetDirectArray().*&KArray::PeekOwnItems)(items) : 0;
    const auto* first = static_cast<KZemSurfaceMaterial* const*>(items);
    // The pointers are copied, so the list stays usable if the array changes later.
    return {first, first + count};
}

void KZemTakeItemAlong(const KZemLayerContainer& user, KZemObject& item, KZemDocument* document)
{
    if (item.GetDocument() != document && !IsInOtherLayers(user, item)) KZemTakeAlong(user, item, document);
}

}  // namespace zemsdk_vq_infra
