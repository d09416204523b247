#include "zemfilesdk/shading/images/image_pixel_format.h"

#include "zemfilesdk/shading/images/channel_p.h"

namespace zemsdk_vq_infra {

namespace {

using namespace channel;

constexpr int kWordsPerByteStep = kFullScale<uint16_t> / kFullScale<uint8_t>;

template <class To, class From>
To ConvertValue(From value)
{
    if constexpr (std::is_same_v<To, From>) {
        return value;
    } else if constexpr (std::is_floating_point_v<To>) {
        return value * (1.0f / kFullScale<From>);
    } else if constexpr (std::is_floating_point_v<From>) {
        if (value >= 1.0f) return kFullScale<To>;
        return value > 0.0f ? To(value * kFullScale<To> + 0.5f) : To(0);
    } else if constexpr (sizeof(To) > sizeof(From)) {
        return To(value * kWordsPerByteStep);
    } else {
        return To(value / kWordsPerByteStep);
    }
}

template <class To, class From, int toChannels, int fromChannels>
void ConvertPixels(const unsigned char* from, unsigned char* to, size_t count, bool swapRedAndBlue)
{
    const size_t first = swapRedAndBlue ? 2 : 0;
    for (; count > 0; --count, from += fromChannels * sizeof(From), to += toChannels * sizeof(To)) {
        const From colors[kColors] = {Load<From>(from, first), Load<From>(from, 1),
                                      Load<From>(from, 2 - first)};
        Store(to, 0, ConvertValue<To>(colors[0]));
        Store(to, 1, ConvertValue<To>(colors[1]));
        Store(to, 2, ConvertValue<To>(colors[2]));
        if constexpr (toChannels > kColors) {
            Store(to, kAlpha, fromChannels > kColors ? ConvertValue<To>(Load<From>(from, kAlpha)) : To(0));
        }
    }
}

using KKernel = void (*)(const unsigned char* from, unsigned char* to, size_t count, bool swapRedAndBlue);

template <class To, class From>
KKernel ChooseKernel(int toChannels, int fromChannels)
{
    if (toChannels == 3 && fromChannels == 3) return ConvertPixels<To, From, 3, 3>;
    if (toChannels == 3) return ConvertPixels<To, From, 3, 4>;
    if (fromChannels == 3) return ConvertPixels<To, From, 4, 3>;
    return ConvertPixels<To, From, 4, 4>;
}

bool IsBlueFirst(KZemImagePixelFormat::PixelEncoding encoding)
{
    return encoding == KZemImagePixelFormat::eBGR || encoding == KZemImagePixelFormat::eBGRA;
}

}  // namespace

int KZemImagePixelFormat::ChannelNumber() const
{
    if (mPixel == eRGB || mPixel == eBGR) return 3;
    return mPixel == eRGBA || mPixel == eBGRA ? 4 : 0;
}

int KZemImagePixelFormat::ChannelSize() const
{
    int size = 0;
    WithTypeOf(*this, [&](auto value) { size = sizeof value; });
    return size;
}

void KZemImagePixelFormat::ConvertData(const void* source, const KZemImagePixelFormat& sourceFormat,
                                       int width, int height, void* destination) const
{
    if (!source || !destination || width < 1 || height < 1) return;
    if (ChannelNumber() == 0 || sourceFormat.ChannelNumber() == 0) return;
    WithTypeOf(*this, [&](auto to) {
        WithTypeOf(sourceFormat, [&](auto from) {
            const KKernel kernel =
                ChooseKernel<decltype(to), decltype(from)>(ChannelNumber(), sourceFormat.ChannelNumber());
            kernel(static_cast<const unsigned char*>(source), static_cast<unsigned char*>(destination),
                   size_t(width) * size_t(height), IsBlueFirst(mPixel) != IsBlueFirst(sourceFormat.mPixel));
        });
    });
}

}  // namespace zemsdk_vq_infra
