// Loads and saves images as TIFF files.

#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/shading/images/channel_p.h"
#include "zemfilesdk/shading/images/image_p.h"
#include "zemfilesdk/shading/images/pixel_block.h"
#include "zemfilesdk/shading/images/tiff_file_p.h"

namespace zemsdk_vq_infra {

/// Returns the pixel format to which `Load` converts all images.
static KZemImagePixelFormat GetLoadedFormat()
{
    return {KZemImagePixelFormat::e8Bit, KZemImagePixelFormat::eRGBA};
}

KString KZemImage::ResolveFileName(const char* fileName) const
{
    return fileName ? KString(fileName) : GetUrl();
}

bool KZemImage::PopulateLoadSettings(KZemObject*, const char* fileName)
{
    return !ResolveFileName(fileName).IsEmpty();
}

bool KZemImage::PopulateSaveSettings(KZemObject*, const char* fileName)
{
    return !ResolveFileName(fileName).IsEmpty();
}

bool KZemImage::Load(const char* fileName)
{
    const KZemImagePixelFormat format = GetLoadedFormat();
    const tiff::KHandle file = tiff::Open(ResolveFileName(fileName).Buffer());
    int width = 0;
    int height = 0;
    if (!file || !tiff::GetSides(file.get(), format.PixelSize(), width, height)) return false;
    // libtiff can't convert all kinds of TIFF files to RGBA. Check this before calling `Init`, so that an
    // unsupported file doesn't change the image.
    char reason[1024] = "";
    if (!TIFFRGBAImageOK(file.get(), reason)) {
        TIFFError(TIFFFileName(file.get()), "%s", reason);
        return false;
    }

    Init(format, width, height);
    const KZemWritePixels pixels(*this);
    if (!pixels.mData || pixels.mWidth != width || pixels.mHeight != height || pixels.mFormat != format)
        return false;
    uint32_t* const raster = static_cast<uint32_t*>(pixels.mData);
    constexpr int kStopOnError = 1;
    if (!TIFFReadRGBAImageOriented(file.get(), uint32_t(width), uint32_t(height), raster, ORIENTATION_TOPLEFT,
                                   kStopOnError)) {
        return false;
    }
    // libtiff stores red in the lowest byte of each 32-bit word. On big-endian machines, this byte is the
    // last one in memory, so reverse the order of the bytes.
    if constexpr (!kIsLittleEndian) TIFFSwabArrayOfLong(raster, tmsize_t(width) * height);
    return true;
}

bool KZemImage::Save(const char* fileName) const
{
    using Format = KZemImagePixelFormat;
    const KZemReadPixels pixels(*this);
    const Format::ComponentEncoding encoding = pixels.mFormat.GetComponentEncoding();
    if (!KZemHasPixels(pixels) || encoding == Format::e32BitFloat) return false;

    const Format format(encoding,
                        pixels.mFormat.ChannelNumber() > channel::kColors ? Format::eRGBA : Format::eRGB);
    KZemPixelBlock row;
    if (!row.Fit(pixels.mWidth, 1, format.PixelSize())) return false;
    const tiff::KLayout layout = {
        pixels.mWidth,   pixels.mHeight,  format.ChannelNumber(),       8 * format.ChannelSize(),
        PHOTOMETRIC_RGB, COMPRESSION_LZW, GetLoadedFormat().PixelSize()};
    return tiff::Write(ResolveFileName(fileName).Buffer(), layout, [&](int y) {
        ImageCopy({row.GetData(), format, 0, pixels.mWidth, 1}, 0, 0, pixels, 0, y, pixels.mWidth, 1);
        return row.GetData();
    });
}

}  // namespace zemsdk_vq_infra
