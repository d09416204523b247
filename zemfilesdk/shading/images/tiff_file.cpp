#include "zemfilesdk/shading/images/tiff_file_p.h"

#include "zemfilesdk/platform/files.h"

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
    // Without the tag libtiff assumes 2 x 2, and stores half of each row.
    if (layout.mPhotometric == PHOTOMETRIC_YCBCR) TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, 1, 1);
}

}  // namespace

KHandle Open(const char* fileName, const char* mode)
{
    const std::string path = platform::NativePath(fileName);
    // A pipe would never answer.
    return KHandle(platform::IsRegularFile(path) ? TIFFOpen(path.c_str(), mode) : nullptr);
}

bool GetSides(TIFF* file, int pixelSize, int& width, int& height)
{
    uint32_t columns = 0;
    uint32_t rows = 0;
    TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &columns);
    TIFFGetField(file, TIFFTAG_IMAGELENGTH, &rows);
    const uint64_t pixels = uint64_t(columns) * rows;
    if (pixels == 0 || pixels > uint64_t(INT32_MAX / pixelSize)) return false;
    width = int(columns);
    height = int(rows);
    return true;
}

bool Write(const char* fileName, const KLayout& layout, const std::function<void*(int y)>& getRow)
{
    if (!fileName || !*fileName) return false;
    return platform::ReplaceFileBy(fileName, [&](const std::string& path) {
        const KHandle file(TIFFOpen(path.c_str(), "w"));
        if (!file) return false;
        SetTags(file.get(), layout);
        for (int y = 0; y < layout.mHeight; ++y) {
            if (TIFFWriteScanline(file.get(), getRow(y), uint32_t(y), 0) < 0) {
                TIFFError("WriteFile", "failure in WriteScanline\n");
                return false;
            }
        }
        // Closing would write the last row and the directory too, but reports nothing.
        return TIFFFlush(file.get()) == 1;
    });
}

}  // namespace zemsdk_vq_infra::tiff
