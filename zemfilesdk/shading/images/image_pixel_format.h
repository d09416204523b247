#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// How pixels lie in memory: the type of a channel, and the order of the channels. Blocks are packed, with no
/// gap between pixels or rows.
class ZEMSDK_API KZemImagePixelFormat {
public:
    /// Full scale is 255, 65535 and 1.0. Words are in the machine's byte order.
    enum ComponentEncoding : int { e8Bit = 0, e16Bit = 1, e32BitFloat = 2 };

    /// The first channel has the lowest address.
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

    /// These three are 0 for an unknown encoding. Sizes are in bytes.
    int ChannelNumber() const;
    int ChannelSize() const;
    int PixelSize() const { return ChannelNumber() * ChannelSize(); }

    bool operator==(const KZemImagePixelFormat& other) const
    {
        return mComponent == other.mComponent && mPixel == other.mPixel;
    }
    bool operator!=(const KZemImagePixelFormat& other) const { return !(*this == other); }

    /// Converts pixels into this format. An alpha that the source lacks becomes 0. Floats that become whole
    /// numbers are clamped, and a NaN gives 0. With an unknown encoding on either side nothing is written.
    void ConvertData(const void* source, const KZemImagePixelFormat& sourceFormat, int width, int height,
                     void* destination) const;

private:
    ComponentEncoding mComponent = e8Bit;
    PixelEncoding mPixel = eRGBA;
};

}  // namespace zemsdk_vq_infra
