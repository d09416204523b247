#include "zemfilesdk/shading/images/tiff_media.h"

#include <algorithm>
#include <climits>

#include "zemfilesdk/base/file.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/shading/images/tiff_file_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kBitsPerSample = 8;
/// The official code of deflate compression. The constant `COMPRESSION_DEFLATE` of libtiff is an older code,
/// which some programs don't support.
constexpr int kDeflate = 8;
constexpr int kYCbCrSamples = 3;
/// The number of bytes for two adjacent pixels that share their Cb and Cr values. They are stored as Y, Y,
/// Cb, Cr.
constexpr int kPairSize = 4;

struct KStoredImage {
    int mWidth = 0;
    int mHeight = 0;
    int mRowsPerStrip = 0;
    int mSamples = 0;
    int mColorSpace = ImageConverterBuffer::eColorSpaceRGB;
    bool mIsInPairs = false;
};

template <class T>
T GetTag(TIFF* file, uint32_t tag)
{
    T value = 0;
    TIFFGetFieldDefaulted(file, tag, &value);
    return value;
}

/// Reads the size and the format of the image. Returns false if `ReadFromTif` doesn't support the file.
bool ReadTags(TIFF* file, KStoredImage& picture)
{
    const int photometric = GetTag<uint16_t>(file, TIFFTAG_PHOTOMETRIC);
    const bool isYCbCr = photometric == PHOTOMETRIC_YCBCR;
    if (!isYCbCr && photometric != PHOTOMETRIC_RGB) return false;
    if (TIFFIsTiled(file) || GetTag<uint16_t>(file, TIFFTAG_BITSPERSAMPLE) != kBitsPerSample ||
        GetTag<uint16_t>(file, TIFFTAG_PLANARCONFIG) != PLANARCONFIG_CONTIG) {
        return false;
    }
    picture.mSamples = GetTag<uint16_t>(file, TIFFTAG_SAMPLESPERPIXEL);
    if (picture.mSamples < 1 || picture.mSamples > SCHAR_MAX) return false;

    uint16_t horizontal = 1;
    uint16_t vertical = 1;
    // If the tag is missing, assume that each pixel has its own Cb and Cr values. libtiff would assume that
    // blocks of 2 x 2 pixels share them, and would compute wrong sizes.
    if (!TIFFGetField(file, TIFFTAG_YCBCRSUBSAMPLING, &horizontal, &vertical) && isYCbCr) {
        TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, 1, 1);
    }
    if (horizontal > 2 || vertical != 1) return false;
    if (isYCbCr) {
        if (horizontal == 0 || picture.mSamples != kYCbCrSamples) return false;
        picture.mColorSpace = ImageConverterBuffer::eColorSpaceYCbCr;
        picture.mIsInPairs = horizontal == 2;
    }

    if (!tiff::GetSides(file, picture.mSamples, picture.mWidth, picture.mHeight)) return false;
    picture.mRowsPerStrip =
        int(std::min(GetTag<uint32_t>(file, TIFFTAG_ROWSPERSTRIP), uint32_t(picture.mHeight)));
    return picture.mRowsPerStrip > 0;
}

void ExpandPairs(const signed char* pairs, int width, signed char* pixels)
{
    for (size_t x = 0; x < size_t(width); ++x) {
        const signed char* pair = pairs + x / 2 * kPairSize;
        *pixels++ = pair[x % 2];
        *pixels++ = pair[2];
        *pixels++ = pair[3];
    }
}

bool ReadStrips(TIFF* file, const KStoredImage& picture, signed char* pixels)
{
    const int pairsPerRow = (picture.mWidth + 1) / 2;
    const tmsize_t rowSize = tmsize_t(picture.mWidth) * picture.mSamples;
    const tmsize_t storedRowSize = picture.mIsInPairs ? tmsize_t(pairsPerRow) * kPairSize : rowSize;
    KZemPixelBlock pairs;
    if (picture.mIsInPairs && !pairs.Fit(pairsPerRow, picture.mRowsPerStrip, kPairSize)) return false;

    uint32_t strip = 0;
    for (int rowsLeft = picture.mHeight; rowsLeft > 0; rowsLeft -= picture.mRowsPerStrip) {
        const int rows = std::min(rowsLeft, picture.mRowsPerStrip);
        signed char* const stored = picture.mIsInPairs ? static_cast<signed char*>(pairs.GetData()) : pixels;
        if (TIFFReadEncodedStrip(file, strip++, stored, rows * storedRowSize) != rows * storedRowSize)
            return false;
        for (int row = 0; picture.mIsInPairs && row < rows; ++row) {
            ExpandPairs(stored + row * storedRowSize, picture.mWidth, pixels + row * rowSize);
        }
        pixels += rows * rowSize;
    }
    return true;
}

}  // namespace

bool ReadFromTif(const char* fileName, ImageConverterBuffer& buffer, bool removeFile)
{
    // The "c" in the mode prevents libtiff from splitting large strips while it opens the file. It would
    // calculate the sizes of the new strips from the color subsampling, which can be wrong until `ReadTags`
    // corrects it.
    tiff::KHandle file = tiff::Open(fileName, "rc");
    KStoredImage picture;
    if (!file || !ReadTags(file.get(), picture)) return false;
    const auto pixelSize = static_cast<signed char>(picture.mSamples);
    buffer.Init(picture.mWidth, picture.mHeight, true, picture.mColorSpace, pixelSize);
    if (!buffer.GetData()) return false;
    if (!ReadStrips(file.get(), picture, buffer.GetData())) {
        buffer.Init(0, 0, true, picture.mColorSpace, pixelSize);
        return false;
    }
    file.reset();
    if (removeFile) KFile::Remove(fileName);
    return true;
}

bool WriteToTif(const char* fileName, bool compress, const ImageConverterBuffer& buffer)
{
    if (buffer.GetHeight() != 0 && !buffer.GetData()) return false;
    const bool isYCbCr = buffer.GetColorSpace() == ImageConverterBuffer::eColorSpaceYCbCr;
    // A YCbCr image must have 3 samples per pixel. libtiff would write an image with fewer or more samples,
    // but couldn't open the file again.
    if (isYCbCr && buffer.GetPixelSize() != kYCbCrSamples) return false;
    const tiff::KLayout layout = {buffer.GetWidth(),
                                  buffer.GetHeight(),
                                  buffer.GetPixelSize(),
                                  kBitsPerSample,
                                  isYCbCr ? PHOTOMETRIC_YCBCR : PHOTOMETRIC_RGB,
                                  compress ? kDeflate : COMPRESSION_NONE,
                                  buffer.GetPixelSize()};
    return tiff::Write(fileName, layout, [&](int y) {
        return buffer.GetData() + int64_t(y) * layout.mWidth * layout.mSamples;
    });
}

bool IsCompressedTif(const char* fileName)
{
    const KString extension = ExtractFileExtension(fileName).Upper();
    if (extension != "TIF" && extension != "TIFF") return false;
    const tiff::KHandle file = tiff::Open(fileName);
    return file && GetTag<uint16_t>(file.get(), TIFFTAG_COMPRESSION) != COMPRESSION_NONE;
}

}  // namespace zemsdk_vq_infra
