/*
 * Implements an image that describes its size and pixel format in properties, and copies
 * rectangles of pixels between images and plain memory blocks. All tile functions and `Init`
 * overloads that take pixels end in the one `ImageCopy` that works on two blocks, which checks,
 * clips, converts and moves the data. This base class has no pixel memory: its lock functions
 * return null, and derived classes override them. Code that fills an image sets the size and
 * format first, then writes the pixels.
 */
#include "zemfilesdk/shading/images/image.h"

#include <algorithm>
#include <cstring>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"
#include "zemfilesdk/shading/images/image_p.h"
#include "zemfilesdk/shading/images/pixel_block.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemImage);

namespace {

// Checks only the first pixel of a rectangle, because `ImageCopy` clips the rest. In a block 4
// pixels wide, x = 3 is accepted and x = 4 isn't.
bool HasPixelAt(const KZemImageData& block, int x, int y)
{
    return KZemHasPixels(block) && x >= 0 && y >= 0 && x < block.mWidth && y < block.mHeight;
}

}  // namespace

KZemImage::KZemImage(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemImage::~KZemImage() = default;

// The table is built on the first call, shared by all images and not deleted, so it remains valid
// while static objects are destroyed. By default, an image has 0 x 0 pixels in 8-bit RGBA.
bool KZemImage::ConstructProperties(bool forceSet)
{
    // clang-format off
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemImage::Width>, "Width", DTInteger, 0},
        {KZemMember<&KZemImage::Height>, "Height", DTInteger, 0},
        {KZemMember<&KZemImage::ComponentEncoding>, "ComponentEncoding", DTEnum, KZemImagePixelFormat::e8Bit,
         {}, {}, {"8bit", "16bit", "32bitfloat"}},
        {KZemMember<&KZemImage::PixelEncoding>, "PixelEncoding", DTEnum, KZemImagePixelFormat::eRGBA,
         {}, {}, {"RGB", "RGBA", "BGR", "BGRA"}},
        {KZemMember<&KZemImage::Url>, "Url", DTUri, zemURI("")},
    };
    // clang-format on
    KZemObject::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemImage::Clone(KZemObject* container, ECloneType type) const
{
    return KZemCloneImage(*this, container, type);
}

KZemImagePixelFormat KZemImage::GetPixelFormat() const
{
    // Built from the properties on each call, so a change to either property takes effect at once.
    return {ComponentEncoding.Get(), PixelEncoding.Get()};
}

// Changes only the four properties. It doesn't touch pixels and doesn't check the size.
bool KZemImage::Init(const KZemImagePixelFormat& format, int width, int height)
{
    Width.Set(width);
    Height.Set(height);
    ComponentEncoding.Set(format.GetComponentEncoding());
    PixelEncoding.Set(format.GetPixelEncoding());
    return true;
}

bool KZemImage::Init(const KZemImageData& source)
{
    KZemImageData pixels = source;
    // `WriteTile` locks this image, which can free its old pixels. So copy them first if `source` refers to
    // them.
    KZemPixelBlock aside;
    if (const size_t available = GetOwnSizeFrom(pixels.mData); available > 0 && KZemHasPixels(pixels)) {
        // Rejects a block that claims more rows than remain in this image's memory. With 100 bytes
        // available and rows of 32 bytes, 100 / 32 gives 3, so a height of 4 fails. Dividing
        // avoids the overflow that a multiplication could cause. Both failures return before the
        // properties change.
        if (size_t(pixels.mHeight) > available / KZemRowSize(pixels)) return false;
        if (!aside.Fit(pixels.mWidth, pixels.mHeight, pixels.mFormat.PixelSize())) return false;
        // `memcpy` returns its destination, so `pixels` now refers to the copy. `aside` is
        // declared outside this block because the copy must last until `WriteTile` is done.
        pixels.mData =
            std::memcpy(aside.GetData(), pixels.mData, KZemRowSize(pixels) * size_t(pixels.mHeight));
    }
    // Must precede `WriteTile`, because `ImageCopy` clips to the size of the destination and
    // converts to its format.
    Init(pixels.mFormat, pixels.mWidth, pixels.mHeight);
    return WriteTile(0, 0, pixels, 0, 0, pixels.mWidth, pixels.mHeight);
}

bool KZemImage::Init(const KZemImage* source)
{
    return source && Init(KZemReadPixels(*source));
}

// Zero tells `Init` that the pointer isn't in this image's own memory, so no copy is put aside.
// `Init` takes a positive result as the number of bytes from the pointer to the end of that
// memory.
size_t KZemImage::GetOwnSizeFrom(const void*) const
{
    return 0;
}

const void* KZemImage::LockRead() const
{
    return nullptr;
}

void KZemImage::UnlockRead() const {}

void* KZemImage::LockWrite()
{
    return nullptr;
}

void KZemImage::UnlockWrite() {}

bool KZemImage::ImageCopy(const KZemImageData& destination, int dstX, int dstY, const KZemImageData& source,
                          int srcX, int srcY, int width, int height)
{
    // A start outside either block is an error. A rectangle that merely extends too far is
    // shortened below.
    if (!HasPixelAt(destination, dstX, dstY) || !HasPixelAt(source, srcX, srcY)) return false;
    // For a width of 32 at dstX = 90 in a destination 100 pixels wide, and a source with 64 pixels
    // left, this gives min(32, 10, 64) = 10.
    width = std::min({width, destination.mWidth - dstX, source.mWidth - srcX});
    height = std::min({height, destination.mHeight - dstY, source.mHeight - srcY});
    // Both blocks have at least one pixel left here, so this happens only if the caller asked for
    // an empty rectangle. That counts as success.
    if (width < 1 || height < 1) return true;

    unsigned char* const to = KZemPixelAt(destination, dstX, dstY);
    const unsigned char* const from = KZemPixelAt(source, srcX, srcY);
    const size_t toStep = KZemRowSize(destination);
    const size_t fromStep = KZemRowSize(source);
    const size_t rows = size_t(height);
    const size_t rowSize = size_t(width) * size_t(source.mFormat.PixelSize());
    if (destination.mFormat != source.mFormat) {
        // Converts one row at a time, because the two blocks can have different row sizes and the
        // rectangle can be narrower than either.
        for (size_t row = 0; row < rows; ++row) {
            destination.mFormat.ConvertData(from + row * fromStep, source.mFormat, width, 1,
                                            to + row * toStep);
        }
    } else if (rowSize == toStep && rowSize == fromStep) {
        // The rectangle fills complete rows in both blocks, so its bytes are contiguous and one
        // call moves them all.
        std::memmove(to, from, rowSize * rows);
    } else {
        // The rectangles can overlap in the same image. If the pixels move down, start with the last row, so
        // that no row is overwritten before it is copied.
        const bool lastFirst = destination.mData == source.mData && dstY > srcY;
        for (size_t i = 0; i < rows; ++i) {
            // With 3 rows that move down by one, the order is 2, 1, 0. Starting with row 0 would
            // overwrite row 1 before it is read.
            const size_t row = lastFirst ? rows - 1 - i : i;
            // `memmove` rather than `memcpy`, because a row can overlap itself if the pixels move
            // sideways within the same image.
            std::memmove(to + row * toStep, from + row * fromStep, rowSize);
        }
    }
    return true;
}

bool KZemImage::ImageCopy(const KZemImageData& destination, int dstX, int dstY, const KZemImage* source,
                          int srcX, int srcY, int width, int height)
{
    // The `KZemReadPixels` temporary lives until the end of this statement, and thus until the
    // copy is finished.
    return source && ImageCopy(destination, dstX, dstY, KZemReadPixels(*source), srcX, srcY, width, height);
}

bool KZemImage::ImageCopy(KZemImage* destination, int dstX, int dstY, const KZemImageData& source, int srcX,
                          int srcY, int width, int height)
{
    return destination &&
           ImageCopy(KZemWritePixels(*destination), dstX, dstY, source, srcX, srcY, width, height);
}

bool KZemImage::ImageCopy(KZemImage* destination, int dstX, int dstY, const KZemImage* source, int srcX,
                          int srcY, int width, int height)
{
    // Selects the overload with a block as destination and an image as source. So the destination
    // is opened for writing before that overload tests `source` for null and opens it for reading.
    return destination &&
           ImageCopy(KZemWritePixels(*destination), dstX, dstY, source, srcX, srcY, width, height);
}

bool KZemImage::ReadTile(const KZemImageData& destination, int dstX, int dstY, int srcX, int srcY, int width,
                         int height) const
{
    return ImageCopy(destination, dstX, dstY, this, srcX, srcY, width, height);
}

bool KZemImage::ReadTile(KZemImage* destination, int dstX, int dstY, int srcX, int srcY, int width,
                         int height) const
{
    return ImageCopy(destination, dstX, dstY, this, srcX, srcY, width, height);
}

bool KZemImage::WriteTile(int dstX, int dstY, const KZemImageData& source, int srcX, int srcY, int width,
                          int height)
{
    return ImageCopy(this, dstX, dstY, source, srcX, srcY, width, height);
}

bool KZemImage::WriteTile(int dstX, int dstY, const KZemImage* source, int srcX, int srcY, int width,
                          int height)
{
    return ImageCopy(this, dstX, dstY, source, srcX, srcY, width, height);
}

}  // namespace zemsdk_vq_infra
