/*
 * Keeps a pixel buffer's pointer and size in step: both resizing and copying go through
 * `Allocate`, which frees the old memory first, so a failure leaves an empty block and not the old
 * pixels.
 */
#include "zemfilesdk/shading/images/pixel_block.h"

#include <cstdint>
#include <cstring>

#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {

KZemPixelBlock::KZemPixelBlock(const KZemPixelBlock& other)
{
    *this = other;
}

KZemPixelBlock& KZemPixelBlock::operator=(const KZemPixelBlock& other)
{
    if (this != &other && Allocate(other.mSize)) std::memcpy(mData, other.mData, mSize);
    return *this;
}

KZemPixelBlock::~KZemPixelBlock()
{
    Release();
}

bool KZemPixelBlock::Fit(int width, int height, int pixelSize)
{
    const int64_t pixels = int64_t(width) * height;
    const bool isPossible = width > 0 && height > 0 && pixelSize > 0 && pixels <= PTRDIFF_MAX / pixelSize;
    const size_t size = isPossible ? size_t(pixels * pixelSize) : 0;
    if (size != mSize && Allocate(size)) std::memset(mData, 0, mSize);
    return mData != nullptr;
}

void KZemPixelBlock::Release()
{
    ZemSdkFree(mData);
    mData = nullptr;
    mSize = 0;
}

size_t KZemPixelBlock::GetSizeFrom(const void* address) const
{
    // An address before the block wraps around to a huge unsigned offset, so the single comparison
    // with `mSize` rejects addresses on both sides.
    const uintptr_t offset = reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(mData);
    return offset < mSize ? mSize - offset : 0;
}

bool KZemPixelBlock::Allocate(size_t size)
{
    Release();
    if (size > 0) mData = ZemSdkMalloc(size);
    if (mData) mSize = size;
    return mData != nullptr;
}

}  // namespace zemsdk_vq_infra
