#include "zemfilesdk/geometry/layer_container.h"

#include <cstring>
#include <memory>
#include <new>
#include <type_traits>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/geometry/layer_container_items_p.h"
#include "zemfilesdk/geometry/layer_element_loan_p.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemLayerContainer);

namespace {

using EType = KZemLayerElement::ELayerElementType;

KZemNode* ChooseNode(const KZemLayerContainer& container, void* node)
{
    return node ? static_cast<KZemNode*>(node) : container.GetNode();
}

const KZemLayerElementTexture* FindTextures(const KZemLayerContainer& container, unsigned int layer,
                                            int channel)
{
    const KZemLayer* found = container.GetLayer(int(layer));
    return found ? found->GetTextures(EType(channel)) : nullptr;
}

void AddToSceneOf(const KZemObject& member, KZemObject* object)
{
    if (KZemScene* scene = member.GetScene()) scene->ConnectSrcObject(object);
}

}  // namespace

KZemLayerContainer::KZemLayerContainer(KZemSdkManager& manager, const char* name)
    : KZemNodeAttribute(manager, name)
{
}

KZemLayerContainer::~KZemLayerContainer() = default;

void KZemLayerContainer::Destruct(bool recursive, bool dependents)
{
    DropLayers();
    while (mUnlistedElements.GetCount() > 0) mUnlistedElements.RemoveLast()->mOwner = nullptr;
    // Clear the list first. Otherwise, each destroyed element would search the list to remove itself. An
    // element can be in the list twice, so `gone` contains the deleted elements: they must not be deleted
    // again.
    const KArrayTemplate<KZemLayerElement*> listed = mLayerElements;
    mLayerElements.Clear();
    std::unordered_set<const KZemLayerElement*> gone;
    for (int i = 0; i < listed.GetCount(); ++i) {
        KZemLayerElement* element = listed[i];
        if (gone.count(element)) continue;
        if (element->mRefCount <= 1)
            gone.insert(element);
        else if (element->mOwner == this)
            element->mOwner = nullptr;
        element->Destruct();
    }
    KZemNodeAttribute::Destruct(recursive, dependents);
}

KZemLayerContainer& KZemLayerContainer::operator=(const KZemLayerContainer& other)
{
    CopyLayers(&other);
    return *this;
}

KZemNodeAttribute::EAttributeType KZemLayerContainer::GetAttributeType() const
{
    return eUnidentified;
}

bool KZemLayerContainer::ContentEnsure() const
{
    if (ContentIsLoaded()) return true;
    // Loading only brings existing content back into memory, so this function can be `const`.
    auto* container = const_cast<KZemLayerContainer*>(this);
    const int result = container->ContentLoad();
    // `ContentLoad` has also locked the content, and no matching `ContentUnload` follows. So unlock it here.
    // Otherwise, it could stay in memory when the host unloads it.
    if (result == 1) container->ContentDecrementLockCount();
    return result != 0;
}

// Layers by index.

int KZemLayerContainer::CreateLayer()
{
    const int index = GetLayerCount();
    return GetOrCreateLayer(index) ? index : -1;
}

const KZemLayer* KZemLayerContainer::GetLayer(int index) const
{
    const KArrayTemplate<KZemLayer*>& layers = GetLayers();
    return index >= 0 && index < layers.GetCount() ? layers[index] : nullptr;
}

KZemLayer* KZemLayerContainer::GetLayer(int index)
{
    return const_cast<KZemLayer*>(std::as_const(*this).GetLayer(index));
}

KZemLayer* KZemLayerContainer::GetOrCreateLayer(int index)
{
    if (KZemLayer* layer = GetLayer(index)) return layer;
    return ContentEnsure() ? MakeLayer(index) : nullptr;
}

KZemLayer* KZemLayerContainer::MakeLayer(int index)
{
    const auto destroy = [](KZemLayer* layer) { delete layer; };
    while (index >= mLayers.GetCount()) {
        std::unique_ptr<KZemLayer, decltype(destroy)> layer(new (std::nothrow) KZemLayer(*this), destroy);
        if (!layer || mLayers.Add(layer.get()) < 0) return KThrowOnAllocFailure::ReturnNullOrThrow();
        layer.release();
    }
    return index >= 0 ? mLayers[index] : nullptr;
}

void KZemLayerContainer::ClearLayers()
{
    if (ContentEnsure()) DropLayers();
}

void KZemLayerContainer::DropLayers()
{
    while (mLayers.GetCount() > 0) delete mLayers.RemoveLast();
}

void KZemLayerContainer::RemoveLayer(KZemLayer* layer)
{
    if (mLayers.RemoveIt(layer)) delete layer;
}

void KZemLayerContainer::CopyLayers(const KZemLayerContainer* source)
{
    if (!source || source == this || !source->ContentEnsure() || !ContentEnsure()) return;
    DropLayers();
    // If an element is in more slots than this, it is copied only once, and the new layers share the copy. If
    // each layer got its own copy, a small file could need gigabytes of memory.
    constexpr size_t kManyLayers = 100;
    std::unordered_map<const KZemLayerElement*, KZemLayerElement*> shared;
    for (int i = 0; i < source->GetLayerCount(); ++i) {
        KZemLayer* layer = GetOrCreateLayer(i);
        if (!layer) throw std::bad_alloc();
        const KZemLayer& original = *source->GetLayer(i);
        std::vector<int> sharedSlots;
        for (int slot = 0; slot < KZemLayer::kSlotCount; ++slot) {
            const KZemLayerElement* element = original.mSlots[slot];
            if (element && element->mSlots.size() > kManyLayers) sharedSlots.push_back(slot);
        }
        if (sharedSlots.empty()) {
            layer->Clone(original, GetZemSdkManager());
            continue;
        }

        // A temporary layer with the elements that still have to be copied. Before the layer is destroyed,
        // `forget` empties its slots. Otherwise, the original elements would be destroyed too.
        KZemLayer unknown(*this);
        const auto forget = [](KZemLayer* named) {
            for (int slot = 0; slot < KZemLayer::kSlotCount; ++slot) named->SetSlot(slot, nullptr);
        };
        const std::unique_ptr<KZemLayer, decltype(forget)> forgetter(&unknown, forget);
        for (int slot = 0; slot < KZemLayer::kSlotCount; ++slot) {
            if (shared.count(original.mSlots[slot]) == 0) unknown.SetSlot(slot, original.mSlots[slot]);
        }
        layer->Clone(unknown, GetZemSdkManager());
        for (const int slot : sharedSlots) {
            const auto [copy, isNew] = shared.try_emplace(original.mSlots[slot], layer->mSlots[slot]);
            if (!isNew) layer->SetSlot(slot, copy->second);
        }
    }
}

// Layers by the type of their elements.

int KZemLayerContainer::GetLayerCount(EType type, bool isUV) const
{
    int count = 0;
    for (int i = 0; i < GetLayerCount(); ++i) {
        const KZemLayer& layer = *mLayers[i];
        count += isUV ? layer.GetUVs(type) != nullptr : layer.GetLayerElementOfType(type, false) != nullptr;
    }
    return count;
}

const KZemLayer* KZemLayerContainer::GetLayer(int typedIndex, EType type, bool isUV) const
{
    return GetLayer(GetLayerIndex(typedIndex, type, isUV));
}

KZemLayer* KZemLayerContainer::GetLayer(int typedIndex, EType type, bool isUV)
{
    return GetLayer(GetLayerIndex(typedIndex, type, isUV));
}

int KZemLayerContainer::GetLayerIndex(int typedIndex, EType type, bool isUV) const
{
    for (int i = 0, found = 0; i < GetLayerCount(); ++i) {
        if (mLayers[i]->GetLayerElementOfType(type, isUV) && found++ == typedIndex) return i;
    }
    return -1;
}

int KZemLayerContainer::GetLayerTypedIndex(int index, EType type, bool isUV) const
{
    if (!GetLayer(index)) return -1;
    int typedIndex = -1;
    for (int i = 0; i <= index; ++i) typedIndex += mLayers[i]->GetLayerElementOfType(type, isUV) != nullptr;
    return typedIndex;
}

bool KZemLayerContainer::ConvertDirectToIndexToDirect(int index)
{
    KZemLayer* layer = GetLayer(index);
    KZemLayerElementMaterial* materials = layer ? layer->GetMaterials() : nullptr;
    if (!materials || materials->GetReferenceMode() != KZemLayerElement::eDirect) return false;

    const int count = materials->GetDirectArray().GetCount();
    KZemLayerElementArrayTemplate<int>& indices = materials->GetIndexArray();
    // If an array is locked, the indices can't be created, so don't change the reference mode.
    if (count < 0 || indices.IsWriteLocked() || indices.GetReadLockCount() > 0) return false;
    materials->SetReferenceMode(KZemLayerElement::eIndexToDirect);
    indices.SetCount(count);
    for (int i = 0; i < count; ++i) indices.SetAt(i, i);
    return true;
}

// Owned elements.

int KZemLayerContainer::AddToLayerElementsList(KZemLayerElement* element)
{
    return element ? mLayerElements.Add(element) : -1;
}

void KZemLayerContainer::RemoveFromLayerElementsList(KZemLayerElement* element)
{
    if (mLayerElements.RemoveIt(element) && element->GetOwner() == this) mUnlistedElements.AddUnique(element);
}

void KZemLayerContainer::DisownLayerElement(KZemLayerElement* element)
{
    while (mLayerElements.RemoveIt(element)) {
    }
    mUnlistedElements.RemoveIt(element);
}

// Abbreviated functions for materials and textures.

int KZemLayerContainer::AM(void* material, unsigned int layer, void* node, bool toLayer)
{
    auto* added = static_cast<KZemSurfaceMaterial*>(material);
    if (!toLayer) {
        KZemNode* target = ChooseNode(*this, node);
        return target ? target->AddMaterial(added) : -1;
    }
    KZemLayer* target = added ? GetOrCreateLayer(int(layer)) : nullptr;
    if (!target) return -1;
    // Without an owner, the element's materials stay independent of the node's materials.
    if (!target->GetMaterials()) target->SetMaterials(KZemLayerElementMaterial::Create(nullptr, ""));
    KZemLayerElementMaterial* element = target->GetMaterials();
    if (!element || element->GetDirectArray().Find(added) >= 0) return -1;
    AddToSceneOf(*this, added);
    return element->GetDirectArray().Add(added);
}

void* KZemLayerContainer::GM(int index, unsigned int, void* node) const
{
    KZemNode* source = ChooseNode(*this, node);
    return source ? source->GetMaterial(index) : nullptr;
}

int KZemLayerContainer::GMC(unsigned int, void* node) const
{
    KZemNode* source = ChooseNode(*this, node);
    return source ? source->GetMaterialCount() : 0;
}

int KZemLayerContainer::GMI(const char* name, unsigned int, void* node) const
{
    KZemNode* source = ChooseNode(*this, node);
    return source ? source->GetMaterialIndex(name) : -1;
}

int KZemLayerContainer::AT(void* texture, unsigned int layer, int channel)
{
    auto* added = static_cast<KZemTexture*>(texture);
    const bool isChannel =
        channel >= KZemLayerElement::eDiffuseTextures && channel <= KZemLayerElement::eDisplacementTextures;
    KZemLayer* target = added && isChannel ? GetOrCreateLayer(int(layer)) : nullptr;
    if (!target) return -1;
    const EType type = EType(channel);
    if (!target->GetTextures(type)) target->SetTextures(type, KZemLayerElementTexture::Create(this, ""));
    KZemLayerElementTexture* element = target->GetTextures(type);
    if (!element) return -1;
    const int index = element->GetDirectArray().Find(added);
    if (index >= 0) return index;
    AddToSceneOf(*this, added);
    return element->GetDirectArray().Add(added);
}

void* KZemLayerContainer::GT(int index, unsigned int layer, int channel) const
{
    const KZemLayerElementTexture* element = FindTextures(*this, layer, channel);
    if (!element) return nullptr;
    if (element->UsesDirectArray()) return element->GetDirectArray().GetAt(index);
    return GetNode() ? KZemCheckedCast<KZemTexture>(GetNode()->GetSrcObject(KZemTexture::ClassId, index))
                     : nullptr;
}

int KZemLayerContainer::GTC(unsigned int layer, int channel) const
{
    const KZemLayerElementTexture* element = FindTextures(*this, layer, channel);
    if (!element) return 0;
    if (element->UsesDirectArray()) return element->GetDirectArray().GetCount();

    const size_t onNode = GetNode() ? GetNode()->GetSrcObjectCount(KZemTexture::ClassId) : 0;
    const KZemLayerElementArrayTemplate<int>& indices = element->GetIndexArray();
    std::unordered_set<int> used;
    for (int i = 0, count = indices.GetCount(); i < count && used.size() < onNode; ++i)
        used.insert(indices.GetAt(i));
    return int(used.size());
}

int KZemLayerContainer::GTI(const char* name, unsigned int layer, int channel) const
{
    const KZemLayerElementTexture* element = FindTextures(*this, layer, channel);
    if (!element || !name) return -1;
    for (int i = 0, count = element->GetDirectArray().GetCount(); i < count; ++i) {
        const KZemTexture* texture = element->GetDirectArray().GetAt(i);
        if (texture && std::strcmp(texture->GetName(), name) == 0) return i;
    }
    return -1;
}

// Nodes, clones and documents.

bool KZemLayerContainer::ConnecNotify(const KZemConnectEvent& event)
{
    const bool isRequest = event.GetType() == eZemConnectRequest;
    if ((isRequest || event.GetType() == eZemConnectAfter) && event.GetSrc() == GetRootProperty() &&
        event.GetDst().IsRoot()) {
        const auto* document = KZemCheckedCast<KZemDocument>(event.GetDst().GetZemObject());
        // Refuse to move a geometry to another root document while objects in the current one use it.
        if (document && isRequest && KZemIsUsedOutside(*this, document) &&
            document->GetRootDocument() != GetRootDocument())
            return false;
        if (document && !isRequest) KZemInvalidateLayerUsers(*document);
    }
    if (!KZemNodeAttribute::ConnecNotify(event)) return false;
    if (event.GetDirection() != eZemConnectDirectionSrc || event.GetType() != eZemConnectAfter ||
        event.GetSrc() != GetRootProperty() || !event.GetDst().IsValid() || !event.GetDst().IsRoot()) {
        return true;
    }
    KZemObject* destination = event.GetDst().GetZemObject();
    if (const KZemNode* node = KZemCheckedCast<KZemNode>(destination)) {
        // If this geometry is a copy, its layers can contain materials of another scene. `hold` keeps these
        // materials in that scene.
        const KZemMembershipHold hold;
        for (int i = 0; i < mLayers.GetCount(); ++i) {
            if (KZemLayerElementMaterial* materials = mLayers[i]->GetMaterials()) {
                materials->SetInstance(node->GetSrcObjectCount(ClassId) - 1);
                materials->SetInstance(0);
            }
        }
    } else if (KZemDocument* document = GetDocument(); document && document == destination) {
        // The container has just been connected to the document, which makes it a member. The textures and
        // materials of the container have to move to the document too.
        SetDocumentOfParts(document);
    }
    return true;
}

void KZemLayerContainer::JoinClones(const KZemObject&, const KZemFindClone& findClone)
{
    const auto exchange = [&](auto* element) {
        if (!element) return;
        auto& array = element->GetDirectArray();
        auto items = array.GetOwnItems();
        using Item = std::remove_pointer_t<typename decltype(items)::value_type>;
        const auto getClone = [&](Item* item) {
            Item* clone = item ? KZemCheckedCast<Item>(findClone(item)) : nullptr;
            return clone ? clone : item;
        };
        if (array.IsLent()) {
            // The array shares its items with a node. `KLoan` lists these items, so replace them there too.
            // Otherwise, the array wouldn't follow changes of the clone's node.
            KLoanAccess::KLoan::Exchange(*static_cast<LayerElementArrayImp*>(array.GetImplementation()),
                                         [&](void* item) { return getClone(static_cast<Item*>(item)); });
            return;
        }
        const auto originals = items;
        std::transform(items.begin(), items.end(), items.begin(), getClone);
        if (items != originals) array.SetOwnItems(items);
    };
    for (int i = 0; i < GetLayerCount(); ++i) {
        exchange(mLayers[i]->GetMaterials());
        for (int type = EType::eDiffuseTextures; type <= EType::eDisplacementTextures; ++type)
            exchange(mLayers[i]->GetTextures(EType(type)));
    }
}

void KZemLayerContainer::SetDocument(KZemDocument* document)
{
    const KZemNotificationBatch changes;
    if (document) {
        if (GetDocument() == document) return;
        if (!IsConnectedDstObject(document) && KZemIsUsedOutside(*this, document)) return;
        SetDocumentOfParts(document);
    }
    KZemNodeAttribute::SetDocument(document);
}

void KZemLayerContainer::SetDocumentOfParts(KZemDocument* document)
{
    const auto take = [&](KZemObject* item) {
        // If the item is connected to objects other than its document, `TakeAlong` checks whether these
        // objects still need it. Otherwise, check whether other containers have the item in their layers.
        const bool isConnected = item->GetPropertyHandle().GetDstCount(nullptr) > 1;
        if (item->GetDocument() != document && (isConnected || !KZemIsInLayers(*item, this)))
            TakeAlong(item, document);
    };
    for (int i = 0; i < GetLayerCount(); ++i) {
        for (KZemTexture* texture : mLayers[i]->ListTextures()) take(texture);
        // Skip materials without a document. They join one as soon as they are connected to a node.
        const KZemLayerElementMaterial* element = mLayers[i]->GetMaterials();
        if (!element) continue;
        for (KZemSurfaceMaterial* material : element->GetDirectArray().GetOwnItems())
            if (material && material->GetDocument()) take(material);
    }
}

}  // namespace zemsdk_vq_infra
