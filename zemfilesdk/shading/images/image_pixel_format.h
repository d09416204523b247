#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Describes how pixels are stored in memory: the type of their channels, and the order of the channels.
/// There is no padding between pixels or rows.
class ZEMSDK_API KZemImagePixelFormat {
public:
    /// The type of a channel. Full intensity is 255 for `e8Bit`, 65535 for `e16Bit`, and 1.0 for
    /// `e32BitFloat`. Values of several bytes have the byte order of the machine.
    enum ComponentEncoding : int { e8Bit = 0, e16Bit = 1, e32BitFloat = 2 };

    /// The order of the channels in memory, starting with the lowest address.
    enum PixelEncoding : int { eRGB = 0, eRGBA = 1, eBGR = 2, eBGRA = 3 };

    KZemImagePixelFormat() = default;
    KZemImagePixelFormat(ComponentEncoding component, PixelEncoding pixel)
        : mComponent(component), mPixel(pixel)
    {
    }

    ComponentEncoding GetComponentEncoding() const { return mComponent; }
    void SetComponentEncoding(ComponentEncoding encoding) { mComponent = encoding; }
    PixelEncoding GetPixelEncoding() const { return mPixel; }
    void SetPixelEncoding(PixelEncoding encoding) { mPixel = encoding; }

    /// Returns the number of channels, or 0 if the pixel encoding is unknown.
    int ChannelNumber() const;
    /// Returns the size of a channel in bytes, or 0 if the component encoding is unknown.
    int ChannelSize() const;
    /// Returns the size of a pixel in bytes, or 0 if the pixel encoding or the component encoding is unknown.
    int PixelSize() const { return ChannelNumber() * ChannelSize(); }

    bool operator==(const KZemImagePixelFormat& other) const
    {
        return mComponent == other.mComponent && mPixel == other.mPixel;
    }
    bool operator!=(const KZemImagePixelFormat& other) const { return !(*this == other); }

    /// Converts pixels from `sourceFormat` to this format. If the source has no alpha channel, alpha becomes
    /// 0. When floats are converted to integers, values outside of the range from 0 to 1 are clamped, and NaN
    /// becomes 0. Does nothing if one of the formats is unknown.
    void ConvertData(const void* source, const KZemImagePixelFormat& sourceFormat, int width, int height,
                     void* destination) const;

private:
    ComponentEncoding mComponent = e8Bit;
    PixelEncoding mPixel = eRGBA;
};

}  // namespace zemsdk_vq_infra
