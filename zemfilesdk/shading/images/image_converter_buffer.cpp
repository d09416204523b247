#include "zemfilesdk/shading/images/image_converter_buffer.h"

namespace zemsdk_vq_infra {

void ImageConverterBuffer::Init(int width, int height, bool useDataBuffer, int colorSpace,
                                signed char pixelSize)
{
    if (GetData() && useDataBuffer && width == mWidth && height == mHeight && colorSpace == mColorSpace &&
        pixelSize == mPixelSize) {
        return;
    }
    mBlock.Release();
    mWidth = width;
    mHeight = height;
    mColorSpace = colorSpace;
    mPixelSize = pixelSize;
    mUseDataBuffer = useDataBuffer;
    mIsInitialized = true;
    if (useDataBuffer && (colorSpace == eColorSpaceRGB || colorSpace == eColorSpaceYCbCr))
        mBlock.Fit(width, height, pixelSize);
}

}  // namespace zemsdk_vq_infra
