#include "zemfilesdk/geometry/layer.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstdint>
#include <iterator>
#include <new>
#include <utility>
#include <vector>

#include "zemfilesdk/base/change_counter_p.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/geometry/content_stream_p.h"
#include "zemfilesdk/geometry/layer_container.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/layer_element_user_data.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

namespace {

using EType = KZemLayerElement::ELayerElementType;

/// The functions that create, copy and empty layer elements of one class.
struct KKind {
    KZemLayerElement* (*mCreate)(KZemLayerContainer* owner);
    KZemLayerElement* (*mCopy)(KZemLayerContainer* owner, const KZemLayerElement& source);
    void (*mEmpty)(KZemLayerElement& element);
};

template <class Element>
KZemLayerElement* Create(KZemLayerContainer* owner)
{
    return Element::Create(owner, "");
}

/// Returns `copy`. If memory ran out while its values were copied, throws `std::bad_alloc` instead.
template <class T>
KZemLayerElement* ThrowUnlessFilled(KZemLayerElementTemplate<T>& copy)
{
    if (copy.GetDirectArray().GetStatus() == LockAccessStatus::eBadValue ||
        copy.GetIndexArray().GetStatus() == LockAccessStatus::eBadValue) {
        throw std::bad_alloc();
    }
    return &copy;
}

template <class Element>
KZemLayerElement* Copy(KZemLayerContainer* owner, const KZemLayerElement& source)
{
    Element* copy = Element::Create(owner, source.GetName());
    if (!copy) throw std::bad_alloc();
    *copy = static_cast<const Element&>(source);
    return ThrowUnlessFilled(*copy);
}

template <class Element>
void Empty(KZemLayerElement& element)
{
    static_cast<Element&>(element).Clear();
}

/// Creates user data without fields. `ContentReadFrom` adds the fields.
KZemLayerElement* CreateUserData(KZemLayerContainer* owner)
{
    return KZemLayerElementUserData::Create(owner, "", 0, {}, {});
}

KZemLayerElement* CopyUserData(KZemLayerContainer* owner, const KZemLayerElement& source)
{
    const auto& data = static_cast<const KZemLayerElementUserData&>(source);
    KZemLayerElementUserData* copy = KZemLayerElementUserData::Create(owner, data);
    if (!copy) throw std::bad_alloc();
    copy->SetName(data.GetName());
    copy->SetMappingMode(data.GetMappingMode());
    copy->SetReferenceMode(data.GetReferenceMode());
    if (data.GetReferenceMode() != KZemLayerElement::eDirect) copy->GetIndexArray() = data.GetIndexArray();
    return ThrowUnlessFilled(*copy);
}

template <class Element>
constexpr KKind kKind = {&Create<Element>, &Copy<Element>, &Empty<Element>};
constexpr KKind kUserData = {&CreateUserData, &CopyUserData, &Empty<KZemLayerElementUserData>};

/// The slots of a layer. `Clear` and `Clone` process them in this order, and `GetUVSetChannels` returns the
/// channels in the order of their texture slots.
constexpr struct KSlot {
    EType mType;
    bool mIsUV;
    const KKind& mKind;
    /// The data type that setters assign to the element. Null if this isn't a texture slot.
    const KZemDataType* mTextureType = nullptr;
} kSlots[] = {
    {EType::eNormal, false, kKind<KZemLayerElementNormal>},
    {EType::eTangent, false, kKind<KZemLayerElementTangent>},
    {EType::eBinormal, false, kKind<KZemLayerElementBinormal>},
    {EType::eMaterial, false, kKind<KZemLayerElementMaterial>},
    {EType::ePolygonGroup, false, kKind<KZemLayerElementPolygonGroup>},
    {EType::eUV, false, kKind<KZemLayerElementUV>},
    {EType::eVertexColor, false, kKind<KZemLayerElementVertexColor>},
    {EType::eSmoothing, false, kKind<KZemLayerElementSmoothing>},
    {EType::eVertexCrease, false, kKind<KZemLayerElementCrease>},
    {EType::eEdgeCrease, false, kKind<KZemLayerElementCrease>},
    {EType::eUserData, false, kUserData},
    {EType::eVisibility, false, kKind<KZemLayerElementVisibility>},
    {EType::eEmissiveTextures, true, kKind<KZemLayerElementUV>},
    {EType::eEmissiveFactorTextures, true, kKind<KZemLayerElementUV>},
    {EType::eAmbientTextures, true, kKind<KZemLayerElementUV>},
    {EType::eAmbientFactorTextures, true, kKind<KZemLayerElementUV>},
    {EType::eDiffuseFactorTextures, true, kKind<KZemLayerElementUV>},
    {EType::eSpecularTextures, true, kKind<KZemLayerElementUV>},
    {EType::eSpecularFactorTextures, true, kKind<KZemLayerElementUV>},
    {EType::eShininessTextures, true, kKind<KZemLayerElementUV>},
    {EType::eNormalMapTextures, true, kKind<KZemLayerElementUV>},
    {EType::eBumpTextures, true, kKind<KZemLayerElementUV>},
    {EType::eTransparentTextures, true, kKind<KZemLayerElementUV>},
    {EType::eTransparencyFactorTextures, true, kKind<KZemLayerElementUV>},
    {EType::eReflectionTextures, true, kKind<KZemLayerElementUV>},
    {EType::eReflectionFactorTextures, true, kKind<KZemLayerElementUV>},
    {EType::eDisplacementTextures, true, kKind<KZemLayerElementUV>},
    {EType::eEmissiveTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialEmissive},
    {EType::eEmissiveFactorTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialEmissiveFactor},
    {EType::eAmbientTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialAmbient},
    {EType::eAmbientFactorTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialAmbientFactor},
    {EType::eDiffuseTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialDiffuse},
    {EType::eDiffuseFactorTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialDiffuseFactor},
    {EType::eSpecularTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialSpecular},
    {EType::eSpecularFactorTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialSpecularFactor},
    {EType::eShininessTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialShininess},
    {EType::eNormalMapTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialNormalMap},
    {EType::eBumpTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialBump},
    {EType::eTransparentTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialTransparentColor},
    {EType::eTransparencyFactorTextures, false, kKind<KZemLayerElementTexture>,
     &DTMaterialTransparencyFactor},
    {EType::eReflectionTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialReflection},
    {EType::eReflectionFactorTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialReflectionFactor},
    {EType::eDisplacementTextures, false, kKind<KZemLayerElementTexture>, &DTMaterialDisplacement},
};

constexpr int kFirstType = EType::eNormal;
constexpr int kLastType = EType::eDisplacementTextures;
constexpr int kNoSlot = -1;

constexpr bool IsChannel(int type)
{
    return type >= EType::eDiffuseTextures && type <= kLastType;
}

constexpr auto kSlotsByType = [] {
    std::array<std::array<int, 2>, kLastType + 1> slots = {};
    for (int i = 0; i < int(std::size(kSlots)); ++i) {
        const KSlot& slot = kSlots[i];
        slots[slot.mType][slot.mIsUV] = i;
        if (!IsChannel(slot.mType)) slots[slot.mType][true] = i;
    }
    slots[EType::eDiffuseTextures][true] = slots[EType::eUV][false];
    return slots;
}();

int FindSlot(int type, bool isUV)
{
    return type >= kFirstType && type <= kLastType ? kSlotsByType[type][isUV] : kNoSlot;
}

/// Calls `action` for each record of the content stream, until a call returns false.
template <class Action>
bool ForEachRecord(Action action)
{
    for (int type = kFirstType; type <= kLastType; ++type) {
        if (!action(EType(type), false) || (IsChannel(type) && !action(EType(type), true))) return false;
    }
    return true;
}

}  // namespace

KZemLayer::KZemLayer(KZemLayerContainer& owner) : mOwner(owner)
{
    static_assert(std::size(kSlots) == kSlotCount);
}

KZemLayer::~KZemLayer()
{
    Clear();
}

// Elements by type.

const KZemLayerElement* KZemLayer::GetLayerElementOfType(EType type, bool isUV) const
{
    const int slot = FindSlot(type, isUV);
    return slot == kNoSlot ? nullptr : mSlots[slot];
}

KZemLayerElement* KZemLayer::GetLayerElementOfType(EType type, bool isUV)
{
    return const_cast<KZemLayerElement*>(std::as_const(*this).GetLayerElementOfType(type, isUV));
}

KZemLayerElement* KZemLayer::CreateLayerElementOfType(EType type, bool isUV)
{
    const int slot = FindSlot(type, isUV);
    if (slot == kNoSlot) return nullptr;
    if (type != EType::eUserData) SetSlot(slot, kSlots[slot].mKind.mCreate(&mOwner));
    return mSlots[slot];
}

void KZemLayer::Store(EType type, bool isUV, KZemLayerElement* element)
{
    const int slot = FindSlot(type, isUV);
    SetSlot(slot, element);
    if (element && kSlots[slot].mTextureType) element->SetType(kSlots[slot].mTextureType);
}

void KZemLayer::SetSlot(int slot, KZemLayerElement* element)
{
    if (mOwner.mItemChanges) mOwner.mItemChanges->Count();
    KZemLayerElement** address = &mSlots[slot];
    if (element) element->mSlots.push_back(address);
    if (KZemLayerElement* previous = std::exchange(*address, element)) {
        // Search from the end, which is usually faster. A container deletes its last layer first, and the
        // slots of this layer are at the end of the element's list.
        std::vector<KZemLayerElement**>& addresses = previous->mSlots;
        addresses.erase(std::find(addresses.rbegin(), addresses.rend(), address).base() - 1);
    }
}

const KZemLayerElementTexture* KZemLayer::GetTextures(EType channel) const
{
    if (!IsChannel(channel)) return nullptr;
    return static_cast<const KZemLayerElementTexture*>(GetLayerElementOfType(channel, false));
}

KZemLayerElementTexture* KZemLayer::GetTextures(EType channel)
{
    return const_cast<KZemLayerElementTexture*>(std::as_const(*this).GetTextures(channel));
}

void KZemLayer::SetTextures(EType channel, KZemLayerElementTexture* element)
{
    if (!IsChannel(channel)) return;
    Store(channel, false, element);
    if (element) element->IncRefCount();
}

const KZemLayerElementUV* KZemLayer::GetUVs(EType channel) const
{
    if (channel == EType::eUndefined) channel = EType::eDiffuseTextures;
    if (!IsChannel(channel)) return nullptr;
    return static_cast<const KZemLayerElementUV*>(GetLayerElementOfType(channel, true));
}

KZemLayerElementUV* KZemLayer::GetUVs(EType channel)
{
    return const_cast<KZemLayerElementUV*>(std::as_const(*this).GetUVs(channel));
}

void KZemLayer::SetUVs(KZemLayerElementUV* element, EType channel)
{
    if (IsChannel(channel)) Store(channel, true, element);
}

// UVs of all channels.

int KZemLayer::GetUVSetCount() const
{
    return int(std::count_if(std::begin(kSlots), std::end(kSlots),
                             [this](const KSlot& slot) { return slot.mTextureType && GetUVs(slot.mType); }));
}

KArrayTemplate<EType> KZemLayer::GetUVSetChannels() const
{
    KArrayTemplate<EType> channels;
    for (const KSlot& slot : kSlots) {
        if (slot.mTextureType && GetUVs(slot.mType)) channels.Add(slot.mType);
    }
    return channels;
}

KArrayTemplate<const KZemLayerElementUV*> KZemLayer::GetUVSets() const
{
    const KArrayTemplate<EType> channels = GetUVSetChannels();
    KArrayTemplate<const KZemLayerElementUV*> sets;
    for (int i = 0; i < channels.GetCount(); ++i) sets.Add(GetUVs(channels[i]));
    return sets;
}

// The whole layer.

void KZemLayer::Clear()
{
    for (int i = 0; i < kSlotCount; ++i) {
        KZemLayerElement* element = mSlots[i];
        if (!element) continue;
        SetSlot(i, nullptr);
        kSlots[i].mKind.mEmpty(*element);
        element->Destroy();
    }
}

void KZemLayer::Clone(const KZemLayer& source, KZemSdkManager*)
{
    if (this == &source) return;
    const KZemMembershipHold hold;
    // Copy the elements before clearing this layer, since the two layers could share elements.
    KZemLayerElement* copies[kSlotCount] = {};
    for (int i = 0; i < kSlotCount; ++i) {
        if (source.mSlots[i]) copies[i] = kSlots[i].mKind.mCopy(&mOwner, *source.mSlots[i]);
    }
    Clear();
    for (int i = 0; i < kSlotCount; ++i) SetSlot(i, copies[i]);
}

bool KZemLayer::ContentWriteTo(KZemStream& stream) const
{
    return ForEachRecord([&](EType type, bool isUV) {
        const KZemLayerElement* element = GetLayerElementOfType(type, isUV);
        return content_stream::Write(stream, int32_t(type)) &&
               content_stream::Write(stream, uint8_t(element != nullptr)) &&
               (!element || element->ContentWriteTo(stream));
    });
}

bool KZemLayer::ContentReadFrom(const KZemStream& stream)
{
    return ForEachRecord([&](EType type, bool isUV) {
        int32_t storedType = 0;
        uint8_t isPresent = 0;
        if (!content_stream::Read(stream, storedType) || !content_stream::Read(stream, isPresent))
            return false;
        if (storedType != type || isPresent != 1) return true;
        const int slot = FindSlot(type, isUV);
        if (!mSlots[slot]) SetSlot(slot, kSlots[slot].mKind.mCreate(&mOwner));
        return mSlots[slot] && mSlots[slot]->ContentReadFrom(stream);
    });
}

int KZemLayer::MemoryUsage() const
{
    int64_t size = sizeof(*this);
    for (int type = EType::eMaterial; type <= kLastType; ++type) {
        for (const bool isUV : {false, true}) {
            if (const KZemLayerElement* element = GetLayerElementOfType(EType(type), isUV)) {
                size += element->MemorySize();
            }
        }
    }
    return int(std::min<int64_t>(size, INT_MAX));
}

std::vector<KZemTexture*> KZemLayer::ListTextures() const
{
    std::vector<KZemTexture*> textures;
    for (const KSlot& slot : kSlots) {
        const KZemLayerElementTexture* element = slot.mTextureType ? GetTextures(slot.mType) : nullptr;
        if (!element || !(element->UsesDirectArray() || element->UsesIndexArray())) continue;
        for (int i = 0; i < element->GetDirectArray().GetCount(); ++i) {
            if (KZemTexture* texture = element->GetDirectArray().GetAt(i)) textures.push_back(texture);
        }
    }
    return textures;
}

// Getters and setters for each type of element.

#define KZEM_LAYER_GETTERS(Name, Element, type, isUV)                                                        \
    Element* KZemLayer::Get##Name()                                                                          \
    {                                                                                                        \
        return static_cast<Element*>(GetLayerElementOfType(type, isUV));                                     \
    }                                                                                                        \
    const Element* KZemLayer::Get##Name() const                                                              \
    {                                                                                                        \
        return static_cast<const Element*>(GetLayerElementOfType(type, isUV));                               \
    }

#define KZEM_LAYER_SLOT(Name, Element, type)                                                                 \
    KZEM_LAYER_GETTERS(Name, Element, type, false)                                                           \
    void KZemLayer::Set##Name(Element* element)                                                              \
    {                                                                                                        \
        Store(type, false, element);                                                                         \
    }

#define KZEM_LAYER_CHANNEL(Name, type)                                                                       \
    KZEM_LAYER_SLOT(Name##Textures, KZemLayerElementTexture, type)                                           \
    KZEM_LAYER_GETTERS(Name##UV, KZemLayerElementUV, type, true)

KZEM_LAYER_SLOT(Normals, KZemLayerElementNormal, EType::eNormal)
KZEM_LAYER_SLOT(Binormals, KZemLayerElementBinormal, EType::eBinormal)
KZEM_LAYER_SLOT(Tangents, KZemLayerElementTangent, EType::eTangent)
KZEM_LAYER_SLOT(Materials, KZemLayerElementMaterial, EType::eMaterial)
KZEM_LAYER_SLOT(PolygonGroups, KZemLayerElementPolygonGroup, EType::ePolygonGroup)
KZEM_LAYER_SLOT(VertexColors, KZemLayerElementVertexColor, EType::eVertexColor)
KZEM_LAYER_SLOT(Smoothing, KZemLayerElementSmoothing, EType::eSmoothing)
KZEM_LAYER_SLOT(VertexCrease, KZemLayerElementCrease, EType::eVertexCrease)
KZEM_LAYER_SLOT(EdgeCrease, KZemLayerElementCrease, EType::eEdgeCrease)
KZEM_LAYER_SLOT(UserData, KZemLayerElementUserData, EType::eUserData)
KZEM_LAYER_SLOT(Visibility, KZemLayerElementVisibility, EType::eVisibility)

KZEM_LAYER_CHANNEL(Emissive, EType::eEmissiveTextures)
KZEM_LAYER_CHANNEL(EmissiveFactor, EType::eEmissiveFactorTextures)
KZEM_LAYER_CHANNEL(Ambient, EType::eAmbientTextures)
KZEM_LAYER_CHANNEL(AmbientFactor, EType::eAmbientFactorTextures)
KZEM_LAYER_CHANNEL(Diffuse, EType::eDiffuseTextures)
KZEM_LAYER_CHANNEL(DiffuseFactor, EType::eDiffuseFactorTextures)
KZEM_LAYER_CHANNEL(Specular, EType::eSpecularTextures)
KZEM_LAYER_CHANNEL(SpecularFactor, EType::eSpecularFactorTextures)
KZEM_LAYER_CHANNEL(Shininess, EType::eShininessTextures)
KZEM_LAYER_CHANNEL(NormalMap, EType::eNormalMapTextures)
KZEM_LAYER_CHANNEL(Bump, EType::eBumpTextures)
KZEM_LAYER_CHANNEL(Transparent, EType::eTransparentTextures)
KZEM_LAYER_CHANNEL(TransparencyFactor, EType::eTransparencyFactorTextures)
KZEM_LAYER_CHANNEL(Reflection, EType::eReflectionTextures)
KZEM_LAYER_CHANNEL(ReflectionFactor, EType::eReflectionFactorTextures)
KZEM_LAYER_CHANNEL(Displacement, EType::eDisplacementTextures)

}  // namespace zemsdk_vq_infra
