/*
 * Creates texture elements, and reports and streams their blend mode and alpha on top of what the
 * base template handles.
 */
#include "zemfilesdk/geometry/layer_element_texture.h"

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/geometry/content_stream_p.h"
#include "zemfilesdk/property/data_type.h"

namespace zemsdk_vq_infra {

KZemLayerElementTexture* KZemLayerElementTexture::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementTexture, owner, name, DTLayerElementTexture));
}

int KZemLayerElementTexture::MemorySize() const
{
    return MemorySizeWith(sizeof(mBlendMode) + sizeof(mAlpha));
}

bool KZemLayerElementTexture::ContentWriteTo(KZemStream& stream) const
{
    using namespace content_stream;
    return KZemLayerElementTemplate::ContentWriteTo(stream) && Write(stream, mBlendMode) &&
           Write(stream, mAlpha);
}

bool KZemLayerElementTexture::ContentReadFrom(const KZemStream& stream)
{
    using namespace content_stream;
    // The order must mirror `ContentWriteTo`, because the stream is read in sequence. The first
    // read that fails ends the chain, so the members after it keep their old values.
    return KZemLayerElementTemplate::ContentReadFrom(stream) && Read(stream, mBlendMode) &&
           Read(stream, mAlpha);
}

}  // namespace zemsdk_vq_infra
