#include "zemfilesdk/shading/images/raw_image.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/shading/images/image_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemRawImage);

KZemRawImage::KZemRawImage(KZemSdkManager& manager, const char* name) : KZemImage(manager, name) {}

KZemRawImage::~KZemRawImage() = default;

KZemObject* KZemRawImage::Clone(KZemObject* container, ECloneType type) const
{
    return KZemCloneImage(*this, container, type);
}

void KZemRawImage::ValidateBuffer() const
{
    // Check the size each time the image is locked. A reference clone reads its size and format from its
    // original, but isn't notified when the original changes.
    mBlock.Fit(Width.Get(), Height.Get(), GetPixelFormat().PixelSize());
}

const void* KZemRawImage::LockRead() const
{
    ValidateBuffer();
    return mBlock.GetData();
}

void* KZemRawImage::LockWrite()
{
    ValidateBuffer();
    return mBlock.GetData();
}

const KZemImageData* KZemRawImage::ReadLock(int, int) const
{
    ValidateBuffer();
    mDescription = KZemDescribePixels(*this, mBlock.GetData());
    return &mDescription;
}

void KZemRawImage::ReadUnlock() const {}

KZemImageData* KZemRawImage::WriteLock(int, int)
{
    ValidateBuffer();
    mDescription = KZemDescribePixels(*this, mBlock.GetData());
    return &mDescription;
}

void KZemRawImage::WriteUnlock() {}

}  // namespace zemsdk_vq_infra
