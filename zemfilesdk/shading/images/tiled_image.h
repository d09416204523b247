#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/image.h"
#include "zemfilesdk/shading/images/pixel_block.h"

namespace zemsdk_vq_infra {

/// An image that is read and written tile by tile. Its pixels lie in one block, from the first lock on.
class ZEMSDK_API KZemTiledImage : public KZemImage {
    KZEM_DECLARE_OBJECT(KZemTiledImage);

public:
    const void* LockRead() const override;
    void* LockWrite() override;

    /// Fits the block to the properties, as every lock does. Its bytes stay while their number stays, even in
    /// another format; a new block is all 0.
    virtual void ValidateBuffer() const;

    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

private:
    size_t GetOwnSizeFrom(const void* address) const override { return mBlock.GetSizeFrom(address); }

    mutable KZemPixelBlock mBlock;
};

}  // namespace zemsdk_vq_infra
