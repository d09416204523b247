#include "zemfilesdk/shading/materials/layered_texture.h"

#include <algorithm>

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemLayeredTexture);

KZemLayeredTexture::KZemLayeredTexture(KZemSdkManager& manager, const char* name) : KZemTexture(manager, name)
{
}

KZemLayeredTexture::~KZemLayeredTexture() = default;

bool KZemLayeredTexture::ConstructProperties(bool forceSet)
{
    KZemTexture::ConstructProperties(forceSet);
    return true;
}

KZemObject* KZemLayeredTexture::Clone(KZemObject* container, ECloneType type) const
{
    KZemLayeredTexture* clone = KZemObjectBinding<KZemLayeredTexture>::Clone(*this, container, type);
    if (clone) clone->mBlendModes = mBlendModes;
    return clone;
}

KZemLayeredTexture& KZemLayeredTexture::operator=(const KZemLayeredTexture& other)
{
    KZemTexture::operator=(other);
    return *this;
}

bool KZemLayeredTexture::operator==(const KZemLayeredTexture& other) const
{
    const kZemClassId& inputs = KZemTexture::ClassId;
    const int count = GetSrcObjectCount(inputs);
    if (count != other.GetSrcObjectCount(inputs)) return false;
    if (count > mBlendModes.GetCount() || count > other.mBlendModes.GetCount()) return false;
    for (int i = 0; i < count; ++i) {
        if (GetSrcObject(inputs, i) != other.GetSrcObject(inputs, i)) return false;
        if (mBlendModes[i] != other.mBlendModes[i]) return false;
    }
    return true;
}

bool KZemLayeredTexture::GetTextureBlendMode(int index, EBlendMode& mode) const
{
    if (index < 0 || index >= mBlendModes.GetCount()) return false;
    mode = mBlendModes[index];
    return true;
}

bool KZemLayeredTexture::SetTextureBlendMode(int index, EBlendMode mode)
{
    if (index < 0 || index >= mBlendModes.GetCount() || mode < 0) return false;
    mBlendModes[index] = mode;
    return true;
}

bool KZemLayeredTexture::RemoveInputData(int index)
{
    const int count = mBlendModes.GetCount();
    if (index >= 0 && count > 0) mBlendModes.RemoveAt(std::min(index, count - 1));
    return true;
}

bool KZemLayeredTexture::ConnecNotify(const KZemConnectEvent& event)
{
    const bool agrees = KZemObject::ConnecNotify(event);
    if (event.GetDst() != GetRootProperty() || !event.GetSrc().IsRoot()) return agrees;
    const KZemTexture* input = KZemCheckedCast<KZemTexture>(event.GetSrc().GetZemObject());
    if (!input || input == this) return agrees;

    const kZemClassId& inputs = KZemTexture::ClassId;
    if (event.GetType() == eZemConnectAfter && event.GetDirection() == eZemConnectDirectionSrc) {
        if (mBlendModes.GetCount() < GetSrcObjectCount(inputs)) mBlendModes.Add(eTranslucent);
    } else if (event.GetType() == eZemDisconnectBefore) {
        // Don't check the direction of the event. The layered texture can disconnect the input, but the input
        // can also disconnect itself, for example when it is destroyed.
        int index = GetSrcObjectCount(inputs) - 1;
        while (index >= 0 && GetSrcObject(inputs, index) != input) --index;
        if (index < mBlendModes.GetCount()) RemoveInputData(index);
    }
    return agrees;
}

}  // namespace zemsdk_vq_infra
