#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/image.h"
#include "zemfilesdk/shading/images/pixel_block.h"

namespace zemsdk_vq_infra {

/// An image whose pixels lie in one block, from the first lock on.
class ZEMSDK_API KZemRawImage : public KZemImage {
    KZEM_DECLARE_OBJECT(KZemRawImage);

public:
    const void* LockRead() const override;
    void* LockWrite() override;

    // Locks that give the block with its description. The arguments are not used.
    virtual const KZemImageData* ReadLock(int = 0, int = 0) const;
    virtual void ReadUnlock() const;
    virtual KZemImageData* WriteLock(int = 0, int = 0);
    virtual void WriteUnlock();

    /// Fits the block to the properties, as every lock does. Its bytes stay while their number stays, even in
    /// another format; a new block is all 0.
    virtual void ValidateBuffer() const;

    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

private:
    size_t GetOwnSizeFrom(const void* address) const override { return mBlock.GetSizeFrom(address); }

    mutable KZemPixelBlock mBlock;
    mutable KZemImageData mDescription;
};

}  // namespace zemsdk_vq_infra
