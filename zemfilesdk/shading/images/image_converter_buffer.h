#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/pixel_block.h"

namespace zemsdk_vq_infra {

/// Contains an image while a `KZemImageConverter` converts it between the host's format and TIFF.
///
/// The rows of pixels are stored from top to bottom, without padding. Copying a buffer also copies the
/// pixels.
class ZEMSDK_API ImageConverterBuffer {
public:
    enum EColorSpace : int { eColorSpaceRGB = 0, eColorSpaceYCbCr = 1 };

    /// Sets the size and the color space of the image. `pixelSize` is the number of bytes per pixel.
    ///
    /// If `useDataBuffer` is true, the buffer allocates memory for the pixels, and sets them to 0. Calling
    /// `Init` again with the same arguments keeps the pixels. If `useDataBuffer` is false, the buffer
    /// contains no pixels. This is for converter functions that write the converted image to a file
    /// themselves.
    void Init(int width, int height, bool useDataBuffer, int colorSpace, signed char pixelSize);

    /// Whether the buffer can be used. Returns false until `Init` is called, and if the buffer should have
    /// pixels but couldn't allocate them. This happens if the width, the height or the pixel size is below 1,
    /// if the color space is unknown, or if there isn't enough memory.
    bool IsValid() const { return mIsInitialized && (!mUseDataBuffer || GetData()); }
    bool UseDataBuffer() const { return mUseDataBuffer; }

    int GetWidth() const { return mWidth; }
    int GetHeight() const { return mHeight; }
    int GetColorSpace() const { return mColorSpace; }
    /// Returns the number of bytes per pixel.
    signed char GetPixelSize() const { return mPixelSize; }
    signed char* GetData() const { return static_cast<signed char*>(mBlock.GetData()); }

    /// Whether the image is embedded in its original format. If a converter function sets this to false, the
    /// image is converted back when the scene is read.
    bool GetOriginalFormat() const { return mOriginalFormat; }
    void SetOriginalFormat(bool isOriginal) { mOriginalFormat = isOriginal; }
    KString GetOriginalFileName() const { return mOriginalFileName; }
    void SetOriginalFileName(const char* fileName) { mOriginalFileName = fileName; }

private:
    int mWidth = 0;
    int mHeight = 0;
    int mColorSpace = eColorSpaceRGB;
    signed char mPixelSize = 3;
    KZemPixelBlock mBlock;
    bool mOriginalFormat = true;
    KString mOriginalFileName;
    bool mIsInitialized = false;
    bool mUseDataBuffer = false;
};

}  // namespace zemsdk_vq_infra
