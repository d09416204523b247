#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/image.h"
#include "zemfilesdk/shading/images/pixel_block.h"

namespace zemsdk_vq_infra {

/// An image that is meant to be read and written in tiles, with `ReadTile` and `WriteTile`. It stores its
/// pixels in a single block of memory, which is allocated when the image is locked for the first time.
class ZEMSDK_API KZemTiledImage : public KZemImage {
    KZEM_DECLARE_OBJECT(KZemTiledImage);

public:
    const void* LockRead() const override;
    void* LockWrite() override;

    /// Adapts the memory to the current format and size of the image. All lock functions call this function.
    /// If the number of bytes changes, all pixels become 0. Otherwise the content of the memory is kept, even
    /// if the format has changed.
    virtual void ValidateBuffer() const;

    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

private:
    size_t GetOwnSizeFrom(const void* address) const override { return mBlock.GetSizeFrom(address); }

    mutable KZemPixelBlock mBlock;
};

}  // namespace zemsdk_vq_infra
