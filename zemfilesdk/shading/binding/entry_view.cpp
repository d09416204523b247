#include "zemfilesdk/shading/binding/entry_view.h"

#include <cstring>
#include <string_view>

#include "zemfilesdk/geometry/layer.h"
#include "zemfilesdk/geometry/layer_container.h"
#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

namespace {

int ToInt(const KString& text)
{
    int value = 0;
    zemCopyStr(value, text);
    return value;
}

size_t GetLengthWithoutIndex(std::string_view semantic)
{
    const size_t last = semantic.find_last_not_of("0123456789");
    return last == 0 || last == std::string_view::npos ? semantic.size() : last + 1;
}

}  // namespace

KZemEntryView::KZemEntryView(KZemBindingTableEntry* entry, bool asSource, bool create)
    : mAsSource(asSource), mEntry(entry)
{
    if (create) Create();
}

KZemEntryView::~KZemEntryView() = default;

bool KZemEntryView::IsValid() const
{
    return mEntry && std::strcmp(mEntry->GetEntryType(mAsSource), EntryType()) == 0;
}

bool KZemEntryView::Create()
{
    if (mEntry) mEntry->SetEntryType(EntryType(), mAsSource);
    return mEntry != nullptr;
}

const char* KZemEntryView::EntryType() const
{
    return sEntryType;
}

void KZemEntryView::SetName(const char* name)
{
    if (IsValid()) SetNameOfAnyType(name);
}

const char* KZemEntryView::GetNameOfAnyType() const
{
    if (!mEntry) return "";
    return mAsSource ? mEntry->GetSource() : mEntry->GetDestination();
}

void KZemEntryView::SetNameOfAnyType(const char* name)
{
    if (!mEntry) return;
    if (mAsSource) {
        mEntry->SetSource(name);
    } else {
        mEntry->SetDestination(name);
    }
}

// Each constructor calls `Create` itself, because the constructor of the base class can't call `EntryType` of
// the subclass.
#define KZEM_DEFINE_ENTRY_VIEW(Class)                                                                        \
    Class::Class(KZemBindingTableEntry* entry, bool asSource, bool create) : KZemEntryView(entry, asSource)  \
    {                                                                                                        \
        if (create && !IsValid()) Create();                                                                  \
    }                                                                                                        \
    const char* Class::EntryType() const                                                                     \
    {                                                                                                        \
        return sEntryType;                                                                                   \
    }                                                                                                        \
    static_assert(true)

KZEM_DEFINE_ENTRY_VIEW(KZemPropertyEntryView);
KZEM_DEFINE_ENTRY_VIEW(KZemBindingsEntryView);
KZEM_DEFINE_ENTRY_VIEW(KZemConstantEntryView);
KZEM_DEFINE_ENTRY_VIEW(KZemOperatorEntryView);
KZEM_DEFINE_ENTRY_VIEW(KZemMentalShaderParameterView);
KZEM_DEFINE_ENTRY_VIEW(KZemLayerEntryView);
KZEM_DEFINE_ENTRY_VIEW(KZemSemanticEntryView);

void KZemLayerEntryView::SetLayerElement(int layer, KZemLayerElement::ELayerElementType type, bool isUV)
{
    SetName(KString(layer) + sDelimiter + KString(int(type)) + sDelimiter + (isUV ? "1" : "0"));
}

void KZemLayerEntryView::GetLayerElement(int& layer, KZemLayerElement::ELayerElementType& type,
                                         bool& isUV) const
{
    const KString name = GetName();
    if (name.GetTokenCount(sDelimiter) != 3) return;
    layer = ToInt(name.GetToken(0, sDelimiter));
    type = KZemLayerElement::ELayerElementType(ToInt(name.GetToken(1, sDelimiter)));
    isUV = ToInt(name.GetToken(2, sDelimiter)) != 0;
}

KZemLayerElement* KZemLayerEntryView::GetLayerElement(KZemLayerContainer* container) const
{
    if (!container || !IsValid()) return nullptr;
    int index = 0;
    KZemLayerElement::ELayerElementType type = KZemLayerElement::eUndefined;
    bool isUV = false;
    GetLayerElement(index, type, isUV);
    KZemLayer* layer = container->GetLayer(index);
    return layer ? layer->GetLayerElementOfType(type, isUV) : nullptr;
}

KString KZemSemanticEntryView::GetSemantic(bool withIndex) const
{
    const char* name = GetNameOfAnyType();
    return withIndex ? KString(name) : KString(name, GetLengthWithoutIndex(name));
}

int KZemSemanticEntryView::GetIndex() const
{
    const char* name = GetNameOfAnyType();
    return ToInt(name + GetLengthWithoutIndex(name));
}

}  // namespace zemsdk_vq_infra
