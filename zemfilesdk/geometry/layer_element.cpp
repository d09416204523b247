#include "zemfilesdk/geometry/layer_element.h"

#include "zemfilesdk/geometry/content_stream_p.h"
#include "zemfilesdk/geometry/layer_container.h"

namespace zemsdk_vq_infra {

KZemLayerElement::~KZemLayerElement()
{
    for (KZemLayerElement** slot : mSlots) *slot = nullptr;
    if (mOwner) mOwner->DisownLayerElement(this);
}

KZemLayerElement& KZemLayerElement::operator=(const KZemLayerElement& other)
{
    mMappingMode = other.mMappingMode;
    mReferenceMode = other.mReferenceMode;
    return *this;
}

bool KZemLayerElement::operator==(const KZemLayerElement& other) const
{
    return mName == other.mName && mMappingMode == other.mMappingMode &&
           mReferenceMode == other.mReferenceMode;
}

void KZemLayerElement::SetOwner(KZemLayerContainer* owner)
{
    if (mOwner) mOwner->DisownLayerElement(this);
    mOwner = owner;
    if (mOwner) mOwner->AddToLayerElementsList(this);
}

int KZemLayerElement::DecRefCount()
{
    if (mRefCount > 0) --mRefCount;
    return mRefCount;
}

void KZemLayerElement::Destroy()
{
    // If `Destruct` is going to delete the element, the destructor removes it from the owner's list. Unlike
    // `RemoveFromLayerElementsList`, this needs no memory.
    if (mOwner && mRefCount > 1) mOwner->RemoveFromLayerElementsList(this);
    Destruct();
}

void KZemLayerElement::Destruct()
{
    if (DecRefCount() == 0) delete this;
}

int KZemLayerElement::MemorySize() const
{
    return 0;
}

bool KZemLayerElement::ContentWriteTo(KZemStream& stream) const
{
    using namespace content_stream;
    return Write(stream, mMappingMode) && Write(stream, mReferenceMode) && WriteText(stream, mName);
}

bool KZemLayerElement::ContentReadFrom(const KZemStream& stream)
{
    using namespace content_stream;
    return Read(stream, mMappingMode) && Read(stream, mReferenceMode) && ReadText(stream, mName);
}

}  // namespace zemsdk_vq_infra
