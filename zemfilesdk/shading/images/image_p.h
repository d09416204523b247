#pragma once

#include <type_traits>

#include "zemfilesdk/shading/images/image.h"

namespace zemsdk_vq_infra {

inline KZemImageData KZemDescribePixels(const KZemImage& image, const void* pixels)
{
    return {const_cast<void*>(pixels), image.GetPixelFormat(), 0, image.Width.Get(), image.Height.Get()};
}

inline size_t KZemRowSize(const KZemImageData& block)
{
    return size_t(block.mWidth) * size_t(block.mFormat.PixelSize());
}

inline unsigned char* KZemPixelAt(const KZemImageData& block, int x, int y)
{
    return static_cast<unsigned char*>(block.mData) + size_t(y) * KZemRowSize(block) +
           size_t(x) * size_t(block.mFormat.PixelSize());
}

inline bool KZemHasPixels(const KZemImageData& block)
{
    return block.mData && block.mWidth > 0 && block.mHeight > 0 && block.mFormat.PixelSize() > 0;
}

/// Describes the pixels of an image, and locks them while this object exists: for reading if `Image` is
/// const, and otherwise for writing.
template <class Image>
class KZemLockedPixels : public KZemImageData {
public:
    explicit KZemLockedPixels(Image& image)
        : KZemImageData(KZemDescribePixels(image, Lock(image))), mImage(image)
    {
    }
    ~KZemLockedPixels() { Unlock(mImage); }
    KZemLockedPixels(const KZemLockedPixels&) = delete;
    KZemLockedPixels& operator=(const KZemLockedPixels&) = delete;

private:
    static const void* Lock(const KZemImage& image) { return image.LockRead(); }
    static const void* Lock(KZemImage& image) { return image.LockWrite(); }
    static void Unlock(const KZemImage& image) { image.UnlockRead(); }
    static void Unlock(KZemImage& image) { image.UnlockWrite(); }

    Image& mImage;
};

using KZemReadPixels = KZemLockedPixels<const KZemImage>;
using KZemWritePixels = KZemLockedPixels<KZemImage>;

/// Implements `Clone` for all image classes. Returns null if the clone can't be created or there is no memory
/// for its pixels.
template <class T>
T* KZemCloneImage(const T& original, KZemObject* container, KZemObject::ECloneType type)
{
    T* clone = nullptr;
    if (type == KZemObject::eReferenceClone) {
        clone = T::CreateForClone(original.GetZemSdkManager(), original.GetName(), &original);
    } else if (type == KZemObject::eDeepClone) {
        clone = T::Create(original.GetZemSdkManager(), original.GetName());
    }
    if (!clone) return nullptr;
    if (!clone->Init(&original) && !std::is_same_v<T, KZemImage> && KZemHasPixels(KZemReadPixels(original))) {
        clone->Destroy();
        return nullptr;
    }
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

}  // namespace zemsdk_vq_infra
