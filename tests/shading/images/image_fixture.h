#pragma once

#include <cstdint>
#include <cstring>
#include <random>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/shading/images/raw_image.h"

using namespace zemsdk_vq_infra;

using Format = KZemImagePixelFormat;
using Bytes = std::vector<uint8_t>;

inline const Format kRGB(Format::e8Bit, Format::eRGB);
inline const Format kRGBA(Format::e8Bit, Format::eRGBA);

inline Bytes Noise(size_t count)
{
    std::mt19937 random(7);
    Bytes bytes(count);
    for (uint8_t& byte : bytes) byte = uint8_t(random());
    return bytes;
}

template <class T = uint8_t>
std::vector<T> ChannelsOf(const KZemImage* image)
{
    const T* first = static_cast<const T*>(image->LockRead());
    if (!first) return {};
    return {first,
            first + image->Width.Get() * image->Height.Get() * image->GetPixelFormat().ChannelNumber()};
}

class ImageFixture : public ManagerFixture {
protected:
    template <class T = uint8_t>
    KZemRawImage* Make(Format format, int width, int height, std::vector<T> channels)
    {
        EXPECT_EQ(channels.size() * sizeof(T), size_t(width * height * format.PixelSize()));
        KZemRawImage* image = KZemRawImage::Create(manager, "image");
        EXPECT_TRUE(image->Init(KZemImageData{channels.data(), format, 0, width, height}));
        return image;
    }
};
