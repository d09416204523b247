#include "zemfilesdk/shading/images/tiled_image.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/shading/images/image_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemTiledImage);

KZemTiledImage::KZemTiledImage(KZemSdkManager& manager, const char* name) : KZemImage(manager, name) {}

KZemTiledImage::~KZemTiledImage() = default;

KZemObject* KZemTiledImage::Clone(KZemObject* container, ECloneType type) const
{
    return KZemCloneImage(*this, container, type);
}

void KZemTiledImage::ValidateBuffer() const
{
    // Check the size each time the image is locked. A reference clone reads its size and format from its
    // original, but isn't notified when the original changes.
    mBlock.Fit(Width.Get(), Height.Get(), GetPixelFormat().PixelSize());
}

const void* KZemTiledImage::LockRead() const
{
    ValidateBuffer();
    return mBlock.GetData();
}

void* KZemTiledImage::LockWrite()
{
    ValidateBuffer();
    return mBlock.GetData();
}

}  // namespace zemsdk_vq_infra
