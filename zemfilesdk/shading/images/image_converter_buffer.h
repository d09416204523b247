#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/pixel_block.h"

namespace zemsdk_vq_infra {

/// A picture on its way between a host's own format and TIFF: its pixels, top row first and without padding,
/// and the file that it came from. A copy has pixels of its own.
class ZEMSDK_API ImageConverterBuffer {
public:
    enum EColorSpace : int { eColorSpaceRGB = 0, eColorSpaceYCbCr = 1 };

    /// With `useDataBuffer` the buffer gets a block for the pixels; a second call with the same arguments
    /// keeps it. Without, it only tells that a converter has dealt with the file itself.
    void Init(int width, int height, bool useDataBuffer, int colorSpace, signed char pixelSize);

    /// False before `Init`, and when a block is wanted but there is none: for a size below 1, an unknown
    /// colour space or a lack of memory.
    bool IsValid() const { return mIsInitialized && (!mUseDataBuffer || GetData()); }
    bool UseDataBuffer() const { return mUseDataBuffer; }

    int GetWidth() const { return mWidth; }
    int GetHeight() const { return mHeight; }
    int GetColorSpace() const { return mColorSpace; }
    /// In bytes.
    signed char GetPixelSize() const { return mPixelSize; }
    signed char* GetData() const { return static_cast<signed char*>(mBlock.GetData()); }

    /// False once the file has been converted.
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
