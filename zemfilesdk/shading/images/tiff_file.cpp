#include "zemfilesdk/shading/images/tiff_file_p.h"

#include "zemfilesdk/base/size_limits_p.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/tiff.h"

namespace zemsdk_vq_infra::tiff {

namespace {

constexpr double kDotsPerInch = 72.0;
constexpr int kSamplesWithAlpha = 4;

void SetTags(TIFF* file, const KLayout& layout)
{
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, uint32_t(layout.mWidth));
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, uint32_t(layout.mHeight));
    TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, layout.mSamples);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, layout.mBitsPerSample);
    TIFFSetField(file, TIFFTAG_COMPRESSION, layout.mCompression);
    TIFFSetField(file, TIFFTAG_PHOTOMETRIC, layout.mPhotometric);
    TIFFSetField(file, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, uint32_t(1));
    TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(file, TIFFTAG_XRESOLUTION, kDotsPerInch);
    TIFFSetField(file, TIFFTAG_YRESOLUTION, kDotsPerInch);
    TIFFSetField(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    TIFFSetField(file, TIFFTAG_SUBFILETYPE, uint32_t(0));
    if (layout.mSamples == kSamplesWithAlpha) {
        const uint16_t extra = EXTRASAMPLE_ASSOCALPHA;
        TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &extra);
    }
    // Without this tag, libtiff would assume that blocks of 2 x 2 pixels share their Cb and Cr values, and
    // would store only half of each row.
    if (layout.mPhotometric == PHOTOMETRIC_YCBCR) TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, 1, 1);
}

/// Returns an upper limit for the compression ratio: the number of bytes in memory for each byte in the file.
uint64_t GetMaxGrowth(TIFF* file)
{
    uint16_t compression = COMPRESSION_NONE;
    TIFFGetFieldDefaulted(file, TIFFTAG_COMPRESSION, &compression);
    switch (compression) {
        case COMPRESSION_NONE:
            return 1;
        case COMPRESSION_LZW:
        case COMPRESSION_DEFLATE:
        case COMPRESSION_ADOBE_DEFLATE:
        case COMPRESSION_PACKBITS:
        case COMPRESSION_JPEG:
            // Of these methods, LZW has the highest ratio: one byte can expand to 1,362 bytes.
            return 2048;
        default:
            // The other methods include fax formats, which can store a white row in a single bit.
            return 65536;
    }
}

/// Whether the file is large enough to contain an image with this number of rows. If it isn't, the file is
/// damaged, and allocating memory for the image would be pointless.
bool CanHold(TIFF* file, uint32_t rows)
{
    uint16_t planes = 1;
    uint16_t arrangement = PLANARCONFIG_CONTIG;
    TIFFGetFieldDefaulted(file, TIFFTAG_PLANARCONFIG, &arrangement);
    if (arrangement == PLANARCONFIG_SEPARATE) TIFFGetFieldDefaulted(file, TIFFTAG_SAMPLESPERPIXEL, &planes);
    const uint64_t size = TIFFGetSizeProc(file)(TIFFClientdata(file));
    const uint64_t rowSize = TIFFScanlineSize64(file) * planes;
    return rowSize <= size * GetMaxGrowth(file) / rows;
}

bool IsTooLarge(int64_t width, int64_t height, int pixelSize)
{
    return width > 0 && pixelSize > 0 && height > gZemSizeLimits.image / pixelSize / width;
}

}  // namespace

KHandle Open(const char* fileName, const char* mode)
{
    const std::string path = platform::NativePath(fileName);
    // Open only regular files: reading a pipe could block forever.
    return KHandle(platform::IsRegularFile(path) ? platform::OpenTiff(path, mode) : nullptr);
}

bool GetSides(TIFF* file, int pixelSize, int& width, int& height)
{
    uint32_t columns = 0;
    uint32_t rows = 0;
    TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &columns);
    TIFFGetField(file, TIFFTAG_IMAGELENGTH, &rows);
    if (columns == 0 || rows == 0 || IsTooLarge(columns, rows, pixelSize) || !CanHold(file, rows))
        return false;
    width = int(columns);
    height = int(rows);
    return true;
}

bool Write(const char* fileName, const KLayout& layout, const std::function<void*(int y)>& getRow)
{
    if (!fileName || !*fileName) return false;
    if (IsTooLarge(layout.mWidth, layout.mHeight, layout.mReadSize)) {
        TIFFError("WriteFile", "the image is too large\n");
        return false;
    }
    return platform::ReplaceFileBy(fileName, [&](const std::string& path) {
        const KHandle file(platform::OpenTiff(path, "w"));
        if (!file) return false;
        SetTags(file.get(), layout);
        for (int y = 0; y < layout.mHeight; ++y) {
            if (TIFFWriteScanline(file.get(), getRow(y), uint32_t(y), 0) < 0) {
                TIFFError("WriteFile", "failure in WriteScanline\n");
                return false;
            }
        }
        // `TIFFClose` would also write the remaining data, but it doesn't report errors.
        return TIFFFlush(file.get()) == 1;
    });
}

}  // namespace zemsdk_vq_infra::tiff
