#pragma once

#include <cstddef>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Owns the bytes of a picture, which come from the library's memory hooks.
class ZEMSDK_API KZemPixelBlock {
public:
    KZemPixelBlock() = default;
    /// A copy has bytes of its own; none when there is no memory for them.
    KZemPixelBlock(const KZemPixelBlock& other);
    KZemPixelBlock& operator=(const KZemPixelBlock& other);
    ~KZemPixelBlock();

    /// Keeps the bytes when their number stays, and else takes new ones, all 0. A factor below 1 or a lack of
    /// memory leaves no block, and gives false.
    bool Fit(int width, int height, int pixelSize);
    void Release();

    /// Null when there is no block.
    void* GetData() const { return mData; }
    /// The number of bytes from there to the end; 0 for an address outside of the block.
    size_t GetSizeFrom(const void* address) const;

private:
    bool Allocate(size_t size);

    void* mData = nullptr;
    size_t mSize = 0;
};

}  // namespace zemsdk_vq_infra
