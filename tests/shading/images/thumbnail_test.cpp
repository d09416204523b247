#include "zemfilesdk/shading/images/thumbnail.h"

#include "tests/shading/images/image_fixture.h"

namespace {

using Thumbnail = ManagerFixture;

Bytes BytesOf(const KZemThumbnail* thumbnail)
{
    return {thumbnail->GetThumbnailImage(), thumbnail->GetThumbnailImage() + thumbnail->GetSizeInBytes()};
}

TEST_F(Thumbnail, SetSizeCreatesBlankImageUnlessSizeIsNoneOrInvalid)
{
    // Format 0 is RGB, and all others are RGBA. The sizes 64 and 128 mean square images, -1 means the custom
    // width and height, and 0 means no image. Size 32 isn't supported, and the last two custom sizes are too
    // large. `bytes` is the expected size of the image in bytes, or 0 if there is no image.
    const struct {
        int format, size, width, height;
        size_t bytes;
    } cases[] = {
        {0, 0, 9, 9, 0},          {0, 64, 9, 9, 12288},     {1, 64, 9, 9, 16384}, {0, 128, 9, 9, 49152},
        {7, -1, 5, 3, 60},        {1, 32, 9, 9, 0},         {1, -1, -5, -3, 0},   {1, -1, 5, 0, 0},
        {1, -1, 32768, 16384, 0}, {1, -1, 65536, 65537, 0},
    };
    KZemThumbnail* thumbnail = KZemThumbnail::Create(manager, "");
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        thumbnail->CustomWidth.Set(c.width);
        thumbnail->CustomHeight.Set(c.height);
        thumbnail->SetDataFormat(KZemThumbnail::EDataFormat(c.format));
        thumbnail->SetSize(KZemThumbnail::EImageSize(c.size));
        EXPECT_EQ(thumbnail->GetSize(), c.size);
        EXPECT_EQ(thumbnail->GetThumbnailImage() != nullptr, c.bytes > 0);
        EXPECT_EQ(BytesOf(thumbnail), Bytes(c.bytes, 0));
        // For size 0, `SetThumbnailImage` returns false. For other sizes without an image, it returns true,
        // but copies nothing.
        EXPECT_EQ(thumbnail->SetThumbnailImage(Noise(c.bytes).data()), c.size != 0);
        EXPECT_EQ(BytesOf(thumbnail), Noise(c.bytes));
    }
}

TEST_F(Thumbnail, ChangingCustomWidthAfterSetSizeDoesNotResizeImage)
{
    KZemThumbnail* thumbnail = KZemThumbnail::Create(manager, "shot");
    thumbnail->SetSize(KZemThumbnail::eSizeCustom);
    thumbnail->SetDataFormat(KZemThumbnail::eFormatRGBA);
    thumbnail->CustomWidth.Set(500);
    // The image still has 100 x 100 pixels, the default size.
    ASSERT_TRUE(thumbnail->SetThumbnailImage(Noise(40000).data()));
    // Assigning the thumbnail to itself changes nothing.
    KZemThumbnail& same = *thumbnail;
    *thumbnail = same;
    // Clones get all pixels, although their number no longer matches the custom width.
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        const KZemThumbnail* clone = thumbnail->TypedClone(nullptr, type);
        EXPECT_STREQ(clone->GetName(), "shot");
        EXPECT_EQ(clone->CustomWidth.Get(), 500);
        EXPECT_EQ(clone->GetSize(), KZemThumbnail::eSizeCustom);
        EXPECT_NE(clone->GetThumbnailImage(), thumbnail->GetThumbnailImage());
        EXPECT_EQ(BytesOf(clone), Noise(40000));
    }
}

}  // namespace
