#pragma once

#include <cstddef>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Owns the memory for the pixels of an image. Allocates it with `ZemSdkMalloc`.
class ZEMSDK_API KZemPixelBlock {
public:
    KZemPixelBlock() = default;
    /// Copies the pixels. If there isn't enough memory, the new block is empty.
    KZemPixelBlock(const KZemPixelBlock& other);
    KZemPixelBlock& operator=(const KZemPixelBlock& other);
    ~KZemPixelBlock();

    /// Provides memory for an image. `pixelSize` is the number of bytes per pixel. If the total number of
    /// bytes changes, the block gets new memory, which is filled with 0. Otherwise the block keeps its
    /// content.
    ///
    /// Returns false if an argument is below 1, or if there isn't enough memory. The block is then empty.
    bool Fit(int width, int height, int pixelSize);
    void Release();

    /// Returns the address of the first pixel, or null if the block is empty.
    void* GetData() const { return mData; }
    /// Returns the number of bytes from `address` to the end of the block, or 0 if the address is outside of
    /// the block.
    size_t GetSizeFrom(const void* address) const;

private:
    bool Allocate(size_t size);

    void* mData = nullptr;
    size_t mSize = 0;
};

}  // namespace zemsdk_vq_infra
