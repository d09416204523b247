#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/image.h"
#include "zemfilesdk/shading/images/pixel_block.h"

namespace zemsdk_vq_infra {

/// An image that stores its pixels in a single block of memory. The memory is allocated when the image is
/// locked for the first time.
class ZEMSDK_API KZemRawImage : public KZemImage {
    KZEM_DECLARE_OBJECT(KZemRawImage);

public:
    const void* LockRead() const override;
    void* LockWrite() override;

    // Functions that lock and unlock the pixels. `ReadLock` and `WriteLock` return the address, format and
    // size of the pixels. They ignore their arguments.
    virtual const KZemImageData* ReadLock(int = 0, int = 0) const;
    virtual void ReadUnlock() const;
    virtual KZemImageData* WriteLock(int = 0, int = 0);
    virtual void WriteUnlock();

    /// Adapts the memory to the current format and size of the image. All lock functions call this function.
    /// If the number of bytes changes, all pixels become 0. Otherwise the content of the memory is kept, even
    /// if the format has changed.
    virtual void ValidateBuffer() const;

    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

private:
    size_t GetOwnSizeFrom(const void* address) const override { return mBlock.GetSizeFrom(address); }

    mutable KZemPixelBlock mBlock;
    mutable KZemImageData mDescription;
};

}  // namespace zemsdk_vq_infra
