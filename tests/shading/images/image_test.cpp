#include <climits>
#include <cmath>

#include "tests/shading/images/image_fixture.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/shading/images/image_process.h"
#include "zemfilesdk/shading/images/tiled_image.h"

namespace {

using Image = ImageFixture;
using Words = std::vector<uint16_t>;
using Floats = std::vector<float>;

template <class To, class From>
std::vector<To> Converted(const std::vector<From>& from, Format fromFormat, Format toFormat)
{
    const int count = int(from.size()) / fromFormat.ChannelNumber();
    std::vector<To> to(size_t(count * toFormat.ChannelNumber()), To(9));
    toFormat.ConvertData(from.data(), fromFormat, 1, count, to.data());
    return to;
}

/// Returns RGB pixels whose three channels are equal.
Bytes GrayPixels(const Bytes& values)
{
    Bytes channels;
    for (const uint8_t value : values) channels.insert(channels.end(), 3, value);
    return channels;
}

TEST(PixelFormat, ConvertDataReordersChannels)
{
    // The same pixel in each pixel encoding: RGB, RGBA, BGR and BGRA. Red is 1, green 2, blue 3 and alpha 4.
    const Bytes pixels[] = {{1, 2, 3}, {1, 2, 3, 4}, {3, 2, 1}, {3, 2, 1, 4}};
    for (int from = 0; from < 4; ++from) {
        for (int to = 0; to < 4; ++to) {
            Bytes expected = pixels[to];
            // If the source has no alpha channel, alpha becomes 0.
            if (expected.size() > pixels[from].size()) expected[3] = 0;
            EXPECT_EQ(Converted<uint8_t>(pixels[from], {Format::e8Bit, Format::PixelEncoding(from)},
                                         {Format::e8Bit, Format::PixelEncoding(to)}),
                      expected)
                << from << " to " << to;
        }
    }
}

TEST(PixelFormat, ConvertDataScalesChannelsToNewTypeAndClampsFloats)
{
    // `Bytes` contains 8-bit channels, `Words` 16-bit channels, and `Floats` channels of type `float`.
    const Format words(Format::e16Bit, Format::eRGB);
    const Format floats(Format::e32BitFloat, Format::eRGB);
    // From 8 to 16 bits, values are multiplied by 257, so that 255 becomes 65535. `eBGRA` also reverses the
    // order of the colors, and adds an alpha of 0.
    EXPECT_EQ(Converted<uint16_t>(Bytes{10, 20, 30}, kRGB, {Format::e16Bit, Format::eBGRA}),
              (Words{7710, 5140, 2570, 0}));
    // From 16 to 8 bits, values are divided by 257 and rounded down.
    EXPECT_EQ(Converted<uint8_t>(Words{65535, 65534, 256}, words, kRGB), (Bytes{255, 254, 0}));
    // Floats are clamped to the range from 0 to 1. NaN becomes 0.
    const Floats odd = {-0.5f, NAN, 0.5f, 1.0f, 7.0f, INFINITY};
    EXPECT_EQ(Converted<uint8_t>(odd, floats, kRGB), (Bytes{0, 0, 128, 255, 255, 255}));
    EXPECT_EQ(Converted<uint16_t>(odd, floats, words), (Words{0, 0, 32768, 65535, 65535, 65535}));
    // Integers become floats from 0 to 1. The factors are 1 / 255 and 1 / 65535.
    EXPECT_EQ(Converted<float>(Bytes{0, 3, 255}, kRGB, floats), (Floats{0, 3 * 0.003921569f, 1}));
    EXPECT_EQ(Converted<float>(Words{0, 3, 65535}, words, floats), (Floats{0, 3 * 1.5259022e-5f, 1}));
    // With an unknown format, `ConvertData` does nothing. So the destination still contains the value 9, with
    // which `Converted` fills it.
    EXPECT_EQ(Converted<uint8_t>(Bytes{1, 2, 3}, kRGB, {Format::ComponentEncoding(3), Format::eRGB}),
              Bytes(3, 9));
}

TEST_F(Image, LockClearsPixelsIfTheirSizeInBytesHasChanged)
{
    for (KZemImage* image :
         std::vector<KZemImage*>{KZemRawImage::Create(manager, ""), KZemTiledImage::Create(manager, "")}) {
        // A new image has no pixels.
        EXPECT_EQ(image->LockRead(), nullptr);
        Bytes pixels = Noise(8);
        ASSERT_TRUE(image->Init(KZemImageData{pixels.data(), kRGBA, 0, 2, 1}));
        // `ChannelsOf` locks the image and returns its pixels. BGRA pixels are as large as RGBA pixels, so
        // they aren't cleared.
        image->PixelEncoding.Set(Format::eBGRA);
        EXPECT_EQ(ChannelsOf(image), pixels);
        // RGB pixels are smaller. So locking the image resizes its memory, and clears all pixels.
        image->PixelEncoding.Set(Format::eRGB);
        EXPECT_EQ(ChannelsOf(image), Bytes(6, 0));
        // Images whose size is invalid or too large have no pixels.
        for (const auto& [width, height] : {std::pair(-2, 1), {-2, -1}, {0, 5}, {INT_MAX, INT_MAX}}) {
            image->Init({Format::e32BitFloat, Format::eRGBA}, width, height);
            EXPECT_EQ(image->LockWrite(), nullptr) << width << " " << height;
        }
    }
}

TEST_F(Image, InitCanReplaceImageWithPartOfItsOwnPixels)
{
    const Bytes noise = Noise(4 * 3 * 4);
    for (KZemImage* image : std::initializer_list<KZemImage*>{KZemRawImage::Create(manager, "raw"),
                                                              KZemTiledImage::Create(manager, "tiled")}) {
        ASSERT_TRUE(image->Init(KZemImageData{Bytes(noise).data(), kRGBA, 0, 4, 3}));
        // A row has 4 RGBA pixels, which are 16 bytes.
        uint8_t* const secondRow = static_cast<uint8_t*>(image->LockWrite()) + 16;
        // Fails: 3 x 3 = 9 pixels are requested, but the last two rows have only 8.
        EXPECT_FALSE(image->Init(KZemImageData{secondRow, kRGBA, 0, 3, 3}));
        EXPECT_EQ(ChannelsOf(image), noise);
        // Keeps only the second and the third row.
        EXPECT_TRUE(image->Init(KZemImageData{secondRow, kRGBA, 0, 4, 2}));
        EXPECT_EQ(ChannelsOf(image), Bytes(noise.begin() + 16, noise.end()));
        // Reads the first 12 bytes of the image as 2 x 2 RGB pixels.
        EXPECT_TRUE(image->Init(KZemImageData{image->LockWrite(), kRGB, 0, 2, 2}));
        EXPECT_EQ(ChannelsOf(image), Bytes(noise.begin() + 16, noise.begin() + 28));
    }
}

TEST_F(Image, ClonesHaveTheirOwnPixels)
{
    KZemRawImage* original = Make(kRGB, 2, 2, Noise(12));
    KZemObject* container = KZemObject::Create(manager, "");
    KZemRawImage* deep = original->TypedClone(container, KZemObject::eDeepClone);
    KZemRawImage* reference = original->TypedClone(container, KZemObject::eReferenceClone);
    // `eNoClone` creates no clone, so the container has only two objects.
    EXPECT_EQ(original->Clone(container, KZemObject::eNoClone), nullptr);
    EXPECT_EQ(container->GetSrcObjectCount(), 2);
    // Clearing the pixels of the original doesn't change its clones.
    std::memset(original->WriteLock(0, 0)->mData, 0, 12);
    EXPECT_EQ(ChannelsOf(reference), Noise(12));

    // Of the two clones, only the reference clone inherits the width of the original. After this width has
    // changed, locking the reference clone resizes and clears its pixels.
    original->Width.Set(50);
    EXPECT_EQ(reference->ReadLock(0, 0)->mWidth, 50);
    EXPECT_EQ(ChannelsOf(reference), Bytes(300, 0));
    EXPECT_EQ(ChannelsOf(deep), Noise(12));
}

TEST_F(Image, InitOfBaseClassCopiesSizeAndFormatButNoPixels)
{
    KZemImage* image = KZemImage::Create(manager, "");
    // The base class `KZemImage` can't store pixels, so `Init` and `ResizeImageWidth` return false. `Init`
    // copies the size and the format nevertheless.
    EXPECT_FALSE(image->Init(Make(kRGB, 2, 1, Noise(6))));
    EXPECT_FALSE(image->ResizeImageWidth(4, eBoxFilter));
    const KZemImage* clone = image->TypedClone(nullptr, KZemObject::eDeepClone);
    EXPECT_EQ(clone->Width.Get(), 2);
    EXPECT_EQ(clone->GetPixelFormat(), kRGB);
}

TEST_F(Image, ReadTileCopiesOnlyPixelsInsideBothImages)
{
    const Bytes untouched(4, 0);
    // Copies a rectangle from a gray image with 3 x 3 pixels to a black image with 2 x 2 pixels. The source
    // contains the gray values 1 to 9, row by row. `grays` contains the expected values of the destination.
    const struct {
        int dstX, dstY, srcX, srcY, width, height;
        bool result;
        Bytes grays;
    } cases[] = {
        {0, 0, 0, 0, INT_MAX, INT_MAX, true, {1, 2, 4, 5}},
        {1, 0, 1, 1, 9, 9, true, {0, 5, 0, 8}},
        {0, 0, 2, 2, 9, 9, true, {9, 0, 0, 0}},
        // The rectangle is empty, so nothing is copied.
        {0, 0, 0, 0, 0, 9, true, untouched},
        // The position is outside of the destination or the source.
        {2, 0, 0, 0, 1, 1, false, untouched},
        {0, 0, 0, 3, 1, 1, false, untouched},
        {0, -1, 0, 0, 1, 2, false, untouched},
    };
    KZemRawImage* source = Make(kRGB, 3, 3, GrayPixels({1, 2, 3, 4, 5, 6, 7, 8, 9}));
    for (const auto& c : cases) {
        for (const Format format : {kRGB, Format(Format::e8Bit, Format::eBGR)}) {
            KZemRawImage* to = Make(format, 2, 2, GrayPixels(untouched));
            EXPECT_EQ(source->ReadTile(to, c.dstX, c.dstY, c.srcX, c.srcY, c.width, c.height), c.result);
            EXPECT_EQ(ChannelsOf(to), GrayPixels(c.grays)) << "row " << &c - cases;
        }
    }
    // `WriteTile` copies in the other direction. The two rectangles can also overlap in the same image.
    EXPECT_TRUE(source->WriteTile(1, 1, source, 0, 0, 2, 2));
    EXPECT_EQ(ChannelsOf(source), GrayPixels({1, 2, 3, 4, 1, 2, 7, 4, 5}));
}

TEST_F(Image, ResizeAveragesPixelsWithWeightsOfFilter)
{
    // `from` contains the gray values of a row of pixels, and `to` those after resizing. `width` is the width
    // of the filter. 0 means its default width.
    const struct {
        Bytes from;
        EScalingFilterMode mode;
        double width;
        Bytes to;
    } cases[] = {
        {{77}, eBoxFilter, 0, {77, 77, 77}},
        {{0, 100}, eTriangleFilter, 0, {0, 50, 100, 100}},
        // (10 + 20) / 2 = 15, and (20 + 60 + 100) / 3 = 60.
        {{10, 20, 60, 100}, eBoxFilter, 0, {15, 60}},
        // (2 * 0 + 90) / 3 = 30, and (90 + 2 * 180 + 30) / 4 = 120.
        {{0, 90, 180, 30}, eTriangleFilter, 0, {30, 120}},
        // The expected values are 200 / (1 + e^0.5), 200 / 2, 200 / (1 + e^-0.5) and 200 / (1 + e^-1),
        // rounded.
        {{0, 200}, eGaussianFilter, 0, {76, 100, 124, 146}},
        // An infinitely wide filter averages all pixels: (10 + 20 + 60 + 100) / 4 = 47.5, rounded to 48.
        {{10, 20, 60, 100}, eBoxFilter, INFINITY, {48, 48}},
        // Invalid filters copy the nearest pixel.
        {{10, 20, 60, 100}, eTriangleFilter, -1, {10, 60}},
        {{10, 20, 60, 100}, eTriangleFilter, NAN, {10, 60}},
        {{10, 20, 60, 100}, EScalingFilterMode(9), 0, {10, 60}},
    };
    for (const auto& c : cases) {
        // Resizing a column of pixels gives the same values as resizing a row.
        KZemRawImage* row = Make(kRGB, int(c.from.size()), 1, GrayPixels(c.from));
        KZemRawImage* column = Make(kRGB, 1, int(c.from.size()), GrayPixels(c.from));
        EXPECT_TRUE(row->ResizeImageWidth(int(c.to.size()), c.mode, c.width));
        EXPECT_TRUE(column->ResizeImageHeight(int(c.to.size()), c.mode, c.width));
        EXPECT_EQ(ChannelsOf(row), GrayPixels(c.to)) << "row " << &c - cases;
        EXPECT_EQ(ChannelsOf(column), GrayPixels(c.to)) << "row " << &c - cases;
    }
    // No temporary images are left.
    EXPECT_EQ(CountLiving<KZemImage>(), 2 * int(std::size(cases)));
}

TEST_F(Image, ResizeKeepsUniformColorAndMakesImageOpaque)
{
    // Resizes an image in which all pixels are equal to `pixel`. Afterwards, all pixels must still have this
    // color, but the alpha value `opaque`.
    const auto check = [&](Format::ComponentEncoding encoding, auto pixel, auto opaque) {
        using Channels = decltype(pixel);
        const auto fill = [&](int count) {
            Channels all;
            for (int i = 0; i < count; ++i) all.insert(all.end(), pixel.begin(), pixel.end());
            return all;
        };
        const KZemRawImage* source = Make({encoding, Format::eBGRA}, 80, 80, fill(80 * 80));
        pixel[3] = opaque;
        KZemImage* to = KZemTiledImage::Create(manager, "");
        for (const EScalingFilterMode mode : {eBoxFilter, eTriangleFilter, eGaussianFilter}) {
            for (const int size : {1, 2, 7, 79, 80, 81, 333}) {
                EXPECT_TRUE(source->ResizeImageWidth(to, size, mode));
                EXPECT_TRUE(to->ResizeImageHeight(size + 2, mode));
                EXPECT_TRUE(ChannelsOf<typename Channels::value_type>(to) == fill(size * (size + 2)))
                    << "encoding " << encoding << ", filter " << mode << ", size " << size;
            }
        }
    };
    // The channels of a pixel are blue, green, red and alpha.
    check(Format::e8Bit, Bytes{255, 9, 128, 3}, uint8_t(255));
    check(Format::e16Bit, Words{65535, 9, 30001, 3}, uint16_t(65535));
    check(Format::e32BitFloat, Floats{1, -0.1f, 70.3f, 0}, 1.0f);
}

TEST_F(Image, ResizeImageHeightOfTransposedImageMatchesResizeImageWidth)
{
    // Returns a transposed copy of an image with this width: its rows become columns.
    const auto transpose = [](const Bytes& from, size_t width) {
        Bytes to;
        for (size_t x = 0; x < width * 3; x += 3) {
            for (size_t at = x; at < from.size(); at += width * 3)
                to.insert(to.end(), &from[at], &from[at] + 3);
        }
        return to;
    };
    KZemRawImage* wide = Make(kRGB, 13, 200, Noise(13 * 200 * 3));
    KZemRawImage* high = Make(kRGB, 200, 13, transpose(ChannelsOf(wide), 13));
    // Resizes the width of one image, and the height of its transposed copy. The results must still be
    // transposed copies of each other.
    ASSERT_TRUE(wide->ResizeImageWidth(5, eGaussianFilter) && high->ResizeImageHeight(5, eGaussianFilter));
    EXPECT_EQ(transpose(ChannelsOf(wide), 5), ChannelsOf(high));
}

TEST_F(Image, FailedResizeKeepsPixels)
{
    KZemRawImage* image = Make(kRGBA, 2, 3, Noise(24));
    // Fails because the image already has the width 2, and the other widths are invalid.
    for (const int width : {2, 0, -1}) EXPECT_FALSE(image->ResizeImageWidth(width, eBoxFilter));
    // Fails because the image already has the height 3, and because the destination is null.
    EXPECT_FALSE(image->ResizeImageHeight(3, eBoxFilter));
    EXPECT_FALSE(image->ResizeImageHeight(nullptr, 4, eBoxFilter));
    EXPECT_EQ(ChannelsOf(image), Noise(24));
}

}  // namespace

/// A host's filter, which writes its arguments to the width of the image.
class HostFilter : public KZemImageProcess {
    KZEM_DECLARE_OBJECT(HostFilter);

    bool ProcessInplace(KZemImageData* image, EFrameBufferType* type, int a, int b, int c, int d) override
    {
        image->mWidth = a * 1000 + b * 100 + c * 10 + d;
        return WantsBufferType(*type);
    }
};
KZEM_DEFINE_OBJECT(HostFilter);
HostFilter::HostFilter(KZemSdkManager& manager, const char* name) : KZemImageProcess(manager, name) {}
HostFilter::~HostFilter() = default;

TEST_F(Image, ImageProcessIsAbstractAndCallsFilterOfSubclass)
{
    // The class is abstract, so `Create` returns null.
    EXPECT_EQ(KZemImageProcess::Create(manager, ""), nullptr);
    HostFilter::ClassId = manager->Internal_RegisterZemClass("HostFilter", KZemImageProcess::ClassId,
                                                             &KZemObjectBinding<HostFilter>::CreateFunction);
    HostFilter* filter = HostFilter::Create(manager, "");
    KZemImageData data;
    EFrameBufferType type = EFrameBufferType(4);
    EXPECT_TRUE(filter->ProcessInplaceImageData(&data, &type, 1, 2, 3, 4));
    // `ProcessInplaceImageData` passes the four numbers to the host's filter `HostFilter`, which stores them
    // as the decimal digits of the width.
    EXPECT_EQ(data.mWidth, 1234);
    // `HostFilter` returns whether it accepts the type of the frame buffer. Each bit of `FrameBufferFilter`
    // is a type, so the filter now accepts the types 1 and 2, but not 4.
    filter->FrameBufferFilter.Set(3);
    EXPECT_FALSE(filter->ProcessInplaceImageData(&data, &type, 1, 2, 3, 4));
}
